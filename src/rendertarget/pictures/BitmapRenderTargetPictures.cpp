// Pictures in world and in device space, frames, and the box that stands for a missing picture

#include "platform/base/Verify.h"
#include "platform/geometry/Clip.h"
#include "platform/pixels/PixelServices.h"
#include "platform/pixels/PixelStore.h"
#include "src/attributes/Brush.h"
#include "src/attributes/Pictures.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/Copies.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/colour/DrawMode.h"
#include "src/fills/Fill.h"
#include "src/fills/SpanMaps.h"
#include "src/fills/meshes/BentBorder.h"
#include "src/fills/pictures/PictureInks.h"
#include "src/fills/pictures/TiledFrame.h"
#include "src/render/DrawingSessions.h"
#include "src/rendertarget/BitmapRenderTarget.h"
#include "src/rendertarget/SpanConvMask8.h"
#include "src/rendertarget/pictures/BitmapFillSpanGenerator.h"
#include "src/rendertarget/pictures/BitmapSpanSource.h"
#include "src/rendertarget/pictures/ReducedPicture.h"
#include "src/strokes/BrushEdge.h"
#include "src/text/PictureName.h"

#include <cstring>

namespace TovixGDI {

namespace {

using TovixPixels::Layout;
using TovixPixels::View;

// Of the target itself a copy is drawn: its rows would be read after they are written.
View GetPixels(const CBitmap* bitmap, const Kernel::CPtr<CBitmap>& target) {
    if (!bitmap)
        return {};
    const View view = GetDrawnPixels(*bitmap);
    return bitmap == target.get()
               ? CopyForSampling(view, CRect(0, 0, view.width, view.height), SampleExtend::Clamp)
               : view;
}

// A byte for each pixel. Empty: no pixels, or no memory.
View AsMask(const View& picture) {
    if (picture.IsEmpty() || Describe(picture.layout).bitsPerPixel == 8)
        return picture;
    const HBITMAP levels = TovixPixels::PixelStore::Make(picture.width, picture.height, Layout::Grey8);
    return levels && Kernel::CopyPixels(*levels, picture) ? View(*levels) : View();
}

Fill::BlendMode GetBlendMode(const CGDIBrush* brush) { return brush ? brush->GetBlendMode() : Fill::Normal; }

bool ChangesNothing(const CGDIBrush* brush) {
    return !brush || (brush->IsNone() && brush->GetFill()->GetAlpha() == 255 && !brush->IsTransparent());
}

void AddRectangle(RenderTargetRasterizer& renderer, int width, int height, const T2DLtGeneral& toDevice) {
    const CPoint corners[] = {{0, 0}, {width, 0}, {width, height}, {0, height}};
    renderer.GetRasterizer().Add(corners, std::size(corners), toDevice);
}

// A picture as the draw mode leaves it. One that comes in inks for a target in light must be for a plate of
// these, which is then shown in greys.
class SpansThroughDrawMode : public SpanSource {
public:
    // The draw mode is held by reference and the transform by pointer, so both must outlive this
    // source.
    SpansThroughDrawMode(std::unique_ptr<SpanSource> picture, SpanFormat ofPicture,
                         const FillSpanRequest& request)
        : picture(std::move(picture)), mode(*request.drawMode), transform(request.colourTransform),
          inks(ofPicture == SpanFormat::Cmyk), inGreys(inks && request.format != SpanFormat::Cmyk) {}

    void Generate(DWORD* colours, BYTE* alpha, int x, int y, int count) const override {
        // In greys the picture gives ink in all four bytes, so its alpha needs an array until the
        // result has a top byte free for it.
        std::vector<BYTE> opacity(inGreys ? count : 0);
        picture->Generate(colours, inGreys ? opacity.data() : alpha, x, y, count);
        Kernel::CPtr<CBitmap> row = Kernel::MakePtr<CLtBitmap>(count, 1, 32, Kernel::ColourOrder::Rgb);
        if (inks)
            row = Kernel::MakePtr<CCMYKBitmap>(count, 1, 32);
        BYTE* const pixels = row->GetView().Row(0);
        std::memcpy(pixels, colours, 4 * size_t(count));
        mode.Process(row.get(), transform, nullptr);
        // In light the top byte comes from the picture and not from the processed row; with inks
        // it is the fourth ink and is taken over like the others.
        const DWORD kept = inks ? 0 : 0xFF000000; // the alpha
        for (int i = 0; i < count; ++i) {
            DWORD left;
            std::memcpy(&left, pixels + 4 * ptrdiff_t(i), 4);
            // The lowest byte of the plate is an amount of ink, so it is inverted: 55 gives level
            // 200 in red, green and blue, and 255 gives black.
            colours[i] = inGreys ? DWORD(opacity[i]) << 24 | (255 - (left & 255)) * 0x010101
                                 : (colours[i] & kept) | (left & ~kept);
        }
    }

private:
    const std::unique_ptr<SpanSource> picture;
    const CDrawMode&                  mode;
    const CGDIColourTransform* const  transform;
    const bool                        inks, inGreys;
};

std::unique_ptr<SpanSource> ThroughDrawMode(std::unique_ptr<SpanSource> picture, SpanFormat ofPicture,
                                            const FillSpanRequest& request) {
    if (!picture || !request.drawMode)
        return picture;
    return std::make_unique<SpansThroughDrawMode>(std::move(picture), ofPicture, request);
}

void TellDamage(BitmapRenderTarget& page, const CBitmap& picture) {
    if (const auto& file = picture.GetDamagedFile())
        page.OutputWarning(DescribeDamagedPicture(*file), false);
}

T2DLtGeneral MoveTo(CPoint point) { return T2DLtTranslate(point.x, point.y); }

// A picture goes on into ink that is added to it.
bool AddsInk(const BrushEdge& edge) { return edge.IsInk() && !edge.EatsIn(); }

Plane CoverWithInk(Rasterizer& path, const BrushEdge& edge, const T2DLtGeneral& toDevice, const CRect& clip) {
    CRect area = toDevice.ApplyToMaxRect(edge.GetBounds());
    area.UnionRect(area, path.GetBounds());
    Plane covers(Intersection(area, clip));
    if (covers.rect.IsRectEmpty())
        return covers;
    // The threshold has to be set before Render, and the edge comes last because it works on the
    // coverage that the path left in the plane.
    path.SetThreshold(edge.GetThreshold());
    path.Render(covers.rect, covers.view.bits, covers.view.pitch);
    edge.Apply(covers, toDevice, true);
    return covers;
}

} // namespace

// ---- In world space

int BitmapRenderTarget::DrawBitmap(const CBitmap* picture, const CRect& rect, const CGDIBrush* brush,
                                   const CGDIPen*, RenderTargetBitmapQuality::Type quality) {
    if (!picture || picture->Width() <= 0) {
        OutputWarning(DescribeMissingPicture({}));
        DrawPictureBox(rect, {}, true);
        return NoBitmap;
    }
    TellDamage(*this, *picture);
    inkPictures.Check(*picture, pixelFormat == BitmapRenderPixelFormat::Cmyka || drawMode,
                      GetColourTransform());
    CRect device = Intersection(GetCurrentTransform().ApplyToMaxRect(rect), effectiveClipRect);
    // Distortions that leave the pixels alone need no bent copy; RasterizeBitmap bends just the
    // outline for them.
    if (std::ranges::none_of(distortions, &DistortionEntry::BendsPictures))
        return RasterizeBitmap(picture, nullptr, rect, device, brush, quality) ? Success : NoBitmap;

    // The bent routes go back from device to world space. A view without an inverse is flat and
    // shows nothing, which counts as success.
    if (!GetCurrentTransform().HasInverse())
        return Success;
    // The direct route below suits pictures that every distortion bends and whose edge adds no
    // ink. A mix of kinds, or added ink, needs the moved outline as a shape.
    if (!std::ranges::all_of(distortions, &DistortionEntry::BendsPictures) ||
        (brush && AddsInk(BrushEdge(brush->GetEdge()))))
        return DrawInMovedShape(*picture, rect, brush);
    device          = effectiveClipRect;
    // device goes in as the clip and comes back as the place of the bent picture, whose top left
    // corner then positions it.
    const auto bent = DistortBitmap(ShareOrCopy(*picture), rect, device, &effectiveClipRect);
    // The empty place is tested ahead of the null bitmap, so a picture bent out of sight is no
    // failure.
    return device.IsRectEmpty()
               ? Success
               : DrawBent(bent, MoveTo(device.TopLeft()), IsGreyPicture(*picture), rect, brush);
}

// A distortion that leaves pictures as they are moves the shape all the same, and so out of a picture that
// another one has bent.
int BitmapRenderTarget::DrawInMovedShape(const CBitmap& picture, const CRect& rect, const CGDIBrush* brush) {
    // The shape follows distortions that the picture does not, so the two no longer match. The
    // picture is therefore bent with a border around it and then cut by the shape.
    T2DPolyPolygon shape(rect);
    DistortPolyPolygon(shape);
    const T2DLtGeneral toDevice = GetCurrentTransform(), toGrid = GetUprightGrid(toDevice);
    const CRect        visible = GetCurrentInverseTransform().ApplyToMaxRect(effectiveClipRect);
    CRect area = Intersection(toGrid.ApplyToMaxRect(shape.GetBBox()), toGrid.ApplyToMaxRect(visible));
    if (area.IsRectEmpty())
        return Success;

    // The view transform is swapped below for the bending, and this copy brings it back on the
    // early return as well.
    const RenderTargetTransformStack given = transforms;
    const AtScopeEnd                 restore([&] { transforms = given; });
    // The inverse cancels the world transform, so that DistortBitmap, which uses the current
    // transform, puts its pixels on the upright grid.
    transforms.SetViewTransform(GetWorldTransform().GetInverse() + toGrid);
    // Bent along with the picture, this map of the same size tells which pixels of the result the
    // picture reaches.
    const auto opaque = CreateSpanMap(SpanFormat::Opacity, picture.Size(), false);
    CRect      place;
    const auto bend = [&](const Kernel::CPtr<const CBitmap>& what, const CRect& part) {
        // place starts as the wanted part and ends as what the bending gave; the clip has to be
        // part, since place may change during the call.
        return DistortBitmap(what, rect, place = part, &part);
    };
    area = WithBorder(area, [&](const CRect& part) {
        const auto reached = bend(opaque, part);
        const int  way     = reached ? SpreadBorder(*reached, *reached) : -1;
        // A negative way, from a failed bend or from SpreadBorder, is passed on. Otherwise the
        // strips that the bent map leaves free count too: 10, with gaps of 3 and 5 at the sides
        // and 2 at the top, makes 10 + 5 + 2 = 17.
        return way < 0 ? way
                       : way + std::max(place.left - part.left, part.right - place.right) +
                             std::max(place.top - part.top, part.bottom - place.bottom);
    });

    // Both are bent over the same area. The picture goes second, so that place ends as its own
    // position.
    const auto reached = bend(opaque, area), bent = bend(ShareOrCopy(picture), area);
    if (place.IsRectEmpty())
        return Success;
    // The map is matched with the picture by position, so the two must have one size; otherwise
    // the picture is drawn without the spread border.
    if (bent && reached && reached->Size() == bent->Size())
        SpreadBorder(*bent, *reached);
    // DrawBent fills the shape through the current transform, which must be the given one again by
    // now.
    transforms = given;
    // Read from the left: a pixel of the bitmap moves to its place on the grid, goes back from the
    // grid, and on to the device.
    return DrawBent(bent, MoveTo(place.TopLeft()) + toGrid.GetInverse() + toDevice, IsGreyPicture(picture),
                    rect, brush, shape);
}

int BitmapRenderTarget::DrawBent(Kernel::CPtr<CBitmap> bent, const T2DLtGeneral& toDevice, bool grey,
                                 const CRect& rect, const CGDIBrush* brush, const T2DPolyPolygon& shape) {
    // A null bitmap here means that the bending failed, so the page is marked incomplete instead
    // of passing as drawn.
    if (!TC_VERIFY(bent != nullptr)) {
        NoteIncomplete();
        return NoBitmap;
    }
    if (grey && pixelFormat == BitmapRenderPixelFormat::Cmyka) { // black ink alone, bent or not
        const auto black = Kernel::MakePtr<CCMYKBitmap>(bent->Width(), bent->Height(), 40);
        Kernel::MakeGreyscale(*black, *bent);
        bent = black;
    }
    const View pixels = GetPixels(bent.get(), bitmap);
    const auto quality =
        toDevice.IsRotateOrShear() ? RenderTargetBitmapQuality::Bilinear : RenderTargetBitmapQuality::Nearest;
    return !pixels.IsEmpty() && RasterizePicture({pixels, toDevice, rect, brush, quality}, nullptr, shape)
               ? Success
               : NoBitmap;
}

// Bends the picture by one distortion after another, in two passes: the first works out from the
// outside in how much source a step needs, the second bends from the inside out. Gives null if
// nothing bends or a step fails; device receives the place of the last result.
Kernel::CPtr<CBitmap> BitmapRenderTarget::DistortBitmap(Kernel::CPtr<const CBitmap> picture, CRect world,
                                                        CRect& device, const CRect* clip) const {
    // From the outermost inwards, each tells what it needs of the next.
    struct Step {
        const RenderTargetDistortion* distortion;
        T2DLtGeneral                  fromWorld;
        std::optional<CRect>          clip;
    };
    std::vector<Step> steps;
    for (size_t index = 0; index < distortions.size(); ++index) {
        if (!distortions[index].BendsPictures())
            continue;
        // The caller's clip counts for the outermost step alone. Without one the steps further in
        // find none either and bend without a limit.
        std::optional<CRect> needed = clip && steps.empty() ? std::optional(*clip) : std::nullopt;
        if (const Step* outer = steps.empty() ? nullptr : &steps.back(); outer && outer->clip)
            needed = outer->distortion->GetSourceArea(*outer->clip,
                                                      GetCurrentInverseTransform() + outer->fromWorld);
        steps.push_back({distortions[index].distortion.get(), GetWorldToDistortion(index), needed});
    }

    // After the innermost, the picture lies in device pixels.
    Kernel::CPtr<CBitmap> bent;
    for (auto step = steps.rbegin(); picture && step != steps.rend(); ++step) {
        // The first picture lies in world space. Results lie in device pixels, so a later step
        // first undoes the current transform and must not apply it again afterwards.
        const T2DLtGeneral toOwnSpace =
            bent ? GetCurrentInverseTransform() + step->fromWorld : step->fromWorld;
        bent    = step->distortion->DistortBitmap(picture, world, toOwnSpace,
                                               bent ? T2DLtGeneral() : GetCurrentTransform(), device,
                                               step->clip ? &*step->clip : nullptr);
        picture = bent;
        world   = device;
    }
    return bent;
}

T2DLtGeneral BitmapRenderTarget::PlacePicture(CSize pixels, const CRect& world) const {
    // For 200 pixels across a world rectangle from 100 to 500 the scale is 2, and pixel 50 lands
    // at 200. The sides become double before the subtraction, which could overflow in integers.
    const T2DLtGeneral toWorld = T2DLtScale((double(world.right) - world.left) / pixels.cx,
                                            (double(world.bottom) - world.top) / pixels.cy) +
                                 MoveTo(world.TopLeft());
    const T2DLtGeneral toDevice = toWorld + GetCurrentTransform();
    // Upright pictures side by side meet on whole pixels, without a seam.
    const CRect onPixels = GetCurrentTransform().ApplyTo(world, false);
    // A rectangle that rounds to no width or height keeps its exact transform: laid on an empty
    // one the picture would have no inverse, and RasterizePicture would leave it out.
    return toDevice.IsRotateOrShear() || onPixels.Width() == 0 || onPixels.Height() == 0
               ? toDevice
               : T2DLtGeneral(onPixels, CRect(CPoint(), pixels));
}

bool BitmapRenderTarget::RasterizeBitmap(const CBitmap* source, const CBitmap* mask, const CRect& world,
                                         const CRect& device, const CGDIBrush* brush,
                                         RenderTargetBitmapQuality::Type quality) {
    const View picture = GetPixels(source, bitmap), levels = AsMask(GetPixels(mask, bitmap));
    if (picture.IsEmpty())
        return false;
    const T2DLtGeneral toDevice = PlacePicture({picture.width, picture.height}, world);

    // What no distortion bends is cut to the bent shape. Where that leaves the picture is nothing.
    T2DPolyPolygon shape;
    // Without distortions the shape stays empty, which RasterizePicture takes as the whole
    // rectangle of the picture.
    if (HasDistortions()) {
        DistortPolyPolygon(shape = T2DPolyPolygon(world));
        if (!T2DShapeMan::GpcPolygonClip(shape, T2DPolyPolygon(world), &shape))
            return true;
    }
    return RasterizePicture(
        {picture, toDevice, world, brush, quality},
        levels.IsEmpty() ? nullptr : std::make_unique<SpanConvMask8>(levels, device.TopLeft()), shape);
}

bool BitmapRenderTarget::RasterizeBitmap(const CBitmap* source, CPoint pixel, const CGDIBrush* brush) {
    const View picture = GetPixels(source, bitmap);
    if (picture.IsEmpty())
        return false;
    // The pixels go to the device one for one, but the frame is wanted in world space, since edges
    // are drawn through the current transform.
    T2DPolyPolygon frame(CRect(pixel, source->GetSize()));
    frame.Transform(GetCurrentInverseTransform()); // where the view is turned, no upright one
    return RasterizePicture({picture, MoveTo(pixel), frame, brush, RenderTargetBitmapQuality::Nearest});
}

// The pixels on the outline have their centres beyond the picture; where the shape ends with it, its mirror
// image gives them its own colours. Null: they cannot be made.
std::unique_ptr<SpanSource> BitmapRenderTarget::MakePictureColours(const DrawnPicture&         picture,
                                                                   const FillSpanRequest&      request,
                                                                   std::unique_ptr<SpanSource> tint,
                                                                   bool endsAtShape) const {
    const bool      givesLight = tint && !IsInk(picture.pixels.layout); // its shades, to what the brush has
    FillSpanRequest sampling   = request;
    // The picture keeps its red, green and blue even for a target in inks: the generator takes
    // just its greys, and the tint supplies the inks.
    if (givesLight) {
        sampling.format = SpanFormat::Rgba;
    } else if (!tint && drawMode && drawMode->CanSeparate()) {
        // Separation needs ink values, so the picture is sampled in inks even for a target in
        // light; ThroughDrawMode then gives greys there.
        sampling.format          = SpanFormat::Cmyk;
        sampling.colourTransform = ForSurface(GetColourTransform(), true);
    }
    sampling.fromGrey = IsGreyPicture(picture.pixels);
    if (GetBlendMode(picture.brush) != Fill::Normal)
        sampling.blendMode = GetBlendMode(picture.brush);

    View         shown     = picture.pixels;
    T2DLtGeneral toPicture = picture.toDevice.GetInverse();
    // ReduceWhatShows may replace both the pixels and the transform, which have to stay a pair, or
    // the picture would be misplaced.
    if (picture.quality != RenderTargetBitmapQuality::Nearest)
        ReduceWhatShows(shown, toPicture, request.area);
    else if (sampling.format == SpanFormat::Cmyk)
        if (const View inks = ConvertEnlargedToInks(shown, toPicture, request.area, sampling.colourTransform);
            !inks.IsEmpty()) {
            shown                    = inks;
            sampling.colourTransform = nullptr; // they have passed the profile
        }
    auto colours = CreateBitmapFillSpanConverter(
        shown, endsAtShape ? BitmapFillExtendMode::Reflect : BitmapFillExtendMode::Clone, picture.quality,
        toPicture, sampling);
    // Without a tint the draw mode has its turn here. A null source also leaves this way and stays
    // null, which the caller takes as failure.
    if (!tint || !colours)
        return ThroughDrawMode(std::move(colours), sampling.format, request);
    auto tinted =
        std::make_unique<BitmapFillSpanGenerator>(std::move(colours), std::move(tint), request.format);
    // For a target in inks the generator expects a picture in inks, so it must be told before the
    // first span.
    if (givesLight)
        tinted->SetPictureInLight();
    return tinted;
}

// Adds the outline to the renderer, builds the paint from the picture's colours, opacities and
// textures, and fills. The order is fixed: the outline gives the area, and the area limits the
// sources built after it.
bool BitmapRenderTarget::RasterizePicture(const DrawnPicture& picture, std::unique_ptr<SpanSource> mask,
                                          const T2DPolyPolygon& shape) {
    const CGDIBrush* const  brush = picture.brush;
    BrushEdge               edge(brush && !HasSupressedBrush() ? brush->GetEdge() : nullptr);
    RenderTargetRasterizer& renderer = ResetRenderer(GetBlendMode(brush), edge);
    T2DPolyPolygon          outline;
    if (edge) {
        outline = picture.frame;
        // The outline has to be bent before the edge follows it, or the edge would run along the
        // straight frame.
        if (HasDistortions())
            DistortPolyPolygon(outline);
        edge.Follow(outline.points, outline.counts);
    }
    if (!shape.IsEmpty())
        renderer.GetRasterizer().Add(shape, GetCurrentTransform());
    else if (edge.EatsIn()) // from there, and not from the whole pixels that the picture is laid on
        renderer.GetRasterizer().Add(outline, GetCurrentTransform());
    else
        AddRectangle(renderer, picture.pixels.width, picture.pixels.height, picture.toDevice);
    const bool  grows = AddsInk(edge);
    const Plane covers =
        grows ? CoverWithInk(renderer.GetRasterizer(), edge, GetCurrentTransform(), effectiveClipRect)
              : Plane();

    // Added ink can reach past the path, so the colours are needed over the whole plane and not
    // just over the path's box.
    const FillSpanRequest request = GetFillRequest(grows ? covers.rect : renderer.GetFillBBox());
    const bool            shows   = !request.area.IsRectEmpty() && picture.toDevice.HasInverse();
    auto tint = shows ? CreateFillSpanConverter(brush ? brush->GetFill() : nullptr, request) : nullptr;
    if (shows && !(tint && tint->IsBlank())) { // a gradient without a shape leaves nothing, as in shapes
        // A separate shape or added ink does not end where the picture does, so these cases take
        // Clone instead of Reflect.
        auto colours = MakePictureColours(picture, request, std::move(tint), shape.IsEmpty() && !grows);
        if (!colours) {
            NoteIncomplete();
            return false;
        }
        CRect     box = HasDistortions() ? shape.GetBBox() : picture.frame.GetBBox();
        SpanPaint paint(std::move(colours));
        AddTransparency(paint, brush ? brush->GetTransparency() : nullptr, request.area, box,
                        picture.quality != RenderTargetBitmapQuality::Nearest);
        AddInnerBrushEdgeSpanConverter(paint, edge, request.area);
        paint.AddOpacity(std::move(mask));
        AddBlendTexture(paint, GetViewTransform(), request.area);
        // The covers already hold the ink of the edge, so the outer edge is not drawn after them.
        if (grows) {
            renderer.RenderCovers(paint, covers);
            return true;
        }
        renderer.Render(paint);
    }
    // Reached also where nothing of the picture shows, because the edge may still lie in view.
    OutputOuterBrushEdge(edge, brush);
    return true;
}

void BitmapRenderTarget::DrawTiledFrame(const CBitmap* picture, const CRect& rect, const CString& name,
                                        const CFrameParams& params, const CGDIBrush* brush,
                                        RenderTargetBitmapQuality::Type quality) {
    CRect upright = rect;
    upright.NormalizeRect();
    if (!picture || picture->Width() <= 0) {
        OutputWarning(DescribeMissingPicture(name));
        return DrawPictureBox(upright, {}, true);
    }
    if (!IsRectInClip(upright))
        return;
    TellDamage(*this, *picture);
    // Neither the blend mode nor the edge counts, as on render contexts.
    const CGDIBrush&          given    = *(brush ? brush : CGDIBrush::GetNull());
    // The fill belongs to the caller's brush, so the blend mode is changed on a clone.
    const Kernel::CPtr<CFill> recolour = given.GetFill()->CloneWithAdjustments();
    recolour->SetBlendMode(Fill::Normal);
    const CGDIBrush paint(recolour.get(), given.GetTransparency());

    const auto       visible  = GetVisibleArea();
    const TiledFrame composed = ComposeTiledFrame(*picture, rect, params, GetCurrentTransform(), visible);
    // Without a visible area the bitmap covers rect and is drawn like any picture, distortions
    // included. Otherwise it is just a part: if that starts at pixel 300 of the whole frame, its
    // pixel 0 goes where pixel 300 would.
    if (composed.bitmap && !visible)
        DrawBitmap(composed.bitmap.get(), rect, &paint, nullptr, quality);
    else if (composed.bitmap)
        RasterizePicture({*composed.bitmap,
                          MoveTo(composed.part.TopLeft()) + PlacePicture(composed.size, rect), rect, &paint,
                          quality});
}

// ---- Pictures of documents

Kernel::CPtr<const CBitmap> BitmapRenderTarget::GetPicture(const IPictureResource& resource) {
    const auto picture = allowSubsampled ? resource.GetBitmap(true) : resource.GetFullBitmap();
    if (!picture)
        OutputWarning(DescribeMissingPicture(resource.GetFileName()));
    else if (!allowSubsampled && picture->IsSubSampled())
        OutputWarning(DescribeReducedPicture(resource.GetFileName()));
    return picture;
}

void BitmapRenderTarget::DrawBitmapResource(const IPictureResource* resource, const CRect& rect,
                                            const CGDIBrush* brush, RenderTargetBitmapQuality::Type quality) {
    // GetPicture has already warned of a missing picture, so the box is drawn directly and not
    // through DrawBitmap, which would warn again.
    if (const auto picture = resource ? GetPicture(*resource) : nullptr)
        DrawBitmap(picture.get(), rect, brush, nullptr, quality);
    else
        DrawPictureBox(rect, resource ? resource->GetFileName() : TCFileName(), true);
}

void BitmapRenderTarget::DrawTiledFrameResource(const IPictureResource* resource, const CRect& rect,
                                                const CFrameParams& params, const CGDIBrush* brush,
                                                RenderTargetBitmapQuality::Type quality) {
    // Without a resource nothing is drawn, not even the box; a null picture goes on to
    // DrawTiledFrame, which draws one.
    if (resource)
        DrawTiledFrame(GetPicture(*resource).get(), rect, resource->GetFileName(), params, brush, quality);
}

void BitmapRenderTarget::DrawPictureBox(const CRect& rect, const CString& name, bool cross) {
    // That of a cropped picture is cut to what shows of it, so that its sides are seen.
    CRect box = rect;
    // A rectangle with swapped sides would otherwise count as empty and get no box.
    box.NormalizeRect();
    if (box.IsRectEmpty())
        return;
    // With an unscaled view, a box from 0 to 100 of which 20 to 60 shows is cut to 20 to 60. If
    // nothing is left, nothing is drawn.
    const CRect whole = GetCurrentTransform().ApplyToMaxRect(box), shown = clips.LimitToAreas(whole);
    if (shown != whole &&
        (shown.IsRectEmpty() || !box.IntersectRect(box, GetCurrentInverseTransform().ApplyToMaxRect(shown))))
        return;
    DrawPictureBoxAsShapes(box, name, cross);
}

// ---- In device space

void BitmapRenderTarget::DrawDeviceBitmap(const CBitmap* picture, const CRect& rect, const CGDIBrush* brush) {
    OutputDeviceBitmap(picture, rect, brush, true);
}

void BitmapRenderTarget::DrawOutlineBitmap(const CBitmap* picture, COutlineGenerator* outline,
                                           const CRect& rect, const CGDIBrush* brush) {
    OutputOutlineBitmap(picture, outline, rect, brush);
}

// A painted line has the colours of its texture, which are the document's.
void BitmapRenderTarget::OutputOutlineBitmap(const CBitmap* picture, COutlineGenerator*, const CRect& rect,
                                             const CGDIBrush* brush) {
    PlaceBitmap(picture, rect, brush, true, ColoursOf::Document);
}

void BitmapRenderTarget::OutputDeviceBitmap(const CBitmap* picture, const CRect& rect, const CGDIBrush* brush,
                                            bool reset) {
    PlaceBitmap(picture, rect, brush, reset, ColoursOf::Device);
}

void BitmapRenderTarget::PlaceBitmap(const CBitmap* source, const CRect& rect, const CGDIBrush* given,
                                     bool reset, ColoursOf owner) {
    const View picture = GetPixels(source, bitmap);
    if (picture.IsEmpty())
        return;
    const CGDIBrush* const  brush    = HasSupressedBrush() ? nullptr : given;
    // Without reset the bitmap goes into the renderer already in use, with the settings that it
    // has.
    RenderTargetRasterizer& renderer = reset ? ResetRenderer(GetBlendMode(brush)) : GetCurrentRenderer();
    const CPoint            at       = rect.TopLeft();

    const bool sameLayout =
        picture.layout == renderer.GetPixels().view.layout && picture.alphaCounts && !picture.alpha;
    const bool managed = owner == ColoursOf::Document && GetColourTransform();
    // The direct way has no paint, so whatever would change a colour or limit the area rules it
    // out.
    if (sameLayout && ChangesNothing(brush) && !drawMode && !managed && !renderer.HasClipArea() &&
        !InBlendTexture())
        return renderer.BlendBitmap({picture, at}, 255);

    // The bitmap is cut to rect and not stretched to it, so where rect is larger the rest stays
    // untouched.
    const CRect area =
        Intersection(Intersection(rect, CRect(at, CSize(picture.width, picture.height))), effectiveClipRect);
    if (area.IsRectEmpty())
        return;
    AddRectangle(renderer, area.Width(), area.Height(), MoveTo(area.TopLeft()));

    FillSpanRequest request = GetFillRequest(area);
    if (GetBlendMode(brush) != Fill::Normal)
        request.blendMode = GetBlendMode(brush);
    // Colours made for the device are already in its space, and a second conversion would shift
    // them. Between light and ink the transform stays, as one has to become the other.
    if (owner == ColoursOf::Device && IsInk(picture.layout) == (request.format == SpanFormat::Cmyk))
        request.colourTransform = nullptr;

    // A grey bitmap is a mask, through which the brush paints; without one it paints its own greys.
    const bool isMask = source->GetColourOrder() == Kernel::ColourOrder::Grey;
    SpanPaint  paint =
        isMask && brush
             ? MakePaint(*brush, area)
             : SpanPaint(ThroughDrawMode(CreateBitmapFillSpanConverter(picture, BitmapFillExtendMode::NoClip,
                                                                       RenderTargetBitmapQuality::Nearest,
                                                                       MoveTo(at).GetInverse(), request),
                                         request.format, request));
    // The paint of a mask is made from the brush as a whole, so alpha and transparency are added
    // just for bitmaps that bring their own colours.
    if (!isMask && brush) {
        paint.AddOpacity(brush->GetFill()->GetAlpha());
        AddTransparency(paint, brush->GetTransparency(), area);
    }
    AddBlendTexture(paint, GetViewTransform(), area);

    // A mask gives coverage and not colour, so the paint goes through it. If it cannot be turned
    // into bytes, nothing is drawn and the page is marked incomplete.
    if (!isMask)
        renderer.Render(paint);
    else if (const View mask = AsMask(picture); !mask.IsEmpty())
        renderer.RenderMasked(paint, {mask, at});
    else
        NoteIncomplete();
}

} // namespace TovixGDI
