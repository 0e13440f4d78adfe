/*
 * Draws, compares and stores the entries of a CAD line's pattern. For each run of the path a dash
 * calls the solid style's helper, while dots and texts place a copy of a prepared outline and pass
 * it to the visitor. Such outlines are derived and not stored: a text rebuilds its own after
 * loading, a dot needs SetWidth before it can draw. Each level of the class tree stores its own
 * fields after those of its base, in archives as well as in property nodes.
 */
#include "src/lines/CADSegment.h"

#include "platform/base/Verify.h"
#include "platform/fonts/TextOutline.h"
#include "platform/objects/Persist.h"
#include "src/lines/LineFields.h"
#include "src/lines/LineStyleSolidHelper.h"
#include "src/lines/Step.h"

#include <algorithm>

namespace TovixGDI {

TOVIX_ABSTRACT_CLASS_IMPL(CLineStyleCADSegment, nullptr, 1)
TOVIX_ABSTRACT_CLASS_IMPL(CLineStyleCADComplexSegment, CLineStyleCADSegment::GetThisClass(), 1)
TOVIX_CLASS_IMPL(CLineStyleCADSegmentDash, CLineStyleCADSegment::GetThisClass(), 1)
TOVIX_CLASS_IMPL(CLineStyleCADSegmentSpace, CLineStyleCADSegment::GetThisClass(), 1)
TOVIX_CLASS_IMPL(CLineStyleCADSegmentDot, CLineStyleCADSegment::GetThisClass(), 1)
TOVIX_CLASS_IMPL(CLineStyleCADSegmentText, CLineStyleCADComplexSegment::GetThisClass(), 1)
TOVIX_CLASS_IMPL(CLineStyleCADSegmentShape, CLineStyleCADComplexSegment::GetThisClass(), 1)
TOVIX_CLASS_IMPL(CLineStyleCADShape, nullptr, 1)

namespace {

// Makes the concrete kinds known to the factory map under their qualified names as well, such as
// "class TovixGDI::CLineStyleCADSegmentDash". It runs while statics are initialised; the bool
// exists only to trigger it. A new concrete kind has to be added to the list, while the abstract
// ones cannot be created and stay out.
[[maybe_unused]] const bool typeNamesAdded = [] {
    for (const CRuntimeClass* record :
         {CLineStyleCADSegmentDash::GetThisClass(), CLineStyleCADSegmentSpace::GetThisClass(),
          CLineStyleCADSegmentDot::GetThisClass(), CLineStyleCADSegmentText::GetThisClass(),
          CLineStyleCADSegmentShape::GetThisClass(), CLineStyleCADShape::GetThisClass()})
        Dynamic::CFactoryMap::Instance().AddFactory(std::string("class TovixGDI::") + record->m_lpszClassName,
                                                    record);
    return true;
}();

constexpr const char* shapeKey = "Shape";

} // namespace

// --- The base ---

const TovixFields::List<CLineStyleCADSegment>& CLineStyleCADSegment::Fields() {
    static const TovixFields::List<CLineStyleCADSegment> list{
        NumberField(&CLineStyleCADSegment::length, "length", 0)};
    return list;
}

CLineStyleCADSegment& CLineStyleCADSegment::operator=(const CLineStyleCADSegment& other) {
    // The length is all the base holds; the copy assignments of the derived kinds reach it through
    // here.
    length = other.length;
    return *this;
}

bool CLineStyleCADSegment::operator==(const CLineStyleCADSegment& other) const {
    // The types are compared first, which is what lets every IsEqual override cast its argument to
    // its own class without a check.
    return typeid(*this) == typeid(other) && IsEqual(other);
}

bool CLineStyleCADSegment::IsEqual(const CLineStyleCADSegment& other) const {
    return Fields().Equal(*this, other);
}

void CLineStyleCADSegment::SerializeSchema(CArchive& archive) {
    // Called once for each level that stores itself, so a record holds several schemas. A dash has
    // two before its length: one from CADSegmentKind, one from the base. A text has three, as the
    // complex segment adds its own. Dropping a call would shift all that follows in existing
    // archives.
    TCFF::SerializeSchema(archive, 0, s_nSchema);
}

void CLineStyleCADSegment::Serialize(CArchive& archive) {
    SerializeSchema(archive);
    SerializeNumber(archive, length, 0);
}

bool CLineStyleCADSegment::GetProperties(IClassProperty* node) const { return Fields().Save(node, *this); }

bool CLineStyleCADSegment::SetProperties(IClassProperty* node) { return Fields().Load(node, *this); }

// --- Dashes and dots ---

void CLineStyleCADSegmentDash::Generate(const CLineStyle* worker, const CPoint* points, int count,
                                        bool closed, CLineStyleVisitor* visitor, double resolution) const {
    // Here the worker is dereferenced, so a dash needs one; the other kinds ignore it.
    CLineStyleSolidHelper(*worker, visitor, resolution).GenerateSegment({points, size_t(count)}, closed);
}

void CLineStyleCADSegmentDot::SetWidth(double width) {
    // The sign of the width is ignored, and halves go to the even number: a width of 5 gives
    // radius 2, a width of 7 gives 4. The circle is centred on the origin, so that Generate need
    // only move it.
    const int     radius = RoundHalfEven(std::abs(width) / 2);
    T2DArrayPoint circle;
    circle.AppendEllipse(CRect(-radius, -radius, radius, radius), -1);
    std::ranges::reverse(circle); // wound as the dashes
    // Drops the disc of an earlier width.
    outline.emplace().Add(circle, false);
}

void CLineStyleCADSegmentDot::Generate(const CLineStyle*, const CPoint* points, int, bool,
                                       CLineStyleVisitor* visitor, double) const {
    // Without a width there is no disc to draw. This holds after loading too, since the outline is
    // not part of the record.
    if (!TC_VERIFY(outline))
        return;
    // Works on a copy, as the same disc serves each run. Only the first point counts, because a
    // dot has no length.
    T2DOutline placed = *outline;
    placed.Transform(T2DLtTranslate(points->x, points->y));
    visitor->VisitOutline(placed);
}

// --- Placed things ---

const TovixFields::List<CLineStyleCADComplexSegment>& CLineStyleCADComplexSegment::Fields() {
    using Self = CLineStyleCADComplexSegment;
    static const TovixFields::List<Self> list{
        NumberField(&Self::angle, "Angle", 0), NumberField(&Self::scale, "Scale", 1),
        NumberField(&Self::xOffset, "XOffset", 0), NumberField(&Self::yOffset, "YOffset", 0)};
    return list;
}

// Five doubles in a row are easily swapped: here the scale follows the offsets, while the archive
// has it before them.
CLineStyleCADComplexSegment::CLineStyleCADComplexSegment(double angle, double xOffset, double yOffset,
                                                         double scale, double length)
    : CLineStyleCADSegment(length), scale(scale), xOffset(xOffset), yOffset(yOffset), angle(angle) {}

bool CLineStyleCADComplexSegment::IsEqual(const CLineStyleCADSegment& other) const {
    return CLineStyleCADSegment::IsEqual(other) &&
           Fields().Equal(*this, static_cast<const CLineStyleCADComplexSegment&>(other));
}

void CLineStyleCADComplexSegment::Serialize(CArchive& archive) {
    SerializeSchema(archive);
    // The order is the format: length, angle, scale, x offset, y offset. Reading and writing share
    // these lines, so they cannot drift apart, but a new field needs a new schema.
    CLineStyleCADSegment::Serialize(archive);
    SerializeNumber(archive, angle, 0);
    SerializeNumber(archive, scale, 1);
    SerializeNumber(archive, xOffset, 0);
    SerializeNumber(archive, yOffset, 0);
}

bool CLineStyleCADComplexSegment::GetProperties(IClassProperty* node) const {
    // Base and derived fields go into the same node, so a name must not occur on two levels. The
    // first failure ends the saving.
    return CLineStyleCADSegment::GetProperties(node) && Fields().Save(node, *this);
}

bool CLineStyleCADComplexSegment::SetProperties(IClassProperty* node) {
    return CLineStyleCADSegment::SetProperties(node) && Fields().Load(node, *this);
}

// --- Texts ---

const TovixFields::List<CLineStyleCADSegmentText>& CLineStyleCADSegmentText::Fields() {
    static const TovixFields::List<CLineStyleCADSegmentText> list{
        TovixFields::Field(&CLineStyleCADSegmentText::text, "Text")};
    return list;
}

CLineStyleCADSegmentText::CLineStyleCADSegmentText(const CString& text, double angle, double xOffset,
                                                   double yOffset, double scale, double length)
    : CADSegmentKind(angle, xOffset, yOffset, scale, length), text(text) {
    CreateOutline();
}

void CLineStyleCADSegmentText::CreateOutline() {
    // A negative height asks for the height of the characters rather than of the cell. With 10'000
    // units for 10 points, one unit is a thousandth of a point.
    constexpr int tenPoints = 10'000, flatness = 4;

    // Comes before the test for an empty text, so that a text which has become empty loses its old
    // letters and Generate draws nothing.
    outline.items.clear();
    if (text.empty())
        return;
    T2DTextOutline letters;
    letters.SelectFont({.lfHeight = -tenPoints, .lfFaceName = u"Arial"});
    letters.GetOutline(&outline, text, nullptr, flatness);
}

double CLineStyleCADSegmentText::GetReach() const {
    // The angle does not matter, as the furthest corner may end up in any direction. With that
    // corner 5000 away, scale 2 and offsets 300 and 400, the reach is 5000 * 2 + 500 = 10500.
    return GetFurthestCorner(outline.GetBBox()) * std::abs(scale) + std::hypot(xOffset, yOffset);
}

size_t CLineStyleCADSegmentText::GetOutlineSize() const {
    size_t points = 0;
    for (const T2DOutline::Item& item : outline.items)
        points += item.polygons.points.size();
    return points;
}

void CLineStyleCADSegmentText::Generate(const CLineStyle*, const CPoint* points, int count, bool,
                                        CLineStyleVisitor* visitor, double) const {
    if (outline.items.empty())
        return;
    // The run counts as the straight line between its ends, whatever bends lie between them; it
    // needs at least one point. From (100, 0) to (300, 0) the middle is x = 200, to which the
    // offset is added.
    const Step           run = Step::Between(points[0], points[count - 1]);
    const T2DLtTranslate toMiddle(RoundHalfEven(xOffset + points->x + run.x / 2),
                                  RoundHalfEven(yOffset + points->y + run.y / 2));

    T2DOutline placed = outline;
    // The negative y scale turns the letters, kept with y up, over for the path's axes. The move
    // comes last, so the offsets are neither scaled nor turned. A run along the x axis has
    // direction 0 and leaves the plain angle; one towards (0, 100) takes a quarter turn off it.
    placed.Transform(T2DLtScale(scale, -scale) + T2DLtRotate::Radians(angle - std::atan2(run.y, run.x)) +
                     toMiddle);
    visitor->VisitText(placed);
}

bool CLineStyleCADSegmentText::IsEqual(const CLineStyleCADSegment& other) const {
    return CADSegmentKind::IsEqual(other) &&
           Fields().Equal(*this, static_cast<const CLineStyleCADSegmentText&>(other));
}

void CLineStyleCADSegmentText::Serialize(CArchive& archive) {
    CADSegmentKind::Serialize(archive);
    TCFF::Serialize(archive, text);
    // Storing leaves the text as it was, so only loading has to rebuild the letters.
    if (archive.IsLoading())
        CreateOutline();
}

bool CLineStyleCADSegmentText::GetProperties(IClassProperty* node) const {
    return CADSegmentKind::GetProperties(node) && Fields().Save(node, *this);
}

bool CLineStyleCADSegmentText::SetProperties(IClassProperty* node) {
    if (!CADSegmentKind::SetProperties(node) || !Fields().Load(node, *this))
        return false;
    // The loaded text may differ from the one the outline was made of.
    CreateOutline();
    return true;
}

// --- Shapes ---

CLineStyleCADSegmentShape::CLineStyleCADSegmentShape(const CLineStyleCADShape* shape, double angle,
                                                     double xOffset, double yOffset, double scale,
                                                     double length)
    : CADSegmentKind(angle, xOffset, yOffset, scale, length), shape(shape) {}

// Shapes hold nothing by which to tell them apart.
bool CLineStyleCADSegmentShape::IsEqual(const CLineStyleCADSegment& other) const {
    // Equal if both have a shape or both lack one.
    return CADSegmentKind::IsEqual(other) &&
           !shape == !static_cast<const CLineStyleCADSegmentShape&>(other).shape;
}

void CLineStyleCADSegmentShape::Serialize(CArchive& archive) {
    CADSegmentKind::Serialize(archive);
    // The pointer goes through Persist, not by value, and loading takes a shared one back, so
    // segments may refer to the same shape.
    if (archive.IsStoring())
        Persist::WritePointer(archive, shape.get());
    else
        shape = Persist::ReadShared<CLineStyleCADShape>(archive);
}

bool CLineStyleCADSegmentShape::GetProperties(IClassProperty* node) const {
    return CADSegmentKind::GetProperties(node) && CP_SaveObject(node, shapeKey, shape);
}

bool CLineStyleCADSegmentShape::SetProperties(IClassProperty* node) {
    if (!CADSegmentKind::SetProperties(node))
        return false;
    CP_LoadObject(node, shapeKey, shape); // an unreadable one leaves the old
    return true;
}

} // namespace TovixGDI
