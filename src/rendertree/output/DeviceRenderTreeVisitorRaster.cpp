// What a device cannot draw, as bitmaps in its colour space

#include "platform/common/Progress.h"
#include "platform/geometry/Line.h"
#include "platform/pixels/PixelServices.h"
#include "platform/raster/Plane.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/Copies.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/colour/CMYKColour.h"
#include "src/colour/DrawModes.h"
#include "src/colour/RGBColour.h"
#include "src/fills/pictures/ReColourBitmapHelper.h"
#include "src/pixelops/Alpha.h"
#include "src/render/DrawingSessions.h"
#include "src/rendertarget/BitmapRenderTarget.h"
#include "src/rendertree/RenderTree.h"
#include "src/rendertree/TiledReplay.h"
#include "src/rendertree/output/DeviceRenderTreeVisitor.h"
#include "src/rendertree/output/OutputColours.h"

namespace TovixGDI {
namespace {

using ColourSpace  = RenderTreeDeviceSettings::ColourSpace;
using Transparency = RenderTreeDeviceSettings::Transparency;

constexpr int    largestTile = 16 << 20, widestTile = 8192; // bytes
constexpr double mostPixels          = 1e11;                // of one node: a hoarding at 600 dpi
constexpr double mostInOnePicture    = 2e8;                 // A4 at 1200 dpi takes readers 1.5 GB
constexpr double longestInOnePicture = 32'767;              // some readers show nothing of a longer one

double CountPixels(const CRect& area) { return double(area.Width()) * area.Height(); }

CRect GetBoxOfLeaves(const TreeNode& node, const CRect& window) {
    if (!BoxesOverlap(node.GetDeviceBBox(), window))
        return {};
    if (!node.AsGroup())
        return node.GetDeviceBBox();
    CRect all;
    for (const TreeNode* child = node.AsGroup()->GetFirstChild(); child; child = child->GetNext())
        all.UnionRect(all, GetBoxOfLeaves(*child, window));
    return all;
}

// Of the source's size, with room for its alpha; null: there is no memory.
template <class Bitmap>
Kernel::CPtr<CBitmap> ConvertInto(const CBitmap& source, int depth, CBitmap::Order order,
                                  const CGDIColourTransform* transform) {
    const Kernel::CPtr<CBitmap> copy  = Kernel::MakePtr<Bitmap>();
    const bool                  alpha = source.IsTransparent();
    if (!copy->CreateNoFill(source.Width(), source.Height(), alpha ? depth + 8 : depth, order,
                            source.GetBitmapOrigin()))
        return nullptr;
    copy->Convert(transform, &source);
    if (alpha) {
        Kernel::CopyAlpha(*copy, source.GetSourceView());
        copy->SetTransparent(true);
    }
    return copy;
}

} // namespace

Kernel::CPtr<CBitmap> DeviceRenderTreeVisitor::OnCreateFailed(const OutputError::Cause& cause) {
    Fail(cause);
    return nullptr;
}

// A process plate is taken from inks, whatever the device is given, and that of a spot colour is drawn in
// greys.
ColourSpace DeviceRenderTreeVisitor::GetColourSpace() const {
    const CDrawMode* const mode = device->GetDrawMode();
    return mode && mode->CanSeparate() ? ColourSpace::Cmyk
           : mode && mode->IsSpot()    ? ColourSpace::Rgb
                                       : settings->colourSpace;
}

// The greys of a spot colour's plate pass no profile.
Kernel::CPtr<const CGDIColourTransform> DeviceRenderTreeVisitor::GetDocTransform(bool cmyk) const {
    if (device->GetDrawMode() && device->GetDrawMode()->IsSpot())
        return nullptr;
    return cmyk ? device->GetDocCmykTransform() : device->GetDocRgbTransform();
}

bool DeviceRenderTreeVisitor::IsCMYK(const TreeNode* node) const {
    const ColourSpace space = GetColourSpace();
    if (space == ColourSpace::Cmyk || space == ColourSpace::Spot || int(space) == 5)
        return true;
    return space == ColourSpace::Native && node->IsCMYKPreferred();
}

PictureWay DeviceRenderTreeVisitor::GetPictureWay(bool reaches, bool blends) const {
    return FindPictureWay(GetRulesOfPages(device->CutsPictures()), blends, reaches,
                          settings->GetTransparency());
}

CRect DeviceRenderTreeVisitor::GetDeviceBBox(const TreeNode* node, const CRect& window) const {
    return node->TransformDeviceRect(
        rasterScale, GetBoxOfLeaves(*node, node->GetTree()->ToRecordedPixels(window, rasterScale)));
}

std::vector<CRect> DeviceRenderTreeVisitor::GetDeviceTiles(bool cmyk, const CRect& area) const {
    const int bytes = cmyk ? 5 : 4;
    if (CountPixels(area) * bytes <= largestTile)
        return {area};
    const int          width = std::min(area.Width(), widestTile / bytes);
    std::vector<CRect> tiles;
    T2DGeometry::GetTilesBySize(&tiles, area, width, largestTile / (width * bytes));
    return tiles;
}

// ---- Nodes

void DeviceRenderTreeVisitor::OutputAsRaster(const TreeNode* node, bool clipped) {
    CRect extent = node->GetExactBBox(rasterScale, 1);
    if (extent.IsRectEmpty())
        return;
    if (const CRect shown = device->GetShownArea(); !shown.IsRectEmpty())
        extent.IntersectRect(extent, rasterScale.ApplyToMaxRect(shown));
    const T2DLtGeneral& transform = node->GetTransform();
    if (clipped || settings->GetTransparency() != Transparency::None || !transform.IsRotateOrShear() ||
        !transform.HasInverse()) {
        OutputAsRaster(node, extent, clipped);
        return;
    }

    // The corners of an opaque, upright bitmap would cover the neighbours of a turned node.
    T2DArrayPoint corners;
    transform.ApplyTo(&corners, node->GetExactBBox(transform.GetInverse(), GetAccuracy(node, 1)));
    device->SetWorldTransform({});
    const bool pushed = device->PushPolyPolygonClip(corners);
    InClip(pushed, [&] { OutputAsRaster(node, extent, pushed); });
}

void DeviceRenderTreeVisitor::OutputAsRaster(const TreeNode* node, const CRect& area, bool clipped) {
    const int nodes = node->GetTotalChildCount() + 1;
    if (area.IsRectEmpty()) {
        OnVisitNode(node, Clamp<int>(int64_t(nodes) * unitsOfANode));
        return;
    }
    if (CountPixels(area) > mostPixels) {
        Fail(OutputError::RasterTooLarge);
        return;
    }

    const auto mode         = FindBlendMode(*node);
    const bool blendsItself = mode && *mode != Fill::Normal &&
                              settings->GetTransparency() == Transparency::Alpha &&
                              device->SetPictureBlendMode(*mode);
    const AtScopeEnd plainAgain(
        [&] { blendsItself ? void(device->SetPictureBlendMode(Fill::Normal)) : void(); });
    const bool       within = mode == Fill::Normal; // what blends in it sees no page
    const bool       blends = node->UsesBlendModes() && !within && !blendsItself;
    const PictureWay way    = GetPictureWay(!clipped, blends);
    // What blends sees the paper at least.
    const bool         background = way.withPage && (blends || !node->IsDrawnFirst());
    const bool         masked = way.cut == PictureWay::Mask && !node->UsesBlendErase(), cmyk = IsCMYK(node);
    std::vector<CRect> tiles = GetDeviceTiles(cmyk, area);
    PlatePasses        passes(needsPlates ? device->GetPlateDevice() : nullptr, cmyk, device->GetDrawMode(),
                       device->GetOverprint());

    const auto make = [&](const CRect& rect) {
        return passes.Make([&](const CDrawMode* mode) {
            const CDrawMode* const own = device->GetDrawMode();
            const AtScopeEnd       restore([&] { mode ? device->SetDrawMode(own) : void(); });
            if (mode)
                device->SetDrawMode(mode);
            return ConvertBitmap(MakeTile(node, rect, background, IsCMYK(node), masked), nullptr, true);
        });
    };

    const auto getBoxIn = [&](const CRect& tile) { return Intersection(GetDeviceBBox(node, tile), tile); };
    const auto isDense  = [&] {
        double pixels = 0;
        for (const CRect& tile : tiles)
            pixels += CountPixels(getBoxIn(tile));
        return pixels > CountPixels(getBoxIn(area)) / 2;
    };

    // Where pictures meet, readers draw lines. So they are one, if the device can. Opaque ones stay in tiles
    // where spot colours are kept, since one picture has room for few of these; where the node's parts lie
    // far apart, for the page between them would come as a picture, too; and where one would be too large for
    // readers.
    const double finest      = double(device->GetMostDpi()) / TCUnit::GetAppUpi();
    const double coarser     = finest > 0 ? std::min(finest / rasterScale.GetX(), 1.0) : 1;
    const bool   translucent = !background && settings->GetTransparency() == Transparency::Alpha;
    const bool   mayBeOne    = tiles.size() > 1 && (translucent || (!passes.MayMakePlates() && isDense()));

    // Alpha keeps its pixels, for small letters. So do masks, whose colours the device reduces.
    if (mayBeOne && coarser < 1 && !translucent && !masked) {
        const AtScopeEnd fine([&, scale = rasterScale] { rasterScale = scale; });
        rasterScale = T2DLtScale(finest);
        return OutputAsRaster(node, T2DLtScale(coarser).ApplyToMaxRect(area), clipped);
    }
    const double reduction = std::floor(1 / coarser + 0.01); // of the colours under a mask
    const bool   inOne =
        mayBeOne && (translucent || (CountPixels(area) <= mostInOnePicture * reduction * reduction &&
                                     std::max(area.Width(), area.Height()) <= longestInOnePicture));

    std::unique_ptr<BandedPicture> whole;
    if (inOne) {
        const CRect shown = getBoxIn(area);
        if (!shown.IsRectEmpty())
            whole = device->StartPicture(shown.Size(), rasterScale.GetInverse().ApplyToMaxRect(shown));
        if (whole) {
            tiles.clear();
            T2DGeometry::GetTilesBySize(&tiles, shown, shown.Width(),
                                        std::max(largestTile / 5 / shown.Width(), 1));
        }
        if (whole && passes.MayMakePlates()) { // a coarse picture tells which there are
            constexpr double mostPixels = 1 << 20;
            const T2DLtScale coarse(std::sqrt(mostPixels / CountPixels(shown)));
            const AtScopeEnd fine([&, scale = rasterScale] { rasterScale = scale; });
            rasterScale = {rasterScale.GetX() * coarse.GetX(), rasterScale.GetY() * coarse.GetY()};
            passes.KeepPlates(make(coarse.ApplyToMaxRect(shown)));
        }
    }
    // Opaque tiles reach under the next ones, or readers would draw lines between them.
    const auto reachOn = [](const CRect& tile) {
        constexpr int lap = 64;
        return CRect(tile.left, tile.top, tile.right + lap, tile.bottom + lap);
    };
    const ProgressSubRange share(progress, nodes, int(tiles.size()));
    for (const CRect& tile : tiles) {
        if (OnVisitNode(node, 1))
            return;
        const CRect shown = whole ? tile : getBoxIn(tile);
        if (shown.IsRectEmpty())
            continue;
        const CRect rect = whole || translucent ? shown : getBoxIn(Intersection(reachOn(shown), area));
        const PlatedPicture picture = make(rect);
        if (!picture.bitmap)
            return;
        if (whole) {
            if (!whole->Add(picture))
                return Fail(OutputError::RasterRefused);
            continue;
        }
        const CRect place = rasterScale.GetInverse().ApplyToMaxRect(rect);
        device->SetWorldTransform({});
        device->SetNullBrush();
        if (!(picture.plates.empty() ? device->DrawBitmap(picture.bitmap.get(), place, nullptr)
                                     : device->GetPlateDevice()->DrawPicture(picture, place, {})) ||
            (!picture.over.empty() && !device->GetOverprint()->DrawOver(picture, place, {})))
            Fail(OutputError::RasterRefused);
    }
    if (whole) {
        device->SetWorldTransform({});
        device->SetNullBrush();
        if (!whole->Place())
            Fail(OutputError::RasterRefused);
    }
}

// With the alpha that the device can use. One that holds its background must hide that background.
Kernel::CPtr<CBitmap> DeviceRenderTreeVisitor::MakeTile(const TreeNode* node, const CRect& rect,
                                                        bool withBackground, bool cmyk, bool masked) {
    const auto bitmap = MakeBitmap(node, rect, withBackground, cmyk, withBackground);
    if (!bitmap || (settings->GetTransparency() == Transparency::Alpha && !withBackground))
        return bitmap;

    Kernel::CPtr<CBitmap> coverage;
    if (masked)
        coverage = withBackground ? MakeBitmap(node, rect, false, cmyk) : bitmap->Clone();
    if (!withBackground)
        Kernel::BlendMatteWithAlpha(*bitmap, cmyk ? 0 : 0xFFFFFF);
    if (coverage)
        SetAlphaFromCoverage(*bitmap, *coverage);
    else
        bitmap->SetTransparent(false);
    return IsAborting() ? nullptr : bitmap;
}

Kernel::CPtr<CBitmap> DeviceRenderTreeVisitor::MakeBitmap(const TreeNode* node, const CRect& area,
                                                          bool withBackground, bool cmyk, bool onPaper) {
    BitmapRenderTarget target;
    if (target.Create(area.Size(), cmyk ? BitmapRenderPixelFormat::Cmyka : BitmapRenderPixelFormat::Rgba,
                      onPaper ? BitmapRenderBlendFormat::Opaque : BitmapRenderBlendFormat::Alpha) != 0)
        return OnCreateFailed(OutputError::NoTarget);
    target.SetColourTransform(GetDocTransform(cmyk).get());
    if (const CDrawMode* const mode = device->GetDrawMode())
        target.SetDrawMode(mode->GetBlendingMode());
    if (onPaper)
        cmyk ? target.Clear(CCMYKColour()) : target.Clear(CRGBColour(RGB(255, 255, 255)));
    target.SetViewTransform(rasterScale + T2DLtTranslate(-double(area.left), -double(area.top)));

    target.SetAllowSubsampled(false);

    const auto   stopped = Kernel::MakePtr<AbortFlag>();
    CStringArray warnings;
    DrawTreeNode(target, *node, withBackground, ShowsHiddenLayers(), stopped.get());
    const bool whole  = target.EndDraw(warnings) == BitmapRenderTarget::Success && !stopped->IsAborting();
    const auto bitmap = whole ? target.Detach(nullptr) : nullptr;
    for (const CString& warning : warnings)
        device->OutputWarning(warning);
    if (!bitmap)
        return OnCreateFailed(OutputError::ReplayFailed);
    bitmap->SetTransparent(true);
    return bitmap;
}

// ---- Colours

Kernel::CPtr<CBitmap> DeviceRenderTreeVisitor::ConvertColourSpaceBGR(CBitmap* bitmap) {
    if (!bitmap || (bitmap->IsBGR() && bitmap->GetBitsPerPixel() >= 24))
        return bitmap;
    const auto copy =
        ConvertInto<CLtBitmap>(*bitmap, 24, Kernel::ColourOrder::Bgr, GetDocTransform(false).get());
    return copy ? copy : OnCreateFailed(OutputError::NoRgbCopy);
}

Kernel::CPtr<CBitmap> DeviceRenderTreeVisitor::ConvertColourSpaceCMYK(CBitmap* bitmap) {
    if (!bitmap || bitmap->IsCMYK())
        return bitmap;
    const bool grey = bitmap->IsMono() || bitmap->IsGrayscalePalette();
    const auto copy = grey ? MakeBlackInkCopy(*bitmap)
                           : ConvertInto<CCMYKBitmap>(*bitmap, 32, Kernel::ColourOrder::Cmyk,
                                                      device->GetDocCmykTransform().get());
    return copy ? copy : OnCreateFailed(OutputError::NoCmykCopy);
}

Kernel::CPtr<CBitmap> DeviceRenderTreeVisitor::ConvertToWorkingColourSpace(CBitmap* bitmap) {
    const ColourSpace space = GetColourSpace();
    if (!bitmap || (space == ColourSpace::Spot ? Kernel::IsKOnly(*bitmap) : FitsColourSpace(*bitmap, space)))
        return bitmap;
    if (space == ColourSpace::Rgb)
        return ConvertColourSpaceBGR(bitmap);
    if (space == ColourSpace::Cmyk)
        return ConvertColourSpaceCMYK(bitmap);
    const auto copy = space == ColourSpace::Spot ? MakeBlackInkCopy(*bitmap) : MakeGreyCopy(*bitmap);
    return copy ? copy
                : OnCreateFailed(space == ColourSpace::Spot ? OutputError::NoBlackCopy
                                                            : OutputError::NoGreyCopy);
}

// Within their own model, but where there are only greys, in that of the page: a picture's greys are those of
// the same colours in a shape. The bitmap is our own copy.
Kernel::CPtr<CBitmap> DeviceRenderTreeVisitor::ManageColours(CBitmap* bitmap) {
    if (!bitmap)
        return nullptr;
    const ColourSpace space = GetColourSpace();
    const bool        spot  = space == ColourSpace::Spot;
    if ((spot || space == ColourSpace::Grayscale) && !bitmap->IsMono()) {
        const auto copy = spot ? ConvertInto<CCMYKBitmap>(*bitmap, 32, Kernel::ColourOrder::Cmyk,
                                                          device->GetDocCmykTransform().get())
                               : ConvertInto<CLtBitmap>(*bitmap, 24, Kernel::ColourOrder::Bgr,
                                                        device->GetDocRgbTransform().get());
        return copy ? copy : OnCreateFailed(spot ? OutputError::NoCmykCopy : OutputError::NoRgbCopy);
    }
    const auto transform = GetDocTransform(bitmap->IsCMYK());
    if (!FitsColourSpace(*bitmap, space) || !NeedsProfile(*bitmap, space, transform.get()))
        return bitmap;
    if (bitmap->IsMono() || bitmap->GetBitsPerPixel() == 16) { // a profile may tint greys, and 5 bits are few
        const auto copy = ConvertInto<CLtBitmap>(*bitmap, 24, Kernel::ColourOrder::Bgr, transform.get());
        return copy ? copy : OnCreateFailed(OutputError::NoRgbCopy);
    }
    bitmap->Convert(transform.get(), bitmap);
    return bitmap;
}

Kernel::CPtr<CBitmap> DeviceRenderTreeVisitor::ConvertBitmap(Kernel::CPtr<CBitmap> bitmap,
                                                             const CColour* recolour, bool blended) {
    const ColourSpace space     = GetColourSpace();
    const bool        inks      = space == ColourSpace::Cmyk || space == ColourSpace::Spot;
    const auto        transform = inks || space == ColourSpace::Rgb ? GetDocTransform(inks) : nullptr;
    // Greys and palettes have no room for another hue.
    if (recolour && bitmap) {
        const bool keepsInks =
            inks || (space == ColourSpace::Native && (bitmap->IsCMYK() || recolour->IsCMYKPreferred()));
        if (!keepsInks)
            bitmap = ConvertColourSpaceBGR(bitmap.get());
        else if (!bitmap->IsCMYK()) // it gives the colour its shades, which inks of its own would change
            bitmap = MakeBlackInkCopy(*bitmap);
        const auto colours = GetDocTransform(keepsInks);
        if (bitmap)
            CReColourBitmapHelper(bitmap.get(), colours.get(), recolour, device->GetDrawMode())
                .ReColourBitmap();
    } else if (!blended) { // what has been drawn for the device has its colours already
        bitmap = ManageColours(bitmap.get());
    }
    bitmap = ConvertToWorkingColourSpace(bitmap.get());

    const CDrawMode* const mode = device->GetDrawMode();
    if (!bitmap || !mode)
        return bitmap;
    const CDrawMode* const blending    = mode->GetBlendingMode();
    const bool             throughInks = space == ColourSpace::Cmyk && device->TakesInks();
    if (mode->CanSeparate() || (throughInks && IsNegative(mode))) // greys have the paper's other inks there
        bitmap = ConvertColourSpaceCMYK(bitmap.get());
    else if (!blending && space == ColourSpace::Cmyk && !throughInks) // those of the page's light
        bitmap = ConvertColourSpaceBGR(bitmap.get());
    if (!bitmap)
        return nullptr;
    if (blending && !blended && !IsForItsPlate(mode, recolour))
        blending->Process(bitmap.get(), transform.get(), recolour);
    bitmap = FinishBlended(*mode, bitmap, transform.get());
    return bitmap ? bitmap : OnCreateFailed(OutputError::NoPlate);
}

// ---- Pictures that the device takes only converted

Kernel::CPtr<CBitmap> DeviceRenderTreeVisitor::CopyRect(const CBitmap& source, const TovixPixels::View& from,
                                                        const CRect& rect) {
    const bool keyed   = from.HasTransparency() && TovixPixels::IsPalette(from.layout) && !from.alpha;
    const bool widened = from.HasTransparency() && !keyed && (from.alpha || !Describe(from.layout).alpha);

    Kernel::CPtr<CBitmap> piece;
    bool                  made;
    if (TovixPixels::IsInk(from.layout)) {
        piece = Kernel::MakePtr<CCMYKBitmap>();
        made  = piece->CreateNoFill(rect.Width(), rect.Height(), from.HasTransparency() ? 40 : 32,
                                    Kernel::ColourOrder::Cmyk, Kernel::BitmapOrigin::Top);
    } else {
        const auto colours = Kernel::MakePtr<CLtBitmap>();
        const auto palette = widened ? std::span<const RGBQUAD>() : from.palette;
        const int  depth   = widened ? 32 : Describe(from.layout).bitsPerPixel;
        made = colours->CreateNoFill(rect.Width(), rect.Height(), depth, palette.data(), int(palette.size()),
                                     widened ? Kernel::ColourOrder::Bgr : source.GetColourOrder(),
                                     Kernel::BitmapOrigin::Top);
        colours->SetTransparent(from.HasTransparency());
        if (keyed)
            colours->SetTransparentColour(PALETTEINDEX(from.transparentIndex));
        piece = colours;
    }
    return made && Kernel::CopyPixels(*piece, from, &rect) ? piece : OnCreateFailed(OutputError::NoPiece);
}

void DeviceRenderTreeVisitor::OutputBitmapAction(const TreeNodeBitmap* node, const CBitmap& source,
                                                 DeviceBitmapAction::Type action) {
    const CGDIBrush& brush = *node->GetBrush();
    const CColour*   recolour =
        action & DeviceBitmapAction::Recolour && !brush.IsNone() ? brush.GetFill()->GetLastColour() : nullptr;

    const TovixPixels::View drawn = GetDrawnPixels(source);
    const CRect             whole = source.GetClipRect();
    const T2DLtGeneral      place(node->GetRect(), whole);

    // Where tiles meet, readers draw lines. So all is in one piece, unless it is opaque and very large.
    constexpr int longestSide = 65'535; // some readers show nothing of a longer one
    const bool    blends      = brush.IsTransparent() || brush.GetBlendMode() != Fill::Normal ||
                        (drawn.HasTransparency() && settings->GetTransparency() == Transparency::Alpha);
    const double mostInOnePiece = blends ? mostInOnePicture : 64e6; // pixels
    const bool   inOne          = std::max(whole.Width(), whole.Height()) <= longestSide &&
                       double(whole.Width()) * whole.Height() <= mostInOnePiece;
    const bool               inInks = source.IsCMYK() || IsCMYK(node); // the larger of what it is and will be
    const std::vector<CRect> tiles  = inOne ? std::vector{whole} : GetDeviceTiles(inInks, whole);
    if (tiles.size() > 1 && blends)
        return OutputAsRaster(node, false);
    CFillNone colourless;
    colourless.SetBlendMode(brush.GetBlendMode());
    const CGDIBrush around(&colourless, brush.GetTransparency());
    if (tiles.size() > 1) // they would be smoothed apart
        device->SetSmoothPictures(false);
    const ProgressSubRange share(progress, 1, int(tiles.size()));
    for (const CRect& tile : tiles) {
        if (OnVisitNode(node, 1) || tile.IsRectEmpty())
            return;
        const auto piece = ConvertBitmap(CopyRect(source, drawn, tile), recolour, false);
        if (!piece)
            return;
        device->SetBrush(&around);
        if (!device->DrawBitmap(piece.get(), place.ApplyTo(tile, false), node->GetResource()))
            Fail(OutputError::PieceRefused);
    }
}

} // namespace TovixGDI
