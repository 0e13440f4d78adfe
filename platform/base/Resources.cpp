#include "platform/base/Resources.h"

#include "platform/base/Text.h"
#include "platform/base/Verify.h"

#include <dlfcn.h>

#include <charconv>
#include <filesystem>
#include <fstream>
#include <map>
#include <mutex>
#include <optional>
#include <tuple>

namespace {

std::u16string_view GetBuiltInString(unsigned id) {
    switch (id) {
#define S(number, text, ...)                                                                                 \
    case number:                                                                                             \
        return text;
#include "resources/strings.inc"
#undef S
    default:
        return {};
    }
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

using Translations = std::map<unsigned, CString>;

bool IsUtf8(const std::string& line) {
    return line.find('\0') == line.npos && ToUtf8(FromUtf8(line)) == line;
}

std::optional<Translations> ReadTranslations(const std::string& path, bool isReported = false) {
    Translations  translations;
    std::ifstream file(path);
    int           number   = 0;
    const auto    passOver = [&](const std::string& why) {
        if (isReported)
            TCTraceError(FormatA("'%s', line %d is passed over: %s", path, number, why));
    };
    for (std::string whole; std::getline(file, whole);) {
        ++number;
        if (!IsUtf8(whole))
            return {};
        std::string_view line = whole;
        line.remove_prefix(line.starts_with("\xEF\xBB\xBF") ? 3 : 0);
        line.remove_suffix(line.ends_with('\r'));

        unsigned id             = 0;
        const auto [end, error] = std::from_chars(line.begin(), line.end(), id);
        if (error != std::errc() || end == line.end() || *end != '=') {
            if (end != line.begin())
                passOver("'=' must follow the number at once");
            continue;
        }
        CString           text   = Unescape({end + 1, line.end()});
        const std::string wanted = GetPlaceholders(GetBuiltInString(id));
        if (wanted.empty() || GetPlaceholders(text) == wanted) // a text without any is shown as it stands
            translations[id] = std::move(text);
        else
            passOver(FormatA("its placeholders are not those of \"%s\"", CString(GetBuiltInString(id))));
    }
    return file.eof() ? std::optional(std::move(translations)) : std::nullopt;
}

// The translation that lies beside the library
const std::string& GetTranslationPath() {
    static const std::string path = [] {
        Dl_info         library;
        std::error_code error;
        if (!dladdr(reinterpret_cast<const void*>(&GetBuiltInString), &library) || !library.dli_fname)
            return std::string();
        const std::filesystem::path file = std::filesystem::absolute(library.dli_fname, error);
        return error ? std::string() : (file.parent_path() / "TovixGDILoc.txt").string();
    }();
    return path;
}

// The loader's name for the library may be relative to a working folder that the host will leave.
[[maybe_unused]] const std::string& foundWhileLoading = GetTranslationPath();

using ResourceKey = std::tuple<HINSTANCE, std::string, int, CString>;

struct Tables {
    std::mutex   mutex;
    Translations translations = ReadTranslations(GetTranslationPath()).value_or(Translations());
    std::map<ResourceKey, std::span<const BYTE>> resources;

    static Tables& Instance() {
        static Tables tables;
        return tables;
    }
};

ResourceKey MakeKey(HINSTANCE module, const ResourceName& name, const char* type) {
    return {module, type ? type : "", name.id, MakeLower(name.name)};
}

} // namespace

CString LoadLocalisedString(unsigned id) {
    Tables&               tables = Tables::Instance();
    const std::lock_guard lock(tables.mutex);
    const auto            found = tables.translations.find(id);
    return found == tables.translations.end() ? CString(GetBuiltInString(id)) : found->second;
}

bool SetLocalisedStrings(const CString& path) {
    auto translations = path.empty() ? Translations() : ReadTranslations(TCSafeAnsiFilenameRead(path), true);
    if (!translations)
        return false;
    const std::lock_guard lock(Tables::Instance().mutex);
    Tables::Instance().translations = std::move(*translations);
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
