#pragma once

#include "platform/objects/FileName.h"
#include "src/composite/CompositeDevice.h"
#include "src/movies/MotionTransform.h"
#include "src/pixelops/BlendMode.h"

#include <list>

namespace TovixGDI {

class CMotionRC;

// The device of a CMotionRC. It holds what is known of the one object that is being exported; all of it stays
// as set until it is set again.
class CMotionDevice : public CCompositeDevice {
    TOVIX_CLASS(CMotionDevice)
public:
    // A shape or a sprite of the object
    struct Shape {
        int  id     = -1;
        bool isMask = false, isSprite = false;
        int  lastMasked = 0; // of a mask: an index into its list

        Fill::BlendMode blend = Fill::Normal;
    };
    using Shapes = std::vector<Shape>;

    explicit CMotionDevice(CMotionRC* owner) : context(owner) {}

    CMotionDevice& operator=(const CDevice&) override;
    CMotionDevice& operator=(const CMotionDevice& other) {
        return *this = static_cast<const CDevice&>(other);
    }

    // ---- The object

    virtual void SetMotionTransform(const MotionTransform& transform) { object.transform = transform; }
    virtual void SetAnimationInfo(int id, const CString& name, void** hostData);
    virtual void SetMaskDepth(int depth, int hostValue);
    virtual void SetMorphDrawing(bool on) { object.isMorph = on; }
    virtual void SetButtonDrawing(bool on) { object.isButton = on; }
    virtual void StartObject()       = 0;
    virtual void EndMorphDrawStep()  = 0;
    virtual void EndButtonDrawStep() = 0;
    virtual void EndObject()         = 0;
    virtual bool HasOpenObject() const { return !object.steps.empty(); } // drawn, and not ended

    virtual void PlaceExistingShape(MotionPlacement) = 0;
    virtual void DrawKeyframeCamera(const CRect&, int);
    virtual void DrawMovieClip(const CRect&, const TCFileName& video) = 0;
    virtual void DrawSWFClip(const CRect&, const TCFileName& movie)   = 0;

    // ---- Its shapes

    bool CanSetBrushAndPen(const CGDIBrush*, const CGDIPen*, bool, bool) const override { return true; }
    void SetBrushAndPen(const CGDIBrush*, const CGDIPen*) override;

    virtual void AssessFillsAndPensAndTransparency(bool closed) = 0; // for GetDrawObjectAsBitmap
    virtual bool GetDrawObjectAsBitmap() const { return object.asBitmap; }
    virtual void PlaceNewShape()                                     = 0;
    virtual void SetFillsAndPensAndTransparency(const CRect& bounds) = 0;

    // ---- These do nothing: a movie has no text, clips or resolution to be warned of, and the colour
    // transform in force is the render context's.

    using CCompositeDevice::IsFontSupported;
    bool IsFontSupported(const CGDIFont*, const CString&, const CWordArray*) const override { return true; }

    // The context keeps the colour transform; text goes as shapes, and no picture is too coarse for a screen.
    void SetColourTransform(const CGDIColourTransform*) override {}
    void SetTextQuality(TextQuality::Type) override {}
    void CheckBitmapWarnings(const CBitmap*, const CString&, const CRect&, const T2DLtGeneral&) override {}
    bool ApplyClipping(CRect&) const override { return true; }

    // ---- Not supported: each is reported as a mistake.

    using CCompositeDevice::ProcessDeviceColour;
    using CCompositeDevice::PushClipArea;
    std::unique_ptr<CColour> ProcessDeviceColour(const CColour*, bool) const override;
    Kernel::CPtr<CBitmap>    ProcessDeviceBitmap(const CBitmap*) const override;
    virtual void             SetClipRects(const std::list<CRect>&);
    void                     PushClip(const CClip*) override;
    void                     PopClip() override;
    void                     PushClipArea(const CPoint*, const int*, int) override;
    bool ProcessTextOut(CPoint, const CString&, const CWordArray*, const CDWordArray*, const CRect&,
                        bool) override;

protected:
    struct Object {
        MotionTransform     transform;
        CString             name;
        int                 animationID = 0, maskDepth = -1, maskValue = -1;
        void**              hostData = nullptr;
        bool                isMorph = false, isButton = false, asBitmap = false;
        std::vector<Shapes> steps; // of a morph, or the states of a button
        const CGDIBrush*    brush = nullptr;
        const CGDIPen*      pen   = nullptr;
    };

    // Those that were set last; the null ones for none
    const CGDIBrush& GetBrush() const;
    const CGDIPen&   GetPen() const;

    CMotionRC* context;
    Object     object;
};

} // namespace TovixGDI
