/*
 * Lays out and draws the pages of the sheet on whatever render context it is given. Rendering
 * first takes the margins off the paper, draws title and footer as a layer of their own, and then
 * hands the remaining rectangle to the function for the page's number. That function cuts rows off
 * the top, splits some into two columns, and passes each piece to a panel. The order of the calls
 * is therefore the layout.
 */
#include "Pages.h"

#include "Panels.h"
#include "Press.h"

namespace sheet {

namespace {

constexpr int margin = 77 * pixel, gutter = 40 * pixel;

// Shrinks rest through the reference, so a taller row pushes down all that follow and leaves less
// for the last one.
CRect NextRow(CRect& rest, int pixels) { return CutTop(rest, pixels * pixel, 28 * pixel); }

void DrawTitle(CRenderContext& page, const CRect& area, int number) {
    {
        // Declared before the session that points to it, and the block ends the session before the
        // text is written.
        const CCMYKColour   spot = MakeSpotColour();
        const CBrushSession brush(&page, &spot);
        page.Rectangle(spotBand);
    }

    const int baseline = area.top + 52 * pixel;
    Write(page, {area.left, baseline}, u"TovixGDI", {.size = 70 * pixel, .bold = true});

    const TextStyle remark{.size = 19 * pixel, .colour = muted, .align = TextAlign::Right};
    Write(page, {area.right, baseline - 27 * pixel},
          u"Shapes, text, pictures and colour for the pages of a publishing program", remark);
    Write(page, {area.right, baseline}, Format(u"Page %d of %d", number, pageCount), remark);
}

void DrawFooter(CRenderContext& page) {
    CRect line = signature;
    // Leaves a line one pixel high at the foot of the signature box, where the screen PDF puts its
    // form field.
    line.top   = line.bottom - pixel;
    FillBox(page, line, silver);
    Write(page, {line.left - 8 * pixel, line.bottom}, u"Proof read by",
          {.colour = muted, .align = TextAlign::Right});
}

// Takes rest by value, so cutting rows changes only this copy. The seven fixed rows add up to 1716
// pixels, and the last pair of panels shares what remains.
void DrawFirstPage(CRenderContext& page, CRect rest) {
    DrawDithering(page, NextRow(rest, 276));

    const auto textAndColour = Split(NextRow(rest, 296), 2, 1, gutter);
    DrawText(page, textAndColour[0]);
    DrawColourCharts(page, textAndColour[1]);

    DrawFills(page, NextRow(rest, 234));
    DrawBlendModes(page, NextRow(rest, 240));
    DrawLines(page, NextRow(rest, 236));
    DrawLineEnds(page, NextRow(rest, 230));
    DrawPictureFiles(page, NextRow(rest, 204));

    const auto metafileAndRoads = Split(rest, 2, 1, gutter);
    DrawMetafile(page, metafileAndRoads[0]);
    DrawBothRoads(page, metafileAndRoads[1]);
}

void DrawSecondPage(CRenderContext& page, CRect rest) {
    DrawMeshes(page, NextRow(rest, 880));

    DrawStrokes(page, NextRow(rest, 880));

    const auto wireFrameAndTubes = Split(rest, 2, 1, gutter);
    DrawWireFrame(page, wireFrameAndTubes[0]);

    DrawTubes(page, wireFrameAndTubes[1]);
}

void DrawThirdPage(CRenderContext& page, CRect rest) {
    DrawFilters(page, NextRow(rest, 300));

    DrawResources(page, NextRow(rest, 400));

    const auto metafilesAndEps = Split(NextRow(rest, 560), 2, 1, gutter);
    DrawPlayedPictures(page, metafilesAndEps[0]);
    DrawEps(page, metafilesAndEps[1]);

    DrawSeparations(page, NextRow(rest, 420));

    DrawMovie(page, rest);
}

} // namespace

void Publication::Render(CRenderContext* context) {
    CRenderContext& page = *context;
    // Lends the contents to the context while the page is drawn. The pointer is cleared at the end
    // because a context can outlive this page, as in a print job of several pages.
    page.SetAppContext(&contents);
    CRect rest = paper;
    rest.DeflateRect(margin, margin);

    page.BeginLayer(u"Master page", true, true);
    DrawTitle(page, NextRow(rest, 66), number);
    DrawFooter(page);
    page.EndLayer();

    constexpr std::array<void (*)(CRenderContext&, CRect), pageCount> pages = {DrawFirstPage, DrawSecondPage,
                                                                               DrawThirdPage};
    // Numbers count from 1, the array from 0; at() throws for a number such as 0 or 4.
    pages.at(number - 1)(page, rest);
    page.SetAppContext(nullptr);
}

} // namespace sheet
