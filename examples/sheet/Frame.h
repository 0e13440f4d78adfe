// What all panels share: measures, colours, the cutting up of areas, headings and captions.
#pragma once

#include <TovixGDI/Bitmaps.h>
#include <TovixGDI/Geometry.h>
#include <TovixGDI/Host.h>
#include <TovixGDI/RenderContexts.h>

#include <map>
#include <mutex>

namespace sheet {

using namespace TovixGDI;
using Kernel::CPtr;
using Kernel::MakePtr;

// Coordinates are in the library's units, 72000 to the inch. The sheet is laid out in whole pixels, so that
// pictures reach it without being resampled.
constexpr int dotsPerInch = 150;
constexpr int pixel       = 72000 / dotsPerInch;

constexpr COLORREF white  = RGB(255, 255, 255);
constexpr COLORREF pale   = RGB(243, 244, 247);
constexpr COLORREF silver = RGB(208, 212, 220);
constexpr COLORREF muted  = RGB(96, 104, 120);
constexpr COLORREF ink    = RGB(24, 32, 56);
constexpr COLORREF blue   = RGB(38, 70, 150);
constexpr COLORREF teal   = RGB(20, 158, 160);
constexpr COLORREF coral  = RGB(232, 78, 84);
constexpr COLORREF gold   = RGB(255, 200, 80);

void Require(bool success, const std::string& failure); // throws

// Outputs that flatten transparency have a page drawn again and again. So what takes time to make is made
// once for each place on the page, and kept unchanged for as long as the program runs.
template <class Make>
const auto& Once(const CRect& place, Make make) {
    static auto&          kept = *new std::map<std::array<int, 4>, decltype(make())>;
    static std::mutex     lock;
    const std::lock_guard held(lock);
    const std::array      key{place.left, place.top, place.right, place.bottom};
    const auto            found = kept.find(key);
    return (found != kept.end() ? found : kept.emplace(key, make()).first)->second;
}

// Areas

CSize  InPixels(const CRect&);
CPoint PointIn(const CRect&, double x, double y); // 0 is its left or top, 1 its right or bottom

CRect CutTop(CRect& area, int height, int gap = 0); // answers the strip, and leaves the rest
CRect FitInto(const CRect& area, CSize);            // as large as can be without distortion, and centred

// Cells of one size, row by row
std::vector<CRect> Split(const CRect&, int columns, int rows, int gap);

// Lettering

struct TextStyle {
    int      size   = 14 * pixel;
    bool     bold   = false;
    COLORREF colour = ink;
    unsigned align  = TextAlign::Left;
};

CGDIFont MakeFont(const CString& face, int size, bool bold = false);
void     Write(CRenderContext&, CPoint onBaseline, const CString&, const TextStyle&);
void     WriteWrapped(CRenderContext&, const CRect&, const CString&, int size); // centred, from the top

// As the application's context of a page, it hears of each heading.
struct Contents : CObject {
    struct Panel {
        CString title;
        CRect   area;
    };
    std::vector<Panel> panels;
};

// They answer the room that is left: below the heading, above the caption.
CRect DrawHeading(CRenderContext&, CRect panel, const CString& title, const CString& remark);
CRect DrawCaption(CRenderContext&, const CRect& cell, const CString&);
CRect AboveCaption(CRect cell);

// Backgrounds

void FillBox(CRenderContext&, const CRect&, COLORREF);
void DrawChequers(CRenderContext&, const CRect&); // to show what is transparent

} // namespace sheet
