// Pages made from seeds, through every way out. One that differs is shrunk to the traits that make it differ.
// To search further:  TOVIX_SEEDS="1 500" test_publication --gtest_filter='RandomPages*'

#include "examples/sheet/Press.h"
#include "tests/publication/RandomPage.h"
#include "tests/support/Files.h"
#include "tests/support/LineKinds.h"
#include "tests/support/PageMeasure.h"
#include "tests/support/Pictures.h"

#include "platform/pixels/PixelServices.h"

#include <TovixGDI/Codecs.h>
#include <TovixGDI/DeviceContexts.h>
#include <TovixGDI/Devices.h>
#include <TovixGDI/Fills.h>
#include <TovixGDI/Meshes.h>
#include <TovixGDI/Metafiles.h>
#include <TovixGDI/Pdf.h>
#include <TovixGDI/Printing.h>
#include <TovixGDI/RenderTargets.h>
#include <TovixGDI/RenderTrees.h>
#include <TovixGDI/Screens.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <tuple>

namespace {

using namespace sheet;
using namespace test;
using Picture      = CPtr<CBitmap>;
using Transparency = PDFSettings::Transparency;

// Everything is drawn three times as fine, and compared at a pixel to the point.
constexpr int      finer = 3, dpi = 72 * finer, side = finer * RandomPage::points;
constexpr CRect    paper = RandomPage::paper, onDevice(0, 0, side, side);
const T2DLtGeneral toDevice(onDevice, paper), sideways(0, 1, 0, -1, 0, paper.bottom);

void Render(CRenderContext& context, CRenderer& page, Destination destination = Destination::Screen) {
    context.SetColourTransform(MakeColourTransform(destination).get());
    context.Render(&page);
    Require(!context.HadError(), "not everything could be drawn");
}

// The four films, two by two
Picture ToFilms(const std::function<BYTE(int ink, int x, int y)>& level) {
    const auto films = MakePtr<CLtBitmap>(2 * side, 2 * side, 8, Kernel::ColourOrder::Grey);
    const auto view  = films->GetView();
    for (int y = 0; y < 2 * side; ++y)
        for (int x = 0; x < 2 * side; ++x)
            view.Row(y)[x] = level(y / side * 2 + x / side, x % side, y % side);
    return films;
}

Picture ToFilms(const pixels::View& inks) {
    return ToFilms([&](int ink, int x, int y) { return BYTE(255 - inks.Row(y)[4 * x + ink]); });
}

// ---- What is wanted

Picture Draw(CRenderer& page, bool inks, int threads = 1, const T2DLtGeneral& view = {}) {
    CBitmapRC context(inks ? RC_ColourOrder::Cmyk : RC_ColourOrder::Bgr, threads);
    Require(context.Create(onDevice.Size(), CBitmapRC::Depth32), "no bitmap");
    context.SetViewTransform(view + toDevice);
    context.Clear(inks ? 0 : 0xFFFFFFFF);
    Render(context, page, inks ? Destination::Press : Destination::Screen);
    const Picture bitmap = context.DetachBitmap();
    return inks ? ToFilms(*bitmap) : bitmap;
}

Picture InColours(CRenderer& page) { return Draw(page, false); }
Picture Sideways(CRenderer& page) { return Draw(page, false, 1, sideways); }
Picture InInks(CRenderer& page) { return Draw(page, true); }

std::unique_ptr<TMetaFile> Record(CRenderer& page) {
    TovixMetaFileRC recorder;
    recorder.SetDPI(dpi);
    Render(recorder, page);
    return recorder.DetachMetaFile();
}

// Trees record from render targets, on which the page's own metafile plays.
void Play(CRenderer& page, IRenderTarget& target) {
    const auto file = Record(page);
    target.SetViewTransform(toDevice);
    target.SetColourTransform(MakeColourTransform(Destination::Screen).get());
    file->Play(&target, file->GetBBox());
}

CPtr<BitmapRenderTarget> MakeTarget() {
    const auto target = MakePtr<BitmapRenderTarget>();
    target->Create(onDevice.Size(), BitmapRenderPixelFormat::Rgba, BitmapRenderBlendFormat::Opaque);
    target->Clear(CRGBColour(white));
    return target;
}

Picture OnTarget(CRenderer& page) {
    const auto target = MakeTarget();
    Play(page, *target);
    return target->Detach(nullptr);
}

CPtr<RenderTree> MakeTree(CRenderer& page) {
    TreeRenderTarget recorder;
    recorder.BeginDraw();
    recorder.SetDeviceClipRect(onDevice);
    Play(page, recorder);
    recorder.EndDraw();
    return recorder.GetTree();
}

// ---- The ways

struct File : TempFolder {
    const CString name = Name("page");

    // Ghostscript's pixels of all pages, one after the other
    std::vector<BYTE> Rip(const char* device, size_t bytes) const {
        const Outcome outcome = test::Run(
            FormatA("gs -q -dSAFER -sDEVICE=%s -r%d -o %s %s", device, dpi, Path("pixels%d"), Path("page")));
        Require(outcome.status == 0 && outcome.output.empty(), "Ghostscript says: " + outcome.output);
        std::vector<BYTE> all;
        for (int page = 1; all.size() < bytes * side * side; ++page) {
            const auto   file = ReadFile(Path(FormatA("pixels%d", page)));
            const size_t size = file.size() / (side * side) * side * side; // without the header
            Require(size > 0, "a page is missing");
            all.insert(all.end(), file.end() - size, file.end());
        }
        return all;
    }

    Picture RipColours() const {
        const auto bytes   = Rip("ppmraw", 3);
        const auto picture = MakePtr<CLtBitmap>(side, side, 24, Kernel::ColourOrder::Rgb);
        for (int y = 0; y < side; ++y)
            std::copy_n(&bytes[y * side * 3], side * 3, picture->GetView().Row(y));
        return picture;
    }

    Picture RipInks() const {
        const auto bytes = Rip("pamcmyk32", 4);
        return ToFilms([&](int ink, int x, int y) { return BYTE(255 - bytes[(y * side + x) * 4 + ink]); });
    }

    Picture RipPlates() const {
        const auto bytes = Rip("pgmraw", 4);
        return ToFilms([&](int ink, int x, int y) { return bytes[(ink * side + y) * side + x]; });
    }
};

using Output = std::function<Picture(CRenderer&)>;

enum class Road { Context, Tree };

Output Pdf(Road road, int version, Transparency transparency, bool plain = false,
           const T2DLtGeneral& view = {}) {
    return [=](CRenderer& page) {
        PDFSettings settings;
        settings.pdfVersion         = version;
        settings.transparency       = transparency;
        settings.transAreaDpi       = dpi;
        settings.embedFonts         = true;
        settings.excludeCommonFonts = false;
        settings.renderAsBitmap = settings.convertTextToOutlines = settings.expandCurves = plain;
        const bool inks = settings.retainSpotColour = settings.IsPDFX();
        settings.colourSpace = inks ? PDFSettings::ColourSpace::Cmyk : PDFSettings::ColourSpace::Rgb;

        const File          file;
        const ColourManager colours;
        CPDFDevice          document(&settings);
        settings.OnPreOpen(&document);
        Require(document.Open(file.name, settings.GetOpenOptions()), "no PDF file");
        settings.OnPostOpen(&document, nullptr);
        if (road == Road::Tree) {
            PDFRenderTreeVisitor visitor(&document);
            visitor.GetDevice()->SetColourManager(&colours);
            visitor.BeginPage(paper, {}, {});
            visitor.Render(MakeTree(page).get());
            visitor.EndPage();
            Require(!visitor.IsAborting(), "the page was abandoned");
        } else {
            document.SetColourManager(&colours, true);
            document.BeginPage(paper);
            CPdfRC context(inks ? RC_ColourOrder::Cmyk : RC_ColourOrder::Bgr);
            context.SetPDFSettings(&settings);
            context.Create(paper, document.GetHandle());
            context.SetViewTransform(view);
            Render(context, page, inks ? Destination::Press : Destination::Screen);
            document.EndPage();
        }
        document.Close();
        return inks ? file.RipInks() : file.RipColours();
    };
}

// Of 1296 dpi: a warp has a point every 100 of its pixels.
TCPrinter MakePrinter() {
    TCPrinter device;
    device.printer = {.dpi = {6 * dpi, 6 * dpi}, .paper = {6 * side, 6 * side}, .margins = {}};
    return device;
}

Output Printer(CPrinterRC::ImageOption image, bool clipped, bool plates = false,
               const T2DLtGeneral& view = {}) {
    return [=](CRenderer& page) {
        const File     file;
        const auto     dc = MakePrinter().CreatePrinterDC();
        const DOCINFOW job{u"Random", file.name};
        CPrinterRC     context;
        context.Create(CRect(0, 0, 6 * side, 6 * side));
        context.AttachDeviceDC(dc.get());
        context.SetViewTransform(view + toDevice + T2DLtScale(6));
        context.SetRCFlags(RC_Flags::PostScript | (plates ? DWORD(RC_Flags::Separation) : 0));
        context.SetTransparentOptions(dpi, false, clipped, image);
        context.SetAutoRasterise(false);
        dc->StartDocW(&job);
        for (int ink = 0; ink < (plates ? 4 : 1); ++ink) {
            const CDrawModeSepCMYK plate{CDrawModeSepCMYK::SepColour(CDrawModeSepCMYK::SepCyan + ink)};
            context.PushDrawMode(plates ? &plate : nullptr);
            context.StartPage();
            Render(context, page, plates ? Destination::Press : Destination::Screen);
            context.EndPage();
            context.PopDrawMode();
        }
        Require(context.EndDoc() > 0, "the job failed");
        return plates ? file.RipPlates() : file.RipColours();
    };
}

Picture TreeOntoAPrinter(CRenderer& page, bool plain) {
    const File               file;
    const ColourManager      colours;
    const TCPrinter          printer = MakePrinter();
    RenderTreeDeviceSettings settings;
    settings.transAreaDpi    = dpi;
    settings.noExtLineStyles = settings.noPolygonClipping = settings.expandCurves = plain;
    settings.transparency = plain ? Transparency::Strip : Transparency::None;
    PrinterRenderTreeDevice device(&printer, &settings);
    device.SetColourManager(&colours);
    const DOCINFOW job{u"Random", file.name};
    Require(device.StartDocW(&job) && device.StartPage(), "no job");
    DeviceRenderTreeVisitor visitor(&device);
    visitor.Render(MakeTree(page).get());
    Require(!visitor.IsAborting() && device.EndPage() && device.EndDoc(), "the job failed");
    return file.RipColours();
}

Picture TreeOnAScreen(CRenderer& page) {
    struct Window : RenderTargetDraw {
        CRenderer* page;
        void       Draw(RenderTargetContext* on) override { Play(*page, *on->GetRenderTarget()); }
        void       DrawWithBackBuffer(RenderTargetContext* on, RenderTargetContext*) override { Draw(on); }
    } window;
    window.page = &page;

    const auto target = MakeTarget();
    target->SetViewTransform(toDevice);
    target->SetColourTransform(MakeColourTransform(Destination::Screen).get());
    ScreenDrawing screen;
    screen.SetRenderContext(MakePtr<RenderTargetContext>(target.get()));
    screen.Create(onDevice);
    screen.AddInvalidArea(paper);
    screen.Draw(&window, true, true, true);
    return target->Detach(nullptr);
}

Output WindowsMetafile(bool enhanced) {
    return [=](CRenderer& page) -> Picture {
        constexpr int   windowDpi = 10 * dpi;
        constexpr CRect window(0, 0, 10 * side, 10 * side);
        const int       frame     = MulDiv(RandomPage::points, 2540, 72);
        const auto      recording = enhanced ? gdi::RecordEmf({0, 0, frame, frame}) : gdi::RecordWmf(window);
        CWindowsMetaFileRC context(enhanced);
        Require(context.InitOnDC(recording.get(), window, windowDpi, dpi, paper), "no metafile");
        if (const int pixels = MulDiv(RandomPage::points, recording->GetDeviceCaps(LOGPIXELSX), 72); enhanced)
            recording->SetViewportExt(CSize(pixels, pixels));
        context.SetAutoRasterise(false);
        Render(context, page);

        const auto played = MakePtr<CLtBitmap>(onDevice.Size(), 24);
        played->Clear(white);
        CDC& dc = *played->GetBitmapDC();
        Require(enhanced
                    ? gdi::Play(gdi::OpenEmf(gdi::Bits(gdi::FinishEmf(*recording))), onDevice, dc)
                    : gdi::Play(gdi::OpenWmf(gdi::Bits(gdi::FinishWmf(*recording), true, &window, windowDpi)),
                                onDevice, dc),
                "the metafile does not play");
        return played;
    };
}

Picture OwnMetafile(CRenderer& page) {
    struct Played : CRenderer {
        std::unique_ptr<TMetaFile> file;
        void Render(CRenderContext* context) override { file->Play(context, file->GetBBox()); }
    } played;
    CPtr<Kernel::RefRawData> bytes;
    Require(ExportMetafile(Record(page).get(), bytes), "the metafile is not saved");
    played.file = ImportMetafile(bytes->GetBytes());
    Require(played.file != nullptr, "the metafile is not loaded");
    return InColours(played);
}

struct Way {
    std::string       name;
    Output            got, wanted;
    RandomPage::Names beyond = {}; // what it cannot hold
};

RandomPage::Names operator+(RandomPage::Names some, const RandomPage::Names& more) {
    some.insert(more.begin(), more.end());
    return some;
}

std::vector<Way> MakeWays() {
    using Names = RandomPage::Names;
    // Devices clip with a hard edge, unless it is feathered.
    const Names ragged = {"outer clip ragged", "inner clip ragged"};
    // Erasing shows the paper where a page is flattened, and does nothing to a bitmap without a background.
    const Names erase = {"brush blend=erase", "pen blend=erase"};
    // A reader's dashes do not stretch to end on a vertex, and its lines have one width all round.
    const Names pdf = ragged + erase +
                      Names{"line=dashed",
                            "outer transform=stretch",
                            "inner transform=stretch",
                            "outer transform=collapse",
                            "inner transform=collapse",
                            "recoloured by the brush"};
    // A spot colour that is kept by name is not changed.
    const Names spots = {"recolour", "brightness"};
    // Polygons that become pictures with alpha lose their blend mode.
    const Names blends = {"brush blend", "pen blend"};
    // The own metafile records only some of the state, and a fill is stored without its recolouring.
    const Names own = ragged + Names{"shade",
                                     "brightness",
                                     "paper",
                                     "outer clip=pixels",
                                     "inner clip=pixels",
                                     "recoloured by the brush",
                                     "brush change=recolour",
                                     "pen change=recolour"};
    // A tree's replay fills what is open.
    const Names tree = erase + Names{"open and unfilled"};
    // A printer changes colours, and holds fills, in RGB; a bitmap of inks does so in inks.
    const Names films = ragged + Names{"brush blend=whole",
                                       "pen blend=whole",
                                       "recolour",
                                       "shade",
                                       "brightness",
                                       "warp of fills",
                                       "key",
                                       "brush layout=inks",
                                       "brush layout=inks alpha",
                                       "pen layout=inks",
                                       "pen layout=inks alpha",
                                       "brush change=shade",
                                       "brush change=recolour",
                                       "pen change=shade",
                                       "pen change=recolour",
                                       "recoloured by the brush"};

    using enum Transparency;
    return {
        {"threads", [](CRenderer& page) { return Draw(page, false, 2); }, InColours},
        {"pdf", Pdf(Road::Context, PDFSettings::Pdf15, Alpha), InColours, pdf + blends},
        {"pdf-mask", Pdf(Road::Context, PDFSettings::Pdf13, Mask), InColours, pdf},
        {"pdf-strips", Pdf(Road::Context, PDFSettings::Pdf13, Strip, true, sideways), Sideways, pdf},
        {"pdf-press", Pdf(Road::Context, PDFSettings::PdfX1a, None), InInks, pdf + spots},
        {"ps", Printer(CPrinterRC::ImageWhole, false), InColours, ragged},
        {"ps-strips", Printer(CPrinterRC::ImageStrips, true, false, sideways), Sideways, ragged},
        {"plates", Printer(CPrinterRC::ImageMask, false, true), InInks, films},
        {"wmf", WindowsMetafile(false), InColours, ragged},
        {"emf", WindowsMetafile(true), InColours, ragged},
        {"own", OwnMetafile, InColours, own},
        {"screen", TreeOnAScreen, OnTarget, tree},
        {"tree-pdf", Pdf(Road::Tree, PDFSettings::Pdf15, Alpha), OnTarget, pdf + tree},
        {"tree-pdf-mask", Pdf(Road::Tree, PDFSettings::Pdf13, Mask, true), OnTarget, pdf + tree},
        {"tree-ps", [](CRenderer& page) { return TreeOntoAPrinter(page, false); }, OnTarget, tree},
        {"tree-ps-plain", [](CRenderer& page) { return TreeOntoAPrinter(page, true); }, OnTarget, tree},
    };
}

// ---- The trial

struct Trial {
    Trial(const Way& way, CRenderer& page) {
        Host().onVerify   = [&](const char* place) { return failure = place, false; };
        Host().keyToggled = [](int key) { return key == VK_NUMLOCK; }; // a tree, however long it takes
        try {
            wanted = ScaledDown(*way.wanted(page), finer);
            got    = ScaledDown(*way.got(page), finer);
            wrong  = WrongPixels(*got, *wanted);
        } catch (const std::exception& error) {
            failure += error.what();
        }
        Host().onVerify   = nullptr;
        Host().keyToggled = nullptr;
    }

    bool Passes() const { return failure.empty() && wrong <= 0.5; }

    void Expect(const std::string& name, const std::string& content) const {
        EXPECT_TRUE(Passes()) << name << ": " << content << FormatA(" %.1f %% ", wrong) << failure;
        if (!Passes() && got) {
            Show(*got, "random-" + name);
            Show(*wanted, "random-" + name + "-wanted");
        }
    }

    Picture     got, wanted;
    double      wrong = 0; // per cent
    std::string failure;
};

void ExpectSame(const Way& way, int seed, RandomPage::Names leftOut) {
    RandomPage whole(seed, leftOut);
    Trial      smallest(way, whole);
    if (smallest.Passes())
        return;
    std::vector<std::string> needed = whole.traits;
    for (const bool objects : {true, false})
        for (const std::string& trait : whole.traits) {
            if (trait.ends_with("object=yes") != objects || !std::ranges::count(needed, trait))
                continue;
            const auto fewer = leftOut + RandomPage::Names{trait.substr(0, trait.find('='))};
            RandomPage page(seed, fewer);
            if (const Trial without(way, page); !without.Passes())
                std::tie(smallest, leftOut, needed) = std::tie(without, fewer, page.traits);
        }
    smallest.Expect(FormatA("%s-%d", way.name, seed), testing::PrintToString(needed));
}

TEST(RandomPages, LookTheSameOnEveryWayOut) {
    int first = 1, last = 1;
    if (const char* const seeds = std::getenv("TOVIX_SEEDS"))
        std::sscanf(seeds, "%d %d", &first, &last);
    for (int seed = first; seed <= last; ++seed)
        for (const Way& way : MakeWays())
            ExpectSame(way, seed, way.beyond);
}

// ---- Pages that once differed, shrunk

constexpr CRect middle(40'000, 40'000, 160'000, 160'000);

CPtr<CWarpMesh> MakeWarp(bool ofFills) {
    const auto mesh = MakePtr<CWarpMesh>();
    mesh->SetSrcBBox(middle);
    mesh->SetFromT2DEnvelopeStyle(3); // a pinch
    mesh->SetWarpFill(ofFills);
    return mesh;
}

void DrawPaletteOfLineFeeds(CRenderContext& page) {
    const auto  picture = MakePtr<CLtBitmap>(CSize(64, 64), 24);
    const CRect half(0, 0, 32, 64);
    picture->Clear(RGB(10, 10, 10));
    picture->Clear(coral, &half);
    page.DrawBitmap(picture.get(), middle);
}

void DrawClipped(CRenderContext& page, int feather) {
    const T2DArrayPoint  area(middle, true);
    const ClipParameters how(nullptr, feather, ALTERNATE);
    page.PushClipArea(&area, nullptr, &how);
    FillBox(page, paper, blue);
    page.PopClipArea();
}

void DrawStretchedSoftClip(CRenderContext& page) {
    const CTransformSession stretched(&page, T2DLtScale(1.2, 0.4));
    DrawClipped(page, 20'000);
}

void DrawWarpInFineUnits(CRenderContext& page) {
    const auto              mesh = MakeWarp(false);
    constexpr CRect         fine(0, 0, 2'000'000, 2'000'000);
    const CMeshSession      warped(&page, mesh.get());
    const CTransformSession placed(&page, middle, fine);
    FillBox(page, fine, blue);
}

void DrawWarpedInks(CRenderContext& page) {
    CFillSquare fill;
    fill.Clear();
    fill.Add(MakeSpotColour(), 0);
    fill.Add(CCMYKColour(MakeKymc(255, 0, 255, 0)), GradientEnd);
    fill.SetDefaultControls(middle);
    const auto          mesh = MakeWarp(true);
    const CMeshSession  warped(&page, mesh.get());
    const CBrushSession brush(&page, &fill, CTransparency::GetNull());
    page.Rectangle(middle);
}

void DrawUnbentPicture(CRenderContext& page) {
    const auto         mesh = MakeWarp(false);
    const CMeshSession warped(&page, mesh.get());
    const auto         picture = MakePtr<CLtBitmap>(CSize(8, 8), 24);
    picture->Clear(coral);
    page.DrawBitmap(picture.get(), CRect(80'000, 40'000, 120'000, 160'000));
}

void DrawPressureLineWithAnEnd(CRenderContext& page) {
    const auto style = MakeSwellingLine(24'000);
    style->SetFinishLineEnd(LineEnd::TriangularArrowFilled);
    style->SetIsInternalEnds(true);
    const CPenSession pen(&page, CFillSolid::GetStockBlack(), style.get());
    T2DArrayPoint     path;
    for (const CPoint corner : {CPoint(20'000, 100'000), CPoint(190'000, 100'000), CPoint(140'000, 125'000)})
        path.push_back(corner);
    page.PolyLine(path);
}

void DrawPaintedLineUnderAWarp(CRenderContext& page) {
    const auto mesh = MakeWarp(false);
    mesh->SetWarpLine(true);
    const CMeshSession warped(&page, mesh.get());
    const CPenSession  pen(&page, CFillSolid::GetStockBlack(), MakeInkStroke(30'000).get());
    page.Rectangle(middle);
}

void DrawLettersWithAVeiledLine(CRenderContext& page) {
    const CFontSession  font(&page, MakeFont(u"Liberation Sans", 120'000, true));
    const CBrushSession brush(&page, gold);
    const CPenSession   pen(&page, blue, 8000.0, BYTE(100));
    page.TextOutW(CPoint(20'000, 150'000), u"Oh");
}

void DrawOpenCurveUnderAWarp(CRenderContext& page) {
    const auto          mesh = MakeWarp(false);
    const CMeshSession  warped(&page, mesh.get());
    const CBrushSession brush(&page, gold);
    T2DCurve            cup;
    cup.StartCurve(middle.TopLeft());
    cup.AddLine(middle.CenterPoint());
    cup.AddLine({middle.right, middle.top});
    page.SetFillUnclosedCurves(true);
    page.Curve(cup);
}

void DrawBentPictureWithoutHeight(CRenderContext& page) {
    const CTransformSession flat(&page, T2DLtScale(1, 0) + T2DLtTranslate(0, 100'100));
    const auto              mesh = MakeWarp(true);
    const CMeshSession      warped(&page, mesh.get());
    page.DrawBitmap(MakePtr<CLtBitmap>(CSize(8, 8), 24).get(), middle);
}

void DrawKeyedPictureFill(CRenderContext& page) {
    const auto picture = MakePtr<CLtBitmap>(CSize(8, 8), 24);
    picture->Clear(coral);
    CFillBitmap fill;
    fill.SetBitmapForFill(picture);
    fill.SetControlsForNonTiling(middle);
    CTransparencyAttributes key;
    key.SetTransparencyColour(coral);
    const CBrushSession brush(&page, &fill, CTransparency::GetNull());
    page.PushTransparencyAttributes(&key);
    page.Ellipse(middle);
    page.PopTransparencyAttributes();
}

void DrawSkewedRadialFill(CRenderContext& page) {
    CFillRadial fill;
    fill.SetDefaultControls(middle);
    const CTransformSession skewed(&page, T2DLtShearX(0.7) + T2DLtTranslate(-70'000, 0));
    const CBrushSession     brush(&page, &fill, CTransparency::GetNull());
    page.Rectangle(middle);
}

void DrawLineUnderTwoWarps(CRenderContext& page) {
    const auto outer = MakeWarp(false), inner = MakeWarp(false);
    outer->SetWarpLine(true);
    inner->SetWarpLine(false);
    const CMeshSession first(&page, outer.get()), second(&page, inner.get());
    const CPenSession  pen(&page, blue, 20'000.0, BYTE(200));
    page.Rectangle(middle);
}

TEST(SmallPages, LookTheSameOnTheWayWhereTheyDidNot) {
    struct Page : CRenderer {
        Page(const char* way, void (*draw)(CRenderContext&)) : way(way), draw(draw) {}
        void Render(CRenderContext* context) override { draw(*context); }

        std::string way;
        void (*draw)(CRenderContext&);
    };
    Page       pages[] = {{"pdf", DrawPaletteOfLineFeeds},
                          {"pdf", DrawStretchedSoftClip},
                          {"emf", [](CRenderContext& page) { DrawClipped(page, 0); }},
                          {"ps", DrawWarpInFineUnits},
                          {"pdf", DrawWarpedInks},
                          {"tree-ps", DrawUnbentPicture},
                          {"tree-pdf", DrawPressureLineWithAnEnd},
                          {"tree-ps", DrawPaintedLineUnderAWarp},
                          {"pdf", DrawLettersWithAVeiledLine},
                          {"tree-pdf", DrawOpenCurveUnderAWarp},
                          {"screen", DrawBentPictureWithoutHeight},
                          {"pdf", DrawKeyedPictureFill},
                          {"ps", DrawSkewedRadialFill},
                          {"tree-ps", DrawLineUnderTwoWarps}};
    const auto ways    = MakeWays();
    for (Page& page : pages)
        Trial(*std::ranges::find(ways, page.way, &Way::name), page)
            .Expect(FormatA("small-%d", int(&page - pages)), page.way);
}

} // namespace
