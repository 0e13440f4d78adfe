/*
 * Tests two groups of printing objects: the print settings record and the draw modes that turn
 * colours into plates or surveys. Settings go out and back through a binary archive, XML, a short
 * job record and the oldest layout, and the result is compared with a source that has known odd
 * values. Draw modes are run on single pixels or inks, stored as XML and compared by behaviour.
 * Unusual and EveryMode supply the samples that the round-trip tests and the damaged-input test
 * share.
 */
#include "tests/support/Stored.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/colour/CMYKColour.h"
#include "src/colour/RGBColour.h"
#include "src/colour/RegistrationColour.h"
#include "src/print/DocPrintInfoBase.h"
#include "src/print/DrawModeSep.h"
#include "src/rendertree/output/RenderTreeDeviceSettings.h"
#include "tests/support/Damage.h"

#include <thread>
#include <tuple>

namespace {

using namespace test;
using namespace TovixGDI;

// Other tests depend on these exact values: the last margin, 400, is read back as the bottom one,
// and 1.25, 175, the mask flag, 12.5 and the paper name show up later as proof of where a setting
// came from. Changing one here means changing those expectations.
CDocPrintInfoBase Unusual() {
    CDocPrintInfoBase info;
    info.SetPrintMode(PI_ModeTiled);
    info.SetScale(1.25);
    info.SetMargins(false, 100, 200, 300, 400);
    info.SetCrop(PI_CropAll);
    info.SetPaperType(u"Coated");
    info.SetTransparentRes(175);
    info.SetMaskImage();
    info.SetStripSize(1234);
    info.SetGraphicTrapPercentage(12.5);
    return info;
}

std::unique_ptr<CDocPrintInfoBase> ReadInfo(const Bytes& bytes) {
    return Load(bytes, [](CArchive& archive) { return archive.ReadOwned<CDocPrintInfoBase>(); });
}

TEST(DocPrintInfo, BothStoredFormsComeBack) {
    // The loop binds by reference because a unique_ptr in an initializer list can't be copied out.
    for (const auto& read : {ReadInfo(AsObject(Unusual())), FromXml<CDocPrintInfoBase>(AsXml(Unusual()))}) {
        ASSERT_TRUE(read);
        EXPECT_EQ(AsXml(*read), AsXml(Unusual()));
        EXPECT_EQ(AsObject(*read), AsObject(Unusual()));
        EXPECT_EQ(read->GetMarginBottom(), 400);
        EXPECT_EQ(read->GetPaperType(), u"Coated");
    }
}

// There are two sets of defaults. ReInit gives bleed 5669, repeat to fill and stripped output,
// while reading a property without any keys gives 0, standard and normal. Strip size, scale and
// database entries agree in both.
TEST(DocPrintInfo, SomeOptionsStartOtherwiseThanAnAbsentKeyLeavesThem) {
    const auto optionsOf = [](const CDocPrintInfoBase& info) {
        return std::tuple(info.GetBleed(), info.GetPrintMulti(), info.GetOutputImage(), info.GetStripSize(),
                          info.GetScale(), info.GetDbaseEntries());
    };
    CDocPrintInfoBase info = Unusual();
    info.ReInit();
    EXPECT_EQ(optionsOf(info),
              std::tuple(5669, PI_MultiRepeatToFill, PI_ImageStripped, 5000, 1.0, CArray<int>{-1}));
    // Starting again from the odd values shows that absent keys overwrite: strip size 1234 becomes
    // 5000 and scale 1.25 becomes 1.0.
    info = Unusual();
    info.SetProperties(TCClassPropertySession::Create()->CreateProperty("empty"));
    EXPECT_EQ(optionsOf(info), std::tuple(0, PI_MultiStandard, PI_ImageNormal, 5000, 1.0, CArray<int>{-1}));
}

TEST(DocPrintInfo, AJobTakesItsLayoutFromItsRecordAndTheRestFromTheDocument) {
    CDocPrintInfoBase sent, job;
    sent.Set_nUpPrint(2, 3);
    sent.SetWorkAndTurn(true);
    // The same job object is loaded twice, so the lambda returns only what the record supplies;
    // the document's share is checked separately.
    const auto load = [&](const Bytes& record) {
        Load(record, [&](CArchive& archive) { return job._LoadForPrinting(Unusual(), archive), 0; });
        return std::tuple(job.GetPrintOverride(), job.Get_nUp_NumX(), job.Get_nUp_NumY(),
                          job.GetWorkAndTurn());
    };
    const Bytes record = Archived([&](CArchive& archive) { sent._SaveForPrinting(archive); });
    ASSERT_EQ(record.size(), 36u);
    EXPECT_EQ(load(record), std::tuple(PI_OverOldNUp, 2, 3, true));
    // The sender never set these four, so they can only have come from the document passed to
    // _LoadForPrinting.
    EXPECT_EQ(std::tuple(job.GetScale(), job.GetTransparentRes(), job.GetMaskImage(), job.GetPaperType()),
              std::tuple(1.25, 175, true, u"Coated"));
    EXPECT_NEAR(job.GetGraphicTrapPercentage(), 12.5, 1e-9);
    // Without this reset, the values from the first load could make the second one pass by
    // themselves. The second record drops the leading 4 of its 36 bytes, the version, and must
    // still give the same layout.
    job.ReInit();
    EXPECT_EQ(load({record.begin() + 4, record.end()}), std::tuple(PI_OverOldNUp, 2, 3, true))
        << "without a version";

    RenderTreeDeviceSettings settings;
    settings.SetFromDocPrintInfo(&job, nullptr);
    EXPECT_EQ(std::tuple(settings.transparency, settings.transAreaDpi),
              std::tuple(RenderTreeDeviceSettings::Transparency::Mask, 175));
}

TEST(DocPrintInfo, MarksTakeRoomAndCopiesNeedSharedSheets) {
    CDocPrintInfoBase info;
    info.SetShadeBar(true);
    EXPECT_EQ(info.GetMargin(), CRect(27'000, 0, 27'000, 0));
    info.SetCrop(PI_CropEdge);
    info.SetJobInformation(true);
    // Room for marks is shared, not summed: left and right stay at 27,000 when crop marks join the
    // shade bar, while the top grows to 57,000.
    EXPECT_EQ(info.GetMargin(), CRect(27'000, 57'000, 27'000, 27'000));

    // The count of 5 is kept but reported as 1 until the mode is multiple, and again as 1 once
    // each copy fills a page. The setter therefore needs no particular order with the mode.
    info.Set_MM_Copies(5);
    EXPECT_EQ(info.Get_MM_Copies(), 1);
    info.SetPrintMode(PI_ModeMultiple);
    EXPECT_EQ(info.Get_MM_Copies(), 5);
    info.SetPrintMulti(PI_MultiFullPage);
    EXPECT_EQ(info.Get_MM_Copies(), 1);

    info.InitForPrint(u"Title", u"Host");
    EXPECT_FALSE(info.Clone()->GetPrintDate().empty());
    EXPECT_NE(info.GetPrintDate(), info.GetPrintTime());
}

TEST(DrawModes, APlateTakesItsShareOfARecolouredPicture) {
    const CCMYKColour         tone(MakeKymc(200, 100, 0, 0));
    const CRegistrationColour marks;
    const CDrawModeSepCMYK    magenta(CDrawModeSepCMYK::SepMagenta);
    const CDrawModeSepSpot    spot(tone);
    // A plate writes its result as light, so 255 minus the channel is the amount of ink.
    const auto                inLight = [](const CDrawMode& plate, DWORD rgb, const CColour& recolour) {
        BYTE red = RedOf(rgb), green = GreenOf(rgb), blue = BlueOf(rgb);
        plate.Process(&red, &green, &blue, nullptr, &recolour, nullptr, 0);
        return 255 - red;
    };
    // With a black channel passed in, the values are already inks, so the result is read without
    // inverting.
    const auto inInks = [](const CDrawMode& plate, BYTE black, const CColour& recolour) {
        BYTE cyan = 0, red = 0, yellow = 0;
        plate.Process(&cyan, &red, &yellow, &black, nullptr, &recolour, nullptr, 0);
        return int(cyan);
    };
    const DWORD half = CColour::GetTintedRGB(tone.GetRGB(), 50);
    // Full tone gives the magenta plate its own share, 100. A 50 percent tint halves that to 50,
    // and on the spot plate it gives about half of 255, or 128.
    EXPECT_EQ(inLight(magenta, tone.GetRGB(), tone), 100);
    EXPECT_NEAR(inLight(magenta, half, tone), 50, 1);
    EXPECT_EQ(inLight(magenta, 0xFFFFFF, tone), 0);
    EXPECT_NEAR(inLight(spot, half, tone), 128, 2);
    // Registration colour puts the picture's full darkness on the plate: 255 - 0x40 = 191.
    EXPECT_EQ(inLight(spot, 0x404040, marks), 191);
    // Black 200 scaled by the magenta share is 200 * 100 / 255, about 78.
    EXPECT_EQ(inInks(magenta, 200, tone), 78);
    EXPECT_EQ(inInks(spot, 200, marks), 200);
}

// The tone is excluded from the cyan plate, yet a plain picture pixel of the same RGB must still
// print there, since the spot plate leaves it blank. In a blended picture the roles swap, so the
// pixel is never lost from both.
TEST(DrawModes, APixelThatLooksLikeASpotColourIsOnSomePlate) {
    const CCMYKColour      tone(MakeKymc(200, 0, 100, 0));
    const CDrawModeSepSpot spot(tone);
    CDrawModeSepCMYK       cyan;
    cyan.AddExcludedColour(&tone);
    const auto inkOn = [&](const CDrawMode& plate, bool blended) {
        CLtBitmap picture(CSize(1, 1), 24);
        picture.Clear(tone.GetRGB());
        blended ? plate.ProcessBlended(&picture, nullptr) : plate.Process(&picture, nullptr, nullptr);
        return 255 - picture.GetView().Row(0)[0];
    };
    EXPECT_GT(inkOn(cyan, false), 150);
    EXPECT_EQ(inkOn(spot, false), 0);
    EXPECT_EQ(inkOn(cyan, true), 0);
    EXPECT_EQ(inkOn(spot, true), 255);
}

TEST(DocPrintInfo, TheOldestFormLeavesTheRestAsItWas) {
    const Bytes       oldest = Archived([](CArchive& archive) {
        TCFF::SerializeSchema(archive, 0, 0);
        int    numbers[] = {PI_ModeFixed, 6, 11, 12, 21, 22, 30, 40};
        bool   automatic = false;
        double scale     = 0.5;
        for (int& number : numbers) {
            // The flag sits between the fourth and fifth numbers, and comparing addresses finds
            // that position. The top margin is then the second number after it, 22.
            if (&number == numbers + 4)
                TCFF::SerializeAsBool(archive, automatic);
            TCFF::SerializeAsDWord(archive, number);
        }
        TCFF::Serialize(archive, scale);
    });
    CDocPrintInfoBase read   = Unusual();
    Load(oldest, [&](CArchive& archive) { read.Serialize(archive); });
    EXPECT_EQ(read.GetPrintMode(), PI_ModeFixed);
    EXPECT_EQ(read.GetMarginTop(), 22);
    EXPECT_EQ(read.GetScale(), 0.5);
    // The old layout holds no such value, so the one from before the load stays.
    EXPECT_EQ(read.GetTransparentRes(), 175);
}

std::vector<std::unique_ptr<CDrawMode>> EveryMode() {
    const CCMYKColour logo(0x10203040, u"Logo");
    CDrawModeSepCMYK  yellow(CDrawModeSepCMYK::SepYellow, 15, 133);
    yellow.AddExcludedColour(&logo);
    yellow.AddOverPrintColour(&logo);
    yellow.AddOverPrintProcess(3);

    std::vector<std::unique_ptr<CDrawMode>> modes;
    modes.push_back(yellow.Clone());
    modes.push_back(CDrawModeSepSpot(logo, 45, 100).Clone());
    modes.push_back(CDrawModeNone().Clone());
    modes.push_back(CDrawModeInvert().Clone());
    modes.push_back(CDrawModeMono().Clone());
    modes.push_back(CDrawModeColourCount().Clone());
    return modes;
}

TEST(DrawModes, ComeBackFromTheirProperties) {
    for (const auto& mode : EveryMode()) {
        const auto read = FromXml<CDrawMode>(AsXml(*mode));
        ASSERT_TRUE(read);
        EXPECT_EQ(AsXml(*read), AsXml(*mode));
        // The first colour matches the one the sample plates exclude, overprint or print as a
        // spot, so a lost list entry would change an answer here as well as in the XML.
        for (const CCMYKColour& colour :
             {CCMYKColour(0x10203040, u"Logo"), CCMYKColour(0x4080C000), CCMYKColour(0xFF)}) {
            EXPECT_EQ(read->Process(colour, nullptr), mode->Process(colour, nullptr));
            EXPECT_EQ(read->CanDrawColour(colour), mode->CanDrawColour(colour));
        }
    }
}

TEST(StoredPrintingHostile, DamagedFormsAreRefusedOrUsable) {
    ForEachDamaged(AsObject(Unusual()), 500, [](const Bytes& bytes) {
        try {
            if (const auto info = ReadInfo(bytes))
                AsXml(*info);
        } catch (const CArchiveException&) {
        }
    });
    for (const auto& mode : EveryMode()) {
        const std::string xml = AsXml(*mode);
        ForEachDamaged(Bytes(xml.begin(), xml.end()), 200, [](const Bytes& bytes) {
            const auto read = FromXml<CDrawMode>(std::string(bytes.begin(), bytes.end()));
            // XML damage is refused by a null result alone, with no exception expected.
            if (!read)
                return;
            read->Clone()->Process(CCMYKColour(0x4080C000), nullptr);
            read->CanDrawColour(CCMYKColour(0x4080C000));
            if (const auto* plate = dynamic_cast<const CDrawModeSep*>(read.get())) {
                EXPECT_FALSE(plate->PsPageHeader().empty());
            }
        });
    }
}

TEST(DrawModes, ASurveyKeepsTheDarkestTintAndKnowsWhatItCannotKnow) {
    for (const bool darkest : {false, true}) {
        CDrawModeColourCount count;
        count.FindDarkest(darkest);
        BYTE inks[4] = {};
        // The order tells the two settings apart: 40 comes first and is kept by default, while the
        // darkest search ends with 20, the lowest tint. All three share one entry, so index 1
        // stays empty.
        for (const short tint : {40, 20, 60}) {
            CCMYKColour colour(MakeKymc(10, 20, 30, 40));
            colour.SetTint(tint);
            count.Process(inks, inks + 1, inks + 2, inks + 3, nullptr, nullptr, &colour, 0);
        }
        EXPECT_EQ(count.GetUsedCol(0)->GetTint(), darkest ? 20 : 40);
        EXPECT_FALSE(count.GetUsedCol(1));
        EXPECT_FALSE(count.UnknownColsUsed());
        CLtBitmap picture(CSize(1, 1), 24);
        // Blended pixels don't reveal which named colours went into them, so the survey has to
        // report unknown ones.
        count.ProcessBlended(&picture, nullptr);
        EXPECT_TRUE(count.UnknownColsUsed());
    }
}

TEST(DrawModesThreads, ColoursAreCountedOnce) {
    const CDrawModeColourCount count;
    {
        // The inner block matters: jthread joins in its destructor, so every thread has finished
        // before the totals are read.
        std::vector<std::jthread> threads;
        for (int t = 0; t < 8; ++t)
            threads.emplace_back([&] {
                BYTE red = 0, green = 0, blue = 0;
                for (int i = 0; i < 200; ++i) {
                    // i % 50 yields 50 distinct colours, as 49 * 5 = 245 still fits the low byte.
                    // Each thread offers every one four times, and all eight share one const
                    // counter.
                    const CRGBColour colour(i % 50 * 0x010305);
                    count.Process(&red, &green, &blue, nullptr, nullptr, &colour, 0);
                }
                // Registration colour must not add an entry, so the total stays at 50.
                const CRegistrationColour mark;
                count.Process(&red, &green, &blue, nullptr, nullptr, &mark, 0);
            });
    }
    EXPECT_EQ(count.UsedColours(), 50);
    EXPECT_FALSE(count.UnknownColsUsed());
}

} // namespace
