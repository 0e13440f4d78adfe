#pragma once

#include "src/attributes/AttributeBundle.h"

class CBrush;

namespace TovixGDI {

// How the inside of a shape is painted. It must not change while it is pushed.
class CGDIBrush : public CAttributeBundle {
    TOVIX_CLASS(CGDIBrush)
public:
    CGDIBrush(); // black
    // The edge is for render targets; render contexts have PushEdge.
    CGDIBrush(const CFill* fill, const CFill* transparency, const CLineStyle* edge = nullptr);
    explicit CGDIBrush(COLORREF, BYTE opacity = 255);
    explicit CGDIBrush(const CColour*, BYTE opacity = 255);

    static const CGDIBrush* GetNull();
    static const CGDIBrush* GetStockBlack();
    static const CGDIBrush* GetStockWhite();

    static Kernel::CPtr<CGDIBrush> CreateSolidBrush(COLORREF, BYTE opacity = 255);
    // From the left side of the rectangle to its right; CFillLinear runs in any direction.
    static Kernel::CPtr<CGDIBrush> CreateLinearFillBrush(const CRect&, COLORREF first, COLORREF second,
                                                         BYTE opacity = 255);

    virtual Kernel::CPtr<CGDIBrush> Clone() const; // shares the members
    virtual Kernel::CPtr<CGDIBrush> DeepClone() const;
    virtual Kernel::CPtr<CGDIBrush> CloneGDI() const; // with process colours only
    Kernel::CPtr<CGDIBrush>         GetTransformed(const T2DLtGeneral&, bool scaleLineWidth) const;

    const CLineStyle* GetEdge() const { return GetLineStyle(); }

    bool IsNone() const { return fill->IsNone(); }
    bool IsNoFill() const { return IsNone(); }
    bool IsTransparent() const { return !transparency->IsNone(); }
    bool IsSolid() const; // one colour at one opacity
    bool HasEdge() const { return !lineStyle->IsNone(); }
    bool HasLineStyle() const { return HasEdge(); }

    bool operator==(const CGDIBrush& other) const { return SharesAllWith(other); } // the very same members

    // Only property trees keep the edge.
    void         Serialize(CArchive&) override;
    virtual void SerializeMetaFile(CGDIArchive*);
    bool         GetProperties(IClassProperty*) const override;

private:
    bool IsPlainNoneFill(const CFill&) const final;
    bool IsPlainNoneTransparency() const final { return false; }
};

class CBrushNone : public CGDIBrush {
    TOVIX_CLASS(CBrushNone)
public:
    CBrushNone();

    Kernel::CPtr<CGDIBrush> Clone() const override;
    Kernel::CPtr<CGDIBrush> CloneGDI() const override { return Clone(); }

    void Serialize(CArchive&) override;
    void SerializeMetaFile(CGDIArchive*) override;
};

// One colour, for marks on a device context
class CSurfaceBrush : public CGDIBrush {
    TOVIX_CLASS(CSurfaceBrush)
public:
    CSurfaceBrush() = default;
    explicit CSurfaceBrush(const CColour*); // null: marks stay hollow

    Kernel::CPtr<CGDIBrush> Clone() const override;

    CBrush* GetCBrush() const { return deviceBrush.get(); } // null without a colour

    void Serialize(CArchive&) override; // the colour is kept only as the fill
    void SerializeMetaFile(CGDIArchive*) override {}

private:
    std::shared_ptr<CBrush> deviceBrush;
};

} // namespace TovixGDI
