#pragma once

#include "src/filters/Filter.h"

#include <cstddef>
#include <utility>

namespace TovixGDI {

// Hosts get null for every cause, so the log tells which it was. What fails on behalf of another request,
// like the load of an import, is told by that one alone: each names its own.
class PictureRequest {
public:
    // A subject is what a picture without a name is called.
    explicit PictureRequest(const CString& subject = {})
        : subject(subject), outer(std::exchange(innermost, this)) {
        if (!outer)
            cancelled = false;
    }
    PictureRequest(const PictureRequest&) = delete;
    ~PictureRequest() { innermost = outer; }

    // Names may be empty.
    std::nullptr_t Refuse(const CString& name, const std::string& cause) const;
    std::nullptr_t Refuse(const CString& path) const { return Refuse(path, WhyUnreadable(path)); }
    std::nullptr_t Refuse(Filter::Bytes file) const { return Refuse({}, WhyUnreadable(file)); }

    // By a reader of one format alone, who knows the cause unless the file cannot be read at all
    std::nullptr_t RefuseContent(const CString& path, const std::string& cause) const {
        return Refuse(path, WhyUnreadable(path, cause));
    }
    std::nullptr_t RefuseContent(Filter::Bytes file, const std::string& cause) const {
        return Refuse({}, WhyUnreadable(file, cause));
    }

    static void Cancel() { cancelled = true; } // the user did, while a filter asked him

    static constexpr const char* overLimit = "it has more pixels than the host allows";
    static constexpr const char* noPicture = "its PostScript gives no picture";
    static std::string           WhyUndecodable(const ImageInfo&); // though its head is sound

    static void TellLoss(const CString& name, const std::string& loss); // of a picture that is imported

private:
    static std::string WhyUnreadable(const CString& path, const std::string& knownCause = {});
    static std::string WhyUnreadable(Filter::Bytes, const std::string& knownCause = {});

    static std::string NameOf(const CString&);

    const CString               subject;
    const PictureRequest* const outer;

    static inline thread_local const PictureRequest* innermost = nullptr;
    static inline thread_local bool                  cancelled = false;
};

} // namespace TovixGDI
