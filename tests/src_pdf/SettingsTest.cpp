/*
 * Checks that publishing settings survive a round trip as a binary archive, a profile file and a
 * registry section, and that they govern the PDF a device writes. The fixture's builders move a
 * PDFSettings object away from its defaults; a test then sends it through one of these forms and
 * compares, or hands it to a CPDFDevice and looks at the warnings or asks pdfinfo about the file.
 * LoadSettings with a path takes archives and profiles alike, and without one it reads the
 * registry section. Order matters: the registry file must be chosen before anything is stored, and
 * OnPreOpen comes before Open.
 */
#include "platform/objects/Archive.h"
#include "platform/objects/ClassProperty.h"
#include "tests/src_pdf/Publication.h"
#include "tests/support/Archives.h"
#include "tests/support/Damage.h"

namespace {

using namespace test;
using testing::HasSubstr;
using testing::Not;
using Transparency = PDFSettings::Transparency;

struct Settings : Publication {
    // The base class is constructed before this member, so SetFile has already switched to the
    // test's own settings file when the reference is taken.
    TCRegistry& registry = TCAppRegistry::Instance().GetRegistry(0);

    // Nothing that all forms keep is as in a new object.
    static PDFSettings Unusual() {
        // Flags are flipped and numbers raised by one instead of being given fixed values, so each
        // differs from its default whatever that default is. A field that a form drops then shows
        // up as a difference.
        PDFSettings s;
        for (bool* flag : {&s.embedFonts,
                           &s.excludeCommonFonts,
                           &s.subsetFonts,
                           &s.convertTextToOutlines,
                           &s.overprintBlack,
                           &s.overprintBlackText,
                           &s.retainSpotColour,
                           &s.includeBookmarks,
                           &s.includeHyperlinks,
                           &s.includePageHints,
                           &s.optimiseForWeb,
                           &s.previewInViewer,
                           &s.showWarnings,
                           &s.openPageFull,
                           &s.openPageWidth,
                           &s.pageAsBitmap,
                           &s.imposePages,
                           &s.renderAsBitmap,
                           &s.includeNonPrintingLayers,
                           &s.hiddenLayersVisible,
                           &s.loop,
                           &s.exitSlideshow,
                           &s.bleedOn,
                           &s.jobInformation,
                           &s.shadeBar,
                           &s.colourBar,
                           &s.regMarks,
                           &s.regMarksNeg,
                           &s.impose,
                           &s.bleedWarnings,
                           &s.aspectRatioWarnings,
                           &s.blackBack})
            *flag = !*flag;
        for (int* number :
             {&s.maskStripSize, &s.transAreaDpi, &s.bleed, &s.regMarkStyle, &s.resolution, &s.pdfVersion})
            *number += 1;
        // The three resolutions differ, so a mix-up between image kinds is noticed; the smallest,
        // 150, is what GetMinResolution must find later.
        s.images         = {{{PDFImageSettings::Jpeg, 20, true, 150},
                             {PDFImageSettings::Jpeg, 30, true, 160},
                             {PDFImageSettings::Ccitt, 9, true, 600}}};
        s.colourSpace    = PDFSettings::ColourSpace::Spot;
        s.transparency   = Transparency::Strip;
        s.openMode       = PDFSettings::OpenMode::Layers;
        s.transition     = PDFSettings::Transition::Fade;
        s.outputType     = PDFSettings::OutputType::CmykTiff;
        s.cropMarksStyle = PI_CropAll;
        // 2.5 has an exact binary value, as has 33.25 below, so a trip through text can be
        // compared with plain equality.
        s.duration       = 2.5;
        return s;
    }

    // Adds values that the archive form does not carry. Apply it only after an archive has been
    // compared, or that comparison fails; profiles and the registry must return them.
    static void AddWhatArchivesLack(PDFSettings& s) {
        s.noExtLineStyles = s.expandCurves = s.noPolygonClipping = s.transformToOutputIntent =
            s.includeColourProfiles                              = true;
        s.subsetLimit                                            = 40;
        s.scalePercent                                           = 33.25;
        s.outputIntent                                           = u"Ωpress.icc";
        s.images[PDFSettings::Mono].quality                      = 3;
    }

    // Passwords and the flags that require them are set together with the restrictions.
    // Restrictions without a password, or a password that is not required, lead to a warning
    // instead.
    static void AddSecrets(PDFSettings& s) {
        s.requirePassword = s.requireMasterPassword = s.noPrint = s.noModify = s.noCopy = s.noAnnotations =
            true;
        s.password       = u"sesame";
        s.masterPassword = u"overlord";
    }

    // Takes a copy, so serializing cannot alter the caller's object. The namespace must be spelled
    // out because this member hides the free function of the same name.
    static std::vector<BYTE> Archived(PDFSettings s) {
        return test::Archived([&](CArchive& archive) { s.Serialize(archive); });
    }

    // A failed ASSERT_TRUE leaves only this helper, not the test that called it, so later
    // expectations still run on whatever the settings held before.
    static void Read(PDFSettings& s, std::string_view xml) {
        const auto session = TCClassPropertySession::Create();
        ASSERT_TRUE(session->ReadProperties("document", xml));
        EXPECT_TRUE(s.SetProperties(session->GetFork("document", false)));
    }
};

TEST_F(Settings, EachFormGivesBackWhatItKeeps) {
    PDFSettings wanted = Unusual();
    AddSecrets(wanted);
    WriteFile(path, Archived(wanted));
    EXPECT_TRUE(settings.LoadSettings(FromUtf8(path)));
    EXPECT_TRUE(settings == wanted);
    // The archive holds 16-bit text, in which a zero byte would separate plain letters. Stripping
    // the zeros lets the search find a password stored in the clear.
    EXPECT_THAT(Ask("tr -d '\\000' <%s"), Not(HasSubstr("sesame")));

    AddWhatArchivesLack(wanted);
    // The object still holds what the archive gave, so this shows that the comparison notices the
    // added fields; without it the next equality would prove little.
    EXPECT_FALSE(settings == wanted);
    ASSERT_TRUE(wanted.SaveSettings(FromUtf8(path)));
    EXPECT_TRUE(settings.LoadSettings(FromUtf8(path)));
    EXPECT_TRUE(settings == wanted);
    // A profile is a zip file, so its text is unpacked first. The password must be present in its
    // marked, encoded form, and neither password may be legible.
    EXPECT_THAT(Ask("unzip -p %s"),
                testing::AllOf(HasSubstr("PDFVersion=\"PDF 1.7\""), HasSubstr("Profile=\"#custom#\""),
                               HasSubstr("Password=\"{s}"), Not(HasSubstr("sesame")),
                               Not(HasSubstr("overlord"))));
    // A missing folder or file is reported through the return value.
    EXPECT_FALSE(wanted.SaveSettings(folder.Name("nowhere/a")));
    EXPECT_FALSE(wanted.LoadSettings(folder.Name("nothing")));

    // Starts again without passwords, so the registry round trip covers only the other settings.
    wanted = Unusual();
    AddWhatArchivesLack(wanted);
    // Reset first, since values left over from the profile would let the comparison pass even if
    // the registry returned nothing.
    settings                 = PDFSettings();
    settings.registrySection = wanted.registrySection = u"Publish\\PDF";
    wanted.SaveSettings();
    settings.LoadSettings();
    EXPECT_TRUE(settings == wanted);
}

TEST_F(Settings, TreesAndTheStoreHaveDefaultsOfTheirOwn) {
    settings.profileName = u"mine";
    // Attributes that are absent get the defaults of this form, and unusable ones are replaced:
    // Jpeg for mono images becomes Zip, a density of 0 becomes 300, and an unknown transition
    // becomes Default. A password without the {s} mark is taken as it stands, and the profile name
    // is left alone.
    Read(settings,
         R"(<document MonoCompressionType="Jpeg" Password="older" Transition="Unknown" TransAreaDPI="0"/>)");
    EXPECT_EQ(std::tie(settings.pdfVersion, settings.embedFonts, settings.resolution, settings.duration,
                       settings.transAreaDpi),
              std::tuple(5, true, 0, 0, 300));
    EXPECT_EQ(settings.images[PDFSettings::Mono].compression, PDFImageSettings::Zip);
    EXPECT_EQ(settings.transition, PDFSettings::Transition::Default);
    EXPECT_EQ(settings.password, u"older");
    EXPECT_EQ(settings.profileName, u"mine");

    PDFSettings web(u"PDF", {}, 0, true);
    // Values that do not fit their setting: open mode 99 ends as Default, transparency 7 as Mask,
    // compression 2 for grey images as Zip, and a resolution of -3 as 96.
    for (const auto& [name, value] : {std::pair{"PdfVersion", 4},
                                      {"TransparencyCapability", 7},
                                      {"CompressionType 1", 2},
                                      {"OpenMode", 99},
                                      {"DownSample Dpi 0", -3}})
        registry.Set("PDF", name, value);
    registry.Set("PDF", "Duration", CString());
    web.LoadSettings();
    EXPECT_EQ(std::tie(web.duration, web.resolution, web.images[0].resolution, web.optimiseForWeb,
                       web.bleedWarnings),
              std::tuple(5, 96, 96, true, false));
    EXPECT_EQ(web.transparency, Transparency::Mask);
    EXPECT_EQ(web.images[PDFSettings::Grey].compression, PDFImageSettings::Zip);
    EXPECT_EQ(web.openMode, PDFSettings::OpenMode::Default);
}

TEST_F(Settings, TheProfileUsedLastIsLoadedFromItsFolderOnly) {
    std::filesystem::create_directory(folder.Path("profiles"));
    registry.Set("Directories", "PublishPDFProfilesDir", folder.Name("profiles"));
    // Outside.ppp really exists next to the profile folder, so a refusal below cannot be put down
    // to a missing file.
    for (const char* name : {"profiles/Press.ppp", "Outside.ppp"})
        Unusual().SaveSettings(folder.Name(name));
    // Both kinds of slash are tried. Only the plain name may load, and blackBack tells: Unusual
    // flips it to true, while an object that loaded nothing keeps false.
    for (const auto& [name, loaded] :
         {std::pair{u"Press", true}, {u"../Outside", false}, {u"..\\Outside", false}}) {
        PDFSettings own(u"PDF", {}, 0, false);
        own.profileExtension = u"ppp";
        registry.Set("PDF", "LastUsed", name);
        own.LoadSettings();
        EXPECT_EQ(own.blackBack, loaded);
    }
}

TEST_F(Settings, AnArchiveOfSchema5IsRead) {
    // Builds the archive by hand. The stream has no field names, so the order and width of each
    // value are the format; one flag too many or too few shifts all that follows.
    CMemFile   file;
    CArchive   out(&file, CArchive::store);
    const auto bools = [&](int count) {
        for (; count > 0; --count)
            out << false;
    };
    const auto dwords = [&](std::initializer_list<DWORD> values) {
        for (const DWORD value : values)
            out << value;
    };
    TCFF::SerializeSchema(out, 0, 5);
    // The sums only group flags that follow one another: 1 + 10 + 2 + 5 writes 18 of them.
    dwords({987654323}), bools(1 + 10 + 2 + 5), dwords({1}), bools(1), out << CString();
    // The numbers are recognisable so that they can be traced: 25 and 150 return as quality and
    // resolution of the first image kind, and 9000 as the bleed.
    dwords({2, 25, 150, 5000, 200}), bools(2), dwords({9000}), bools(5), dwords({4, 1}), bools(2);
    out << CString(u"plain") << CString(), bools(4), dwords({0});
    bools(1), dwords({1}), bools(1), dwords({9, 300}), bools(1), dwords({2}), bools(1), dwords({1200});
    bools(1), dwords({0, 300}), bools(5), dwords({123}), out << true;
    // Closing flushes the archive's buffer into the memory file; detaching earlier could lose the
    // tail.
    out.Close();
    WriteFile(path, file.Detach());

    EXPECT_TRUE(settings.LoadSettings(FromUtf8(path)));
    EXPECT_EQ(settings.images[0], (PDFImageSettings{PDFImageSettings::Jpeg, 25, false, 150}));
    EXPECT_EQ(settings.transparency, Transparency::Mask);
    EXPECT_EQ(std::tie(settings.bleed, settings.password, settings.imageResWarning, settings.pageAsBitmap),
              std::tuple(9000, u"plain", 123, true));
}

TEST_F(Settings, OlderVersionsLoseNewerModes) {
    settings = Unusual();
    // Joining both strings checks two settings at once: "layers" and "fade", and under PDF/X-3
    // nothing from either.
    EXPECT_EQ(settings.GetOpenModeAsString() + settings.GetTransitionAsString(), "layersfade");
    EXPECT_EQ(settings.GetOpenModeAsUserString(PDFSettings::OpenMode::FullScreen), u"Full Screen");
    // A value outside the enumeration falls back to Default instead of reaching past the names.
    EXPECT_EQ(settings.GetTransitionAsUserString(PDFSettings::Transition(-4)), u"Default");
    settings.pdfVersion = PDFSettings::PdfX3;
    EXPECT_EQ(settings.GetOpenModeAsString() + settings.GetTransitionAsString(), "");
    // A transition passed as an argument is named regardless of the version the object holds.
    EXPECT_EQ(settings.GetTransitionAsUserString(PDFSettings::Transition::Dissolve), u"Dissolve");
    EXPECT_EQ(PDFSettings::PDFVersion(PDFSettings::PdfX3), u"PDF/X3");
    EXPECT_EQ(settings.GetMinResolution(), 150);

    CDocPrintInfoBase info;
    settings.PreparePrintInfo(&info);
    // The bleed is the one unit that Unusual added, and the crop marks come from PI_CropAll.
    EXPECT_TRUE(info.CropOnAll() && info.GetCurrentBleed() == 1);
}

TEST_F(Settings, PasswordsReachTheFileButNotUnderPdfX) {
    AddSecrets(settings);
    // One permission stays granted, so the output shows that restrictions are applied one by one
    // and not all together.
    settings.noPrint = false;
    // The device must protect the file from the settings it was constructed with, even when
    // OnPreOpen was not called.
    for (const bool prepared : {true, false}) {
        device = std::make_unique<CPDFDevice>(&settings);
        if (prepared)
            settings.OnPreOpen(device.get());
        ASSERT_TRUE(device->Open(FromUtf8(path)));
        device->BeginPage(MixedPage::paper);
        device->Close();
        EXPECT_THAT(Ask("pdfinfo -upw sesame %s"), HasSubstr("print:yes copy:no change:no addNotes:no"));
        EXPECT_THAT(Ask("pdfinfo %s"), HasSubstr("Incorrect password")) << prepared;
    }

    settings.pdfVersion = PDFSettings::PdfX1;
    // The passwords are still set here, yet the page must publish and pass the soundness check in
    // Close.
    Publish([](CRenderContext&) {});
}

TEST_F(Settings, ProtectionThatDoesNotCountIsTold) {
    // A password that is not required and a restriction without a password each give one warning,
    // the complete set gives none, and the same set under PDF/X-1 gives two. No file is opened, so
    // the warnings come from OnPreOpen alone.
    struct {
        void (*change)(PDFSettings&);
        size_t warnings;
    } const cases[] = {{[](PDFSettings&) {}, 0},
                       {[](PDFSettings& s) { s.password = u"sesame"; }, 1},
                       {[](PDFSettings& s) { s.noPrint = true; }, 1},
                       {[](PDFSettings& s) { AddSecrets(s); }, 0},
                       {[](PDFSettings& s) { AddSecrets(s), s.pdfVersion = PDFSettings::PdfX1; }, 2}};
    for (const auto& [change, warnings] : cases) {
        PDFSettings given;
        change(given);
        CPDFDevice file(&given);
        given.OnPreOpen(&file);
        EXPECT_EQ(file.GetOutputWarnings().size(), warnings) << warnings;
    }
}

TEST_F(Settings, APasswordThatReadersOfTheVersionCannotTakeIsTold) {
    AddSecrets(settings);
    // Accented Latin letters pass even at 1.3, while Cyrillic is reported at 1.5 and accepted at
    // 1.7.
    for (const auto& [text, version, told] : {std::tuple{u"gehüïm", PDFSettings::Pdf13, false},
                                              {u"пароль", PDFSettings::Pdf15, true},
                                              {u"пароль", PDFSettings::Pdf17, false}})
        for (CString* const password : {&settings.password, &settings.masterPassword}) {
            // Only one of the two passwords is replaced at a time, so each is shown to be checked
            // by itself; the old text returns at the end of the round.
            const CString kept  = std::exchange(*password, text);
            settings.pdfVersion = version;
            CPDFDevice file(&settings);
            settings.OnPreOpen(&file);
            ASSERT_TRUE(file.Open(FromUtf8(path)));
            std::string warnings;
            for (const CString& warning : file.GetOutputWarnings())
                warnings += ToUtf8(warning);
            // The flag compares as 0 or 1, so the version must be named exactly once when a
            // warning is due.
            EXPECT_EQ(CountOf(warnings, "PDF 1.5"), told) << ToUtf8(text);
            EXPECT_EQ(warnings.empty(), !told);
            *password = kept;
        }
}

TEST_F(Settings, WithoutAPasswordThatIsRequiredNothingIsPublished) {
    const CString profile = folder.Name("press.profile");
    AddSecrets(settings);
    ASSERT_TRUE(settings.SaveSettings(profile));

    TCAppRegistry::Instance().SetFile(folder.Name("colleague.xml")); // whose key is another
    settings = PDFSettings();
    ASSERT_TRUE(settings.LoadSettings(profile));
    // The passwords cannot be decoded with this key, but loading succeeds and keeps the demand for
    // them.
    EXPECT_TRUE(settings.requirePassword && settings.noCopy);
    const CString shared = folder.Name("shared.profile");
    // Saves a copy while the passwords are still unreadable. Copying and saving must both carry
    // the encoded originals along, as the owner's reading further down depends on it.
    EXPECT_TRUE(PDFSettings(settings).SaveSettings(shared));
    const auto publish = [&] {
        Open();
        device->BeginPage(MixedPage::paper);
        device->Close();
    };
    EXPECT_THROW(publish(), CPDFException);
    // One known password is not enough while the master password is also required and still
    // unreadable.
    settings.password = u"sesame";
    EXPECT_THROW(publish(), CPDFException);
    // The refused attempts must not leave an unprotected or partial file behind.
    EXPECT_FALSE(std::filesystem::exists(path));
    settings.requireMasterPassword = false;
    publish();
    EXPECT_THAT(Ask("pdfinfo %s"), HasSubstr("Incorrect password"));

    TCAppRegistry::Instance().SetFile(
        folder.Name("settings.xml")); // the owner opens what the colleague saved
    PDFSettings back;
    EXPECT_TRUE(back.LoadSettings(shared));
    EXPECT_EQ(std::pair(back.password, back.masterPassword),
              std::pair(CString(u"sesame"), CString(u"overlord")));

    TCAppRegistry::Instance().SetFile(u"/proc/none/settings.xml"); // where no key can be made
    // Saving fails rather than writing a profile whose required password could not be encoded;
    // once the requirement is dropped, the same call succeeds.
    EXPECT_FALSE(settings.SaveSettings(profile));
    settings.requirePassword = false;
    EXPECT_TRUE(settings.SaveSettings(profile));
}

TEST_F(Settings, HostileProfilesLeaveValuesThatTablesHave) {
    Unusual().SaveSettings(FromUtf8(path));
    // Both byte lists are made before the loop body first overwrites the file, so each damaged
    // variant derives from an intact original.
    for (const std::vector<BYTE>& good : {ReadFile(path), Archived(Unusual())})
        ForEachDamaged(good, 300, [&](const std::vector<BYTE>& bytes) {
            WriteFile(path, bytes);
            PDFSettings read;
            // The result is ignored because damage may or may not be noticed; what counts is that
            // the values left behind stay in range.
            read.LoadSettings(FromUtf8(path));
            // The casts catch negative values too: -1 becomes a huge unsigned number and fails the
            // upper bound.
            EXPECT_TRUE(unsigned(read.pdfVersion) <= 6 && unsigned(read.transparency) <= 3 &&
                        unsigned(read.colourSpace) <= 4 && read.transAreaDpi > 0);
        });
}

} // namespace
