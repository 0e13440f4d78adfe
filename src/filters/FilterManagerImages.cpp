/*
 * Connects the manager with code that knows pictures only through the IPictureCodecs interface,
 * and stores pictures in properties and archives. Filters passes each call to the published
 * manager, or to the built-in codecs without one; CodecsFirst prefers the built-in codecs and
 * falls back on Filters. The property and archive methods use Filters directly, so there a
 * published manager decides. Exchange is the common path of both SerializeImage methods, for
 * writing as for reading.
 */
#include "platform/base/Text.h"
#include "platform/base/Verify.h"
#include "platform/codecs/Codec.h"
#include "platform/objects/Archive.h"
#include "platform/objects/ClassProperty.h"
#include "src/bitmaps/ImageProperty.h"
#include "src/bitmaps/PictureCodecs.h"
#include "src/filters/FilterCodecs.h"
#include "src/filters/FilterManager.h"

namespace TovixGDI {

using Kernel::CPtr;
using TovixIMG::Codec;
using RawData = Filter::RawData;

namespace {

// The published manager; without one the built-in codecs
class Filters : public IPictureCodecs {
public:
    // The manager is fetched anew in every call, so one object stays usable when a manager is
    // published or withdrawn later. The "false" lets other filters try when the named format
    // fails.
    CPtr<CBitmap> Load(Filter::Bytes file, const GUID& format, int subsampling) const override {
        FilterManager* const manager = FilterManager::GetInstance();
        return manager ? manager->Load(file, format, false, subsampling)
                       : BuiltIn().Load(file, format, subsampling);
    }

    RawData Save(const CBitmap& bitmap, const GUID& format, int compression,
                 int bitsPerPixel) const override {
        FilterManager* const manager = FilterManager::GetInstance();
        if (!manager)
            return BuiltIn().Save(bitmap, format, compression, bitsPerPixel);
        RawData file;
        // The manager takes the bits a pixel before the compression, this interface the other way
        // round. Both are int, so the compiler would not notice a swap. A failed save gives null,
        // whatever is in the file by then.
        return manager->Save(&bitmap, file, format, bitsPerPixel, compression, false) ? file : nullptr;
    }

    bool CanSubsample(const GUID& format) const override {
        return FilterManager::IsSubsamplingFormat(format);
    }

    std::string GetExtension(const GUID& format) const override {
        const FilterManager* const manager = FilterManager::GetInstance();
        return manager ? ToUtf8(manager->GetExtensionFromGuid(format)) : BuiltIn().GetExtension(format);
    }

    GUID GetFormat(const CString& extension) const override {
        const FilterManager* const manager = FilterManager::GetInstance();
        return manager ? manager->GetGuidFromExtn(extension) : BuiltIn().GetFormat(extension);
    }
};

class CodecsFirst : public IPictureCodecs {
public:
    CPtr<CBitmap> Load(Filter::Bytes file, const GUID& format, int subsampling) const override {
        // The bytes count before the named format: a file that the codecs recognise goes to them
        // even under another GUID. Only otherwise does the format choose.
        return (Codec::Recognise(file) ? BuiltIn() : For(format)).Load(file, format, subsampling);
    }

    RawData Save(const CBitmap& bitmap, const GUID& format, int compression,
                 int bitsPerPixel) const override {
        return For(format).Save(bitmap, format, compression, bitsPerPixel);
    }

    bool        CanSubsample(const GUID& format) const override { return For(format).CanSubsample(format); }
    std::string GetExtension(const GUID& format) const override { return For(format).GetExtension(format); }

    GUID GetFormat(const CString& extension) const override {
        const GUID format = BuiltIn().GetFormat(extension);
        // A null GUID means that the codecs don't know the extension, and the filters are asked.
        return format ? format : filters.GetFormat(extension);
    }

private:
    // Gives a reference that may point to the member below, so it must not outlive this object.
    const IPictureCodecs& For(const GUID& format) const { return Codec::Find(format) ? BuiltIn() : filters; }

    Filters filters;
};

// Writes or reads one picture as a block of file data, by the archive's direction. The result is
// null when storing, and "stored" is ignored when loading.
FilterManager::LtBitmap Exchange(CArchive& archive, const CBitmap* stored, const GUID& format,
                                 int bitsPerPixel, int compression) {
    RawData file =
        archive.IsStoring() && stored ? Filters().Save(*stored, format, compression, bitsPerPixel) : nullptr;
    // When storing, an empty block stands for a missing bitmap or a failed save, so that the
    // reader still finds a block and answers null for its size of 0. When loading, this is the
    // object that Serialize fills.
    if (!file)
        file = Kernel::MakePtr<Kernel::RefRawData>(0);
    file->Serialize(archive);
    if (archive.IsStoring() || file->GetSize() == 0)
        return nullptr;
    return AsLtBitmap(Filters().Load({file->GetData(), file->GetSize()}, format, 0));
}

} // namespace

// One shared object for the whole process, created on the first call.
const IPictureCodecs& CodecsThenFilters() {
    static const CodecsFirst codecs;
    return codecs;
}

bool FilterManager::AddImageProperty(IClassProperty* node, const char* name, const CBitmap* bitmap,
                                     const GUID& format, int bitsPerPixel, int compression) {
    // The namespace has to be named, since the member of the same name hides the free function. A
    // null bitmap writes nothing and counts as a failure.
    const bool written = bitmap && TovixGDI::AddImageProperty(node, name, *bitmap, format, compression,
                                                              bitsPerPixel, Filters());
    // The node is used even when the bitmap is null, so it must not be null itself.
    return node->GetSession()->streaming ? written : TC_VERIFY(written);
}

bool FilterManager::GetImageProperty(const IClassProperty* node, const char* name, Bitmap& bitmap,
                                     const tagImportInfo* wanted) {
    // Replaces the caller's bitmap in any case, with null if none could be loaded. Without options
    // the picture is not sub-sampled.
    bitmap = TovixGDI::GetImageProperty(node, name, wanted ? wanted->GetSubsamplingIndex() : 0, Filters());
    return bitmap != nullptr;
}

void FilterManager::SerializeImage(CArchive& archive, Bitmap& bitmap, const GUID& format, int bitsPerPixel,
                                   int compression) {
    if (const LtBitmap loaded = Exchange(archive, bitmap.get(), format, bitsPerPixel, compression);
        !archive.IsStoring())
        bitmap = loaded;
}

void FilterManager::SerializeImage(CArchive& archive, LtBitmap& bitmap, const GUID& format, int bitsPerPixel,
                                   int compression) {
    // These two values stand before the picture in this overload only, so data written by one
    // overload can't be read by the other. Their types and order must stay the same in both
    // branches, or the block after them is read from the wrong place.
    BYTE  unusedFlag   = 0;
    DWORD unusedNumber = 0;
    if (archive.IsStoring()) {
        archive << unusedFlag << unusedNumber;
        Exchange(archive, bitmap.get(), format, bitsPerPixel, compression);
    } else {
        archive >> unusedFlag >> unusedNumber;
        bitmap = Exchange(archive, nullptr, format, bitsPerPixel, compression);
    }
}

bool DebugSaveBitmap(const CBitmap* bitmap, const CString& path, int channel) {
    return bitmap && bitmap->DebugSave(path, channel);
}

} // namespace TovixGDI
