/*
 * Holds the list of colour stops and the work on it that needs no knowledge of the shape: first
 * colours, copies, conversion from other fills, tweens, comparison and saving. Derived kinds step
 * in through InitGradient, ReSetColourIntPairs and Prepare. The stops are stored without
 * adjustments; GetProcessedStops applies those of the fill and the drawing to a copy, so drawing
 * leaves the fill as it was.
 */
#include "src/fills/gradients/FillGradient.h"

#include "platform/base/Resources.h"
#include "platform/base/TextIds.h"
#include "platform/common/Interpolater.h"
#include "platform/objects/Archive.h"
#include "platform/objects/PropertyHelpers.h"
#include "src/colour/ColourAttributes.h"
#include "src/colour/DrawMode.h"
#include "src/colour/MonoColour.h"
#include "src/colour/RGBColour.h"
#include "src/fills/FillSolid.h"

#include <algorithm>
#include <cmath>

namespace TovixGDI {

TOVIX_ABSTRACT_CLASS_IMPL(CFillGradient, CFill::GetThisClass(), 10)

CFillGradient::CFillGradient() { CFillGradient::InitGradient(); }

// Only adds, so the list should be empty before. The constructor runs this version even for
// derived kinds; one with other first colours has to call ReInitGradient in its own constructor.
void CFillGradient::InitGradient() {
    Add(CRGBColour(0x000000), 0);
    Add(CRGBColour(0xFFFFFF), GradientEnd);
}

void CFillGradient::AddGreyStop(BYTE level, int value) { Add(CMonoColour(level), value); }

void CFillGradient::ReInitGradient() {
    Clear();
    InitGradient();
}

const CColour* CFillGradient::GetFirstColour() const {
    return stops.empty() ? nullptr : stops.front().GetColour();
}
const CColour* CFillGradient::GetLastColour() const {
    return stops.empty() ? nullptr : stops.back().GetColour();
}
CColour* CFillGradient::GetLastColour() { return stops.empty() ? nullptr : stops.back().GetColour(); }

Kernel::CPtr<CFill> CFillGradient::CloneGDI() const {
    const auto copy = boost::static_pointer_cast<CFillGradient>(CloneWithAdjustments());
    copy->stops.MakeGDISafe();
    copy->SetDrawMode(nullptr); // it is borrowed, and copies of this kind outlive it
    if (const CColour* const colour = GetReColour())
        copy->SetReColour(colour->CloneGDI().get());
    return copy;
}

void CFillGradient::SetFrom(const CFill* source) {
    CFill::SetFrom(source);
    if (const auto* gradient = dynamic_cast<const CFillGradient*>(source)) {
        // Virtual, so a kind with a fixed number of stops can fit the list to itself.
        ReSetColourIntPairs(gradient->stops);
    } else {
        // A solid colour replaces just the first of the kind's own stops: plain red becomes a
        // gradient from red to white.
        ReInitGradient();
        if (const auto* solid = dynamic_cast<const CFillSolid*>(source))
            stops.front().SetColour(*solid->GetColour());
    }
    // Comes last, as both branches above replace the stops. One value goes to all of them.
    SetAlpha(source->GetAlpha());
}

CString CFillGradient::GetTypeAsString() const { return LoadLocalisedString(TextId::Gradient); }

bool CFillGradient::HasAlphaChannel(const FillDrawing&) const {
    return std::ranges::any_of(stops, [](const CColourIntPair& stop) { return stop.GetAlpha() != 255; });
}

bool CFillGradient::HasAdjustments() const {
    // An empty drawing, so that only what the fill itself carries is counted.
    const CFillAttributes own = CollectFillAttributes({});
    return own.shade != 0 || own.recolour || (own.drawMode && !own.drawMode->IsNone()) ||
           (own.colourAttributes && own.colourAttributes->IsSet());
}

bool CFillGradient::HandlesCoincide() const {
    T2DArrayPoint handles;
    GetControls(&handles);
    // Looks for each handle among those before it; finding none returns the end of that range,
    // begin + i. For A, B, A the third is found at 0, so the answer is true.
    for (size_t i = 1; i < handles.size(); ++i)
        if (std::find(handles.begin(), handles.begin() + i, handles[i]) != handles.begin() + i)
            return true;
    return false;
}

bool CFillGradient::IsBlank() const {
    // Asks the kind's own Prepare, for an area of one pixel. If no source comes back, the fill
    // does not count as blank.
    const auto colours = Prepare({}, SpanFormat::Bgra, {0, 0, 1, 1});
    return colours && colours->IsBlank();
}

void CFillGradient::SetAlpha(BYTE alpha) {
    for (CColourIntPair& stop : stops)
        stop.SetAlpha(alpha);
}

ColourIntPairs CFillGradient::GetProcessedStops(const FillDrawing& drawing) const {
    ColourIntPairs processed = stops;
    processed.SetAttributes(CollectFillAttributes(drawing));
    return processed;
}

// Tweens

Kernel::CPtr<CFill> CFillGradient::MakeTween(const CFill* other, const TCInterpolater* place) const {
    // The other fill does the tween, seen from its side: a quarter of the way from here is three
    // quarters of the way from there.
    if (other->IsNone() || other->IsSolid())
        return other->MakeTween(this, place->CloneInverted().get());
    return CFill::MakeTween(other, place);
}

// Towards a fill of this shape whose stops all have the one colour
Kernel::CPtr<CFill> CFillGradient::MakeTweenSolid(const CFillSolid*     other,
                                                  const TCInterpolater* place) const {
    // The two level stops take the places of this fill's own ends, so that only colours have to
    // move: stops from 2000 to 8000 get a twin from 2000 to 8000. Without stops it spans the full
    // range.
    ColourIntPairs level;
    level.Add({*other->GetColour(), stops.empty() ? 0 : stops.front().GetValue()});
    level.Add({*other->GetColour(), stops.empty() ? GradientEnd : stops.back().GetValue()});

    const auto twin = boost::static_pointer_cast<CFillGradient>(Clone());
    twin->SetColourIntPairs(level);
    return MakeTween(twin.get(), place);
}

// Comparison and persistence

bool CFillGradient::IsEqual(const CFill& other, TCIsEqualFlag::Type flag) const {
    return CFill::IsEqual(other, flag) && stops.IsEqual(static_cast<const CFillGradient&>(other).stops, flag);
}

DWORD CFillGradient::GetHash() const { return stops.GetHash() << 4 ^ 2; }

void CFillGradient::Serialize(CArchive& archive) {
    TCFF::SerializeSchema(archive, 0, 0);
    CFill::Serialize(archive);
    stops.SerializeHelper(archive);
}

bool CFillGradient::GetProperties(IClassProperty* node) const {
    CFill::GetProperties(node);
    if (!stops.empty() || node->GetSaveDefaults())
        stops.GetProperties(node->AddProperty("colours"));
    CP_SaveTypeDefault(node, "Smooth", smooth);
    CP_SaveTypeDefault(node, "Filter", int(filter));
    return true;
}

bool CFillGradient::SetProperties(IClassProperty* node) {
    CFill::SetProperties(node);
    // GetProperties leaves out an empty list unless defaults are saved too. A missing list
    // therefore clears the stops only when defaults are to be loaded; otherwise the present ones
    // stay.
    if (IClassProperty* list = node->GetChild("colours"))
        stops.SetProperties(list);
    else if (node->GetLoadDefaults())
        Clear();
    CP_LoadTypeDefault(node, "Smooth", smooth);

    // Read as a plain number and made a FilterType only by ValidFilterType, since a file may hold
    // a number that stands for none.
    int number = int(filter);
    CP_LoadTypeDefault(node, "Filter", number);
    filter = ValidFilterType(number);
    return true;
}

std::unique_ptr<CColour> CFillGradient::GetStandInColour() const {
    return stops.empty() ? CFill::GetStandInColour() : stops.MakeColourForValue(GradientEnd / 2);
}

void SerializeControlPoint(CArchive& archive, T2DDblPoint& point, bool inIntegers) {
    if (!inIntegers)
        return point.Serialize(archive);
    // Serves loading and storing alike. Storing also changes the point in memory: 10.7 is written
    // as 11 and stays 11.
    CPoint whole = point.Round();
    TCFF::Serialize(archive, whole);
    point = whole;
}

bool PointsNearlyEqual(T2DDblPoint a, T2DDblPoint b) {
    // Each axis is tested by itself, not the distance, and a difference of exactly the tolerance
    // still passes.
    return std::abs(a.x - b.x) <= 1e-6 && std::abs(a.y - b.y) <= 1e-6;
}

} // namespace TovixGDI
