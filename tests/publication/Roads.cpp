/*
 * Draws one page by many roads (bitmaps, render targets, trees, PDF, PostScript, metafiles and
 * movies) and brings each result back to a picture on the same grid. Colours come back as one
 * picture, inks and plates as grey films side by side, so that two roads can be compared pixel by
 * pixel. MakeWays pairs a road with the one it must agree with; Trial runs both, scales them down
 * and measures the difference. Roads that write a file finish it first and then have it read or
 * played again. isWide and the hooks of Host() are shared state, so trials have to run one after
 * another.
 */
#include "tests/publication/Roads.h"

#include "examples/sheet/Press.h"
#include "tests/support/Files.h"
#include "tests/support/PageMeasure.h"
#include "tests/support/Pictures.h"

#include "platform/pixels/PixelServices.h"
#include "src/render/DrawingSessions.h"

#include <TovixGDI/Codecs.h>
#include <TovixGDI/DeviceContexts.h>
#include <TovixGDI/Devices.h>
#include <TovixGDI/Movies.h>
#include <TovixGDI/Pdf.h>
#include <TovixGDI/Printing.h>
#include <TovixGDI/RenderTrees.h>
#include <TovixGDI/Screens.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <regex>

namespace test {
namespace {

using namespace sheet;
using Transparency = PDFSettings::Transparency;

// Everything is drawn three times as fine, and compared at a pixel to the point.
constexpr int      finer = 3, dpi = 72 * finer, side = finer * Page::points;
// Pages draw in the coordinates of paper, and onDevice is the same square in pixels, at 3 * 72 =
// 216 dpi.
constexpr CRect    paper = Page::paper, onDevice(0, 0, side, side);
// The six numbers are two rows: x' = a x + b y + c, then y' = d x + e y + f. So sideways takes (x,
// y) to (y, bottom - x), a quarter turn, and mirrored takes it to (right - x, y). Both work in
// page coordinates and must come before toDevice.
const T2DLtGeneral toDevice(onDevice, paper), sideways(0, 1, 0, -1, 0, paper.bottom),
    mirrored(-1, 0, paper.right, 0, 1, 0);

// While it is on, the document is in a wide working space. What misses its profile, or takes it twice, then
// shows.
bool isWide = false;

// The wide transform is built on the first call, even while isWide is off, and kept from then on.
// It stands in only for that of the screen: a press gets its usual one either way.
CPtr<CGDIColourTransform> GetTransform(Destination destination) {
    static const auto wide = [] {
        const auto transform = MakePtr<CGDIColourTransform>();
        transform->SetLogColSpaceRgb(u"compatibleWithAdobeRGB1998.icc");
        transform->SetLogColSpaceCmyk(u"default_cmyk.icc");
        transform->SetDestinationProfile(u"sRGB.icc", false);
        Require(transform->HasRgbTransform(), "a colour profile is missing");
        return transform;
    }();
    return isWide && destination == Destination::Screen ? wide : MakeColourTransform(destination);
}

// Hands a document the same transforms that Render hands a context, so that both convert alike.
// The profile name that is asked for plays no part, and isWide is read at each call, not when the
// object is made.
struct DocumentColours : ColourManager {
    CPtr<const CGDIColourTransform> GetWorkingTransform(bool cmyk, const CString&) const override {
        return GetTransform(cmyk ? Destination::Press : Destination::Screen);
    }
};

// The switch is thrown when the returned road runs, not when Wide is called, so a whole list of
// ways can be made beforehand without touching the narrow ones.
Output Wide(const Output& road) {
    return [=](Page& page) {
        isWide = true;
        // Goes off even if the road throws, or later trials would stay in the wide space. It ends
        // at false whatever was there before, so a Wide within another would cut the outer one
        // short.
        const AtScopeEnd narrow([] { isWide = false; });
        return road(page);
    };
}

// Everything that draws on a context comes through here. The transform must be set before the page
// draws; the error is asked for afterwards, so that an object left out fails the trial outright
// instead of counting as a few wrong pixels.
void Render(CRenderContext& context, Page& page, Destination destination = Destination::Screen) {
    context.SetColourTransform(GetTransform(destination).get());
    page.RenderOn(context);
    Require(!context.HadError(), "not everything could be drawn");
}

// ---- Films, in rows

using Level = std::function<BYTE(int film, int x, int y)>;

constexpr int plateCount = 5; // cyan, magenta, yellow, black, and the spot colour of the pages

// Films lie in two rows: 4 of them make 2 columns, 5 make 3, with the sixth place left white. A
// level is that of a grey film, so 255 is no ink and 0 is full ink.
Picture ToFilms(const Level& level, int count = 4) {
    const int  columns = (count + 1) / 2;
    const auto films   = MakePtr<CLtBitmap>(columns * side, 2 * side, 8, Kernel::ColourOrder::Grey);
    const auto view    = films->GetView();
    for (int y = 0; y < 2 * side; ++y)
        for (int x = 0; x < columns * side; ++x) {
            // With 5 films, x = side + 7 and y = side + 3 give 1 * 3 + 1 = 4, the last film, at
            // its own point (7, 3). One column further on gives 5, which is no film.
            const int film = y / side * columns + x / side;
            view.Row(y)[x] = film < count ? level(film, x % side, y % side) : 255;
        }
    return films;
}

// Takes four bytes to the pixel, one for each ink. They count ink, where films count light, hence
// the subtraction.
Picture ToFilms(const TovixPixels::View& inks) {
    return ToFilms([&](int ink, int x, int y) { return BYTE(255 - inks.Row(y)[4 * x + ink]); });
}

// The numbers follow the order given at plateCount, and 0 to 3 are cast straight to SepColour.
// Films, pages of a print job and names of separations all rely on this one order.
std::unique_ptr<CDrawMode> MakePlate(int number) {
    const CCMYKColour spot = MakeSpotColour();
    if (number == 4)
        return std::make_unique<CDrawModeSepSpot>(spot);
    auto plate = std::make_unique<CDrawModeSepCMYK>(CDrawModeSepCMYK::SepColour(number));
    // Keeps the spot colour off the process plates. Otherwise it would be printed twice, once on
    // its own plate and once mixed from the four inks.
    plate->AddExcludedColour(&spot);
    return plate;
}

// ---- What is wanted

Picture Draw(Page& page, bool inks, int threads = 1, const T2DLtGeneral& view = {},
             const CDrawMode* mode = nullptr) {
    CBitmapRC context(inks ? RC_ColourOrder::Cmyk : RC_ColourOrder::Bgr, threads);
    Require(context.Create(onDevice.Size(), CBitmapRC::Depth32), "no bitmap");
    // The left transform acts first: the view turns or mirrors the page in its own coordinates,
    // and toDevice then enlarges the result to pixels.
    context.SetViewTransform(view + toDevice);
    // Blank paper is zero in inks, but white with full alpha in colours.
    context.Clear(inks ? 0 : 0xFFFFFFFF);
    // A null mode is pushed too, so that the pop below has its counterpart in either case.
    context.PushDrawMode(mode);
    Render(context, page, inks ? Destination::Press : Destination::Screen);
    context.PopDrawMode();
    return context.DetachBitmap();
}

Picture InColours(Page& page) { return Draw(page, false); }
// What the roads that are given the sideways view are held against, since their output comes back
// turned.
Picture Sideways(Page& page) { return Draw(page, false, 1, sideways); }
Picture InInks(Page& page) { return ToFilms(*Draw(page, true)); }

// The channels of the page in inks, without the spot colour, and that one by itself
Picture InPlatesSeenBy(Page& page, const T2DLtGeneral& view) {
    // The process plate is made only for its blending mode. With that, one drawing in CMYK holds
    // all four process plates, instead of one drawing for each.
    const auto    process = MakePlate(0), spot = MakePlate(4);
    const Picture inks = Draw(page, true, 1, view, process->GetBlendingMode());
    const Picture own  = Draw(page, true, 1, view, spot.get()); // on all four channels
    return ToFilms(
        [&](int plate, int x, int y) {
        // Plates 0 to 3 read their own channel of the first drawing. Plate 4 reads channel 4 % 4 =
        // 0 of the second, where each channel holds the same.
        return BYTE(255 - (plate < 4 ? inks : own)->GetView().Row(y)[4 * x + plate % 4]);
        },
        plateCount);
}

// As the bitmaps of contexts in RGB show them
Picture ShownPlates(Page& page) {
    Picture shown[plateCount];
    for (int plate = 0; plate < plateCount; ++plate)
        shown[plate] = Draw(page, false, 1, {}, MakePlate(plate).get());
    // One byte of the pixel is enough for a plate. It is not subtracted from 255 as in
    // InPlatesSeenBy, because an RGB bitmap is already light where no ink falls.
    return ToFilms([&](int plate, int x, int y) { return shown[plate]->GetView().Row(y)[4 * x]; },
                   plateCount);
}

Picture InPlates(Page& page) { return InPlatesSeenBy(page, {}); }
Picture InMirroredPlates(Page& page) { return InPlatesSeenBy(page, mirrored); } // as films are made

// Inverts the finished picture in place. The printer road inverts while it draws, by its draw
// mode, so the two reach the negative independently.
Picture AsNegative(Page& page) {
    const Picture picture = InColours(page);
    Kernel::InvertPixels(*picture);
    return picture;
}

// ---- Render targets and trees

std::unique_ptr<TMetaFile> Record(Page& page) {
    // No view transform is set, so the metafile keeps the coordinates of the page. Players pass
    // its own bounding box as the place to put it, which leaves its size alone.
    TovixMetaFileRC recorder;
    recorder.SetDPI(dpi);
    Render(recorder, page);
    return recorder.DetachMetaFile();
}

// Sets the target up and draws, but neither begins, ends nor checks the drawing. That is left to
// the caller, since a bitmap, a recorder and a screen each do it differently.
void DrawOn(IRenderTarget& target, Page& page, Destination destination = Destination::Screen) {
    target.SetViewTransform(toDevice);
    target.SetColourTransform(GetTransform(destination).get());
    TargetPage drawn(target);
    page.Draw(drawn);
}

CPtr<BitmapRenderTarget> MakeTarget(bool inks) {
    const auto target = MakePtr<BitmapRenderTarget>();
    target->Create(onDevice.Size(), inks ? BitmapRenderPixelFormat::Cmyka : BitmapRenderPixelFormat::Rgba,
                   BitmapRenderBlendFormat::Opaque);
    // Only colours need a white ground here; for inks, nothing laid down is already blank paper.
    if (!inks)
        target->Clear(CRGBColour(white));
    return target;
}

// Steps by the real size of a pixel, as a target in inks carries alpha as well: at 40 bits a pixel
// is 5 bytes, of which the first four are read and the fifth is passed over.
Picture AsFilms(const Picture& bitmap) {
    const TovixPixels::View view  = *bitmap;
    const int               bytes = TovixPixels::Describe(view.layout).bitsPerPixel / 8;
    return ToFilms([&](int ink, int x, int y) { return BYTE(255 - view.Row(y)[bytes * x + ink]); });
}

Picture OnTarget(Page& page, bool inks) {
    const auto target = MakeTarget(inks);
    target->BeginDraw();
    DrawOn(*target, page, inks ? Destination::Press : Destination::Screen);
    // EndDraw gives zero on success. It has to come before Detach, which takes the bitmap away
    // from the target.
    Require(target->EndDraw() == 0, "not everything could be drawn");
    const Picture bitmap = target->Detach(nullptr);
    return inks ? AsFilms(bitmap) : bitmap;
}

Picture TargetInColours(Page& page) { return OnTarget(page, false); }
Picture TargetInInks(Page& page) { return OnTarget(page, true); }

// Contexts draw no groups, and soft clips, tiles and paper in another way, so a page that has one is held
// against a target.
Picture WithGroups(Page& page) { return page.hasGroups ? TargetInColours(page) : InColours(page); }
Picture WithGroupsInInks(Page& page) { return page.hasGroups ? TargetInInks(page) : InInks(page); }

// Records with the transform for the screen even when the tree is later replayed in inks or on
// plates. Turning its colours into inks is then up to the replay.
CPtr<RenderTree> MakeTree(Page& page) {
    TreeRenderTarget recorder;
    recorder.BeginDraw();
    recorder.SetDeviceClipRect(onDevice);
    DrawOn(recorder, page);
    recorder.EndDraw();
    return recorder.GetTree();
}

Picture TreeInInks(Page& page) {
    const auto drawing = MakeTree(page)->GetBitmap(onDevice.Size(), paper, true);
    // AsFilms looks at the inks alone, so alpha has to be worked into them first. The matte of 0
    // is paper without ink.
    Kernel::BlendMatteWithAlpha(*drawing, 0); // onto the paper
    return AsFilms(drawing);
}

// The window's callback draws the page, and ScreenDrawing decides when to call it. Both of its
// callbacks draw the same, so it does not matter which is used.
Picture TreeOnAScreen(Page& page) {
    struct Window : RenderTargetDraw {
        Page* page;
        void  Draw(RenderTargetContext* on) override { DrawOn(*on->GetRenderTarget(), *page); }
        void  DrawWithBackBuffer(RenderTargetContext* on, RenderTargetContext*) override { Draw(on); }
    } window;
    window.page = &page;

    const auto target = MakeTarget(false);
    target->SetViewTransform(toDevice);
    target->SetColourTransform(GetTransform(Destination::Screen).get());
    ScreenDrawing screen;
    screen.SetRenderContext(MakePtr<RenderTargetContext>(target.get()));
    screen.Create(onDevice);
    // The whole page is marked as needing paint, so that no part of it is left at the white of
    // MakeTarget.
    screen.AddInvalidArea(paper);
    screen.Draw(&window, true, true, true);
    return target->Detach(nullptr);
}

// ---- Files, read by Ghostscript

struct File : TempFolder {
    // The folder of one job. A road writes its document to name, closes it, and then calls one of
    // the Rip functions or Separate, which leave their pixels beside it under fixed names. Each
    // run therefore needs a File of its own.
    const CString name = Name("page");

    // Each way, to a pixel. It paints whole ones only: a line of one point would stand a sixth of that aside.
    static constexpr int spots = 2;

    // Rasterises the document at 216 * 2 = 432 dpi and returns the path of the first page's file.
    std::string Rip(const std::string& device) const {
        // It would paint every pixel that a shape touches, which thickens thin ones.
        constexpr char centresOnly[] = "/.setfilladjust2 where {pop 0 0 .setfilladjust2} if";

        // The %d in pixels%d is part of an argument, not of the format, so it reaches Ghostscript
        // as it is, and each page gets a file with its number, from 1. The -f ends the PostScript
        // that -c begins.
        const Outcome outcome =
            test::Run(FormatA("gs -q -dSAFER -sDEVICE=%s -r%d -o %s -c '%s' -f %s", device, dpi * spots,
                              Path("pixels%d"), centresOnly, Path("page")));
        // With -q a good run prints nothing, so a mere warning about the document fails the trial
        // as well.
        Require(outcome.status == 0 && outcome.output.empty(), "Ghostscript says: " + outcome.output);
        return Path("pixels1");
    }

    // The pixels of all pages, one after the other
    std::vector<BYTE> RipPages(const char* device, size_t bytes) const {
        // Reads pages until there are bytes for each point of the grid, whichever way they are
        // spread: a page in ppmraw brings 3 channels at once, while five plates in pgmraw bring 1
        // on each of five pages.
        Rip(device);
        constexpr size_t  row = side * spots;
        std::vector<BYTE> all;
        for (int page = 1; all.size() < bytes * side * side; ++page) {
            const auto   file     = ReadFile(Path(FormatA("pixels%d", page)));
            // The division drops the header, which is far shorter than one channel: 3 * row * row
            // bytes and a few more still give 3.
            const size_t channels = file.size() / (row * row);
            // With no channels nothing would be added below, and the loop would never reach its
            // end.
            Require(channels > 0, "a page is missing");
            const BYTE* const pixels = file.data() + file.size() - channels * row * row; // behind the header
            for (size_t y = 0; y < row; y += spots)
                for (size_t i = 0; i < row * channels; ++i) {
                    // Keeps the left pixel of each pair. With 3 channels, i = 4 belongs to pixel 1
                    // and is skipped; i = 7 belongs to pixel 2 and is averaged with i = 10 and the
                    // two below them.
                    if (i / channels % spots != 0)
                        continue;
                    const BYTE* const first = pixels + y * row * channels + i;
                    const BYTE* const below = first + row * channels;
                    // The mean of a square of 2 by 2, in one channel. Adding 2 rounds it to the
                    // nearest: 255, 255, 0 and 0 give 512 / 4 = 128.
                    all.push_back(BYTE((first[0] + first[channels] + below[0] + below[channels] + 2) / 4));
                }
        }
        return all;
    }

    Picture RipColours() const {
        const auto bytes   = RipPages("ppmraw", 3);
        const auto picture = MakePtr<CLtBitmap>(side, side, 24, Kernel::ColourOrder::Rgb);
        // Copied row by row, because the rows of a bitmap may be padded while those of the file
        // are not.
        for (int y = 0; y < side; ++y)
            std::copy_n(&bytes[y * side * 3], side * 3, picture->GetView().Row(y));
        return picture;
    }

    Picture RipInks() const {
        const auto bytes = RipPages("pamcmyk32", 4);
        return ToFilms([&](int ink, int x, int y) { return BYTE(255 - bytes[(y * side + x) * 4 + ink]); });
    }

    // A page for each plate
    Picture RipPlates() const {
        // Page n of the job must hold plate n, so the loops that print plates go through them in
        // the order of MakePlate. The pages are grey already and need no turning over.
        const auto bytes = RipPages("pgmraw", plateCount);
        return ToFilms([&](int plate, int x, int y) { return bytes[(plate * side + y) * side + x]; },
                       plateCount);
    }

    // The plates of one page
    Picture Separate() const {
        // Here Ghostscript does the averaging itself, by its scale factor, so that the plates come
        // out at side pixels without RipPages.
        const std::string first = Rip(FormatA("tiffsep -sCompression=none -dDownScaleFactor=%d", spots));
        CLtBitmap         plates[plateCount];
        for (const auto& entry : std::filesystem::directory_iterator(Path())) {
            const std::string path = entry.path();
            // A plate is named after the page's file with its ink in brackets, so pixels1(Cyan)
            // goes to place 0. The composite of the page has no bracket and is passed over.
            if (!path.starts_with(first + "("))
                continue;
            const std::string names[] = {"Cyan", "Magenta", "Yellow", "Black", "Lagoon"},
                              name    = path.substr(first.size() + 1, path.find(')') - first.size() - 1);
            const auto* const known   = std::ranges::find(names, name);
            // An ink outside the five fails the trial: a colour was then separated under a name
            // that the page does not use.
            Require(known != std::end(names), "there is a plate for " + name);
            Require(TovixIMG::LibTiff::Load(FromUtf8(path), &plates[known - names]), "no plate");
        }
        return ToFilms(
            [&](int plate, int x, int y) {
            const TovixPixels::View view = plates[plate];
            // A plate that Ghostscript did not write was never loaded, and counts as a blank film.
            return view.IsEmpty() ? BYTE(255) : view.Row(y)[x];
            },
            plateCount);
    }
};

// Whether a document is written straight from a context or from a recorded tree.
enum class Road { Context, Tree };

// Makes a road through a PDF file. Pages are written in inks if plates are wanted or the version
// is a PDF/X, and otherwise in RGB. The view serves the context only; a tree is written as it was
// recorded.
Output Pdf(Road road, int version, Transparency transparency, bool plain = false,
           const T2DLtGeneral& view = {}, bool plates = false) {
    return [=](Page& page) {
        PDFSettings settings;
        settings.pdfVersion         = version;
        settings.transparency       = transparency;
        // What has to be flattened becomes pictures on the grid of the comparison.
        settings.transAreaDpi       = dpi;
        settings.embedFonts         = true;
        settings.excludeCommonFonts = false;
        settings.renderAsBitmap = settings.convertTextToOutlines = settings.expandCurves = plain;
        // Must follow pdfVersion, which IsPDFX goes by. The same answer settles the colour space,
        // the colours of the context and the way the file is read back.
        const bool inks = settings.retainSpotColour = plates || settings.IsPDFX();
        settings.colourSpace = inks ? PDFSettings::ColourSpace::Cmyk : PDFSettings::ColourSpace::Rgb;

        const File            file;
        const DocumentColours colours;
        CPDFDevice            document(&settings);
        settings.OnPreOpen(&document);
        Require(document.Open(file.name, settings.GetOpenOptions()), "no PDF file");
        settings.OnPostOpen(&document, nullptr);
        if (road == Road::Tree) {
            document.SetColourManager(&colours, inks);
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
            // Unlike a bitmap, the PDF page is as large as paper itself, so the view stands alone,
            // without toDevice.
            context.SetViewTransform(view);
            Render(context, page, inks ? Destination::Press : Destination::Screen);
            document.EndPage();
        }
        // The file is complete only once it is closed, so this comes before any reading.
        document.Close();
        // With plates the inks are read one by one under their names, the spot colour included. In
        // inks alone, the spot colour comes back mixed into the other four, as InInks has it.
        return plates ? file.Separate() : inks ? file.RipInks() : file.RipColours();
    };
}

// Of 1296 dpi: a warp has a point every 100 of its pixels.
constexpr int printed = 6;

// Resolution and paper grow together, so the sheet stays the same size whatever the factors. For
// ps-uneven they are 6 and 9, which is 1296 by 1944 dpi.
TCPrinter MakePrinter(int across = printed, int down = printed) {
    TCPrinter device;
    device.printer = {
        .dpi = {across * dpi, down * dpi}, .paper = {across * side, down * side}, .margins = {}};
    return device;
}

// With plates set, negative has no effect, as each page already has a draw mode.
struct PrintOptions {
    CPrinterRC::ImageOption image;
    bool                    clipped = false, plates = false, wholePage = false, negative = false;
    T2DLtGeneral            view = {};
    int                     down = printed; // the resolution, to that across
};

Output Printer(const PrintOptions& how) {
    return [=](Page& page) {
        const File     file;
        const auto     dc = MakePrinter(printed, how.down).CreatePrinterDC();
        const DOCINFOW job{u"Random", file.name};
        CPrinterRC     context;
        context.Create(CRect(0, 0, printed * side, how.down * side));
        context.AttachDeviceDC(dc.get());
        // Three steps in this order: the view in page coordinates, then onto the grid of 216 dpi,
        // then up to the printer's pixels, which may be taller than wide or the reverse.
        context.SetViewTransform(how.view + toDevice + T2DLtScale(printed, how.down));
        context.SetRCFlags(RC_Flags::PostScript | (how.plates ? DWORD(RC_Flags::Separation) : 0));
        context.SetTransparentOptions(dpi, false, how.clipped, how.image);
        context.SetAutoRasterise(false);
        context.SetAllAsBitmap(how.wholePage);
        dc->StartDocW(&job);
        // Plates are printed as five pages of one job, and the page is drawn anew for each.
        for (int ink = 0; ink < (how.plates ? plateCount : 1); ++ink) {
            const auto mode = how.plates     ? MakePlate(ink)
                              : how.negative ? std::make_unique<CDrawModeInvert>()
                                             : std::unique_ptr<CDrawMode>();
            // Pushed before the page starts and popped after it ends, so that the whole page is
            // under one mode.
            context.PushDrawMode(mode.get());
            context.StartPage();
            Render(context, page, how.plates ? Destination::Press : Destination::Screen);
            context.EndPage();
            context.PopDrawMode();
        }
        // EndDoc gives a positive number on success. It also finishes the file, so it has to come
        // before the reading.
        Require(context.EndDoc() > 0, "the job failed");
        return how.plates ? file.RipPlates() : file.RipColours();
    };
}

// The plain variant strips transparency and turns off extended line styles and clipping by
// polygons, so the tree has to be broken down into simpler output that should still look the same.
Output TreeOntoAPrinter(bool plain, bool plates = false) {
    return [=](Page& page) {
        const File               file;
        const DocumentColours    colours;
        const TCPrinter          printer = MakePrinter();
        RenderTreeDeviceSettings settings;
        settings.transAreaDpi    = dpi;
        settings.noExtLineStyles = settings.noPolygonClipping = settings.expandCurves = plain;
        settings.transparency = plain ? Transparency::Strip : Transparency::None;
        if (plates)
            settings.colourSpace = RenderTreeDeviceSettings::ColourSpace::Cmyk;
        PrinterRenderTreeDevice device(&printer, &settings);
        device.SetColourManager(&colours);
        const DOCINFOW job{u"Random", file.name};
        Require(device.StartDocW(&job), "no job");
        for (int ink = 0; ink < (plates ? plateCount : 1); ++ink) {
            const auto plate = plates ? MakePlate(ink) : nullptr;
            // Set before StartPage, as the plate holds for the whole page. Without plates the mode
            // is null.
            device.SetDrawMode(plate.get());
            Require(device.StartPage(), "no page");
            DeviceRenderTreeVisitor visitor(&device);
            visitor.Render(MakeTree(page).get());
            Require(!visitor.IsAborting() && device.EndPage(), "the page was abandoned");
        }
        Require(device.EndDoc(), "the job failed");
        return plates ? file.RipPlates() : file.RipColours();
    };
}

// ---- Metafiles

Output WindowsMetafile(bool enhanced) {
    return [=](Page& page) -> Picture {
        constexpr int   windowDpi = 10 * dpi;
        constexpr CRect window(0, 0, 10 * side, 10 * side);
        // The frame of an enhanced metafile is in hundredths of a millimetre, 2540 to the inch: 72
        // points give 2540.
        const int       frame = MulDiv(Page::points, 2540, 72);
        const auto      recording =
            enhanced ? TovixDC::RecordEmf({0, 0, frame, frame}) : TovixDC::RecordWmf(window);
        CWindowsMetaFileRC context(enhanced);
        Require(context.InitOnDC(recording.get(), window, windowDpi, dpi, paper), "no metafile");
        if (enhanced) { // 72 times what they are: no side is rounded
            // At 96 dpi, 100 points would be 133.33 pixels and lose the fraction. Times 72 they
            // are 9600, a whole number, and the window grows by the same factor, so the scale
            // stays exact.
            const int pixels = Page::points * recording->GetDeviceCaps(LOGPIXELSX);
            recording->SetWindowExt(CSize(72 * window.Width(), 72 * window.Height()));
            recording->SetViewportExt(CSize(pixels, pixels));
        }
        context.SetAutoRasterise(false);
        Render(context, page);

        // Twice as fine each way, since a device context paints whole pixels only
        constexpr int   spots = 2;
        constexpr CRect device(0, 0, spots * side, spots * side);
        const auto      played = MakePtr<CLtBitmap>(device.Size(), 24);
        played->Clear(white);
        CDC& dc = *played->GetBitmapDC();
        // The recording is turned into bytes and opened again before it is played, so that what is
        // compared is what a saved file would show. A bare WMF does not tell its size or
        // resolution, so its bytes are given the window and windowDpi.
        Require(enhanced ? TovixDC::Play(TovixDC::OpenEmf(TovixDC::Bits(TovixDC::FinishEmf(*recording))),
                                         device, dc)
                         : TovixDC::Play(TovixDC::OpenWmf(TovixDC::Bits(TovixDC::FinishWmf(*recording), true,
                                                                        &window, windowDpi)),
                                         device, dc),
                "the metafile does not play");
        return ScaledDown(*played, spots);
    };
}

// Saved, loaded, and played with the given road
Output OwnMetafile(const Output& road) {
    // Records the page, takes it through export and import, and gives the result to the road as if
    // it were a page of its own.
    return [=](Page& page) {
        // Replaces both ways a page can be drawn, so that the loaded metafile serves roads on
        // contexts and on targets alike.
        struct Played : Page {
            std::unique_ptr<TMetaFile> file;
            void                       RenderOn(CRenderContext& context) override {
                RenderPart(context, [&](auto& on) { file->Play(&on, file->GetBBox()); });
            }
            void Draw(TargetPage& target) override { target.Play(*file, file->GetBBox()); }
        } played;
        CPtr<Kernel::RefRawData> bytes;
        Require(ExportMetafile(Record(page).get(), bytes), "the metafile is not saved");
        played.file = ImportMetafile(bytes->GetBytes());
        Require(played.file != nullptr, "the metafile is not loaded");
        return road(played);
    };
}

// ---- Movies, in our own player

Picture Movie(Page& page) {
    // The file must be there before the player opens it, and the player draws at onDevice's size,
    // so nothing is scaled here.
    const File file;
    WriteFile(file.Path("page"), MakeMovie(page));
    TCShockwaveFlash player(onDevice.Size());
    const auto       played = MakePtr<CLtBitmap>(onDevice.Size(), 32);
    Require(player.put_Movie(file.name) && player.Draw(*played), "the movie does not play");
    played->SetTransparent(false);
    return played;
}

// The left list is a copy, so that pdf + tree leaves pdf as it is for the other ways.
Names operator+(Names some, const Names& more) {
    some.insert(more.begin(), more.end());
    return some;
}

} // namespace

// Writes a movie of a single frame and returns the bytes of its file. The page has to lie between
// StartObject and EndObject, and the frame must be ended before the file is written.
std::vector<BYTE> MakeMovie(Page& page) {
    // A pixel of a movie is 20 twips, so the stage measures side pixels each way in the exporter's
    // finer units.
    constexpr int     units = 20 * CSWFDevice::unitsPerTwip; // to the pixel
    constexpr CRect   stage(0, 0, side * units, side * units);
    const CArray<int> order{0};
    CSWFScoutExporter writer;
    writer.Init();
    CSWFRC context(&writer, &order, stage, 12, RGB(255, 255, 255), false, 8, 0);
    Require(context.Create(), "no movie");
    context.SetViewTransform(T2DLtGeneral(stage, paper));
    context.SetAnimationInfo(0, u"page", nullptr);
    context.SetMotionTransform({});
    context.StartObject();
    Render(context, page);
    context.EndObject();
    context.SetFrameActions(u"trace('done');");
    context.EndAnimationFrame(nullptr, true, 1, true, false);
    const File file;
    context.WriteFile(file.name);
    return ReadFile(file.Path("page"));
}

// How a page draws on a target unless it overrides this: what it does on a context is recorded and
// played there. A page therefore needs only RenderOn to go by all roads.
void Page::Draw(TargetPage& target) {
    const auto file = Record(*this);
    target.Play(*file, file->GetBBox());
}

// Lists the ways whose whole name matches the pattern: pdf picks one, pdf.* also those that begin
// with it, and wide-pdf has to be asked for by itself. The names gathered first are what a way is
// known to show differently, each with its reason.
std::vector<Way> MakeWays(const std::string& pattern) {
    // Devices clip with a hard edge, unless it is feathered.
    const Names ragged = {"* clip ragged"};
    // Printers smooth the fills that they enlarge, and so a frame that is no more than its picture.
    const Names smoothing = ragged + Names{"framed size=small"};
    // A reader's dashes do not stretch to end on a corner, and its lines have one width all round.
    const Names pdf = ragged + Names{"line=dashed", "* transform=stretch", "* transform=collapse"};
    // A spot colour that is kept by name is not changed. Each ink blends for itself, as on the plates.
    const Names spots = {"brightness", "* change=brightness", "* blend"};
    // Polygons that become pictures with alpha lose their blend mode.
    const Names blends = {"* blend"};
    // The own metafile records only some of the state, and a picture of 16 bits with 24, so that its key
    // colour misses.
    const Names own = ragged + Names{"shade",           "brightness",        "paper",
                                     "pixel clip",      "nested pixel clip", "recoloured by the brush",
                                     "* layout=16 bits"};
    // What a target has nothing to push for. The next push takes the place of a transform that was set, and
    // warps bend only pictures and plain fills. A border comes as a picture, which goes on where a warp moves
    // its shape out of it.
    const Names target = ragged + Names{"recolour",       "brightness",        "key",
                                        "shade",          "nested pixel clip", "outer transform set",
                                        "bent gradients", "moved border"};
    // A tree's replay fills what is open, and its clips in pixels are for screens, where they add up.
    const Names tree = target + Names{"open and unfilled", "pixel clip"};
    // Where a context is what counts. On targets a soft clip fades all as one, tiles are smoothed, and fills
    // that ask for it, and paper holds erasing back and needs a shade.
    const Names apart = {"group", "* clip soft", "* fill=tiles", "* fading=tiles", "* smooth", "paper"};
    using enum Transparency;
    using enum Road;
    // Each entry has its name, the road on trial, the road it is held against, and what lies
    // beyond it. The second road has the same view and the same inks as the first, so that only
    // the way of drawing differs.
    std::vector<Way> ways = {
        {"threads", [](Page& page) { return Draw(page, false, 2); }, InColours},
        {"shown-plates", ShownPlates, InPlates},
        {"target", TargetInColours, InColours, target + apart},
        {"target-inks", TargetInInks, InInks, target + apart},
        {"screen", TreeOnAScreen, WithGroups, tree},
        {"tree-inks", TreeInInks, WithGroupsInInks, tree + blends}, // a tree's bitmap has no paper
        {"own", OwnMetafile(InColours), InColours, own},
        {"own-inks", OwnMetafile(InInks), InInks, own},
        {"own-target", OwnMetafile(TargetInColours), WithGroups,
         own + target + Names{"* layout=two colours", "picture size=small"}}, // it smooths what it enlarges
        {"pdf", Pdf(Context, PDFSettings::Pdf15, Alpha), InColours, pdf + blends},
        {"pdf-mask", Pdf(Context, PDFSettings::Pdf13, Mask), InColours, pdf},
        {"pdf-strips", Pdf(Context, PDFSettings::Pdf13, Strip, true, sideways), Sideways, pdf},
        {"pdf-press", Pdf(Context, PDFSettings::PdfX1a, None), InInks, pdf + spots},
        {"pdf-plates", Pdf(Context, PDFSettings::PdfX1a, None, false, {}, true), InPlates, pdf},
        {"pdf-inks", Pdf(Context, PDFSettings::Pdf15, Alpha, false, {}, true), InPlates, pdf + blends},
        {"tree-pdf", Pdf(Tree, PDFSettings::Pdf15, Alpha), WithGroups, pdf + tree},
        {"tree-pdf-mask", Pdf(Tree, PDFSettings::Pdf13, Mask, true), WithGroups, pdf + tree},
        {"tree-pdf-plates", Pdf(Tree, PDFSettings::PdfX1a, None, false, {}, true), InPlates,
         pdf + tree + apart},
        {"tree-pdf-press", Pdf(Tree, PDFSettings::PdfX1a, None), WithGroupsInInks, pdf + tree + spots},
        {"ps", Printer({CPrinterRC::ImageWhole}), InColours, smoothing},
        {"ps-strips", Printer({.image = CPrinterRC::ImageStrips, .clipped = true, .view = sideways}),
         Sideways, smoothing},
        {"ps-whole", Printer({.image = CPrinterRC::ImageWhole, .wholePage = true}), InColours, smoothing},
        {"ps-uneven", Printer({.image = CPrinterRC::ImageWhole, .down = printed * 3 / 2}), InColours,
         smoothing},
        {"ps-negative", Printer({.image = CPrinterRC::ImageWhole, .negative = true}), AsNegative, smoothing},
        {"plates", Printer({.image = CPrinterRC::ImageMask, .plates = true}), InPlates, smoothing},
        {"plates-mirrored", Printer({.image = CPrinterRC::ImageMask, .plates = true, .view = mirrored}),
         InMirroredPlates, smoothing},
        {"own-plates", OwnMetafile(Printer({.image = CPrinterRC::ImageMask, .plates = true})), InPlates, own},
        {"tree-ps", TreeOntoAPrinter(false), WithGroups, tree},
        {"tree-ps-plain", TreeOntoAPrinter(true), WithGroups, tree},
        {"tree-plates", TreeOntoAPrinter(false, true), InPlates, tree + apart},
        {"wmf", WindowsMetafile(false), InColours, smoothing},
        {"emf", WindowsMetafile(true), InColours, smoothing},
        {"movie", Movie, InColours, ragged + Names{"pixel clip", "nested pixel clip"}},
    };
    for (const char* const name : {"target", "screen", "pdf", "tree-pdf", "ps", "tree-ps"}) {
        // A copy, since push_back may move the list and leave a reference dangling. The names
        // looked for must all stand in the list above.
        const Way way = *std::ranges::find(ways, name, &Way::name);
        // Both roads are wrapped, or the change of working space itself would count as a
        // difference.
        ways.push_back({"wide-" + way.name, Wide(way.got), Wide(way.wanted), way.beyond});
    }
    // Done last, so that a wide way can be picked without its narrow one.
    std::erase_if(
        ways, [fitting = std::regex(pattern)](auto& way) { return !std::regex_match(way.name, fitting); });
    return ways;
}

// Runs both roads with the hooks of Host() set. A failed check is noted by its place and answered
// with false, and an exception adds its text, so that a trial ends with a reason instead of ending
// the run.
Trial::Trial(const Way& way, Page& page) {
    Host().onVerify   = [&](const char* place) { return failure = place, false; };
    Host().keyToggled = [](int key) { return key == VK_NUMLOCK; }; // a tree, however long it takes
    try {
        // Scaling by 3 brings both pictures to one pixel for each point. The wanted one comes
        // first, so if got is there, wanted is too.
        wanted = ScaledDown(*way.wanted(page), finer);
        got    = ScaledDown(*way.got(page), finer);
        wrong  = WrongPixels(*got, *wanted);
    } catch (const std::exception& error) {
        failure += error.what();
    }
    // The hook refers to this trial and must not outlive it.
    Host().onVerify   = nullptr;
    Host().keyToggled = nullptr;
}

void Trial::Expect(const std::string& name, const std::string& content) const {
    EXPECT_TRUE(Passes()) << name << ": " << content << FormatA(" %.1f %% ", wrong) << failure;
    // Pictures are shown only for a failure, and only if both were drawn. After an exception the
    // text in failure has to do.
    if (!Passes() && got) {
        Show(*got, "random-" + name);
        Show(*wanted, "random-" + name + "-wanted");
    }
}

} // namespace test
