// The composite render context: pictures as they are, converted, with alpha, or flattened into the page

#include "platform/base/Verify.h"
#include "platform/common/Values.h"
#include "platform/geometry/Scratch.h"
#include "platform/raster/Plane.h"
#include "src/bitmaps/AlphaBounds.h"
#include "src/bitmaps/Copies.h"
#include "src/colour/DrawModes.h"
#include "src/composite/CompositeShape.h"
#include "src/devices/RasterMemory.h"
#include "src/fills/pictures/FillBitmap.h"
#include "src/fills/pictures/TiledFrame.h"
#include "src/lines/OutlineGenerator.h"
#include "src/pixelops/TransparencyAttributes.h"
#include "src/render/DrawingSessions.h"
#include "src/rendertree/output/OutputColours.h"

namespace TovixGDI {
namespace {

// For the time of one drawing call
class BareBitmap : public IPictureResource {
public:
    BareBitmap(const CBitmap& bitmap, const CString& name) : bitmap(bitmap), name(name) {}

    Kernel::CPtr<const CBitmap> GetBitmap(bool) const override { return ShareOrCopy(bitmap); }
    const TCFileName&           GetFileName() const override { return name; }
    CSize                       GetOriginalSize() const override { return bitmap.Size(); }

private:
    // Held by reference, so the caller's bitmap must outlive this object. DoDrawBitmap passes a
    // temporary, which lasts until DoDrawBitmapResource has returned.
    const CBitmap& bitmap;
    TCFileName     name;
};

} // namespace

// One picture with its place, handed through all the ways below. As it can be called with a
// context, it also serves as the drawing for RenderToAlpha, Flatten and DrawWhereItShows. It only
// points at resource and bitmap, so both have to stay alive for the whole call.
struct CCompositeRC::Picture {
    const IPictureResource* resource;
    const CBitmap*          bitmap;
    CRect                   rect;
    bool                    blends = false; // the device does, with the page

    void operator()(CRenderContext& context) const {
        // Where the device blends the finished picture with the page, the bitmap context must not
        // apply the mode as well, or it would act twice.
        if (blends)
            context.SetRCFlag(RC_Flags::IgnoreBlendModes, true);
        context.DrawBitmap(bitmap, rect);
    }
};

// ---- What stands between a picture and the device

// False: it is none, or stands between the picture and the page
bool CCompositeRC::BlendsOnDevice(Fill::BlendMode mode) const {
    // Each condition rules out something that the device's own blending can't cover: edges and
    // meshes need the shape route, and a mode that must be flattened needs the page's pixels. The
    // caller must still ask the device, which can refuse the mode.
    return mode != Fill::Normal && !HasEdge() && !IsMeshApplied() && !GetRCFlag(RC_Flags::IgnoreBlendModes) &&
           GetSettingsInForce().GetTransparency() == Transparency::Alpha && !FlattensBlendMode(mode);
}

// An edge counts as blending here, though it is no blend mode, because it too sends the picture
// through DrawBitmapAsFill.
bool CCompositeRC::IsBitmapBlending() const {
    return CurrentBrush()->GetBlendMode() != Fill::Normal || CurrentPen()->GetBlendMode() != Fill::Normal ||
           HasEdge();
}

// Gathers what gives alpha to a picture that has none itself: the brush, a soft clip, transparency
// keys, paper texture, or a recolouring that is not opaque. The bitmap's own alpha is not looked
// at, so callers test that separately.
bool CCompositeRC::HasConversionToTransparency() const {
    const CTransparencyAttributes* const keys = CurrentTransparencyAttributes();
    return CurrentBrush()->IsTransparent() || CurrentBrush()->GetFill()->HasAlphaChannel() ||
           HasFeatheredClip() || (keys && keys->IsTransparent()) || HasPaperTexture() ||
           (CurrentReColour() && CurrentReColour()->GetAlpha() != CColour::opaque);
}

// True where a plain on-or-off mask would lose something. DrawWithTransparency asks this before it
// trusts a picture to a device that has masks only.
bool CCompositeRC::NeedsAlphaTransparency(const CBitmap* bitmap) const {
    return HasConversionToTransparency() ||
           CCompositeDevice::GetTransparencyType(bitmap) == CCompositeDevice::BT_Graded;
}

bool CCompositeRC::IsRecolouredByBrush() const {
    return GetRCFlag(RC_Flags::RecolourBitmaps) && IsValidBrush();
}

bool CCompositeRC::HasConversions(const CBitmap* bitmap) const {
    const CompositeSettings& settings = GetSettingsInForce();
    const CColour* const     recolour = CurrentReColour();
    // A recolouring counts as a conversion only if the device can't do it for this bitmap itself.
    // Shade, adjustments, colour attributes and recolouring by the brush count whatever the device
    // can do.
    if (IsRecolouredByBrush() || CurrentColourAttributes() || CurrentShade() != 0 ||
        CurrentImageAdjustments() || (recolour && !GetCompositeDevice()->CanRecolourBitmap(bitmap, recolour)))
        return true;
    // From here on, a recolouring is one that the device takes. If it also keeps spot colours, the
    // bitmap goes out as it is, and neither draw mode, colour space nor profile is asked about.
    if (recolour && GetCompositeDevice()->KeepsSpotColours())
        return false;

    const CDrawMode* const mode = CurrentDrawMode();
    // A mono draw mode changes nothing in a bitmap that is mono already, so that pair alone is let
    // through.
    return (mode && !(mode->IsKindOf(CDrawModeMono::GetThisClass()) && bitmap->IsMono())) ||
           !IsCompatibleColourSpace(bitmap) ||
           NeedsProfile(*bitmap, settings.colourSpace, GetColourTransform());
}

bool CCompositeRC::IsCompatibleColourSpace(const CBitmap* bitmap) const {
    return FitsColourSpace(*bitmap, GetSettingsInForce().colourSpace);
}

bool CCompositeRC::IsCompatible(const CBitmap* bitmap, const CompositeSettings* given) const {
    const CompositeSettings& settings = CompositeSettings::OrDefaults(given);
    // Only PDF/X restricts anything here. An 8-bit picture with a coloured palette fails and is
    // converted to 32 bits, a 24-bit one passes, and an 8-bit grey palette passes if the output is
    // CMYK.
    return !settings.IsPDFX() || CurrentReColour() || bitmap->GetBitsPerPixel() >= 24 ||
           (settings.colourSpace == ColourSpace::Cmyk && (bitmap->IsMono() || bitmap->IsGrayscalePalette()));
}

double CCompositeRC::GetBitmapDpi(const CBitmap* bitmap, const CRect& rect) const {
    // Compares areas, so it also holds for turned pictures and gives a mean where pixels are not
    // square. With 200 x 100 pixels on 100 x 50 units at scale 1, the ratio is 20000 / 5000 = 4,
    // and its root makes the result twice the device's resolution. A rectangle or transform
    // without area gives 0 and no division by zero.
    const double area = std::abs(GetCurrentTransform().GetDeterminant() * rect.Width() * rect.Height());
    return area > 0 ? GetDeviceDpi() * std::sqrt(double(bitmap->Width()) * bitmap->Height() / area) : 0;
}

CRect CCompositeRC::FindAlphaClipRect(const CBitmap* bitmap) const {
    // Opaque bitmaps, and those with separate alpha that are not 40 bits deep, are not scanned and
    // keep their full rectangle.
    if (!bitmap->IsTransparent() || (bitmap->GetBitsPerPixel() != 40 && bitmap->GetAlpha()))
        return bitmap->GetClipRect();
    AlphaBoundsScan scan;
    scan.noKey = !bitmap->GetTransparencyColour(scan.key);
    // If the scan finds no bounds, the full rectangle is used, so the caller never gets an empty
    // one from a failed scan.
    return FindAlphaBounds(bitmap, scan) ? scan.bounds : bitmap->GetClipRect();
}

// ---- The host's calls

// The device space of pages and of movies is in the application's units.
double CCompositeRC::GetDpiOfPictureBoxes() const { return TCUnit::GetAppUpi(); }

void CCompositeRC::DoDrawBitmap(const CBitmap* bitmap, const CRect& rect, const CString& name) {
    if (bitmap)
        DoDrawBitmapResource(BareBitmap(*bitmap, name), *bitmap, rect);
    else
        DrawPictureBox(rect, name, true);
}

void CCompositeRC::DoDrawBitmapResource(const IPictureResource& resource, const CBitmap& bitmap,
                                        const CRect& rect) {
    // Coverage is recorded before any early return, so the rectangle counts for later overlap
    // tests even if the drawing fails.
    AddCoverage(rect);
    if (rect.Width() == 0 || rect.Height() == 0)
        return;
    if (!GetDevice() || bitmap.GetView().IsEmpty()) {
        OnError(RcError::DrawingFailed);
        return;
    }
    GetCompositeDevice()->CheckBitmapWarnings(&bitmap, resource.GetFileName(), rect, GetCurrentTransform());
    inkPictures.Check(bitmap, GetSettingsInForce().colourSpace != ColourSpace::Rgb, GetColourTransform());

    GetCompositeDevice()->SetSmoothPictures(GetBitmapSmoothing() != RC_BitmapSmoothing::None);
    // The device keeps this setting between calls, so it is switched off again on every way out of
    // this method.
    const AtScopeEnd plainAgain([&] { GetCompositeDevice()->SetSmoothPictures(false); });

    // Its pixels stay as they are.
    const Fill::BlendMode mode   = CurrentBrush()->GetBlendMode();
    // The device is asked only if BlendsOnDevice agrees. If it refuses the mode, blends is false
    // and the picture takes the shape route below.
    const bool            blends = BlendsOnDevice(mode) && GetCompositeDevice()->SetPictureBlendMode(mode);
    const AtScopeEnd      unblended([&] { GetCompositeDevice()->SetPictureBlendMode(Fill::Normal); });

    const Picture picture{&resource, &bitmap, rect, blends};
    const bool    asShape = (!blends && IsBitmapBlending()) || IsMeshApplied();
    // The order of these tests matters. Recolouring by the brush comes first, as a fill made from
    // the bitmap would replace the very brush that gives the colours. A solid recolouring brush
    // without blending falls through to transparency or conversions, since HasConversions reports
    // it. Only a picture that nothing changes reaches DrawDirectly.
    if (IsRecolouredByBrush() && (asShape || !CurrentBrush()->GetFill()->IsSolid()))
        DrawWhereItShows(rect, picture);
    else if (asShape)
        DrawBitmapAsFill(bitmap, rect);
    else if (bitmap.IsTransparent() || HasConversionToTransparency())
        DrawWithTransparency(picture);
    else if (HasConversions(&bitmap) || !IsCompatible(&bitmap, pdfSettings))
        DrawWithConversions(picture);
    else
        DrawDirectly(&bitmap, rect, CurrentReColour(), &resource);
}

// Picture and path have been bent already.
void CCompositeRC::DoDrawBitmapInPath(const CBitmap& bitmap, const CRect& rect, const T2DArrayPoint& path,
                                      const CArray<int>* counts) {
    if (path.empty() || !TC_VERIFY(GetDevice()))
        return;
    // The mesh is set aside before the clip area is made. As locals end in reverse order, the clip
    // area is gone before the mesh comes back.
    const UnwarpedSession unwarped(*this);
    const ClipAreaSession inside(*this, path, counts);
    DoDrawBitmap(&bitmap, rect, {});
}

// The page holds the same pixels, at the resolution that is wanted.
void CCompositeRC::DoDrawOutlineBitmap(const CBitmap*, COutlineGenerator* generator) {
    if (CRect pixels; TC_VERIFY(generator && GetDevice()) && generator->GetBounds(pixels)) {
        // The bitmap handed in is not used: the generator only tells which raster pixels are
        // touched. The inverse transform takes these to units, and the page itself is then
        // rendered within that box.
        const CRect box = CutToShown(GetRasterTransform().GetInverse().ApplyToMaxRect(pixels));
        AddCoverage(box);
        PlaceMade(box, -1, [&] { return GetWithFlattenedTransparency(box, -1, true); });
    }
}

void CCompositeRC::DoDrawTiledFrame(const CBitmap* picture, const CRect& rect, const CString& name,
                                    const CFrameParams& frame) {
    if (!picture || picture->GetView().IsEmpty())
        return OnError(RcError::DrawingFailed);
    const TiledFrame composed =
        ComposeTiledFrame(*picture, rect, frame, GetRasterTransform(),
                          IsMeshApplied() ? std::nullopt : std::optional(CutToShown(rect)));
    if (!composed.bitmap)
        return;
    const bool       recolours = SetRCFlag(RC_Flags::RecolourBitmaps, false); // pictures, but not frames
    const AtScopeEnd restore([&] { SetRCFlag(RC_Flags::RecolourBitmaps, recolours); });

    // Frames are painted plainly, whatever brush and pen are.
    const CGDIBrush&          given = *CurrentBrush();
    // A clone is changed, so that the brush in use, which others may share, keeps its blend mode.
    const Kernel::CPtr<CFill> fill  = given.GetFill()->CloneWithAdjustments();
    fill->SetBlendMode(Fill::Normal);
    const CBrushSession brush(this, CGDIBrush(fill.get(), given.GetTransparency()));
    // IsBitmapBlending also looks at the pen, so a blending pen would otherwise send the frame
    // down the shape route.
    const CPenSession   noPen(this, *CGDIPen::GetNull());

    // What is seen of it may end between whole units.
    const T2DArrayPoint corners(rect, false);
    const FineShape     fine(this, corners);
    // Points 0 and 2 are opposite corners of the rectangle. They are read from the fine shape,
    // which has to live until the drawing is done.
    DoDrawBitmap(composed.bitmap.get(), composed.GetPlace({(*fine)[0], (*fine)[2]}).Round(), name);
}

void CCompositeRC::DoDrawTiledBorder(const IPictureTube& tube, const CRect& rect, const float* sides,
                                     unsigned size, Texture::CTextureBase* texturer, RC_BorderFlags border) {
    AddCoverage(rect);
    DrawWhereItShows(rect, [&](CAlphaBitmapRC& alpha) {
        alpha.DrawTiledBorder(tube, rect, sides, size, texturer, border);
    });
}

// For what only a bitmap context draws
void CCompositeRC::DrawWhereItShows(const CRect& rect, const Drawing& draw) {
    const T2DPolyPolygon outline(rect);
    // Under a mesh the picture can leave its rectangle, so the box is that of the bent outline.
    const CRect          box     = CutToShown(ApplyWarp({outline.points, outline.counts}).GetBBox());
    const Transparency   ability = GetSettingsInForce().GetTransparency();
    if (ability == Transparency::Alpha && !FlattensBlendMode(CurrentBrush()->GetBlendMode())) {
        PlaceAsAlpha(box, CurrentBrush()->GetBlendMode(), draw); // also where its fill is none
    } else {
        const bool masked = ability != Transparency::None && OverlapsCoverage(rect);
        // The drawing is handed to Flatten only if the device has some transparency and the place
        // overlaps earlier coverage. Otherwise Flatten gets an empty Drawing.
        PlaceMade(box, -1, [&] { return Flatten(box, -1, masked ? draw : Drawing()); });
    }
}

void CCompositeRC::PlayMetaFileFromHandle(const MetafileHandle& metafile, const CRect& rect,
                                          const CString& name, int options) {
    PlayWithRegisteredPlayer(metafile, rect, name, options, nullptr);
}

// ---- The four ways

void CCompositeRC::DrawDirectly(const CBitmap* bitmap, const CRect& rect, const CColour* recolour,
                                const IPictureResource* resource) {
    if (!GetCompositeDevice()->DrawBitmap(bitmap, rect, GetCurrentTransform(), recolour, resource))
        OnError(RcError::DrawingFailed);
}

// Blend modes, edges and meshes act on shapes.
void CCompositeRC::DrawBitmapAsFill(const CBitmap& bitmap, const CRect& rect) {
    const auto fill = Kernel::MakePtr<CFillBitmap>();
    fill->SetControlsForNonTiling(rect);
    // Shade, adjustments and blend mode are copied from the current state first, because the brush
    // session below replaces the brush they come from.
    fill->SetBitmapForFill(ShareOrCopy(bitmap));
    fill->SetShade(CurrentShade());
    fill->SetImageAdjustments(CurrentImageAdjustments());
    fill->SetBlendMode(CurrentBrush()->GetBlendMode());

    const CBrushSession brush(this, fill.get(), CurrentBrush()->GetTransparency());
    const CPenSession   noPen(this, *CGDIPen::GetNull());
    // The picture is now the brush's fill, so a flag that hides brushes must be off for the
    // moment, or it would hide the picture.
    const bool          hidden = SetRCFlag(RC_Flags::NullBrush, false);
    const AtScopeEnd    hideAgain([&] { SetRCFlag(RC_Flags::NullBrush, hidden); });
    if (IsMeshApplied()) {
        const T2DPolyPolygon outline(rect);
        FillPolyPolygon(outline.points, outline.counts, true);
    } else {
        T2DPolyCurve outline;
        outline.AddRect(rect);
        DrawAsTransparent(outline);
    }
}

void CCompositeRC::DrawWithTransparency(const Picture& picture) {
    const Transparency ability = GetSettingsInForce().GetTransparency();
    // A mask device takes this way only if no graded alpha and no conversion is wanted. With both
    // ruled out, the next method sends the bitmap to it unchanged.
    if (ability == Transparency::Alpha ||
        (ability == Transparency::Mask && !NeedsAlphaTransparency(picture.bitmap) &&
         !HasConversions(picture.bitmap)))
        DrawWithAlphaTransparency(picture);
    else
        DrawWithFlattenedTransparency(picture);
}

void CCompositeRC::DrawWithAlphaTransparency(const IPictureResource* resource, const CRect& rect) {
    // Kept in a local for the whole call, as Picture holds a bare pointer to it.
    const auto bitmap = GetPicture(resource);
    if (bitmap && TC_VERIFY(GetDevice()))
        DrawWithAlphaTransparency({resource, bitmap.get(), rect});
}

void CCompositeRC::DrawWithAlphaTransparency(const Picture& picture) {
    if (!HasConversions(picture.bitmap) && !HasConversionToTransparency())
        return DrawDirectly(picture.bitmap, picture.rect, CurrentReColour(), picture.resource);

    // Cut between the picture's pixels, which keep their places
    const CRect        pixels = picture.bitmap->GetClipRect();
    const T2DLtGeneral onPage(picture.rect, pixels);
    // The shown part is taken to pixels, widened to whole ones and taken back. At 10 units a
    // pixel, a visible stretch from 255 to 655 is 25.5 to 65.5 in pixels, becomes 25 to 66, and is
    // drawn from 250 to 660.
    const CRect shown = Intersection(onPage.GetInverse().ApplyToMaxRect(CutToShown(picture.rect)), pixels);
    const CRect rect  = onPage.ApplyToDRect(shown).Round();
    double      dpi   = GetBitmapDpi(picture.bitmap, picture.rect);
    const auto  make  = [&] { return RenderToAlpha(rect, dpi, picture); };

    // What is laid over a coarse picture, and its edges where it is turned, are finer than its pixels.
    const CFill& fading = *CurrentBrush()->GetTransparency();
    const bool   finer  = HasPaperTexture() || HasFeatheredClip() || !(fading.IsNone() || fading.IsSolid()) ||
                       (IsRecolouredByBrush() && !CurrentBrush()->GetFill()->IsSolid()) ||
                       GetCurrentTransform().IsRotateOrShear();
    if (finer)
        dpi = std::max<double>(dpi, GetSettingsInForce().GetRasterDpi());
    // Multiplied in 64 bits, since 50,000 x 50,000 pixels would overflow an int. Pictures above
    // the limit, and all finer ones, are left to PlaceMade.
    if (finer || int64_t(shown.Width()) * shown.Height() > GetMostRasterPixels())
        return PlaceMade(rect, dpi, make);

    // PaintFill reads band as well, so a leftover value would misplace every later fill. The guard
    // stands before the assignment and clears it on any way out.
    const AtScopeEnd whole([&] { band = std::nullopt; });
    band = {shown.Size(), {CPoint(), shown.Size()}}; // pixel for pixel, also where these are not square
    PlaceOnDevice(MakeOnPlates(PlanPasses(), make), GetCurrentTransform().ApplyToMaxRect(rect));
}

void CCompositeRC::DrawWithFlattenedTransparency(const Picture& picture) {
    const CompositeSettings& settings = GetSettingsInForce();
    const CRect              rect     = CutToShown(picture.rect);

    // The result holds the page's content too, so a coarse picture is raised to the raster
    // resolution at least.
    const double dpi = std::max<double>(GetBitmapDpi(picture.bitmap, picture.rect), settings.GetRasterDpi());
    const bool   masked = settings.GetTransparency() != Transparency::None && OverlapsCoverage(rect);

    T2DArrayPoint corners;
    if (const Transparency ability = GetDeviceTransparency();
        ability != Transparency::Alpha && ability != Transparency::Mask) {
        const CRect whole = picture.bitmap->GetClipRect(), visible = FindAlphaClipRect(picture.bitmap);
        // Without alpha or mask, the device would show the whole upright box. An outline is needed
        // only if the picture is smaller than its bitmap or is turned; otherwise corners stays
        // empty and nothing is cut.
        if (visible != whole || GetCurrentTransform().IsRotateOrShear()) {
            T2DLtGeneral(picture.rect, whole).ApplyTo(&corners, visible);
        }
    }
    // A Shape points at its points and counts, so both are locals that outlive it.
    const CArray<int> counts{int(corners.size())};
    const Shape       inside(corners, counts);
    PlaceMade(
        rect, dpi, [&] { return Flatten(rect, dpi, masked ? picture : Drawing()); },
        corners.empty() ? nullptr : &inside);
}

// Pixel for pixel, and in the picture's own colour model where the output allows that
void CCompositeRC::DrawWithConversions(const Picture& picture) {
    const CBitmap&    source = *picture.bitmap;
    const ColourSpace space  = GetSettingsInForce().colourSpace;

    RC_ColourOrder order = GetColourOrder();
    if (IsCompatibleColourSpace(&source) && !CurrentReColour() && (source.IsBGR() || source.IsCMYK()) &&
        !(space == ColourSpace::Cmyk && source.IsGrayscalePalette()))
        order = source.IsCMYK() ? RC_ColourOrder::Cmyk : RC_ColourOrder::Bgr;

    PlatedPicture made = MakeOnPlates(PlanPasses(), [&]() -> Kernel::CPtr<CBitmap> {
        CBitmapRC context(order);
        // The bitmap has the source's size and is drawn over its full rectangle, so pixels map one
        // to one and are not resampled. Scaling is left to SendPicture.
        if (context.Create(source.Size(), CBitmapRC::Depth32)) {
            context.SetModesFrom(*this);
            context.CloseInkPictureLog();
            // With mapping off, the context works in its own pixels, as the rectangle for
            // DrawBitmap below requires.
            context.SetMapMode(false);
            context.SetRCFlag(RC_Flags::IgnoreBlendModes, true);
            context.SetObjectCounts(GetObjectCounts());
            PushColourState(*this, context);
            context.DrawBitmap(&source, context.GetDeviceClipRect());
        }
        // A failed context gives null, which ends in the OnError call at the bottom.
        return context.HadError() ? nullptr : context.DetachBitmap();
    });
    if (made.bitmap) {
        // Only opaque pictures come here, so alpha left over from drawing must not make the result
        // see-through.
        made.bitmap->SetTransparent(false);
        if (space == ColourSpace::Grayscale && !IsPlate(CurrentDrawMode())) // of which the device makes greys
            made.bitmap = MakeGreyCopy(*made.bitmap);
    }
    if (made.bitmap)
        SendPicture(std::move(made), picture.rect, GetCurrentTransform());
    else
        OnError(RcError::DrawingFailed);
}

} // namespace TovixGDI
