#pragma once

#include "platform/objects/ReadRequest.h"
#include "src/filters/Filter.h"

namespace TovixGDI {

class PictureRequest : public ReadRequest {
public:
    using ReadRequest::ReadRequest;
    using ReadRequest::Refuse;

    std::nullptr_t Refuse(const CString& path) const { return Refuse(path, WhyUnreadable(path)); }
    std::nullptr_t Refuse(Filter::Bytes file) const { return Refuse({}, WhyUnreadable(file)); }

    // By a reader of one format alone, who knows the cause unless the file cannot be read at all
    std::nullptr_t RefuseContent(const CString& path, const std::string& cause) const {
        return Refuse(path, WhyUnreadable(path, cause));
    }
    std::nullptr_t RefuseContent(Filter::Bytes file, const std::string& cause) const {
        return Refuse({}, WhyUnreadable(file, cause));
    }

    static constexpr const char* overLimit = "it has more pixels than the host allows";
    static constexpr const char* noPicture = "its PostScript gives no picture";
    static std::string           WhyUndecodable(const ImageInfo&); // though its head is sound

    using ReadRequest::FindName;

private:
    static std::string WhyUnreadable(const CString& path, const std::string& knownCause = {});
    static std::string WhyUnreadable(Filter::Bytes, const std::string& knownCause = {});
};

// The same for saving. The outermost request names the picture, and the first cause is told. A file that
// cannot be written is not refused here: CFile tells that.
class SaveRequest {
public:
    explicit SaveRequest(const CString& path = {});
    SaveRequest(const SaveRequest&) = delete;
    ~SaveRequest();

    static bool Refuse(const std::string& cause); // false
    static void TellLoss(const std::string& loss);

    static constexpr const char* noPixels = "it has no pixels";

private:
    static CString GetName(); // of the outermost

    CString name;
    bool    told = false;

    static thread_local SaveRequest* outermost;
};

} // namespace TovixGDI
