#pragma once

#include "platform/geometry/Polygon.h"
#include "platform/objects/RefCount.h"
#include "platform/raster/Texture.h"

#include <climits>
#include <optional>

namespace TovixGDI {

class CBitmap;
class CColour;
class CDevice;
class CFill;
class CGDIBrush;
class CGDIPen;
class COutlineGenerator;
class GatheredPaint;

// What lines draw through: a render context or a render target, for the time of one line.
// A member that has a body answers as a road must that has no such thing (no device, no brush stack).
class IDrawingLineRenderer : public Kernel::CRefCount {
public:
    // --- All that solid, dashed, nib and CAD lines use ---

    virtual int SetPolyFillMode(int mode) = 0; // 1 even-odd, 2 winding; gives the former one

    // Fills with the pen's fill and transparency.
    virtual void LineStylePolyPolygon(const T2DArrayPoint&, const std::vector<int>& counts) = 0;

    // Keeps what follows within an even-odd area, in the units of the line's points. Null: no longer.
    virtual void ClipTo(const T2DPolyPolygon*) {}

    // A box around all that can show, in the units of the line's points, so that dashes far outside cost
    // nothing. Nothing: not known, as while recording or under a mesh.
    virtual std::optional<CRect> GetVisibleArea() const = 0;

    // --- For the objects of chains, and for brush strokes ---

    virtual const CGDIPen*   CurrentPen() const      = 0;
    virtual void             PushPen(const CGDIPen*) = 0;
    virtual const CGDIPen*   PopPen()                = 0;
    virtual void             PushBrush(const CGDIBrush*) {}
    virtual const CGDIBrush* PopBrush() { return nullptr; }
    virtual void             PushReColour(const CColour*) {}
    virtual const CColour*   PopReColour() { return nullptr; }

    virtual void         PushWorldTransform(const T2DLtGeneral&) = 0;
    virtual T2DLtGeneral PopWorldTransform()                     = 0;
    virtual T2DLtGeneral GetTopWorldTransform() const            = 0;
    virtual unsigned     GetWorldTransformStackSize() const      = 0;
    virtual T2DLtGeneral GetViewTransform() const                = 0;
    virtual T2DLtGeneral GetCurrentTransform() const             = 0;
    virtual T2DLtGeneral GetRasterTransform() const              = 0;

    virtual void PolyPolygon(const T2DArrayPoint&, const std::vector<int>& counts) = 0;
    virtual void ProcessPolygon(const T2DArrayPoint&)                              = 0;
    virtual void DrawBitmap(const CBitmap*, const CRect&, const CString& name)     = 0;

    virtual void IncrementTruncateDrawCount() {}
    virtual void DecrementTruncateDrawCount() {}
    virtual void SuspendDrawCount(bool) {}

    virtual bool ShowsOverlaps() const { return false; } // is it seen where the pen has painted twice?

    virtual void WarnOfUnfinishedLine() {} // it asked for more pieces or work than one line may have

    // --- In device pixels, for lines that are painted into a bitmap first ---

    virtual void DrawBitmap(const CBitmap*, COutlineGenerator*, const CRect&)         = 0;
    virtual void BlendBitmap(const CBitmap*, const CRect&, Texture::SourceSampler)    = 0;
    virtual bool BlendBitmapAsPoly(const CBitmap*, const CRect& unused, const CRect&) = 0;
    virtual bool ApplyClipping(CRect&) const = 0; // false: nothing left
    virtual bool AlphaDestination() const    = 0;
    virtual bool GetDeviceSmoothDraw() const { return true; }

    virtual CRect GetFrameClipRect() const { return {INT_MIN, INT_MIN, INT_MAX, INT_MAX}; }

    virtual CDevice*     GetDevice() const { return nullptr; }
    virtual const CFill* GetDeviceFill() const { return nullptr; }
    virtual const CFill* GetDeviceTransparency() const { return nullptr; }
    virtual void         SetDeviceFill(const CFill*) {}
    virtual void         SetDeviceTransparency(const CFill*) {}

    // Not shared: the renderer may own it.
    virtual void                   SetTextureBase(Texture::CTextureBase*, bool shared) = 0;
    virtual Texture::CTextureBase* GetTextureBase() const                              = 0;

    virtual void SetMultithreadingHint(bool) {}
    virtual bool GetMultithreadingHint() const { return true; }

    // Where the paint of an object's paths waits for the last of them. Null: each goes onto the page at once.
    void           GatherPaint(GatheredPaint* into) { gathered = into; }
    GatheredPaint* GetGatheredPaint() const { return gathered; }

private:
    GatheredPaint* gathered = nullptr;
};

} // namespace TovixGDI
