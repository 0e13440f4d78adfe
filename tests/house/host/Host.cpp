/*
 * Paints a red circle on white, with 72000 page units across 300 pixels, and exits nonzero if
 * creation or drawing failed.
 */
#include <TovixGDI/Devices.h>
#include <TovixGDI/RenderContexts.h>

using namespace TovixGDI;

int main() {
    CBitmapRC page;
    if (!page.Create(CSize(300, 300), CBitmapRC::Depth32, CRect(0, 0, 72000, 72000))) // an inch at 300 dpi
        return 1;
    page.Clear(0xFFFFFFFF);

    const CBrushSession red(&page, RGB(200, 0, 0));
    page.Ellipse(CRect(6000, 6000, 66000, 66000));
    return page.HadError();
}
