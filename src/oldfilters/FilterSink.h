#pragma once

#include "src/render/RenderContext.h"

namespace TovixGDI {

class CExportOptions;

// Takes a picture as a stream of drawing calls. The host overrides those that it wants. A name may be null,
// and what is passed lasts only for the call.
class FilterSink {
public:
    struct EFillRule {
        enum Type : int { EvenOdd, NonZero };
    };
    using Name = const char16_t*;

    virtual ~FilterSink() = default;

    virtual int GetDefaultAppViewport(CRect& viewport) const {
        viewport = CRect();
        return 0;
    }
    virtual int BeginProcessing(const CRect& /*bounds*/, const CRect& /*viewport*/, bool, bool) { return 0; }

    virtual void PushTransform(const T2DLtGeneral&) {}
    virtual void PopTransform() {}
    virtual void PushLayer(Name) {}
    virtual void PopLayer() {}
    virtual void PushGroup(Name) {}
    virtual void PopGroup() {}
    virtual void PushClipPath(const T2DPolyCurve&) {}
    virtual void PopClipPath() {}

    // The two numbers are the radii: of the rectangle's corners, and of the ellipse around its centre.
    virtual void DrawRect(Name, const CRect&, int, int, const CGDIBrush*, const CGDIPen*) {}
    virtual void DrawEllipse(Name, CPoint, int, int, const CGDIBrush*, const CGDIPen*) {}

    // The flag says whether open figures are filled.
    virtual void DrawCurve(Name, const T2DCurve&, const CGDIBrush*, const CGDIPen*, EFillRule::Type, bool) {}
    virtual void DrawPolyCurve(Name, const T2DPolyCurve&, const CGDIBrush*, const CGDIPen*, EFillRule::Type,
                               bool) {}
    virtual void DrawPolygon(Name, const T2DPolyPolygon&, const CGDIBrush*, const CGDIPen*, EFillRule::Type,
                             bool) {}

    virtual void DrawBitmap(Name, const Kernel::CPtr<const CBitmap>&, const CRect&, const CGDIBrush*,
                            const CGDIPen*) {}

    virtual void DrawSimpleText(Name, CPoint, const CString&, const CGDIBrush*, const CGDIPen*,
                                const CGDIFont*) {}
    virtual void DrawSimpleTextWithWidths(Name, CPoint, const CString&, const CWordArray* /*glyphs*/,
                                          const CDWordArray* /*advances*/, const CGDIBrush*, const CGDIPen*,
                                          const CGDIFont*) {}

    virtual void ReportError() {}
    virtual int  EndProcessing() { return 0; }
};

// What a host's writer tells of itself. The library reads none of it.
struct FilterSinkExportCapabilities {
    bool canCompress = false, canInlineBitmaps = false;
    int  resolution    = 96; // dots per inch
    bool textAsVectors = false, specificsAsBitmaps = false;
};

// A sink that writes a file
class FilterSinkExport : public FilterSink {
public:
    virtual void  Draw(CRenderContext&) {}
    virtual CRect GetClientViewPort() const { return {}; }
    virtual int   GetFileSize() const { return 0; }
    virtual void  SetApplicationIdentifier(const CString&) {}
    virtual void  SetExportOptions(const CExportOptions&) {}
    virtual int   Export(const CString& /*path*/) { return 0; }

    virtual FilterSinkExportCapabilities GetCapabilities() const = 0;
};

class FilterSinkDevice : public CDevice {};

// Feeds a sink from what draws into a render context. Transforms, poly-curves, the polygons of line styles
// and text are passed on; all other shapes and bitmaps are dropped.
class FilterSinkRCAdaptor : public CRenderContext {
public:
    FilterSinkRCAdaptor() : CRenderContext(RC_ColourOrder::Bgr) {}

    using CRenderContext::Create;
    virtual bool Create(FilterSink*); // not owned

    void         PushWorldTransform(const T2DLtGeneral&) override;
    T2DLtGeneral PopWorldTransform() override;

    // Without telling the sink
    virtual void PushWorldTransformLocal(const T2DLtGeneral& transform) {
        CRenderContext::PushWorldTransform(transform);
    }
    virtual T2DLtGeneral PopWorldTransformLocal() { return CRenderContext::PopWorldTransform(); }

    void         LineStylePolyPolygon(const T2DArrayPoint&, const CArray<int>& counts) override;
    T2DLtGeneral GetRasterTransform() const override { return {}; }

protected:
    void DoPolyCurve(const T2DPolyCurve&) override;
    void ProcessTextOut(CPoint, const CString&, const CWordArray* glyphs, const CDWordArray* advances,
                        const CRect&, bool) override;

    void DoCurve(const T2DCurve&) override {}
    void DoPolygon(const T2DArrayPoint&) override {}
    void DoPolyPolygon(const T2DArrayPoint&, const CArray<int>&) override {}
    void DoPolyLine(const T2DArrayPoint&) override {}
    void DoDrawBitmap(const CBitmap*, const CRect&, const CString&) override {}

private:
    FilterSink* sink = nullptr;
};

} // namespace TovixGDI
