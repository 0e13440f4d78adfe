/*
 * Keeps the curves and flags that shape a tween, and stores them in two ways. A static field list
 * drives both comparing and the property tree, while Serialize goes through the members by hand,
 * so a new member has to be added to both. The curves are told apart only by their place in the
 * array, and both formats rely on that order.
 */
#include "src/movies/TweenOptions.h"

#include "platform/base/Verify.h"
#include "platform/objects/Archive.h"
#include "platform/objects/Fields.h"

#include <algorithm>

namespace TovixGDI {

namespace {

using Envelopes = std::array<T2DDblCurve, CTweenOptions::Envelope_Count>;

// Both control points sit on the ends, so the cubic runs straight from 0,0 to 1,1 and y equals x:
// at 0.25 of the time, 0.25 of the change.
T2DDblCurve MakeStraightEnvelope() {
    constexpr int smooth = 4;
    T2DDblCurve   line;
    line.StartCurve({0, 0});
    line.AddCubic({0, 0}, {1, 1}, {1, 1}, smooth, smooth, true);
    return line;
}

bool SaveEnvelopes(IClassProperty* node, const char* key, const Envelopes& envelopes) {
    IClassProperty* const list = node->AddProperty(key);
    for (const T2DDblCurve& envelope : envelopes)
        envelope.GetProperties(list->AddProperty(IClassProperty::ITEM_TAG));
    return true;
}

bool LoadEnvelopes(IClassProperty* node, const char* key, Envelopes& envelopes) {
    // Without the list the curves stay as they were and loading still succeeds. A list of 3 items
    // replaces only the first 3 curves.
    if (const IClassProperty* list = node->GetChild(key)) {
        const auto items = list->GetChildren(IClassProperty::ITEM_TAG);
        for (size_t i = 0; i < std::min(items.size(), envelopes.size()); ++i)
            envelopes[i].SetProperties(items[i]);
    }
    return true;
}

} // namespace

TOVIX_CLASS_IMPL(CTweenOptions, nullptr, 10)

const TovixFields::List<CTweenOptions>& CTweenOptions::Fields() {
    using TovixFields::Field;
    static const TovixFields::List<CTweenOptions> list{
        Field(&CTweenOptions::clockwise, "Clockwise"),
        Field(&CTweenOptions::autoRotation, "AutoRotate").Default(true),
        Field(&CTweenOptions::natural, "Natural").Default(true),
        Field(&CTweenOptions::temporal, "Temporal").Default(true),
        Field(&CTweenOptions::pathRotate, "RotatePath"),
        Field(&CTweenOptions::obeyCamera, "ObeyCamera").Default(true),
        Field(&CTweenOptions::envelopes, "TweenCurves").Stored(SaveEnvelopes, LoadEnvelopes)};
    return list;
}

CTweenOptions::CTweenOptions() { envelopes.fill(MakeStraightEnvelope()); }

bool CTweenOptions::operator==(const CTweenOptions& other) const { return Fields().Equal(*this, other); }
bool CTweenOptions::GetProperties(IClassProperty* node) const { return Fields().Save(node, *this); }
bool CTweenOptions::SetProperties(IClassProperty* node) { return Fields().Load(node, *this); }

T2DDblCurve CTweenOptions::GetTweenEnvelope(FlashTweenEnvelope which) const {
    // Envelope_All lies past the array, so it is dealt with before the index is checked. The count
    // includes the first curve itself: only 7 of 7 means a common one.
    if (which == Envelope_All)
        return std::ranges::count(envelopes, envelopes[0]) == Envelope_Count ? envelopes[0]
                                                                             : MakeStraightEnvelope();
    // The cast makes a negative value huge, so one comparison refuses both ends.
    return TC_VERIFY(size_t(which) < envelopes.size()) ? envelopes[which] : MakeStraightEnvelope();
}

void CTweenOptions::SetTweenEnvelope(FlashTweenEnvelope which, const T2DDblCurve& envelope) {
    if (which == Envelope_All)
        envelopes.fill(envelope);
    else if (TC_VERIFY(size_t(which) < envelopes.size()))
        envelopes[which] = envelope;
}

void CTweenOptions::Serialize(CArchive& archive) {
    const int schema = TCFF::SerializeSchema(archive, 1, 3);
    for (T2DDblCurve& envelope : envelopes)
        envelope.Serialize(archive);
    TCFF::Serialize(archive, clockwise);
    // Data below schema 3 lacks this flag and turns it off, though a new object starts with it on.
    if (schema >= 3)
        TCFF::Serialize(archive, autoRotation);
    else
        autoRotation = false;
    for (bool* flag : {&natural, &temporal, &pathRotate})
        TCFF::Serialize(archive, *flag);
    if (schema >= 2)
        TCFF::Serialize(archive, obeyCamera);
}

} // namespace TovixGDI
