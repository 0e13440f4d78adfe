#include "platform/gdi/DeviceContext.h"
#include "platform/gdi/Job.h"

#include <cstring>

TovixDC::JobSink* CDC::GetJob() { return dynamic_cast<TovixDC::JobSink*>(sink.get()); }

bool CDC::GoesOn() {
    if (!failed && abortProc && !abortProc())
        failed = true;
    if (failed)
        AbortDoc();
    return !failed;
}

int CDC::StartDocW(const DOCINFOW* document) {
    return !failed && document && (!GetJob() || GetJob()->StartDoc(*document)) ? 1 : -1;
}

int CDC::StartPage() { return GoesOn() && (!GetJob() || GetJob()->StartPage()) ? 1 : -1; }
int CDC::EndPage() { return GoesOn() && (!GetJob() || GetJob()->EndPage()) ? 1 : -1; }
int CDC::EndDoc() { return GoesOn() && (!GetJob() || GetJob()->EndDoc()) ? 1 : -1; }

int CDC::AbortDoc() {
    if (TovixDC::JobSink* const job = GetJob())
        job->AbortDoc();
    return 1;
}

int CDC::SetAbortProc(std::function<bool()> goesOn) {
    abortProc = std::move(goesOn);
    return 1;
}

int CDC::Escape(int code, int size, const void* in, void*) {
    TovixDC::JobSink* const job   = GetJob();
    const auto              isRaw = [&](int which) {
        return job && job->TakesRaw() && (which == PASSTHROUGH || which == POSTSCRIPT_PASSTHROUGH);
    };
    if (code == QUERYESCSUPPORT && in && size >= int(sizeof(int))) {
        int asked;
        std::memcpy(&asked, in, sizeof asked);
        return isRaw(asked);
    }
    if (!isRaw(code))
        return 0;
    if (!in || size < 0)
        return -1;

    const auto* const bytes = static_cast<const BYTE*>(in);
    const int         count = std::min(bytes[0] | bytes[1] << 8, size);
    return !failed && Keep(job->Raw({bytes + 2, size_t(count)})) ? count : -1;
}

int CDC::ExtEscape(int code, int size, const void* in, int, void* out) {
    return Escape(code, code == QUERYESCSUPPORT ? size : size - 2, in, out);
}

bool CDC::PassThrough(int code, std::string_view text) {
    constexpr size_t  most = 0x8000;
    std::vector<BYTE> record;
    for (; !text.empty(); text.remove_prefix(record.size() - 2)) {
        const size_t count = std::min(text.size(), most);
        record.assign({BYTE(count), BYTE(count >> 8)});
        record.insert(record.end(), text.begin(), text.begin() + count);
        if (Escape(code, int(count), record.data()) <= 0)
            return false;
    }
    return true;
}
