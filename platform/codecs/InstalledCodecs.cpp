#include "platform/codecs/InstalledCodecs.h"

#include "platform/codecs/Libraries.h"

#include <algorithm>
#include <mutex>

namespace TovixIMG {

namespace {

using Description = LibWIC::Description;

struct Table {
    std::mutex           mutex;
    LibWIC::Descriptions rows;

    // The library's codecs are the only ones of their containers, and go by those GUIDs.
    Table() {
        const auto add = [&](const Codec& codec, const char16_t* name, Description::Scale scale) {
            rows.push_back({&codec, codec.GetFormat().id, name, scale});
        };
        add(LibBMP::GetCodec(), u"BMP", Description::Fixed);
        add(LibPNG::GetCodec(), u"PNG", Description::Fixed);
        add(LibJPEG::GetCodec(), u"JPEG", Description::Quality);
        add(LibTiff::GetCodec(), u"TIFF", Description::TiffTypes);
        add(LibGif::GetCodec(), u"GIF", Description::Fixed);
        add(LibHDP::GetCodec(), u"HD Photo", Description::Loss);
    }

    static Table& Instance() {
        static Table table;
        return table;
    }
};

} // namespace

int Description::GetCompression(int index) const {
    using enum LibTiff::Compression;
    constexpr int              tiffTypes[] = {Uncompressed, Group3, Group4, Lzw, PackBits, Deflate};
    const std::span<const int> list = scale == TiffTypes ? std::span<const int>(tiffTypes) : compressionSteps;
    if (scale == Fixed || size_t(index) >= list.size())
        return ImportLib::ExportOptions::usualCompression;
    return scale == Loss ? 100 - list[index] : list[index];
}

void LibWIC::AddCodec(Description added) {
    Table&                table = Table::Instance();
    const std::lock_guard lock(table.mutex);
    std::erase_if(table.rows, [&](const Description& row) { return row.id == added.id; });
    if (added.codec)
        table.rows.push_back(std::move(added));
}

void LibWIC::QueryFilters(Descriptions& decoders, Descriptions& encoders, const Validator& validator) {
    std::unique_lock   lock(Table::Instance().mutex);
    const Descriptions rows = Table::Instance().rows;
    lock.unlock();
    for (const Description& row : rows) {
        if (!validator.IsValid(row.codec->GetFormat().id, row.id, true))
            continue;
        decoders.push_back(row);
        if (!row.codec->GetFormat().layouts.empty())
            encoders.push_back(row);
    }
}

int LibWIC::NumericCompressionIndex(int quality) {
    const auto distance = [&](int step) { return std::abs(int64_t(step) - quality); };
    return int(std::ranges::min_element(compressionSteps, {}, distance) - compressionSteps);
}

} // namespace TovixIMG
