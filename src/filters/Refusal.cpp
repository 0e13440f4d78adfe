#include "src/filters/Refusal.h"

#include "platform/base/Verify.h"
#include "platform/codecs/Codec.h"
#include "platform/common/Memory.h"
#include "platform/objects/File.h"
#include "platform/objects/FileName.h"
#include "platform/postscript/Interpreter.h"

namespace TovixGDI {

using TovixIMG::Codec;

namespace {

constexpr const char* damagedOrRare = "it is damaged, or of a kind that is not read";

} // namespace

std::nullptr_t PictureRequest::Refuse(const CString& name, const std::string& cause) const {
    if (!outer)
        TCTraceError(FormatA("%s is not imported: %s", NameOf(name), cancelled ? "it was cancelled" : cause));
    return nullptr;
}

void PictureRequest::TellLoss(const CString& name, const std::string& loss) {
    TCTraceError(FormatA("%s is not imported whole: %s", NameOf(name), loss));
}

std::string PictureRequest::NameOf(const CString& name) {
    const PictureRequest* request = name.empty() ? innermost : nullptr;
    while (request && request->subject.empty())
        request = request->outer;
    const CString& found = request ? request->subject : name;
    return found.empty() ? "A picture" : ToUtf8(found);
}

std::string PictureRequest::WhyUnreadable(Filter::Bytes file) {
    const Codec* const codec = Codec::Recognise(file);
    if (const auto image = codec ? codec->Probe(file) : std::nullopt) {
        ImageInfo info;
        static_cast<TovixIMG::ImportLib::Info&>(info) = *image;
        info.format                                   = codec->GetFormat().id;
        return WhyUndecodable(info);
    }
    if (file.empty())
        return "it is empty";
    const bool isPostScript = !TovixPostScript::FindProgram(file).empty();
    return codec ? damagedOrRare : isPostScript ? noPicture : "its format is unknown, or it is damaged";
}

std::string PictureRequest::WhyUnreadable(const CString& path, const std::string& knownCause) try {
    const TCFileName name(path);
    if (!name.Exists())
        return "there is no such file";
    if (!name.IsRegularFile())
        return "it is no regular file";
    const CString extension = name.GetExt();
    if (CompareNoCase(extension, u"wmf") == 0)
        return "it is a Windows metafile, which a MetafileResource reads";
    if (CompareNoCase(extension, u"emf") == 0)
        return "it is an enhanced metafile, which an EnhMetafileResource reads";

    CFile             file;
    std::vector<BYTE> head(4096);
    if (!file.Open(path, CFile::modeRead))
        return "it cannot be opened";
    head.resize(file.Read(head.data(), head.size()));
    return head.empty() || knownCause.empty() ? WhyUnreadable(Filter::Bytes(head)) : knownCause;
} catch (const CFileException&) {
    return "it cannot be read";
}

std::string PictureRequest::WhyUndecodable(const ImageInfo& image) {
    if (!MemoryManager::ManagedAllocate(size_t(4) * image.width * image.height))
        return FormatA("there is no memory for its %d x %d pixels", image.width, image.height);
    return Codec::Find(image.format) ? damagedOrRare
                                     : "it is damaged, or the program that reads it is not installed";
}

} // namespace TovixGDI
