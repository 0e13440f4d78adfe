// A composite render context and its device, on a CairoSheet
#pragma once

#include "src/composite/CompositeRC.h"
#include "tests/composite/CairoSheet.h"

namespace test {

using namespace TovixGDI;

// Answers the composite context's questions about what can be drawn and passes the drawing on to
// the sheet. The sheet logs and may refuse it.
class CairoDevice : public CCompositeDevice {
public:
    CairoDevice(CairoSheet& sheet, bool inks) : sheet(sheet), inks(inks) {
        // The sheet keeps a pointer to this device, so it can process colours only while the
        // device lives. A second device on the same sheet takes its place here.
        sheet.process = [this](const CColour* colour) { return ProcessDeviceColour(colour); };
    }

    using CCompositeDevice::GetMinimumBitmapDepth;
    using CCompositeDevice::GetPDFImageSettings;
    using CCompositeDevice::IsCcittCompatible;

    bool IsCMYK() const override { return inks; }

    bool CanSetBrushAndPen(const CGDIBrush* brush, const CGDIPen* pen, bool, bool) const override {
        // The sheet's own answer leaves line ends out, so they are refused here.
        return sheet.CanFill(*brush) && sheet.CanStroke(*pen) && !pen->HasLineEnds();
    }
    void SetBrushAndPen(const CGDIBrush* brush, const CGDIPen* pen) override {
        // Only the pointers are kept. Brush and pen must live until the drawing calls that follow
        // are done.
        sheet.brush = brush;
        sheet.pen   = pen;
    }

    bool IsFontSupported(const CGDIFont*, const CString&, const CWordArray*) const override { return fonts; }
    bool ProcessTextOut(CPoint origin, const CString& text, const CWordArray*, const CDWordArray*,
                        const CRect&, bool) override {
        // With `writes` false the text is accepted by IsFontSupported and then fails here, before
        // the sheet has counted it.
        return writes && sheet.DrawText(*GetFont(), origin, text, GetCurrentTransform());
    }

    bool PolyPolygon(const CPoint* points, const int* counts, int polygons, bool closed) override {
        return PolyCurve(CairoSheet::AsCurve(points, counts, polygons, closed));
    }
    bool PolyCurve(const T2DPolyCurve& curve) override {
        return sheet.Draw(curve, GetCurrentTransform(), GetPolyFillMode() == WINDING);
    }

    void PushClip(const CClip* clip) override {
        T2DPolyCurve box;
        // Only the bounding region of the clip is used, as a box.
        box.AddRect(clip->GetClipRegion());
        sheet.PushClip(box, {}, false);
    }
    void PopClip() override { sheet.PopClip(); }

    void PushClipArea(const T2DPolyPolygon* area, const ClipParameters* parameters) override {
        PushClipCurveArea(
            CairoSheet::AsCurve(area->points.data(), area->counts.data(), int(area->counts.size()), true),
            parameters);
    }
    void PushClipArea(const CPoint* points, const int* counts, int polygons) override {
        PushClipCurveArea(CairoSheet::AsCurve(points, counts, polygons, true), nullptr);
    }
    void PushClipCurveArea(const T2DPolyCurve& curve, const ClipParameters* parameters) override {
        // Remembers for each area which stack took it: feathered ones go to the base class, sharp
        // ones to the sheet. PopClipArea must undo it on the same one.
        soft.push_back(parameters && parameters->feather > 0);
        if (soft.back()) {
            T2DPolyPolygon area;
            // The base class takes polygons, so the curve is flattened first.
            curve.ExpandAdaptive(&area, 10);
            CDevice::PushClipArea(&area, parameters);
        } else {
            sheet.PushClip(curve, {}, (parameters ? parameters->fillMode : GetPolyFillMode()) == WINDING);
        }
    }
    void PopClipArea() override {
        // With nothing pushed, size() - 1 wraps round and at() throws, where back() would be
        // undefined.
        soft.at(soft.size() - 1) ? CDevice::PopClipArea() : sheet.PopClip();
        soft.pop_back();
    }

    bool CanRecolourBitmap(const CBitmap*, const CColour*) const override { return false; }
    bool DrawBitmap(const CBitmap* bitmap, const CRect& rect, const T2DLtGeneral& transform, const CColour*,
                    const IPictureResource* resource) override {
        // A picture that comes with its resource is logged by file name, one that the context made
        // itself as "made". This happens before drawing, so refused ones are named too.
        names.push_back(resource ? CString(resource->GetFileName()) : u"made");
        return sheet.DrawBitmap(*bitmap, rect, transform);
    }
    void CheckBitmapWarnings(const CBitmap*, const CString&, const CRect&, const T2DLtGeneral&) override {}

    CairoSheet&       sheet;
    const bool        inks;
    // Starts from what the sheet takes, but a test may change both after the context is made.
    bool              fonts = sheet.takesEverything, writes = true;
    std::vector<bool> soft;
    CStringArray      names; // of the pictures
};

// In application units, with the sheet's settings as they are by now
class CairoContext : public CCompositeRC {
public:
    explicit CairoContext(CairoSheet& sheet, bool inks = false)
        : CCompositeRC(inks ? RC_ColourOrder::Cmyk : RC_ColourOrder::Bgr) {
        Create(std::make_unique<CairoDevice>(sheet, inks));
        // Context and device hold the same pointer, so a later change to the sheet's settings
        // reaches both. The device must have been created before.
        SetPDFSettings(&sheet.settings);
        Device().SetPDFSettings(&sheet.settings);
    }

    CairoDevice& Device() { return static_cast<CairoDevice&>(*GetDevice()); }

    // A unit is a thousandth of a point.
    double       GetDeviceDpi() const override { return 72000; }
    T2DLtGeneral GetRasterTransform() const override {
        // The scale comes after the current transform. At a raster of 300 dpi it is 300 / 72000,
        // so 240 units make a pixel.
        return GetCurrentTransform() + T2DLtScale(GetRasterDpi() / GetDeviceDpi());
    }
};

} // namespace test
