#pragma once

#include "src/bitmaps/Bitmap.h"
#include "src/devices/BlendEntity.h"
#include "src/devices/Intensity.h"
#include "src/fills/FillDrawing.h"
#include "src/render/Device.h"

namespace TovixGDI {

class CLtBitmap;

// What every device that draws into a bitmap needs between the drawing state and the pixels: the target, and
// the making of a shape's paint.
class CBaseBitmapDevice : public CDevice {
    TOVIX_CLASS(CBaseBitmapDevice)
public:
    CDevice& operator=(const CDevice&) override; // shares the bitmaps

    // The target, and its plane of opacities. Null: none.
    void SetBitmap(CBitmap* bitmap) { own.bitmap = bitmap; }
    void SetAlphaBitmap(CBitmap* alpha) { own.alpha = alpha; }

    // What erasing reveals (32 bits) and its opacities (8); the offset is where both lie on the target.
    void SetBlendBackground(Kernel::CPtr<CBitmap>, CPoint offset);
    void SetAlphaBitmapBackground(CBitmap* alpha) { own.alphaBackground = alpha; }

    CBitmap*   GetBitmap() const { return own.bitmap.get(); }
    CLtBitmap* GetLtBitmap() const;
    CDC*       GetBitmapDC() const;

    bool IsCMYK() const override { return own.bitmap && own.bitmap->IsCMYK(); }
    bool AlphaDestination() const override { return own.alpha != nullptr; }

    // A solid colour goes through the colour rules that are in force when it is set.
    const CFill* SetFill(const CFill*) override;
    void         SetTransparency(const CFill*) override;

    // For the next shape only: 8 bits that multiply its covers, from the top left of its box on
    void SetTransparencyMaskBitmap(Kernel::CPtr<CBitmap> mask) { own.transparencyMask = std::move(mask); }
    bool HasTransparencyMask() const { return own.transparencyMask != nullptr; }

    // Pixels that stand in for the fill's until null is set, their top left at that point of the target
    void SetFillBitmap(Kernel::CPtr<CBitmap>, CPoint origin = {});

    // A fill's colours over an area of the target, as blue, green, red and alpha. Null: it cannot be drawn.
    Kernel::CPtr<CBitmap> CreateFillMap(const CFill&, const CRect& area, const CRect& logicalBox) const;

    TagPolyFillMode SetPolygonFillMode(TagPolyFillMode mode) override {
        return own.generator.SetPolygonFillMode(mode);
    }
    double     SetIntensityGamma(double) override;
    FilterType SetResampleFilter(FilterType filter) { return std::exchange(own.filter, filter); }
    FilterType GetResampleFilter() const { return own.filter; }

    void  SetDeviceClipRect(const CRect&) override;
    void  SetFrameClipRect(const CRect& rect) override { state.frameClipRect = rect; }
    CRect GetFrameClipRect() const { return state.frameClipRect; }
    bool  ApplyClipping(CRect&) const override;

protected:
    using Content = CBitmapDeviceBlendEntity::Content;

    // An entity is prepared by these, in this order.

    // Target, clips and the area that they leave, which may be empty. False: there is no target.
    bool PrepareTarget(Content&) const;
    void PrepareClipAreas(Content&);

    // These may still narrow the area, or empty it. False: something cannot be drawn.
    bool PreparePaper(Content&) const;
    bool PrepareFill(Content&, const T2DLtGeneral&, const CRect& logicalBox, BlendRule&) const;
    bool PrepareBlender(Content&, BlendRule) const;

    Kernel::CPtr<CBitmap> TakeTransparencyMask() { return std::move(own.transparencyMask); }

    const CIntensityGenerator& GetGenerator() const { return own.generator; }
    pixels::Model              GetModel() const; // in which the target is blended
    Fill::BlendMode            GetBlendMode() const;
    TransparencyKind           GetTransparencyKind() const { return own.transparencyKind; }
    BYTE                       GetFlatOpacity() const { return own.flatOpacity; }
    bool                       IsPlainColour() const { return own.plainColour; } // solid and without alpha
    DWORD                      GetPlainColour() const { return own.colour; }     // as a pixel

    FillDrawing DescribeFill(const T2DLtGeneral&, const CRect& logicalBox) const;

private:
    // What an assignment copies beside the state
    struct Own {
        Kernel::CPtr<CBitmap> bitmap, alpha, background, alphaBackground, transparencyMask, fillBitmap;
        CPoint                backgroundOffset{-1, -1};
        CPoint                fillOrigin;

        bool             plainColour      = false;
        DWORD            colour           = 0;
        TransparencyKind transparencyKind = TransparencyKind::None;
        BYTE             flatOpacity      = 255;

        FilterType                     filter = FilterType::Nearest;
        CIntensityGenerator            generator;
        std::shared_ptr<const ClipMap> lastClip;
    } own;
};

} // namespace TovixGDI
