#pragma once

#include "src/attributes/AttributeBundle.h"

class CPen;

namespace TovixGDI {

// How outlines are drawn: the line style shapes them, fill and transparency paint them. It must not change
// while it is pushed.
class CGDIPen : public CAttributeBundle {
    TOVIX_CLASS(CGDIPen)
public:
    CGDIPen(); // black, but without a line
    CGDIPen(const CFill* fill, const CFill* transparency, const CLineStyle*);
    CGDIPen(const CFill* fill, const CLineStyle*);
    CGDIPen(COLORREF, double width, BYTE opacity = 255);
    CGDIPen(const CColour*, double width);

    static const CGDIPen*        GetNull();
    static Kernel::CPtr<CGDIPen> CreateSolidPen(COLORREF, double width, BYTE opacity = 255);

    virtual Kernel::CPtr<CGDIPen> Clone() const; // shares the members
    virtual Kernel::CPtr<CGDIPen> DeepClone() const;
    virtual Kernel::CPtr<CGDIPen> CloneGDI() const; // with process colours only

    // Of its line, only the width is scaled. The offset is for the caller to scale, and after a flip to
    // change the sides of alignment, offset and double line, and the angle of a nib.
    Kernel::CPtr<CGDIPen> GetTransformed(const T2DLtGeneral&, bool scaleLineWidth) const;

    bool IsNone() const; // brush strokes and chains show even without a fill
    bool IsDrawnBeforeFill() const { return lineStyle->IsDrawnBeforeFill(); }
    bool IsTransparent() const;
    bool HasLineEnds() const;

    bool operator==(const CGDIPen& other) const { return SharesAllWith(other); } // the very same members

    void Serialize(CArchive&) override;
    void SerializeMetaFile(CGDIArchive*); // no record id of its own, and no line style
    bool GetProperties(IClassProperty*) const override;

private:
    bool IsPlainNoneFill(const CFill& none) const final { return none.GetAlpha() == 255; }
    bool IsPlainNoneTransparency() const final { return true; }
};

class CPenNone : public CGDIPen {
    TOVIX_CLASS(CPenNone)
public:
    CPenNone();

    Kernel::CPtr<CGDIPen> Clone() const override;
    Kernel::CPtr<CGDIPen> CloneGDI() const override { return Clone(); }

    void Serialize(CArchive&) override;
    void SerializeMetaFile(CGDIArchive*) {}
};

// A pen so many pixels wide, for marks
class CSurfacePen : public CGDIPen {
    TOVIX_CLASS(CSurfacePen)
public:
    enum Style : int { None, Solid, Dotted, DashDot };

    CSurfacePen() = default;
    CSurfacePen(int style, int width, COLORREF);

    Kernel::CPtr<CGDIPen> Clone() const override;

    bool  IsNone() const { return style == None; }
    CPen* GetCPen() const { return devicePen.get(); } // null for the style None

    // Its like where a pixel is `scale` logical units. It lives until another scale is asked for.
    const CGDIPen* GetPen(double scale) const;

    void Serialize(CArchive&) override; // style, width and colour are not stored
    void SerializeMetaFile(CGDIArchive*) {}

private:
    Kernel::CPtr<CGDIPen> MakePen(double scale) const;

    int                   style  = None;
    int                   width  = 1;
    COLORREF              colour = 0;
    std::shared_ptr<CPen> devicePen;

    mutable Kernel::CPtr<const CGDIPen> scaledPen;
    mutable double                      scaledFor = 0;
};

} // namespace TovixGDI
