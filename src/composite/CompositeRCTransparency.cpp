// The composite render context: objects as bitmaps, alone with their alpha or flattened into the page

#include "platform/base/Resources.h"
#include "platform/base/TextIds.h"
#include "platform/base/Verify.h"
#include "platform/pixels/PixelRows.h"
#include "platform/pixels/PixelServices.h"
#include "platform/raster/Plane.h"
#include "src/bitmaps/BitmapStripper.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/colour/DrawModes.h"
#include "src/composite/CompositeShape.h"
#include "src/devices/RasterMemory.h"
#include "src/pixelops/Alpha.h"
#include "src/render/DrawingSessions.h"
#include "src/rendertree/TreeNode.h"
#include "src/rendertree/output/OutputColours.h"
#include "src/strokes/LineStyleStroke.h"

#include <algorithm>

namespace TovixGDI {
namespace {

constexpr double mostPixels = 1e11; // a hoarding at 600 dpi

int PixelsBetween(double first, double second) {
    constexpr double noise = 1e-6;
    const auto [low, high] = std::minmax(first, second);
    return low < high ? Clamp<int>(std::ceil(high - noise) - std::floor(low + noise)) : 0;
}

// As PictureLimit::Fit, but for what is too large for any output: that is left as it is, and fails.
double FitRaster(CSize& size, const PictureLimit& limit) {
    return double(size.cx) * size.cy > mostPixels ? 1 : limit.Fit(size);
}

// Strips, which may overlap, of a bitmap with alpha that covers the rectangle
T2DPolyCurve GetVisibleArea(const Kernel::CPtr<const CBitmap>& bitmap, const CRect& rect) {
    constexpr int   finest = 4; // pixels
    CBitmapStripper stripper;
    stripper.SetStripSize(finest);
    Kernel::CRectList strips;
    stripper.GetStrips(strips, bitmap);
    T2DPolyCurve area;
    for (const CRect& strip : strips)
        area.AddRect(T2DLtGeneral(rect, bitmap->GetClipRect()).ApplyTo(strip, false));
    return area;
}

} // namespace

// ---- Bitmap render contexts over a part of the page

CSize CCompositeRC::GetTransparentBitmapSize(const CRect& rect, double dpi) const {
    const double     scale  = (dpi > 0 ? dpi : GetSettingsInForce().GetRasterDpi()) / GetDeviceDpi();
    const T2DDblRect pixels = (T2DLtScale(scale) + GetCurrentTransform()).ApplyToDRect(rect);
    return {PixelsBetween(pixels.left, pixels.right), PixelsBetween(pixels.top, pixels.bottom)};
}

PictureLimit CCompositeRC::GetPictureLimit() const {
    return {mostPixels, 65'000}; // beyond a side of 65,536 some readers show nothing
}

void CCompositeRC::WarnOfCoarseness(double share) const {
    const int dpi = GetRasterDpi();
    if (share < 1)
        OutputWarning(Format(LoadLocalisedString(TextId::CoarserPage), int(dpi * share), dpi));
}

auto CCompositeRC::PlanRaster(CSize size) const -> Raster {
    if (band)
        return *band;
    PictureLimit limit = GetPictureLimit();
    limit.pixels       = std::min(limit.pixels, double(GetMostRasterPixels()));
    WarnOfCoarseness(FitRaster(size, limit));
    return {size, {CPoint(), size}, {}};
}

// False: the rectangle has no pixels, or an error.
bool CCompositeRC::CreateOver(CBitmapRC& context, const CRect& rect, double dpi) {
    const Raster raster = PlanRaster(GetTransparentBitmapSize(rect, dpi));
    const CRect  onDevice =
        raster.onDevice.IsRectEmpty() ? GetCurrentTransform().ApplyToMaxRect(rect) : raster.onDevice;
    if (raster.part.IsRectEmpty() || onDevice.IsRectEmpty() || AbortDraw())
        return false;
    if (!context.Create(raster.part.Size(), CBitmapRC::Depth32)) {
        OnError(RcError::DrawingFailed);
        return false;
    }
    context.SetModesFrom(*this);
    context.SetRCFlag(RC_Flags::Text, false);        // the page has more than the text that is being drawn
    context.SetResampleFilter(FilterType::Triangle); // pictures are often finer than this one
    context.SetObjectCounts(GetObjectCounts());
    const T2DLtGeneral toRaster(raster.GetWhole(), onDevice);
    context.SetViewTransform(GetViewTransform() + toRaster);
    context.SetPartOf(*this, toRaster);
    return true;
}

bool CCompositeRC::Succeeded(const CBitmapRC& context) {
    if (GetDevice() && context.GetDevice())
        GetDevice()->TakeWarnings(*context.GetDevice());
    if (context.HadError())
        OnError(RcError::DrawingFailed);
    return !context.HadError();
}

std::unique_ptr<CAlphaBitmapRC> CCompositeRC::MakeAlphaRC(const CRect& rect, double dpi) {
    auto context =
        std::make_unique<CAlphaBitmapRC>(PaintsInInks() ? RC_ColourOrder::Cmyk : RC_ColourOrder::Bgr);
    if (!CreateOver(*context, rect, dpi))
        return nullptr;
    PushTransformsAndMeshes(*this, GetWorldStack(), *context);
    PushColourState(*this, *context);
    context->PushPen(GetPenToDraw());
    context->PushEdge(CurrentEdge());
    context->SetRCFlag(RC_Flags::Text, GetRCFlag(RC_Flags::Text)); // it draws nothing but the present object
    if (const PaperTexture& paper = GetStacks().paperTextures.Top(); paper.fill)
        context->PushPaperTexture(paper.fill, paper.flag);
    return context;
}

bool CCompositeRC::DestroyAlphaRC(std::unique_ptr<CAlphaBitmapRC> context) {
    return context && Succeeded(*context);
}

// What is drawn, inside the device's clip areas, with its alpha. Null as for MakeAlphaRC.
Kernel::CPtr<CBitmap> CCompositeRC::RenderToAlpha(const CRect& rect, double dpi, const Drawing& draw) {
    auto context = MakeAlphaRC(rect, dpi);
    if (!context || !TC_VERIFY(GetDevice()))
        return nullptr;
    {
        const UnwarpedSession bentAlready(*context);
        GetDevice()->PushClipAreasToRC(context.get(), GetCurrentTransform());
    }
    draw(*context);
    GetDevice()->PopClipAreasFromRC(context.get());
    if (!context->SetBitmapAlpha())
        context->OnError(RcError::NoBitmap);
    const auto bitmap = context->DetachBitmap();
    return DestroyAlphaRC(std::move(context)) ? bitmap : nullptr;
}

void CCompositeRC::MakeIntoMask(CBitmap* plane) {
    TovixPixels::ChangeStored(*plane, nullptr, [](uint64_t level) { return level ? 255 : 0; });
}

// Wherever nothing is drawn
void CCompositeRC::LeaveHoles(CBitmap& bitmap, CBitmap* coverage) {
    MakeIntoMask(coverage);
    bitmap.SetAlpha(coverage);
}

// Leaves holes in the bitmap wherever nothing is drawn. False: an error.
bool CCompositeRC::MaskByCoverage(CBitmap& bitmap, const CRect& rect, double dpi, const Drawing& draw) {
    auto context = MakeAlphaRC(rect, dpi);
    if (!context)
        return !AbortDraw();
    context->SetRCFlag(RC_Flags::IgnoreBlendModes, true);
    draw(*context);
    const Kernel::CPtr<CLtBitmap> plane = context->GetAlphaBitmap();
    if (!DestroyAlphaRC(std::move(context)))
        return false;
    LeaveHoles(bitmap, plane.get());
    return true;
}

// Counts the objects of layers that are out of sight, but does not draw them
template <class Base>
class CCompositeRC::Flattening : public Base {
public:
    explicit Flattening(const CCompositeRC& output) : Base(output.GetColourOrder()), output(output) {}

    bool BeginLayer(const CString& name, bool visible, bool other) override {
        hiddenDepth += hiddenDepth > 0 || output.IsLayerOutOfSight(name, visible);
        return Base::BeginLayer(name, visible, other);
    }

    bool EndLayer() override {
        hiddenDepth -= hiddenDepth > 0;
        return Base::EndLayer();
    }

    bool DrawObject() const override { return Base::DrawObject() && hiddenDepth == 0; }

protected:
    void PreProcessTextOut(CPoint origin, const CString& text, const CWordArray* glyphs,
                           const CDWordArray* advances, const CRect& rect, bool ansi) override {
        const TextSession letters(*this);
        Base::PreProcessTextOut(origin, text, glyphs, advances, rect, ansi);
    }

private:
    const CCompositeRC& output;
    int                 hiddenDepth = 0;
};

// Goes on where the page would end for one object, and keeps what later ones will ask for: that they are
// translucent tells which. Where many are, drawing the page for each would take the square of their number.
class CCompositeRC::FlatteningAhead : public Flattening<CBitmapRC> {
public:
    FlatteningAhead(const CCompositeRC& output, const CRect& window)
        : Flattening(output), first(output.GetObjectCount()), window(window) {}

    bool DrawObject() const override {
        const DWORD drawn = GetObjectCount();
        const bool  draws = Flattening::DrawObject();
        if (GetObjectCount() != drawn)
            KeepPart(drawn);
        return draws && !AbortDraw();
    }

    void KeepPart(DWORD drawn) const {
        constexpr int64_t mostKept = 4 << 20;
        CRect             pixels   = std::exchange(touched, {});
        if (drawn < first || pixels.IsRectEmpty() || !pixels.IntersectRect(pixels, GetDeviceClipRect()))
            return;
        const auto            whole = GetBitmap();
        Kernel::CPtr<CBitmap> part  = Kernel::MakePtr<CLtBitmap>();
        if (whole->IsCMYK())
            part = Kernel::MakePtr<CCMYKBitmap>();
        if (part->CreateNoFill(pixels.Width(), pixels.Height(), whole->GetBitsPerPixel(),
                               whole->GetColourOrder(), whole->GetBitmapOrigin()) &&
            Kernel::CopyPixels(*part, *whole, &pixels))
            parts[drawn] = {{part}, T2DLtGeneral(window, whole->GetClipRect()).ApplyTo(pixels, false)};
        kept += int64_t(pixels.Width()) * pixels.Height();
        if (kept > mostKept)
            Abort();
    }

    mutable FlatParts parts;

protected:
    void DoCurve(const T2DCurve& curve) override {
        Touch(curve.GetBBox());
        Flattening::DoCurve(curve);
    }
    void DoPolyCurve(const T2DPolyCurve& curves) override {
        Touch(curves.GetBBox());
        Flattening::DoPolyCurve(curves);
    }
    void DoPolygon(const T2DArrayPoint& points) override {
        Touch(points.GetBBox());
        Flattening::DoPolygon(points);
    }
    void DoPolyPolygon(const T2DArrayPoint& points, const CArray<int>& counts) override {
        Touch(points.GetBBox());
        Flattening::DoPolyPolygon(points, counts);
    }

private:
    void Touch(CRect box) {
        const auto isTranslucent = [](const auto& paint) {
            return paint.IsTransparent() || paint.GetFill()->HasAlphaChannel();
        };
        if (!isTranslucent(*CurrentBrush()) && !isTranslucent(*CurrentPen()))
            return;
        if (IsValidPen()) {
            const CRect painted = GetPaintedBox(*LineStyle(), box, GetCurrentTransform());
            const int   reach   = ToInt(std::ceil(LineStyle()->GetReach()));
            box.InflateRect(reach, reach);
            box.UnionRect(box, painted);
        }
        CRect pixels = GetCurrentTransform().ApplyToMaxRect(box);
        pixels.InflateRect(3, 3); // as the rim of what is cut to the page
        touched.UnionRect(touched, pixels);
    }

    const DWORD     first;
    const CRect     window; // of the bitmap, in the output's device space
    mutable CRect   touched;
    mutable int64_t kept = 0;
};

// On the pixels of one raster for all that lies near
void CCompositeRC::FlattenAhead(const CRect& onDevice) {
    constexpr int64_t mostPixels = 16 << 20;
    constexpr int     around     = 1500; // pixels
    int64_t           kept       = 0;    // of other parts of the page, where later objects may lie
    std::erase_if(flatParts, [&](const auto& part) { return part.first < GetObjectCount(); });
    for (const auto& [drawn, part] : flatParts)
        kept += int64_t(part.picture.bitmap->Width()) * part.picture.bitmap->Height();
    if (kept > mostPixels)
        flatParts.clear();
    const double unitsPerPixel = GetDeviceDpi() / GetSettingsInForce().GetRasterDpi();
    const auto   inPixels      = [&](int length) { return ToInt(std::ceil(length / unitsPerPixel)); };
    CRect        window        = GetShownArea();
    if (window.IsRectEmpty() || int64_t(inPixels(window.Width())) * inPixels(window.Height()) > mostPixels) {
        window           = onDevice;
        const int margin = ToInt(around * unitsPerPixel);
        window.InflateRect(margin, margin);
    }
    const CSize size(inPixels(window.Width()), inPixels(window.Height()));
    window = CRect(window.TopLeft(), CSize(ToInt(size.cx * unitsPerPixel), ToInt(size.cy * unitsPerPixel)));

    if (int64_t(size.cx) * size.cy > mostPixels)
        return;
    FlatParts  parts;
    const auto drawPass = [&](const CDrawMode* mode, const PlatePasses::Spot& spot) {
        const AtScopeEnd whole([&] { band = std::nullopt, passMode = nullptr; });
        band     = Raster{size, {CPoint(), size}, window};
        passMode = mode;
        FlatteningAhead context(*this, window);
        if (!CreateOver(context, window, -1))
            return false;
        pageStart.ApplyTo(context);
        context.SetRCFlag(RC_Flags::Flattening, true);
        RenderContents(&context);
        context.KeepPart(context.GetObjectCount());
        if (!spot)
            parts = std::move(context.parts);
        else
            for (auto& [drawn, part] : context.parts)
                parts.at(drawn).picture.Add(spot, *part.picture.bitmap);
        return !context.HadError();
    };
    const PlatePasses passes = PlanPasses();
    if (!passes.Draw(drawPass, true))
        return;
    FlatParts  inks        = std::move(parts);
    const auto isWithSpots = [](const auto& found) { return !found.second.picture.CanBeStored(); };
    if (std::ranges::any_of(inks, isWithSpots) && passes.Draw(drawPass))
        for (auto& found : inks)
            if (isWithSpots(found))
                found.second = parts.at(found.first);
    for (auto& [drawn, part] : inks) {
        FlatPart& known = flatParts[drawn];
        if (Intersection(known.onDevice, part.onDevice) != part.onDevice) // that one may be cut off
            known = std::move(part);
    }
}

// None: it is to be flattened by itself.
auto CCompositeRC::TakeFlattened(const CRect& rect) -> std::optional<FlatPart> {
    constexpr int fewShapes = 8, untilNextTrial = 256;
    if (!renderer || GetDrawnBefore() > 0 || pageBlends || goCovers > pageCovers ||
        IsNegative(CurrentDrawMode()) || ++flattened <= fewShapes)
        return std::nullopt;
    CRect       onDevice = GetCurrentTransform().ApplyToMaxRect(rect);
    const CRect shown    = GetShownArea(); // beyond which nothing is made ahead
    if (!shown.IsRectEmpty())
        onDevice.IntersectRect(onDevice, shown);
    const auto covers = [&](const auto& found) {
        return found != flatParts.end() && Intersection(found->second.onDevice, onDevice) == onDevice;
    };
    if (onDevice.IsRectEmpty())
        return std::nullopt;
    if (!covers(flatParts.find(GetObjectCount())))
        FlattenAhead(onDevice);
    const auto found = flatParts.find(GetObjectCount());
    if (!covers(found)) { // it is flattened for another reason, as the next ones may be
        flattened = fewShapes - untilNextTrial;
        return std::nullopt;
    }
    FlatPart part       = found->second;
    part.picture.bitmap = part.picture.bitmap->Clone(); // the object's line may come apart from its fill
    if (!part.picture.bitmap)
        return std::nullopt;
    if (!IsCMYK())
        SetAlphaOpaque(*part.picture.bitmap);
    return part;
}

void CCompositeRC::WarnOfLostGround(const CRect& rect) const {
    const CRect  area  = ToDevice(rect);
    const double pixel = GetDeviceDpi() / GetSettingsInForce().GetRasterDpi();
    const auto   page  = GetCoverage().begin();
    if (std::any_of(page + pageCovers, page + goCovers,
                    [&](const CRect& earlier) { return HidesEarlier(earlier, area, pixel); }))
        OutputWarning(LoadLocalisedString(TextId::LostGround));
}

auto CCompositeRC::GetGround() const -> Ground {
    if (GetCoverage().empty())
        return {};
    const CRect drawn = GetCoverage().back();
    const auto  first = GetCoverage().begin(), last = GetCoverage().end() - 1;
    const auto  thisGo  = std::min(first + goCovers, last);
    const auto  touches = [&](const CRect& earlier) { return !Intersection(earlier, drawn).IsRectEmpty(); };
    const auto  holds   = [&](const CRect& earlier) {
        return earlier != drawn && !drawn.IsRectEmpty() && Intersection(earlier, drawn) == drawn;
    };
    return {std::any_of(thisGo, last, holds), std::any_of(first, thisGo, touches)};
}

// In inks, wherever the page and the present paint are so
PlatePasses CCompositeRC::PlanPasses() {
    return {needsPlates ? GetCompositeDevice()->GetPlateDevice() : nullptr, IsCMYK() && PaintsInInks(),
            CurrentDrawMode(), GetCompositeDevice()->GetOverprint()};
}

// Without a bitmap: nothing has been made.
PlatedPicture CCompositeRC::MakeOnPlates(const PlatePasses& passes, const Making& make) {
    const auto makeThrough = [&](const CDrawMode* mode) {
        if (!mode)
            return make();
        const CDrawMode* const told = GetDevice()->GetDrawMode(); // without Render, not what is pushed
        PushDrawMode(mode);
        const AtScopeEnd pop([&, outer = std::exchange(passMode, mode)] {
            passMode = outer;
            PopDrawMode();
            GetDevice()->SetDrawMode(told);
        });
        return make();
    };
    return passes.Make(makeThrough, GetDeviceTransparency() != Transparency::None); // which clips the holes
}

Kernel::CPtr<CBitmap> CCompositeRC::GetWithFlattenedTransparency(const CRect& rect, double dpi,
                                                                 bool whiteBackground) {
    // Only blend modes can tell white paper from none, and drawing on it is twice as quick. But the paper
    // must not hide what was rendered on this page before.
    const bool                 withHoles = whiteBackground && goCovers > pageCovers;
    Flattening<CAlphaBitmapRC> onNothing(*this);
    Flattening<CBitmapRC>      onPaper(*this);
    CBitmapRC&                 context =
        whiteBackground && !pageBlends && !withHoles ? static_cast<CBitmapRC&>(onPaper) : onNothing;
    if (!CreateOver(context, rect, dpi))
        return nullptr;
    if (!hasRendered) { // blank paper would take the place of the object, and of all below it
        TCTraceError("What this output cannot blend is drawn within Render only, which draws the page again");
        OnError(RcError::DrawingFailed);
        return nullptr;
    }
    pageStart.ApplyTo(context);
    const bool negative = IsNegative(context.CurrentDrawMode()) && IsNegative(CurrentDrawMode());
    if (negative) // it is that of the finished picture
        context.PushDrawMode(nullptr);
    context.SetRCFlag(RC_Flags::Flattening, true);
    const DWORD count = GetDrawnBefore() + GetObjectCount(); // the present object has been counted
    context.SetTruncateDrawCount(count);
    drawnByRenderer = -1;
    RenderContents(&context); // which may be the host's, and know more than the renderer
    const DWORD drawn = context.GetObjectCount();
    // A host that draws the page itself may draw more on it, too, but a renderer that has ended draws
    // nothing.
    if (!isRendering && drawn == drawnByRenderer && drawn < (IsAfterRender() ? count : 1) &&
        !context.HadError() && !AbortDraw()) {
        OutputWarning(LoadLocalisedString(TextId::LateObject));
        return nullptr;
    }

    if (whiteBackground)
        onNothing.BlendToWhite();
    else if (!onNothing.SetBitmapAlpha())
        onNothing.OnError(RcError::NoBitmap);
    const auto bitmap = context.DetachBitmap();
    if (!Succeeded(context) || !bitmap)
        return nullptr;
    if (negative)
        CurrentDrawMode()->ProcessBlended(bitmap.get(), nullptr);
    if (whiteBackground && !IsCMYK())
        SetAlphaOpaque(*bitmap);
    if (withHoles) {
        WarnOfLostGround(rect);
        LeaveHoles(*bitmap, onNothing.GetAlphaBitmap());
    }
    return bitmap;
}

// The page so far, with holes wherever the drawing leaves it alone; null as for MakeAlphaRC.
Kernel::CPtr<CBitmap> CCompositeRC::Flatten(const CRect& rect, double dpi, const Drawing& mask) {
    const auto flat = GetWithFlattenedTransparency(rect, dpi, true);
    return flat && mask && !MaskByCoverage(*flat, rect, dpi, mask) ? nullptr : flat;
}

// ---- To the device

// Blend modes and an RGB render context can leave other inks in what the draw mode has made grey.
Kernel::CPtr<CBitmap> CCompositeRC::ToBlackInk(Kernel::CPtr<CBitmap> bitmap) const {
    if (!bitmap || IsPlate(CurrentDrawMode()) || GetSettingsInForce().colourSpace != ColourSpace::Spot ||
        Kernel::IsKOnly(*bitmap))
        return bitmap;
    if (bitmap->IsCMYK())
        Kernel::MakeGreyscale(*bitmap, *bitmap);
    else if (!(bitmap = MakeBlackInkCopy(*bitmap, true)))
        throw std::bad_alloc();
    return bitmap;
}

void CCompositeRC::SendPicture(PlatedPicture picture, const CRect& rect, const T2DLtGeneral& toDevice) {
    CCompositeDevice& device = *GetCompositeDevice();
    picture.bitmap           = ToBlackInk(picture.bitmap);
    if (!(picture.plates.empty() ? device.DrawBitmap(picture.bitmap.get(), rect, toDevice, nullptr, nullptr)
                                 : device.GetPlateDevice()->DrawPicture(picture, rect, toDevice)))
        OnError(RcError::DrawingFailed);
    else if (!picture.over.empty() && !device.GetOverprint()->DrawOver(picture, rect, toDevice))
        OnError(RcError::DrawingFailed);
}

// One that was made by CreateOver; without a bitmap it places nothing.
void CCompositeRC::PlaceOnDevice(const PlatedPicture& picture, const CRect& onDevice) {
    if (!picture.bitmap || AbortDraw())
        return;
    const bool clipped = picture.bitmap->IsTransparent() && GetDeviceTransparency() == Transparency::None;
    if (clipped) { // the device would show the holes as well
        const ClipParameters winding(nullptr, 0, WINDING);
        GetCompositeDevice()->PushClipCurveArea(GetVisibleArea(picture.bitmap, onDevice), &winding);
    }
    const AtScopeEnd unclip([&] { clipped ? GetDevice()->PopClipArea() : void(); });
    SendPicture(picture, onDevice, {});
}

// Which CreateOver and MakeFillBitmap make over the rectangle. One that is too large to hold comes in bands.
void CCompositeRC::PlaceMade(const CRect& rect, double dpi, const Making& make, const Shape* inside) {
    if (PlaceInBands(rect, dpi, make, inside))
        return;
    const CRect      exact = GetCurrentTransform().ApplyToMaxRect(rect), onDevice = AlignToPixels(exact);
    const AtScopeEnd restore([&, outer = band] { band = outer; });
    if (onDevice != exact) {
        band           = PlanRaster(GetTransparentBitmapSize(rect, dpi));
        band->onDevice = onDevice;
    }
    PlaceWhole(onDevice, make, inside);
}

void CCompositeRC::PlaceWhole(const CRect& onDevice, const Making& make, const Shape* inside) {
    const PlatedPicture made  = MakeOnPlates(PlanPasses(), make);
    const auto          place = [&] { PlaceOnDevice(made, onDevice); };
    made.bitmap&& inside ? DrawInside(*inside, place) : place();
}

// The device would downsample a finer picture of many colours afterwards.
CSize CCompositeRC::LimitToSettings(CSize size, const CRect& onDevice) const {
    const PDFImageSettings& settings = GetSettingsInForce().images[0];
    const auto              pixels   = [&](int length) {
        return std::max(RoundHalfUp(length / GetDeviceDpi() * settings.resolution), 1);
    };
    const CSize kept(pixels(onDevice.Width()), pixels(onDevice.Height()));
    return settings.downsample && settings.resolution > 0 && kept.cx <= size.cx && kept.cy <= size.cy ? kept
                                                                                                      : size;
}

// False: it may as well be made whole.
bool CCompositeRC::PlaceInBands(const CRect& rect, double dpi, const Making& make, const Shape* inside) {
    CSize size = GetTransparentBitmapSize(rect, dpi);
    if (size.cx <= 0 || size.cy <= 0 || double(size.cx) * size.cy > mostPixels ||
        GetBandHeight(size) == size.cy)
        return false;
    const CRect onDevice   = GetCurrentTransform().ApplyToMaxRect(rect);
    size                   = LimitToSettings(size, onDevice);
    const double     share = FitRaster(size, GetPictureLimit());
    const int        rows  = GetBandHeight(size);
    const AtScopeEnd whole([&] { band = std::nullopt; });
    if (rows == size.cy) {
        WarnOfCoarseness(share);
        band = {size, {CPoint(), size}};
        PlaceWhole(onDevice, make, inside);
        return true;
    }
    const auto picture = GetCompositeDevice()->StartPicture(size, onDevice);
    if (!picture)
        return false;
    WarnOfCoarseness(share);

    const T2DLtGeneral toDevice(onDevice, CRect(CPoint(), size));
    T2DPolyCurve       visible; // which the device would not know of
    bool               clipped = false;
    PlatePasses        passes  = PlanPasses();
    if (passes.MayMakePlates()) { // a coarse picture tells which there are
        CSize coarse = size;
        FitRaster(coarse, {1 << 20, GetPictureLimit().side});
        band = {coarse, {CPoint(), coarse}};
        passes.KeepPlates(MakeOnPlates(passes, make));
    }
    for (int top = 0; top < size.cy; top += rows) {
        band                 = {size, {0, top, size.cx, std::min(top + rows, size.cy)}};
        PlatedPicture made   = MakeOnPlates(passes, make);
        const auto    bitmap = made.bitmap = ToBlackInk(made.bitmap);
        if (!bitmap || AbortDraw())
            return true;
        if (bitmap->IsTransparent() && GetDeviceTransparency() == Transparency::None) {
            for (const T2DCurve& strip : GetVisibleArea(bitmap, toDevice.ApplyTo(band->part, false)).curves)
                visible.Add(strip);
            clipped = true;
        }
        if (!picture->Add(made)) {
            OnError(RcError::DrawingFailed);
            return true;
        }
    }
    const auto place = [&] {
        const ClipParameters winding(nullptr, 0, WINDING);
        clipped ? GetCompositeDevice()->PushClipCurveArea(visible, &winding) : void();
        if (!picture->Place())
            OnError(RcError::DrawingFailed);
        clipped ? GetDevice()->PopClipArea() : void();
    };
    inside ? DrawInside(*inside, place) : place();
    return true;
}

void CCompositeRC::DrawInside(const Shape& shape, const std::function<void()>& draw) {
    if (shape.curve) {
        const ClipAreaSession inside(*this, *shape.curve, nullptr);
        draw();
    } else {
        const ClipAreaSession inside(*this, *shape.points, shape.counts);
        draw();
    }
}

// ---- Shapes

T2DPolyPolygon CCompositeRC::ApplyWarp(const Shape& shape) const {
    T2DPolyPolygon bent;
    if (shape.curve)
        ExpandCurves(*shape.curve, &bent);
    else
        bent = T2DPolyPolygon(*shape.points, *shape.counts, shape.closed);
    ApplyMeshStack(&bent.points, &bent.counts);
    return bent;
}

// Around all that fill, pen and edge draw
CRect CCompositeRC::GetLineStyleBBox(const Shape& shape) const {
    const auto measure = [&](const Shape& path) {
        TCRect box = path.GetBBox();
        if (IsValidPen()) {
            box |= path.GetBBox(*LineStyle());
            box |= GetPaintedBox(*LineStyle(), path.GetBBox(), GetCurrentTransform());
        }
        if (HasEdge())
            box |= path.GetBBox(*CurrentEdge()->GetLineStyle());
        return box;
    };
    if (!IsMeshApplied()) {
        TCRect box = measure(shape);
        if (shape.curve && IsValidPen()) {
            // A head turns with the pieces that a curve is divided into: here, by the bitmap that it is drawn
            // in.
            const double   pixel = GetDeviceDpi() / GetSettingsInForce().GetRasterDpi();
            T2DPolyPolygon flat;
            shape.curve->ExpandToDevice(&flat, std::max(GetInverseTransform().ApplyTo(pixel / 4), 1.),
                                        GetLineWidth(CurrentPen()), nullptr);
            box |= LineStyle()->GetBBox(flat.points, flat.counts, shape.closed);
        }
        return box;
    }

    // A line is either drawn along the bent path, or bent as a whole.
    const T2DPolyPolygon bent = ApplyWarp(shape);
    TCRect               box  = measure({bent.points, bent.counts, shape.closed});
    if (IsValidPen() && !bent.IsEmpty()) {
        const T2DPolyPolygon around(measure(shape));
        box |= ApplyWarp({around.points, around.counts}).GetBBox();
    }
    return box;
}

CRect CCompositeRC::GetShownBox(const Shape& shape) const { return CutToShown(GetLineStyleBBox(shape)); }

CRect CCompositeRC::CutToShown(CRect rect) const {
    rect.NormalizeRect();
    const T2DLtGeneral& toDevice = GetCurrentTransform();
    if (toDevice.GetDeterminant() == 0)
        return rect;
    const CRect onDevice = toDevice.ApplyToMaxRect(rect), shown = CutPlaceToShown(onDevice);
    if (shown.IsRectEmpty())
        return shown;
    if (shown != onDevice)
        rect.IntersectRect(rect, toDevice.GetInverse().ApplyToMaxRect(shown));
    return rect;
}

// What lies off the page or outside the clips would cost a bitmap time and memory. The rest keeps a rim, so
// that no edge of a bitmap shows. Ink of a stroke can reach beyond its clip.
CRect CCompositeRC::CutPlaceToShown(const CRect& onDevice) const {
    CRect shown = GetShownArea();
    if (shown.IsRectEmpty())
        return onDevice;
    if (const T2DPolyPolygon* const clip = GetClipArea(); clip && !clip->IsEmpty() && !HasClipWithStroke()) {
        CRect box = GetViewTransform().ApplyToMaxRect(clip->GetBBox());
        if (HasFeatheredClip())
            box.InflateRect(box.Width() / 4, box.Height() / 4);
        shown.IntersectRect(shown, box);
    }
    if (!shown.IntersectRect(shown, onDevice) || shown == onDevice)
        return shown;
    const int rim = ToInt(std::ceil(2 * GetDeviceDpi() / GetSettingsInForce().GetRasterDpi()));
    shown.InflateRect(rim, rim);
    shown.IntersectRect(shown, onDevice);
    return shown;
}

void CCompositeRC::DrawAsAlpha(const T2DPolyCurve& curve) { DrawAsAlpha(Shape(curve)); }

void CCompositeRC::DrawAsAlpha(const T2DArrayPoint& points, const CArray<int>& counts) {
    if (TC_VERIFY(CountsFit(points, counts)))
        DrawAsAlpha(Shape(points, counts));
}

void CCompositeRC::DrawAsAlpha(const Shape& shape) {
    const CAttributeBundle* paint = CurrentBrush();
    if (CurrentBrush()->IsNone())
        paint = GetPenToDraw();
    PlaceAsAlpha(GetShownBox(shape), paint->GetBlendMode(),
                 [&](CAlphaBitmapRC& alpha) { shape.DrawOn(alpha); });
}

void CCompositeRC::PlaceAsAlpha(const CRect& box, Fill::BlendMode mode, const Drawing& draw) {
    CCompositeDevice& device = *GetCompositeDevice();
    const bool        blends = device.SetPictureBlendMode(mode);
    const AtScopeEnd  plainAgain([&] { device.SetPictureBlendMode(Fill::Normal); });
    const auto        drawPlain = [&](CAlphaBitmapRC& alpha) {
        if (blends) // with the page, and not with the nothing that it is drawn on
            alpha.SetRCFlag(RC_Flags::IgnoreBlendModes, true);
        draw(alpha);
    };
    PlaceMade(box, -1, [&] { return RenderToAlpha(box, -1, drawPlain); });
}

bool CCompositeRC::FlattensBlendMode(Fill::BlendMode mode) const {
    return !Fill::IsStandard(GetBlendModeThrough(CurrentDrawMode(), mode)) ||
           BlendsOtherPlates(CurrentDrawMode(), mode) ||
           (mode != Fill::Normal && GetDeviceTransparency() == Transparency::Alpha &&
            !GetCompositeDevice()->BlendsPictures(mode));
}

// What else lies on the page cannot be drawn again: there, an edge is blended as it is.
bool CCompositeRC::IsFillFlattened(const CGDIBrush& brush) const {
    const Fill::BlendMode mode = brush.GetBlendMode();
    return IsFlattened(brush) || (isAlone && !brush.IsNone() && !GetRCFlag(RC_Flags::IgnoreBlendModes) &&
                                  GetCompositeDevice()->BlendsPictures(mode) &&
                                  BlendsWithEdge(mode, CurrentEdge()->GetLineStyle()));
}

// Polygons go by the device's settings.
void CCompositeRC::DrawAsTransparent(const Shape& shape) {
    if (!HasEdge() && ShowsNothing(*CurrentBrush(), *GetPenToDraw()))
        return;
    const Transparency ability =
        shape.curve ? GetSettingsInForce().GetTransparency() : GetDeviceTransparency();
    const bool       blends = IsFillFlattened(*CurrentBrush()) || IsFlattened(*GetPenToDraw());
    const PictureWay way =
        FindPictureWay(GetRoadRules(shape.curve), blends, IsValidPen() || HasEdge(), ability);
    if (!way.withPage)
        return DrawAsAlpha(shape);

    const CRect box    = GetShownBox(shape);
    const bool  masked = way.cut == PictureWay::Mask;
    const auto  draw   = [&](CAlphaBitmapRC& alpha) { shape.DrawOn(alpha); };
    if (const auto part = TakeFlattened(box)) {
        const AtScopeEnd whole([&] { band = std::nullopt; });
        CBitmap&         bitmap = *part->picture.bitmap;
        band                    = Raster{bitmap.Size(), {CPoint(), bitmap.Size()}, part->onDevice};
        const auto place        = [&] { PlaceOnDevice(part->picture, part->onDevice); };
        if (!masked || MaskByCoverage(bitmap, box, -1, draw))
            way.cut == PictureWay::Shape ? DrawInside(shape, place) : place();
        return;
    }
    PlaceMade(
        box, -1, [&] { return Flatten(box, -1, masked ? draw : Drawing()); },
        way.cut == PictureWay::Shape ? &shape : nullptr);
}

} // namespace TovixGDI
