/*
 * Tests the older filter manager from both ends: how it sets itself up from descriptors in the
 * settings, and what its filters do with real files. The fixture's manager picks a filter by file
 * name, hands it a picture with options and returns a result code, and the tests then read the
 * file back by another way or ask outside tools about it. Settings outlast the manager, so a test
 * that changes descriptors has to close and initialise the globals again. The last two tests need
 * no manager: one loads bitmaps back from an archive, the other records what a drawing context
 * passes to its sink.
 */
#include "platform/objects/Archive.h"
#include "platform/objects/File.h"
#include "src/winmetafile/DiBitmap.h"
#include "src/winmetafile/EnhMetafile.h"
#include "src/winmetafile/Metafile.h"
#include "tests/oldfilters/Tools.h"

namespace TovixGDI {
namespace {

using OlderManager = WithFileFilters;
using namespace FileFilterResult;

TCRegistry& Settings() { return TCAppRegistry::Instance().GetRegistry(2); }

TEST_F(OlderManager, TheSettingsGetTheirDescriptorsOnce) {
    CString text;
    Manager().GetExportFilters(text);
    EXPECT_EQ(
        text,
        u"Placeable Metafile (*.WMF)|*.WMF|Portable Network Graphic (*.PNG)|*.PNG|Windows DIB (*.BMP)|*.BMP|"
        u"Windows Enhanced Metafile (*.EMF)|*.EMF|Windows Metafile (*.WMF)|*.WMF||");
    EXPECT_EQ(FilterManager::GetInstance(), GetFilterManager());
    EXPECT_THROW(Manager().GetAtExport(5), CInvalidArgException);
    EXPECT_THROW(Manager().GetAtImport(-1), CInvalidArgException);

    // Both values must be in the settings before the globals are closed and initialised again,
    // since the new manager takes its descriptors from there. Afterwards BMP is gone from the
    // import extensions and the photo filter comes first.
    Settings().Set("GraphicImportFilters", "Windows DIB", u"?,-,BMP,3,3,R");
    Settings().Set("GraphicImportFilters", "a Photo", u"J,-,jpg;JPE,99999");
    CFileFilterManager::CloseGlobals();
    EXPECT_FALSE(FilterManager::GetInstance());
    CFileFilterManager::InitGlobals();

    CString extensions;
    Manager().GetImportFiltersAndExtensions(text, extensions);
    // Extensions keep the case of their descriptor, here jpg beside JPE, while the lookup of x.Jpe
    // further down ignores case.
    EXPECT_EQ(extensions, u"*.jpg;*.JPE;*.EMF;*.WMF");
    // With true the metafiles drop out and just *.jpg is left under All Pictures; with false,
    // below, EMF and WMF are among them again.
    Manager().GetBitmapImportFilters(text, true);
    EXPECT_EQ(text, u"a Photo (*.jpg)|*.jpg|All Pictures|*.jpg|All Files (*.*)|*.*||");
    Manager().SetVectaneMode(true);
    Manager().GetBitmapImportFilters(text, false);
    EXPECT_THAT(ToUtf8(text), HasSubstr("|Windows Bitmap (*.bmp,*.rle)|*.bmp;*.rle|"));
    EXPECT_THAT(ToUtf8(text), HasSubstr("All Pictures|*.jpg;*.EMF;*.WMF;*.wdp;*.hdp;"));
    EXPECT_EQ(Manager().GuessImportFilterId(TCFileName(u"x.Jpe")), 0);
    EXPECT_EQ(Manager().GuessImportFilterId(10000), 0);
}

TEST_F(OlderManager, OptionsReturn) {
    Manager().AddExportFilter(CFileFilter::NewFilter(u"Moving", u"L,-,gif,2,0,A,Export Options\\GIF"));
    // This filter is found just when the second argument is true; otherwise the answer is -1,
    // which is no index to pass on.
    EXPECT_EQ(Manager().GuessExportFilterId(TCFileName(u"a.gif"), false), -1);
    const int      index   = Manager().GuessExportFilterId(TCFileName(u"a.gif"), true);
    CExportOptions options = Manager().GetExportOptions(index);
    EXPECT_EQ(options.dither, 2);
    EXPECT_EQ(options.filterId, 2);
    options.matteColour   = RGB(1, 2, 3);
    options.textAsVectors = true;
    options.numColours    = 16;
    // The options were fetched by value, so the changes above reach the manager and the settings
    // through this call alone. The last field of the descriptor names the key they are stored
    // under.
    Manager().SetExportOptions(index, options);

    EXPECT_EQ(Settings().GetInt("Export Options\\GIF", "Num Colours", 0), 16);
    options = Manager().GetExportOptions(index);
    EXPECT_EQ(options.matteColour, RGB(1, 2, 3));
    EXPECT_TRUE(options.textAsVectors);
}

TEST_F(OlderManager, PicturesOfDeviceContextsGoOutAndIn) {
    CEnhMetafile drawing;
    auto         context = drawing.CreateDCW(CRect(0, 0, 100, 100), 96, u"", u"", true);
    context->LineTo(CPoint(90, 90));
    ASSERT_TRUE(drawing.CloseDC(std::move(context)));
    // The context had to be closed before this, for its recorded drawing becomes the content of
    // the picture only then.
    ASSERT_EQ(Manager().ExportFile(shop.Name("a.emf"), &drawing, 0, nullptr, nullptr), Done);
    EXPECT_EQ(Manager().ExportFile(shop.Name("a.xyz"), &drawing, 0, nullptr, nullptr), NotStarted);

    // Whatever kind of picture it is, the file is what its name says.
    CMetafile plain;
    CDiBitmap packed;
    ASSERT_TRUE(packed.FromMemory(TovixPixels::ToDib(*photo), true));
    // At 96 per inch the box asked for below, also at 96, has one unit for each pixel, so the
    // comparison doesn't scale the bitmap.
    packed.SetUpi(96);
    ASSERT_EQ(Manager().ExportFile(shop.Name("b.wmf"), &drawing, 0, nullptr, nullptr), Done);
    ASSERT_TRUE(plain.FromDisk(shop.Name("b.wmf")));
    for (const CGDIMetafile* picture : std::initializer_list<const CGDIMetafile*>{&drawing, &plain, &packed})
        for (const std::string name : {"b.emf", "b.wmf", "b.bmp"}) {
            SCOPED_TRACE(picture->GetRuntimeClassName() + (" as " + name));
            ASSERT_EQ(Manager().ExportFile(shop.Name(name), picture, 0, nullptr, nullptr), Done);
            // Each reader is called directly instead of through the manager, so that a file with
            // the wrong content cannot be rescued by a search for another filter.
            const auto read = name == "b.emf"   ? CGDIMetafile::ImportEnhMetafile(shop.Name(name))
                              : name == "b.wmf" ? CGDIMetafile::ImportMetafile(shop.Name(name))
                                                : CGDIMetafile::ImportDIBitmap(shop.Name(name));
            ASSERT_TRUE(read);
            // Both sides are drawn at the size of the source. The limit of 100 on the mean square
            // lets values differ by about 10, as records and pixels don't convert into each other
            // exactly.
            const CSize size = picture->GetBBox(96).Size();
            EXPECT_LT(MeanSquaredError(*PlayMetaFileToBitmap(read.get(), size),
                                       *PlayMetaFileToBitmap(picture, size)),
                      100);
        }
    // A filter is found for these names, so the result is Failed and not NotStarted, as it was for
    // a.xyz.
    const CLtBitmapFile nothingToDraw;
    for (const char* name : {"c.bmp", "c.png"})
        EXPECT_EQ(Manager().ExportFile(shop.Name(name), &nothingToDraw, 0, nullptr, nullptr), Failed);

    CLtBitmapFile carrier;
    carrier.SetBitmap(photo.get());
    packed.SetUpi(300); // it keeps its own pixels all the same
    for (const CGDIMetafile* picture :
         std::initializer_list<const CGDIMetafile*>{&drawing, &plain, &packed, &carrier}) {
        SCOPED_TRACE(picture->GetRuntimeClassName());
        ASSERT_EQ(Manager().ExportFile(shop.Name("b.png"), picture, 0, nullptr, nullptr), Done);
        const auto read = Manager().Load(shop.Name("b.png"));
        ASSERT_TRUE(read);
        // The packed bitmap has to be left out here: at 300 per inch its 45 pixels would make a
        // box of 45 * 96 / 300, about 14, and drawing it would lose pixels. A picture without
        // content is compared with the photo it carries.
        const auto wanted = picture->HasContent() && picture != &packed
                                ? PlayMetaFileToBitmap(picture, picture->GetBBox(96).Size())
                                : photo;
        ASSERT_EQ(read->Size(), wanted->Size());
        EXPECT_LT(MeanSquaredError(*read, *wanted), 1);
        // Drawn pictures get the 96 they were drawn at, the packed one keeps its 300, and the
        // carrier's bitmap has no resolution to pass on.
        EXPECT_EQ(read->GetXResolution(), picture == &packed ? 300 : picture == &carrier ? 0 : 96);
    }

    shop.Run("cp a.emf a.Wmf; echo rubbish > a.bmp");
    CFileFilter::Imported picture;
    int                   index;
    ASSERT_EQ(Manager().ImportFile(shop.Name("a.Wmf"), picture, index), Done);
    // The copy is called a.Wmf but holds an enhanced metafile, and the content decides.
    EXPECT_TRUE(picture->IsEnhanced());
    EXPECT_EQ(Manager().ImportFile(shop.Name("a.bmp"), picture, index), Failed);
    // The picture still held the metafile of the import before, so a failed import has to empty
    // it.
    EXPECT_FALSE(picture);
    EXPECT_EQ(Manager().ImportFile(shop.Name("missing.bmp"), picture, index), FileMissing);
}

TEST_F(OlderManager, BridgesImportPackedBitmaps) {
    ASSERT_TRUE(Manager().Save(Fading().get(), shop.Name("fading.png")));
    shop.Run("convert fading.png -channel A -threshold 50% PNG8:few.png");
    shop.Run("convert fading.png -alpha off -density 300 -units PixelsPerInch -write a.psd -write a.jp2 "
             "-colorspace CMYK a.jpg");
    auto psd = std::make_unique<CFileFilterPSD>();
    psd->Init(u"PSD", u"-,-,psd");
    Manager().AddImportFilter(std::move(psd));
    for (const char16_t* descriptor : {u"P,-,png", u"J,-,jpg", u"2,-,jp2"})
        Manager().AddImportFilter(CFileFilter::NewFilter(descriptor, descriptor));

    // The columns are file, class, width, bits per pixel and resolution expected. Subsampling 1 is
    // asked for each time, but just the JPEG comes back halved, 45 / 2 rounded down to 22. Files
    // with transparency need 32 bits and another class.
    for (const auto& [name, kind, width, depth, upi] :
         {std::tuple("fading.png", "CResourceBitmap", 45, 32, 96),
          {"few.png", "CResourceBitmap", 45, 32, 96},
          {"a.psd", "CDiBitmap", 45, 24, 96},
          {"a.jpg", "CDiBitmap", 22, 24, 300},
          {"a.jp2", "CDiBitmap", 45, 24, 96}}) {
        SCOPED_TRACE(name);
        CFileFilter::Imported picture;
        int                   index, subsampling = 1;
        ASSERT_EQ(Manager().ImportFile(shop.Name(name), picture, index, nullptr, &subsampling), Done);
        EXPECT_STREQ(picture->GetRuntimeClassName(), kind);
        EXPECT_EQ(picture->GetOriginalFilename(), shop.Name(name));
        EXPECT_EQ(picture->GetUpi(), upi);
        if (depth == 32) { // clear on the right
            // Where the picture is clear, the white ground must show through.
            EXPECT_EQ(PlayMetaFileToBitmap(picture.get(), {45, 37})->GetColAtPixel(44, 0), 0xFFFFFFu);
        }
        // The cast also serves the CResourceBitmap rows, as that class has to be a CDiBitmap for
        // it to hold.
        const BITMAPINFOHEADER& header = static_cast<CDiBitmap&>(*picture).LockBitmapInfo()->bmiHeader;
        EXPECT_EQ(CSize(header.biWidth, header.biBitCount), CSize(width, depth));
    }
    EXPECT_TRUE(CGDIMetafile::ImportFile(shop.Name("a.jp2")));
}

TEST_F(OlderManager, BridgesExport) {
    CLtBitmapFile carrier;
    carrier.SetBitmap(Fading().get());
    CExportOptions options;
    options.quality  = 60;
    options.bitDepth = 4;
    const auto save  = [&](const char16_t* descriptor, const std::string& name) {
        return CFileFilter::NewFilter(u"", descriptor)
            ->FileExport(shop.Name(name), &carrier, nullptr, &options);
    };
    ASSERT_EQ(save(u"J", "a.jpg"), Done);
    ASSERT_EQ(save(u"P", "a.png"), Done);
    // Four bits allow 2^4 = 16 colours, which is what %k counts. The quality of 60 is read back as
    // 61, because identify estimates it from the tables in the file.
    EXPECT_EQ(shop.Run("identify -format %Q a.jpg; identify -format ,%k a.png"), "61,16");
    EXPECT_EQ(save(u"2", "a.jp2"), Failed);
    // A failed export must leave no file behind.
    EXPECT_FALSE(TCFileName(shop.Name("a.jp2")).Exists());

    options.quality     = 100;
    options.transparent = 1;
    LeadBitmap handle   = HandleOf(*Fading());
    ASSERT_EQ(CFileFilterHDPhoto().FileExport(shop.Name("a.wdp"), handle, nullptr, &options), Done);
    // At quality 100 nothing may be lost, neither colour nor transparency, so the difference is
    // exactly zero.
    EXPECT_EQ(Difference(handle, {shop.See("a.wdp", handle.view)}), 0);
}

TEST_F(OlderManager, BitmapsOfOlderDocuments) {
    CMemFile file;
    CArchive storing(&file, CArchive::store);
    photo->Serialize(storing);
    photo->Serialize(storing);
    // An empty bitmap is stored too, and is expected to come back as null.
    CLtBitmap().Serialize(storing);
    storing.Close();

    file.Seek(0, SEEK_SET);
    CArchive  loading(&file, CArchive::load);
    ImageInfo image;
    // Asking for the information uses up the whole first bitmap, pixels included. Otherwise the
    // next load would start in the middle of it, which is why the photo is stored twice.
    EXPECT_TRUE(SerializeGetInfoLTBitmap(loading, image) && image.width == 45);
    EXPECT_EQ(Difference(PictureOf(*SerializeLoadLTBitmap(loading)), PictureOf(*photo)), 0);
    EXPECT_FALSE(SerializeLoadLTBitmap(loading));
}

TEST(FilterSinks, GetTransformsCurvesAndText) {
    struct Listing : FilterSink {
        std::string calls;

        void PushTransform(const T2DLtGeneral&) override { calls += "push "; }
        void PopTransform() override { calls += "pop "; }
        void DrawPolyCurve(Name, const T2DPolyCurve& shape, const CGDIBrush*, const CGDIPen*,
                           EFillRule::Type rule, bool) override {
            calls += FormatA("%d figures by %d ", shape.curves.size(), rule);
        }
        void DrawSimpleTextWithWidths(Name, CPoint, const CString& text, const CWordArray*,
                                      const CDWordArray*, const CGDIBrush*, const CGDIPen*,
                                      const CGDIFont*) override {
            calls += ToUtf8(text) + " ";
        }
    } sink;
    // Declared after the sink whose address it is given, so it is destroyed first.
    FilterSinkRCAdaptor context;
    ASSERT_TRUE(context.Create(&sink));

    T2DPolyCurve box;
    box.AddRect(CRect(0, 0, 500, 500));
    T2DArrayPoint corners;
    for (int i = 0; i < 6; ++i)
        corners.push_back(CPoint(i, i * i));
    context.PushWorldTransform({});
    context.PushWorldTransformLocal({});
    context.PolyCurve(box);
    context.Polygon(corners);
    context.SetPolyFillMode(WINDING);
    // The counts {3, 3} split the six corners into two figures of three points. The fill mode set
    // just before arrives as rule 1, where the earlier shape had 0.
    context.LineStylePolyPolygon(corners, {3, 3});
    context.SetRCFlag(RC_Flags::NullPen, true); // only plain text comes as text
    context.PushBrush(CGDIBrush::GetStockBlack());
    context.TextOutW(CPoint(), u"words");
    context.PopBrush();
    context.PopWorldTransformLocal();
    context.PopWorldTransform();
    // Two transforms were pushed and popped, but the sink hears of one push and one pop, and these
    // enclose all the drawing.
    EXPECT_EQ(sink.calls, "push 1 figures by 0 2 figures by 1 words pop ");
}

} // namespace
} // namespace TovixGDI
