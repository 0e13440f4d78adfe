#include "platform/objects/FFSummaryInfo.h"

#include "platform/base/ByteReader.h"
#include "platform/base/ByteWriter.h"
#include "platform/base/Text.h"

#include <algorithm>
#include <cstring>
#include <ctime>

namespace {

constexpr const char* streamName = "\005SummaryInformation";
constexpr GUID summarySection{0xF29F85E0, 0x4FF9, 0x1068, {0xAB, 0x91, 0x08, 0x00, 0x2B, 0x27, 0xB3, 0xD9}};

constexpr WORD   byteOrderMark = 0xFFFE;
constexpr size_t setHeadSize   = 24; // before the number of sections
constexpr DWORD  codePageId = 1, revisionId = 9, pagesId = 14;
constexpr int    utf16Page = 1200, utf8Page = 65001;

constexpr int32_t clipboardFormatFollows = -1;

// File times count tenths of a microsecond from 1601.
constexpr int64_t ticksPerSecond = 10'000'000, secondsBefore1970 = 11'644'473'600;

constexpr std::pair<DWORD, CString TCFFSummaryInfo::*> texts[] = {
    {2, &TCFFSummaryInfo::title},    {3, &TCFFSummaryInfo::subject},  {4, &TCFFSummaryInfo::author},
    {5, &TCFFSummaryInfo::keywords}, {6, &TCFFSummaryInfo::comments}, {8, &TCFFSummaryInfo::lastAuthor},
    {18, &TCFFSummaryInfo::appName}};

constexpr std::pair<DWORD, CTime TCFFSummaryInfo::*> times[] = {
    {11, &TCFFSummaryInfo::printed}, {12, &TCFFSummaryInfo::created}, {13, &TCFFSummaryInfo::saved}};

// The units behind a count of them
std::optional<std::span<const BYTE>> TakeCounted(std::span<const BYTE> value, size_t unit) {
    ByteReader   in(value);
    const size_t size  = in.U32() * unit;
    const BYTE*  bytes = in.Take(size);
    return in.IsBad() ? std::nullopt : std::optional(std::span(bytes, size));
}

CString FromUtf16(std::span<const BYTE> bytes) {
    CString text;
    for (ByteReader in(bytes); in.Left() >= 2;)
        text += in.U16();
    return text;
}

} // namespace

void TCPropertySection::Set(DWORD id, DWORD type, std::span<const BYTE> data) {
    values[id] = std::move(ByteWriter().U32(type).Bytes(data).PadTo(4).bytes);
}

void TCPropertySection::SetNumber(DWORD id, int32_t number) { Set(id, Long, ByteWriter().U32(number).bytes); }

void TCPropertySection::SetText(DWORD id, const CString& text) {
    const std::string utf8 = ToUtf8(text);
    const std::span   withEnd(reinterpret_cast<const BYTE*>(utf8.c_str()), utf8.size() + 1);
    Set(id, NarrowText, ByteWriter().U32(withEnd.size()).Bytes(withEnd).bytes);
}

void TCPropertySection::SetTime(DWORD id, CTime time) {
    const int64_t ticks =
        (std::clamp(time, -secondsBefore1970, INT64_MAX / ticksPerSecond - secondsBefore1970) +
         secondsBefore1970) *
        ticksPerSecond;
    Set(id, FileTime, ByteWriter().U32(ticks).U32(ticks >> 32).bytes);
}

void TCPropertySection::SetClipData(DWORD id, int32_t format, std::span<const BYTE> data) {
    Set(id, ClipData,
        ByteWriter().U32(data.size() + 8).U32(clipboardFormatFollows).U32(format).Bytes(data).bytes);
}

std::span<const BYTE> TCPropertySection::Find(DWORD id, DWORD type) const {
    const auto found = values.find(id);
    if (found == values.end() || found->second.size() < 4 || ByteReader(found->second).U16() != type)
        return {};
    return std::span(found->second).subspan(4);
}

std::span<const BYTE> TCPropertySection::GetBlob(DWORD id) const {
    return TakeCounted(Find(id, Blob), 1).value_or(std::span<const BYTE>());
}

std::optional<int32_t> TCPropertySection::GetNumber(DWORD id) const {
    for (const Type type : {Long, Unsigned})
        if (ByteReader in(Find(id, type)); in.Left() >= 4)
            return in.I32();
    if (ByteReader in(Find(id, Short)); in.Left() >= 2)
        return in.I16();
    return {};
}

std::optional<CString> TCPropertySection::GetText(DWORD id) const {
    const int page = WORD(GetNumber(codePageId).value_or(0));
    CString   text;
    if (const auto wide = TakeCounted(Find(id, WideText), 2))
        text = FromUtf16(*wide);
    else if (const auto bytes = TakeCounted(Find(id, NarrowText), 1))
        text = page == utf16Page ? FromUtf16(*bytes)
                                 : FromCodePage(std::string(bytes->begin(), bytes->end()), page);
    else
        return {};
    return text.substr(0, text.find(u'\0'));
}

std::optional<CTime> TCPropertySection::GetTime(DWORD id) const {
    ByteReader     in(Find(id, FileTime));
    const uint64_t low = in.U32(), ticks = uint64_t(in.U32()) << 32 | low;
    if (in.IsBad() || ticks == 0)
        return {};
    return CTime(ticks / ticksPerSecond) - secondsBefore1970;
}

std::span<const BYTE> TCPropertySection::GetClipData(DWORD id, int32_t& format) const {
    const auto block = TakeCounted(Find(id, ClipData), 1).value_or(std::span<const BYTE>());
    ByteReader in(block);
    if (in.Left() < 8 || in.I32() != clipboardFormatFollows)
        return {};
    format = in.I32();
    return block.subspan(8);
}

std::vector<BYTE> TCPropertySection::Write(const GUID& section) const {
    TCPropertySection all = *this;
    all.Set(codePageId, Short, ByteWriter().U16(utf8Page).bytes);

    const size_t firstValue = 8 + 8 * all.values.size();
    ByteWriter   index, body;
    for (const auto& [id, value] : all.values) {
        index.U32(id).U32(firstValue + body.bytes.size());
        body.Bytes(value).PadTo(4);
    }

    constexpr DWORD writingSystem = 0x00020006;
    ByteWriter      out;
    out.U16(byteOrderMark).U16(0).U32(writingSystem).Zeros(sizeof(GUID)).U32(1);
    out.U32(section.a).U16(section.b).U16(section.c).Bytes(section.d).U32(setHeadSize + 8 + sizeof(GUID));
    out.U32(firstValue + body.bytes.size()).U32(all.values.size()).Bytes(index.bytes).Bytes(body.bytes);
    return std::move(out.bytes);
}

bool TCPropertySection::Read(std::span<const BYTE> set, const GUID& section) {
    ByteReader in(set);
    if (in.U16() != byteOrderMark || !in.Take(setHeadSize - 2))
        return false;
    size_t start = 0;
    for (DWORD sections = in.U32(); sections && !start; --sections) {
        const BYTE* name   = in.Take(sizeof(GUID));
        const DWORD offset = in.U32();
        if (in.IsBad())
            return false;
        start = std::memcmp(name, &section, sizeof section) ? 0 : offset;
    }
    if (!start || start >= set.size())
        return false;

    // A value reaches up to the next one, so no byte is kept twice however the offsets lie.
    const std::span<const BYTE> bytes = set.subspan(start);
    ByteReader                  index(bytes);
    const DWORD                 count = (index.U32(), index.U32());
    if (!index.Room(count, 8))
        return false;
    std::map<size_t, DWORD> idsByOffset;
    for (DWORD i = 0; i < count; ++i)
        if (const DWORD id = index.U32(), offset = index.U32(); offset < bytes.size())
            idsByOffset.emplace(offset, id);

    values.clear();
    size_t end = bytes.size();
    for (auto entry = idsByOffset.rbegin(); entry != idsByOffset.rend(); end = entry++->first)
        values[entry->second].assign(bytes.begin() + entry->first, bytes.begin() + end);
    return true;
}

void TCFFSummaryInfo::SetCreationTime() { created = std::time(nullptr); }

bool TCFFSummaryInfo::ReadFromStorage(TCFFStorage& storage) {
    const auto        stream = storage.ReadStream(streamName);
    TCPropertySection section;
    if (!stream || !section.Read(*stream, summarySection))
        return false;
    ReInit();
    for (const auto& [id, member] : texts)
        this->*member = section.GetText(id).value_or(CString());
    for (const auto& [id, member] : times)
        this->*member = section.GetTime(id).value_or(0);
    pages    = section.GetNumber(pagesId).value_or(1);
    revision = std::max(TCParseStringList(section.GetText(revisionId).value_or(CString())).GetNextLong(), 0);

    int32_t format = 0;
    if (const std::span<const BYTE> data = section.GetClipData(thumbnailId, format); !data.empty())
        LoadImagePreview(format, data);
    return true;
}

bool TCFFSummaryInfo::WriteToStorage(TCFFStorage& storage) const {
    TCPropertySection section;
    for (const auto& [id, member] : texts)
        if (!(this->*member).empty())
            section.SetText(id, this->*member);
    for (const auto& [id, member] : times)
        if (this->*member)
            section.SetTime(id, this->*member);
    section.SetNumber(pagesId, pages);
    section.SetText(revisionId, Format(u"%d", revision));
    WriteThumbNail(&section);
    return storage.WriteStream(streamName, section.Write(summarySection));
}

void TCFFSummaryInfo::WriteThumbNail(TCPropertySection* section) const {
    if (!preview.empty())
        section->SetClipData(thumbnailId, previewFormat, preview);
}

void TCFFSummaryInfo::LoadImagePreview(int32_t format, std::span<const BYTE> data) {
    previewFormat = format;
    preview.assign(data.begin(), data.end());
}
