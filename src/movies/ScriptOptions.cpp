/*
 * Keeps an object's scripts in one slot for each event, plus three groups of key codes with a
 * parallel list of scripts. Reading and setting a script by key reaches only the first group, that
 * of key presses; the other two are loaded, saved and listed. The archive and the property tree
 * are two separate forms of the same state, and loading from either ends by making each script
 * list as long as its key list.
 */
#include "src/movies/ScriptOptions.h"

#include "platform/base/Verify.h"
#include "platform/objects/Archive.h"
#include "platform/objects/PropertyHelpers.h"

#include <algorithm>
#include <span>

namespace TovixGDI {

namespace {

// Both arrays are indexed like keyed: press, up, down. GetKeyScripts relies on the same order.
constexpr const char* keyNames[]  = {"PressKey", "UpKey", "DownKey"};
constexpr const char* codeNames[] = {"PressCode", "UpCode", "DownCode"};

// Empty sources get an item too, because the position is what tells the event: the sixth item of
// "Code" is Event_DragOver.
void SaveItems(IClassProperty* node, const char* name, std::span<const CString> sources) {
    IClassProperty* const list = node->AddProperty(name);
    for (const CString& source : sources)
        CP_SaveType(list->AddProperty(IClassProperty::ITEM_TAG), IClassProperty::VALUE_TAG, source);
}

template <class T>
void LoadItems(IClassProperty* node, const char* name, std::vector<T>& values) {
    const IClassProperty* const list = node->GetChild(name);
    // Without a list the old values stay, unless the node asks for defaults.
    if (list || node->GetLoadDefaults())
        values.clear();
    if (list)
        for (const IClassProperty* item : list->GetChildren(IClassProperty::ITEM_TAG))
            CP_LoadType(item, IClassProperty::VALUE_TAG, values.emplace_back());
}

template <class T>
void SerializeList(CArchive& archive, std::vector<T>& values) {
    if (archive.IsStoring())
        archive << DWORD(values.size());
    else
        values.resize(archive.ReadCount(1));
    for (T& value : values)
        TCFF::Serialize(archive, value);
}

} // namespace

TOVIX_CLASS_IMPL(CScriptOptions, nullptr, 10)

CString CScriptOptions::GetSourceForEvent(FlashEvent event, int key) const {
    if (event != Event_KeyPress)
        return TC_VERIFY(size_t(event) < sources.size()) ? sources[event] : CString();
    const auto& [keys, scripts] = keyed[0];
    const size_t index          = std::ranges::find(keys, key) - keys.begin();
    // A key that is not found gives keys.size() as index, so the second test answers with an empty
    // string: with keys {13, 32}, key 9 gives 2.
    return index < scripts.size() && index < keys.size() ? scripts[index] : CString();
}

void CScriptOptions::SetSourceForEvent(FlashEvent event, const CString& source, int key) {
    if (event != Event_KeyPress) {
        if (TC_VERIFY(size_t(event) < sources.size()))
            sources[event] = source;
        return;
    }
    auto& [keys, scripts] = keyed[0];
    const size_t index    = std::ranges::find(keys, int16_t(key)) - keys.begin();
    // A new key goes to the end, where index already points. An empty source then erases the pair
    // again, so removing an unknown key changes nothing.
    if (index == keys.size())
        keys.push_back(int16_t(key));
    scripts.resize(keys.size());
    scripts[index] = source;
    if (source.empty()) {
        keys.erase(keys.begin() + index);
        scripts.erase(scripts.begin() + index);
    }
}

auto CScriptOptions::GetKeyScripts(FlashEvent event) const -> const KeyScripts& {
    return keyed[event == Event_KeyPress ? 0 : event == Event_KeyUp ? 1 : 2];
}

int CScriptOptions::GetKeyEventCount(FlashEvent event) const { return int(GetKeyScripts(event).keys.size()); }
int CScriptOptions::GetKeyEventCode(FlashEvent event, int index) const {
    // Throws std::out_of_range for an index outside the list.
    return GetKeyScripts(event).keys.at(index);
}

void CScriptOptions::Serialize(CArchive& archive) {
    const int schema = TCFF::SerializeSchema(archive, 1, 2);
    for (CString& source : sources)
        TCFF::Serialize(archive, source);
    // Such data ends after the event sources. The groups are emptied so that an object loaded anew
    // does not keep its former keys.
    if (schema < 2) {
        keyed = {};
        return;
    }
    for (KeyScripts& group : keyed) {
        SerializeList(archive, group.keys);
        SerializeList(archive, group.sources);
        group.sources.resize(group.keys.size());
    }
}

bool CScriptOptions::GetProperties(IClassProperty* node) const {
    if (!std::ranges::all_of(sources, &CString::empty))
        SaveItems(node, "Code", sources);
    for (size_t i = 0; i < keyed.size(); ++i) {
        CP_SaveType(node, keyNames[i], CWordArray(keyed[i].keys.begin(), keyed[i].keys.end()));
        if (!keyed[i].sources.empty() || node->GetSaveDefaults())
            SaveItems(node, codeNames[i], keyed[i].sources);
    }
    return true;
}

bool CScriptOptions::SetProperties(IClassProperty* node) {
    // LoadItems needs a vector that can grow. It starts with the present scripts, so they survive
    // when there is no list; the resize then cuts or pads to Event_Count, so 7 items gain 12 empty
    // ones.
    CStringArray read(sources.begin(), sources.end());
    LoadItems(node, "Code", read);
    read.resize(sources.size());
    std::ranges::move(read, sources.begin());

    for (size_t i = 0; i < keyed.size(); ++i) {
        // GetProperties writes the keys as one word array; if that does not load, the same name is
        // read as a list of items.
        if (CWordArray words; CP_LoadType(node, keyNames[i], words))
            keyed[i].keys.assign(words.begin(), words.end());
        else
            LoadItems(node, keyNames[i], keyed[i].keys);
        LoadItems(node, codeNames[i], keyed[i].sources);
        keyed[i].sources.resize(keyed[i].keys.size());
    }
    return true;
}

} // namespace TovixGDI
