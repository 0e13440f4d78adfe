// Colours of a document painted in every way onto every output, through one transform or one colour manager
// that is given once. lcms2's own calculator says what they ought to be.

#include "tests/support/MixedPage.h"
#include "tests/support/Pixels.h"
#include "tests/support/Profiles.h"

#include "src/bitmaps/PictureCodecs.h"
#include "src/print/DrawModeSep.h"
#include "src/render/DrawingSessions.h"

#include <TovixGDI/Bitmaps.h>
#include <TovixGDI/Colours.h>
#include <TovixGDI/DeviceContexts.h>
#include <TovixGDI/Devices.h>
#include <TovixGDI/Fills.h>
#include <TovixGDI/LineStyles.h>
#include <TovixGDI/Pdf.h>
#include <TovixGDI/Printing.h>
#include <TovixGDI/RenderTargets.h>
#include <TovixGDI/RenderTrees.h>

#include <gtest/gtest.h>

#include <functional>

namespace {

using namespace TovixGDI;
using Kernel::CPtr;
using Kernel::MakePtr;
using test::MixedPage;
using ColourSpace = PDFSettings::ColourSpace;
using Levels      = std::vector<BYTE>; // red, green, blue, or cyan, magenta, yellow, black

// All places below are in points, and the pages hold thousandths of a point, which the outputs
// scale down by 0.001.
constexpr CRect paper = MixedPage::paper;
constexpr int   cell  = 24; // points

// ---- The page: a column for each colour, a row for each way

struct Sample {
    const char* name;
    bool        isInk;
    // The lowest byte is red for light, but black for inks, where cyan is the highest. Whatever
    // takes the word apart has to ask isInk first.
    DWORD       word; // RGB or KYMC
};

constexpr Sample samples[] = {{"red", false, RGB(200, 30, 40)},
                              {"blue", false, RGB(40, 90, 200)},
                              {"pale green", false, RGB(150, 210, 170)},
                              {"black ink", true, MakeKymc(0, 0, 0, 255)},
                              {"half of black ink", true, MakeKymc(0, 0, 0, 128)},
                              {"cyan", true, MakeKymc(255, 0, 0, 0)},
                              {"ink brown", true, MakeKymc(60, 160, 200, 40)}};

// The bytes go in the order in which bitmaps hold them: blue, green, red for light, and cyan,
// magenta, yellow, black for inks. Red, RGB(200, 30, 40), becomes 40, 30, 200.
CPtr<CBitmap> MakePicture(const Sample& sample) {
    const CPtr<CBitmap> picture =
        sample.isInk ? CPtr<CBitmap>(MakePtr<CCMYKBitmap>(8, 8, 32)) : MakePtr<CLtBitmap>(CSize(8, 8), 24);
    const TovixPixels::View view = picture->GetView();
    for (int y = 0; y < 8; ++y)
        for (int x = 0; x < 8; ++x)
            for (int i = 0; i < (sample.isInk ? 4 : 3); ++i)
                view.Row(y)[x * (sample.isInk ? 4 : 3) + i] =
                    BYTE(sample.word >> 8 * (sample.isInk ? 3 - i : 2 - i));
    return picture;
}

// As a document or metafile that is opened has it
CPtr<CBitmap> SaveAndLoad(const CBitmap& picture) {
    const IPictureCodecs& codecs = IPictureCodecs::Current();
    // PNG has no CMYK, so pictures in inks go through TIFF. The result is null if saving fails.
    const GUID            format = picture.IsCMYK() ? ContainerFormat::Tiff : ContainerFormat::Png;
    const auto            file   = codecs.Save(picture, format, CLtBitmap::DefaultCompression);
    return file ? codecs.Load(file->GetBytes(), format) : nullptr;
}

// All stops get the same colour, so the gradient is flat and its centre can be compared with the
// sample, though it is still painted by the code for gradients.
template <class Gradient>
CPtr<CFill> MakeGradient(const CColour& colour, const CRect& box) {
    const auto fill = MakePtr<Gradient>();
    for (CColourIntPair& stop : fill->GetColourIntPairs())
        stop.SetColour(colour);
    fill->SetDefaultControls(box);
    return fill;
}

// One manner of painting a sample into a box. It gets both the sample and the colour made from it,
// since pictures are built from the raw word and brushes from the colour.
struct Way {
    const char*                                                                           name;
    std::function<void(MixedPage&, const CRect& inPoints, const Sample&, const CColour&)> paint;
};

// The gradient's controls are set from item.box, which is in the units of the page, and not from
// the box in points.
template <class Gradient>
Way Filled(const char* name) {
    return {name, [](MixedPage& page, const CRect& box, const Sample&, const CColour& colour) {
                MixedPage::Item& item = page.AddBox(box, 0);
                item.brush = MakePtr<CGDIBrush>(MakeGradient<Gradient>(colour, item.box).get(), nullptr);
            }};
}

// GreysKeepTheirTones takes the first three by index as boxes, lines and text, so these have to
// stay first and in this order. New ways can go at the end, where they add a row to the page.
const std::vector<Way>& Ways() {
    static const std::vector<Way>
        ways = {{"solid",
                 [](MixedPage& page, const CRect& box, const Sample&, const CColour& colour) {
        page.AddBox(box, 0).brush = MakePtr<CGDIBrush>(&colour);
                 }},
                {"line",
                 [](MixedPage& page, const CRect& box, const Sample&, const CColour& colour) {
        const CFillSolid      fill(colour);
        // 14 points broad in a box of 20, so the centre, where the colour is read, lies well
        // inside the line.
        const CLineStyleSolid broad(14000);
        MixedPage::Item&      item   = page.AddBox(box, 0);
        // The assignment below replaces the whole item, its box too, so the ends are worked out
        // from the box before it.
        const int             y      = item.box.CenterPoint().y;
        const CPoint          ends[] = {{item.box.left, y}, {item.box.right, y}};
        item = {.polygons = T2DPolyPolygon(T2DArrayPoint(ends, 2)), .pen = MakePtr<CGDIPen>(&fill, &broad)};
                 }},
        {"text",
         [](MixedPage& page, const CRect& box, const Sample&, const CColour& colour) {
        MixedPage::Item& item = page.AddBox(box, 0);
        // Without its polygons the item paints text alone. The character is the full block, which
        // covers the centre of the cell as a letter might not.
        item.polygons         = {};
        item.text             = u"\u2588";
        item.brush            = MakePtr<CGDIBrush>(&colour);
         }},
        Filled<CFillLinear>("linear"), Filled<CFillRadial>("radial"), Filled<CFillConical>("conical"),
        Filled<CFillFourColour>("four-colour"),
        {"picture", [](MixedPage& page, const CRect& box, const Sample& sample,
                       const CColour&) { page.AddPicture(box, MakePicture(sample)); }},
        {"loaded picture", [](MixedPage& page, const CRect& box, const Sample& sample,
                              const CColour&) { page.AddPicture(box, SaveAndLoad(*MakePicture(sample))); }},
        {"picture fill",
         [](MixedPage& page, const CRect& box, const Sample& sample, const CColour&) {
        MixedPage::Item& item = page.AddBox(box, 0);
        const auto       fill = MakePtr<CFillBitmap>();
        fill->SetBitmapForFill(MakePicture(sample));
        fill->SetControlsForNonTiling(item.box);
        item.brush = MakePtr<CGDIBrush>(fill.get(), nullptr);
         }},
        {"fading", // but not at all
         [](MixedPage& page, const CRect& box, const Sample&, const CColour& colour) {
        MixedPage::Item& item   = page.AddBox(box, 0);
        // White at every stop leaves the fill as opaque as before, but the brush now has a
        // transparency, and outputs must take it through the code for that. The colour expected is
        // still that of the solid box.
        const auto       opaque = MakePtr<CTransparencyLinear>();
        for (CColourIntPair& stop : opaque->GetColourIntPairs())
            stop.SetColour(CRGBColour(0xFFFFFF));
        opaque->SetDefaultControls(item.box);
        const CFillSolid fill(colour);
        item.brush = MakePtr<CGDIBrush>(&fill, opaque.get());
         }},
        {"flattened", // under something that changes nothing
         [](MixedPage& page, const CRect& box, const Sample&, const CColour& colour) {
        page.AddBox(box, 0).brush = MakePtr<CGDIBrush>(&colour);
        // White multiplied with anything gives that thing back. The blend mode still makes an
        // output mix the two boxes, and the colour must come through this unchanged.
        CFillSolid clear(RGB(255, 255, 255));
        clear.SetBlendMode(Fill::Multiply);
        page.AddBox(box, 0).brush = MakePtr<CGDIBrush>(&clear, nullptr);
         }}};
    return ways;
}

// Each cell leaves a gap of 4 points before its box of 20. Column 2, row 1 is the box from (52,
// 28) to (72, 48), and is read at its centre (62, 38).
CRect CellOf(size_t column, size_t row) {
    return CRect(CPoint(int(column) * cell + 4, int(row) * cell + 4), CSize(cell - 4, cell - 4));
}

MixedPage MakePage() {
    MixedPage page;
    for (size_t row = 0; row < Ways().size(); ++row)
        for (size_t column = 0; column < std::size(samples); ++column) {
            const Sample&     sample = samples[column];
            // Both colours are made from the same word, but just the one that suits isInk has a
            // meaning. The cast below gives the two a common type, so that the choice refers to
            // the objects and copies neither.
            const CRGBColour  light(sample.word);
            const CCMYKColour ink(sample.word);
            Ways()[row].paint(page, CellOf(column, row), sample,
                              sample.isInk ? static_cast<const CColour&>(ink) : light);
        }
    return page;
}

// ---- The document

bool IsPress(const CString& profile) { return profile.find(u"cmyk") != CString::npos; }

// Serves both kinds of output: those that take a single transform get one from To, and those that
// take a colour manager get the document itself. Expect then gives the levels that either should
// arrive at.
struct Document : IColourManager {
    CString colours = u"compatibleWithAdobeRGB1998.icc", inks = u"default_cmyk.icc";
    // Members are initialised in the order of their declaration, so press can take its value from
    // inks only because inks stands above it.
    CString screen = u"sRGB.icc", press = inks; // where it goes

    CPtr<CGDIColourTransform> To(const CString& device, bool cmyk) const {
        const auto transform = MakePtr<CGDIColourTransform>();
        transform->SetLogColSpaceRgb(colours);
        transform->SetLogColSpaceCmyk(inks);
        transform->SetDestinationProfile(device, cmyk);
        return transform;
    }

    bool                            IsCMYKDocument() const override { return false; }
    // A profile that is asked for by name comes first. Without one, inks go to the press and light
    // goes to the screen.
    CPtr<const CGDIColourTransform> GetWorkingTransform(bool cmyk, const CString& profile) const override {
        return To(!profile.empty() ? profile : cmyk ? press : screen, cmyk);
    }

    // What lcms2 makes of a sample
    Levels Expect(const Sample& sample, const CString& device) const {
        // The kind of the device sets how many levels come back, four for a press and three for a
        // screen, whatever the sample has itself.
        const bool cmyk = IsPress(device);
        Levels     levels;
        // Here red comes first, unlike in the bytes of a picture, because lcms2 and the readers of
        // the outputs use that order.
        for (int i = 0; i < (sample.isInk ? 4 : 3); ++i)
            levels.push_back(BYTE(sample.word >> 8 * (sample.isInk ? (3 - i) : i)));
        const CString& source = sample.isInk ? inks : colours;
        // Nothing is converted if source and device are the same. Black ink alone also stays black
        // ink alone on any press: half of black has no bits above its lowest byte, so it is
        // expected as 0 0 0 128. The ink brown has other inks and is converted.
        const bool     stays  = source == device || (sample.isInk && cmyk && !(sample.word >> 8));
        if (stays)
            return levels;
        const auto pathOf = [](const CString& profile) {
            return test::profileFolder + (IsPress(profile) ? "ghostscript/" : "") + ToUtf8(profile);
        };
        Levels out;
        // Relative colorimetric intent with black point compensation. The outputs are held to the
        // same choice, so a change of intent there has to be made here as well.
        for (const double level : test::Transicc("-t1 -b -i" + pathOf(source) + " -o" + pathOf(device),
                                                 levels, int(levels.size()), cmyk ? 4 : 3))
            out.push_back(BYTE(std::lround(level)));
        return out;
    }
};

// ---- The outputs

using Read = std::function<Levels(int x, int y)>;

// The function holds a counted pointer to the bitmap, so it can be called long after the context
// or target that painted it is gone.
Read FromBitmap(CPtr<const CBitmap> bitmap) {
    return [=](int x, int y) -> Levels {
        const TovixPixels::View view = bitmap->GetView();
        if (bitmap->IsCMYK()) {
            const BYTE* const pixel = view.Row(y) + RowBytes(view.layout, x);
            return {pixel[0], pixel[1], pixel[2], pixel[3]};
        }
        // Light comes back as red, green and blue whatever the layout of the bitmap; alpha is left
        // out.
        TovixPixels::Colour32 colour;
        TovixPixels::ReadAsSeen(view, x, y, 1, &colour);
        return {RedOf(colour), GreenOf(colour), BlueOf(colour)};
    };
}

std::string ToText(const Levels& levels) {
    std::string text;
    for (const BYTE level : levels)
        text += FormatA(text.empty() ? "%d" : " %d", level);
    return text;
}

// Ghostscript's picture of a page, or of as many as there are plates
Read FromFile(const test::TempFolder& folder, const char* device, int channels) {
    // At 72 dots to the inch one pixel is one point, so all outputs are read at the same places.
    // Ghostscript itself fills in the %d with the number of the page. Anything it prints, even a
    // warning, fails the test.
    const test::Outcome outcome = test::Run(FormatA("gs -q -dSAFER -sDEVICE=%s -r72 -o %s %s", device,
                                                    folder.Path("pixels%d"), folder.Path("page")));
    EXPECT_EQ(outcome.output, "");
    std::vector<std::vector<BYTE>> pages;
    // One channel means plates, of which four pages are read; otherwise a single page is. The
    // files are read here and not in the function returned, because the caller's folder is gone by
    // the time that is called.
    for (int page = 1; pages.size() < (channels == 1 ? 4u : 1u); ++page)
        pages.push_back(test::ReadFile(folder.Path(FormatA("pixels%d", page))));
    return [=](int x, int y) -> Levels {
        const size_t size  = size_t(MixedPage::points.cx) * MixedPage::points.cy * channels;
        const size_t place = (size_t(y) * MixedPage::points.cx + x) * channels;
        Levels       levels;
        for (const auto& page : pages)
            for (int i = 0; i < channels; ++i) {
                // The pixels are the end of the file, so counting back from there skips a header
                // of any length. A file that is too short reads as 0 and does not run out of
                // bounds.
                const BYTE level = page.size() < size ? 0 : page[page.size() - size + place + i];
                // A plate is a grey picture in which 255 is bare paper, so it is turned round:
                // grey 0 is 255 of ink. With one level from each page, four plates make up cyan,
                // magenta, yellow, black.
                levels.push_back(channels == 1 ? 255 - level : level);
            }
        return levels;
    };
}

using Given = const CGDIColourTransform*;

Read Context(MixedPage& page, Given transform, bool inks) {
    CBitmapRC context(inks ? RC_ColourOrder::Cmyk : RC_ColourOrder::Bgr);
    context.Create(MixedPage::points, CBitmapRC::Depth32);
    context.SetViewTransform(T2DLtScale(0.001));
    context.SetColourTransform(transform);
    // Zero is bare paper in inks, while light needs white.
    context.Clear(inks ? 0 : 0xFFFFFFFF);
    context.Render(&page);
    return FromBitmap(context.DetachBitmap());
}

Read Target(MixedPage& page, Given transform, bool inks, bool fromTree) {
    BitmapRenderTarget target;
    target.Create(MixedPage::points, inks ? BitmapRenderPixelFormat::Cmyka : BitmapRenderPixelFormat::Rgba,
                  BitmapRenderBlendFormat::Opaque);
    target.SetColourTransform(transform);
    inks ? target.Clear(CCMYKColour()) : target.Clear(CRGBColour(RGB(255, 255, 255)));
    target.SetViewTransform(T2DLtScale(0.001));
    // Either the page is recorded and its tree replayed, or it draws straight onto the target.
    // Both must give the same colours with the same transform.
    if (fromTree)
        DrawRenderTreeInArea(&target, CRect({}, MixedPage::points), page.Record().get(), nullptr);
    else
        page.Draw(target);
    return FromBitmap(target.Detach(nullptr));
}

// The context is given nothing but its document.
Read Pdf(MixedPage& page, const IColourManager& colours, bool fromTree, const PDFSettings& settings) {
    const test::TempFolder folder;
    CPDFDevice             document(&settings);
    // The settings act before and after the document is opened, so these calls frame Open. The
    // colour manager is set before the first page begins.
    settings.OnPreOpen(&document);
    EXPECT_TRUE(document.Open(folder.Name("page"), settings.GetOpenOptions()));
    settings.OnPostOpen(&document, nullptr);
    document.SetColourManager(&colours, true);
    if (fromTree) {
        PDFRenderTreeVisitor visitor(&document);
        visitor.BeginPage(paper, {}, {});
        visitor.Render(page.Record().get());
        visitor.EndPage();
        EXPECT_FALSE(visitor.IsAborting());
    } else {
        document.BeginPage(paper);
        // The context's colour order follows the document that was opened, so that painting in
        // light or in inks agrees with the settings.
        CPdfRC context(document.IsCMYK() ? RC_ColourOrder::Cmyk : RC_ColourOrder::Bgr);
        context.SetPDFSettings(&settings);
        context.Create(paper, document.GetHandle());
        context.Render(&page);
        EXPECT_FALSE(context.HadError());
        document.EndPage();
    }
    // The file has to be complete before Ghostscript reads it.
    document.Close();
    const bool inks = settings.colourSpace == ColourSpace::Cmyk;
    return FromFile(folder, inks ? "pamcmyk32" : "ppmraw", inks ? 4 : 3);
}

TCPrinter MakePrinter() {
    TCPrinter device;
    // 1600 x 1200 dots at 288 to the inch are 400 x 300 points, with four dots to a point. The
    // view transform of 0.004 in Printer comes from this, as four dots to a thousand units.
    device.printer = {.dpi = {288, 288}, .paper = {1600, 1200}, .margins = {}};
    return device;
}

// The ink is 0 to 3, in the order of the levels in a reading. The modes are static because the
// context and the device are handed a pointer, which must outlast this call.
const CDrawMode* MakePlate(int ink) {
    static const CDrawModeSepCMYK plates[] = {
        CDrawModeSepCMYK(CDrawModeSepCMYK::SepCyan), CDrawModeSepCMYK(CDrawModeSepCMYK::SepMagenta),
        CDrawModeSepCMYK(CDrawModeSepCMYK::SepYellow), CDrawModeSepCMYK(CDrawModeSepCMYK::SepBlack)};
    return &plates[ink];
}

Read Printer(MixedPage& page, Given transform, bool plates) {
    const test::TempFolder folder;
    const auto             dc = MakePrinter().CreatePrinterDC();
    CPrinterRC             context;
    context.Create(CRect(0, 0, 1600, 1200));
    context.AttachDeviceDC(dc.get());
    context.SetViewTransform(T2DLtScale(0.004));
    context.SetRCFlags(RC_Flags::PostScript | (plates ? DWORD(RC_Flags::Separation) : 0));
    context.SetTransparentOptions(288, false, false, CPrinterRC::ImageWhole);
    context.SetColourTransform(transform);
    const DOCINFOW job{u"Colours", folder.Name("page")};
    dc->StartDocW(&job);
    // Each plate is the whole page rendered again under its own mode, on a page of its own.
    // FromFile takes the pages in this order, so changing it would swap the inks in every reading.
    for (int ink = 0; ink < (plates ? 4 : 1); ++ink) {
        context.PushDrawMode(plates ? MakePlate(ink) : nullptr);
        context.StartPage();
        context.Render(&page);
        context.EndPage();
        context.PopDrawMode();
    }
    // The job is ended before its file is read.
    EXPECT_GT(context.EndDoc(), 0);
    return FromFile(folder, plates ? "pgmraw" : "ppmraw", plates ? 1 : 3);
}

Read TreePrinter(MixedPage& page, const IColourManager& colours, bool plates) {
    const test::TempFolder         folder;
    const TCPrinter                printer = MakePrinter();
    const RenderTreeDeviceSettings settings;
    PrinterRenderTreeDevice        device(&printer, &settings);
    device.SetColourManager(&colours);
    const DOCINFOW job{u"Colours", folder.Name("page")};
    EXPECT_TRUE(device.StartDocW(&job));
    // As in Printer, a page for each ink, but the mode is set on the device and the recorded tree
    // is rendered. The colours come from the manager instead of a transform.
    for (int ink = 0; ink < (plates ? 4 : 1); ++ink) {
        device.SetDrawMode(plates ? MakePlate(ink) : nullptr);
        device.StartPage();
        DeviceRenderTreeVisitor visitor(&device);
        visitor.Render(page.Record().get());
        EXPECT_FALSE(visitor.IsAborting());
        device.EndPage();
    }
    EXPECT_TRUE(device.EndDoc());
    return FromFile(folder, plates ? "pgmraw" : "ppmraw", plates ? 1 : 3);
}

// Every patch that is more than five levels off
std::string FindWrong(const Document& document, const CString& device, const Read& read) {
    std::string wrong;
    // The wanted levels depend on the column alone, so lcms2 is asked once for each sample and not
    // for each cell.
    for (size_t column = 0; column < std::size(samples); ++column) {
        const Levels wanted = document.Expect(samples[column], device);
        for (size_t row = 0; row < Ways().size(); ++row) {
            const CPoint at  = CellOf(column, row).CenterPoint();
            const Levels got = read(at.x, at.y);
            // A difference of 5 passes and 6 does not. Readings of different lengths are never
            // equal, so three levels where four are wanted count as wrong too.
            if (!std::ranges::equal(got, wanted, [](int a, int b) { return std::abs(a - b) <= 5; }))
                wrong += FormatA("\n%s, %s: %s for %s", samples[column].name, Ways()[row].name, ToText(got),
                                 ToText(wanted));
        }
    }
    return wrong;
}

struct OneColour : testing::Test {
    Document  document;
    MixedPage page = MakePage();

    // Compares the whole list with empty text, so one failure names every patch that is off and
    // not just the first.
    void Expect(const std::string& output, const CString& device, const Read& read) const {
        EXPECT_EQ(FindWrong(document, device, read), "") << output;
    }
};

// Given the way to a screen, or the way to another press
TEST_F(OneColour, OneTransformServesEverySurface) {
    const auto toScreen = document.To(document.screen, false), toPress = document.To(u"ps_cmyk.icc", true);
    for (const bool screen : {true, false}) {
        const Given   given = screen ? toScreen.get() : toPress.get();
        // A transform to a screen says nothing about inks, and one to a press nothing about light.
        // The surface of the other kind is then expected in the document's own profile: with the
        // press transform, RGB 200 30 40 stays 200 30 40 on a surface of light, while ink brown is
        // converted to the document's RGB.
        const CString light = screen ? document.screen : document.colours;
        const CString ink   = screen ? document.inks : CString(u"ps_cmyk.icc");
        const auto    name  = [=](const char* surface) {
            return std::string(screen ? "screen, " : "press, ") + surface;
        };
        Expect(name("context"), light, Context(page, given, false));
        Expect(name("context in inks"), ink, Context(page, given, true));
        Expect(name("target"), light, Target(page, given, false, false));
        Expect(name("target in inks"), ink, Target(page, given, true, false));
        Expect(name("replayed tree"), light, Target(page, given, false, true));
        Expect(name("replayed tree in inks"), ink, Target(page, given, true, true));
        Expect(name("printer"), light, Printer(page, given, false));
        Expect(name("plates"), ink, Printer(page, given, true));
    }
}

TEST_F(OneColour, OneManagerServesEveryOutput) {
    for (const bool tree : {false, true}) {
        const auto name = [=](const char* output) {
            return std::string(tree ? "tree, " : "context, ") + output;
        };
        PDFSettings settings;
        settings.embedFonts  = true;
        // Three documents follow from the same settings, each changing what the one before left.
        // Their order matters, because nothing is set back between them.
        settings.colourSpace = ColourSpace::Rgb;
        Expect(name("PDF"), document.screen, Pdf(page, document, tree, settings));
        settings.colourSpace  = ColourSpace::Cmyk;
        settings.pdfVersion   = PDFSettings::PdfX1;
        settings.transparency = PDFSettings::Transparency::None;
        Expect(name("PDF/X"), document.press, Pdf(page, document, tree, settings));

        // The document's inks and press are now both another profile than the output intent. The
        // samples in inks must therefore be converted once more, to the intent, except for black
        // alone, which Expect leaves as it is.
        document.inks = document.press   = u"ps_cmyk.icc"; // of a version that PDF/X cannot hold
        settings.outputIntent            = u"default_cmyk.icc";
        settings.transformToOutputIntent = true;
        Expect(name("PDF/X for another press"), settings.outputIntent, Pdf(page, document, tree, settings));
        // Back to the default profiles, for the second round and for the printed trees after the
        // loop.
        document = {};
    }
    Expect("printed tree", document.screen, TreePrinter(page, document, false));
    Expect("plates of a tree", document.press, TreePrinter(page, document, true));
}

TEST_F(OneColour, GreyPicturesAreBlackInkAlone) {
    const auto grey    = MakePtr<CLtBitmap>(8, 8, 8, Kernel::ColourOrder::Grey);
    // Two bitmaps with the same bytes: in one the level is grey itself, in the other an index into
    // a palette of greys.
    const auto palette = MakePtr<CLtBitmap>(8, 8, 8, Kernel::ColourOrder::Bgr);
    palette->SetGreyScalePalette();
    for (const auto& picture : {grey, palette})
        for (int y = 0; y < 8; ++y)
            std::fill_n(picture->GetView().Row(y), 8, 130);

    page.items.clear();
    // Columns 0 and 2 have the grey picture, 1 and 3 the one with a palette. The last two also lie
    // under a white box that multiplies, so the pictures are tested both on their own and mixed
    // with something.
    for (size_t column = 0; column < 4; ++column) {
        page.AddPicture(CellOf(column, 0), column % 2 ? palette : grey);
        CFillSolid clear(RGB(255, 255, 255));
        clear.SetBlendMode(Fill::Multiply);
        if (column >= 2)
            page.AddBox(CellOf(column, 0), 0).brush = MakePtr<CGDIBrush>(&clear, nullptr);
    }
    PDFSettings settings;
    settings.colourSpace  = ColourSpace::Cmyk;
    settings.pdfVersion   = PDFSettings::PdfX1;
    settings.transparency = PDFSettings::Transparency::None;
    const auto press      = document.To(document.press, true);

    const std::pair<const char*, Read> outputs[] = {
        {"context", Context(page, press.get(), true)},
        {"target", Target(page, press.get(), true, false)},
        {"PDF of a context", Pdf(page, document, false, settings)},
        {"PDF of a tree", Pdf(page, document, true, settings)},
        {"plates", Printer(page, press.get(), true)},
        {"plates of a tree", TreePrinter(page, document, true)}};
    for (const auto& [name, read] : outputs)
        for (size_t column = 0; column < 4; ++column) {
            const CPoint at = CellOf(column, 0).CenterPoint();
            // 130 of light is 255 - 130 = 125 of black. This is compared exactly, as plain
            // arithmetic and no profile should decide it, and any trace of another ink fails.
            EXPECT_EQ(ToText(read(at.x, at.y)), "0 0 0 125") << name << ", picture " << column;
        }
}

// ---- Colours of light on a press

// By lcms2: how inks look, with solid black as light as it prints
std::vector<double> Look(const CString& press, const Levels& inks) {
    // Black point compensation is left out here, unlike in Expect and LookOf. With it, solid black
    // would be shown as 0 and its real lightness on paper lost.
    return test::Transicc("-t1 -i" + test::profileFolder + "ghostscript/" + ToUtf8(press) + " -o*sRGB", inks,
                          4, 3);
}

struct OnThePress : OneColour {
    // A page in sRGB through everything that makes inks of it
    void ForEachOutput(const std::function<void(const std::string&, const Read&)>& check) {
        // Made from the document as it is now, so GoTo has to be called first.
        const auto  press = document.To(document.press, true);
        PDFSettings settings;
        settings.embedFonts  = true;
        settings.colourSpace = ColourSpace::Cmyk;
        check("context", Context(page, press.get(), true));
        check("plates", Printer(page, press.get(), true));
        check("plates of a tree", TreePrinter(page, document, true));
        // With the press default_cmyk.icc the check runs nine times: three above and three for
        // each round here. Another press gives seven, without PDF/X. Version and transparency are
        // set anew before each PDF, since the first round leaves them changed.
        for (const bool tree : {false, true}) {
            const auto name = [=](const char* output) {
                return (tree ? "tree, " : "direct, ") + std::string(output);
            };
            check(name("target"), Target(page, press.get(), true, tree));
            settings.pdfVersion   = PDFSettings::Pdf17;
            settings.transparency = PDFSettings::Transparency::Alpha;
            check(name("PDF 1.7"), Pdf(page, document, tree, settings));
            settings.pdfVersion   = PDFSettings::PdfX1;
            settings.transparency = PDFSettings::Transparency::None;
            if (document.press == u"default_cmyk.icc") // PDF/X holds no profile of the other's version
                check(name("PDF/X"), Pdf(page, document, tree, settings));
        }
    }

    // With inks and press the same, only colours of light are converted, and these start from
    // sRGB.
    void GoTo(const CString& press) {
        document.colours = u"sRGB.icc";
        document.inks = document.press = press;
    }

    // What lcms2 shows of its own inks for these colours, three numbers for each
    std::vector<double> LookOf(const Levels& light) const {
        // Three levels for each colour become four inks and then three numbers again, so 18 greys
        // go in as 54 levels, become 72 inks and come back as 54 looks. The inks are rounded to
        // bytes between, as they are in the outputs.
        const std::string press = test::profileFolder + "ghostscript/" + ToUtf8(document.press);
        Levels            inks;
        for (const double ink :
             test::Transicc("-t1 -b -i" + test::screenProfile + " -o" + press, light, 3, 4))
            inks.push_back(BYTE(std::lround(ink)));
        return Look(document.press, inks);
    }
};

// Black ink alone, with the tones that the press's own greys have, as far as it is dark enough
TEST_F(OnThePress, GreysKeepTheirTones) {
    constexpr int columns = 9, greys = 2 * columns, ways = 3; // boxes, lines and text
    Levels        light;
    page.items.clear();
    // Greys 0, 15 and so on to 255, in two rows of nine for each way, which fills rows 0 to 5.
    // These end at 144 points, above the gradient's band at 200. The sample passed is empty, as
    // the first three ways use the colour alone.
    for (int i = 0; i < greys; ++i) {
        const CRGBColour grey(i * 15 * 0x010101);
        light.insert(light.end(), 3, BYTE(i * 15));
        for (int way = 0; way < ways; ++way)
            Ways()[way].paint(page, CellOf(i % columns, 2 * way + i / columns), {}, grey);
    }
    const CRect      band(0, 200, 400, 230);
    MixedPage::Item& fade = page.AddBox(band, 0);
    fade.brush            = CGDIBrush::CreateLinearFillBrush(fade.box, RGB(0, 0, 0), RGB(255, 255, 255));

    for (const CString press : {u"default_cmyk.icc", u"ps_cmyk.icc"}) {
        GoTo(press);
        const std::vector<double> wanted = LookOf(light);
        // The middle one of the three numbers, green, stands for lightness in all comparisons of
        // this test.
        const double              solid  = Look(press, {0, 0, 0, 255})[1];
        ForEachOutput([&](const std::string& name, const Read& read) {
            const auto expect =
                [&](const std::string& way, double atMost, const std::function<CPoint(int)>& placeOf) {
                Levels inks;
                for (int i = 0; i < greys; ++i) {
                    const Levels found = read(placeOf(i).x, placeOf(i).y);
                    // A grey may use no ink but black, not even a single level of another.
                    EXPECT_EQ(found[0] + found[1] + found[2], 0) << name << ", " << way << " " << i * 15;
                    inks.insert(inks.end(), found.begin(), found.end());
                }
                const std::vector<double> looks = Look(press, inks);
                for (int i = 0; i < greys; ++i) {
                    // 4 * i + 3 is the black of this grey and 4 * i - 1 that of the one before.
                    // Each lighter grey must have strictly less black, so two tones may not fall
                    // together.
                    EXPECT_TRUE(i == 0 || inks[4 * i + 3] < inks[4 * i - 1])
                        << name << ", " << way << " " << i * 15;
                    // Black ink alone gets no darker than solid. Tones that the press mixes darker
                    // than twice that lightness are out of its reach or close to it, so for them
                    // just the order above is tested.
                    if (i > 0 && wanted[3 * i + 1] >= 2 * solid) { // 0 is solid black
                        EXPECT_NEAR(looks[3 * i + 1], wanted[3 * i + 1], atMost)
                            << name << ", " << way << " " << i * 15;
                    }
                }
            };
            for (int way = 0; way < ways; ++way)
                expect(Ways()[way].name, 4,
                       [&](int i) { return CellOf(i % columns, 2 * way + i / columns).CenterPoint(); });
            // The place where the fade has the same level: grey 120 is at 120 * 400 / 255 = 188.
            // White would be at 400, just outside the page, and is read at 399. The gradient may
            // be off by 8, the flat ways by 4.
            expect("gradient", 8, [&](int i) { return CPoint(std::min(i * 15 * 400 / 255, 399), 215); });
        });
    }
}

// Every place of a gradient is the colour that a box of it would be.
TEST_F(OnThePress, ColoursOfLightFadeAsInTheWindow) {
    struct Fade {
        COLORREF from, to;
    };
    constexpr Fade fades[] = {
        {RGB(255, 255, 255), RGB(0, 90, 160)}, {RGB(0, 0, 255), 0}, {RGB(220, 30, 40), RGB(30, 160, 60)}};
    constexpr int places = 8, width = 256;
    page.items.clear();
    Levels light;
    int    top = 0;
    for (const auto& [from, to] : fades) {
        const CRect      box(0, top, width, top + 30);
        MixedPage::Item& item = page.AddBox(box, 0);
        item.brush            = CGDIBrush::CreateLinearFillBrush(item.box, from, to);
        top += 30;
        // Nine places from one end to the other, red first. Halfway from white to RGB(0, 90, 160)
        // the wanted light is 128, 173, 208.
        for (int i = 0; i <= places; ++i)
            for (int shift = 0; shift < 24; shift += 8)
                light.push_back(
                    BYTE(std::lround(std::lerp(BYTE(from >> shift), BYTE(to >> shift), double(i) / places))));
    }
    GoTo(u"default_cmyk.icc");
    const std::vector<double> wanted = LookOf(light);
    ForEachOutput([&](const std::string& name, const Read& read) {
        Levels inks;
        for (int row = 0; row < int(std::size(fades)); ++row)
            for (int i = 0; i <= places; ++i) {
                // The same places in pixels, 32 apart, in the middle of each band of 30. The two
                // ends move one pixel inwards, to 1 and 254, to keep off the edges of the box.
                const Levels found = read(std::clamp(i * width / places, 1, width - 2), row * 30 + 15);
                inks.insert(inks.end(), found.begin(), found.end());
            }
        const std::vector<double> looks = Look(document.press, inks);
        // Three numbers for each place and nine places for each gradient: number 30 belongs to
        // place 10 in all, which is gradient 1, place 1.
        for (size_t i = 0; i < wanted.size(); ++i)
            EXPECT_NEAR(looks[i], wanted[i], 8)
                << name << ", gradient " << i / 3 / (places + 1) << ", place " << i / 3 % (places + 1);
    });
}

// What changes nothing in the window changes nothing in inks.
TEST_F(OnThePress, NeutralGreysStayNeutralUnderBlendModes) {
    struct Neutral {
        Fill::BlendMode mode;
        BYTE            level;
    };
    // Each mode with the grey that leaves the ground as it is: black for the first five, middle
    // grey for the others. Middle grey lies between 127 and 128, so HardLight is tried from both
    // sides.
    constexpr Neutral neutrals[] = {{Fill::Screen, 0},      {Fill::Lighten, 0},     {Fill::ColorDodge, 0},
                                    {Fill::Difference, 0},  {Fill::Exclusion, 0},   {Fill::Overlay, 128},
                                    {Fill::SoftLight, 128}, {Fill::HardLight, 128}, {Fill::HardLight, 127}};
    page.items.clear();
    // The ground is added first so that everything else blends with it.
    page.AddBox({0, 0, 400, 300}, RGB(170, 200, 230));
    for (size_t column = 0; column < std::size(neutrals); ++column) {
        const auto [mode, level] = neutrals[column];
        CFillSolid solid(level * 0x010101u);
        // The picture brings its own colours, so its brush has no fill and serves to carry the
        // blend mode.
        CFillNone  none;
        solid.SetBlendMode(mode);
        none.SetBlendMode(mode);
        CFillLinear fade;
        for (CColourIntPair& stop : fade.GetColourIntPairs())
            stop.SetColour(*solid.GetColour());
        fade.SetBlendMode(mode);
        page.AddBox(CellOf(column, 0), 0).brush = MakePtr<CGDIBrush>(&solid, nullptr);
        MixedPage::Item& faded                  = page.AddBox(CellOf(column, 1), 0);
        fade.SetDefaultControls(faded.box);
        faded.brush        = MakePtr<CGDIBrush>(&fade, nullptr);
        const auto picture = MakePtr<CLtBitmap>(8, 8, 8, Kernel::ColourOrder::Grey);
        for (int y = 0; y < 8; ++y)
            std::fill_n(picture->GetView().Row(y), 8, level);
        page.AddPicture(CellOf(column, 2), picture).brush = MakePtr<CGDIBrush>(&none, nullptr);
    }
    GoTo(u"default_cmyk.icc");
    ForEachOutput([&](const std::string& name, const Read& read) {
        // Far from the cells, which end at 216 points across and 72 down, so this is the ground
        // with nothing on it. Comparing with it leaves the conversion of the ground itself out of
        // the test.
        const Levels ground = read(390, 290);
        for (int row = 0; row < 3; ++row)
            for (size_t column = 0; column < std::size(neutrals); ++column) {
                const CPoint at    = CellOf(column, row).CenterPoint();
                const Levels found = read(at.x, at.y);
                for (int ink = 0; ink < 4; ++ink)
                    EXPECT_NEAR(found[ink], ground[ink], 3) << name << ", row " << row << ", mode "
                                                            << neutrals[column].mode << ": " << ToText(found);
            }
    });
}

// As a solid grey does where the fade has reached it, and black alone is dark
TEST_F(OnThePress, AFadeToBlackBurns) {
    page.items.clear();
    page.AddBox({0, 0, 400, 300}, RGB(170, 200, 230));
    // White to black over the full 400 points. At 300 a quarter of the light is left, 255 / 4 or
    // about 64, which is the level of the second solid box below.
    CFillLinear fade;
    fade.Clear();
    fade.Add(CRGBColour(RGB(255, 255, 255)), 0);
    fade.Add(CRGBColour(RGB(0, 0, 0)), 10000);
    fade.SetControls({0, 0}, {400'000, 0});
    fade.SetBlendMode(Fill::ColorBurn);
    page.AddBox({0, 0, 400, 100}, 0).brush = MakePtr<CGDIBrush>(&fade, nullptr);
    for (const BYTE level : {0, 64}) {
        CFillSolid solid(level * 0x010101u);
        solid.SetBlendMode(Fill::ColorBurn);
        // Level 0 gives the box from 0 to 100, level 64 the one from 192 to 292. Their centres, 50
        // and 242, are read below.
        page.AddBox({level * 3, 100, level * 3 + 100, 200}, 0).brush = MakePtr<CGDIBrush>(&solid, nullptr);
    }
    GoTo(u"default_cmyk.icc");
    ForEachOutput([&](const std::string& name, const Read& read) {
        const Levels faded = read(300, 50), solid = read(242, 150), black = read(50, 150);
        for (int ink = 0; ink < 4; ++ink)
            EXPECT_NEAR(faded[ink], solid[ink], 6) << name << ": " << ToText(faded);
        // Burning with black has to drive at least one ink nearly to its full 255.
        EXPECT_GT(*std::ranges::max_element(black), 250) << name << ": " << ToText(black);
    });
}

TEST_F(OneColour, ATransformSetWithinAPageHoldsFromThereOn) {
    struct Changing : MixedPage {
        CPtr<const CGDIColourTransform> later;

        void Render(CRenderContext* context) override {
            // Painted before the transform is set, so the red must keep its levels, although the
            // box that multiplies comes after and makes the printer mix the two.
            const CBrushSession red(context, RGB(200, 30, 40));
            context->Rectangle({0, 0, 50'000, 50'000});
            context->SetColourTransform(later.get());
            CFillSolid clear(RGB(255, 255, 255));
            clear.SetBlendMode(Fill::Multiply);
            const CBrushSession veil(context, CGDIBrush(&clear, nullptr));
            context->Rectangle({0, 0, 50'000, 50'000});
        }
    } changing;
    changing.later = document.To(document.screen, false);
    // The printer starts without a transform. Had the later one reached back to the first
    // rectangle, the red would have been converted from the document's RGB to sRGB. The point (25,
    // 25) is the centre of the 50 points that both rectangles cover.
    EXPECT_EQ(ToText(Printer(changing, nullptr, false)(25, 25)), "200 30 40");
}

} // namespace
