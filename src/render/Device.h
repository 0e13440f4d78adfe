#pragma once

#include "platform/raster/Texture.h"
#include "src/pixelops/FilterType.h"
#include "src/render/DeviceState.h"

#include <unordered_set>

namespace TovixGDI {

class CBitmap;
class CDeviceThread;
class CRenderContext;

// The base of every output. Its render context keeps it up to date, and keeps alive what it is given.
class CDevice : public CObject {
    TOVIX_CLASS(CDevice)
public:
    CDevice()               = default;
    CDevice(const CDevice&) = delete;

    // Takes a snapshot of the other's state. The warnings are not copied.
    virtual CDevice&         operator=(const CDevice&);
    std::unique_ptr<CDevice> Clone() const;

    const DeviceState& GetState() const { return state; }

    // Drawing, in logical coordinates. A device that is drawn on overrides all four.
    virtual bool PolyPolygon(const T2DArrayPoint&, const CArray<int>& counts);
    virtual bool LineStylePolyPolygon(const T2DArrayPoint&, const CArray<int>& counts);
    virtual void BlendBitmap(const CBitmap*, const CRect&, Texture::SourceSampler);
    virtual bool BlendBitmapAsPoly(const CBitmap*, const CRect& inDevicePixels, Texture::SourceSampler);

    // Paint. The transparency is set before the fill.
    virtual const CFill* SetFill(const CFill*); // answers the previous one
    virtual void         SetTransparency(const CFill*);
    virtual void         SetEdge(const CGDIPen*);
    virtual void         SetPaperTexture(const CFill*, int flag);
    virtual void         SetFont(const CGDIFont*);

    const CFill*    GetFill() const { return state.fill; }
    const CFill*    GetTransparency() const { return state.transparency; }
    const CGDIPen*  GetEdge() const { return state.edge; }
    const CFill*    GetPaperTexture() const { return state.paperTexture; }
    bool            IsPaperTextureTransparent() const { return state.paperTextureFlag == 0; }
    const CGDIFont* GetFont() const { return state.font; }
    bool            HasEraseBlendMode() const;

    // Transforms
    virtual void SetCurrentTransform(const T2DLtGeneral&);
    virtual void SetViewTransform(const T2DLtGeneral&);
    virtual void SetWorldTransform(const T2DLtGeneral&);

    const T2DLtGeneral& GetCurrentTransform() const { return state.currentTransform; }
    const T2DLtGeneral& GetViewTransform() const { return state.viewTransform; }
    const T2DLtGeneral& GetWorldTransform() const { return state.worldTransform; }

    // Colour
    virtual bool IsCMYK() const { return false; }
    virtual bool AlphaDestination() const { return false; } // it keeps the opacity of what is drawn
    virtual void SetReColour(const CColour*);               // a bare CColour counts as none
    virtual void SetShade(int);
    virtual void SetDrawMode(const CDrawMode*);
    virtual void SetColourAttributes(const CColourAttributes*);
    virtual void SetTransparencyAttributes(const CTransparencyAttributes*);
    virtual void SetColourTransform(const CGDIColourTransform*);

    const CColour*                 GetReColour() const { return state.reColour; }
    int                            GetShade() const { return state.shade; }
    const CDrawMode*               GetDrawMode() const { return state.drawMode; }
    const CColourAttributes*       GetColourAttributes() const { return state.colourAttributes; }
    const CTransparencyAttributes* GetTransparencyAttributes() const { return state.transparencyAttributes; }
    const CGDIColourTransform*     GetColourTransform() const { return GetColourTransform(IsCMYK()); }
    const CGDIColourTransform* GetColourTransform(bool cmyk) const; // for what is to be drawn in that model

    // The colour after attributes, recolouring, shade, draw mode and transform
    virtual std::unique_ptr<CColour> ProcessDeviceColour(const CColour*, bool cmyk) const;
    // A copy that went through the draw mode; null without one: draw the bitmap as it is.
    virtual Kernel::CPtr<CBitmap> ProcessDeviceBitmap(const CBitmap*) const;

    // Modes. Setters that answer, answer the previous value.
    virtual TagDrawQuality  SetDrawQuality(TagDrawQuality);
    virtual bool            SetSmoothDraw(bool);
    virtual void            SetTextQuality(TextQuality::Type);
    virtual TagPolyFillMode SetPolygonFillMode(TagPolyFillMode) { return TagPolyFillMode::Alternate; }
    virtual double          SetIntensityGamma(double gamma) { return gamma; }
    void                    SetRCFlags(DWORD flags) { state.flags = flags; }

    TagDrawQuality    GetDrawQuality() const { return state.drawQuality; }
    bool              GetSmoothDraw() const { return state.smoothDraw; }
    TextQuality::Type GetTextQuality() const { return state.textQuality; }
    DWORD             GetRCFlags() const { return state.flags; }

    // For pictures that are reduced on their way into a bitmap for the device
    virtual FilterType GetResampleFilter() const { return FilterType::Triangle; }

    // Clip rectangles, in device pixels
    virtual void SetDeviceClipRect(const CRect&);
    virtual void SetFrameClipRect(const CRect&) {} // kept only by devices that clip by it
    virtual void SetClipRegion(const Kernel::CRectList&);
    void         PushClipRegion(const CRect&);
    void         RemoveClipRegions();

    CRect                    GetDeviceClipRect() const { return state.deviceClipRect; }
    const Kernel::CRectList& GetClipRects() const { return state.clipRegions; }

    // Both cut the rectangle down to what may be drawn; false: nothing.
    virtual bool ApplyClipping(CRect&) const;  // by the frame, then as below
    bool         DeviceRectClip(CRect&) const; // by the device clip rectangle and the clip regions

    // Clip areas
    virtual void SetClipArea(const T2DPolyPolygon* combined);
    void         ShareClipArea(std::shared_ptr<const T2DPolyPolygon> combined) {
                state.clipArea = std::move(combined);
    }
    virtual void PushClipArea(const T2DPolyPolygon*, const ClipParameters*);
    virtual void PopClipArea();
    virtual bool HasFeatheredClipArea() const;
    virtual void PushClipAreasToRC(CRenderContext*, const T2DLtGeneral& takenBack);
    virtual void PopClipAreasFromRC(CRenderContext*);

    const T2DPolyPolygon* GetClipArea() const { return state.clipArea.get(); }

    // Layers that the reader of the output can switch
    virtual int  DefineLayer(const CString& /*name*/, bool, bool) { return 1; }
    virtual bool BeginLayer(const CString& /*name*/, bool, bool) { return true; }
    virtual bool EndLayer() { return true; }

    virtual void AttachDeviceDC(CDC*);
    CDC*         GetDeviceDC() const { return state.deviceDC; }

    // Only kept for the host, and not passed on by assignment
    void           SetDeviceThread(CDeviceThread* thread) { deviceThread = thread; }
    CDeviceThread* GetDeviceThread() const { return deviceThread; }

    // Warnings for the user, each once, led by the page's name
    virtual void        SetPageName(const CString&);
    void                OutputWarning(const CString&) const;
    void                TakeWarnings(const CDevice&) const; // of one that has drawn a part
    const CStringArray& GetOutputWarnings() const { return warnings; }
    void                ResetOutputWarnings() { warnings.clear(), given.clear(); }

    // The condition. When it fails, the text of that number becomes a warning, with the code unless it is -1.
    bool Check(bool condition, unsigned stringId, int code = -1) const;

protected:
    DeviceState state;

private:
    CString                             pageName;
    mutable CStringArray                warnings;
    mutable std::unordered_set<CString> given; // the same, to be found quickly
    CDeviceThread*                      deviceThread = nullptr;
};

// The area and those below it, on a context without a world transform. Theirs is taken back first.
void PushClipAreas(const ClipArea*, const T2DLtGeneral& takenBack, CRenderContext&);

// Takes all state and draws nothing
class CNullDevice : public CDevice {
    TOVIX_CLASS(CNullDevice)
};

} // namespace TovixGDI
