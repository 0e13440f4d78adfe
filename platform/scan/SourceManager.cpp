#include "platform/scan/SourceManager.h"

#include "platform/base/Freeing.h"
#include "platform/base/GlobalMemory.h"
#include "platform/base/Host.h"
#include "platform/scan/Scanner.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <memory>
#include <mutex>

namespace {

// What one program has open
class Session {
public:
    WORD Answer(WORD kind, WORD message, void* data) try {
        if (kind == DAT_STATUS && message == MSG_GET) {
            static_cast<TW_STATUS*>(data)->ConditionCode = std::exchange(condition, TWCC_SUCCESS);
            return TWRC_SUCCESS;
        }
        if (isPumping)
            return OnInterruption(kind, message);
        if (kind == DAT_IDENTITY)
            return OnIdentity(message, *static_cast<TW_IDENTITY*>(data));
        if (!scanner)
            return Fail(TWCC_SEQERROR);

        switch (kind) {
        case DAT_CAPABILITY:
            return OnCapability(message, *static_cast<TW_CAPABILITY*>(data));
        case DAT_USERINTERFACE:
            return OnInterface(message, *static_cast<TW_USERINTERFACE*>(data));
        case DAT_EVENT:
            return message == MSG_PROCESSEVENT ? OnEvent(*static_cast<TW_EVENT*>(data))
                                               : Fail(TWCC_BADPROTOCOL);
        case DAT_IMAGEINFO:
        case DAT_IMAGENATIVEXFER:
            return message == MSG_GET ? OnPage(kind, data) : Fail(TWCC_BADPROTOCOL);
        case DAT_PENDINGXFERS:
            if (message == MSG_ENDXFER || message == MSG_RESET)
                scanner->DropPages(message == MSG_RESET ? scanner->GetPagesLeft() : 1);
            static_cast<TW_PENDINGXFERS*>(data)->Count = scanner->GetPagesLeft();
            return TWRC_SUCCESS;
        default:
            return Fail(TWCC_BADPROTOCOL);
        }
    } catch (const std::bad_alloc&) {
        return Fail(TWCC_LOWMEMORY);
    }

private:
    enum class State { Disabled, ToScan, Cancelled, Done };

    WORD Fail(WORD why) {
        condition = why;
        return TWRC_FAILURE;
    }

    // From the host's events, while the scanner works. It is closed afterwards.
    WORD OnInterruption(WORD kind, WORD message) {
        const bool closes = (kind == DAT_IDENTITY && message == MSG_CLOSEDS) ||
                            (kind == DAT_USERINTERFACE && message == MSG_DISABLEDS);
        if (!closes && (kind != DAT_PENDINGXFERS || message != MSG_RESET))
            return kind == DAT_EVENT ? TWRC_NOTDSEVENT : Fail(TWCC_SEQERROR);
        isStopped = true;
        isClosed  = isClosed || closes;
        return TWRC_SUCCESS;
    }

    WORD OnIdentity(WORD message, TW_IDENTITY& source) {
        switch (message) {
        case MSG_GETFIRST:
            listed = scan::ListScanners();
            next   = 0;
            [[fallthrough]];
        case MSG_GETNEXT:
            if (next == listed.size())
                return TWRC_ENDOFLIST;
            source = listed[next++];
            return TWRC_SUCCESS;
        case MSG_GETDEFAULT:
        case MSG_GETCURRENT:
        case MSG_USERSELECT:
            return Choose(message == MSG_USERSELECT, source);
        case MSG_OPENDS:
            if (scanner)
                return Fail(TWCC_SEQERROR);
            scanner = scan::Scanner::Open(source);
            return scanner ? TWRC_SUCCESS : Fail(TWCC_NODS);
        case MSG_CLOSEDS:
            state = State::Disabled;
            return std::exchange(scanner, nullptr) ? TWRC_SUCCESS : Fail(TWCC_SEQERROR);
        default:
            return Fail(TWCC_BADPROTOCOL);
        }
    }

    // The default is the user's last choice, else the first.
    WORD Choose(bool ask, TW_IDENTITY& source) {
        ScannerChoice choice{scan::ListScanners()};
        if (choice.sources.empty())
            return Fail(TWCC_NODS);
        choice.selected =
            (std::ranges::find(choice.sources, chosen) - choice.sources.begin()) % choice.sources.size();
        if (ask && (RunDialog(&choice, choice.IDD) == false || choice.selected >= choice.sources.size()))
            return TWRC_CANCEL;
        source = chosen = choice.sources[choice.selected];
        return TWRC_SUCCESS;
    }

    WORD OnCapability(WORD message, TW_CAPABILITY& capability) {
        const WORD    which       = capability.Cap;
        TW_CAPABILITY resolutions = scanner->GetResolutions();
        const bool    isCount     = which == CAP_XFERCOUNT;
        if (!isCount &&
            ((which != ICAP_XRESOLUTION && which != ICAP_YRESOLUTION) || !resolutions.Container.index()))
            return Fail(TWCC_BADCAP);
        if (message == MSG_GET) {
            resolutions.Cap = which;
            capability =
                isCount ? TW_CAPABILITY{which, TWON_ONEVALUE, TW_ONEVALUE{TWTY_INT16, scanner->GetCount()}}
                        : resolutions;
            return TWRC_SUCCESS;
        }

        const auto* const value = std::get_if<TW_ONEVALUE>(&capability.Container);
        if (message != MSG_SET || !value || state != State::Disabled)
            return Fail(message != MSG_SET ? TWCC_BADPROTOCOL : !value ? TWCC_BADVALUE : TWCC_SEQERROR);
        return (isCount ? scanner->SetCount(int16_t(value->Item)) : scanner->SetResolution(value->Item))
                   ? TWRC_SUCCESS
                   : TWRC_CHECKSTATUS;
    }

    WORD OnInterface(WORD message, TW_USERINTERFACE& interface) {
        if (message != MSG_ENABLEDS && message != MSG_DISABLEDS)
            return Fail(TWCC_BADPROTOCOL);
        if ((message == MSG_ENABLEDS) != (state == State::Disabled))
            return Fail(TWCC_SEQERROR);
        scanner->DropPages(scanner->GetPagesLeft());
        state = message == MSG_ENABLEDS ? State::ToScan : State::Disabled;
        if (message == MSG_DISABLEDS || !interface.ShowUI)
            return TWRC_SUCCESS;

        ScanSettings settings{scanner->GetIdentity(), scanner->GetResolutions(), scanner->GetResolution(),
                              scanner->GetCount(),    scanner->GetMode(),        scanner->GetFeed()};
        const auto   asked               = scanner;
        const std::optional<bool> agreed = RunDialog(&settings, settings.IDD);
        if (scanner != asked) // the host's events have closed it
            return Fail(TWCC_SEQERROR);
        interface.ModalUI = agreed.has_value();
        if (agreed == false) {
            state = State::Cancelled;
        } else if (agreed) {
            if (settings.resolution != scanner->GetResolution())
                scanner->SetResolution(settings.resolution);
            scanner->SetMode(settings.mode.selected);
            const size_t before = scanner->GetFeed().selected;
            scanner->SetCount(settings.count);
            if (settings.feed.selected != before)
                scanner->SetFeed(settings.feed.selected);
        }
        return TWRC_SUCCESS;
    }

    WORD OnEvent(TW_EVENT& event) {
        event.TWMessage = MSG_NULL;
        if (state != State::ToScan && state != State::Cancelled)
            return TWRC_NOTDSEVENT;
        if (std::exchange(state, State::Done) == State::ToScan && !Scan())
            condition = TWCC_OPERATIONERROR;
        if (std::exchange(isClosed, false)) {
            state   = State::Disabled;
            scanner = nullptr;
        }
        event.TWMessage = scanner && scanner->GetPagesLeft() ? MSG_XFERREADY : MSG_CLOSEDSREQ;
        return TWRC_DSEVENT;
    }

    bool Scan() {
        isStopped = isClosed = false;
        const bool done      = scanner->Scan([this] {
            const std::unique_ptr<bool, Freeing<[](bool* pumps) { *pumps = false; }>> end(&isPumping);
            isPumping = true;
            if (Host().pump)
                Host().pump();
            return !isStopped;
        });
        if (isStopped)
            scanner->DropPages(scanner->GetPagesLeft());
        return done;
    }

    WORD OnPage(WORD kind, void* data) {
        const scan::Page& page = scanner->GetPage();
        if (page.dib.empty())
            return Fail(scanner->GetPagesLeft() ? TWCC_OPERATIONERROR : TWCC_SEQERROR);
        if (kind == DAT_IMAGEINFO) {
            *static_cast<TW_IMAGEINFO*>(data) = page.info;
            return TWRC_SUCCESS;
        }
        const HGLOBAL block = *static_cast<HGLOBAL*>(data) = GlobalAlloc(page.dib.size());
        if (!block)
            return Fail(TWCC_LOWMEMORY);
        std::memcpy(GlobalLock(block), page.dib.data(), page.dib.size());
        return TWRC_XFERDONE;
    }

    std::vector<TW_IDENTITY>       listed;
    size_t                         next = 0;
    TW_IDENTITY                    chosen;
    std::shared_ptr<scan::Scanner> scanner;
    State                          state     = State::Disabled;
    WORD                           condition = TWCC_SUCCESS;
    bool                           isPumping = false, isStopped = false, isClosed = false;
};

struct Sessions {
    static Sessions& Instance() {
        static Sessions& sessions = *new Sessions; // never destroyed: a host's static object closes at exit
        return sessions;
    }

    std::mutex                                mutex;
    std::map<DWORD, std::shared_ptr<Session>> byId;
    DWORD                                     lastId = 0;
};

} // namespace

WORD DSM_Entry(TW_IDENTITY* program, TW_IDENTITY*, DWORD group, WORD kind, WORD message, void* data) {
    const bool opens = kind == DAT_PARENT && message == MSG_OPENDSM;
    if (!program || !data || group != (kind >= DAT_IMAGEINFO ? DG_IMAGE : DG_CONTROL) ||
        (opens && !scan::IsInstalled()))
        return TWRC_FAILURE;

    Sessions&        sessions = Sessions::Instance();
    std::unique_lock lock(sessions.mutex);
    if (opens) {
        sessions.byId[program->Id = ++sessions.lastId] = std::make_shared<Session>();
        return TWRC_SUCCESS;
    }
    if (kind == DAT_PARENT && message == MSG_CLOSEDSM)
        return sessions.byId.erase(program->Id) ? TWRC_SUCCESS : TWRC_FAILURE;

    const auto found = sessions.byId.find(program->Id);
    if (found == sessions.byId.end())
        return TWRC_FAILURE;
    const std::shared_ptr<Session> session = found->second;
    lock.unlock();
    return session->Answer(kind, message, data);
}
