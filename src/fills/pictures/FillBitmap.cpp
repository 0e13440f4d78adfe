/*
 * Paints a picture as a fill, either repeated as a tile that three points span or stretched into a
 * rectangle; the tiling flag decides which of the two placements counts. Prepare collects the
 * attributes and takes the shortest route that still gives the right colours: it samples the
 * picture directly, turns light into ink span by span, or draws the whole area into a map that is
 * adjusted, converted and recoloured in that order. The stops inherited from the gradient serve to
 * recolour the picture. Comparing and the property tree share one list of flags, while the archive
 * has a numbered schema of its own.
 */
#include "src/fills/pictures/FillBitmap.h"

#include "platform/base/Resources.h"
#include "platform/base/TextIds.h"
#include "platform/common/Bands.h"
#include "platform/objects/Archive.h"
#include "platform/objects/Fields.h"
#include "platform/pixels/PixelRows.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/Copies.h"
#include "src/colour/ColourProcessing.h"
#include "src/colour/DrawMode.h"
#include "src/colour/GDIColourTransform.h"
#include "src/fills/SpanMaps.h"
#include "src/fills/pictures/FillBitmapHelper.h"
#include "src/fills/pictures/FilterParams.h"
#include "src/fills/pictures/PictureInks.h"
#include "src/fills/pictures/ReColourBitmapHelper.h"
#include "src/pixelops/TransparencyAttributes.h"

#include <cmath>

namespace TovixGDI {

namespace {

constexpr const char* frameKey = "CFrameParams";

// The points are the centre and the middles of the right and top sides: a rect from 0, 0 to 100,
// 60 gives (50, 30), (100, 30) and (50, 0). Setting and testing the default both use this, so they
// round odd sizes alike.
std::array<T2DDblPoint, 3> OneTileOver(const CRect& rect) {
    const CPoint centre = rect.CenterPoint();
    return {centre, CPoint(rect.right, centre.y), CPoint(centre.x, rect.top)};
}

// The map in the colours of the format: itself, or a new one when light must become ink or ink light. Of
// light that is going to be recoloured inks only take the shades: four inks would make too much of them.
Kernel::CPtr<CBitmap> Convert(Kernel::CPtr<CBitmap> map, SpanFormat format,
                              const CGDIColourTransform* transform, bool withPlane, bool recoloured) {
    if (GetSpanFormat(*map) == format) {
        if (transform)
            map->Convert(transform, map.get());
        return map;
    }
    const auto converted = CreateSpanMap(format, map->Size(), withPlane);
    if (converted) {
        if (recoloured && format == SpanFormat::Cmyk) {
            Kernel::MakeGreyscale(*converted, *map);
            Kernel::CopyAlpha(*converted, map->GetView());
        } else {
            converted->Convert(transform, map.get());
        }
        // A source without transparency has to come out opaque, whatever the conversion left in
        // the alpha of the new map.
        if (!map->GetView().HasTransparency())
            Kernel::SetAlpha(*converted, 255);
    }
    return converted;
}

// A draw mode leaves the ink of its plate in every channel; this is how light the plate is.
Kernel::CPtr<CBitmap> ShowPlate(const CBitmap& inks) {
    const auto light = CreateSpanMap(SpanFormat::Bgra, inks.Size(), false);
    if (!light)
        return nullptr;
    // Only the lowest channel is read: ink 255 gives black, 0 gives white and 55 gives 200 in all
    // three channels. The pass writes full alpha, so transparency has to be copied after it.
    TovixPixels::StoredPass(
        *light, inks, [](uint64_t, uint64_t ink) { return 0xFF000000 | (255 - (ink & 255)) * 0x010101; });
    if (inks.GetView().HasTransparency())
        Kernel::CopyAlpha(*light, inks.GetView());
    return light;
}

} // namespace

TOVIX_CLASS_IMPL(CFillBitmap, CFillGradient::GetThisClass(), 10)

CFillBitmap::CFillBitmap() { CFillBitmap::SetDefaultControls(GetDefaultControlRect()); }

CFillBitmap::CFillBitmap(const CFillBitmap&) = default;
CFillBitmap::~CFillBitmap()                  = default;

Kernel::CPtr<CFill> CFillBitmap::Clone() const { return Kernel::MakePtr<CFillBitmap>(*this); }

CString CFillBitmap::GetTypeAsString() const { return LoadLocalisedString(TextId::BitmapFill); }

void CFillBitmap::SetBitmapForFill(Kernel::CPtr<const CBitmap> picture) {
    bitmap = std::move(picture);
    UpdateCache();
}

Kernel::CPtr<const CBitmap> CFillBitmap::GetBitmapForFill() const { return bitmap; }

void CFillBitmap::SetFrom(const CFill* source) {
    CFillGradient::SetFrom(source);
    // The controls are not taken over here; SetControls with a fill does that. A source of another
    // type leaves the picture and its flags as they were.
    if (const auto* other = dynamic_cast<const CFillBitmap*>(source)) {
        SetBitmapForFill(other->bitmap);
        mirrored         = other->mirrored;
        gradientRecolour = other->gradientRecolour;
        adjustments      = other->adjustments;
    }
}

// Stops of one colour turn only a picture that is recoloured by them into that colour.
Kernel::CPtr<CFill> CFillBitmap::MakeTweenSolid(const CFillSolid* other, const TCInterpolater* place) const {
    return gradientRecolour && !IsTransparency() ? CFillGradient::MakeTweenSolid(other, place)
                                                 : CFill::MakeTweenSolid(other, place);
}

// Placement

void CFillBitmap::SetControlsForTiling(const T2DDblPoint& middle, const T2DDblPoint& right,
                                       const T2DDblPoint& top) {
    tiling  = true;
    centre  = middle;
    radius1 = right;
    radius2 = top;
}

void CFillBitmap::SetControlsForNonTiling(const T2DDblRect& rect) {
    tiling    = false;
    rectangle = rect;
}

void CFillBitmap::SetPartOfPicture(const CRect& held, CSize size) {
    part  = held;
    whole = size;
}

T2DDblRect CFillBitmap::GetWholePicture() const {
    // The bitmap may hold just a part of a larger picture, and the answer is in pixels of what is
    // held: a part at 20, 10 of a picture 100 by 80 reaches from -20 to 80 and from -10 to 70.
    // Without part or bitmap the size is zero.
    const CSize size = !part.IsRectEmpty() ? whole : bitmap ? bitmap->Size() : CSize();
    return {double(-part.left), double(size.cx - part.left), double(-part.top), double(size.cy - part.top)};
}

void CFillBitmap::SetParamsForTiledFrame(const CFrameParams& params) {
    framed = true;
    frame  = params;
}

void CFillBitmap::SetDefaultControls(const CRect& rect) {
    const auto [middle, right, top] = OneTileOver(rect);
    SetControlsForTiling(middle, right, top);
}

bool CFillBitmap::HasDefaultControls(const CRect& rect) const {
    return tiling && OneTileOver(rect) == std::array{centre, radius1, radius2};
}

// Its soft pixels on the border may have their centres beyond the tile, and so may a side that was rounded to
// whole units.
bool CFillBitmap::HoldsInOneTile(const T2DDblRect& shape, const T2DLtGeneral& toPixels) const {
    T2DLtGeneral fromTile; // which reaches from -1 to 1
    fromTile.Set({0, 0}, {1, 0}, {0, 1}, centre, radius1, radius2);
    if (!tiling || shape.IsEmpty() || !fromTile.HasInverse() || !toPixels.HasInverse())
        return false;
    const T2DLtGeneral toTile    = fromTile.GetInverse();
    const T2DLtGeneral fromPixel = toPixels.GetInverse() + toTile;
    const double       pixels    = HasDefaultControls(shape.Round()) ? 1 : 0.5;
    // The hypot is how far one pixel, in whatever direction, can reach across the tile. An upright
    // tile 200 pixels wide spans 2 units, so a pixel is 0.01 and the limit 1.005, or 1.01 for
    // default controls, whose points were rounded.
    const double       across    = 1 + pixels * std::hypot(fromPixel.m11, fromPixel.m12);
    const double       down      = 1 + pixels * std::hypot(fromPixel.m21, fromPixel.m22);
    const T2DDblRect   inTile    = toTile.ApplyToDRect(shape);
    return inTile.left >= -across && inTile.right <= across && inTile.top >= -down && inTile.bottom <= down;
}

void CFillBitmap::SetControls(const T2DArrayPoint& controls) {
    // The number of points picks the placement: three make a tile, while two, or more than three,
    // make a rectangle from the first two. With fewer than two nothing changes.
    if (controls.size() == 3)
        SetControlsForTiling(controls[0], controls[1], controls[2]);
    else if (controls.size() >= 2)
        SetControlsForNonTiling(T2DDblRect(controls[0].x, controls[1].x, controls[0].y, controls[1].y));
}

void CFillBitmap::SetControls(const CFill* source) {
    const auto* other = dynamic_cast<const CFillBitmap*>(source);
    if (other && other->tiling)
        SetControlsForTiling(other->centre, other->radius1, other->radius2);
    else if (other)
        SetControlsForNonTiling(other->rectangle);
}

void CFillBitmap::GetControls(T2DArrayPoint* controls) const {
    // Rounding loses fractions, so a trip through these points is not exact; SetControls with a
    // fill copies the unrounded values.
    if (tiling)
        controls->assign({centre.Round(), radius1.Round(), radius2.Round()});
    else
        controls->assign({T2DDblPoint(rectangle.left, rectangle.top).Round(),
                          T2DDblPoint(rectangle.right, rectangle.bottom).Round()});
}

void CFillBitmap::Transform(const T2DLtGeneral& transform) {
    // An upright rectangle cannot hold a rotation or shear, so the fill becomes a tile over the
    // same place. This has to happen before the loop below, which then transforms the new points.
    if (!tiling && transform.IsRotateOrShear()) {
        SetDefaultControls(rectangle.Round());
    } else if (!tiling) {
        const T2DDblPoint from = transform.ApplyTo(T2DDblPoint(rectangle.left, rectangle.top));
        const T2DDblPoint to   = transform.ApplyTo(T2DDblPoint(rectangle.right, rectangle.bottom));
        rectangle              = {from.x, to.x, from.y, to.y}; // a mirrored picture stays mirrored
    }
    for (T2DDblPoint* point : {&centre, &radius1, &radius2})
        *point = transform.ApplyTo(*point);
    CFill::Transform(transform);
}

// Drawing

bool CFillBitmap::HasPicture() const { return bitmap && !bitmap->GetView().IsEmpty(); }

CFillBitmapHelper CFillBitmap::MakeHelper(const FillDrawing& drawing) const {
    CFillBitmapHelper helper;
    helper.transform = drawing.transform;
    helper.centre    = centre;
    helper.radius1   = radius1;
    helper.radius2   = radius2;
    // Beyond the edge of a mirrored tile come its own edge pixels again, not those of the opposite
    // side. When the shape fits in one tile this shows only at the border, where a smooth filter
    // would otherwise mix in the far side.
    helper.mirrored  = mirrored || HoldsInOneTile(drawing.shape, drawing.transform);
    helper.rectangle = rectangle;
    helper.part      = part;
    helper.whole     = whole;
    return helper;
}

std::unique_ptr<SpanSource> CFillBitmap::Prepare(const FillDrawing& drawing, SpanFormat format,
                                                 const CRect& area) const {
    // A blank source means that there is nothing to paint; nullptr, further down, means that a
    // bitmap could not be made.
    if (framed || !HasPicture() || area.IsRectEmpty())
        return MakeBlankSource();

    const CFillAttributes rules   = CollectFillAttributes(drawing);
    CFillBitmapHelper     helper  = MakeHelper(drawing);
    helper.smooth                 = IsSmooth(drawing);
    helper.filter                 = drawing.filter.value_or(GetFilterType());
    helper.transparencyAttributes = rules.transparencyAttributes;
    helper.alpha                  = GetAlpha();

    // A key is looked for in the adjusted picture; without one, only what is drawn needs adjusting.
    Kernel::CPtr<const CBitmap> picture     = bitmap;
    const CFilterParams*        adjustLater = adjustments;
    if (adjustments && rules.transparencyAttributes) {
        const auto adjusted = bitmap->Clone();
        if (!adjusted)
            return nullptr;
        // The exchange clears adjustLater while handing over its old value, so the adjustments are
        // not applied a second time to the drawn map. The clone keeps the picture of the fill
        // itself unadjusted.
        ApplyImageAdjustments(adjusted.get(), std::exchange(adjustLater, nullptr));
        picture = adjusted;
    }

    const TovixPixels::View view   = GetDrawnPixels(*picture);
    const auto              sample = [&](SpanFormat as) {
        return tiling ? helper.PrepareTiled(view, as, area) : helper.PrepareStretched(view, as);
    };
    const auto greyInks = [&] { return GetInksOfGreyPicture(GetBlendMode(), BurntPaper::Stays); };
    const bool inks     = IsInk(view.layout);
    const bool managed  = rules.colourTransform && rules.colourTransform->HasTransform(inks);
    const bool asItIs =
        inks == (format == SpanFormat::Cmyk) && !managed && !adjustLater && !ChangesColours(rules);
    // Opacity needs no colours, so it skips the colour steps below even when they would change the
    // picture. The helper already carries alpha and the key.
    if (asItIs || format == SpanFormat::Opacity)
        return sample(format);

    if (format == SpanFormat::Cmyk && !inks && !adjustLater && !ChangesColours(rules)) {
        // Unsmoothed nearest sampling only repeats pixels, so the picture can be converted to ink
        // before it is enlarged. An empty answer falls through to converting the sampled spans
        // instead.
        if (!tiling && !helper.smooth && !rules.transparencyAttributes &&
            helper.filter == FilterType::Nearest) {
            const SamplePlacement at = helper.PlaceStretched(view, helper.filter);
            const T2DLtGeneral    toPicture(at.uPerColumn, at.uPerRow, at.u, at.vPerColumn, at.vPerRow, at.v);
            if (const auto own = ConvertEnlargedToInks(view, toPicture, area, rules.colourTransform);
                !own.IsEmpty())
                return helper.PrepareStretched(own, format);
        }
        return MakeInkSource(sample(SpanFormat::Rgba), rules.colourTransform,
                             IsGreyPicture(view) ? std::optional(greyInks()) : std::nullopt);
    }

    // Filters, colour management and draw modes work on bitmaps: the whole area is drawn now. A plate is
    // taken from the inks where the picture has them, and a grey one is black ink.
    const bool plate      = format != SpanFormat::Cmyk && rules.drawMode && rules.drawMode->CanSeparate();
    const bool recoloured = rules.recolour || gradientRecolour;
    const bool grey =
        (plate || format == SpanFormat::Cmyk) && !recoloured && !adjustLater && IsGreyPicture(view);
    const bool       fromInks = plate && !recoloured && (inks || grey);
    const SpanFormat own      = inks || grey ? SpanFormat::Cmyk : SpanFormat::Bgra;
    auto source = grey ? MakeInkSource(sample(SpanFormat::Rgba), nullptr, greyInks()) : sample(own);
    if (source->IsBlank())
        return source;
    auto map = CreateSpanMap(own, area.Size(), HasAlphaChannel(drawing));
    if (!map)
        return nullptr;
    // The map starts at 0, 0 while the fill is sampled from the corner of the area: with a corner
    // at 300, 200, map pixel 5, 7 shows place 305, 207. MakeMapSource gets the same corner to
    // shift it back.
    DrawSpans(*map, *source, {.format = own, .area = {CPoint(), area.Size()}, .origin = area.TopLeft()});
    ApplyImageAdjustments(map.get(), adjustLater);

    // Conversion comes after the adjustments and before the colour steps, so a draw mode meets ink
    // when the plate is taken from inks. ShowPlate then turns the result back into light.
    map = Convert(map, format == SpanFormat::Cmyk || fromInks ? SpanFormat::Cmyk : SpanFormat::Bgra,
                  rules.colourTransform, HasAlphaChannel(drawing), recoloured);
    if (!map)
        return nullptr;
    ProcessColourInformation(map.get(), rules);
    if (fromInks && !(map = ShowPlate(*map)))
        return nullptr;
    // Every route to Rgba has ended in a Bgra map by now, also the one through ShowPlate.
    if (format == SpanFormat::Rgba)
        Kernel::SwapColourOrder(*map);
    return MakeMapSource(*map, area.TopLeft());
}

// What cannot be drawn is transparent.
bool CFillBitmap::DrawMap(CBitmap& map, const FillDrawing& drawing, const CRect& rect, bool inBands) const {
    const bool drawn = CFill::DrawMap(map, drawing, rect, inBands);
    // A transparency is cleared whenever drawing failed, a colour fill only when it has no
    // picture. The answer stays that of CFill::DrawMap, even after clearing.
    if (IsTransparency() ? !drawn : !HasPicture())
        DrawSpans(map, *MakeFlatSource(0, 0), {GetSpanFormat(map), GetDrawableRect(map), inBands});
    return drawn;
}

void CFillBitmap::ApplyImageAdjustments(CBitmap* target, const CFilterParams* params) {
    const auto probe = target && params ? params->CreateFilter() : nullptr;
    if (!probe)
        return;
    const CRect clip  = target->GetClipRect();
    // Bands are counted from the top of the clip: with a clip from 10 to 110, band 0 to 50 covers
    // rows 10 to 60. The clip rect is set on the filter itself, so each parallel band needs a
    // filter of its own.
    const auto  apply = [&](CImageFilter* imageFilter, int top, int bottom) {
        if (!imageFilter)
            return;
        imageFilter->SetClipRect({clip.left, clip.top + top, clip.right, clip.top + bottom});
        imageFilter->Apply(target);
    };
    if (probe->CanRunInBands())
        ParallelRows(clip.Height(), clip.Width(),
                     [&](int top, int bottom) { apply(params->CreateFilter().get(), top, bottom); });
    else
        apply(probe.get(), 0, clip.Height());
}

bool CFillBitmap::ChangesColours(const CFillAttributes& rules) const {
    // This has to name each step that ProcessColourInformation can take. Prepare relies on it to
    // choose its direct routes, which never call that method, so a step left out here would be
    // skipped there.
    return (rules.colourAttributes && rules.colourAttributes->IsSet()) || gradientRecolour ||
           rules.recolour || rules.shade != 0 || (rules.drawMode && !rules.drawMode->IsNone());
}

bool CFillBitmap::ShowsPlainlyOver(const CRect& rect) const {
    const CFillAttributes rules = CollectFillAttributes({});
    return !tiling && !framed && rectangle == T2DDblRect(rect) && !adjustments && !ChangesColours(rules) &&
           !rules.transparencyAttributes && GetAlpha() == 255;
}

bool CFillBitmap::ShowsInks() const {
    return bitmap && (bitmap->IsCMYK() || bitmap->IsKYMC()) && !GetReColour() && !gradientRecolour;
}

void CFillBitmap::ProcessColourInformation(CBitmap* map, const CFillAttributes& rules) const {
    if (const CColourAttributes* attributes = rules.colourAttributes; attributes && attributes->IsSet())
        CColourAttributesHelper(map, attributes->GetBrightness(), attributes->GetContrast()).Apply();
    if (gradientRecolour) {
        // No plate knows the colours of stops again once they are pixels.
        const bool     isLast = !rules.recolour;
        // If a recolouring follows, the ramp gets shade 0 and no draw mode, and both are applied
        // after that recolouring. Otherwise they go in with the stops and the method ends, so
        // neither is applied twice.
        ColourIntPairs ramp   = stops;
        ramp.SetShade(isLast ? rules.shade : 0);
        ramp.SetDrawMode(isLast ? rules.drawMode : nullptr);
        CReColourBitmapHelper(map, rules.colourTransform, ramp).ReColourBitmap();
        if (isLast)
            return;
    }
    if (rules.recolour)
        CReColourBitmapHelper(map, rules.colourTransform, rules.recolour, rules.drawMode).ReColourBitmap();
    if (rules.shade != 0)
        CShadeHelper(map, rules.shade).Apply();
    if (rules.drawMode && !IsForItsPlate(rules.drawMode, rules.recolour))
        rules.drawMode->Process(map, rules.colourTransform, rules.recolour);
}

// Colours

bool CFillBitmap::HasAlphaChannel(const FillDrawing& drawing) const {
    const CFillAttributes rules = CollectFillAttributes(drawing);
    const bool keyed = rules.transparencyAttributes && rules.transparencyAttributes->IsTransparent();
    // Prepare creates its maps with or without an alpha plane by this answer, so any new source of
    // transparency has to be added here.
    return (framed && frame.cutoutCentre) || (rules.recolour && rules.recolour->GetAlpha() != 255) ||
           (gradientRecolour && CFillGradient::HasAlphaChannel(drawing)) ||
           (bitmap &&
            (keyed || bitmap->IsTransparentIndexed() || bitmap->GetSourceView().HasTransparency())) ||
           GetAlpha() != 255;
}

bool CFillBitmap::IsCMYKPreferred() const {
    if (const CColour* colour = GetReColour())
        return colour->IsCMYKPreferred();
    if (!stops.empty())
        return CFill::IsCMYKPreferred();
    return bitmap && (bitmap->IsCMYK() || bitmap->IsKYMC());
}

const CColour* CFillBitmap::GetLastColour() const {
    static const CRGBColour black;
    return stops.empty() ? &black : CFillGradient::GetLastColour();
}

// Comparison

bool CFillBitmap::IsEqual(const CFill& fill, TCIsEqualFlag::Type flag) const {
    if (!CFillGradient::IsEqual(fill, flag))
        return false;
    // The cast relies on CFillGradient::IsEqual having turned away fills of another class.
    const auto& other = static_cast<const CFillBitmap&>(fill);
    if (gradientRecolour || !Flags().Equal(*this, other))
        return false;

    // Flags has already matched tiling, so only the placement in use is compared and leftovers of
    // the other one do not matter. Below, equal pointers spare the comparison of the pictures.
    const bool samePlace = tiling ? PointsNearlyEqual(centre, other.centre) &&
                                        PointsNearlyEqual(radius1, other.radius1) &&
                                        PointsNearlyEqual(radius2, other.radius2)
                                  : rectangle == other.rectangle;
    return samePlace && ((flag & TCIsEqualFlag::IgnoreData) || bitmap == other.bitmap ||
                         (bitmap && other.bitmap && *bitmap == *other.bitmap));
}

DWORD CFillBitmap::GetHash() const {
    // Shifts bind tighter than ^, and the shifted height tells 100 by 50 (836) from 50 by 100
    // (1650). The pixels are left out, so different pictures of one size can share a hash.
    const DWORD ofPicture = bitmap ? DWORD(bitmap->Width()) ^ DWORD(bitmap->Height()) << 4 : 0;
    const DWORD ofPoints  = centre.GetHash() ^ (radius1.GetHash() ^ radius2.GetHash() << 8) << 8;
    return (ofPoints << 4 ^ ofPicture) << 4 ^ 6;
}

// Persistence

const TovixFields::List<CFillBitmap>& CFillBitmap::Flags() {
    using TovixFields::Field;
    // IsEqual, GetProperties and SetProperties all work through this list, so a flag added here
    // reaches the three at once. Serialize does not use it and needs a new schema for a new flag.
    static const TovixFields::List<CFillBitmap> list{
        Field(&CFillBitmap::tiling, "Tiling").Default(true), Field(&CFillBitmap::mirrored, "InvertTile"),
        Field(&CFillBitmap::gradientRecolour, "GradientReColour"),
        Field(&CFillBitmap::framed, "TiledFrame").NotCompared()};
    return list;
}

void CFillBitmap::Serialize(CArchive& archive) {
    const int schema = TCFF::SerializeSchema(archive, 0, 3);
    // Schema 0 has the plain fill and is always tiled, 1 adds the tiling flag, 2 the gradient with
    // mirrored and gradientRecolour, and 3 stores the placement in doubles. The order is fixed:
    // tiling has to be known before SerializePlacement, which chooses its layout by it.
    if (schema >= 2)
        CFillGradient::Serialize(archive);
    else
        CFill::Serialize(archive);
    if (schema >= 1)
        TCFF::SerializeAsBool(archive, tiling);
    else
        tiling = true;
    SerializePlacement(archive, schema < 3);
    if (schema >= 2) {
        TCFF::SerializeAsBool(archive, mirrored);
        TCFF::SerializeAsBool(archive, gradientRecolour);
    }
}

void CFillBitmap::SerializePlacement(CArchive& archive, bool inIntegers) {
    if (tiling) {
        for (T2DDblPoint* point : {&centre, &radius1, &radius2})
            SerializeControlPoint(archive, *point, inIntegers);
    } else if (inIntegers) {
        // This local hides the member whole, which stays untouched; it only carries the integers
        // over to the rectangle.
        CRect whole;
        TCFF::Serialize(archive, whole);
        rectangle = whole;
    } else {
        rectangle.Serialize(archive);
    }
}

bool CFillBitmap::GetProperties(IClassProperty* node) const {
    CFillGradient::GetProperties(node);
    Flags().Save(node, *this);
    if (tiling) {
        CP_SaveType(node, "centre", centre);
        CP_SaveType(node, "radius1", radius1);
        CP_SaveType(node, "radius2", radius2);
    } else {
        CP_SaveType(node, "dest", rectangle);
    }
    // The child node is written only for a framed fill, and SetProperties takes its absence as
    // success.
    return !framed || frame.GetProperties(node->AddProperty(frameKey));
}

bool CFillBitmap::SetProperties(IClassProperty* node) {
    CFillGradient::SetProperties(node);
    Flags().Load(node, *this);
    // All four values are asked for whichever placement was saved, so the missing ones are left to
    // the default handling of CP_LoadTypeDefault.
    CP_LoadTypeDefault(node, "centre", centre);
    CP_LoadTypeDefault(node, "radius1", radius1);
    CP_LoadTypeDefault(node, "radius2", radius2);
    CP_LoadTypeDefault(node, "dest", rectangle);
    IClassProperty* const child = node->GetChild(frameKey);
    return !child || frame.SetProperties(child);
}

} // namespace TovixGDI
