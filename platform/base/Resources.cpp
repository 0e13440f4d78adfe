#include "platform/base/Resources.h"

#include "platform/base/Text.h"

#include <charconv>
#include <fstream>
#include <map>
#include <mutex>
#include <tuple>

namespace {

std::u16string_view GetBuiltInString(unsigned id) {
    switch (id) {
#define S(number, text)                                                                                      \
    case number:                                                                                             \
        return text;
#include "resources/strings.inc"
#undef S
    default:
        return {};
    }
}

using ResourceKey = std::tuple<HINSTANCE, std::string, int, CString>;

struct Tables {
    std::mutex                                   mutex;
    std::map<unsigned, CString>                  translations;
    std::map<ResourceKey, std::span<const BYTE>> resources;

    static Tables& Instance() {
        static Tables tables;
        return tables;
    }
};

ResourceKey MakeKey(HINSTANCE module, const ResourceName& name, const char* type) {
    return {module, type ? type : "", name.id, MakeLower(name.name)};
}

CString Unescape(std::string_view line) {
    std::string text;
    for (size_t i = 0; i < line.size(); ++i) {
        const bool escaped = line[i] == '\\' && i + 1 < line.size();
        const char letter  = line[i += escaped];
        text += escaped && letter == 'n' ? '\n' : escaped && letter == 't' ? '\t' : letter;
    }
    return FromUtf8(text);
}

} // namespace

CString LoadLocalisedString(unsigned id) {
    Tables&               tables = Tables::Instance();
    const std::lock_guard lock(tables.mutex);
    const auto            found = tables.translations.find(id);
    return found == tables.translations.end() ? CString(GetBuiltInString(id)) : found->second;
}

bool SetLocalisedStrings(const CString& path) {
    std::map<unsigned, CString> translations;
    if (!path.empty()) {
        std::ifstream file(TCSafeAnsiFilenameRead(path));
        for (std::string whole; std::getline(file, whole);) {
            std::string_view line = whole;
            line.remove_prefix(line.starts_with("\xEF\xBB\xBF") ? 3 : 0);
            line.remove_suffix(line.ends_with('\r'));

            unsigned id             = 0;
            const auto [end, error] = std::from_chars(line.begin(), line.end(), id);
            if (error != std::errc() || end == line.end() || *end != '=')
                continue;
            CString text = Unescape({end + 1, line.end()});
            if (GetPlaceholders(text) == GetPlaceholders(GetBuiltInString(id)))
                translations[id] = std::move(text);
        }
        if (!file.eof())
            return false;
    }
    const std::lock_guard lock(Tables::Instance().mutex);
    Tables::Instance().translations = std::move(translations);
    return true;
}

std::span<const BYTE> FindResource(HINSTANCE module, const ResourceName& name, const char* type) {
    Tables&               tables = Tables::Instance();
    const std::lock_guard lock(tables.mutex);
    const auto            found = tables.resources.find(MakeKey(module, name, type));
    return found == tables.resources.end() ? std::span<const BYTE>() : found->second;
}

void AddResource(HINSTANCE module, ResourceName name, const char* type, std::span<const BYTE> bytes) {
    const std::lock_guard lock(Tables::Instance().mutex);
    Tables::Instance().resources[MakeKey(module, name, type)] = bytes;
}
