#include "src/photoeditor/FlatPicture.h"

#include "platform/codecs/Codec.h"
#include "platform/objects/Archive.h"
#include "platform/objects/CompressionArchive.h"
#include "platform/objects/FFStorage.h"
#include "src/bitmaps/PictureCodecs.h"
#include "src/filters/FilterManager.h"

namespace TovixGDI {

namespace {

Filter::RawData Extract(TCCompressionArchive& archive, const char* member, size_t most) {
    return most == SIZE_MAX ? archive.Extract(member) : archive.ExtractHead(member, most);
}

} // namespace

Filter::RawData ExtractMember(Filter::Bytes document, const char* member, size_t most) {
    if (document.empty() || document[0] != 'P') // every unknown file comes here, and would be copied
        return nullptr;
    CMemFile             file(document.data(), document.size());
    TCCompressionArchive archive;
    return archive.OpenIfArchive(&file) ? Extract(archive, member, most) : nullptr;
}

Filter::RawData ExtractMember(const CString& path, const char* member, size_t most) {
    TCCompressionArchive archive;
    return archive.OpenIfArchive(path) ? Extract(archive, member, most) : nullptr;
}

// A schema, and a bitmap as archives hold it
Filter::RawData ExtractFlatStream(Filter::Bytes document) try {
    TCFFStorage storage;
    const auto  stream = storage.Open(document) ? storage.ReadStream("Flat") : std::nullopt;
    if (!stream)
        return nullptr;
    CMemFile file(stream->data(), stream->size());
    CArchive archive(&file, CArchive::load);
    int      schema = 0;
    TCFF::SerializeSchema(archive, schema);
    return Kernel::MakePtr<Kernel::RefRawData>(ReadArchivedPicture(archive).file);
} catch (const CException&) {
    return nullptr;
}

Kernel::CPtr<CBitmap> DecodeFlat(const Filter::RawData& file, const GUID& format) {
    // Not through the manager, which would offer a document inside a document to this filter again, without
    // end
    return file ? IPictureCodecs::BuiltIn().Load(file->GetBytes(), format, 0) : nullptr;
}

bool ProbeFlat(const Filter::RawData& file, ImageInfo& image) {
    const TovixIMG::Codec* const codec = file ? TovixIMG::Codec::Recognise(file->GetBytes()) : nullptr;
    const auto                   found = codec ? codec->Probe(file->GetBytes()) : std::nullopt;
    if (!found)
        return false;
    static_cast<TovixIMG::ImportLib::Info&>(image) = *found;
    image.format                                   = FormatId::Lumvex;
    return true;
}

} // namespace TovixGDI
