/*
 * Sends the same pages to bitmaps, PDF, PostScript, printing plates, Windows metafiles and Flash
 * movies. Each way builds its own render context, maps the paper onto the target's coordinates
 * where they differ, and passes through one helper that sets the colour transform, draws the page
 * and throws if anything failed. PDF pages share a loop with an optional last step, and print jobs
 * share a class whose job must be ended explicitly. Press output gets the press colour transform,
 * all else the screen one.
 */
#include "Outputs.h"

#include "Press.h"

#include <TovixGDI/DeviceContexts.h>
#include <TovixGDI/Devices.h>
#include <TovixGDI/Movies.h>
#include <TovixGDI/Pdf.h>
#include <TovixGDI/WinMetafiles.h>

#include <functional>
#include <numeric>

namespace sheet {
namespace {

constexpr char16_t title[] = u"TovixGDI: a sample";

void Render(CRenderContext& context, CRenderer& page, Destination destination) {
    context.SetColourTransform(MakeColourTransform(destination).get());
    context.Render(&page);
    Require(!context.HadError(), "not everything could be drawn");
}

// The sheet is larger than the page by the margin on every side. `finish` adds what is no drawing, through
// the page's own context: only that knows where on the paper the page lies.
void WritePdf(const std::string& path, const PDFSettings& settings, int margin,
              const std::function<void(CPdfRC&, const Publication&)>& finish) {
    CSummaryInformation summary(u"TovixGDI");
    summary.title = title;

    CPDFDevice document(&settings);
    // The settings act on both sides of Open; the summary with the title is handed over only once
    // the document is open.
    settings.OnPreOpen(&document);
    Require(document.Open(FromUtf8(path), settings.GetOpenOptions()), "cannot write " + path);
    settings.OnPostOpen(&document, &summary);
    const ColourManager colours;
    document.SetColourManager(&colours, true);

    // Read from the opened document. It decides both the colour order of the context and the
    // destination of the colours, which must agree.
    const bool  inks = document.IsCMYK();
    // With a bleed of 18 pixels, a paper 1754 pixels wide lies on a sheet of 1790, and the trim
    // box spans 18 to 1772.
    const CRect sheet(0, 0, paper.right + 2 * margin, paper.bottom + 2 * margin);
    for (int number = 1; number <= pageCount; ++number) {
        document.BeginPage(sheet);
        document.SetTrimBox(CRect(CPoint(margin, margin), paper.Size()));
        document.SetBleedBox(sheet);

        Publication page(number);
        CPdfRC      context(inks ? RC_ColourOrder::Cmyk : RC_ColourOrder::Bgr);
        context.SetPDFSettings(&settings);
        Require(context.Create(sheet, document.GetHandle()), "there is no render context for a PDF page");
        // Moves the page's origin to the corner of the trim box. What is drawn at negative
        // coordinates, such as spotBand, then falls into the bleed.
        context.SetViewTransform(T2DLtTranslate(margin, margin));
        Render(context, page, inks ? Destination::Press : Destination::Screen);

        // An empty function is skipped. Otherwise it runs after Render, which fills the page's
        // contents, and before EndPage, while the page is still open.
        if (finish)
            finish(context, page);
        document.EndPage();
    }
    document.Close();
}

// A print job that goes into a file
class Job {
public:
    explicit Job(const std::string& file) : path(file) {
        const CRect pixels(0, 0, dc->GetDeviceCaps(HORZRES), dc->GetDeviceCaps(VERTRES));
        context.Create(pixels);
        context.AttachDeviceDC(dc.get());
        // Pages draw in paper coordinates, and this maps them onto the device's pixels.
        context.SetViewTransform(T2DLtGeneral(pixels, paper));
        context.SetRCFlag(RC_Flags::PostScript, true);
        // Half the resolution of MakePrinter, which has four times dotsPerInch.
        context.SetTransparentOptions(2 * dotsPerInch, false, false, CPrinterRC::ImageWhole);
        const DOCINFOW document{title, FromUtf8(path)};
        Require(dc->StartDocW(&document) > 0, "cannot write " + path);
    }

    // Without a plate the page comes out whole, in screen colours; with one, only as that
    // separation, in press colours. The context serves the whole job, so the flag is set anew on
    // each call and the pushed mode, even a null one, is popped again.
    void Print(int number, const CDrawModeSep* plate = nullptr) {
        context.SetRCFlag(RC_Flags::Separation, plate != nullptr);
        context.PushDrawMode(plate);
        Publication page(number);
        context.StartPage();
        Render(context, page, plate ? Destination::Press : Destination::Screen);
        context.EndPage();
        context.PopDrawMode();
    }

    // To be called last: a failure to finish the file shows up only here.
    void End() { Require(context.EndDoc() > 0, "cannot write " + path); }

private:
    const std::string          path;
    // Declared before the context that it is attached to, so it is created first and destroyed
    // last.
    const std::unique_ptr<CDC> dc = MakePrinter().CreatePrinterDC();
    CPrinterRC                 context;
};

} // namespace

CPtr<CBitmap> DrawIntoBitmap(CRenderer& page, RC_ColourOrder order) {
    CBitmapRC context(order);
    Require(context.Create(InPixels(paper), CBitmapRC::Depth32, paper), "there is no memory for the page");
    // Zero means no ink in CMYK, hence bare paper; in the other order white has to be given as a
    // colour.
    context.Clear(context.IsCMYK() ? 0 : white);
    Render(context, page, context.IsCMYK() ? Destination::Press : Destination::Screen);
    return context.DetachBitmap();
}

void WriteScreenPdf(const std::string& path) {
    PDFSettings settings;
    settings.embedFonts         = true;
    settings.excludeCommonFonts = false;
    settings.transAreaDpi       = dotsPerInch;
    WritePdf(path, settings, 0, [](CPdfRC& context, const Publication& page) {
        CPDFDevice& document = *context.GetPDFDevice();
        // The page's bookmark is the parent of those of its panels, whose titles and places were
        // gathered while the page was drawn.
        const int   parent   = document.AddBookMark(Format(u"Page %d", page.number), 0, page.number, true);
        for (const Contents::Panel& panel : page.contents.panels)
            document.AddBookMark(panel.title, parent, page.number, panel.area.TopLeft(), false, nullptr);
        // Leads to the next page, and from the last to the first: 3 % 3 + 1 = 1.
        document.AddLocalLink(pageNumber, page.number % pageCount + 1);
        context.FormTextField(Format(u"Reader of page %d", page.number), signature, u"linewidth=0");
    });
}

void WritePressPdf(const std::string& path) {
    PDFSettings settings;
    settings.pdfVersion       = PDFSettings::PdfX1a;
    settings.colourSpace      = PDFSettings::ColourSpace::Cmyk;
    settings.retainSpotColour = true;
    // The same bleed that spotBand reaches beyond the paper, so the band fills the sheet to its
    // edges.
    WritePdf(path, settings, bleed, nullptr);
}

TCPrinter MakePrinter() {
    // Scales resolution and paper alike, so the paper keeps its physical size: 4 * 1754 = 7016
    // dots across at four times the dpi.
    constexpr int finer = 4;
    const CSize   size  = InPixels(paper);
    TCPrinter     device;
    device.printer = {.dpi     = {finer * dotsPerInch, finer * dotsPerInch},
                      .paper   = {finer * size.cx, finer * size.cy},
                      .margins = {}};
    return device;
}

void WritePostScript(const std::string& path) {
    Job job(path);
    for (int number = 1; number <= pageCount; ++number)
        job.Print(number);
    job.End();
}

void WritePlates(const std::string& path, int page) {
    const CCMYKColour spot = MakeSpotColour();
    Job               job(path);
    for (int ink = CDrawModeSepCMYK::SepCyan; ink <= CDrawModeSepCMYK::SepBlack; ++ink) {
        CDrawModeSepCMYK plate{CDrawModeSepCMYK::SepColour(ink)};
        // Keeps the spot colour off the four process plates; it gets the fifth plate to itself.
        plate.AddExcludedColour(&spot);
        job.Print(page, &plate);
    }
    const CDrawModeSepSpot plate(spot);
    job.Print(page, &plate);
    job.End();
}

std::vector<BYTE> MakeWindowsMetafile(CRenderer& page) {
    CRect window;
    int   dpi = 0;
    // Derives window and dpi from the paper. Recording, context and final bytes must all use these
    // same values, or the picture's stated size would not match its drawing.
    CWindowsMetaFileRC::CalculateDevRect(&window, &dpi, paper, 72000);
    const auto         recording = TovixDC::RecordWmf(window);
    CWindowsMetaFileRC context;
    Require(context.InitOnDC(recording.get(), window, dpi, 2 * dotsPerInch, paper),
            "there is no render context for a metafile");
    Render(context, page, Destination::Screen);
    return TovixDC::Bits(TovixDC::FinishWmf(*recording), true, &window, dpi);
}

void WriteMovie(const std::string& path, int firstPage, int lastPage, const CString& script) {
    // Flash measures in twips, 20 to a pixel, so a page pixel becomes a movie pixel.
    constexpr int moviePixel = 20 * CSWFDevice::unitsPerTwip, framesPerSecond = 4, version = 8;
    const CRect   stage(0, 0, InPixels(paper).cx * moviePixel, InPixels(paper).cy * moviePixel);
    CArray<int>   pages(pageCount); // each is one object of the animation
    // Numbers from 1, to match the ids given to SetAnimationInfo below. All pages are listed, even
    // if only some are written.
    std::iota(pages.begin(), pages.end(), 1);

    CSWFScoutExporter writer;
    writer.Init();
    CSWFRC context(&writer, &pages, stage, framesPerSecond, white, false, version, 0);
    Require(context.Create(), "there is no render context for a movie");
    static_cast<CSWFDevice*>(context.GetMotionDevice())->SetCompactMode(false); // lines keep their caps
    context.SetViewTransform(T2DLtGeneral(stage, paper));
    context.SetFrameActions(script);
    // Both ends must lie within 1 and pageCount, as Publication::Render throws for other numbers.
    for (int number = firstPage; number <= lastPage; ++number) {
        Publication page(number);
        context.SetAnimationInfo(number, Format(u"page%d", number), nullptr);
        context.SetMotionTransform({});
        context.StartObject();
        Render(context, page, Destination::Screen);
        context.EndObject();
        // Ended once per page, so the pages follow one another instead of piling up. 4 * 4 = 16
        // frames at 4 a second last four seconds.
        context.EndAnimationFrame(nullptr, false, 4 * framesPerSecond, false, false);
    }
    context.WriteFile(TCFileName(FromUtf8(path)));
}

} // namespace sheet
