#pragma once

#include "src/fills/Fill.h"
#include "src/lines/LineStyle.h"

namespace TovixGDI {

// What pens and brushes have in common: a fill, a transparency and a line style, none of them ever null.
// An object that somebody holds already is shared, one that nobody holds is copied, and null stands for
// black, opaque and no line.
class CAttributeBundle : public TCObject, public Kernel::CRefCount {
public:
    void SetFill(const CFill*);
    void SetTransparency(const CFill*);
    void SetLineStyle(const CLineStyle*);
    void Set(const CFill* fill, const CFill* transparency, const CLineStyle*);

    const CFill*      GetFill() const { return fill.get(); }
    const CFill*      GetTransparency() const { return transparency.get(); }
    const CLineStyle* GetLineStyle() const { return lineStyle.get(); }
    Fill::BlendMode   GetBlendMode() const { return fill->GetBlendMode(); }

    bool SetProperties(IClassProperty*) override;

protected:
    CAttributeBundle() = default; // the constructors of the kinds set the members

    void SetSolid(COLORREF, BYTE opacity); // both without a line style
    void SetSolid(const CColour*, BYTE opacity);

    // May the stock object stand for this none fill, and for any none transparency?
    virtual bool IsPlainNoneFill(const CFill&) const = 0;
    virtual bool IsPlainNoneTransparency() const     = 0;

    bool SharesAllWith(const CAttributeBundle&) const;

    // Each replaces the three members.
    void CloneMembers();
    void CloneMembersGDI();
    void TransformMembers(const T2DLtGeneral&, bool scaleLineWidth);

    // In the archive's direction. Null in an archive stands for what it does in the setters.
    void SerializeFill(CArchive&);
    void SerializeTransparency(CArchive&);
    void SerializeLineStyle(CArchive&);
    void SerializePaintRecords(CGDIArchive*); // fill, then transparency

    static constexpr const char* fillKey         = "fill";
    static constexpr const char* transparencyKey = "transparency";
    static constexpr const char* lineStyleKey    = "linestyle";

    Kernel::CPtr<const CFill>      fill;
    Kernel::CPtr<const CFill>      transparency;
    Kernel::CPtr<const CLineStyle> lineStyle;
};

} // namespace TovixGDI
