// A Windows metafile played as records, and an own metafile loaded from its file

#include "Landscape.h"
#include "Panels.h"

#include <TovixGDI/Colours.h>
#include <TovixGDI/DeviceContexts.h>
#include <TovixGDI/Fills.h>
#include <TovixGDI/Metafiles.h>
#include <TovixGDI/WinMetafiles.h>

namespace sheet {
namespace {

constexpr CRect clipArtBox(0, 0, 4000, 2600);

void DrawFigure(CDC& dc, COLORREF colour, const T2DPolyDblCurve& figure) {
    CBrush brush(colour);
    dc.SelectObject(&brush);
    dc.Draw(figure, true, true);
}

T2DPolyDblCurve MakePolygon(std::initializer_list<CPoint> corners) {
    return TovixDC::MakeShape(TovixDC::MakeFigure(corners, true));
}

void RecordClipArt(CMetafile& picture) {
    auto dc = picture.CreateDCW(clipArtBox, 1440, {}, {}, true);
    CPen outline(PS_SOLID, 24, ink);
    dc->SelectObject(&outline);
    DrawFigure(*dc, gold, TovixDC::MakeRoundBox(CRect(2800, 200, 3600, 1000), {800, 800}));
    DrawFigure(*dc, white, MakePolygon({{1700, 150}, {1700, 1600}, {700, 1600}}));
    DrawFigure(*dc, coral, MakePolygon({{1850, 350}, {2750, 1600}, {1850, 1600}}));
    DrawFigure(*dc, blue, MakePolygon({{500, 1720}, {3000, 1720}, {2600, 2150}, {900, 2150}}));
    DrawFigure(*dc, teal, TovixDC::MakeRoundBox(CRect(100, 2050, 3900, 2500), {400, 400}));

    const LOGFONTW face{.lfHeight = -300, .lfWeight = FW_BOLD, .lfFaceName = u"Liberation Sans"};
    CFont          font;
    font.CreateFontIndirectW(&face);
    dc->SelectObject(&font);
    dc->SetBkMode(TRANSPARENT);
    dc->SetTextColor(white);
    dc->SetTextAlign(TA_CENTER | TA_BASELINE);
    dc->ExtTextOut(2000, 2380, 0, nullptr, u"Sailing school");
    Require(picture.CloseDC(std::move(dc)), "the clip art could not be recorded");
}

std::unique_ptr<TMetaFile> MakePostcard(const CMetafile& clipArt) {
    const CRect     card(0, 0, 360 * pixel, 220 * pixel);
    TovixMetaFileRC recorder;
    recorder.DrawBitmap(MakeLandscape(InPixels(card)).get(), card);
    {
        const CTransformSession tilted(&recorder,
                                       T2DLtRotate(800) + T2DLtTranslate(170 * pixel, 110 * pixel));
        recorder.PlayMetaFile(clipArt.GetHandle(), {0, 0, 160 * pixel, 104 * pixel});
    }
    Write(recorder, {16 * pixel, 40 * pixel}, u"Greetings",
          {.size = 32 * pixel, .bold = true, .colour = white});

    CPtr<Kernel::RefRawData> file;
    Require(ExportMetafile(recorder.GetMetaFile(), file), "the own metafile could not be saved");
    return ImportMetafile(file->GetBytes());
}

} // namespace

void DrawPlayedPictures(CRenderContext& page, const CRect& area) {
    const CRect body  = DrawHeading(page, area, u"Played pictures", u"Records become drawing calls");
    const auto  cells = Split(body, 2, 2, 12 * pixel);
    CMetafile   clipArt;
    RecordClipArt(clipArt);
    const auto play = [&](const CRect& cell) {
        page.PlayMetaFile(&clipArt, FitInto(cell, clipArtBox.Size()));
    };

    play(DrawCaption(page, cells[0], u"A Windows metafile"));

    const CRect      second = DrawCaption(page, cells[1], u"Recoloured");
    const CRGBColour tone(teal);
    page.PushReColour(&tone);
    play(second);
    page.PopReColour();

    const CRect third = DrawCaption(page, cells[2], u"Under a translucent brush");
    DrawChequers(page, third);
    {
        const CBrushSession veil(&page, white, BYTE(150));
        play(third);
    }

    static const auto postcard = MakePostcard(clipArt);
    Require(postcard != nullptr, "the own metafile could not be loaded");
    postcard->Play(&page, FitInto(DrawCaption(page, cells[3], u"An own metafile, saved and loaded"),
                                  postcard->GetBBox().Size()));
}

} // namespace sheet
