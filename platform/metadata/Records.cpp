#include "platform/metadata/Records.h"

#include "platform/base/ByteReader.h"
#include "platform/base/Text.h"
#include "platform/codecs/Directory.h"
#include "platform/codecs/PhotoshopResources.h"
#include "platform/metadata/JpegSegments.h"

#include <libexif/exif-format.h>
#include <libexif/exif-tag.h>

#include <algorithm>
#include <bit>

namespace ImageMetaData {

using TovixIMG::Directory;

namespace {

std::string_view AsText(Bytes bytes) { return {reinterpret_cast<const char*>(bytes.data()), bytes.size()}; }

// A JPEG file may spread its resources over several segments.
std::vector<BYTE> FindResource(Bytes file, int wanted) {
    constexpr WORD tiffResources = 34377;

    std::vector<BYTE> joined, found;
    for (const JpegSegment& segment : ListJpegSegments(file).value_or(std::vector<JpegSegment>()))
        if (const auto part = segment.GetContent(JpegSegment::App13, "Photoshop 3.0"))
            joined.insert(joined.end(), part->begin(), part->end());
    const Directory directory(file);
    for (const Bytes resources :
         {Bytes(joined), TovixIMG::GetPsdResources(file), directory.GetBytes(tiffResources)})
        TovixIMG::ForEachResource(resources, [&](int id, std::string_view, Bytes data) {
            if (id == wanted && found.empty())
                found.assign(data.begin(), data.end());
        });
    return found;
}

// EXIF

bool IsRational(DWORD type) { return type == EXIF_FORMAT_RATIONAL || type == EXIF_FORMAT_SRATIONAL; }

int64_t ToWhole(const Directory& directory, DWORD type, Bytes value) {
    const DWORD number = directory.ToNumber(value);
    return type == EXIF_FORMAT_SBYTE                                    ? int8_t(number)
           : type == EXIF_FORMAT_SSHORT                                 ? int16_t(number)
           : type == EXIF_FORMAT_SLONG || type == EXIF_FORMAT_SRATIONAL ? int32_t(number)
                                                                        : int64_t(number);
}

std::string Print(const Directory& directory, DWORD type, Bytes value) {
    if (IsRational(type))
        return FormatA("%d/%d", ToWhole(directory, type, value.first(4)),
                       ToWhole(directory, type, value.last(4)));
    if (type == EXIF_FORMAT_FLOAT)
        return FormatA("%g", std::bit_cast<float>(directory.ToNumber(value)));
    if (type != EXIF_FORMAT_DOUBLE)
        return std::to_string(ToWhole(directory, type, value));
    constexpr BYTE one[]     = {0, 1};
    const bool     highFirst = directory.ToNumber(one) == 1;
    const uint64_t first = directory.ToNumber(value.first(4)), second = directory.ToNumber(value.last(4));
    return FormatA("%g", std::bit_cast<double>(highFirst ? first << 32 | second : second << 32 | first));
}

ExifRecord MakeRecord(const Directory& directory, const Directory::Entry& entry, const char* group,
                      ExifIfd ifd) {
    const char* name = exif_tag_get_name_in_ifd(ExifTag(entry.tag), ifd);
    ExifRecord  record;
    record.key = name ? Format(u"Exif.%s.%s", group, name) : Format(u"Exif.%s.0x%04x", group, entry.tag);

    std::string text;
    if (entry.type == EXIF_FORMAT_ASCII)
        text.assign(entry.values.begin(), std::ranges::find(entry.values, 0));
    else
        for (size_t at = 0; at < entry.values.size(); at += entry.bytesEach)
            text += (at ? " " : "") + Print(directory, entry.type, entry.values.subspan(at, entry.bytesEach));
    record.text = FromUtf8(text);

    if (IsRational(entry.type)) {
        const auto part = [&](size_t at) {
            return ToWhole(directory, entry.type, entry.values.subspan(at, 4));
        };
        const int64_t divisor = entry.values.empty() ? 0 : part(4);
        record.rational       = divisor ? double(part(0)) / divisor : 0;
    }
    return record;
}

} // namespace

std::vector<ExifRecord> ReadExifRecords(Bytes file) {
    constexpr int exifResource = 1058;

    const std::vector<BYTE> resource = FindResource(file, exifResource);
    Bytes                   block    = TovixIMG::GetPsdResources(file).empty() ? file : resource;
    if (const Bytes chunk = TovixIMG::FindPngExif(file); !chunk.empty())
        block = chunk;
    for (const JpegSegment& segment : ListJpegSegments(file).value_or(std::vector<JpegSegment>()))
        if (const auto content = segment.GetContent(JpegSegment::App1, std::string_view("Exif", 5))) {
            block = *content;
            break;
        }

    std::vector<ExifRecord> records;
    size_t                  allowance = block.size(); // all entries may name the same bytes
    const auto              add       = [&](const Directory& directory, const char* group, ExifIfd ifd) {
        for (const Directory::Entry& entry : directory.GetEntries())
            if (entry.values.size() <= allowance) {
                allowance -= entry.values.size();
                records.push_back(MakeRecord(directory, entry, group, ifd));
            }
    };
    const Directory main(block), photo = main.Child(EXIF_TAG_EXIF_IFD_POINTER);
    add(main, "Image", EXIF_IFD_0);
    add(photo, "Photo", EXIF_IFD_EXIF);
    add(photo.Child(EXIF_TAG_INTEROPERABILITY_IFD_POINTER), "Iop", EXIF_IFD_INTEROPERABILITY);
    add(main.Child(EXIF_TAG_GPS_INFO_IFD_POINTER), "GPSInfo", EXIF_IFD_GPS);
    return records;
}

// A record is 0x1C, its two numbers, a length and the data. A length with its top bit set counts the bytes of
// the real one.
CStringArray ReadIptcKeywords(Bytes file) {
    constexpr int iptcResource = 1028, characterSet = 1 << 8 | 90, keyword = 2 << 8 | 25;

    const std::vector<BYTE> resource = FindResource(file, iptcResource);
    const Bytes             tagged   = Directory(file).GetBytes(EXIF_TAG_IPTC_NAA);
    ByteReader              in(tagged.empty() ? resource : tagged);
    CStringArray            keywords;
    for (bool isUtf8 = false; in.U8() == 0x1C;) {
        const int kind   = in.BigU16();
        size_t    length = in.BigU16();
        if (length & 0x8000)
            for (const BYTE digit : in.Block(std::exchange(length, 0) & 0x7FFF))
                length = length << 8 | digit;
        const std::string_view data = AsText(in.Block(length));
        if (kind == characterSet)
            isUtf8 = data == "\x1B%G";
        else if (kind == keyword && !in.IsBad())
            keywords.push_back(isUtf8 ? FromUtf8(data) : FromCodePage(data, 1252));
    }
    return keywords;
}

} // namespace ImageMetaData
