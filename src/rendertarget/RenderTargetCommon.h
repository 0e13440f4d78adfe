#pragma once

#include "src/rendertarget/IRenderTarget.h"
#include "src/rendertarget/RenderTargetTransformStack.h"

#include <functional>

namespace TovixGDI {

// Appends what IRenderTarget::DrawEllipse draws.
void AppendEllipseOrPie(T2DCurve&, const CRect&, TCAngle start, TCAngle sweep);

// What is the same for every render target: transforms, blend textures and attributes, and the shapes that
// are made of other shapes
class RenderTargetCommon : public IRenderTarget {
public:
    RenderTargetCommon();
    ~RenderTargetCommon() override;

    T2DLtGeneral GetViewTransform() const override { return transforms.GetViewTransform(); }
    T2DLtGeneral GetWorldTransform() const override { return transforms.GetCombinedWorldTransforms(); }
    T2DLtGeneral GetTopWorldTransform() const override { return transforms.Top(); }
    T2DLtGeneral GetRasterTransform() const override { return GetWorldToDeviceTransform(); }
    T2DLtGeneral GetWorldToDeviceTransform() const override { return transforms.GetCurrentTransform(); }
    T2DLtGeneral GetDeviceToWorldTransform() const override {
        return transforms.GetCurrentInverseTransform();
    }

    // The last one that was pushed fades all that is drawn.
    void PushBlendTexture(const RenderTargetBlendTextureOptions&) override;
    void PopBlendTexture() override;
    bool InBlendTexture() const override { return !blendTextures.empty(); }

    const RenderTargetBlendTextureOptions& GetCurrentBlendTexture() const override;

    void SetFillUnclosedCurves(bool fill) override { fillUnclosedCurves = fill; }
    bool IsFillUnclosedCurves() const override { return fillUnclosedCurves; }

    void SetPolygonFillMode(RenderTargetFillMode::Type mode) override { fillMode = mode; }
    RenderTargetFillMode::Type GetPolygonFillMode() const override { return fillMode; }

    void SetTextOutputQuality(RenderTargetTextQuality::Type quality) override { textQuality = quality; }
    RenderTargetTextQuality::Type GetTextOutputQuality() const override { return textQuality; }

    double SetIntensityGamma(double gamma) override { return std::exchange(intensityGamma, gamma); }
    double GetIntensityGamma() const override { return intensityGamma; }

    void SetSupressBrush(bool suppress) override { suppressBrush = suppress; }
    bool HasSupressedBrush() const override { return suppressBrush; }
    void SetSupressPen(bool suppress) override { suppressPen = suppress; }
    bool HasSupressedPen() const override { return suppressPen; }
    void SetDrawTextAsVector(bool vector) override { textAsVector = vector; }
    bool IsDrawTextAsVector() const override { return textAsVector; }
    void PushPixelAligned() override { ++pixelAligned; }
    void PopPixelAligned() override { --pixelAligned; }
    bool IsPixelAligned() const override { return pixelAligned > 0; }

    void                       SetColourTransform(const CGDIColourTransform*) override;
    const CGDIColourTransform* GetColourTransform() const override { return colourTransform.get(); }

    void SetAttributesFrom(const IRenderTarget*) override;

    void DrawOutline(const T2DOutline&, const CGDIBrush*, const CGDIPen*) override;
    void DrawPolyPolyCurve(const T2DPolyPolyCurve*, const CGDIBrush*, const CGDIPen*) override;
    void DrawPolygon(const T2DArrayPoint&, const CGDIBrush*, const CGDIPen*) override;
    void DrawRectangle(const CRect&, const CGDIBrush*, const CGDIPen*) override;
    void DrawEllipse(CRect, const CGDIBrush*, const CGDIPen*, TCAngle start, TCAngle sweep) override;

    CRect CalculateDrawTextBBox(CPoint, const CString&, const CWordArray& glyphs, const CGDIFont*,
                                unsigned flags, int wrapWidth, bool ansi) override;
    void  DrawTextBBox(const CRect&, const CString&, const CWordArray&     glyphs, const CGDIBrush*,
                       const CGDIPen*, const CGDIFont*, const CDWordArray* widths, unsigned flags,
                       bool ansi) override;

protected:
    using Drawing = std::function<void(const CGDIBrush*, const CGDIPen*)>;

    // In other units, with a brush and a pen that look the same there
    void DrawInUnits(const T2DLtGeneral& toPlace, const CGDIBrush*, const CGDIPen*, const Drawing&);

    // From the start of its baseline, which may lie between whole units
    void DrawAlignedText(CPoint, const CString&, const CWordArray& glyphs, const CGDIBrush*, const CGDIPen*,
                         const CGDIFont&, const CDWordArray* widths, unsigned flags, bool ansi);

    // Lines of a pixel, and the name on white
    void DrawPictureBoxAsShapes(const CRect&, const CString& name, bool cross);

    // False: the curves are all closed, or all open.
    bool DrawPartedCurves(const T2DPolyCurve&, const CGDIBrush*, const CGDIPen*);

    RenderTargetTransformStack                   transforms;
    std::vector<RenderTargetBlendTextureOptions> blendTextures;

private:
    void DrawPictureLabel(CRect, const CString&, bool upright);

    bool                                    fillUnclosedCurves = false;
    RenderTargetFillMode::Type              fillMode           = RenderTargetFillMode::Alternate;
    RenderTargetTextQuality::Type           textQuality        = RenderTargetTextQuality::Default;
    double                                  intensityGamma     = 1;
    bool                                    suppressBrush      = false;
    bool                                    suppressPen        = false;
    bool                                    textAsVector       = false;
    int                                     pixelAligned       = 0;
    Kernel::CPtr<const CGDIColourTransform> colourTransform;
};

} // namespace TovixGDI
