#include "src/winmetafile/MetaFilePlayer.h"

#include "platform/base/Resources.h"
#include "platform/base/Verify.h"
#include "platform/fonts/FontMap.h"
#include "platform/gdi/BorrowedSink.h"
#include "platform/gdi/Records.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/colour/ColourMapper.h"
#include "src/devices/BitmapRC.h"
#include "src/winmetafile/EnhMetafile.h"
#include "src/winmetafile/MetaFileDrawState.h"
#include "src/winmetafile/Metafile.h"

namespace TovixGDI {
namespace {

namespace emf = gdi::emf;
namespace wmf = gdi::wmf;

// A render context paints over what is there and cannot combine with it.
bool IsPlainPainting(const gdi::Op& op) {
    switch (op.kind) {
    case gdi::Op::Block:
        return op.options == PATCOPY && (op.record == wmf::PatBlt || op.record == emf::BitBlt);
    case gdi::Op::Picture:
        return op.image.rop == SRCCOPY || op.record == wmf::StretchDib || op.record == emf::StretchDibits;
    case gdi::Op::PaintRegion:
        return op.c == 0;
    default:
        return true;
    }
}

void WarnOfMissingParts(const CRenderContext& context) {
    constexpr unsigned missingPartsText = 21002;
    if (const CDevice* device = context.GetDevice())
        device->OutputWarning(LoadLocalisedString(missingPartsText));
}

gdi::PlayOptions WithFontMap(const CRenderContext& context) {
    gdi::PlayOptions options;
    if (const TCFontMap* map = context.GetFontMap())
        options.font = [map](LOGFONTW& font) { map->Substitute(font); };
    return options;
}

// Stands in front of a device context's sink, and gives pictures the colours that a render context would.
class ProcessingSink : public gdi::BorrowedSink {
public:
    ProcessingSink(gdi::Sink& next, const CRenderContext& modes, bool& anythingCame)
        : BorrowedSink(next), context(modes), drawn(anythingCame) {}

    bool Shape(const gdi::State& state, const T2DPolyDblCurve& shape, bool fill, bool stroke) override {
        drawn = true;
        return sink.Shape(state, shape, fill, stroke);
    }
    bool Text(const gdi::State& state, const gdi::TextRun& run) override {
        drawn = true;
        return sink.Text(state, run);
    }

    bool Picture(const gdi::State& state, const gdi::Image& given) override {
        gdi::Image image = given;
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
        const CRect  all(0, 0, picture->width, picture->height);
        pixels::View colours = picture->GetView();
        colours.alphaCounts  = false;
        const auto opaque    = Kernel::MakePtr<CLtBitmap>(all.Size(), 24);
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

// With the mapping and the clip of a context, into another sink
template <class Handle>
bool PlayThrough(std::unique_ptr<gdi::Sink> sink, const CDC& like, const Handle& file, const CRect& target,
                 gdi::PlayOptions options) {
    CDC front(std::move(sink), {});
    front.State() = like.State();
    return gdi::Play(file, target, front, std::move(options));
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

[[maybe_unused]] const MetafilePlayer noPlayer = SetMetafilePlayer(PlayEitherKind);

// What cannot be converted is played in its own form.
MetafileHandle InFormFor(RC_PicMode mode, const CMetafile& picture, bool& complete) {
    if (mode == RC_PicMode::Records || mode == RC_PicMode::Box)
        return picture.GetHandle();
    const auto extent = [&](int side) {
        return picture.IsBBoxValid() ? MulDiv(std::abs(std::max(side, -INT32_MAX)), 2540, picture.GetUpi())
                                     : 10000;
    };
    const CSize size = picture.GetBBox().Size();
    if (HENHMETAFILE converted =
            gdi::ToEmf(picture.GetHandle(), {MM_ANISOTROPIC, extent(size.cx), extent(size.cy)}, &complete))
        return converted;
    return picture.GetHandle();
}

MetafileHandle InFormFor(RC_PicMode mode, const CEnhMetafile& picture, bool& complete) {
    if (HMETAFILE converted =
            mode == RC_PicMode::Records ? gdi::ToWmf(picture.GetHandle(), &complete) : nullptr)
        return converted;
    return picture.GetHandle();
}

} // namespace

void CRenderContext::PlayMetaFile(const CGDIMetafile* picture, const CRect& rect, const CString& name,
                                  int options) {
    DrawAsObject([&] {
        bool complete = true;
        if (const auto* older = dynamic_cast<const CMetafile*>(picture))
            PlayMetaFile(InFormFor(GetPicMode(), *older, complete), rect, name, options);
        else if (const auto* enhanced = dynamic_cast<const CEnhMetafile*>(picture); TC_VERIFY(enhanced))
            PlayMetaFile(InFormFor(GetPicMode(), *enhanced, complete), rect, name, options);
        if (!complete)
            WarnOfMissingParts(*this);
    });
}

template <class Handle>
bool RecordPlayer<Handle>::Play(const Handle& file, const CRect& destination) {
    gdi::PlayOptions options = WithFontMap(context);
    options.admit            = IsPlainPainting;
    options.keepPaths = options.distrustZeroWidths = true;
    const bool         onPixels = leastWidth == 0 && dynamic_cast<const CBitmapRC*>(&context);
    CMetaFileDrawState sink(context, destination,
                            onPixels ? context.GetInverseTransform().ApplyTo(1.0) : leastWidth);
    if (gdi::Play(file, sink.GetTarget(), sink, options))
        return true;
    if (!context.AbortDraw())
        WarnOfMissingParts(context);
    return sink.HasDrawn();
}

template <class Handle>
bool DirectPlayer<Handle>::Play(const Handle& file, const CRect& destination) {
    if (!dc || !dc->Sink())
        return false;
    gdi::PlayOptions options = WithFontMap(context);
    options.after            = context.GetCurrentTransform();
    options.colour = [this, key = GetKeyColour(context)](COLORREF& colour, gdi::PlayOptions::Use use) {
        const COLORREF mapped = context.MapColour(colour)->GetRGB();
        if (mapped == key)
            return use == gdi::PlayOptions::TextColour;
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

template class RecordPlayer<HMETAFILE>;
template class RecordPlayer<HENHMETAFILE>;
template class DirectPlayer<HMETAFILE>;
template class DirectPlayer<HENHMETAFILE>;

class CMetaFilePlayerDC::Recolouring : public gdi::BorrowedSink {
public:
    explicit Recolouring(const CMetaFilePlayerDC& owner) : BorrowedSink(*owner.dc->Sink()), player(owner) {}

    bool Shape(const gdi::State& state, const T2DPolyDblCurve& shape, bool fill, bool stroke) override {
        const CColour* replacement = nullptr;
        if (!player.inPolygon || !player.mapper ||
            !player.mapper->LookupRGBColour(state.brush->colour, replacement))
            return sink.Shape(state, shape, fill, stroke);
        gdi::Brush brush = *state.brush;
        brush.colour     = replacement->GetRGB();
        gdi::State other = state;
        other.brush      = std::make_shared<const gdi::Brush>(brush);
        return sink.Shape(other, shape, fill, stroke);
    }

private:
    const CMetaFilePlayerDC& player;
};

int CMetaFilePlayerDC::EnumProc(const gdi::Op& op) {
    inPolygon = op.record == wmf::Polygon || op.record == wmf::PolyPolygon;
    return 1;
}

bool CMetaFilePlayerDC::PlayMetaFile(const HMETAFILE& file) {
    if (!dc || !dc->Sink())
        return false;
    const gdi::State& state = dc->State();
    CRect             window(state.windowOrg, state.windowExt);
    if (state.mapMode <= MM_TWIPS) { // these have no extents: the file's first window keeps its size
        std::optional<CSize> first;
        gdi::Walk(file, [&](const gdi::Op& op, const gdi::State& after) {
            if (op.record == wmf::SetWindowExt && !first)
                first = after.windowExt;
        });
        window = CRect(state.windowOrg, first.value_or(CSize(1, 1)));
    }
    return PlayThrough(std::make_unique<Recolouring>(*this), *dc, WithWindow(file, window), window,
                       {.admit = [this](const gdi::Op& op) { return EnumProc(op) != 0; }});
}

} // namespace TovixGDI
