#include "platform/base/Host.h"

#include "platform/base/Text.h"
#include "platform/base/Verify.h"

#include <chrono>
#include <unistd.h>

namespace {

bool IsMainThread() { return gettid() == getpid(); }

} // namespace

HostServices& Host() {
    static HostServices services;
    return services;
}

int AfxMessageBox(const CString& text, int buttons, unsigned id) {
    if (Host().ask && IsMainThread())
        return Host().ask(text, buttons, id);

    // Nobody can be asked: go on, but for the two questions whose harmless answer is another.
    constexpr unsigned answeredNo = 18, answeredCancel = 522;
    constexpr int      buttonSet = 0xF, yesNoCancel = 3, yesNo = 4;
    TCTraceError(ToUtf8(text));
    if (id == answeredNo)
        return IDNO;
    if (id == answeredCancel)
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
