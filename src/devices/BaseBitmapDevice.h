#pragma once

#include "src/bitmaps/Bitmap.h"
#include "src/devices/BlendEntity.h"
#include "src/devices/Intensity.h"
#include "src/fills/FillDrawing.h"
#include "src/render/Device.h"

#include <optional>

namespace TovixGDI {

class CLtBitmap;
class CMemoryBitmap;

// What every device that draws into a bitmap needs between the drawing state and the pixels: the target, and
// the making of a shape's paint.
class CBaseBitmapDevice : public CDevice {
    TOVIX_CLASS(CBaseBitmapDevice)
public:
    CDevice& operator=(const CDevice&) override; // shares the bitmaps

    // The target, and its plane of opacities. Null: none.
    void SetBitmap(CBitmap* bitmap) { own.bitmap = bitmap; }

    // With the mode of a separation, the bitmap shows a plate that is drawn apart; with another or null, what
    // is drawn on it. Clearing a bitmap clears no plate.
    void ShowPlateOf(const CDrawMode*);
    void ClearPlate();
    void SetAlphaBitmap(CBitmap* alpha) { own.alpha = alpha; }

    // Without such a plane, 32-bit RGB pixels may keep their opacity themselves.
    void SetKeepsAlpha(bool keeps) { own.keepsAlpha = keeps; }

    // What erasing reveals (32 bits) and its opacities (8); the offset is where both lie on the target.
    void SetBlendBackground(Kernel::CPtr<CBitmap>, CPoint offset);
    void SetAlphaBitmapBackground(CBitmap* alpha) { own.alphaBackground = alpha; }

    CBitmap*   GetBitmap() const { return own.bitmap.get(); }
    CLtBitmap* GetLtBitmap() const;
    CDC*       GetBitmapDC() const;

    bool IsCMYK() const override { // what is drawn on
        return own.plate ? own.plate->IsInInks() : own.bitmap && own.bitmap->IsCMYK();
    }
    bool AlphaDestination() const override { return own.alpha || own.keepsAlpha; }

    // A solid colour goes through the colour rules that are in force when it is set.
    const CFill* SetFill(const CFill*) override;
    void         SetTransparency(const CFill*) override;

    // For the next shape only: 8 bits that multiply its covers. One of the size that its box has on the
    // target lies there pixel for pixel; any other is stretched over the box.
    void SetTransparencyMaskBitmap(Kernel::CPtr<CBitmap> mask) { own.transparencyMask = std::move(mask); }
    bool HasTransparencyMask() const { return own.transparencyMask != nullptr; }

    // While one is set, what is drawn is prepared into it, to be blended later. Null: none.
    void SetBlendEntity(Kernel::CPtr<CBitmapDeviceBlendEntity> entity) { own.entity = std::move(entity); }

    // ---- Working maps: the paint of an area as bitmaps, for whoever wants to see or change it. Drawing
    // makes none, but goes span by span.

    // Maps have the size of the first. Of the second, in their own pixels, they get their clip rectangle;
    // empty: all of them. Both are normalised.
    void SetBlendingRect(const CRect&);
    void SetClippingRect(const CRect&);

    // The transform leads from logical units (for paper and clip areas: from those that the view takes) to
    // the map's pixels. False: there is no such paint, or no memory. Without clip areas there is no clip map.
    bool CreateBlendingBitmaps(const T2DLtGeneral&); // the next two, where the paint varies
    bool CreateFillMap(const T2DLtGeneral&);         // 32 bits, in the target's colours
    bool CreateTransparencyMap(const T2DLtGeneral&); // these three in 8 bits
    bool CreatePaperTextureMap(const T2DLtGeneral&);
    bool CreateClipBitmap(const T2DLtGeneral&);

    Kernel::CPtr<CMemoryBitmap> GetFillBitmap() const;
    CBitmap*                    GetTransparencyMap() const { return maps.transparency.get(); }
    CBitmap*                    GetPaperTextureMap() const { return maps.paper.get(); }
    CBitmap*                    GetClipBitmap() const { return maps.clip.get(); }

    // After both, the next shape whose fill is no plain colour takes its colours from that map, or the next
    // CreateFillMap keeps it. The map lies at the left top of what can show of the shape, and its alpha
    // counts if the fill's does; with an origin it lies there, and its alpha always counts.
    void SetFillBitmap(Kernel::CPtr<CBitmap>, std::optional<CPoint> origin = std::nullopt);
    void SetSkipFillCreate(bool skip = true) { maps.skipFill = skip; }

    // Any fill over an area of the target, as blue, green, red and alpha, or in the target's inks and alpha.
    // Null: it cannot be drawn.
    Kernel::CPtr<CBitmap> CreateFillMap(const CFill&, const CRect& area, const CRect& logicalBox,
                                        bool inInks = false) const;

    TagPolyFillMode SetPolygonFillMode(TagPolyFillMode mode) override {
        return own.generator.SetPolygonFillMode(mode);
    }
    double     SetIntensityGamma(double) override;
    FilterType SetResampleFilter(FilterType filter) { return std::exchange(own.filter, filter); }
    FilterType GetResampleFilter() const override { return own.filter; }

    // Where masks and the pictures of transparencies are enlarged
    void SetSmoothLevels(bool smooth) { own.smoothLevels = smooth; }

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
    bool PrepareFill(Content&, const T2DLtGeneral&, const CRect& logicalBox, BlendRule&);
    bool PrepareBlender(Content&, BlendRule, const CRect& logicalBox = {}) const;

    Kernel::CPtr<CBitmap> TakeTransparencyMask() { return std::move(own.transparencyMask); }

    CBitmapDeviceBlendEntity* GetBlendEntity() const { return own.entity.get(); }
    bool TakesFillBitmap() const { return maps.skipFill && maps.fill && !own.plainColour; }

    const CIntensityGenerator& GetGenerator() const { return own.generator; }
    TovixPixels::Model         GetModel() const; // in which the target is blended
    Fill::BlendMode            GetBlendMode() const;
    TransparencyKind           GetTransparencyKind() const { return own.transparencyKind; }
    SpanFormat                 GetSpanFormat() const;
    BYTE                       GetFlatOpacity() const { return own.flatOpacity; }
    bool                       IsPlainColour() const { return own.plainColour; } // solid and without alpha
    DWORD                      GetPlainColour() const { return own.colour; }     // as a pixel

    FillDrawing DescribeFill(const T2DLtGeneral&, const CRect& logicalBox) const;
    FillDrawing DescribeTransparency(const T2DLtGeneral&, const CRect& logicalBox) const;
    bool        SmoothsMasks() const { // that filter does so to pictures
        return own.smoothLevels || own.filter == FilterType::Lanczos3;
    }

private:
    FilterType            GetFilterUnder(const T2DLtGeneral&) const;
    Kernel::CPtr<CFill>   MakeNeutralFill(const CFill&) const; // null: its greys are right for the surface
    Kernel::CPtr<CBitmap> CreateMap(SpanFormat, bool withPlane) const;
    bool                  PaintMap(Kernel::CPtr<CBitmap>& map, const CFill*, const FillDrawing&, SpanFormat);

    struct Maps {
        Kernel::CPtr<CBitmap> fill, transparency, paper, clip;
        std::optional<CPoint> fillOrigin;
        bool                  skipFill = false;
    } maps;

    // What an assignment copies beside the state
    struct Own {
        Kernel::CPtr<CBitmap> bitmap, alpha, background, alphaBackground, transparencyMask;
        CPoint                backgroundOffset{-1, -1};
        bool                  keepsAlpha = false;
        CRect                 blendingRect, clippingRect;

        Kernel::CPtr<CBitmapDeviceBlendEntity> entity;
        std::shared_ptr<const PlateSurface>    plate;

        bool             plainColour      = false;
        DWORD            colour           = 0;
        TransparencyKind transparencyKind = TransparencyKind::None;
        BYTE             flatOpacity      = 255;

        FilterType                     filter       = FilterType::Nearest;
        bool                           smoothLevels = false;
        CIntensityGenerator            generator;
        std::shared_ptr<const ClipMap> lastClip;
    } own;
};

} // namespace TovixGDI
