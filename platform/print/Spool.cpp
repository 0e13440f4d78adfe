// The temporary file of a job, and all that is asked of CUPS

#include "platform/print/Spool.h"

#include "platform/base/LateLibrary.h"
#include "platform/base/Verify.h"
#include "platform/objects/File.h"

#include <cups/cups.h>
#include <fcntl.h>
#include <system_error>
#include <unistd.h>

namespace TovixDC {
namespace {

constexpr LateLibrary cups("libcups.so.2");
TOVIX_LATE(cups, cupsAddOption)
TOVIX_LATE(cups, cupsCancelDestJob)
TOVIX_LATE(cups, cupsCloseDestJob)
TOVIX_LATE(cups, cupsCopyDestInfo)
TOVIX_LATE(cups, cupsCreateDestJob)
TOVIX_LATE(cups, cupsFindDestDefault)
TOVIX_LATE(cups, cupsFinishDestDocument)
TOVIX_LATE(cups, cupsFreeDestInfo)
TOVIX_LATE(cups, cupsFreeDests)
TOVIX_LATE(cups, cupsFreeOptions)
TOVIX_LATE(cups, cupsGetDestMediaByName)
TOVIX_LATE(cups, cupsGetDestMediaDefault)
TOVIX_LATE(cups, cupsGetNamedDest)
TOVIX_LATE(cups, cupsGetOption)
TOVIX_LATE(cups, cupsLastErrorString)
TOVIX_LATE(cups, cupsStartDestDocument)
TOVIX_LATE(cups, cupsWriteRequestData)
TOVIX_LATE(cups, ippGetResolution)
TOVIX_LATE(cups, ippGetString)
TOVIX_LATE(cups, pwgMediaForSize)

// With the reason that CUPS gave last
bool TellRefusal(const std::string& what) {
    const char* const reason = cupsLastErrorString();
    TCTraceError(what + ": " + (reason ? reason : "CUPS is not installed"));
    return false;
}

// A queue, and what it can do
struct Queue {
    explicit Queue(const std::string& name)
        : dest(cupsGetNamedDest(CUPS_HTTP_DEFAULT, name.empty() ? nullptr : name.c_str(), nullptr)),
          info(dest ? cupsCopyDestInfo(CUPS_HTTP_DEFAULT, dest) : nullptr) {
        if (!info)
            TellRefusal(name.empty() ? "There is no default printer" : "There is no printer " + name);
    }
    Queue(const Queue&) = delete;

    ~Queue() {
        cupsFreeDestInfo(info);
        cupsFreeDests(dest ? 1 : 0, dest);
    }

    cups_dest_t* const  dest;
    cups_dinfo_t* const info; // null: there is no such queue
};

constexpr char temporaryJob[] = "the temporary file of a print job";

// With the reason that errno holds
bool TellFailure(const std::string& place) {
    return TellUnsaved(std::system_error(errno, std::generic_category(), place));
}

} // namespace

std::optional<Printer> Printer::Find(const std::string& name) {
    const Queue queue(name);
    if (!queue.info)
        return std::nullopt;

    Printer printer;
    printer.queue = queue.dest->name;
    if (auto* found = cupsFindDestDefault(CUPS_HTTP_DEFAULT, queue.dest, queue.info, "printer-resolution")) {
        ipp_res_t    units;
        int          y      = 0;
        const int    x      = ippGetResolution(found, 0, &y, &units);
        const double factor = x > 0 && units == IPP_RES_PER_CM ? 2.54 : 1;
        if (x > 0 && y > 0)
            printer.dpi = CSize(RoundHalfUp(x * factor), RoundHalfUp(y * factor));
    }

    // The user's own option comes first, and then what the queue is set to: asked for its size, CUPS passes
    // that over, and answers US Letter. In hundredths of a millimetre.
    cups_size_t size{.width = 21000, .length = 29700, .bottom = 423, .left = 423, .right = 423, .top = 423};
    const char* const chosen = cupsGetOption("media", queue.dest->num_options, queue.dest->options);
    auto* const       usual  = cupsFindDestDefault(CUPS_HTTP_DEFAULT, queue.dest, queue.info, "media");
    const char*       named  = chosen ? chosen : usual ? ippGetString(usual, 0, nullptr) : nullptr;
    if (cups_size_t own;
        (named && cupsGetDestMediaByName(CUPS_HTTP_DEFAULT, queue.dest, queue.info, named, 0, &own)) ||
        cupsGetDestMediaDefault(CUPS_HTTP_DEFAULT, queue.dest, queue.info, 0, &own))
        size = own;
    const auto across = [&](int length) { return MulDiv(length, printer.dpi.cx, 2540); };
    const auto down   = [&](int length) { return MulDiv(length, printer.dpi.cy, 2540); };
    printer.media     = size.media;
    printer.paper     = CSize(across(size.width), down(size.length));
    printer.margins   = CRect(across(size.left), down(size.top), across(size.right), down(size.bottom));
    return printer;
}

bool Spool::HasQueue(const std::string& name) { return Queue(name).info != nullptr; }

Spool::Spool() {
    const char* const folder     = std::getenv("TMPDIR");
    std::string       path       = std::string(folder && *folder ? folder : "/tmp") + "/print-XXXXXX";
    const int         descriptor = mkostemp(path.data(), O_CLOEXEC);
    if (descriptor < 0) {
        TellFailure(path);
        return;
    }
    unlink(path.c_str());
    file.reset(fdopen(descriptor, "w+b"));
    if (!file)
        close(descriptor);
}

bool Spool::Write(std::string_view text) {
    return file &&
           (std::fwrite(text.data(), 1, text.size(), file.get()) == text.size() || TellFailure(temporaryJob));
}

template <class Take>
bool Spool::ForEachBlock(Take take) {
    if (!file)
        return false;
    if (std::fflush(file.get()) != 0 || std::fseek(file.get(), 0, SEEK_SET) != 0)
        return TellFailure(temporaryJob);
    std::vector<char> block(1 << 18);
    while (const size_t size = std::fread(block.data(), 1, block.size(), file.get()))
        if (!take(block.data(), size))
            return false;
    return !std::ferror(file.get()) || TellFailure(temporaryJob);
}

bool Spool::CopyTo(const CString& path) {
    try {
        CFile      output(path, CFile::modeCreate | CFile::modeWrite);
        const bool copied = ForEachBlock([&](const char* bytes, size_t size) {
            output.Write(bytes, size);
            return true;
        });
        copied ? output.Close() : output.Abort();
        return copied;
    } catch (const CFileException& error) {
        return TellUnsaved(error);
    }
}

bool Spool::SendTo(const Printer& printer, const std::string& title) {
    const Queue queue(printer.queue);
    if (!queue.info || !file)
        return false;
    if (std::fflush(file.get()) != 0) // before the queue hears of the job
        return TellFailure(temporaryJob);

    // Without its medium, a job is scaled to the queue's usual one.
    const std::string media = !printer.media.empty() ? printer.media : [&]() -> std::string {
        const pwg_media_t* const known = pwgMediaForSize(MulDiv(printer.paper.cx, 2540, printer.dpi.cx),
                                                         MulDiv(printer.paper.cy, 2540, printer.dpi.cy));
        return known ? known->pwg : "";
    }();
    cups_option_t* options = nullptr;
    const int      count   = media.empty() ? 0 : cupsAddOption("media", media.c_str(), 0, &options);

    int        job     = 0;
    const bool created = cupsCreateDestJob(CUPS_HTTP_DEFAULT, queue.dest, queue.info, &job, title.c_str(),
                                           count, options) <= IPP_STATUS_OK_CONFLICTING;
    cupsFreeOptions(count, options);
    const std::string refused = "The print job is refused";
    if (!created)
        return TellRefusal(refused);

    // The job is closed, and so released, only once all of it has arrived.
    bool sent = cupsStartDestDocument(CUPS_HTTP_DEFAULT, queue.dest, queue.info, job, title.c_str(),
                                      CUPS_FORMAT_POSTSCRIPT, 0, nullptr, 0) == HTTP_STATUS_CONTINUE;
    if (sent) {
        sent = ForEachBlock([](const char* bytes, size_t size) {
            return cupsWriteRequestData(CUPS_HTTP_DEFAULT, bytes, size) == HTTP_STATUS_CONTINUE;
        });
        sent &=
            cupsFinishDestDocument(CUPS_HTTP_DEFAULT, queue.dest, queue.info) <= IPP_STATUS_OK_CONFLICTING;
    }
    sent =
        sent && cupsCloseDestJob(CUPS_HTTP_DEFAULT, queue.dest, queue.info, job) <= IPP_STATUS_OK_CONFLICTING;
    if (!sent) {
        TellRefusal(refused);
        cupsCancelDestJob(CUPS_HTTP_DEFAULT, queue.dest, job);
    }
    return sent;
}

} // namespace TovixDC
