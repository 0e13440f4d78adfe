// Pictures through a warp. The vertices of the mesh's quads carry places in the picture, so each span of a
// quad is one row of samples.
#include "platform/base/Verify.h"
#include "platform/common/Bands.h"
#include "platform/pixels/PixelServices.h"
#include "platform/raster/OwnedPixels.h"
#include "platform/raster/Plane.h"
#include "platform/raster/Rasterizer.h"
#include "platform/raster/Sampler.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/Copies.h"
#include "src/bitmaps/MemoryBitmap.h"
#include "src/colour/ColOrder.h"
#include "src/fills/SpanMaps.h"
#include "src/fills/meshes/MeshGrid.h"
#include "src/fills/meshes/WarpMapping.h"

#include <cstring>

namespace TovixGDI {
namespace {

using TovixPixels::Layout;
using TovixPixels::View;

using Place = double __attribute__((vector_size(16)));
using Quad  = std::array<TovixRaster::QuadVertex<Place>, 4>;
using Span  = TovixRaster::QuadSpan<Place>;

CRect WholeOf(const View& view) { return {0, 0, view.width, view.height}; }

// ---- Where the pixels come from

class SourceGrid {
public:
    // Sums of transforms run from left to right: unit square, source box, then picture or result.
    // The mesh needs its counterpart here, so callers ask CanMap first.
    SourceGrid(const CWarpMesh& mesh, const T2DLtGeneral& meshToSource, const T2DLtGeneral& meshToPixels,
               const CRect& area)
        : lattice(*mesh.GetCounterpart()), toSource(WarpMapping::GetPlacement(mesh) + meshToSource),
          grid(mesh, T2DMatrix3x3(WarpMapping::GetPlacement(mesh) + meshToPixels), mesh.GetQuality(), area) {}

    // The rim comes first, so that it shows only where no patch does.
    template <class Visit>
    void ForEachQuad(const CRect& part, Visit visit) const {
        // For each patch of the bent mesh, the patch at the same row and column of the lattice is
        // brought into the picture once. The function returned holds its own copy of it and tells
        // which place belongs to a corner at (u, v).
        const auto placesIn = [&](const MeshGrid::Patch& patch) {
            T2DMesh_Patch unbent(lattice.GetJunction(patch.row, patch.column), Mesh_NextCol);
            unbent.Transform(toSource);
            return [unbent](double u, double v) {
                const T2DDblPoint point = unbent.Evaluate(u, v);
                return Place{point.x, point.y};
            };
        };
        grid.ForEachRimQuad(part, placesIn, visit);
        grid.ForEachQuad(part, placesIn, visit);
    }

    // Of the places that the pixels of a part show
    std::optional<T2DDblRect> GetBox(const CRect& part) const {
        // It starts inside out, so the first point sets all four sides. If no pixel is met it
        // stays that way, and the answer is none.
        T2DDblRect box(HUGE_VAL, -HUGE_VAL, HUGE_VAL, -HUGE_VAL);
        ForEachQuad(part, [&](const Quad& quad) {
            TovixRaster::ScanQuad(quad, part, [&](const Span& span) {
                // Places change evenly along a span, so its two end pixels bound the rest. `to` is
                // exclusive: a span from 10 to 15 is looked at in 10 and 14.
                for (const int x : {span.from, span.to - 1}) {
                    // `values` belongs to the pixel at `first`, which need not be `from`. With
                    // first 10, value 3 and step 0.5, pixel 14 shows 3 + 0.5 * 4 = 5.
                    const Place place = span.values + span.step * (double(x) - span.first);
                    box |= T2DDblPoint(place[0], place[1]);
                }
            });
        });
        return box.left <= box.right ? std::optional(box) : std::nullopt;
    }

private:
    const T2DMesh_Net& lattice;
    T2DMatrix3x3       toSource;
    MeshGrid           grid;
};

// ---- The picture

Layout GetResultLayout(const View& picture) {
    return IsInk(picture.layout) ? Layout::Cmyka40 : Layout::Bgr32;
}

View Convert(const View& picture, const CRect& part) {
    // The copy begins at 0, 0 whatever the part was. It is empty if the pixels can't be converted,
    // and then nothing is drawn.
    View copy = TovixRaster::MakePixels(GetResultLayout(picture), part.Width(), part.Height());
    if (!Kernel::CopyPixels(copy, picture, &part))
        return {};
    // The result's layout has room for alpha even where the picture had none, so whether it means
    // anything must be carried over.
    copy.alphaCounts = picture.HasTransparency();
    return copy;
}

View GetPicture(const Kernel::CBaseBitmap* bitmap, bool opaque) {
    if (!bitmap)
        return {};
    const auto* const drawn = dynamic_cast<const CBitmap*>(bitmap);
    View              whole = drawn ? GetDrawnPixels(*drawn) : View(*bitmap);
    // `opaque` can only switch alpha off; a picture without any does not gain it.
    whole.alphaCounts       = whole.alphaCounts && !opaque;
    const CRect part        = Intersection(bitmap->GetClipRect(), WholeOf(whole));
    // Pixels are copied only if the clip cuts something off. Either way the view begins at the
    // clip's corner, which is why callers lay the whole of it over their source rectangle.
    return whole.IsEmpty() || part.IsRectEmpty() ? View()
           : part == WholeOf(whole)              ? whole
                                                 : Convert(whole, part);
}

// The picture as it is sampled: itself where that can be, else the part that shows, converted or reduced
class PictureSamples {
public:
    // `shrinking`: of the picture's pixels to one of the result, across and down
    template <class GetShown>
    PictureSamples(const View& picture, T2DDblSize shrinking, GetShown getShown) : samples(picture) {
        // The boxes take the whole powers of two and the filter takes the rest: a factor of 5
        // gives 2 halvings, boxes of 4 pixels, and leaves 1.25. Up to 2 the filter does it alone.
        // The cap keeps a box within 32768 pixels.
        const auto halvings = [](double factor) { return factor > 2 ? std::min(std::ilogb(factor), 15) : 0; };
        const CSize shift(halvings(shrinking.cx), halvings(shrinking.cy)), box(1 << shift.cx, 1 << shift.cy);
        const bool  readable =
            GetSampledLayout(picture, SampleExtend::Clamp) == picture.layout && !picture.alpha;
        // The picture itself is sampled, with scale 1 and origin 0, and `getShown` is not called.
        // That saves a walk over all quads.
        if (readable && shift == CSize())
            return;

        // In whole boxes, with a margin for the filter; never empty
        const CRect shown = getShown().value_or(T2DDblRect()).RoundOut();
        const auto  boxes = [](int from, int to, int size, int bits) {
            // The last box may be a partial one: 10 pixels in boxes of 4 make ((10 - 1) >> 2) + 1
            // = 3.
            const int64_t count = ((size - 1) >> bits) + 1;
            // For pixels 40 to 60 of 100 in boxes of 4, the boxes run from 10 - 2 = 8 to 15 + 3 =
            // 18, that is pixels 32 to 72. The 64-bit sums leave room for the margin at extreme
            // places.
            const int64_t first = std::clamp<int64_t>(int64_t(from >> bits) - 2, 0, count - 1);
            return std::pair<int, int>(first, std::clamp<int64_t>(int64_t(to >> bits) + 3, first + 1, count));
        };
        const auto [left, right] = boxes(shown.left, shown.right, picture.width, shift.cx);
        const auto [top, bottom] = boxes(shown.top, shown.bottom, picture.height, shift.cy);
        // Counted in boxes and not in pixels; `scale` leads from pixels to boxes, and Write
        // applies it before it takes the origin off.
        origin                   = {left, top};
        scale                    = Place{1.0 / box.cx, 1.0 / box.cy};
        if (!readable)
            samples =
                Convert(picture, Intersection({left * box.cx, top * box.cy, right * box.cx, bottom * box.cy},
                                              WholeOf(picture)));
        if (shift == CSize() || samples.IsEmpty())
            return;
        View reduced        = TovixRaster::MakePixels(samples.layout, right - left, bottom - top);
        reduced.alphaCounts = samples.alphaCounts;
        // A readable picture is still whole here, so reading starts at the origin. A converted one
        // already begins there.
        ReduceByBoxes(reduced, samples, readable ? origin : CPoint(), shift);
        samples = reduced;
    }

    bool IsEmpty() const { return samples.IsEmpty(); }

    // The pixels of a span, in the layout of the result. They may be left without alpha: see NeedsAlpha.
    void Write(const Span& span, BYTE* out) const {
        // Places come in pixels of the picture, while the samples may be reduced.
        const Place   start = span.values * scale, step = span.step * scale;
        const int64_t du = ToSamplePosition(step[0]), dv = ToSamplePosition(step[1]);
        const auto    sample = [&](int x, int count, BYTE* to) {
            // Positions are fixed-point numbers with 32 bits of fraction. Each is counted from the
            // span's first pixel, so the pieces of a long span join without a drift. The unsigned
            // product wraps where a signed one would be undefined.
            const auto at = [&](double first, int64_t each, int less) {
                return int64_t(ToSamplePosition(first) + uint64_t(each) * uint64_t(int64_t(x) - span.first) -
                                  (uint64_t(less) << 32));
            };
            SampleRow(samples, at(start[0], du, origin.x), at(start[1], dv, origin.y), du, dv, count, true,
                         to);
        };
        const Layout wanted = GetResultLayout(samples);
        // No detour where the layouts agree: the samples go straight into the result.
        if (samples.layout == wanted)
            return sample(span.from, span.to - span.from, out);

        const int  size = GetSampleSize(samples.layout), wantedSize = GetSampleSize(wanted);
        const bool swapped = Describe(samples.layout).model == TovixPixels::Model::Rgb;
        for (int x = span.from; x < span.to; x += spanPiece) {
            const int count = std::min(spanPiece, span.to - x);
            BYTE      row[4 * spanPiece]; // so that all pixels can be read as words
            sample(x, count, row);
            for (const BYTE* pixel = row; pixel != row + count * size; pixel += size, out += wantedSize) {
                // A pixel of 3 bytes need not lie on a word boundary, hence the copy. The byte too
                // many that it brings is masked out below.
                DWORD word;
                std::memcpy(&word, pixel, sizeof word);
                // Grey goes into all three colours: 0x80 becomes 0x808080.
                const DWORD colour = size == 1 ? *pixel * 0x010101u : swapped ? SwapRedAndBlue(word) : word;
                // The fourth byte is taken over only from a pixel that has one; the others become
                // opaque. With inks it is no alpha, so the fifth byte gets its 255 separately.
                const DWORD last   = size == 4 ? word : ~DWORD(0);
                word               = (colour & 0xFFFFFF) | (last & 0xFF000000);
                std::memcpy(out, &word, sizeof word);
                if (wantedSize == 5)
                    out[4] = 255;
            }
        }
    }

    // Of such a picture only the coverage says how opaque a pixel is.
    bool NeedsAlpha() const { return Describe(samples.layout).alpha && !samples.alphaCounts; }

private:
    View   samples;
    Place  scale{1, 1};
    CPoint origin;
};

// In a folded mesh, what lies beside the picture must not cover it.
bool IsBesidePicture(const Quad& quad, const View& picture, double margin) {
    const double sides[] = {double(picture.width), double(picture.height)};
    for (const int axis : {0, 1}) {
        const auto [least, most] = std::minmax(
            {quad[0].values[axis], quad[1].values[axis], quad[2].values[axis], quad[3].values[axis]});
        // A quad must lie off by more than the margin and more than its own extent. For a picture
        // 100 wide with margin 2, one from 103 to 104 is dropped, and one from 101 to 108 stays,
        // for 101 is not beyond 107.
        const double reach = std::max(margin, most - least);
        if (most < -reach || least > sides[axis] + reach)
            return true;
    }
    return false;
}

// ---- The result

Kernel::CPtr<CBitmap> CreateResult(const View& picture, CSize size) {
    const bool                  inks = IsInk(picture.layout);
    const Kernel::CPtr<CBitmap> result(inks ? static_cast<CBitmap*>(new CCMYKBitmap) : new CMemoryBitmap);
    // The pixels hold anything at first. Draw clears every row before it puts something there.
    if (!result->CreateNoFill(size.cx, size.cy, inks ? 40 : 32,
                              inks ? Kernel::ColourOrder::Cmyk : Kernel::ColourOrder::Bgr,
                              Kernel::BitmapOrigin::Top))
        return nullptr;
    result->SetTransparent(true);
    return result;
}

// To paper that does not show
void Clear(const View& result, int from, int to, int y) {
    // White for RGB and no ink for CMYK, both with alpha 0. That is why zeros will do for the five
    // bytes of an ink pixel.
    if (result.layout == Layout::Bgr32)
        FillSpan(reinterpret_cast<DWORD*>(result.Row(y)) + from, nullptr, to - from, 0xFFFFFF, 0);
    else
        std::memset(result.Row(y) + size_t(from) * 5, 0, size_t(to - from) * 5);
}

// Smooth scales alpha by the share of a pixel that the outline covers. Hard counts a pixel that is
// touched at all as covered whole.
enum class Rim { Smooth, Hard };

// The two transforms meet in the space of the source box, where the bending takes place: one leads
// there from the picture, the other on to the result.
struct PictureWarp {
    const CWarpMesh& mesh;
    View             picture;
    T2DLtGeneral     pictureToMesh, meshToPixels;

    // The picture's outline, bent, in pixels. Only what lies within the source box can curve.
    std::vector<T2DDblPoint> GetOutline() const {
        T2DDblQuad corners(WholeOf(picture));
        corners.Transform(T2DMatrix3x3(pictureToMesh));
        WarpMapping              mapping(mesh);
        std::vector<T2DDblPoint> outline;
        const T2DLtGeneral       toUnit = WarpMapping::GetPlacement(mesh).GetInverse();
        const T2DDblRect         range  = mesh.GetCounterpart()->GetBBox();
        const T2DDblRect bent = (WarpMapping::GetPlacement(mesh) + meshToPixels).ApplyToDRect(mesh.GetBBox());
        // A step for about every 4 pixels along the diagonal of the bent mesh. A diagonal of 800
        // gives 200 steps for a length of 1 in the unit square.
        const double     stepsAcross =
            std::clamp(std::hypot(bent.right - bent.left, bent.bottom - bent.top) / 4, 1.0, 4096.0);

        for (int side = 0; side < 4; ++side) {
            const T2DDblPoint a = toUnit.ApplyTo(corners[side]), b = toUnit.ApplyTo(corners[side + 1]);

            // In stretches between the places where it passes the lines of the box's sides
            std::vector<double> cuts{0, 1};
            // A side running from -0.5 to 1.5 across a range of 0 to 1 is cut at 0.25 and 0.75.
            // One that runs parallel to a line divides by zero, and the infinity or NaN fails the
            // test below.
            for (const double t : {(range.left - a.x) / (b.x - a.x), (range.right - a.x) / (b.x - a.x),
                                   (range.top - a.y) / (b.y - a.y), (range.bottom - a.y) / (b.y - a.y)})
                if (t > 0 && t < 1)
                    cuts.push_back(t);
            std::ranges::sort(cuts);
            for (size_t i = 1; i < cuts.size(); ++i) {
                // The diagonal of the unit square is about 1.41, so a stretch inside it keeps its
                // full share. The cap only holds back long ones outside, which would otherwise
                // take steps without limit.
                const double share = std::min(a.Distance(b) * (cuts[i] - cuts[i - 1]), 1.5);
                const int    steps = std::max(ToInt(share * stepsAcross), 1);
                // The end of a stretch is left out, being the start of the next one.
                for (int step = 0; step < steps; ++step) {
                    const double t = Between(cuts[i - 1], cuts[i], double(step) / steps);
                    // One mapping serves the whole walk, as neighbouring points mostly lie in the
                    // same cell or the next.
                    outline.push_back(meshToPixels.ApplyTo(
                        mapping.Bend(PointBetween(corners[side], corners[side + 1], t))));
                }
            }
        }
        return outline;
    }

    // The result covers the area; outside `needed` it is left transparent.
    Kernel::CPtr<CBitmap> Draw(const CRect& area, const CRect& needed, Rim rim) const try {
        if (area.IsRectEmpty() || !pictureToMesh.HasInverse() || !meshToPixels.HasInverse())
            return nullptr;
        const auto result = CreateResult(picture, area.Size());
        if (!result)
            return nullptr;

        // Its bounds limit all that follows: the grid, the part of the picture that is prepared,
        // and each band.
        Rasterizer cover(Intersection(area, needed));
        const auto outline = GetOutline();
        cover.Add(outline.data(), int(outline.size()));

        const SourceGrid     grid(mesh, pictureToMesh.GetInverse(), meshToPixels, cover.GetBounds());
        // How large a pixel of the picture comes out before any bending. Its inverse chooses the
        // reduction, one for the whole picture.
        const T2DLtScale     growth = (pictureToMesh + meshToPixels).GetScale();
        const T2DDblSize     shrinking(1 / growth.GetX(), 1 / growth.GetY());
        const PictureSamples samples(picture, shrinking, [&] { return grid.GetBox(cover.GetBounds()); });
        if (samples.IsEmpty())
            return nullptr;

        const View out  = *result;
        const int  size = GetSampleSize(out.layout);
        // Coordinates are those of the area, while the bitmap begins at the area's corner.
        const auto at   = [&](int x, int y) { return out.Row(y - area.top) + size_t(x - area.left) * size; };
        // Two pixels of the result, measured in pixels of the picture.
        const auto margin = 2 * std::max(shrinking.cx, shrinking.cy);
        const auto write  = [&](const Span& span) {
            BYTE* const first = at(span.from, span.y);
            samples.Write(span, first);
            for (int i = 0, count = samples.NeedsAlpha() ? span.to - span.from : 0; i < count; ++i)
                first[size_t(i) * size + size - 1] = 255;
        };
        const auto cut = [&](const CoverSpan& span) {
            // Alpha stays as it was sampled, for full coverage would multiply it by 255 / 255.
            if (!span.covers && (span.cover == 255 || (span.cover && rim == Rim::Hard)))
                return;
            BYTE* alpha = at(span.x, span.y) + size - 1;
            for (int i = 0; i < span.length; ++i, alpha += size) {
                // Rounded to the nearest: alpha 200 at level 128 gives (25600 + 127) / 255 = 100.
                const int level = span.covers ? span.covers[i] : span.cover;
                *alpha          = BYTE((*alpha * (level && rim == Rim::Hard ? 255 : level) + 127) / 255);
            }
        };

        // Each band clears, draws and cuts its own rows only, so the bands share nothing that they
        // write.
        ParallelRows(area.Height(), area.Width(), [&](int top, int bottom) {
            // Before the return below, since rows that the outline does not reach must be cleared
            // too.
            for (int y = top; y < bottom; ++y)
                Clear(out, 0, out.width, y);
            const CRect band =
                Intersection({area.left, area.top + top, area.right, area.top + bottom}, cover.GetBounds());
            if (band.IsRectEmpty())
                return;
            // Later quads overwrite earlier ones, so the order of ForEachQuad decides what shows
            // where the mesh folds over itself.
            grid.ForEachQuad(band, [&](const Quad& quad) {
                if (!IsBesidePicture(quad, picture, margin))
                    TovixRaster::ScanQuad(quad, band, write);
            });

            // The first pixel that no span has dealt with yet. Quads also fill pixels beside the
            // outline, and whatever lies between two spans is cleared again. This relies on spans
            // that come row by row, from left to right.
            CPoint     done      = band.TopLeft();
            const auto clearUpTo = [&](CPoint end) {
                // From (5, 2) to (8, 4) it clears row 2 from 5 on, all of row 3, and row 4 up to
                // 8.
                for (; done.y < end.y; done = {band.left, done.y + 1})
                    Clear(out, done.x - area.left, band.right - area.left, done.y - area.top);
                if (done.x < end.x)
                    Clear(out, done.x - area.left, end.x - area.left, done.y - area.top);
            };
            cover.SweepBatches(band, [&](std::span<const CoverSpan> spans) {
                for (const CoverSpan& span : spans) {
                    clearUpTo({span.x, span.y});
                    cut(span);
                    done.x = span.x + span.length;
                }
            });
            // The end lies at the left of the row below the band, so the remaining rows are
            // cleared and nothing beyond them.
            clearUpTo({band.left, band.bottom});
        });
        return result;
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
};

// For a warp that ends in the caller's space, and not yet in pixels
Kernel::CPtr<CBitmap> DrawOver(PictureWarp warp, const CRect& rect, const T2DLtGeneral& toDevice,
                               const CRect* clip) {
    const CRect        area(CPoint(), CWarpMesh::GetPictureSize(rect, toDevice));
    // The target comes first and the origin second: this leads from `rect` onto the pixels of the
    // result.
    const T2DLtGeneral toResult(area, rect);
    // The clip goes from the device back to the caller's space, and from there into the result.
    const CRect        needed = clip ? (toDevice.GetInverse() + toResult).ApplyToMaxRect(*clip) : area;
    if (rect.IsRectEmpty() || Intersection(area, needed).IsRectEmpty())
        return nullptr;
    // `warp` came by value, so the caller's own still ends in the caller's space.
    warp.meshToPixels += toResult;
    return warp.Draw(area, needed, Rim::Hard);
}

} // namespace

CSize CWarpMesh::GetPictureSize(const CRect& rect, const T2DLtGeneral& toPixels) {
    constexpr double most = 64e6, longest = 1 << 20;
    // Anything that is not above 1 counts as 1, so the division below has no zero to meet.
    const auto       side = [&](double units, double scale) {
        const double length = std::abs(units * scale);
        return length > 1 ? std::min(length, longest) : 1;
    };
    const double width  = side(rect.Width(), toPixels.GetScale().GetX());
    const double height = side(rect.Height(), toPixels.GetScale().GetY());
    // Both sides shrink by the same share: 16000 by 16000 is four times too much, so each is
    // halved to 8000.
    const double share  = std::min(std::sqrt(most / (width * height)), 1.0);
    return {std::max(RoundHalfUp(width * share), 1), std::max(RoundHalfUp(height * share), 1)};
}

CRect CWarpMesh::GetSourceArea(const CRect& bent, const T2DLtGeneral& toMesh,
                               const T2DLtGeneral& toPixels) const {
    if (bent.IsRectEmpty() || !CanMap() || !toMesh.HasInverse())
        return {};
    CRect              pixels(CPoint(), GetPictureSize(bent, toPixels));
    // Worked out before the rectangle grows, so that `bent` still falls on the pixels it was
    // measured for. The extra pixel on each side then catches what lies just across the border.
    const T2DLtGeneral meshToPixels = toMesh.GetInverse() + T2DLtGeneral(pixels, bent);
    pixels.InflateRect(1, 1);
    // The inverse of `toMesh` stands where Draw passes the way into the picture, so the places
    // found are in the caller's space.
    const auto box = SourceGrid(*this, toMesh.GetInverse(), meshToPixels, pixels).GetBox(pixels);
    if (!box)
        return {};

    // A filter reads beyond the place that it is asked for.
    CRect area = box->RoundOut();
    // Three pixels of the result in the caller's units, and one unit more. For 200 units on 100
    // pixels, 102 with the border, that is 3 * 200 / 102 + 1, or about 6.9.
    area.InflateRect(ToInt(3.0 * bent.Width() / pixels.Width() + 1),
                     ToInt(3.0 * bent.Height() / pixels.Height() + 1));
    return area;
}

Kernel::CPtr<CBitmap> CWarpMesh::ApplyTo(const CBitmap* bitmap, const CRect& sourceRect, CRect& destRect,
                                         const T2DLtGeneral& meshToDevice, const T2DLtGeneral& toMesh,
                                         const CRect* clip, bool opaque, const T2DLtGeneral* extra) const {
    const View picture = GetPicture(bitmap, opaque);
    if (!TC_VERIFY(!picture.IsEmpty() && toMesh.HasInverse()) || !CanMap())
        return nullptr;
    // From the picture's pixels onto sourceRect, then through `extra`, then to the mesh. The way
    // out stops in the caller's space, and DrawOver adds the pixels.
    const PictureWarp warp{*this, picture,
                           T2DLtGeneral(sourceRect, WholeOf(picture)) + (extra ? *extra : T2DLtGeneral()) +
                               toMesh,
                           toMesh.GetInverse()};
    // The outline is still in the caller's space here, as destRect must be.
    if (GetInterpolator() == Interpolator_Texture && IsSimpleLinearMesh())
        destRect = GetBoxAround(warp.GetOutline()).RoundOut();
    return DrawOver(warp, destRect, toMesh + meshToDevice, clip);
}

Kernel::CPtr<CBitmap> CWarpMesh::ApplyToRect(const CBitmap* bitmap, const CRect& sourceRect,
                                             const CRect& destRect, const T2DLtGeneral& toMesh,
                                             const T2DLtGeneral& toPixels) const {
    const View picture = GetPicture(bitmap, false);
    if (!TC_VERIFY(!picture.IsEmpty()) || !CanMap())
        return nullptr;
    // Without a clip the whole rectangle is needed.
    return DrawOver(
        {*this, picture, T2DLtGeneral(sourceRect, WholeOf(picture)) + toMesh, toMesh.GetInverse()}, destRect,
        toPixels, nullptr);
}

Kernel::CPtr<CBitmap> CWarpMesh::ApplyToBmp(Kernel::CPtr<const CBitmap> bitmap, CRect sourceRect,
                                            T2DLtGeneral toMesh, T2DLtGeneral toDevice, CRect& destRect,
                                            const CRect* clip) const {
    const View picture = GetPicture(bitmap.get(), false);
    if (!TC_VERIFY(!picture.IsEmpty()) || !CanMap())
        return nullptr;
    // This way out goes right to the device, so the outline's box is in its pixels and Draw needs
    // no further scaling.
    const PictureWarp warp{*this, picture, T2DLtGeneral(sourceRect, WholeOf(picture)) + toMesh,
                           toMesh.GetInverse() + toDevice};
    const CRect       whole = GetBoxAround(warp.GetOutline()).RoundOut();
    // A picture squeezed flat has no way back from the mesh. The empty rectangle tells the caller
    // so, and Draw returns null for it.
    destRect = warp.pictureToMesh.HasInverse() ? Intersection(whole, clip ? *clip : whole) : CRect();
    return warp.Draw(destRect, destRect, Rim::Smooth);
}

Kernel::CPtr<CBitmap> CWarpMesh::ApplyToBmp(Kernel::CPtr<const CBitmap> bitmap, T2DLtGeneral toMesh,
                                            T2DLtGeneral toDevice, const CRect* clip) const {
    const View picture = GetPicture(bitmap.get(), false);
    if (!TC_VERIFY(!picture.IsEmpty()) || !CanMap())
        return nullptr;
    // The picture goes straight onto the source box, so `toMesh` serves only for the way out.
    const PictureWarp warp{*this, picture, T2DLtGeneral(sourceBox, WholeOf(picture)),
                           toMesh.GetInverse() + toDevice};
    const CRect       whole = warp.meshToPixels.ApplyToMaxRect(GetDestBBox(true));
    const CRect       area  = Intersection(whole, clip ? *clip : whole);
    return warp.Draw(area, area, Rim::Smooth);
}

void CWarpMesh::ScanAdaptive(Kernel::CBaseBitmap& target, const T2DMatrix3x3& toPixels) const {
    CBitmapMesh::ScanAdaptive(target, toPixels);
    const View picture = GetPicture(GetSrcBitmap(), false), to = target;
    if (picture.IsEmpty() || !CanMap())
        return;
    // `toPixels` starts from the unit square, so the source box is first led back to it.
    const PictureWarp warp{*this, picture, T2DLtGeneral(sourceBox, WholeOf(picture)),
                           WarpMapping::GetPlacement(*this).GetInverse() + toPixels.GetAffine()};
    const CRect       area = Intersection(target.GetClipRect(), WholeOf(to));
    const auto        bent = warp.Draw(area, area, Rim::Hard);
    // If nothing was drawn the view is empty, and the loop below has no rows.
    const View        from = bent ? View(*bent) : View();

    // Run by run, for the rest of the target stays as it is
    const size_t size = GetSampleSize(from.layout);
    for (int y = 0; y < from.height; ++y)
        for (int start = 0, end; start < from.width; start = end + 1) {
            // A run ends at the first pixel whose alpha is 0, and the next one starts after it.
            // Alphas 0, 255, 255, 0 give one run, from 1 to 3.
            for (end = start; end < from.width && from.Row(y)[end * size + size - 1];)
                ++end;
            // `run` counts from the corner of the drawn bitmap, `place` from that of the target.
            CRect run(start, y, end, y + 1), place = run;
            place.OffsetRect(area.left, area.top);
            if (end > start)
                Kernel::CopyPixels(to, from, &run, &place);
        }
}

} // namespace TovixGDI
