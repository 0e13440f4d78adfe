#include "platform/codecs/InstalledCodecs.h"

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

std::optional<Description> Find(const GUID& id) {
    Table&                table = Table::Instance();
    const std::lock_guard lock(table.mutex);
    const auto            found = std::ranges::find(table.rows, id, &Description::id);
    return found == table.rows.end() ? std::nullopt : std::optional(*found);
}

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

bool LibWIC::GetInfo(const GUID& id, const Source& file, ImportLib::Info& info) {
    const auto row   = Find(id);
    const auto found = row ? row->codec->Probe(file) : std::nullopt;
    info             = found.value_or(info);
    return found.has_value();
}

bool LibWIC::Load(const GUID& id, const Source& file, Bitmap* bitmap,
                  const ImportLib::ImportOptions& options) {
    const auto row = Find(id);
    return row && LoadBitmap(*row->codec, file, bitmap, options);
}

bool LibWIC::LoadPreview(const GUID& id, const Source& file, Bitmaps& frames,
                         const ImportLib::ImportOptions& options) {
    const auto row = Find(id);
    return row && LoadFrames(*row->codec, file, frames, options);
}

bool LibWIC::Save(const GUID& id, const Bitmap* bitmap, RawData& file, ImportLib::ExportOptions options) {
    const auto row = Find(id);
    if (row)
        options.compression = row->GetCompression(options.compression);
    file = row && bitmap ? row->codec->Encode(PictureOf(*bitmap), options) : nullptr;
    return file != nullptr;
}

bool LibWIC::Save(const GUID& id, const Bitmap* bitmap, const CString& path,
                  const ImportLib::ExportOptions& options) {
    RawData file;
    return Save(id, bitmap, file, options) && SaveFile(file, path);
}

} // namespace TovixIMG
