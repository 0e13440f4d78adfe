#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/colour/CMYKColour.h"
#include "src/fills/Transparency.h"
#include "src/fills/pictures/FillBitmap.h"
#include "src/print/DrawModeSep.h"
#include "src/render/DrawingSessions.h"
#include "tests/src_pdf/Publication.h"
#include "tests/support/Pictures.h"

namespace {

using namespace test;
using Kernel::MakePtr;
using ColourSpace = PDFSettings::ColourSpace;

struct PdfPlates : Publication {
    PdfPlates() {
        settings.retainSpotColour = true;
        settings.colourSpace      = ColourSpace::Cmyk;
    }
};

// Whatever inks it has of its own
TEST_F(PdfPlates, ARecolouredPictureIsAsStrongInAShapeAsPlaced) {
    CCMYKColour pink(MakeKymc(0, 200, 100, 0), u"Pink");
    pink.SetIsSpotColour(true);
    const auto light = MakePtr<CLtBitmap>(CSize(8, 8), 24);
    light->Clear(0x4080C0);
    std::vector<Kernel::CPtr<CBitmap>> pictures{light};
    for (const DWORD inks : {0xC8000000u, 0x00000080u, 0x1E643C14u}) {
        pictures.push_back(MakePtr<CCMYKBitmap>(8, 8, 32));
        Kernel::ClearImage(*pictures.back(), inks);
    }
    const CTransparencyFlat half(BYTE(128));
    const auto              draw = [&](CRenderContext& context) {
        const auto drawThrough = [&](const CFill* transparency, int top) {
            for (int i = 0; i < int(pictures.size()); ++i) {
                const int   left = i * 50;
                CFillBitmap fill;
                fill.SetBitmapForFill(pictures[i]);
                fill.SetControlsForNonTiling(Points(left, top + 50, left + 50, top + 100));
                const CBrushSession filled(&context, &fill, transparency);
                context.Rectangle(Points(left, top + 50, left + 50, top + 100));
                const CBrushSession placed(&context, CGDIBrush::GetNull()->GetFill(), transparency);
                context.DrawBitmap(pictures[i].get(), Points(left, top, left + 50, top + 50));
            }
        };
        context.PushReColour(&pink);
        drawThrough(nullptr, 0);
        drawThrough(&half, 100);
        context.PopReColour();
    };
    const CDrawModeSepSpot plate(pink);
    CBitmapRC              shown;
    shown.Create(MixedPage::points, CBitmapRC::Depth32, MixedPage::paper);
    shown.PushDrawMode(&plate);
    draw(shown);
    shown.PopDrawMode();
    for (const auto version : {PDFSettings::Pdf17, PDFSettings::PdfX1a}) {
        settings.pdfVersion = version;
        Publish(draw);
        Separate();
        const auto printed = GetPlate("Pink");
        for (int x = 25; x < 200; x += 50)
            for (int y = 25; y < 200; y += 50)
                EXPECT_NEAR(InkAt(*printed, x, y), InkAt(*shown.GetBitmap(), x, y), 3)
                    << x << " " << y << " " << version;
    }
}

} // namespace
