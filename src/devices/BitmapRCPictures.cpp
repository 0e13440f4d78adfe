// The bitmap render context: pictures and metafiles

#include "platform/base/Verify.h"
#include "platform/gdi/DeviceContext.h"
#include "platform/gdi/Regions.h"
#include "platform/geometry/Scratch.h"
#include "src/bitmaps/Copies.h"
#include "src/bitmaps/MemoryBitmap.h"
#include "src/bitmaps/SupportedFormats.h"
#include "src/colour/DrawMode.h"
#include "src/devices/BitmapDevice.h"
#include "src/devices/BitmapRC.h"
#include "src/devices/Blend.h"
#include "src/fills/Transparency.h"
#include "src/fills/pictures/FillBitmap.h"
#include "src/fills/pictures/FilterParams.h"
#include "src/fills/pictures/ReducedTile.h"
#include "src/fills/pictures/TiledFrame.h"
#include "src/lines/LineStyle.h"
#include "src/lines/OutlineGenerator.h"
#include "src/pixelops/TransparencyAttributes.h"
#include "src/render/DrawingLineRendererRC.h"
#include "src/render/DrawingSessions.h"
#include "src/text/PictureName.h"

#include <algorithm>

namespace TovixGDI {
namespace {

// The limit is inclusive and applies to the longer side: a picture of 8192 by 100 may still be
// blended directly, one of 8193 by 100 is drawn as a fill.
constexpr int largestFastPicture = 8192; // pixels a side

bool HasPixels(const CBitmap* bitmap) { return bitmap && bitmap->GetView().bits; }

// The rectangle with its edges on whole pixels. Turned freely they have no pixels to lie on, and it stays as
// it is: it meets what has the same corners.
CRect SnapToPixels(const CRect& rect, const T2DLtGeneral& toDevice) {
    // Without an inverse, a snapped corner could not be taken back to logical units.
    if (IsTurnedFreely(toDevice) || !toDevice.HasInverse())
        return rect;
    // Each corner is rounded where the device rounds it and then taken back. At 10 units to the
    // pixel, 104 lands on pixel 10 and returns as 100.
    const auto snapped = [&](CPoint corner) {
        return toDevice.GetInverse().ApplyTo(toDevice.ApplyTo(corner));
    };
    return CRect(snapped(rect.TopLeft()), snapped(rect.BottomRight()));
}

// Such a brush gives a picture nothing but an even opacity.
bool LeavesPicturesAlone(const CGDIBrush& brush) {
    // The fill has to be checked as well as the transparency, because the direct way passes no
    // fill to the device, so a blend mode or shade set there would be lost. A graded transparency
    // differs from pixel to pixel and fails the last test.
    const CFill& fill         = *brush.GetFill();
    const CFill& transparency = *brush.GetTransparency();
    return fill.IsNone() && fill.GetBlendMode() == Fill::Normal && fill.GetShade() == 0 &&
           transparency.IsTransparency() &&
           (transparency.IsNone() || transparency.IsKindOf(CTransparencyFlat::GetThisClass()));
}

bool ShowsSquares(const CSize& pixels, const CRect& rect, const T2DLtGeneral& toDevice) {
    // Both directions must reach the limit. 300 pixels across 600 device pixels count as coarse,
    // across 599 they do not. The absolute values let mirrored rectangles and negative scales pass
    // as well.
    constexpr double coarse = 2; // device pixels, from which on squares can be seen
    const T2DLtScale scale  = toDevice.GetScale();
    return std::abs(rect.Width() * scale.GetX()) >= coarse * pixels.cx &&
           std::abs(rect.Height() * scale.GetY()) >= coarse * pixels.cy;
}

} // namespace

Texture::SourceSampler CBitmapRC::GetSampler() const {
    return GetDeviceSmoothDraw() ? Texture::Smooth : Texture::Nearest;
}

// Decides whether the picture's pixels can be blended straight into the bitmap, without a fill
// being made of them. A transparency mask is not looked at here, so DoDrawBitmap tests for one
// itself. The early test for a brush also covers the dereference in the last line and the one in
// DrawBitmapFast.
bool CBitmapRC::CanPerformFastBitmapBlend(const CBitmap* picture) const {
    if (!GetAllowFastBitmapBlend() || !picture || !bitmap || !CurrentBrush() ||
        GetDevice()->AlphaDestination())
        return false;
    const bool plainPixels = !IsCMYK() && !picture->IsCMYK() && !picture->IsTransparentIndexed() &&
                             bitmap->GetBitsPerPixel() == 32 &&
                             (picture->GetBitsPerPixel() == 24 || picture->GetBitsPerPixel() == 32) &&
                             std::max(picture->Width(), picture->Height()) <= largestFastPicture;
    // The direct way knows just the two samplers of GetSampler, and neither averages, so another
    // filter needs the fill.
    const bool plainPass = (GetDrawMode() == RC_DrawMode::Normal || GetDrawMode() == RC_DrawMode::Screen) &&
                           filter == FilterType::Nearest;

    // Entries on the stack may be null or without a transparent colour; neither stands in the way.
    const auto  keyed     = [](const CTransparencyAttributes* keys) { return keys && keys->IsTransparent(); };
    const auto* transform = GetColourTransform();
    // A colour transform does not rule the direct way out by itself. It does so when the bitmap
    // has red lowest and the transform has an RGB part.
    const bool  plainColours =
        !CurrentDrawMode() && !GetDevice()->GetReColour() && !CurrentImageAdjustments() &&
        CurrentShade() == 0 && !CurrentColourAttributes() &&
        std::ranges::none_of(GetStacks().transparencyAttributes, keyed) &&
        !(GetColourOrder() == RC_ColourOrder::Rgb && transform && transform->HasRgbTransform());
    const bool plainShape = !GetDevice()->GetPaperTexture() && (!CurrentEdge() || CurrentEdge()->IsNone()) &&
                            GetStacks().clipAreas.IsEmpty() && !IsMeshApplied();
    return plainPixels && plainPass && plainColours && plainShape && LeavesPicturesAlone(*CurrentBrush());
}

// Draws with whatever paint the device holds at the moment, so the caller sets that up first, as
// DrawBitmapFast does. Without a device it does nothing and reports no error.
void CBitmapRC::ProcessBitmap(const CBitmap* picture, const CRect& rect, Texture::SourceSampler sampler) {
    if (GetDevice())
        GetDevice()->BlendBitmap(picture, rect, sampler);
}

// An outline without bounds, or with empty ones, counts as nothing to draw and is no error.
// OnError is called when the blending itself fails.
void CBitmapRC::ProcessBitmap(const CBitmap* picture, COutlineGenerator* outline) {
    CRect bounds;
    if (GetDevice() && outline && outline->GetBounds(bounds) && !bounds.IsRectEmpty() &&
        !GetDevice()->BlendBitmapAsPoly(picture, bounds, GetSampler()))
        OnError(RcError::DrawingFailed);
}

void CBitmapRC::DoDrawOutlineBitmap(const CBitmap* picture, COutlineGenerator* outline) {
    ProcessBitmap(picture, outline);
}

// A missing picture gives a box with its name, one without pixels an error. Otherwise the picture
// is blended directly or drawn as a fill, and an exception from either ends here as a warning and
// a box, so the rest of the page can go on.
void CBitmapRC::DoDrawBitmap(const CBitmap* picture, const CRect& rect, const CString& name) {
    if (!picture || ShowsPictureBoxes()) {
        DrawPictureBox(rect, name, true);
        return;
    }
    CBitmapDevice* const device = GetBitmapDevice();
    if (!HasPixels(picture) || !device) {
        OnError(device ? RcError::DrawingFailed : RcError::NoBitmap);
        return;
    }
    if (!device->AlphaDestination())
        inkPictures.Check(*picture, IsCMYK() || CurrentDrawMode(), GetColourTransform());
    try {
        // Just the fill gets the snapped rectangle; the direct way takes it as it came.
        if (CanPerformFastBitmapBlend(picture) && !device->HasTransparencyMask())
            DrawBitmapFast(*picture, rect);
        else
            DrawBitmapAsFill(*picture, SnapToPixels(rect, GetCurrentTransform()));
    } catch (const std::exception&) {
        // The mask has to go before the box is drawn, or the box would be masked too. The guard in
        // DoDrawBitmapWithMask comes too late for that, since it runs after this method has
        // returned.
        device->SetTransparencyMaskBitmap(nullptr);
        device->OutputWarning(DescribeUndrawnPicture(name));
        DrawPictureBox(rect, name, true);
    }
}

void CBitmapRC::DrawBitmapFast(const CBitmap& picture, const CRect& rect) {
    const CGDIBrush& brush = *CurrentBrush();

    // With no fill on the device, the opacity of the brush's fill would be lost, so it is turned
    // into a flat transparency. This must be declared before the paint session: the device holds a
    // pointer to it until the session ends.
    std::optional<CTransparencyFlat> ofFill;
    if (!brush.IsTransparent() && brush.GetFill()->HasAlphaChannel())
        ofFill.emplace(brush.GetFill()->GetAlpha());
    const PaintSession paint(*GetDevice(), nullptr, ofFill ? &*ofFill : brush.GetTransparency(),
                             CurrentEdge());
    ProcessBitmap(&picture, rect, GetSampler());
}

void CBitmapRC::SetUpPictureFill(CFillBitmap& fill, const CBitmap& picture, const CRect& rect) const {
    Kernel::CPtr<const CBitmap> held = ShareOrCopy(picture);
    if (const CFilterParams* adjustments = CurrentImageAdjustments()) {
        // If the conversion answers null, the picture is used in the format it has.
        if (auto supported =
                ReturnSupported(held.get(), adjustments->GetSupportedFormats(), true, true, 0xFFFFFF))
            held = std::move(supported);
        fill.SetImageAdjustments(adjustments);
    }
    // The picture is placed by this rectangle and not by the shape that is filled, which may be
    // any path.
    fill.SetControlsForNonTiling(rect);
    fill.SetBitmapForFill(std::move(held));
    // The picture takes the place of the brush's fill, so shade and blend mode have to be carried
    // over. DoDrawTiledFrame sets the blend mode again afterwards.
    fill.SetShade(CurrentShade());
    fill.SetBlendMode(CurrentBrush()->GetBlendMode());
}

// When the brush recolours pictures, its colours take the light and shade of the picture.
template <class Drawing>
void CBitmapRC::DrawWithPictureFill(const CFillBitmap& fill, const CRect& rect, const CRect& shown,
                                    Drawing draw) {
    CBitmapDevice&     device = *GetBitmapDevice();
    const CGDIBrush&   brush  = *CurrentBrush();
    const PaintSession paint(device, &fill, brush.GetTransparency(), CurrentEdge());
    // The smoothing is read as the guard is made, before it can be changed below. Being declared
    // after the paint session, the guard runs first, and it also covers the early return and
    // exceptions from the drawing.
    const AtScopeEnd   restore([&, smooth = device.GetSmoothDraw()] {
        device.SetFillBitmap(nullptr);
        device.SetSkipFillCreate(false);
        device.SetSmoothDraw(smooth);
      });
    if (keepsPixels && ShowsSquares(fill.GetBitmapForFill()->Size(), rect, GetCurrentTransform()))
        device.SetSmoothDraw(false);

    // Two maps of the same device area are made, one of the brush's colours and one of the
    // picture. They are merged into the first, which the device then uses as its finished fill. If
    // either map is missing, the picture is drawn in its own colours.
    if (GetRCFlag(RC_Flags::RecolourBitmaps) && !brush.IsNone()) {
        const CDrawMode* const mode = device.GetDrawMode();
        CRect                  area = GetCurrentTransform().ApplyToMaxRect(shown);
        // The maps reach one pixel further to the right and down than the box: 10 to 20 becomes 10
        // to 21.
        area.InflateRect(0, 0, 1, 1);
        constexpr double mostPixels  = 1 << 26;
        // A part that is out of sight now may be bent into sight, so the area stays whole up to
        // 67,108,864 pixels, which is 8192 by 8192. Beyond that it is clipped all the same, to
        // bound the memory. The product is taken in double because 65536 by 65536 would overflow
        // an int.
        const bool       isBentLater = IsMeshApplied() && BitmapDrawRequiresWarping(); // perhaps into sight
        if ((!isBentLater || double(area.Width()) * area.Height() > mostPixels) &&
            !device.ApplyClipping(area))
            return;
        // Colouring by lightness works on 32-bit colours even on a device with inks, so the map is
        // asked for in inks just when TintInks will merge it.
        const bool byLightness = brush.GetFill()->GetHSLForBitmaps(),
                   inInks      = device.IsCMYK() && !byLightness;
        const auto colours     = device.CreateFillMap(*brush.GetFill(), area, rect, inInks);
        // A copy, from which the transform is put back once the picture's map is made. The brush's
        // map comes before these changes and so still sees the draw mode and the transform.
        const auto managed     = device.GetState().colourTransform;
        device.SetDrawMode(nullptr); // which may leave nothing of a picture that no spot colour takes up
        if (mode && mode->IsSpot())
            device.SetColourTransform(nullptr); // the greys of its plate pass no profile
        const auto light = device.CreateFillMap(fill, area, rect);
        device.SetColourTransform(managed.get());
        device.SetDrawMode(mode);
        if (colours && light) {
            inInks ? TintInks(*colours, *light) : Blend32Fill32Bitmap(*colours, *light, byLightness);
            // The corner is taken after clipping, so that the map lies on the pixels it was made
            // for.
            device.SetFillBitmap(colours, area.TopLeft());
            device.SetSkipFillCreate();
        }
    }
    draw();
}

void CBitmapRC::DrawBitmapAsFill(const CBitmap& picture, const CRect& rect) {
    CFillBitmap fill;
    SetUpPictureFill(fill, picture, rect);

    // A warp that leaves pictures as they are cuts them to the bent shape, which may be larger.
    T2DArrayPoint shape(rect, true);
    // The bent points serve just for the bounding box, which sizes the maps for recolouring.
    // ProcessPolygon is given the straight rectangle.
    if (IsMeshApplied() && !BitmapDrawRequiresWarping())
        ApplyMeshStack(&shape, nullptr);
    DrawWithPictureFill(fill, rect, shape.GetBBox(), [&] { ProcessPolygon(T2DArrayPoint(rect, true)); });
}

void CBitmapRC::DoDrawBitmapInPath(const CBitmap& picture, const CRect& rect, const T2DArrayPoint& path,
                                   const CArray<int>* counts) {
    CBitmapDevice* const device = GetBitmapDevice();
    if (!TC_VERIFY(device && HasPixels(&picture)))
        return;
    CFillBitmap fill;
    SetUpPictureFill(fill, picture, rect);

    const CRect      clip = device->GetDeviceClipRect();
    const AtScopeEnd restoreClip([&] { device->SetDeviceClipRect(clip); });
    // The path may reach beyond the picture's rectangle; nothing is painted there. The path goes
    // straight to the device, and null counts mean that it is a single polygon.
    device->SetDeviceClipRect(Intersection(clip, GetCurrentTransform().ApplyToMaxRect(rect)));
    DrawWithPictureFill(fill, rect, rect, [&] {
        if (!(counts ? device->PolyPolygon(path, *counts) : device->Polygon(path)))
            OnError(RcError::DrawingFailed);
    });
}

void CBitmapRC::DoDrawBitmapWithMask(const CBitmap* picture, const CRect& rect,
                                     const Kernel::CPtr<CMemoryBitmap>& mask, const CString& name) {
    CBitmapDevice* const device = GetBitmapDevice();
    if (!picture || ShowsPictureBoxes() || !TC_VERIFY(device))
        return;
    // Made before the mask is set, so the mask is gone however the drawing ends. It leaves no mask
    // at all, not the one set earlier.
    const AtScopeEnd forgetMask([&] { device->SetTransparencyMaskBitmap(nullptr); });
    device->SetTransparencyMaskBitmap(mask);
    DoDrawBitmap(picture, rect, name);
}

void CBitmapRC::DoDrawTiledFrame(const CBitmap* picture, const CRect& rect, const CString&,
                                 const CFrameParams& frame) {
    if (!HasPixels(picture) || !GetDevice()) {
        OnError(RcError::DrawingFailed);
        return;
    }
    // The tiles are composed into one bitmap, which may cover just a part of the frame; the fill
    // is told below which part of what size it holds. No bitmap means nothing to draw, and is no
    // error.
    const TiledFrame composed = ComposeTiledFrame(*picture, rect, frame, GetCurrentTransform(),
                                                  DrawingLineRendererRC(this).GetVisibleArea());
    if (!composed.bitmap)
        return;
    CFillBitmap fill;
    SetUpPictureFill(fill, *composed.bitmap, rect);
    fill.SetPartOfPicture(composed.part, composed.size);
    // Must follow SetUpPictureFill, which has set the brush's blend mode. The paint session below
    // gets no edge, so the frame is drawn without the current pen.
    fill.SetBlendMode(Fill::Normal);
    const PaintSession paint(*GetDevice(), &fill, CurrentBrush()->GetTransparency());
    ProcessPolygon(T2DArrayPoint(rect, true));
}

void CBitmapRC::PlayMetaFileFromHandle(const MetafileHandle& metafile, const CRect& rect, const CString& name,
                                       int options) {
    if (ShowsPictureBoxes())
        DrawPictureBox(rect, name, true);
    else if (GetBitmapDC() && WantsMetafilesWhole() && !GetDevice()->AlphaDestination() &&
             !CurrentBrush()->IsTransparent()) // a device context knows no opacities
        DevicePlayMetaFileFromHandle(metafile, rect, name, options);
    else
        PlayWithRegisteredPlayer(metafile, rect, name, options, nullptr);
}

void CBitmapRC::DevicePlayMetaFileFromHandle(const MetafileHandle& metafile, const CRect& rect,
                                             const CString& name, int options) {
    // Keeps drawing off the device threads while the device context writes into the same bitmap.
    const CSynchronousRenderSession synchronous(this);
    CDC* const                      dc = GetBitmapDC();
    if (!dc || !GetDevice())
        return PlayWithRegisteredPlayer(metafile, rect, name, options, dc);

    // Clip areas hold for the device context already.
    const int        saved = dc->SaveDC();
    // Restoring by number also drops any states that the metafile saved and left behind, along
    // with the clipping set below.
    const AtScopeEnd restore([&] { dc->RestoreDC(saved); });
    T2DPolyPolygon   rects;
    for (const CRect& visible : GetDevice()->GetClipRects())
        rects += T2DPolyPolygon(visible);
    // With no rectangles the region would be empty and hide everything, so none is selected.
    // Winding keeps overlapping rectangles filled where they meet, and RGN_AND narrows the clip
    // areas already in force and does not replace them.
    if (!rects.IsEmpty()) {
        const TovixDC::Region region = MakeRegion(rects, {}, T2DFill::Winding);
        dc->SelectClipRgn(&region, RGN_AND);
    }
    dc->IntersectClipRect(Intersection(GetFrameClipRect(), GetDeviceClipRect()));
    PlayWithRegisteredPlayer(metafile, rect, name, options, dc);
}

} // namespace TovixGDI
