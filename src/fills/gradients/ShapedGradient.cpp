/*
 * Keeps a gradient shape as three points, the centre and the ends of two axes, beside its colour
 * stops. Drawing works on mapped copies of the points and on processed stops, so the fill itself
 * stays as it is; Transform and MoveTowards change it for good. Archives, records and properties
 * all go through the points in the order of the keys, which must therefore match the order of the
 * points.
 */
#include "src/fills/gradients/ShapedGradient.h"

#include "platform/objects/PropertyHelpers.h"
#include "src/colour/CMYKColour.h"
#include "src/colour/GDIArchive.h"
#include "src/colour/RGBColour.h"
#include "src/fills/FillTween.h"
#include "src/fills/gradients/GradientSources.h"

#include <algorithm>

namespace TovixGDI {
namespace {

// The stops in the colours that the fill's own changes give them, for records that hold nothing else
ColourIntPairs GetStopsAsSeen(const CFillGradient& fill) {
    ColourIntPairs seen = fill.GetColourIntPairs();
    if (fill.IsTransparency() || !fill.HasAdjustments())
        return seen;
    // The two lists are read by the same index below, so processing must leave the number of stops
    // alone.
    const ColourIntPairs processed = fill.GetProcessedStops({});
    for (int i = 0; i < std::ssize(seen); ++i) {
        if (!fill.GetReColour() && seen[i].GetColourOrBlack().IsSpotColour())
            continue; // its plate matters more than its shade
        std::unique_ptr<CColour> colour;
        if (seen[i].GetColourOrBlack().IsCMYKPreferred())
            colour = std::make_unique<CCMYKColour>(processed.GetKYMC(i));
        else
            colour = std::make_unique<CRGBColour>(processed.GetRGB(i));
        // The new colour is made from colour values only, so the stop's own alpha is put back
        // before it is stored.
        colour->SetAlpha(seen[i].GetAlpha());
        seen[i].SetColour(*colour);
    }
    return seen;
}

} // namespace

// Controls

void ShapedGradient::SetControls(const T2DArrayPoint& controls) {
    // Too few controls leave the old points untouched, and surplus ones are ignored.
    if (controls.size() >= keys.size())
        std::copy_n(controls.begin(), keys.size(), points.begin());
}

void ShapedGradient::GetControls(T2DArrayPoint* controls) const {
    controls->clear();
    // Whole numbers only, so handing these back to SetControls loses the fractions.
    for (size_t i = 0; i < keys.size(); ++i)
        controls->push_back(points[i].Round());
}

void ShapedGradient::SetDefaultControls(const CRect& rect) {
    const CPoint centre = rect.CenterPoint();
    // For a rectangle from 0, 0 to 100, 60 these are 50, 30 for the centre, then 50, 0 and 100,
    // 30.
    points              = {centre, CPoint(centre.x, rect.top), CPoint(rect.right, centre.y)};
}

void ShapedGradient::Transform(const T2DLtGeneral& transform) {
    points = GetDevicePoints({transform});
    CFill::Transform(transform);
}

// Drawing

ShapedGradient::Points ShapedGradient::GetDevicePoints(const FillDrawing& drawing) const {
    Points mapped;
    for (size_t i = 0; i < keys.size(); ++i)
        mapped[i] = drawing.transform.ApplyTo(points[i]);
    return mapped;
}

// A fill of two stops gains nothing from the smooth road, and 8-bit maps have no choice.
GradientPaint ShapedGradient::GetPaint(const FillDrawing& drawing, SpanFormat format) const {
    // A transparency qualifies even with two stops. The stops counted are the fill's own, not the
    // processed ones.
    const bool gains = format != SpanFormat::Opacity && (IsTransparency() || stops.size() > 2);
    return {GetProcessedStops(drawing), format, gains && IsSmooth(drawing)};
}

// Tweens

T2DDblPoint ShapedGradient::NearerEndOfAxis(int index, const ShapedGradient& other) const {
    const T2DDblPoint end      = points[index];
    // Both ends of an axis describe the same shape, so the one nearer the target is taken, or the
    // shape would turn over on its way. With the centre at 50, 30 and the end at 50, 0 the
    // opposite is 50, 60; a target at 55, 70 picks that one. A tie keeps the end.
    const T2DDblPoint opposite = {2 * points[0].x - end.x, 2 * points[0].y - end.y};
    return end.SqrDistance(other.points[index]) > opposite.SqrDistance(other.points[index]) ? opposite : end;
}

void ShapedGradient::MoveTowards(const ShapedGradient& to, const TCInterpolater* place) {
    stops.SetTween(stops, to.stops, place);
    // All three are worked out before any is stored. Storing the centre first would mirror the
    // axes about the moved centre. The starting state is overwritten, so several places of one
    // tween each need a fresh copy.
    points = {TweenPoint(place, points[0], to.points[0]),
              TweenPoint(place, NearerEndOfAxis(1, to), to.points[1]),
              TweenPoint(place, NearerEndOfAxis(2, to), to.points[2])};
}

// Comparison

bool ShapedGradient::IsEqual(const CFill& other, TCIsEqualFlag::Type flag) const {
    // The base comparison must stay first, as the cast relies on it to have turned down fills of
    // another class.
    return CFillGradient::IsEqual(other, flag) &&
           std::ranges::equal(points, static_cast<const ShapedGradient&>(other).points, PointsNearlyEqual);
}

DWORD ShapedGradient::GetHash() const {
    // The shifts make the order count: hashes 1, 2 and 3 give 0x30201, so exchanged axes differ.
    return HashWithStops(points[0].GetHash() ^ (points[1].GetHash() ^ points[2].GetHash() << 8) << 8, 4);
}

// Persistence

void ShapedGradient::Serialize(CArchive& archive) {
    int schema = 1; // later ones are read as this
    TCFF::SerializeSchema(archive, schema);
    CFillGradient::Serialize(archive);
    // Schema 0 asks for another form of the points; the number read above decides, so it has to
    // come first.
    for (size_t i = 0; i < keys.size(); ++i)
        SerializeControlPoint(archive, points[i], schema == 0);
}

void ShapedGradient::SerializeTransparencySchema(CArchive& archive) {
    int schema = 0;
    // The number is not used afterwards, but reading it keeps the archive in step.
    TCFF::SerializeSchema(archive, schema);
}

void ShapedGradient::SerializeRecord(CGDIArchive* archive, int fillRecord, int transparencyRecord) {
    archive->SerializeRecordID(IsTransparency() ? transparencyRecord : fillRecord);
    if (archive->IsStoring()) {
        const ColourIntPairs seen = GetStopsAsSeen(*this);
        *archive << DWORD(seen.size());
        for (const CColourIntPair& stop : seen)
            archive->WriteRecord(stop);
    } else {
        // Stops are appended below, so the old ones must go first. The points need no clearing,
        // being overwritten one by one.
        Clear();
        for (DWORD left = archive->ReadCount(2 * sizeof(DWORD)); left > 0; --left)
            stops.push_back(std::move(*archive->ReadRecord<CColourIntPair>()));
    }
    for (size_t i = 0; i < keys.size(); ++i)
        points[i].Serialize(*archive);
}

bool ShapedGradient::GetProperties(IClassProperty* node) const {
    CFillGradient::GetProperties(node);
    for (size_t i = 0; i < keys.size(); ++i)
        CP_SaveType(node, keys[i], points[i]);
    return true;
}

bool ShapedGradient::SetProperties(IClassProperty* node) {
    CFillGradient::SetProperties(node);
    // The keys are the names under which GetProperties saved the points, so changing one cuts off
    // what was stored under it.
    for (size_t i = 0; i < keys.size(); ++i)
        CP_LoadTypeDefault(node, keys[i], points[i]);
    return true;
}

} // namespace TovixGDI
