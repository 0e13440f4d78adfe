#pragma once

#include "src/metafile/TMetaFile.h"
#include "src/render/RenderContext.h"

namespace TovixGDI {

class AttributeCopies;
class TMRClipOutline;
class TovixMetaFileRC;

// Only keeps the state
class TovixMetaFileDevice : public CDevice {
public:
    explicit TovixMetaFileDevice(TovixMetaFileRC& owner) : context(owner) {}

    TovixMetaFileRC& GetRenderContext() const { return context; }

private:
    TovixMetaFileRC& context;
};

// The render context that records into an own metafile, in units of 1/72000 inch:
//
//     TovixMetaFileRC recorder;
//     DrawPicture(recorder);
//     ExportMetafile(recorder.GetMetaFile(), path);
//
// Shapes, text and bitmaps are recorded with their pen, brush and edge; so are world transforms, meshes, clip
// areas, recolouring, the layers of PushLayer and blend backgrounds. Other state is not, nor are the named
// layers of BeginLayer: begin those around Play. Windows metafiles arrive as what they draw, text given by
// glyphs as outlines, and tiled borders and frames as pictures of the resolution that is set by then.
// DrawBitmap with a path records nothing.
class TovixMetaFileRC : public CRenderContext {
public:
    explicit TovixMetaFileRC(bool hostFlag = true);
    ~TovixMetaFileRC() override;

    // With its bounds brought up to date. After detaching there is none, and nothing more is recorded.
    TMetaFile*                 GetMetaFile();
    const TMetaFile*           GetMetaFile() const;
    TMetaFile*                 GetMetaFileW() { return GetMetaFile(); }
    const TMetaFile*           GetMetaFileW() const { return GetMetaFile(); }
    std::unique_ptr<TMetaFile> DetachMetaFile();

    void SetDPI(int x, int y = 0); // at first 96; thin lines of Windows metafiles are a pixel wide
    void SetColourOrder(Kernel::ColourOrder::Type); // the document's; colours are recorded as they come

    virtual CRect GetBBox() const;
    virtual CRect GetBBox(int dpi) const;

    void Render(CRenderer*) override;
    void Reset() override; // drops all records; groups that are open go on in the root

    using CRenderContext::PolyPolygon;
    virtual void PolyPolygon(const T2DArrayPoint&, const CArray<int>* counts); // null: one polygon
    virtual bool IsValidBrushOrPen() const { return IsValidBrush() || IsValidPen(); }

    // There is nothing to do in these: attributes are attached to each record, and lines stay lines.
    virtual void StoreCurrentAttributes() {}
    virtual void StoreAttributes() {}
    virtual void GenerateStrokedLine() {}

    // ---- Groups

    void               SetWorldTransform(const T2DLtGeneral&) override;
    void               PushWorldTransform(const T2DLtGeneral&) override;
    T2DLtGeneral       PopWorldTransform() override;
    void               PushMesh(const T2DMesh_Net*) override;
    const T2DMesh_Net* PopMesh() override;
    virtual void       PopTransformStack();

    void           PushLayer(const RenderContextLayer&) override;
    void           PopLayer() override;
    void           PushBlendBackground(const CRect&) override;
    void           PopBlendBackground(bool keep) override;
    void           PushReColour(const CColour*) override;
    const CColour* PopReColour() override;

    // ---- Clips. Areas that are pushed one after another become one record when the next is added. Curves
    // become polygons, which look round up to some thousand pixels across.

    void         PushClipArea(const T2DArrayPoint*, const CArray<int>* counts = nullptr,
                              const ClipParameters* = nullptr) override;
    void         PushClipCurveArea(const T2DPolyCurve&, const ClipParameters* = nullptr) override;
    void         PopClipArea() override;
    virtual void CommitClipArea();

    // A region takes the place of the one before; CleanClip ends it.
    using CRenderContext::SetClipRegion;
    virtual bool SetClipRegion(const T2DOutline&, const CArray<int>& fillModes, const CArray<int>& feathers);
    void         SetLogicalClipRect(const CRect&) override;
    void         CleanClip();

    // ---- What kind it is. Marks are not recorded.

    double       GetDeviceCurveFlatness() const override { return 250; }
    bool         IsRecording() const override { return true; }
    bool         RectVisible(const CRect&) const override { return true; }
    bool         AllowSubsampled() const override { return false; }
    T2DLtGeneral GetRasterTransform() const override;
    bool         NeedVectorText(const CString&, const CWordArray* glyphs) const override;
    bool         IsCoarse(const CRect& box) const override;

    using CRenderContext::SurfaceLine;
    bool SurfaceRectangle(const CRect&) override { return true; }
    bool SurfaceLine(int, int, int, int) override { return true; }
    bool SurfacePolyPolyline(const T2DPolyPolygon&) override { return true; }
    bool SurfaceSetPixel(int, int, COLORREF) override { return true; }

protected:
    void DoCurve(const T2DCurve&) override;
    void DoPolyCurve(const T2DPolyCurve&) override;
    void DoPolygon(const T2DArrayPoint&) override;
    void DoPolyPolygon(const T2DArrayPoint&, const CArray<int>& counts) override;
    void DoPolyLine(const T2DArrayPoint&) override;
    void DoPolyPolyline(const T2DArrayPoint&, const CArray<int>& counts) override;
    void DoDrawBitmap(const CBitmap*, const CRect&, const CString& name) override;
    void DoDrawTiledBorder(const IPictureTube&, const CRect&, const float* sides, unsigned size,
                           Texture::CTextureBase*, RC_BorderFlags) override;
    void DoDrawTiledFrame(const CBitmap*, const CRect&, const CString& name, const CFrameParams&) override;
    void PlayMetaFileFromHandle(const MetafileHandle&, const CRect&, const CString& name,
                                int options) override;
    void ProcessTextOut(CPoint, const CString&, const CWordArray* glyphs, const CDWordArray* advances,
                        const CRect&, bool ansi) override;

    double GetWarpAccuracy() const override { return 10; }
    double GetDpiOfPictureBoxes() const override { return 72000; }

    void DoAddRecord(std::unique_ptr<TMetafileRecord>); // attaches the current attributes

private:
    template <class Record, class... Arguments>
    void Add(const Arguments&...); // after the clip areas that wait
    void OpenGroup(std::unique_ptr<TMRTransform>);
    template <class Step>
    void End(Step);
    template <class Drawing>
    void DrawFineEnough(const CRect&, double thinnestBand, Drawing);

    std::unique_ptr<TMetaFile>       metafile;
    std::unique_ptr<AttributeCopies> copies;
    std::vector<TMRTransform*>       groups; // the open ones, from the root; none while there is no metafile
    mutable bool                     boundsAreStale = false;

    std::unique_ptr<TMRClipOutline> pendingClip;
    int                             pushedAreas = 0, regionAreas = 0; // that are open
};

} // namespace TovixGDI
