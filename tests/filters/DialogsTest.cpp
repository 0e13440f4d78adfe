/*
 * Drives the export dialog and the question about a profile without a screen. A User object plays
 * the person: while it lives, a dialog of its type passes its model to the function given, which
 * changes fields, calls the handlers and returns whether to accept. What then stands in the
 * settings, or becomes of a picture, is compared with those choices. The last part checks that the
 * dialog templates agree with the numbers in the model.
 */
#include "tests/filters/Tools.h"

namespace TovixGDI {
namespace {

using Dialog  = CRasterExportDialog;
using Dialogs = WithFilters;

TEST_F(Dialogs, SizeAndResolutionFollowEachOther) {
    Filter& jpeg = *filters.ExportFilterFromGuid(FormatId::Jpeg);
    EXPECT_FALSE(jpeg.ShowSaveOptions(nullptr, nullptr)); // nobody is there

    const User<Dialog> user([](Dialog& dialog) {
        EXPECT_EQ(dialog.title, u"JPEG File Interchange Format Export Options");
        EXPECT_EQ(dialog.compressionText, u"1 - Highest Quality");
        EXPECT_EQ(dialog.compressionTypes.size(), 14u);
        EXPECT_EQ(dialog.memoryText, u"2.1 MB");

        // 4000 is beyond the limit and is taken as 3000. The size in inches stays, about 6.67 x 5,
        // so the pixels follow the resolution.
        dialog.OnResolutionTyped(u"4000");
        EXPECT_EQ(dialog.GetResolutionText(), u"3000");
        EXPECT_EQ(CSize(dialog.width, dialog.height), CSize(20000, 15000));
        EXPECT_TRUE(dialog.memoryText.ends_with(u" MB (large!)"));
        // Text without a number is refused and changes nothing. A call has to return false for the
        // next one to run.
        EXPECT_FALSE(dialog.OnResolutionTyped(u"") || dialog.OnResolutionTyped(u"dpi") ||
                     dialog.OnCompressionTyped(u"best"));
        EXPECT_EQ(dialog.GetResolutionText(), u"3000");
        EXPECT_EQ(dialog.compressionText, u"1 - Highest Quality");
        // A width of nothing ends at the lowest resolution, 1.
        dialog.width = 0;
        dialog.OnWidthTyped();
        EXPECT_EQ(dialog.GetResolutionText(), u"1");
        // 960 pixels over 5 inches make 192 dots per inch, and the width becomes 6.67 x 192 =
        // 1280.
        dialog.height = 960;
        dialog.OnHeightTyped();
        EXPECT_EQ(dialog.width, 1280);
        dialog.OnCompressionTyped(u"250");
        EXPECT_EQ(dialog.compressionText, u"100");
        return true;
    });
    ASSERT_TRUE(jpeg.ShowSaveOptions(nullptr, nullptr));
    // No settings were passed in, so the filter itself keeps the accepted choices.
    const tagExportInfo settings = jpeg.GetExportInfo();
    EXPECT_EQ(settings.resolution, 192);
    EXPECT_DOUBLE_EQ(settings.height.Get(1), 5);
    EXPECT_EQ(settings.GetCompressionValue(), 100);
}

TEST_F(Dialogs, ACompressionByValueIsShownByItsName) {
    const auto picture = Kernel::MakePtr<CLtBitmap>(CSize(4, 4), 24);
    for (const auto& [preset, name] :
         {std::pair{CompressionPreset::Default, u"None"}, {CompressionPreset::Most, u"LZW"}}) {
        tagExportInfo settings;
        ASSERT_TRUE(
            filters.DefaultExportSettings(settings, FormatId::Tiff, picture.get(), -1, preset, false));
        const User<Dialog> user([&, name = name](Dialog& dialog) {
            EXPECT_EQ(dialog.compressionText, name);
            return true;
        });
        EXPECT_EQ(Dialog(filters.ExportFilterFromGuid(FormatId::Tiff), &settings, nullptr).DoModal(), IDOK);
    }
}

TEST_F(Dialogs, TheChoicesAreThoseThatTheFilterHas) {
    struct Case {
        GUID                 format;
        Dialog::ColourFormat clicked;
        int                  palette;
        bool                 mayChooseTransparency, transparent;
        Formats::Type        result;
    };
    // A row gives what is clicked and what comes out. The same click on eight bits with palette 3
    // ends as Grey8 for PNG but as Pal8 for GIF. PNG with 32 bits is transparent although the
    // settings say no, and leaves no choice about it.
    for (const Case& row : {Case{FormatId::Png, Dialog::Bits32, 0, false, true, Formats::Bgr32},
                            Case{FormatId::Png, Dialog::Bits8, 3, true, false, Formats::Grey8},
                            Case{FormatId::Png, Dialog::Bits4, 1, false, false, Formats::Pal4},
                            Case{FormatId::Gif, Dialog::Bits8, 3, true, false, Formats::Pal8},
                            Case{FormatId::Jpeg, Dialog::Bits8, 1, false, false, Formats::Grey8},
                            Case{FormatId::Tiff, Dialog::Cmyk, 0, true, false, Formats::Cmyk32},
                            Case{FormatId::FaxG4, Dialog::Bits1, 0, false, false, Formats::Pal1}}) {
        tagExportInfo settings;
        // Neither size nor resolution is usable here; the width must still come back as 1 and not
        // 0.
        settings.SetSize(CSize(0, 0));
        settings.SetRes(0);
        settings.SetTransparent(false);
        Filter* const filter = filters.ExportFilterFromGuid(row.format);
        {
            // The inner block ends this user before the next one is made for the reopened dialog.
            const User<Dialog> user([&](Dialog& dialog) {
                EXPECT_TRUE(dialog.enabled.colourFormat[row.clicked]);
                dialog.colourFormat = row.clicked;
                dialog.paletteIndex = row.palette;
                dialog.OnColourFormat();
                EXPECT_EQ(dialog.enabled.transparent, row.mayChooseTransparency);
                return true;
            });
            ASSERT_TRUE(filter->ShowSaveOptions(&settings, nullptr));
        }
        EXPECT_EQ(settings.GetFormat(), row.result);
        EXPECT_EQ(settings.IsTransparent(), row.transparent);
        EXPECT_EQ(settings.width.Get(1), 1);

        // Accepts if the dialog opens on the colour format saved before, so the result of
        // ShowSaveOptions tells whether it was restored.
        const User<Dialog> again([&](Dialog& dialog) { return dialog.colourFormat == row.clicked; });
        EXPECT_TRUE(filter->ShowSaveOptions(&settings, nullptr));
    }
}

TEST_F(Dialogs, ABitmapIsConvertedAsTheUserChooses) {
    Filter::RawData file;
    int             choice = Dialog::Bits24;
    photo->SetContainerFormat(FormatId::Png);
    // The function reads choice by reference, so one user can answer differently the second time.
    // With 24 bits chosen no converted bitmap comes back, with 4 bits one does.
    const User<Dialog> user([&](Dialog& dialog) {
        EXPECT_EQ(dialog.width, 45);
        dialog.colourFormat = choice;
        return true;
    });
    EXPECT_FALSE(filters.ConvertBitmap(photo.get(), file));
    choice               = Dialog::Bits4;
    const auto converted = filters.ConvertBitmap(photo.get(), file);
    ASSERT_TRUE(converted);
    EXPECT_EQ(converted->GetBitsPerPixel(), 4);
    EXPECT_EQ(Difference(PictureOf(*converted), PictureOf(*filters.Load(BytesOf(file), nullptr))), 0);

    // Made while the first user still lives, this one answers the next dialog. Width 15 is a third
    // of 45, and the height follows in proportion.
    const User<Dialog> smaller([&](Dialog& dialog) {
        dialog.width = 15;
        dialog.OnWidthTyped();
        return true;
    });
    const auto         scaled = filters.ConvertBitmap(photo.get(), file);
    ASSERT_TRUE(scaled);
    EXPECT_EQ(scaled->Size(), CSize(15, RoundHalfUp(photo->Height() / 3.0)));
    EXPECT_EQ(filters.Load(BytesOf(file), nullptr)->Size(), scaled->Size());
}

TEST(ProfileQuestion, NamesPictureProfileAndProduct) {
    // The name looks like a placeholder itself and must reach the message unchanged.
    CProfileMismatchDlg question(u"%2.jpg", u"", u"sRGB", true);
    EXPECT_EQ(question.DoModal(), IDOK);

    const CString                   before = std::exchange(Host().productName, u"Pages");
    // Assigns true and returns its opposite: the person ticks the box and then cancels. The tick
    // is kept nonetheless.
    const User<CProfileMismatchDlg> user(
        [](CProfileMismatchDlg& dialog) { return !(dialog.applyToAll = true); });
    EXPECT_EQ(question.DoModal(), IDCANCEL);
    EXPECT_TRUE(question.applyToAll);
    EXPECT_THAT(
        ToUtf8(question.message),
        HasSubstr("Image \"%2.jpg\" claims to use colour profile \"unknown\". If correct, Pages will"));
    // The host outlives the test, so its name is put back; EXPECT, unlike ASSERT, lets the run get
    // here after a failure.
    Host().productName = before;
}

// A host counts the radio buttons of a group, and puts that number into the model.
TEST(DialogTemplates, HaveCaptionsInTheOrderOfTheModelsNumbers) {
    // One list of captions for each group, in template order. The first group must come before the
    // first radio button, since back() needs a list to exist.
    std::vector<CStringArray> groups;
    for (const DialogControl& control : GetDialogTemplate(Dialog::IDD))
        if (control.kind == DialogControl::Group)
            groups.emplace_back();
        else if (control.kind == DialogControl::Radio)
            groups.back().push_back(control.caption);
    ASSERT_EQ(groups.size(), 6u);
    EXPECT_EQ(groups[0].at(Dialog::Cmyk), u"CMY&K");
    EXPECT_EQ(groups[3].at(int(PaletteType::GreyOnly)), u"None (G&rey)");
    EXPECT_EQ(groups[4].at(int(DitherMode::Ordered)), u"&Ordered");
    EXPECT_EQ(GetDialogTemplate(CProfileMismatchDlg::IDD).back().caption, u"No");
}

} // namespace
} // namespace TovixGDI
