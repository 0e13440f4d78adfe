// Fills a shape with a picture: tiled over the lattice of three points, or stretched once over a rectangle.
#pragma once

#include "src/fills/gradients/FillGradient.h"
#include "src/fills/pictures/FrameParams.h"

namespace TovixGDI {

class CFilterParams;
class CFillBitmapHelper;

class CFillBitmap : public CFillGradient {
    TOVIX_CLASS(CFillBitmap)
public:
    CFillBitmap(); // no picture; one tile over the default control rectangle
    CFillBitmap(const CFillBitmap&);
    ~CFillBitmap() override;

    // The picture is held: it comes from MakePtr or new, never a local. It is not saved with the fill: its
    // owner sets it again.
    void                        SetBitmapForFill(Kernel::CPtr<const CBitmap>);
    Kernel::CPtr<const CBitmap> GetBitmapForFill() const;

    void SetGradientRecolour(bool on) { gradientRecolour = on; } // the picture's greys through the stops
    bool GetGradientRecolour() const { return gradientRecolour; }
    void SetWantInvertedTiling(bool on) { mirrored = on; } // every other tile mirrored
    bool WantInvertedTiling() const { return mirrored; }

    // Borrowed, also by copies of the fill: the host keeps it alive while any of them may be drawn.
    void                 SetImageAdjustments(const CFilterParams* params) { adjustments = params; }
    const CFilterParams* GetImageAdjustments() const { return adjustments; }
    static void          ApplyImageAdjustments(CBitmap*, const CFilterParams*);

    // Placement. A tile is given by its centre, the middle of its right edge and that of its top edge. On a
    // render target tiles are always smooth, and a picture that does not tile shows its pixels until
    // SetSmoothDraw or SetFilterType. Beyond the rectangle of such a picture its outermost pixels run on.

    virtual void SetControlsForTiling(const T2DDblPoint& centre, const T2DDblPoint& radius1,
                                      const T2DDblPoint& radius2);
    virtual void SetControlsForNonTiling(const T2DDblRect&);

    // Keeps a frame for the host, which draws it by DrawTiledFrame. The fill then leaves shapes empty.
    virtual void SetParamsForTiledFrame(const CFrameParams&);

    // The picture holds only so much of a larger one, which the rectangle is for: all that can be seen.
    void       SetPartOfPicture(const CRect& held, CSize size);
    T2DDblRect GetWholePicture() const; // in pixels of what is held

    bool                IsTiling() const { return tiling; }
    bool                IsFramedBitmap() const { return framed; }
    const T2DDblPoint&  GetCentre() const { return centre; }
    const T2DDblPoint&  GetRadius1() const { return radius1; }
    const T2DDblPoint&  GetRadius2() const { return radius2; }
    T2DDblRect          GetNonTilingRect() const { return rectangle; }
    const CFrameParams& GetFrameParams() const { return frame; }
    bool                HasDefaultControls(const CRect&) const;
    bool                HoldsInOneTile(const T2DDblRect& shape, const T2DLtGeneral& toPixels) const;
    bool                ShowsPlainlyOver(const CRect&) const; // the picture once, upright and unadjusted
    bool                ShowsInks() const;                    // those of its picture, which nothing recolours

    void SetControls(const T2DArrayPoint&) override; // three points tile, two are corners
    void SetControls(const CFill*) override;
    void SetDefaultControls(const CRect&) override;
    void GetControls(T2DArrayPoint*) const override;

    using CFill::Transform;
    void Transform(const T2DLtGeneral&) override; // a rectangle that is turned becomes a tile

    Kernel::CPtr<CFill> Clone() const override;
    void                SetFrom(const CFill*) override;
    Kernel::CPtr<CFill> MakeTweenSolid(const CFillSolid*, const TCInterpolater*) const override;

    Fill::Type     GetType() const override { return Fill::Other; }
    Fill::FillType GetFillType() const override { return Fill::Bitmap; }
    CString        GetTypeAsString() const override;
    bool           IsValid() const override { return bitmap != nullptr; }

    std::unique_ptr<SpanSource> Prepare(const FillDrawing&, SpanFormat, const CRect&) const override;

    using CFill::HasAlphaChannel;
    bool           HasAlphaChannel(const FillDrawing&) const override;
    bool           IsCMYKPreferred() const override;
    const CColour* GetLastColour() const override; // black when there are no stops
    using CFillGradient::GetLastColour;

    bool  IsEqual(const CFill&, TCIsEqualFlag::Type) const override;
    DWORD GetHash() const override;

    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

protected:
    virtual void UpdateCache() {} // the picture has changed

    CFillBitmapHelper MakeHelper(const FillDrawing&) const; // with the placement filled in
    bool              DrawMap(CBitmap&, const FillDrawing&, const CRect&, bool inBands) const override;

private:
    static const TovixFields::List<CFillBitmap>& Flags();

    bool HasPicture() const;
    bool ChangesColours(const CFillAttributes&) const;
    void ProcessColourInformation(CBitmap*, const CFillAttributes&) const;
    void SerializePlacement(CArchive&, bool inIntegers);

    T2DDblPoint                 centre, radius1, radius2;
    T2DDblRect                  rectangle;
    CRect                       part; // empty: all of it
    CSize                       whole;
    Kernel::CPtr<const CBitmap> bitmap;
    bool                        tiling           = true;
    bool                        gradientRecolour = false;
    bool                        mirrored         = false;
    bool                        framed           = false;
    CFrameParams                frame;
    const CFilterParams*        adjustments = nullptr;
};

// The opacities are the greys of a picture.
class CTransparencyBitmap : public CFillBitmap {
    TOVIX_CLASS(CTransparencyBitmap)
public:
    CTransparencyBitmap();
    CTransparencyBitmap(const CTransparencyBitmap&);
    ~CTransparencyBitmap() override;

    // Takes effect when the greys are next made.
    void         SetWhiteTransparent(bool on) { whiteTransparent = on; }
    virtual bool IsWhiteTransparent() const { return whiteTransparent; }

    void                        ConvertToGreyScale();
    Kernel::CPtr<const CBitmap> GetGreyScaleCache() const; // null, and logged: nothing is to be drawn

    Kernel::CPtr<CFill> Clone() const override;
    Kernel::CPtr<CFill> CloneGDI() const override { return Clone(); }
    bool                IsTransparency() const override { return true; }
    bool                IsEqual(const CFill&, TCIsEqualFlag::Type) const override;

    std::unique_ptr<SpanSource> Prepare(const FillDrawing&, SpanFormat, const CRect&) const override;

    void Serialize(CArchive&) override;
    void SerializeMetaFile(CGDIArchive*) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

protected:
    void InitGradient() override;
    void UpdateCache() override;

private:
    Kernel::CPtr<const CBitmap> greys;
    bool                        whiteTransparent = false;
};

} // namespace TovixGDI
