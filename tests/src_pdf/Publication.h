#pragma once

#include "TovixGDI/Pdf.h"
#include "platform/common/Registry.h"
#include "src/rendertree/TreeRenderTarget.h"
#include "tests/support/MixedPage.h"
#include "tests/support/PdfReading.h"

#include <gmock/gmock.h>

#include <filesystem>

namespace test {

using namespace TovixGDI;

// A file as a host writes it, with settings of the user's own that go with the test
struct Publication : testing::Test, PdfOnDisk {
    PDFSettings                 settings;
    std::unique_ptr<CPDFDevice> device;
    const IColourManager*       manager = nullptr;
    CStringArray                warnings;

    Publication() { TCAppRegistry::Instance().SetFile(folder.Name("settings.xml")); }

    void Open() {
        device = std::make_unique<CPDFDevice>(&settings);
        settings.OnPreOpen(device.get());
        ASSERT_TRUE(device->Open(FromUtf8(path), settings.GetOpenOptions()));
        settings.OnPostOpen(device.get(), nullptr);
        device->SetColourManager(manager, true);
    }

    void Close() {
        device->Close();
        ExpectSound();
    }

    // One page, through a render context
    void Publish(CRenderer& page, const CDrawMode* mode = nullptr) {
        Open();
        device->BeginPage(MixedPage::paper);
        CPdfRC context(device->IsCMYK() ? RC_ColourOrder::Cmyk : RC_ColourOrder::Bgr);
        context.SetPDFSettings(&settings);
        ASSERT_TRUE(context.Create(MixedPage::paper, device->GetHandle()));
        context.PushDrawMode(mode);
        context.Render(&page);
        EXPECT_FALSE(context.HadError());
        warnings = context.GetPDFDevice()->GetOutputWarnings();
        device->EndPage();
        Close();
    }

    struct Drawing : MixedPage {
        std::function<void(CRenderContext&)> draw;

        explicit Drawing(decltype(draw) function) : draw(std::move(function)) {}
        void Render(CRenderContext* context) override { draw(*context); }
    };

    void Publish(std::function<void(CRenderContext&)> draw) {
        Drawing page(std::move(draw));
        Publish(page);
    }

    // One page, as a render tree
    void PublishTree(const std::function<void(IRenderTarget&)>& draw, const CDrawMode* mode = nullptr) {
        TreeRenderTarget recorder;
        recorder.BeginDraw();
        recorder.SetViewTransform(T2DLtScale(0.001));
        recorder.SetDeviceClipRect(CRect({}, MixedPage::points));
        draw(recorder);
        recorder.EndDraw();

        Open();
        PDFRenderTreeVisitor visitor(device.get());
        if (mode)
            visitor.GetDevice()->SetDrawMode(mode);
        visitor.BeginPage(MixedPage::paper, {}, {});
        visitor.Render(recorder.GetTree());
        visitor.EndPage();
        EXPECT_FALSE(visitor.IsAborting());
        warnings = device->GetOutputWarnings();
        Close();
    }

    // Poppler's picture, drawn finer and scaled down: its own edges and pictures keep to whole pixels.
    Kernel::CPtr<CLtBitmap> Look() const {
        Ask(FormatA("pdftoppm -r 288 %%s | convert - -scale 25%%%% png24:%s", folder.Path("small.png")));
        return LoadPng(folder.Path("small.png"));
    }

    // The plates of the last page, a pixel to the point. Question marks stand for what file names cannot
    // hold.
    void Separate() { Ask("gs -q -dSAFER -sDEVICE=tiffsep -r72 -o " + folder.Path("plate.tif") + " %s"); }
    Kernel::CPtr<CLtBitmap> GetPlate(const std::string& name) const {
        test::Run(
            FormatA("convert %s?%s?.tif png24:%s", folder.Path("plate"), name, folder.Path("plate.png")));
        return LoadPng(folder.Path("plate.png"));
    }
    static int InkAt(const CBitmap& plate, int x, int y) { return 255 - BYTE(ColourAt(plate, x, y)); }
};

inline CRect Points(int left, int top, int right, int bottom) {
    return {left * 1000, top * 1000, right * 1000, bottom * 1000};
}

} // namespace test
