#include <TovixGDI/Devices.h>
#include <TovixGDI/Host.h>
#include <TovixGDI/RenderContexts.h>

#include <cstdio>

using namespace TovixGDI;

// With an argument it only shows a text of the library.
int main(int count, char**) {
    if (count > 1)
        return std::puts(ToUtf8(LoadLocalisedString(3)).c_str()) < 0;

    CBitmapRC page;
    if (!page.Create(CSize(300, 300), CBitmapRC::Depth32, CRect(0, 0, 72000, 72000))) // an inch at 300 dpi
        return 1;
    page.Clear(0xFFFFFFFF);

    const CBrushSession red(&page, RGB(200, 0, 0));
    page.Ellipse(CRect(6000, 6000, 66000, 66000));
    return page.HadError();
}
