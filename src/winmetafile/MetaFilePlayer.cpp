/*
 * Plays both kinds of metafile, either as calls of a render context or straight into a device
 * context's sink. CRenderContext::PlayMetaFile chooses the form that suits the picture mode, and
 * PlayEitherKind hands a file to a RecordPlayer or a DirectPlayer. The first sends operations
 * through MaskJoiner, StencilJoiner and StripJoiner to CMetaFileDrawState; each joiner holds back
 * what may belong to a larger whole. After the last operation they have to be flushed in that same
 * order, as each flush still feeds the next. CMetaFilePlayerDC is a separate way in, which
 * replaces the brush colours of polygons.
 */
#include "src/winmetafile/MetaFilePlayer.h"

#include "platform/base/Resources.h"
#include "platform/base/TextIds.h"
#include "platform/base/Verify.h"
#include "platform/fonts/FontMap.h"
#include "platform/gdi/BorrowedSink.h"
#include "platform/gdi/PlacedImage.h"
#include "platform/gdi/RasterOperations.h"
#include "platform/gdi/Records.h"
#include "platform/pixels/PixelRows.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/Dib.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/colour/ColourMapper.h"
#include "src/devices/BitmapRC.h"
#include "src/winmetafile/DiBitmap.h"
#include "src/winmetafile/EnhMetafile.h"
#include "src/winmetafile/MetaFileDrawState.h"
#include "src/winmetafile/MetaFileWalkers.h"
#include "src/winmetafile/Metafile.h"

namespace TovixGDI {
namespace {

namespace emf = TovixDC::emf;
namespace wmf = TovixDC::wmf;

// A render context cannot combine pictures and patterns with what is there, bit by bit.
bool IsPlainPainting(const TovixDC::Op& op) {
    // PATINVERT uses both pattern and target and is refused; PATCOPY and DSTINVERT use only one of
    // them and pass. RecordPlayer widens the test for pictures by the three rops that MaskJoiner
    // takes.
    switch (op.kind) {
    case TovixDC::Op::Block:
        return !(TovixDC::UsesPattern(op.options) && TovixDC::UsesTarget(op.options));
    case TovixDC::Op::Picture:
        return op.image.rop == SRCCOPY || op.record == wmf::StretchDib || op.record == emf::StretchDibits;
    default:
        return true;
    }
}

void WarnOfMissingParts(const CRenderContext& context) {
    if (const CDevice* device = context.GetDevice())
        device->OutputWarning(LoadLocalisedString(TextId::UnfinishedMetafile));
}

TovixDC::PlayOptions WithFontMap(const CRenderContext& context) {
    TovixDC::PlayOptions options;
    if (const TCFontMap* map = context.GetFontMap())
        options.font = [map](LOGFONTW& font) { map->Substitute(font); };
    return options;
}

// Stands in front of a device context's sink, and gives pictures the colours that a render context would.
class ProcessingSink : public TovixDC::BorrowedSink {
public:
    // The flag belongs to the caller, because DirectPlayer::Play asks for it after PlayThrough has
    // returned and the sink is gone. It is set before the next sink is called, so a shape whose
    // drawing fails counts too.
    ProcessingSink(TovixDC::Sink& next, const CRenderContext& modes, bool& anythingCame)
        : BorrowedSink(next), context(modes), drawn(anythingCame) {}

    bool Shape(const TovixDC::State& state, const T2DPolyDblCurve& shape, bool fill, bool stroke) override {
        drawn = true;
        return sink.Shape(state, shape, fill, stroke);
    }
    bool Text(const TovixDC::State& state, const TovixDC::TextRun& run) override {
        drawn = true;
        return sink.Text(state, run);
    }

    bool Picture(const TovixDC::State& state, const TovixDC::Image& given) override {
        TovixDC::Image image = given;
        // Without any of these modes the file's own bitmap goes on. Where Process gives null, the
        // picture is left out with a warning, and the rest is still played.
        if (context.CurrentReColour() || context.CurrentShade() || context.CurrentDrawMode() ||
            context.CurrentColourAttributes())
            image.bitmap = Process(given.bitmap);
        if (!image.bitmap)
            WarnOfMissingParts(context);
        drawn = true;
        return !image.bitmap || sink.Picture(state, image);
    }

private:
    HBITMAP Process(const HBITMAP& picture) const {
        const CRect       all(0, 0, picture->width, picture->height);
        TovixPixels::View colours = picture->GetView();
        // The flag is cleared in this local view, not in the picture: the colours have to pass
        // through the modes unblended, and the alpha is copied back from the picture at the end.
        colours.alphaCounts       = false;
        const auto opaque         = Kernel::MakePtr<CLtBitmap>(all.Size(), 24);
        Kernel::CopyPixels(*opaque, colours);

        CBitmapRC work;
        if (!work.Create(all.Size(), CBitmapRC::Depth32))
            return nullptr;
        work.SetDrawMode(context.GetDrawMode());
        work.PushReColour(context.CurrentReColour());
        work.PushDrawMode(context.CurrentDrawMode());
        work.PushShade(context.CurrentShade());
        work.PushColourAttributes(context.CurrentColourAttributes());
        work.DrawBitmap(opaque.get(), all);

        const HBITMAP processed = work.GetLtBitmap()->GetHBITMAP();
        processed->alphaCounts  = picture->GetView().HasTransparency();
        if (processed->alphaCounts)
            Kernel::CopyAlpha(*processed, *picture);
        return processed;
    }

    const CRenderContext& context;
    bool&                 drawn;
};

// A shape that waits for what may come with it
struct Filled {
    TovixDC::State  state;
    T2DPolyDblCurve shape;
    bool            stroke;

    bool IsStroked() const { return stroke && (state.pen->style & PS_STYLE_MASK) != PS_NULL; }

    // True if the shape leaves only black in its place. A black shape with a red pen fails, as its
    // outline would be lost if the shape were used up as a stencil.
    bool Blackens() const {
        return state.rop2 == R2_COPYPEN && state.brush->style == BS_SOLID && state.brush->colour == 0 &&
               (!IsStroked() || state.pen->colour == 0);
    }
    TovixDC::Clip GetClip(const TovixDC::Clip& outer) const {
        // Other states may share the outer clip, so its regions are copied and the shape is added
        // as one more. Its path goes to device units here, since the state that gets the clip may
        // have another mapping.
        std::vector<TovixDC::Region> regions = outer ? *outer : std::vector<TovixDC::Region>();
        regions.push_back({shape, state.fillMode});
        regions.back().path.Transform(state.ToDevice());
        return std::make_shared<const std::vector<TovixDC::Region>>(std::move(regions));
    }
};

// Older programs cut a picture out by two: a mask that blackens its place (SRCAND) and its colours, on black,
// that are added there (SRCPAINT or SRCINVERT); or first the place in white, and then the colours on white.
// Or the colours come twice (SRCINVERT), with the mask or a black shape in between: only there they stay. A
// render context combines none of these with what lies beneath, but all together are a picture with alpha, or
// one that is clipped to the shape.
class MaskJoiner : public TovixDC::BorrowedSink {
public:
    using BorrowedSink::BorrowedSink;

    static bool IsPart(const TovixDC::Image& image) {
        return image.rop == SRCAND || image.rop == SRCPAINT || image.rop == SRCINVERT;
    }

    bool Shape(const TovixDC::State& state, const T2DPolyDblCurve& shape, bool fill, bool stroke) override {
        if (held.size() == 1 && held[0].image.rop == SRCINVERT && !stencil && fill)
            if (const Filled next{state, shape, stroke}; next.Blackens()) {
                stencil = next;
                return true;
            }
        return Flush() && sink.Shape(state, shape, fill, stroke);
    }
    bool Text(const TovixDC::State& state, const TovixDC::TextRun& run) override {
        return Flush() && sink.Text(state, run);
    }
    bool Picture(const TovixDC::State& state, const TovixDC::Image& image) override {
        const bool isNext = !held.empty() && IsInPlaceOf(held.back(), state, image);
        // With the ground at 0x0F and the picture at 0x33, outside the shape 0x0F ^ 0x33 ^ 0x33 is
        // 0x0F again, and inside, where the shape has put 0, 0 ^ 0x33 leaves 0x33. So one plain
        // copy, clipped to the shape, has the same result, and what was held is dropped undrawn.
        if (stencil && isNext && image.rop == SRCINVERT) {
            TovixDC::State inside = state;
            TovixDC::Image whole  = image;
            inside.clip           = stencil->GetClip(state.clip);
            whole.rop             = SRCCOPY;
            stencil.reset();
            held.clear();
            return sink.Picture(inside, whole);
        }
        if (const auto whole = isNext ? Join(held.back().image, image) : std::nullopt) {
            held.pop_back();
            // In the sequence SRCINVERT, SRCAND, SRCINVERT the first picture is still held here,
            // and its effect cancels out. Before an SRCPAINT it stays in held, and the flush draws
            // it ahead of the joined picture.
            if (image.rop == SRCINVERT) // which undoes what came before the mask
                held.clear();
            return Flush() && sink.Picture(state, *whole);
        }
        // An SRCAND on top of a held SRCINVERT may be the second of three steps, so both wait. In
        // every other case what waits is drawn first, which keeps the order; with nothing held the
        // flush succeeds at once.
        if (!(isNext && !stencil && held.back().image.rop == SRCINVERT && image.rop == SRCAND) && !Flush())
            return false;
        if (!IsPart(image))
            return sink.Picture(state, image);
        held.push_back({state, image});
        return true;
    }

    // Parts that wait for others go by themselves.
    bool Flush() {
        const std::optional<Filled> shape = std::exchange(stencil, {});
        return std::ranges::all_of(
                   std::exchange(held, {}),
                   [this](const Part& alone) { return sink.Picture(alone.state, alone.image); }) &&
               (!shape || sink.Shape(shape->state, shape->shape, true, shape->stroke));
    }

private:
    struct Part {
        TovixDC::State state;
        TovixDC::Image image;
    };

    static bool IsInPlaceOf(const Part& last, const TovixDC::State& state, const TovixDC::Image& image) {
        return last.image.target == image.target && last.state.clip == state.clip &&
               last.state.ToDevice() == state.ToDevice();
    }

    static std::optional<TovixDC::Image> Join(const TovixDC::Image& first, const TovixDC::Image& second) {
        const bool onBlack = first.rop == SRCAND && (second.rop == SRCPAINT || second.rop == SRCINVERT);
        const bool onWhite = first.rop == SRCPAINT && second.rop == SRCAND;
        if (!(onBlack || onWhite) || !first.bitmap || !second.bitmap)
            return {};
        const auto size = [](const TovixDC::Image& image) { // files may claim more than the bitmap has
            return CSize(std::min(std::abs(image.source.Width()), image.bitmap->width),
                         std::min(std::abs(image.source.Height()), image.bitmap->height));
        };
        const CSize   one = size(first), other = size(second);
        // The size with more pixels is taken, so that the finer image keeps its detail: 100 by 100
        // with 50 by 50 gives 100 by 100. The products need 64 bits, as 50000 * 50000 is beyond an
        // int.
        const CRect   all(CPoint(), int64_t(other.cx) * other.cy < int64_t(one.cx) * one.cy ? one : other);
        const HBITMAP joined =
            TovixPixels::PixelStore::Make(all.Width(), all.Height(), TovixPixels::Layout::Bgr32);
        if (!joined)
            return {};
        const auto placed = [&](const TovixDC::Image& image) {
            return TovixDC::PlacedImage({image.bitmap, image.source, all}, {});
        };
        const TovixDC::PlacedImage mask = placed(first), colours = placed(second);
        TovixPixels::ColourPass<TovixPixels::Colour32>(
            *joined, *joined, [&](TovixPixels::Colour32* row, int count, int x, int y) {
                TovixPixels::Colour32 levels[TovixPixels::runLength];
                mask.Read(x, y, count, levels);
                colours.Read(x, y, count, row);
                for (int i = 0; i < count; ++i) {
                    // On black, a mask level of 0 marks the picture's place and becomes alpha 255,
                    // while 255 becomes 0 and a grey of 64 becomes 191. On white the place was
                    // painted with 255, so the level is the alpha itself.
                    const unsigned level = TovixPixels::Channel(levels[i], 1);
                    row[i]               = (row[i] & 0xFFFFFF) | (onBlack ? 255 - level : level) << 24;
                }
            });
        return TovixDC::Image{joined, all, second.target, SRCCOPY, true};
    }

    // At most two parts wait: a lone one, or an SRCINVERT and then an SRCAND in the same place. A
    // stencil waits only beside a single SRCINVERT.
    std::vector<Part>     held;
    std::optional<Filled> stencil;
};

// Programs cut a gradient to a shape by combining it twice with what lies beneath (R2_XORPEN), and blackening
// the shape in between: only there it stays. A render context clips it to the shape.
class StencilJoiner : public TovixDC::BorrowedSink {
public:
    using BorrowedSink::BorrowedSink;

    bool Shape(const TovixDC::State& state, const T2DPolyDblCurve& shape, bool fill, bool stroke) override {
        // The second round: after the held shapes A and B and the black one, A comes again, is
        // painted plainly inside the stencil and makes seen 1; B makes it 2, and all is forgotten.
        // The shapes must return in the order in which they were held.
        if (stencil && seen < held.size() && state.rop2 == R2_XORPEN && shape == held[seen].shape) {
            TovixDC::State inside = state;
            inside.rop2           = R2_COPYPEN;
            inside.clip           = GetClip(state.clip);
            if (++seen == held.size())
                Forget();
            return sink.Shape(inside, shape, fill, stroke);
        }
        if (!stencil && fill && (state.rop2 == R2_XORPEN || !held.empty())) {
            const Filled next{state, shape, stroke};
            if (state.rop2 == R2_XORPEN && !next.IsStroked()) {
                held.push_back(next);
                // The list may not grow without end: up to 4095 shapes wait, and the 4096th makes
                // Flush draw them all.
                return held.size() < mostHeld || Flush();
            }
            if (!held.empty() && next.Blackens()) {
                stencil = next;
                return true;
            }
        }
        return Flush() && sink.Shape(state, shape, fill, stroke);
    }
    bool Text(const TovixDC::State& state, const TovixDC::TextRun& run) override {
        return Flush() && sink.Text(state, run);
    }
    bool Picture(const TovixDC::State& state, const TovixDC::Image& image) override {
        return Flush() && sink.Picture(state, image);
    }

    // What was something else is drawn as it came.
    bool Flush() {
        // Once the second round has begun, its first shapes are already painted inside the
        // stencil, and inverting the held ones now would spoil them, so they are dropped. Before
        // that, the held shapes go first and the stencil last, as they came.
        std::vector<Filled> shapes = seen == 0 ? std::move(held) : std::vector<Filled>();
        if (stencil && seen == 0)
            shapes.push_back(std::move(*stencil));
        Forget();
        return std::ranges::all_of(shapes, [&](const Filled& each) {
            return sink.Shape(each.state, each.shape, true, each.stroke);
        });
    }

private:
    static constexpr size_t mostHeld = 4096;

    void Forget() {
        held.clear();
        stencil.reset();
        seen = 0;
    }

    TovixDC::Clip GetClip(const TovixDC::Clip& outer) {
        // Forget leaves the cached clip alone, so at seen 0 it may belong to an earlier stencil
        // and is built anew. The later shapes of one gradient share it, as long as the outer clip
        // stays the same.
        if (seen > 0 && outer == lastOuter)
            return lastClip;
        lastOuter       = outer;
        return lastClip = stencil->GetClip(outer);
    }

    std::vector<Filled>   held;
    std::optional<Filled> stencil;
    size_t                seen = 0; // of the second time
    TovixDC::Clip         lastOuter, lastClip;
};

// The older kind of file cannot cut a picture to its shape, and holds it as strips. Where they are turned,
// each would have soft edges of its own, and the ground would show between them; where they are made smaller,
// each would be moved to whole pixels by itself. So there they are put together again.
class StripJoiner : public TovixDC::BorrowedSink {
public:
    StripJoiner(TovixDC::Sink& next, const T2DLtGeneral& toDevice) : BorrowedSink(next), toDevice(toDevice) {}

    bool Shape(const TovixDC::State& state, const T2DPolyDblCurve& shape, bool fill, bool stroke) override {
        return Flush() && sink.Shape(state, shape, fill, stroke);
    }
    bool Text(const TovixDC::State& state, const TovixDC::TextRun& run) override {
        return Flush() && sink.Text(state, run);
    }
    bool Picture(const TovixDC::State& state, const TovixDC::Image& image) override {
        const bool plain = image.rop == SRCCOPY && !image.alpha && image.opacity == 255 && image.bitmap &&
                           !image.source.IsRectEmpty() && !image.target.IsRectEmpty();
        const bool joins = plain && (toDevice.IsRotateOrShear() || IsReduced(state, image));
        if (!(joins && GoesOn(state, image)) && !Flush())
            return false;
        if (!joins)
            return sink.Picture(state, image);
        if (strips.empty())
            first = state;
        strips.push_back(image);
        box.UnionRect(box, image.target);
        // The scale is taken from the longest strip, where the rounding of the target to whole
        // units weighs least: one unit too many is 1 % of 100, but 12.5 % of 8. Width and height
        // are followed separately and may come from different strips.
        largest =
            CSize(std::max(largest.cx, image.source.Width()), std::max(largest.cy, image.source.Height()));
        if (largest.cx == image.source.Width())
            largestTarget.cx = image.target.Width();
        if (largest.cy == image.source.Height())
            largestTarget.cy = image.target.Height();
        return true;
    }

    bool Flush() {
        const std::vector<TovixDC::Image> parts = std::exchange(strips, {});
        const CRect                       all   = std::exchange(box, CRect());
        const CSize source = std::exchange(largest, CSize()), target = std::exchange(largestTarget, CSize());
        // A single strip goes on unchanged. Where Join gives up, the strips are drawn one by one;
        // the state of the first serves for all, as GoesOn has compared their clips and mappings
        // with it.
        const auto  whole = parts.size() > 1 ? Join(parts, all, source, target) : std::nullopt;
        return whole ? sink.Picture(first, *whole)
                     : std::ranges::all_of(parts, [&](auto& part) { return sink.Picture(first, part); });
    }

private:
    bool IsReduced(const TovixDC::State& state, const TovixDC::Image& image) const {
        constexpr double almost = 0.95; // targets are rounded to the file's units
        const T2DLtScale scale  = (state.ToDevice() + toDevice).GetScale();
        const auto       isLess = [](double target, int source) {
            return std::abs(target) < almost * std::abs(source);
        };
        return isLess(scale.GetX() * image.target.Width(), image.source.Width()) ||
               isLess(scale.GetY() * image.target.Height(), image.source.Height());
    }

    // Beside those before, and to the same scale as far as whole units allow. Those of the file may be
    // coarser than the target's, but lie within a pixel.
    bool GoesOn(const TovixDC::State& state, const TovixDC::Image& image) const {
        // Compares two scales by cross products. With the longest strip at 100 pixels on 50 units,
        // one of 20 pixels should take 10; 11 differs by 11 * 100 - 20 * 50 = 100 and is within
        // the allowed 120, while 12 differs by 200 and is not.
        const auto fits = [](int64_t source, int64_t target, int64_t ofLargest, int64_t targetOfLargest) {
            return std::abs(target * ofLargest - source * targetOfLargest) <=
                   std::max(source + ofLargest, targetOfLargest);
        };
        // Strips that only share an edge have an empty intersection, so the box is widened by one
        // unit: if it ends at 10, a strip that starts at 10 is beside it, and one that starts at
        // 11 is not.
        CRect near = box;
        near.InflateRect(1, 1);
        return !strips.empty() && first.clip == state.clip && first.ToDevice() == state.ToDevice() &&
               CRect().IntersectRect(near, image.target) &&
               fits(image.source.Width(), image.target.Width(), largest.cx, largestTarget.cx) &&
               fits(image.source.Height(), image.target.Height(), largest.cy, largestTarget.cy);
    }

    static std::optional<TovixDC::Image> Join(const std::vector<TovixDC::Image>& parts, const CRect& box,
                                              CSize source, CSize target) {
        // Turns a length in the file's units into pixels, rounded to the nearest: 7 units at 2
        // pixels for every 4 units give (14 + 2) / 4 = 4. The divisor is above 0, as only strips
        // with a target that is not empty are kept.
        const auto side = [](int64_t length, int pixels, int units) {
            return int(std::clamp<int64_t>((length * pixels + units / 2) / units, 1, INT16_MAX));
        };
        const CRect all(0, 0, side(box.Width(), source.cx, target.cx),
                        side(box.Height(), source.cy, target.cy));
        int64_t     given = 0;
        for (const TovixDC::Image& part : parts)
            given += int64_t(part.bitmap->width) * part.bitmap->height;
        constexpr int mostGaps = 8; // for each pixel: a file may name places far apart
        // Two strips of 100 by 10 pixels allow a joined picture of 8 * 2000 = 16000 pixels. Beyond
        // that Join gives up before it takes memory.
        const HBITMAP joined =
            int64_t(all.right) * all.bottom > mostGaps * given
                ? nullptr
                : TovixPixels::PixelStore::Make(all.right, all.bottom, TovixPixels::Layout::Rgb32);
        if (!joined)
            return {};
        const TovixPixels::View view = joined->GetView();
        for (int y = 0; y < all.bottom; ++y)
            std::fill_n(view.Row(y), 4 * all.right, 0);
        const T2DLtGeneral toPixels(all, box);
        for (const TovixDC::Image& part : parts) {
            const CRect                place = toPixels.ApplyTo(part.target, false);
            const TovixDC::PlacedImage placed({part.bitmap, part.source, place}, {});
            for (int y = place.top; y < place.bottom && !placed.source.IsRectEmpty(); ++y)
                for (int x = place.left; x < place.right; x += TovixPixels::runLength) {
                    const int count = std::min(place.right - x, int(TovixPixels::runLength));
                    placed.Read(x, y, count, reinterpret_cast<TovixPixels::Colour32*>(view.Row(y)) + x);
                }
        }
        return TovixDC::Image{joined, all, box, SRCCOPY, true};
    }

    const T2DLtGeneral          toDevice;
    std::vector<TovixDC::Image> strips;
    TovixDC::State              first;
    CRect                       box;
    CSize                       largest, largestTarget; // the longest sides of a strip, and what they take
};

// With the mapping and the clip of a context, into another sink
template <class Handle>
bool PlayThrough(std::unique_ptr<TovixDC::Sink> sink, const CDC& like, const Handle& file,
                 const CRect& target, TovixDC::PlayOptions options) {
    // The file changes a copy of the state, so its pens, mapping and clip do not stay behind in
    // the caller's context.
    CDC front(std::move(sink), {});
    front.State() = like.State();
    return TovixDC::Play(file, target, front, std::move(options));
}

template <class Handle>
bool PlayHandle(CRenderContext& context, const Handle& file, const CRect& rect, int leastWidth, CDC* direct) {
    return direct ? DirectPlayer<Handle>(&context, direct).Play(file, rect)
                  : RecordPlayer<Handle>(&context, leastWidth).Play(file, rect);
}

bool PlayEitherKind(CRenderContext& context, const MetafileHandle& metafile, const CRect& rect, int options,
                    CDC* direct) {
    return std::visit(
        [&](const auto& file) {
        return !file->bytes.empty() && PlayHandle(context, file, rect, options, direct);
        },
        metafile);
}

// The variable exists for its initialiser, which registers PlayEitherKind during static
// initialisation; nothing reads it.
[[maybe_unused]] const MetafilePlayer noPlayer = SetMetafilePlayer(PlayEitherKind);

// What cannot be converted is played in its own form.
MetafileHandle InFormFor(RC_PicMode mode, const CMetafile& picture, bool& complete) {
    if (mode == RC_PicMode::Records || mode == RC_PicMode::Box)
        return picture.GetHandle();
    // The result is in hundredths of a millimetre, 2540 to the inch: 720 units at 1440 to the inch
    // give 1270. The lower limit is there because the absolute value of INT32_MIN does not fit an
    // int.
    const auto extent = [&](int side) {
        return picture.IsBBoxValid() ? MulDiv(std::abs(std::max(side, -INT32_MAX)), 2540, picture.GetUpi())
                                     : 10000;
    };
    const CSize size = picture.GetBBox().Size();
    if (HENHMETAFILE converted = TovixDC::ToEmf(
            picture.GetHandle(), {MM_ANISOTROPIC, extent(size.cx), extent(size.cy)}, &complete))
        return converted;
    return picture.GetHandle();
}

// What the older kind cannot hold is played from the newer one.
MetafileHandle InFormFor(RC_PicMode mode, const CEnhMetafile& picture) {
    bool complete = false;
    if (mode == RC_PicMode::Records)
        if (HMETAFILE converted = TovixDC::ToWmf(picture.GetHandle(), &complete); converted && complete)
            return converted;
    return picture.GetHandle();
}

// A device context would show no alpha, and 16 bits without their full white. Null: the picture is empty.
Kernel::CPtr<CBitmap> ToBitmap(const CDiBitmap& picture) {
    const HBITMAP pixels = picture.GetPixels();
    if (!pixels)
        return nullptr;
    // The packed data hold the whole bitmap, so they serve only where the box covers all of it. If
    // no DIB can be made from them, the picture is played into a bitmap like the others.
    const bool isWhole = picture.GetBBox() == CRect(0, 0, pixels->width, pixels->height);
    if (isWhole &&
        (TovixPixels::NamesAlpha(picture.GetPacked()) || Describe(pixels->layout).bitsPerPixel == 16))
        if (const auto dib = Kernel::MakePtr<CMemoryDIB>(); dib->FromResourceHGlobal(picture.GetPacked()))
            return dib;
    return PlayMetaFileToBitmap(&picture, picture.GetBBox().Size());
}

} // namespace

void CRenderContext::PlayMetaFile(const CGDIMetafile* picture, const CRect& rect, const CString& name,
                                  int options) {
    DrawAsObject([&] {
        // Only the conversion of the older kind gets this flag. The warning waits until what could
        // be converted has been drawn.
        bool complete = true;
        if (const auto* older = dynamic_cast<const CMetafile*>(picture))
            PlayMetaFile(InFormFor(GetPicMode(), *older, complete), rect, name, options);
        else if (const auto* enhanced = dynamic_cast<const CEnhMetafile*>(picture))
            PlayMetaFile(InFormFor(GetPicMode(), *enhanced), rect, name, options);
        else if (const auto* pixels = dynamic_cast<const CDiBitmap*>(picture); TC_VERIFY(pixels))
            if (const auto bitmap = ToBitmap(*pixels))
                DrawBitmap(bitmap.get(), rect, name);
        if (!complete)
            WarnOfMissingParts(*this);
    });
}

template <class Handle>
bool RecordPlayer<Handle>::Play(const Handle& file, const CRect& destination) {
    TovixDC::PlayOptions options = WithFontMap(context);
    options.keepPaths = options.distrustZeroWidths = true;
    const auto toLogical                           = [&](double onDevice) {
        return context.GetCurrentTransform().HasInverse() ? context.GetInverseTransform().ApplyTo(onDevice)
                                                                                    : 0;
    };
    const double       thinnest = leastWidth != 0 ? leastWidth : toLogical(context.GetThinnestLine());
    CMetaFileDrawState sink(context, destination, thinnest,
                            std::max(thinnest, toLogical(context.GetDashUnit())));
    StripJoiner        strips(sink, context.GetCurrentTransform());
    StencilJoiner      stencils(strips);
    MaskJoiner         joiner(stencils);
    options.leastPixel = sink.GetPixel();
    options.admit      = [](const TovixDC::Op& op) {
        return IsPlainPainting(op) || (op.kind == TovixDC::Op::Picture && MaskJoiner::IsPart(op.image));
    };
    // sound is asked last, so that what the joiners still hold is drawn even when the file broke
    // off. The flushes go from the first stage to the last, because each can push new parts into
    // the next.
    if (const bool sound = TovixDC::Play(file, sink.GetTarget(), joiner, options);
        joiner.Flush() && stencils.Flush() && strips.Flush() && sink.Flush() && sound)
        return true;
    if (!context.AbortDraw())
        WarnOfMissingParts(context);
    return sink.HasDrawn();
}

template <class Handle>
bool DirectPlayer<Handle>::Play(const Handle& file, const CRect& destination) {
    if (!dc || !dc->Sink())
        return false;
    // Programs cut out shapes by drawing twice what cancels out, which it does in its own colours only.
    const bool recoloured =
        context.CurrentReColour() || context.CurrentShade() != 0 || context.CurrentColourMapper();
    // Where colours change, the other files take the way through RecordPlayer, whose joiners turn
    // the draws that cancel out into clips and alpha.
    if (recoloured && !OnlyCovers(file))
        return RecordPlayer<Handle>(&context).Play(file, destination);
    TovixDC::PlayOptions options = WithFontMap(context);
    options.after                = context.GetCurrentTransform();
    // The key colour is compared after mapping, but before shade and recolouring. Text in that
    // colour is let through just as the file gave it; for other uses the answer is false. Without
    // a key the optional is empty and equals no colour.
    options.colour = [this, key = GetKeyColour(context)](COLORREF& colour, TovixDC::PlayOptions::Use use) {
        const COLORREF mapped = context.MapColour(colour)->GetRGB();
        if (mapped == key)
            return use == TovixDC::PlayOptions::TextColour;
        colour = context.ApplyShadeAndReColour(mapped);
        return true;
    };
    bool drawn = false;
    if (PlayThrough(std::make_unique<ProcessingSink>(*dc->Sink(), context, drawn), *dc, file, destination,
                    options))
        return true;
    WarnOfMissingParts(context);
    return drawn;
}

// The bodies of Play stand in this file, so both handle types are instantiated here for use
// elsewhere; a further type needs its own lines.
template class RecordPlayer<HMETAFILE>;
template class RecordPlayer<HENHMETAFILE>;
template class DirectPlayer<HMETAFILE>;
template class DirectPlayer<HENHMETAFILE>;

class CMetaFilePlayerDC::Recolouring : public TovixDC::BorrowedSink {
public:
    explicit Recolouring(const CMetaFilePlayerDC& owner) : BorrowedSink(*owner.dc->Sink()), player(owner) {}

    bool Shape(const TovixDC::State& state, const T2DPolyDblCurve& shape, bool fill, bool stroke) override {
        const CColour* replacement = nullptr;
        if (!player.inPolygon || !player.mapper ||
            !player.mapper->LookupRGBColour(state.brush->colour, replacement))
            return sink.Shape(state, shape, fill, stroke);
        // The brush is shared and const, so a copy gets the new colour, and later shapes with the
        // same brush still start from the old one.
        TovixDC::Brush brush = *state.brush;
        brush.colour         = replacement->GetRGB();
        TovixDC::State other = state;
        other.brush          = std::make_shared<const TovixDC::Brush>(brush);
        return sink.Shape(other, shape, fill, stroke);
    }

private:
    const CMetaFilePlayerDC& player;
};

int CMetaFilePlayerDC::EnumProc(const TovixDC::Op& op) {
    // Runs as the admit function, so that Recolouring::Shape can tell from inPolygon what record a
    // shape comes from. A result of 0 would refuse the operation.
    inPolygon = op.record == wmf::Polygon || op.record == wmf::PolyPolygon;
    return 1;
}

bool CMetaFilePlayerDC::PlayMetaFile(const HMETAFILE& file) {
    if (!dc || !dc->Sink())
        return false;
    const TovixDC::State& state = dc->State();
    CRect                 window(state.windowOrg, state.windowExt);
    if (state.mapMode <= MM_TWIPS) // these have no extents: the file's first window keeps its size
        window = CRect(state.windowOrg, GetFirstWindow(file).value_or(CSize(1, 1)));
    // The same rectangle is the file's window and the target, so one unit of the file stays one
    // unit of the device context. The way from there to the device is left to the state that
    // PlayThrough copies.
    return PlayThrough(std::make_unique<Recolouring>(*this), *dc, WithWindow(file, window), window,
                       {.admit = [this](const TovixDC::Op& op) { return EnumProc(op) != 0; }});
}

} // namespace TovixGDI
