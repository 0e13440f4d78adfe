#include "platform/metadata/Records.h"
#include "platform/metadata/XmpMetaData.h"
#include "src/filters/FormatIds.h"
#include "src/resources/DocResource.h"

// DocResource: keywords and camera data

namespace TovixGDI {

using ImageMetaData::XmpMetaData;
using Kernel::RefRawData;

bool DocResource::SupportsXmpTags() const { return format == FormatId::Jpeg; }

DocResource::RawData DocResource::GetTaggedFile() const {
    return embedded ? original.GetBlock() : RefRawData::Load(fileName);
}

CStringArray DocResource::GetXmpTags() const {
    const RawData file = GetTaggedFile();
    const auto    data = file ? XmpMetaData::FromJpeg(file->GetBytes()) : nullptr;
    return data ? data->GetTags() : CStringArray();
}

bool DocResource::SetXmpTags(const CStringArray& tags) {
    const RawData file = GetTaggedFile();
    const auto    data = file ? XmpMetaData::FromJpeg(file->GetBytes()) : nullptr;
    if (!data)
        return false;
    data->SetTags(tags);
    const RawData tagged = data->IntoJpeg(file->GetBytes());
    if (!tagged ||
        !(embedded ? SetResourceData(tagged) : fileName.Save(tagged->GetData(), tagged->GetSize())))
        return false;
    UpdateLastModifiedTime();
    return true;
}

CStringArray DocResource::GetIptcKeywordTags() const {
    const RawData file = RefRawData::Load(fileName);
    return file ? ImageMetaData::ReadIptcKeywords(file->GetBytes()) : CStringArray();
}

CStringArray DocResource::GetExifTags() const {
    CStringArray tags;
    if (const RawData file = RefRawData::Load(fileName))
        for (const auto& [key, text, rational] : ImageMetaData::ReadExifRecords(file->GetBytes()))
            tags.push_back(key + u'\t' + (rational ? Format(u"%.2f", *rational) : text));
    return tags;
}

} // namespace TovixGDI
