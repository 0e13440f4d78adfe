#include "platform/base/Verify.h"

#include "platform/base/Host.h"
#include "platform/base/Text.h"

#include <cstdio>
#include <map>
#include <mutex>

namespace {

bool IsWorthLogging(const std::string& place) {
    constexpr int                     mostReports = 10;
    static std::mutex                 mutex;
    static std::map<std::string, int> reports;

    const std::lock_guard lock(mutex);
    int&                  count = reports[place];
    return count < mostReports && ++count;
}

// As it stands in the sources, wherever they were built
std::string_view WithinSources(std::string_view file) {
    constexpr std::string_view here = __FILE__, own = "platform/base/Verify.cpp";
    constexpr std::string_view root = here.substr(0, here.size() - own.size());
    return file.starts_with(root) ? file.substr(root.size()) : file;
}

} // namespace

bool TCAssertFailed(const char* text, const char* module, const char* file, int line) try {
    const std::string place = FormatA("%s:%d", WithinSources(file), line);
    if (IsWorthLogging(place))
        TCTraceError(FormatA("%s in %s, %s", text, module, place));
    return Host().onVerify && Host().onVerify(place.c_str());
} catch (const std::bad_alloc&) { // reports come from destructors, too
    return false;
}

void TCTraceError(std::string_view text, bool) {
    if (Host().log)
        Host().log(text);
    else
        std::fprintf(stderr, "TovixGDI: %.*s\n", int(text.size()), text.data());
}
