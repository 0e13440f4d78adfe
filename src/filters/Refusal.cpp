/*
 * Puts into words why a picture could not be read, and logs why one could not be saved. For
 * reading, the bytes are tested step by step, from an empty file through metafiles and known
 * codecs to PostScript, and the first test that fits gives the cause. For saving, the outermost
 * SaveRequest of a thread supplies the name and remembers whether a cause has been told.
 */
#include "src/filters/Refusal.h"

#include "platform/base/Text.h"
#include "platform/codecs/Codec.h"
#include "platform/objects/FileHead.h"
#include "platform/postscript/Interpreter.h"
#include "src/filters/FormatIds.h"
#include "src/winmetafile/EnhMetafile.h"
#include "src/winmetafile/Metafile.h"

#include <new>

namespace TovixGDI {

using TovixIMG::Codec;

namespace {

constexpr const char* damagedOrRare = "it is damaged, or of a kind that is not read";

// What kept another program from drawing it, or else the cause
std::string WhyUndrawn(const char* cause) {
    const auto* const helpers = ReadRequest::GetHelpers();
    return helpers && !helpers->failure.empty() ? helpers->failure : cause;
}

} // namespace

std::string PictureRequest::WhyUnreadable(Filter::Bytes file, const std::string& knownCause) {
    if (file.empty())
        return "it is empty";
    // Metafiles come before the known cause, because a sound one was merely given to the wrong
    // reader and the message can name the right one. One that is recognised but does not open
    // falls through to the damaged case.
    const bool isEnhanced = CEnhMetafile::IsEnhMetafile(file);
    if (isEnhanced && TovixDC::OpenEmf({file.begin(), file.end()}))
        return "it is an enhanced metafile, which an EnhMetafileResource reads";
    if (!isEnhanced && CMetafile::IsMetafile(file) && CMetafile().FromMemory(file))
        return "it is a Windows metafile, which a MetafileResource reads";
    if (isEnhanced || CMetafile::IsMetafile(file))
        return "it is a damaged Windows metafile";
    if (!knownCause.empty())
        return knownCause;

    const Codec* const codec = Codec::Recognise(file);
    if (const auto image = codec ? codec->Probe(file) : std::nullopt) {
        ImageInfo info;
        // The cast assigns only the base part that Probe delivers. The format is set separately,
        // as WhyUndecodable uses it to find the codec again.
        static_cast<TovixIMG::ImportLib::Info&>(info) = *image;
        info.format                                   = codec->GetFormat().id;
        return WhyUndecodable(info);
    }
    const bool isPostScript = !TovixPostScript::FindProgram(file).empty();
    return codec          ? damagedOrRare
           : isPostScript ? noPicture
                          : WhyUndrawn("its format is unknown, or it is damaged");
}

std::string PictureRequest::WhyUnreadable(const CString& path, const std::string& knownCause) {
    // The leading colons pick the free function; without them the class's own overloads would be
    // found.
    if (const std::string cause = ::WhyUnreadable(path); !cause.empty())
        return cause;
    const bool isMetafile = CMetafile::IsMetafile(path) || CEnhMetafile::IsEnhMetafile(path);
    const auto whole = isMetafile ? Kernel::RefRawData::Load(path) : nullptr; // its head does not tell damage
    // If the whole file cannot be loaded, its first 4096 bytes have to do.
    return whole ? WhyUnreadable(whole->GetBytes(), knownCause)
                 : WhyUnreadable(ReadFileHead(path, 4096), knownCause);
}

std::string PictureRequest::WhyUndecodable(const ImageInfo& image) {
    if (image.format == FormatId::Eps)
        return noPicture;
    // Widened before multiplying: 50000 x 50000 is 2,500,000,000, too much for an int. The trial
    // allocation below asks for four bytes per pixel and frees them at once.
    const int64_t pixels = int64_t(image.width) * image.height;
    if (Codec::Find(image.format) && pixels > Codec::GetPixelLimit())
        return FormatA("it is too large, with %d x %d pixels", image.width, image.height);
    // Asked without the memory manager: its head may be wrong, and sound pictures would make room for it.
    if (!std::unique_ptr<BYTE[]>(new (std::nothrow) BYTE[4 * pixels]))
        return FormatA("there is no memory for its %d x %d pixels", image.width, image.height);
    return Codec::Find(image.format)
               ? damagedOrRare
               : WhyUndrawn("it is damaged, or the program that reads it is not installed");
}

// One for each thread, so saves that run side by side do not take each other's names.
thread_local SaveRequest* SaveRequest::outermost = nullptr;

SaveRequest::SaveRequest(const CString& path) : name(path) {
    // A nested request leaves the outer one in place, so its own name is not used.
    if (!outermost)
        outermost = this;
}

SaveRequest::~SaveRequest() {
    // Only the request that claimed the place clears it; an inner one that ends must not.
    if (outermost == this)
        outermost = nullptr;
}

CString SaveRequest::GetName() { return outermost ? outermost->name : CString(); }

bool SaveRequest::Refuse(const std::string& cause) {
    // The exchange marks the cause as told and returns the earlier state, so later causes stay
    // silent. With no request alive, each cause is logged, under an empty name.
    if (!outermost || !std::exchange(outermost->told, true))
        LogFailure(GetName(), "A picture", "is not saved", cause);
    return false;
}

void SaveRequest::TellLoss(const std::string& loss) {
    // Does not look at told, so several losses are each logged.
    LogFailure(GetName(), "A picture", "is not saved whole", loss);
}

} // namespace TovixGDI
