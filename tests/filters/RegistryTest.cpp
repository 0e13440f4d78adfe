/*
 * Exercises the filter registry through its public calls: looking filters up, registering and
 * removing them, building dialog strings, carrying settings through a property tree and turning an
 * installed codec into a filter. The `TEST_F` cases each work on the fixture's own `filters`, so
 * they can strip or reconfigure it freely. The codec case also changes state that outlives it,
 * namely the list of codecs and the application's settings file, and there the order of calls
 * matters: the codec has to be installed before the `Filters` object that should show it is built.
 */
#include "platform/common/Registry.h"
#include "platform/objects/PropertyHelpers.h"
#include "tests/filters/Tools.h"

namespace TovixGDI {
namespace {

using Registry = WithFilters;

void KeepOnly(FilterManager& filters, Filter::FilterType list, std::initializer_list<GUID> kept) {
    // Going from the last index down, a removal shifts only entries already visited. Counting up
    // would skip the filter that follows each removed one.
    for (int i = int(filters.GetFilters(list).size()); i-- > 0;)
        if (Filter* filter = filters.FilterFromIndex(list, i); !std::ranges::count(kept, filter->GetGuid()))
            filters.RemoveFilter(list, filter);
}

TEST_F(Registry, TheFirstFilterOfAFormatStays) {
    const int     count = filters.GetNumImportFilters();
    // Found through another of the format's extensions and in capitals. The pointer is kept to
    // show that the same object still answers after BMP is registered twice more.
    const Filter* bmp   = filters.ImportFilterFromExtn(u"RLE");
    BMPRegisterFilters(&filters);
    filters.AddImportFilter(std::make_unique<FilterBMP>());
    EXPECT_EQ(filters.GetNumImportFilters(), count);
    EXPECT_EQ(filters.ImportFilterFromGuid(FormatId::Bmp), bmp);
    // Both indices lie just outside the valid range of 0 to count - 1, and both have to give null.
    EXPECT_FALSE(filters.ImportFilterFromIndex(-1) || filters.ImportFilterFromIndex(count));
    EXPECT_FALSE(filters.ImportFilterFromExtn(u""));

    EXPECT_EQ(filters.GetGuidFromExtn(u"faxg4"), FormatId::FaxG4);
    // A format can be known for one direction only, so a GUID found by extension does not promise
    // a convert or export filter.
    EXPECT_FALSE(filters.HasConvertFilter(FormatId::FaxG4) || filters.HasExportFilter(FormatId::Psd));
    EXPECT_EQ(filters.GetMimeTypeFromExtn(u"JFIF"), u"image/jpeg");
    EXPECT_EQ(filters.ExportFilterFromGuid(FormatId::Jpeg)->GetExportInfo().GetSupportOptions(), 64);
    EXPECT_TRUE(FilterManager::IsSubsamplingFormat(FormatId::Psd));
    EXPECT_FALSE(FilterManager::IsSubsamplingFormat(FormatId::Pcx));
}

TEST_F(Registry, ARemovedFilterIsActiveNoLonger) {
    filters.SetActvExportFilter(filters.ExportFilterFromGuid(FormatId::Png));
    filters.SetActvConvertExt(u"png");
    filters.RemoveExportFilter(FormatId::Png);
    EXPECT_FALSE(filters.GetActvExportFilter());
    // The active export and convert filters are tracked apart: removing the PNG exporter clears
    // the first and must leave the second.
    EXPECT_TRUE(filters.GetActvConvertFilter());
    filters.RemoveConvertFilter(filters.GetActvConvertFilter());
    EXPECT_FALSE(filters.GetActvConvertFilter());
}

TEST_F(Registry, TextsForFileDialogs) {
    using namespace FormatId;
    KeepOnly(filters, Filter::ImportFilter, {Tiff, Gif, Targa});
    KeepOnly(filters, Filter::ExportFilter, {Tiff, Gif});
    const CString gif  = u"Graphic Interchange Format (*.gif)|*.gif|",
                  tiff = u"Tagged Image File Format (*.tif,*.tiff)|*.tif;*.tiff|",
                  tga  = u"Targa Bitmap (*.TGA)|*.TGA|";

    CString all = filters.GetImportFilterString();
    // The entries come in the order Targa, GIF, TIFF, not in that of the list given to `KeepOnly`,
    // and the patterns under "All pictures" follow the same order.
    EXPECT_EQ(all, tga + gif + tiff + u"All pictures|*.TGA;*.gif;*.tif;*.tiff|All Files|*.*||");
    // Works on the string in place and has to cut GIF in two spots, its own entry and its pattern
    // within "All pictures".
    FilterManager::RemoveFilterString(all, u"gif");
    EXPECT_EQ(all, tga + tiff + u"All pictures|*.TGA;*.tif;*.tiff|All Files|*.*||");
    // With a list of GUIDs the entries follow that list. PNG was removed above, so it is passed
    // over without leaving an empty entry.
    EXPECT_EQ(filters.GetImportFilterString(std::array{Tiff, Png, Gif}, true),
              tiff + gif + u"All supported pictures|*.tif;*.tiff;*.gif|");
    // None of the three formats kept is listed here, yet the "All pictures" entry stays, with an
    // empty pattern.
    EXPECT_EQ(filters.GetRasterImportFilterString(true), u"All pictures||All Files|*.*||");

    filters.ExportFilterFromGuid(Gif)->SetExcludeFromDialogs(true);
    CStringArray extensions;
    filters.GetExportExtensionList(extensions);
    EXPECT_EQ(extensions, (CStringArray{u"tif", u"tiff"}));
    EXPECT_EQ(filters.GetExportFilterString(), tiff + u"|");
    // Exclusion hides GIF from the extension list and the dialog string only; a lookup by
    // extension still finds it.
    EXPECT_TRUE(filters.ExportFilterFromExtn(u"gif"));
}

TEST_F(Registry, SettingsGoThroughAPropertyTree) {
    Filter&       png      = *filters.ExportFilterFromGuid(FormatId::Png);
    tagExportInfo settings = png.GetExportInfo();
    // 5000 is far too large on purpose: after the round trip the index has to read 9.
    settings.SetCompression(5000, false);
    settings.SetFormat(Formats::Pal8);
    settings.SetDither(DitherMode::Ordered);
    settings.SetInterlace(true);
    settings.SetIsTextAsCurves(true);
    png.SetExportInfo(settings);

    // Two sessions, so that the values really pass through the written form and are not just read
    // back from the tree that was filled.
    const auto written = TCClassPropertySession::Create(), read = TCClassPropertySession::Create();
    filters.GetProperties(written->CreateProperty("filters"));
    ASSERT_TRUE(read->ReadProperties("filters", written->WriteProperties("filters")));
    Filters other;
    other.SetProperties(read->GetFork("filters", false));

    // The assignment empties `settings` before the call fills it, so the values checked below
    // cannot be left over from those set above.
    ASSERT_TRUE(other.GetExportInfo(FormatId::Png, settings = {}));
    EXPECT_EQ(settings.GetCompressionIndex(), 9);
    EXPECT_EQ(settings.GetFormat(), Formats::Pal8);
    EXPECT_EQ(settings.dither, DitherMode::Ordered);
    // Neither the palette type nor its transparency was set above; both have to be right without
    // that.
    EXPECT_EQ(settings.palette, PaletteType::WebSafe);
    EXPECT_TRUE(settings.IsInterlace() && settings.IsTextAsCurves() && settings.IsPalTransparent());
}

TEST(ImportInfo, AssignmentTakesAllButTheProfilesName) {
    tagImportInfo   first;
    T2DPolyDblCurve area;
    area.Add({});
    first.SetClipArea(&area);
    first.SetICCProfileName(u"name");
    first.SetSubsamplingIndex(2);
    // The two ways to construct differ: from a pointer the profile's name is left out, from a
    // reference it is kept.
    const tagImportInfo assigned(&first), copied(first);
    // Clearing the source afterwards shows that `assigned` does not look its clip area up in
    // `first`.
    first.SetClipArea(nullptr);
    EXPECT_EQ(assigned.GetClipArea()->curves.size(), 1u);
    EXPECT_EQ(assigned.GetSubsamplingIndex(), 2);
    EXPECT_EQ(assigned.GetICCProfileName(), u"");
    EXPECT_EQ(copied.GetICCProfileName(), u"name");
}

// One grey pixel after a mark and the quality with which it was written
class DotCodec : public TovixIMG::Codec {
public:
    // The two GUIDs are not interchangeable: filters are found by `container`, while the `LibWIC`
    // calls take `id`.
    static constexpr GUID   container{1}, id{2};
    static constexpr Layout layouts[] = {Layout::Bgr24};

    // "tif" is claimed as well, to show below that the TIFF filter already there keeps that
    // extension.
    DotCodec() : Codec({container, u"dot,tif", {Formats::None, Formats::Bgr24}, layouts}) {}

private:
    struct DotReader : TovixIMG::Reader {
        Filter::Bytes file;

        bool ReadHeader(TovixIMG::Header& header) override {
            header = {1, 1, Layout::Grey8};
            // The size is tested first, so an empty file is never indexed. `ReadPixels` relies on
            // this check when it takes `file[2]`.
            return file.size() == 3 && file[0] == '.';
        }
        // The factor repeats the grey in three bytes: 77 is 0x4D and gives 0x4D4D4D.
        bool ReadPixels(const View& view) override { return Kernel::ClearImage(view, 0x010101 * file[2]); }
    };

    // No file is claimed by its content, so `filters.Load` below has to reach this codec in
    // another way.
    bool HasSignature(Filter::Bytes) const override { return false; }

    std::unique_ptr<TovixIMG::Reader> Open(Filter::Bytes file,
                                           const TovixIMG::ImportLib::ImportOptions&) const override {
        auto reader  = std::make_unique<DotReader>();
        reader->file = file;
        return reader;
    }

    std::vector<BYTE> Write(const TovixIMG::Picture&                  picture,
                            const TovixIMG::ImportLib::ExportOptions& options) const override {
        // One byte is enough, because the pixel is grey and its channels are equal.
        return {'.', BYTE(options.compression), picture.view.bits[0]};
    }
};

TEST(InstalledCodecs, BecomeFiltersUnlessTheUserExcludesThem) {
    using TovixIMG::LibWIC;
    // Static, because its address is handed to `AddCodec`.
    static const DotCodec dots;
    const TempFolder      folder;
    const CString         settingsBefore = TCAppRegistry::Instance().GetFile();
    // The exclusion set further down then lands in the temporary folder, not in the user's own
    // settings.
    TCAppRegistry::Instance().SetFile(folder.Name("settings.xml"));
    LibWIC::AddCodec({&dots, DotCodec::id, u"Dots", LibWIC::Description::Quality});
    {
        Filters filters;
        EXPECT_EQ(std::ranges::count_if(filters.GetFilters(Filter::ImportFilter),
                                        [](const auto& filter) { return WICIsWICFilter(filter.get()); }),
                  1);
        EXPECT_EQ(filters.ImportFilterFromIndex(filters.GetNumImportFilters() - 1)->GetGuid(),
                  DotCodec::container);
        EXPECT_EQ(filters.GetGuidFromExtn(u"tif"), FormatId::Tiff);
        EXPECT_EQ(WICGetStandardFilter(true)->GetGuid(), FormatId::HdPhoto);

        CString types;
        filters.ExportFilterFromExtn(u"dot")->GetCompressionTypes(types);
        EXPECT_EQ(types,
                  u"Highest compression,5%,10%,15%,20%,25%,30%,40%,50%,60%,70%,80%,90%,Highest quality");

        Filter::RawData file;
        const auto      grey = BitmapOf(test::Picture(Layout::Grey8, {77}), 24);
        // 7 is an index into the list above: counting from 0 at "Highest compression", it is
        // "40%", hence the 40 in the file.
        ASSERT_TRUE(filters.Save(grey.get(), file, DotCodec::container, -1, 7, true));
        EXPECT_THAT(BytesOf(file), testing::ElementsAre('.', 40, 77));
        EXPECT_EQ(Seen(*filters.Load(BytesOf(file), nullptr), 0, 0), 0xFF4D4D4D);
        EXPECT_TRUE(IPictureCodecs::Current().Load(BytesOf(file), DotCodec::container));

        // Without a filter
        CMonoBitmap               dot;
        TovixIMG::ImportLib::Info info;
        TovixIMG::Bitmaps         frames{MakePtr<CMonoBitmap>()};
        // The codec called directly translates index 7 to 40 just as the filter did.
        ASSERT_TRUE(LibWIC::Save(DotCodec::id, grey.get(), folder.Name("a.dot"), {.compression = 7}));
        const TovixIMG::Source saved(folder.Name("a.dot"));
        EXPECT_THAT(Filter::Bytes(saved), testing::ElementsAre('.', 40, 77));
        EXPECT_TRUE(LibWIC::GetInfo(DotCodec::id, saved, info) && info.width == 1);
        EXPECT_TRUE(LibWIC::Load(DotCodec::id, saved, &dot) && Seen(dot, 0, 0) == 0xFF4D4D4D);
        EXPECT_TRUE(LibWIC::LoadPreview(DotCodec::id, saved, frames) && frames.at(0)->Width() == 1);
        // A container GUID in place of the codec's id has to fail.
        EXPECT_FALSE(LibWIC::Load(DotCodec::container, saved, &dot));

        Filter::Previews previews;
        filters.GetPreview(folder.Name("a.dot"), previews, {6, 6});
        // The preview takes the size asked for, although the picture is a single pixel.
        EXPECT_EQ(previews.at(0)->Size(), CSize(6, 6));
    }
    const std::string name = ToUtf8(GuidText(DotCodec::id) + u"|" + GuidText(DotCodec::container));
    // The name joins codec and container, and false switches the pair off. The next `Filters`
    // object built has to respect it.
    TCAppRegistry::Instance().GetRegistry(2).SetBool("WIC Exclusions", name.c_str(), false);
    EXPECT_FALSE(Filters().HasImportFilter(DotCodec::container));

    // Undoes what would outlast the test: the id goes in again with a null codec, and the former
    // settings file is named again.
    LibWIC::AddCodec({nullptr, DotCodec::id});
    TCAppRegistry::Instance().SetFile(settingsBefore);
}

} // namespace
} // namespace TovixGDI
