#include "platform/base/Host.h"

#include "platform/base/ProcessEnd.h"
#include "platform/base/Text.h"
#include "platform/base/TextIds.h"
#include "platform/base/Verify.h"

#include <algorithm>
#include <chrono>
#include <unistd.h>

namespace {

bool IsMainThread() { return gettid() == getpid(); }

} // namespace

HostServices& Host() {
    static HostServices                services;
    [[maybe_unused]] static const bool ends = AtProcessEnd([] { services = {}; });
    return services;
}

int AfxMessageBox(const CString& text, int buttons, unsigned id) {
    if (Host().ask && IsMainThread())
        return Host().ask(text, buttons, id);

    // Nobody can be asked: go on, but for the questions whose harmless answer is another. Above all, a
    // document that would lose a picture is not saved over the old one.
    constexpr unsigned answeredNo       = TextId::ConvertLumvex,
                       answeredCancel[] = {TextId::AviFailed, TextId::PictureNotSaved};
    constexpr int buttonSet = 0xF, yesNoCancel = 3, yesNo = 4;
    TCTraceError(ToUtf8(text));
    if (id == answeredNo)
        return IDNO;
    if (std::ranges::count(answeredCancel, id))
        return IDCANCEL;
    return (buttons & buttonSet) == yesNo || (buttons & buttonSet) == yesNoCancel ? IDYES : IDOK;
}

std::optional<bool> RunDialog(std::any model, int dialog) {
    if (!Host().dialog || !IsMainThread())
        return {};
    return Host().dialog(model, dialog);
}

DWORD GetTickCount() {
    using namespace std::chrono;
    return DWORD(duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count());
}
