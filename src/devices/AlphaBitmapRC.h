#pragma once

#include "src/devices/BitmapRC.h"

namespace TovixGDI {

// A bitmap render context that keeps the opacity of what is drawn in a plane of 8 bits beside the colours. It
// starts transparent. Afterwards the plane goes into the bitmap, or the picture is flattened onto a colour.
class CAlphaBitmapRC : public CBitmapRC {
public:
    explicit CAlphaBitmapRC(RC_ColourOrder = RC_ColourOrder::Bgr);
    CAlphaBitmapRC(CSize, const CRect& logical, RC_ColourOrder);
    CAlphaBitmapRC(CSize, const CRect& logical, const CRenderContext* modes, int border = 0);
    ~CAlphaBitmapRC() override;

    using CBitmapRC::Create;
    bool Create(CSize, BIT_DEPTH) override;
    void AttachBitmap(CBitmap*) override;
    void Destroy() override;

    CLtBitmap* GetAlphaBitmap() const { return alpha.get(); }

    bool SetBitmapAlpha(); // from the plane
    bool SetBitmapAlpha(CBitmap*);
    void BlendToCol(const CColour&, const CGDIColourTransform* = nullptr); // the plane stays as it is
    void BlendToWhite();

    using CBitmapRC::Clear;             // colours only, not the opacity
    void Clear(const CRect* = nullptr); // to transparent paper
    void Scroll(int dx, int dy);

    // Marks on the device context reach the plane only while this is on.
    CDC* GetAlphaBitmapDC() override;
    bool SetDrawDeviceToAlpha(bool on) override { return std::exchange(drawDeviceToAlpha, on); }
    bool GetDrawDeviceToAlpha() const override { return drawDeviceToAlpha; }

    bool CanPerformFastBitmapBlend(const CBitmap*) const override { return false; }

    // What is drawn after a push starts on a transparent plane; the pop puts what was there behind it.
    void PushBlendBackground(const CRect&) override;
    void SetBlendBackground(const CRect&) override;
    void UpdateBlendBackground() override;
    void BlendBlendBackground() override;
    void PopBlendBackground(bool keep) override;
    void ResetBlendBackground() override;

    // Puts a background of exactly the rectangle's size behind it.
    void BlendInverse(const CBitmap& colours, const CBitmap& opacities, CRect);

private:
    bool CreateAlphaPlane();
    void TakeAlphaBackground();
    void DropAlphaBackground(bool keep);

    Kernel::CPtr<CLtBitmap> alpha;
    Kernel::CPtr<CLtBitmap> alphaBackground;
    bool                    drawDeviceToAlpha = false;
};

} // namespace TovixGDI
