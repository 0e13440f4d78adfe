// An A4 page of 5,000 objects with 100 translucent ones among them: flattened for a device that only counts,
// beside one direct drawing at the same 300 dpi, and beside cairo's PostScript surface, which flattens too

#include "bench/support/CrowdedPage.h"
#include "bench/support/Measure.h"
#include "src/composite/CompositeRC.h"
#include "src/rendertree/TreeRenderTarget.h"
#include "src/rendertree/output/DeviceRenderTreeVisitor.h"

using namespace bench;

namespace {

// Times the flattening of one crowded page along two paths, a CCompositeRC and a recorded tree
// replayed by DeviceRenderTreeVisitor, and sets them beside a direct drawing into a bitmap and
// cairo's PostScript surface. Each path ends in a stub device that discards what it is given, so
// the time goes into flattening and not into output. Both stubs turn transparent brushes away,
// which leaves the caller to resolve the translucent objects. The figures once and flattened are
// measured first because later reports reuse them.
struct OpaqueDevice : CCompositeDevice {
    bool CanSetBrushAndPen(const CGDIBrush* brush, const CGDIPen*, bool, bool) const override {
        return !brush->IsTransparent();
    }
    void SetBrushAndPen(const CGDIBrush*, const CGDIPen*) override {}
    bool IsFontSupported(const CGDIFont*, const CString&, const CWordArray*) const override { return true; }
    bool ProcessTextOut(CPoint, const CString&, const CWordArray*, const CDWordArray*, const CRect&,
                        bool) override {
        return true;
    }
    bool PolyPolygon(const CPoint*, const int*, int, bool) override { return true; }
    bool PolyCurve(const T2DPolyCurve&) override { return true; }
    void PushClip(const CClip*) override {}
    void PopClip() override {}
    void PushClipArea(const T2DPolyPolygon*, const ClipParameters*) override {}
    void PushClipArea(const CPoint*, const int*, int) override {}
    void PushClipCurveArea(const T2DPolyCurve&, const ClipParameters*) override {}
    void PopClipArea() override {}
    bool CanRecolourBitmap(const CBitmap*, const CColour*) const override { return false; }
    bool DrawBitmap(const CBitmap*, const CRect&, const T2DLtGeneral&, const CColour*,
                    const IPictureResource*) override {
        return true;
    }
    void CheckBitmapWarnings(const CBitmap*, const CString&, const CRect&, const T2DLtGeneral&) override {}
};

// A render context that owns an OpaqueDevice from its construction on, ready for settings and a
// page.
struct Context : CCompositeRC {
    Context() : CCompositeRC(RC_ColourOrder::Bgr) { Create(std::make_unique<OpaqueDevice>()); }

    // 72000 units to the inch are 1000 to the point.
    double       GetDeviceDpi() const override { return 72000; }
    T2DLtGeneral GetRasterTransform() const override {
        // pixel is the number of page units along one pixel. main divides the paper by it for the
        // direct drawing, so both sides work at the same resolution.
        return GetCurrentTransform() + T2DLtScale(1. / pixel);
    }
};

// The counterpart of OpaqueDevice for recorded trees: instead of accepting or refusing an object,
// it names the action to be taken for it.
struct OpaqueTreeDevice : RenderTreeDevice {
    RenderTreeDeviceSettings settings;

    // Points into the device itself, so it is valid only as long as the device, and main must fill
    // in settings before rendering.
    const RenderTreeDeviceSettings* GetSettings() const override { return &settings; }
    CRect                           GetBleedBox() override { return paper; }
    bool                            SupportsText(const CGDIFont*, const CString&, const CWordArray&,
                                                 const T2DLtGeneral&) const override {
        return true;
    }
    DevicePenBrushAction::Type GetPenBrushAction(const CGDIBrush* brush, const CGDIPen*, bool,
                                                 bool) override {
        // Only a transparent brush leads to pixels. Any other is taken natively, whatever the pen.
        return brush->IsTransparent() ? DevicePenBrushAction::Raster : DevicePenBrushAction::Native;
    }
    DeviceBitmapAction::Type GetBitmapAction(const CBitmap*, const CRect&, const CGDIBrush*) override {
        return DeviceBitmapAction::Native;
    }
    void SetWorldTransform(const T2DLtGeneral&) override {}
    void SetPolyFillMode(RenderTargetFillMode::Type) override {}
    void SetBrush(const CGDIBrush*) override {}
    void SetPen(const CGDIPen*) override {}
    bool PushPolyPolygonClip(const CPoint*, const int*, int) override { return true; }
    bool PushPolyCurveClip(const T2DPolyCurve*) override { return true; }
    bool PopClip() override { return true; }
    bool DrawTextW(const CGDIFont*, const CPoint&, const CString&, const CWordArray&, const CDWordArray&,
                   bool) override {
        return true;
    }
    bool DrawPolyCurve(const T2DPolyCurve*) override { return true; }
    bool DrawPolyPolygon(const CPoint*, const int*, int, bool) override { return true; }
    bool DrawBitmap(const CBitmap*, const CRect&, const IPictureResource*) override { return true; }
};

} // namespace

int main() {
    CrowdedPage       page(5000, true, 50);
    CompositeSettings settings;
    // The same settings go to the context and to the tree's device, so both flatten under the same
    // rule.
    settings.transparency = CompositeSettings::Transparency::None;

    CBitmapRC direct;
    // Created outside the timing, so that only clearing and drawing count for the direct side.
    direct.Create(CSize(paper.right / pixel, paper.bottom / pixel), CBitmapRC::Depth32, paper);
    const double once      = Time([&] {
        direct.Clear(0xFFFFFF);
        direct.Render(&page);
    });
    const double flattened = Time([&] {
        // Made anew in each pass, so nothing recorded earlier is flattened again, and work left to
        // its destructor is timed too.
        Context context;
        context.SetPDFSettings(&settings);
        context.Render(&page);
    });
    Report("the page flattened by a render context", flattened, "one direct drawing", once);
    // Written to /dev/null, which keeps the disk out of cairo's time.
    Report("the same", flattened, "cairo's PostScript",
           Time([&] { PrintWithCairo("/dev/null", 1, [&](cairo_t* cairo, int) { page.Draw(cairo); }); }));

    // Recording and replaying are timed together, since the context above also receives the page
    // and flattens it in one go.
    const double replayed = Time([&] {
        TreeRenderTarget recorder;
        recorder.BeginDraw();
        // The view is scaled to pixels, and the clip below is given in pixels as well; the two
        // have to change together.
        recorder.SetViewTransform(T2DLtScale(1. / pixel));
        recorder.SetDeviceClipRect(CRect(0, 0, paper.right / pixel, paper.bottom / pixel));
        page.Draw(recorder);
        // Ends the recording, which must happen before the tree is fetched. The recorder stays in
        // scope until the visitor is done with its tree.
        recorder.EndDraw();
        OpaqueTreeDevice device;
        device.settings = settings;
        DeviceRenderTreeVisitor(&device).Render(recorder.GetTree());
    });
    Report("the page recorded as a tree, and flattened", replayed, "one direct drawing", once);
}
