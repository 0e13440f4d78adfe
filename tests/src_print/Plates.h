// One plate of a page, as Ghostscript draws the job
#pragma once

#include "platform/pixels/ColourRows.h"
#include "src/fills/Transparency.h"
#include "src/print/DrawModeSep.h"
#include "src/print/PrinterRenderTreeDevice.h"
#include "src/rendertree/output/DeviceRenderTreeVisitor.h"
#include "tests/support/PageMeasure.h"
#include "tests/support/PrintJob.h"

#include <gtest/gtest.h>

namespace test {

using namespace TovixGDI;

// Turns one page and one draw mode into the bitmap of a single plate, either by drawing the page
// in a print context or by replaying its recorded render tree on a printer device. Both ways write
// a job that Ghostscript then draws, so the job has to be ended before it is read. The small
// helpers make brushes for such pages and read single pixels back as 24-bit colours, without the
// top byte.
inline COLORREF At(const TovixPixels::View& view, int x, int y) {
    TovixPixels::Colour32 colour;
    TovixPixels::ReadAsSeen(view, x, y, 1, &colour);
    return colour & 0xFFFFFF;
}

inline Kernel::CPtr<CGDIBrush> BrushOf(const CColour& colour, BYTE opacity = 255) {
    const CFillSolid fill(colour);
    return Kernel::MakePtr<CGDIBrush>(&fill, opacity < 255 ? Kernel::MakePtr<CTransparencyFlat>(opacity).get()
                                                           : nullptr);
}

// The draw mode is pushed before printing, so it holds for the whole page. EndDoc has to come
// before Ghostscript reads the job.
inline Kernel::CPtr<CLtBitmap> PrintPlate(MixedPage& page, const CDrawMode& plate) {
    PrintJob job;
    job.context.SetRCFlag(RC_Flags::Separation, true);
    job.context.SetRCFlag(RC_Flags::RecolourBitmaps, true); // by their brush, as trees do
    job.context.PushDrawMode(&plate);
    EXPECT_TRUE(job.Print(page) && job.context.EndDoc() > 0);
    job.context.PopDrawMode();
    return Ghostscript(job.Path());
}

// The job lies in a temporary folder that is destroyed only after Ghostscript has returned its
// bitmap.
inline Kernel::CPtr<CLtBitmap> PrintPlateOfTree(const MixedPage& page, const CDrawMode& plate,
                                                RenderTreeDeviceSettings::ColourSpace  space,
                                                RenderTreeDeviceSettings::Transparency transparency,
                                                const IColourManager*                  colours = nullptr) {
    const TempFolder         folder;
    const TCPrinter          printer = SmallPrinter();
    RenderTreeDeviceSettings settings;
    settings.colourSpace  = space;
    settings.transparency = transparency;
    PrinterRenderTreeDevice device(&printer, &settings);
    const DOCINFOW          document{u"Plate", folder.Name("job.ps")};
    device.SetIsPostscript({});
    device.SetColourManager(colours);
    device.SetDrawMode(&plate);
    EXPECT_TRUE(device.StartDocW(&document) && device.StartPage());
    DeviceRenderTreeVisitor(&device).Render(page.Record().get());
    EXPECT_TRUE(device.EndPage() && device.EndDoc());
    return Ghostscript(folder.Path("job.ps"));
}

} // namespace test
