#include "platform/common/NamedColours.h"

#include "platform/base/Resources.h"
#include "platform/objects/Archive.h"
#include "platform/objects/Fields.h"

namespace {

const TovixFields::List<TCPantoneColour>& Fields() {
    using TovixFields::Field;
    using Colour = TCPantoneColour;
    static const TovixFields::List<Colour> list{Field(&Colour::pantoneName, "pantoneName"),
                                                Field(&Colour::hasRGB, "hasRGB"),
                                                Field(&Colour::process, "process"),
                                                Field(&Colour::R, "R"),
                                                Field(&Colour::G, "G"),
                                                Field(&Colour::B, "B"),
                                                Field(&Colour::C, "C"),
                                                Field(&Colour::M, "M"),
                                                Field(&Colour::Y, "Y"),
                                                Field(&Colour::K, "K")};
    return list;
}

} // namespace

void TCPantoneColour::Serialize(CArchive& archive) {
    TCFF::Serialize(archive, pantoneName);
    TCFF::Serialize(archive, hasRGB);
    TCFF::Serialize(archive, process);
    for (double* channel : {&R, &G, &B, &C, &M, &Y, &K})
        TCFF::Serialize(archive, *channel);
}

bool TCPantoneColour::GetProperties(IClassProperty* node) const { return Fields().Save(node, *this); }
bool TCPantoneColour::SetProperties(IClassProperty* node) { return Fields().Load(node, *this); }

TCPantonePalettes& TCPantonePalettes::Instance() {
    static TCPantonePalettes palettes;
    return palettes;
}

const TCPantoneColour* TCPantonePalettes::FindColour(const CString& name, bool) const {
    const std::lock_guard lock(mutex);
    const auto            found = byName.find(MakeLower(name));
    return found == byName.end() ? nullptr : found->second;
}

void TCPantonePalettes::Add(TCPantoneColour colour) {
    const std::lock_guard  lock(mutex);
    const TCPantoneColour& added         = colours.emplace_back(std::move(colour));
    byName[MakeLower(added.pantoneName)] = &added;
}

void Transmap::Translate(const Spec* specs, int count, CString& name) {
    for (int i = 0; i < count && !name.empty(); ++i)
        if (name == LoadLocalisedString(specs[i].from)) {
            name = LoadLocalisedString(specs[i].to);
            return;
        }
}
