/*
 * Holds what the kinds of fill have in common: drawing into a map, adjustments, position,
 * comparison and storage. The Draw methods end in DrawMap, which settles area and pixel format,
 * gets a span source from the kind's own Prepare and lets DrawSpans write the pixels. Adjustments
 * kept in the fill are merged with those of a FillDrawing by CollectFillAttributes, where the
 * drawing's go first. Plain copies leave part of the adjustments out, and CloneWithAdjustments
 * puts them back. One list of fields serves both comparison and properties, while the archive has
 * a numbered format of its own.
 */
#include "src/fills/Fill.h"

#include "platform/objects/Fields.h"
#include "src/bitmaps/Bitmap.h"
#include "src/colour/ColourAttributes.h"
#include "src/colour/GDIArchive.h"
#include "src/colour/RGBColour.h"
#include "src/fills/FillTween.h"
#include "src/fills/SpanMaps.h"
#include "src/fills/Transparency.h"
#include "src/pixelops/TransparencyAttributes.h"

namespace TovixGDI {

namespace {

// Shared by the field list and GetProperties, which finds the field by this key in order to skip
// it.
constexpr const char* accumulatedKey = "AccumTransform";

// Null gives an empty rectangle, because Draw without a rectangle calls this before the map is
// tested.
CRect Whole(const CBitmap* map) { return map ? CRect(0, 0, map->Width(), map->Height()) : CRect(); }

// Copies exactly a T, so an object of a derived class would lose its own part. Colours, which come
// in derived classes, are copied with Clone instead.
template <class T>
std::unique_ptr<T> CopyOf(const T* object) {
    return object ? std::make_unique<T>(*object) : nullptr;
}

template <class T>
const T* Either(const T* imposed, const T* own) {
    return imposed ? imposed : own;
}

} // namespace

TOVIX_ABSTRACT_CLASS_IMPL(CFill, nullptr, 10)

CFill::CFill()  = default;
// Defined where the headers of the colour and attribute classes are included, since the unique_ptr
// members need complete types to delete what they own.
CFill::~CFill() = default;

// The bases are constructed afresh, so the copy does not take over the other's reference count.
// The real bounding box is not copied either.
CFill::CFill(const CFill& other)
    : IPropHandler(), TCObject(), CRefCount(), shade(other.shade), accumulated(other.accumulated),
      hslForBitmaps(other.hslForBitmaps), blendMode(other.blendMode) {}

// The draw mode is borrowed, so the copy points to the same object, which must outlive both fills.
// Clone has to return the same class, as the cast for tweens relies on it. A tween that is not
// complete stays as Clone made it.
Kernel::CPtr<CFill> CFill::CloneWithAdjustments() const {
    const Kernel::CPtr<CFill> copy = Clone();
    copy->SetReColour(recolour.get());
    copy->SetDrawMode(drawMode);
    copy->SetColourAttributes(colourAttributes.get());
    copy->SetTransparencyAttributes(transparencyAttributes.get());
    copy->SetRealBBox(realBBox);

    // A tween's adjustments lie in its two fills.
    if (const auto* tween = dynamic_cast<const CFillTween*>(this); tween && tween->IsComplete())
        static_cast<CFillTween&>(*copy).Set(tween->GetInterpolater()->Clone(),
                                            tween->GetFirst()->CloneWithAdjustments(),
                                            tween->GetSecond()->CloneWithAdjustments());
    return copy;
}

// The static pointer keeps one reference for good, so callers may hold and release the fill
// without destroying it.
const CFill* CFill::GetNull() {
    static const auto none = Kernel::MakePtr<CFillNone>();
    return none.get();
}

const CRect& CFill::GetDefaultControlRect() {
    static const CRect rect(0, 0, 1000, 1000);
    return rect;
}

// The source must not be null. Colours are left to the kinds that override this, and SetControls
// does nothing in the base.
void CFill::SetFrom(const CFill* source) {
    SetShade(source->GetShade());
    SetBlendMode(source->GetBlendMode());
    SetControls(source);
}

// Drawing

bool CFill::Draw(CBitmap* map, const T2DLtGeneral& transform, const CRect& rect,
                 const CGDIColourTransform* colourTransform) const {
    return map && DrawMap(*map, {transform, colourTransform}, rect, false);
}

bool CFill::Draw(CBitmap* map, const T2DLtGeneral& transform,
                 const CGDIColourTransform* colourTransform) const {
    return Draw(map, transform, Whole(map), colourTransform);
}

bool CFill::Draw_LPF(CBitmap* map, const T2DLtGeneral& transform,
                     const CGDIColourTransform* colourTransform) const {
    return Draw_LPF(map, {transform, colourTransform});
}

bool CFill::Draw_LPF(CBitmap* map, const FillDrawing& drawing) const {
    return map && DrawMap(*map, drawing, Whole(map), true);
}

// An empty area counts as success. Kinds that do not keep to a rectangle ignore the one given and
// take the map's clip rectangle. Either is cut to the map: on a map of 100 x 80, a rectangle from
// (50, 50) to (200, 200) leaves (50, 50) to (100, 80).
bool CFill::DrawMap(CBitmap& map, const FillDrawing& drawing, const CRect& rect, bool inBands) const {
    CRect area;
    if (!area.IntersectRect(KeepsToRectangle() ? rect : map.GetClipRect(), Whole(&map)))
        return true;

    // A transparency's greys are no inks, whatever the map is meant for.
    SpanFormat format = GetSpanFormat(map);
    if (format == SpanFormat::Cmyk && IsTransparency())
        format = SpanFormat::Rgba;

    // The source is prepared for just this format and area, so DrawSpans must get the same two.
    // False means that the kind gave no source or that the spans failed.
    const auto source = Prepare(drawing, format, area);
    return source && DrawSpans(map, *source, {format, area, inBands});
}

// Both short forms fill a BandRequest, in which a null polygon makes the rectangle count, and call
// the virtual form. That one does nothing in the base, so kinds without bands leave outline and
// colours unchanged.
void CFill::GetPolyPolygons(T2DOutline* outline, BandColours& colours, const CRect& area, int steps,
                            bool cmyk, const CGDIColourTransform* colourTransform) const {
    GetPolyPolygons(outline, colours, {nullptr, area, steps, cmyk}, {{}, colourTransform});
}

void CFill::GetPolyPolygons(T2DOutline* outline, BandColours& colours, const T2DPolyPolygon* area, int steps,
                            bool cmyk, const CGDIColourTransform* colourTransform) const {
    GetPolyPolygons(outline, colours, {area, {}, steps, cmyk}, {{}, colourTransform});
}

// Colours

bool CFill::IsCMYKPreferred() const {
    const CColour* colour = GetLastColour();
    return colour && colour->IsCMYKPreferred();
}

// A fill without a colour counts as opaque.
BYTE CFill::GetAlpha() const {
    const CColour* colour = GetLastColour();
    return colour ? BYTE(colour->GetAlpha()) : 255;
}

// Changes just the colour that GetLastColour returns, and does nothing if there is none.
void CFill::SetAlpha(BYTE alpha) {
    if (CColour* colour = GetLastColour())
        colour->SetAlpha(alpha);
}

// Adjustments

void CFill::SetReColour(const CColour* colour) { recolour = colour ? colour->Clone() : nullptr; }
// Stored as given and limited only for drawing: 150 is returned by GetShade as 150 but drawn as
// 100.
void CFill::SetShade(int percent) { shade = percent; }
void CFill::SetDrawMode(const CDrawMode* mode) { drawMode = mode; }

void CFill::SetColourAttributes(const CColourAttributes* attributes) {
    colourAttributes = CopyOf(attributes);
}

void CFill::SetTransparencyAttributes(const CTransparencyAttributes* attributes) {
    transparencyAttributes = CopyOf(attributes);
}

// A shade in the drawing wins even if it is 0: with 40 in the fill, a drawing with 0 gives 0 and
// one without a shade gives 40. Null pointers in the drawing let the fill's own adjustments
// through.
CFillAttributes CFill::CollectFillAttributes(const FillDrawing& drawing) const {
    CFillAttributes attributes;
    attributes.shade                  = std::clamp(drawing.shade.value_or(shade), -100, 100);
    attributes.recolour               = Either<CColour>(drawing.recolour, recolour.get());
    attributes.colourTransform        = drawing.colourTransform;
    attributes.drawMode               = Either(drawing.drawMode, drawMode);
    // Unlike the other adjustments, colour attributes that are present but not set do not displace
    // the fill's own.
    attributes.colourAttributes       = drawing.colourAttributes && drawing.colourAttributes->IsSet()
                                            ? drawing.colourAttributes
                                            : colourAttributes.get();
    attributes.transparencyAttributes = Either(drawing.transparencyAttributes, transparencyAttributes.get());
    return attributes;
}

// Position

void CFill::Transform(const T2DLtGeneral& transform) { accumulated += transform; }

// The matrix constructor takes the target first, the reverse of the order here.
void CFill::Transform(const CRect& from, const CRect& to) { Transform(T2DLtGeneral(to, from)); }

// Tweens

Kernel::CPtr<CFill> CFill::MakeTween(const CFill* other, const TCInterpolater* place) const {
    return Kernel::MakePtr<CFillTween>(place, this, other);
}

// The qualified call goes past a kind's own MakeTween, so an override that hands solid fills to
// this method is not entered again.
Kernel::CPtr<CFill> CFill::MakeTweenSolid(const CFillSolid* other, const TCInterpolater* place) const {
    return CFill::MakeTween(other, place);
}

// Comparison and persistence

const TovixFields::List<CFill>& CFill::Fields() {
    using TovixFields::Field;
    const auto saveMode = [](IClassProperty* node, const char* key, const Fill::BlendMode& mode) {
        CP_SaveTypeDefault(node, key, int(mode));
        return true;
    };
    const auto loadMode = [](IClassProperty* node, const char* key, Fill::BlendMode& mode) {
        int number = mode;
        CP_LoadTypeDefault(node, key, number);
        // The number read may be no blend mode, so it passes through ValidBlendMode before it
        // reaches the member.
        mode = Fill::ValidBlendMode(number);
        return true;
    };
    // IsEqual compares the accumulated transform itself, with a tolerance. Draw mode and real
    // bounding box are not listed, so they are neither compared nor stored.
    static const TovixFields::List<CFill> list{
        Field(&CFill::shade, "Shade"),
        Field(&CFill::hslForBitmaps, "HSLForBitmaps"),
        Field(&CFill::accumulated, accumulatedKey).NotCompared(),
        Field(&CFill::blendMode, "BlendMode").Stored(saveMode, loadMode),
        Field(&CFill::recolour, "ReColour").NotCompared(),
        Field(&CFill::colourAttributes, "ColourAttributes").NotCompared(),
        Field(&CFill::transparencyAttributes, "TransparencyAttributes").NotCompared()};
    return list;
}

// The transform does not count for empty and solid fills, whose look does not depend on position.
// Recolour and attributes are not compared, so equal fills may still draw differently.
bool CFill::IsEqual(const CFill& other, TCIsEqualFlag::Type) const {
    return GetRuntimeClass() == other.GetRuntimeClass() && Fields().Equal(*this, other) &&
           (IsNone() || IsSolid() || accumulated.IsAlmostEqual(other.accumulated, 1e-6));
}

// Undoes each fill's accumulated transform on a clone, so both originals stay as they are. Two
// copies of a gradient moved by different distances are thus equal here, though not for IsEqual.
bool CFill::IsUntransformedEqual(const CFill* other) const {
    const auto untransformed = [](const CFill* fill) {
        const auto copy = fill->Clone();
        copy->Transform(fill->accumulated.GetInverse());
        return copy;
    };
    return *untransformed(this) == *untransformed(other);
}

// Schema 1 brought the shade and schema 2 the transform; data of an older schema leaves the
// missing members as they are. The order of reading is the file format.
void CFill::Serialize(CArchive& archive) {
    const int schema = TCFF::SerializeSchema(archive, 0, 2);
    if (schema >= 1) {
        // The shade travels as 16 bits. The word is preset for storing and copied back only when
        // loading.
        auto word = int16_t(shade);
        TCFF::Serialize(archive, word);
        if (archive.IsLoading())
            shade = word;
    }
    if (schema >= 2)
        accumulated.Serialize(archive);
}

// Leaves out the transform for the same kinds for which IsEqual ignores it.
bool CFill::GetProperties(IClassProperty* node) const {
    const bool hasPlace = !IsNone() && !IsSolid();
    for (const auto& field : Fields())
        if (hasPlace || field->key != accumulatedKey)
            field->Save(node, *this);
    return true;
}

bool CFill::SetProperties(IClassProperty* node) { return Fields().Load(node, *this); }

// Readers take exactly one record for a fill, and fall out of step at an id that they do not know.
void CFill::SerializeMetaFile(CGDIArchive* archive) {
    if (archive->IsLoading())
        return;
    // Used without a test for null, so an override of GetStandInColour must return a colour. A
    // transparency writes the colour's intensity as its level.
    const auto colour = GetStandInColour();
    if (IsTransparency())
        archive->WriteRecord(CTransparencyFlat(colour->GetIntensity()));
    else
        archive->WriteRecord(CFillSolid(*colour));
}

// The caller owns the result. A fill without a colour gives a default CRGBColour, so that there is
// something to write.
std::unique_ptr<CColour> CFill::GetStandInColour() const {
    if (const CColour* colour = GetLastColour())
        return colour->Clone();
    return std::make_unique<CRGBColour>();
}

} // namespace TovixGDI
