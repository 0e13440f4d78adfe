// Files that the filter manager recognises by their bytes, and a transparent picture exported to palettes

#include "Landscape.h"
#include "Panels.h"

#include <TovixGDI/Filters.h>

#include <algorithm>
#include <cmath>

namespace sheet {
namespace {

struct Filters : FilterManager {};

// The library only reads these four formats, so the sample writes their plainest forms itself.
class ForeignFile {
public:
    explicit ForeignFile(const CLtBitmap& source)
        : picture(source), width(source.Width()), height(source.Height()) {}

    std::vector<BYTE> Psd() {
        Big(4, {0x38425053, 0x10000, 0}).Big(2, {3}).Big(4, {height, width}).Big(2, {8, 3}).Big(14, {0});
        for (const int channel : {2, 1, 0})
            for (int y = 0; y < height; ++y)
                Row(y, {channel});
        return bytes;
    }

    std::vector<BYTE> Pcx() {
        Little(1, {10, 5, 0, 8}).Little(2, {0, 0, width - 1, height - 1}).Little(53, {0});
        Little(1, {3}).Little(2, {width}).Little(60, {0});
        for (int y = 0; y < height; ++y)
            Row(y, {2}).Row(y, {1}).Row(y, {0});
        return bytes;
    }

    std::vector<BYTE> SunRaster() {
        Big(4, {0x59A66A95, width, height, 24, 0, 1, 0, 0});
        for (int y = 0; y < height; ++y)
            Row(y, {0, 1, 2}).Big(width % 2, {0});
        return bytes;
    }

    std::vector<BYTE> Targa() {
        Little(2, {0, 2, 0, 0, 0, 0, width, height, 24});
        for (int y = height; y-- > 0;)
            Row(y, {0, 1, 2});
        return bytes;
    }

private:
    ForeignFile& Little(int size, std::initializer_list<int> numbers) {
        for (int number : numbers)
            for (int i = 0; i < size; ++i, number >>= 8)
                bytes.push_back(BYTE(number));
        return *this;
    }

    ForeignFile& Big(int size, std::initializer_list<int> numbers) {
        for (const int number : numbers) {
            Little(size, {number});
            std::reverse(bytes.end() - size, bytes.end());
        }
        return *this;
    }

    ForeignFile& Row(int y, std::initializer_list<int> channels) {
        const BYTE* row = picture.GetBits({0, y});
        for (int x = 0; x < width; ++x)
            for (const int channel : channels)
                bytes.push_back(row[3 * x + channel]);
        return *this;
    }

    const CLtBitmap&  picture;
    const int         width, height;
    std::vector<BYTE> bytes;
};

// An oval with a soft edge
CPtr<CLtBitmap> MakeVignette(const CLtBitmap& picture) {
    const auto faded = picture.Clone();
    faded->SetColourDepth(32);
    for (int y = 0; y < faded->Height(); ++y)
        for (int x = 0; x < faded->Width(); ++x) {
            const double distance = std::hypot(2.0 * x / faded->Width() - 1, 2.0 * y / faded->Height() - 1);
            faded->GetBits({x, y})[3] = BYTE(255 * std::clamp((0.96 - distance) * 5, 0.0, 1.0));
        }
    faded->SetTransparent(true);
    return faded;
}

struct Loaded {
    CPtr<CBitmap> picture;
    CString       caption;
};

std::vector<Loaded> SaveAndLoad(CSize size) {
    Filters             filters;
    std::vector<Loaded> all;
    const auto          load = [&](Filter::Bytes file, CString caption) { // without one, the filter's name
        const CPtr<CBitmap> loaded = filters.Load(file, nullptr);
        Require(loaded != nullptr, "no filter took a picture");
        if (caption.empty())
            caption = filters.ImportFilterFromGuid(loaded->GetContainerFormat())->GetDescription();
        all.push_back({loaded, caption});
    };
    const auto picture = MakeLandscape(size);
    for (const auto write :
         {&ForeignFile::Psd, &ForeignFile::Pcx, &ForeignFile::SunRaster, &ForeignFile::Targa})
        load((ForeignFile(*picture).*write)(), {});

    const auto save =
        [&](const CBitmap& bitmap, const GUID& format, int depth, int index, const CString& caption) {
        Filter::tagExportInfo settings;
        Filter::RawData       file;
        filters.DefaultExportSettings(settings, format, &bitmap, depth, index, true);
        settings.matte = gold;
        settings.SetDither(DitherType::FloydSteinberg);
        Require(filters.Save(&bitmap, file, format, &settings), "could not export " + ToUtf8(caption));
        load(file->GetBytes(), Format(u"%s, %.0f kB", caption, file->GetSize() / 1000.0));
    };
    const auto vignette = MakeVignette(*picture);
    save(*picture, FormatId::Jpeg2000, -1, 9, u"JPEG 2000");
    save(*vignette, FormatId::Jpeg2000, -1, 0, u"With alpha");
    save(*vignette, FormatId::Gif, 8, 0, u"GIF on gold");
    save(*vignette, FormatId::Png, 4, 9, u"16 colours");
    return all;
}

} // namespace

void DrawFilters(CRenderContext& page, const CRect& area) {
    const CRect body  = DrawHeading(page, area, u"Filters",
                                    u"Recognised by their bytes; exported with a palette and a matte");
    const auto  cells = Split(body, 8, 1, 14 * pixel);
    const auto& files = Once(area, [&] { return SaveAndLoad(InPixels(AboveCaption(cells[0]))); });
    for (size_t i = 0; const Loaded& file : files) {
        const CRect place = DrawCaption(page, cells[i++], file.caption);
        DrawChequers(page, place);
        page.DrawBitmap(file.picture.get(), place);
    }
}

} // namespace sheet
