#pragma once

#include "src/colour/InkPictureLog.h"
#include "src/rendertree/RenderTreeVisitor.h"
#include "src/rendertree/output/OutputErrors.h"
#include "src/rendertree/output/ShapeWay.h"

class TCProgress;

namespace TovixGDI {

// Sends a render tree to a device: as vectors what the device can draw, and the rest as bitmaps of at most
// 16 MiB, replayed from the tree with what lies beneath where the device has no alpha. The tree may have been
// recorded at any resolution. A failure aborts the flag, which stays so: ask IsAborting after Render.
class DeviceRenderTreeVisitor : public RenderTreeVisitor {
public:
    explicit DeviceRenderTreeVisitor(RenderTreeDevice* = nullptr,
                                     AbortFlag*        = nullptr); // the device is borrowed

    RenderTreeDevice*               GetDevice() const { return device; }
    const RenderTreeDeviceSettings* GetSettings() const { return settings; }
    const T2DLtScale& GetRasterScale() const { return rasterScale; } // from the page to raster pixels

    virtual void SetProgress(TCProgress* given) { progress = given; } // borrowed; null: none
    virtual void Render(RenderTree*);                                 // which it only reads
    virtual void OnError(int code);

    // Over all of its extent. Clipped: the device's clip is its shape already.
    void OutputAsRaster(const TreeNode*, bool clipped);
    bool IsCMYK(const TreeNode*) const; // of its raster and its bands

    bool HasDistortions() const { return !distortions.empty(); }
    bool IsDistortLineStyles() const; // of the innermost

    // Within a quarter of a raster pixel
    void ExpandCurves(T2DPolyPolygon* out, const T2DPolyCurve*, const TreeNode* owner,
                      double lineWidth) const;
    // For the polygons of a line, an innermost distortion that does not bend lines is left out.
    void DistortPolyPolygon(T2DPolyPolygon&, const TreeNodeGraphic* owner, bool lineStylePass) const;

    void VisitClipAreaCurve(const TreeNodeClipAreaCurve*) override;
    void VisitClipAreaPolygon(const TreeNodeClipAreaPolygon*) override;
    void VisitSimpleGroup(const TreeNodeSimpleGroup*) override;
    void VisitBlendTexture(const TreeNodeBlendTexture* node) override { VisitDrawNode(node); }
    void VisitTransparencyGroup(const TreeNodeTransparencyGroup* node) override { VisitDrawNode(node); }
    void VisitDistortion(const TreeNodeDistortion*) override;
    void VisitBlendBackground(const TreeNodeBlendBackground*) override;
    void VisitEllipse(const TreeNodeEllipse*) override;
    void VisitText(const TreeNodeText*) override;
    void VisitBitmap(const TreeNodeBitmap*) override;

    using RenderTreeVisitor::VisitPolyCurve;
    using RenderTreeVisitor::VisitPolyPolygon;

protected:
    void SetDevice(RenderTreeDevice*);

    void VisitPolyPolygon(const TreeNodeGraphic*, const CPoint*, const int* counts, int polygons,
                          bool closed) override;
    void VisitPolyCurve(const TreeNodeGraphic*, const T2DPolyCurve*) override;
    void VisitChildren(const TreeNodeGroup*) override;
    void VisitDrawNode(const TreeNode* node) override { OutputAsRaster(node, false); }

    // False: a raster leaves them out too, but for those that its node lies in.
    virtual bool ShowsHiddenLayers() const { return true; }

    static constexpr int unitsOfANode = 12;

    bool OnVisitNode(const TreeNode*, int progressUnits); // true: stop

    // ---- Rasters. Rectangles are in raster pixels; null is a failure, which has been reported.

    void  OutputAsRaster(const TreeNode*, const CRect& area, bool clipped);
    CRect GetDeviceBBox(const TreeNode*, const CRect& window) const; // of its leaves that meet the window

    // Each answers the bitmap itself, changed or not, or a copy.
    Kernel::CPtr<CBitmap> ConvertBitmap(Kernel::CPtr<CBitmap>, const CColour* recolour, bool blended);
    Kernel::CPtr<CBitmap> ManageColours(CBitmap*);
    Kernel::CPtr<CBitmap> ConvertToWorkingColourSpace(CBitmap*);
    Kernel::CPtr<CBitmap> ConvertColourSpaceBGR(CBitmap*);
    Kernel::CPtr<CBitmap> ConvertColourSpaceCMYK(CBitmap*);

    void                  OutputBitmapAction(const TreeNodeBitmap*, const CBitmap&, DeviceBitmapAction::Type);
    Kernel::CPtr<CBitmap> CopyRect(const CBitmap&, const TovixPixels::View& drawn, const CRect&);

private:
    struct GraphicOutputContext;

    // Draws, and then pops the clip that the device has taken, however that ends
    template <class Drawing>
    void InClip(bool pushed, Drawing drawing) {
        try {
            drawing();
        } catch (...) {
            pushed ? void(device->PopClip()) : void();
            throw;
        }
        if (pushed && !device->PopClip())
            Fail(OutputError::ClipNotPopped);
    }

    void   VisitClipArea(const TreeNodeClip*, const RenderTargetClipAreaOptions&, bool pushed);
    void   RenderPageAsBitmap(const RenderTree&);
    double GetAccuracy(const TreeNode*, double rasterPixels) const; // in the node's own units
    double GetWarpAccuracy(const TreeNode* node) const { return GetAccuracy(node, 1. / 32); }

    RenderTreeDeviceSettings::ColourSpace   GetColourSpace() const; // of rasters, pictures and bands
    Kernel::CPtr<const CGDIColourTransform> GetDocTransform(bool cmyk) const;

    void                  Fail(const OutputError::Cause&);
    Kernel::CPtr<CBitmap> OnCreateFailed(const OutputError::Cause&);
    PictureWay            GetPictureWay(bool reaches, bool blends) const;
    std::vector<CRect>    GetDeviceTiles(bool cmyk, const CRect&) const;
    Kernel::CPtr<CBitmap> MakeBitmap(const TreeNode*, const CRect&, bool withBackground, bool cmyk,
                                     bool onPaper = false);
    Kernel::CPtr<CBitmap> MakeTile(const TreeNode*, const CRect&, bool withBackground, bool cmyk,
                                   bool masked);

    void VisitShape(GraphicOutputContext&);
    void OutputGraphic(GraphicOutputContext&);
    void OutputGraphicInUnits(GraphicOutputContext&);
    void OutputText(GraphicOutputContext&, bool supported);
    void OutputTextAsCurves(const TreeNodeText&, const TreeNodeText& drawn, const ShapeWay&);
    void OutputGraphicAsRaster(GraphicOutputContext&);
    void Flatten(GraphicOutputContext&) const;
    void DistortGeometry(GraphicOutputContext&) const;
    void DrawGeometry(const GraphicOutputContext&, const CGDIBrush*, const CGDIPen*);
    bool PushGeometryClip(const GraphicOutputContext&);
    void OutputPenAndFill(GraphicOutputContext&);
    void OutputFill(GraphicOutputContext);
    void OutputFillAsBands(GraphicOutputContext&);
    int  GetFillBandCount(const TreeNodeGraphic&) const;
    void OutputFillAsPicture(GraphicOutputContext&);
    void OutputPicture(const GraphicOutputContext&, const CGDIBrush&, const CRect& box);
    void OutputStroke(const GraphicOutputContext&);
    void OutputStrokeInUnits(GraphicOutputContext);

    template <class Output>
    void InFineUnits(GraphicOutputContext, Output);
    void DrawFilledPolyPolygon(const T2DPolyPolygon&, const CGDIBrush*, RenderTargetFillMode::Type);
    void DrawLineStylePolygon(const GraphicOutputContext&, const T2DPolyPolygon&, const CGDIBrush*,
                              RenderTargetFillMode::Type);

    T2DLtScale                             rasterScale;
    RenderTreeDevice*                      device   = nullptr;
    const RenderTreeDeviceSettings*        settings = nullptr;
    std::vector<const TreeNodeDistortion*> distortions; // the innermost last
    TCProgress*                            progress    = nullptr;
    const TreeNode*                        rasterised  = nullptr; // whole, so that its other parts are done
    bool                                   needsPlates = false;   // the page; some may have own plates
    InkPictureLog                          inkPictures;
};

} // namespace TovixGDI
