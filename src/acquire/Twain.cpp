/*
 * Drives a TWAIN source step by step: the manager is opened, a source selected, opened and
 * enabled, its images are fetched, and all is closed in reverse. Flags record how far this has
 * come, and the methods check those they rely on. Requests pass through CallTwainProc, which
 * leaves the answer in returnCode and status, so a later request can replace what an earlier one
 * left. Acquire ends once the source is enabled; the images are fetched from ProcessMessage when
 * the source reports them ready, and go through GetImage to CopyImage.
 */
#include "src/acquire/Twain.h"

#include "platform/base/Freeing.h"
#include "platform/base/Numbers.h"

#include <memory>
#include <utility>

namespace TovixGDI {

CTwain::~CTwain() { ReleaseTwain(); }

// Not in the constructor, where the host's GetIdentity is not there yet
bool CTwain::IsValidDriver() { return opensOnUse ? InitTwain(parent) : loaded; }

bool CTwain::InitTwain(void* parentWindow) {
    if (loaded || !parentWindow)
        return loaded;
    parent      = parentWindow;
    // This flag and the next must change before the manager is called: CallTwainProc asks
    // IsValidDriver, which would otherwise come back here.
    opensOnUse  = false;
    loaded      = true;
    application = {};
    GetIdentity();
    managerOpen = CallTwainProc(&application, nullptr, DG_CONTROL, DAT_PARENT, MSG_OPENDSM, &parent);
    return true;
}

// The closing requests still need `loaded`, so it is cleared last. Afterwards no request opens the
// manager again until InitTwain is called with a window.
void CTwain::ReleaseTwain() {
    opensOnUse = false;
    CloseDSM();
    loaded = false;
}

bool CTwain::CallTwainProc(TW_IDENTITY* origin, TW_IDENTITY* destination, DWORD group, WORD kind,
                           WORD message, void* data) {
    returnCode = IsValidDriver() ? DSM_Entry(origin, destination, group, kind, message, data) : TWRC_FAILURE;
    // Any code but success fetches the status, even a good one such as TWRC_XFERDONE. This goes
    // straight to DSM_Entry, so that returnCode keeps the answer to the real request. After a
    // success, status still holds the older one.
    if (returnCode != TWRC_SUCCESS && loaded)
        DSM_Entry(origin, destination, DG_CONTROL, DAT_STATUS, MSG_GET, &status);
    return returnCode == TWRC_SUCCESS;
}

bool CTwain::AskManager(WORD message, TW_IDENTITY& identity) {
    return CallTwainProc(&application, nullptr, DG_CONTROL, DAT_IDENTITY, message, &identity);
}

bool CTwain::AskSource(WORD kind, WORD message, void* data) {
    const bool ofImage = kind == DAT_IMAGEINFO || kind == DAT_IMAGENATIVEXFER;
    return CallTwainProc(&application, &source, ofImage ? DG_IMAGE : DG_CONTROL, kind, message, data);
}

// ---- Sources

std::vector<TW_IDENTITY> CTwain::GetDatasources() {
    std::vector<TW_IDENTITY> all;
    // The empty list makes the first request MSG_GETFIRST. Any code but success ends the list, so
    // a failure looks the same as its end.
    for (TW_IDENTITY next; AskManager(all.empty() ? MSG_GETFIRST : MSG_GETNEXT, next);)
        all.push_back(next);
    return all;
}

bool CTwain::GetDefaultDatasource(TW_IDENTITY& identity) { return AskManager(MSG_GETDEFAULT, identity); }

bool CTwain::GetCurrentDatasource(TW_IDENTITY& identity) {
    if (selected)
        identity = source;
    return selected || AskManager(MSG_GETCURRENT, identity);
}

void CTwain::SetDatasource(TW_IDENTITY identity) {
    source   = std::move(identity);
    selected = true;
}

// A failure also drops an earlier selection.
bool CTwain::SelectDefaultSource() { return selected = GetDefaultDatasource(source); }

bool CTwain::SelectSource() {
    if (!selected)
        SelectDefaultSource();
    if (AskManager(MSG_USERSELECT, source))
        selected = true;
    return selected;
}

bool CTwain::OpenSource(TW_IDENTITY* identity) {
    if (identity)
        SetDatasource(*identity);
    if (!DSMOpen())
        return false;
    CloseDS();
    if (!selected)
        SelectDefaultSource();
    return sourceOpen = AskManager(MSG_OPENDS, source);
}

bool CTwain::RequireSource() { return sourceOpen || OpenSource(nullptr); }

bool CTwain::EnableSource(bool showInterface) {
    if (!sourceOpen || enabled)
        return false;
    TW_USERINTERFACE interface { .ShowUI = showInterface, .hParent = parent };
    enabled        = AskSource(DAT_USERINTERFACE, MSG_ENABLEDS, &interface);
    modalInterface = !enabled || interface.ModalUI;
    return enabled;
}

bool CTwain::DisableSource() {
    TW_USERINTERFACE interface { .hParent = parent };
    if (!enabled || !AskSource(DAT_USERINTERFACE, MSG_DISABLEDS, &interface))
        return false;
    enabled = false;
    return true;
}

// The reason for which it is closed stays what the host is told.
void CTwain::CloseDS() {
    if (!sourceOpen)
        return;
    const WORD before = returnCode;
    DisableSource();
    // If closing succeeds, the code from before is put back; if it fails, its own code stays. The
    // source counts as closed either way, and remains selected for the next opening.
    if (AskManager(MSG_CLOSEDS, source))
        returnCode = before;
    sourceOpen = enabled = false;
}

// What fails because a scan is running does not end it.
void CTwain::CloseIfAllowed() {
    if (!isScanning && CanClose())
        CloseDS();
}

void CTwain::CloseDSM() {
    if (!managerOpen)
        return;
    CloseDS();
    CallTwainProc(&application, nullptr, DG_CONTROL, DAT_PARENT, MSG_CLOSEDSM, &parent);
    managerOpen = false;
}

// ---- Capabilities

bool CTwain::GetCapability(TW_CAPABILITY& answer, WORD capability, WORD containerType) {
    answer = {capability, containerType};
    return sourceOpen && AskSource(DAT_CAPABILITY, MSG_GET, &answer);
}

// `current` is written for a single value, a list or a range; otherwise it keeps what the caller
// put there.
bool CTwain::GetCapability(WORD capability, ULONG& current) {
    TW_CAPABILITY answer;
    if (!GetCapability(answer, capability))
        return false;
    if (const auto* const one = std::get_if<TW_ONEVALUE>(&answer.Container))
        current = one->Item;
    if (const auto* const list = std::get_if<TW_ENUMERATION>(&answer.Container))
        current = list->CurrentValue;
    if (const auto* const range = std::get_if<TW_RANGE>(&answer.Container))
        current = range->CurrentValue;
    return answer.Container.index() != 0;
}

std::vector<int> CTwain::GetCapabilityIntVector(WORD capability) {
    constexpr size_t mostValues = 65536;
    TW_CAPABILITY    answer;
    GetCapability(answer, capability);
    if (const auto* const one = std::get_if<TW_ONEVALUE>(&answer.Container))
        return {one->Item};
    if (const auto* const list = std::get_if<TW_ENUMERATION>(&answer.Container))
        return list->ItemList;

    // A range from 100 to 400 by 100 gives 100, 200, 300 and 400. A step of 0 or less gives the
    // first value alone, and a huge range stops at 65536 values. Counting in 64 bits keeps the
    // last addition from overflowing.
    std::vector<int> values;
    if (const auto* const range = std::get_if<TW_RANGE>(&answer.Container))
        for (int64_t value = range->MinValue;
             value <= range->MaxValue && values.size() < (range->StepSize > 0 ? mostValues : 1);
             value += range->StepSize)
            values.push_back(int(value));
    return values;
}

bool CTwain::SetCapability(TW_CAPABILITY& wanted) {
    return sourceOpen && AskSource(DAT_CAPABILITY, MSG_SET, &wanted);
}

bool CTwain::SetCapability(WORD capability, WORD value, bool isSigned) {
    // A count of -1 arrives here as the word 65535, and the cast to int16_t makes it -1 again.
    TW_CAPABILITY wanted{capability, TWON_ONEVALUE,
                         isSigned ? TW_ONEVALUE{TWTY_INT16, int16_t(value)}
                                  : TW_ONEVALUE{TWTY_UINT16, value}};
    return SetCapability(wanted);
}

bool CTwain::SetCapabilityFix32(WORD capability, int value) {
    TW_CAPABILITY wanted{capability, TWON_ONEVALUE, TW_ONEVALUE{TWTY_FIX32, value}};
    return SetCapability(wanted);
}

bool CTwain::SetResolution(int dotsPerInch) {
    return SetCapabilityFix32(ICAP_XRESOLUTION, dotsPerInch) &&
           SetCapabilityFix32(ICAP_YRESOLUTION, dotsPerInch);
}

bool CTwain::SetImageCount(short count) {
    ULONG theirs = 0;
    // Nothing is set if the source already has this count. If it answers TWRC_CHECKSTATUS, its own
    // number is read and set instead: asked for 5 but holding 1, it leaves imageCount at 1. After
    // a failure imageCount keeps its old value.
    if ((GetCapability(CAP_XFERCOUNT, theirs) && short(theirs) == count) ||
        SetCapability(CAP_XFERCOUNT, count, true))
        imageCount = count;
    else if (returnCode == TWRC_CHECKSTATUS && GetCapability(CAP_XFERCOUNT, theirs) &&
             SetCapability(CAP_XFERCOUNT, WORD(theirs), false))
        imageCount = short(theirs);
    else
        return false;
    return true;
}

std::vector<int> CTwain::GetSupportedDPIValues() {
    std::vector<int> values = RequireSource() ? GetCapabilityIntVector(ICAP_XRESOLUTION) : std::vector<int>();
    // This also closes a source that was open before the call, unless a scan is running or
    // CanClose refuses.
    CloseIfAllowed();
    return values;
}

// ---- Acquiring

bool CTwain::Acquire(bool showInterface, int count, int resolution) {
    if (RequireSource()) {
        // The settings must come before the source is enabled, but a refused one does not stop the
        // scan. A count of 100000 is cut to 32767.
        SetImageCount(Clamp<short>(count));
        if (resolution != -1)
            SetResolution(resolution);
        if (EnableSource(showInterface))
            return true;
    }
    CloseIfAllowed();
    return false;
}

bool CTwain::ProcessMessage(MSG message) {
    if (!enabled || isScanning)
        return false;
    TW_EVENT event{&message};
    {
        // Clears the flag at the end of the block, after an exception too. It must be down before
        // TranslateMessage, or CloseIfAllowed would leave the source open.
        const std::unique_ptr<bool, Freeing<[](bool* scans) { *scans = false; }>> end(&isScanning);
        isScanning = true;
        AskSource(DAT_EVENT, MSG_PROCESSEVENT, &event);
    }
    if (returnCode == TWRC_NOTDSEVENT)
        return false;
    const TW_STATUS scanStatus = status;
    TranslateMessage(event);
    if (status.ConditionCode == TWCC_SUCCESS) // a scan that broke off after some pages has still failed
        status = scanStatus;
    // A message without a window is left to the host, even when the source has handled it.
    return message.hwnd;
}

void CTwain::TranslateMessage(TW_EVENT& event) {
    if (event.TWMessage == MSG_XFERREADY)
        TransferImage();
    if (event.TWMessage == MSG_XFERREADY || event.TWMessage == MSG_CLOSEDSREQ)
        CloseIfAllowed();
}

void CTwain::TransferImage() {
    // Ends when nothing is pending, a request fails, or the source is no longer enabled, as when
    // CopyImage has disabled it. A skipped image is ended without being fetched.
    for (TW_IMAGEINFO info; GetImageInfo(info);) {
        const int decision = ShouldTransfer(info);
        if (decision != Transfer && decision != SkipImage)
            return CancelTransfer();
        if (!(decision == Transfer ? GetImage(info) : EndTransfer()))
            return;
    }
}

bool CTwain::GetImageInfo(TW_IMAGEINFO& info) { return enabled && AskSource(DAT_IMAGEINFO, MSG_GET, &info); }

bool CTwain::GetImage(TW_IMAGEINFO& info) {
    HGLOBAL dib = nullptr;
    AskSource(DAT_IMAGENATIVEXFER, MSG_GET, &dib);
    const std::unique_ptr<GlobalBlock, Freeing<GlobalFree>> owned(dib);
    // AskSource answers false for TWRC_XFERDONE, so the code itself is tested, before another
    // request replaces it. A failure gives up everything pending; other codes, such as a cancel,
    // end just this image.
    if (returnCode == TWRC_FAILURE) {
        CancelTransfer();
        return false;
    }
    if (returnCode == TWRC_XFERDONE)
        CopyImage(dib, info);
    return EndTransfer();
}

bool CTwain::EndTransfer() {
    TW_PENDINGXFERS pending;
    // After the first of three pages 2 are left, and the answer is true; after the third it is
    // false, as it is when the request fails.
    return AskSource(DAT_PENDINGXFERS, MSG_ENDXFER, &pending) && pending.Count != 0;
}

void CTwain::CancelTransfer() {
    TW_PENDINGXFERS pending;
    AskSource(DAT_PENDINGXFERS, MSG_RESET, &pending);
}

} // namespace TovixGDI
