/*
 * Keeps a document summary's picture thumbnail and moves the summary's fields to and from a
 * property tree. One table of fields drives both directions, with the four times stored as text
 * through SaveTime and LoadTime. Thumbnails take another road: a section of properties is written
 * by clipboard format, and LoadImagePreview turns such data back into a picture. Where no picture
 * thumbnail applies, the base class takes over.
 */
#include "src/winmetafile/SummaryInformation.h"

#include "platform/base/Text.h"
#include "platform/base/Verify.h"
#include "platform/objects/Fields.h"
#include "src/winmetafile/DiBitmap.h"
#include "src/winmetafile/Metafile.h"

#include <cstdio>
#include <ctime>

namespace TovixGDI {
namespace {

// Day/month/year hour:minute:second, in no time zone
bool SaveTime(IClassProperty* node, const char* key, const CTime& time) {
    // A time of zero means none: no attribute is written, and the call still counts as a success.
    const time_t seconds = time;
    if (std::tm parts; time && gmtime_r(&seconds, &parts))
        CP_SaveType(node, key,
                    Format(u"%d/%d/%d %d:%d:%d", parts.tm_mday, parts.tm_mon + 1,
                           int64_t(parts.tm_year) + 1900, parts.tm_hour, parts.tm_min, parts.tm_sec));
    return true;
}

// Text that is absent or malformed leaves the time at zero and is no failure, so one bad date does
// not stop the other fields from loading.
bool LoadTime(IClassProperty* node, const char* key, CTime& time) {
    CVariant value;
    std::tm  told{};
    time = 0;
    if (!node->GetAttribute(key, value) ||
        std::sscanf(value.text.c_str(), "%2d/%2d/%5d %2d:%2d:%2d", &told.tm_mday, &told.tm_mon, &told.tm_year,
                    &told.tm_hour, &told.tm_min, &told.tm_sec) != 6)
        return true;
    told.tm_mon -= 1;
    told.tm_year -= 1900;
    // For example, 31/2/2023 comes back from timegm as 3 March, so month and day differ and the
    // time stays zero. Seconds need no test of their own: 75 of them would change the minute.
    std::tm carried = told; // a day or hour that does not exist is carried over
    if (const time_t seconds = timegm(&carried);
        carried.tm_mon == told.tm_mon && carried.tm_mday == told.tm_mday && carried.tm_hour == told.tm_hour &&
        carried.tm_min == told.tm_min)
        time = seconds;
    return true;
}

const TovixFields::List<TCFFSummaryInfo>& Fields() {
    using TovixFields::Field;
    using Summary = TCFFSummaryInfo;
    static const TovixFields::List<Summary> list{
        Field(&Summary::appName, "AppName"),
        Field(&Summary::title, "Title"),
        Field(&Summary::author, "Author"),
        Field(&Summary::lastAuthor, "LastAuthor"),
        Field(&Summary::subject, "Subject"),
        Field(&Summary::keywords, "Keywords"),
        Field(&Summary::comments, "Comments"),
        Field(&Summary::revision, "Revision"),
        Field(&Summary::pages, "Pages").Default(1),
        Field(&Summary::created, "Created").Stored(SaveTime, LoadTime),
        Field(&Summary::saved, "Saved").Stored(SaveTime, LoadTime),
        Field(&Summary::printed, "Printed").Stored(SaveTime, LoadTime),
        Field(&Summary::lastPublished, "LastPublishTime").Stored(SaveTime, LoadTime)};
    return list;
}

} // namespace

TOVIX_CLASS_IMPL(CSummaryInformation, nullptr, 1)

CSummaryInformation& CSummaryInformation::operator=(const CSummaryInformation& other) {
    // Without this test, assigning a summary to itself would throw away its thumbnail.
    if (this != &other) {
        TCFFSummaryInfo::operator=(other);
        thumbnail = nullptr;
    }
    return *this;
}

void CSummaryInformation::ReInit() {
    TCFFSummaryInfo::ReInit();
    thumbnail = nullptr;
}

void CSummaryInformation::Update() {
    // The pair holds copies, not references, so both values survive ReInit.
    const std::pair kept(appName, author);
    ReInit();
    std::tie(appName, author) = kept;
    SetCreationTime();
}

void CSummaryInformation::WriteThumbNail(TCPropertySection* section) const {
    if (!thumbnail)
        return TCFFSummaryInfo::WriteThumbNail(section);
    // An empty picture writes nothing at all, not even the base class's thumbnail. The test also
    // ensures that the metafile's handle below is not null.
    if (!thumbnail->HasContent())
        return;
    if (const auto* metafile = dynamic_cast<const CMetafile*>(thumbnail.get()))
        section->SetClipData(thumbnailId, CF_METAFILEPICT, metafile->GetHandle()->bytes);
    else if (const auto* dib = dynamic_cast<const CDiBitmap*>(thumbnail.get()))
        section->SetClipData(thumbnailId, CF_DIB, dib->OnWhite().GetPacked());
}

void CSummaryInformation::LoadImagePreview(int32_t format, std::span<const BYTE> data) {
    if (format == CF_METAFILEPICT) {
        constexpr size_t pictureHead = 8; // other programs put the map mode and the extents first
        auto             metafile    = std::make_unique<CMetafile>();
        // The whole block is tried first and then the part from byte 8 on. If neither can be read,
        // the thumbnail from before stays.
        if (metafile->FromMemory(data) ||
            (data.size() > pictureHead && metafile->FromMemory(data.subspan(pictureHead))))
            thumbnail = std::move(metafile);
    } else if (format == CF_DIB) {
        if (auto dib = std::make_unique<CDiBitmap>(); dib->FromMemory(data, true))
            thumbnail = std::move(dib);
    } else {
        TCFFSummaryInfo::LoadImagePreview(format, data);
    }
}

void CSummaryInformation::Serialize(CArchive&) { TC_VERIFY(!"a summary has no archive form"); }
bool CSummaryInformation::GetProperties(IClassProperty* node) const { return Fields().Save(node, *this); }
bool CSummaryInformation::SetProperties(IClassProperty* node) { return Fields().Load(node, *this); }

} // namespace TovixGDI
