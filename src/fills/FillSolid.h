// The fills of one colour: solid, none, and the shade fill of old documents.
#pragma once

#include "src/fills/Fill.h"

namespace TovixGDI {

// What the solid and the none fill share: a colour, which is never null
class SingleColourFill : public CFill {
public:
    ~SingleColourFill() override;

    const CColour* GetColour() const { return colour.get(); }
    CColour*       GetColour() { return colour.get(); }
    void           SetColour(const CColour&);

    Fill::FillType GetFillType() const override { return Fill::Shapeless; }
    const CColour* GetLastColour() const override { return colour.get(); }
    CColour*       GetLastColour() override { return colour.get(); }
    bool           Preview(CBitmap*) const override;
    bool           SetProperties(IClassProperty*) override;

    using CFill::HasAlphaChannel;
    bool HasAlphaChannel(const FillDrawing&) const override;

protected:
    explicit SingleColourFill(std::unique_ptr<CColour>);
    SingleColourFill(const SingleColourFill&);

    void SerializeColour(CArchive&);

    std::unique_ptr<CColour> colour;
};

class CFillSolid : public SingleColourFill {
    TOVIX_CLASS(CFillSolid)
public:
    CFillSolid(); // black
    explicit CFillSolid(const CColour&);
    explicit CFillSolid(COLORREF, const CString& name = {}, short alpha = 255);

    static const CFillSolid* GetStockBlack();
    static const CFillSolid* GetStockWhite();

    COLORREF GetRGBColour() const; // tinted, without a colour transform

    Kernel::CPtr<CFill> Clone() const override;
    Kernel::CPtr<CFill> CloneGDI() const override;
    void                SetFrom(const CFill*) override;

    Fill::Type GetType() const override { return Fill::Solid; }
    CString    GetTypeAsString() const override;

    std::unique_ptr<SpanSource> Prepare(const FillDrawing&, SpanFormat, const CRect&) const override;

    void Accept(CColourVisitor*) override;
    void Accept(CColourReplaceVisitor*) override;
    void SetShade(int) override; // the colour's tint
    int  GetShade() const override;

    Kernel::CPtr<CFill> MakeTween(const CFill*, const TCInterpolater*) const override;
    Kernel::CPtr<CFill> MakeTweenSolid(const CFillSolid*, const TCInterpolater*) const override;

    bool  IsEqual(const CFill&, TCIsEqualFlag::Type) const override;
    DWORD GetHash() const override;

    void Serialize(CArchive&) override;
    void SerializeMetaFile(CGDIArchive*) override;
    bool GetProperties(IClassProperty*) const override;
};

// Paints nothing of its own. Drawn into a map, it applies the draw mode and the shade to what is there.
class CFillNone : public SingleColourFill {
    TOVIX_CLASS(CFillNone)
public:
    explicit CFillNone(int shade = 0);

    Kernel::CPtr<CFill> Clone() const override;
    Kernel::CPtr<CFill> CloneGDI() const override { return Clone(); }

    Fill::Type GetType() const override { return Fill::None; }
    CString    GetTypeAsString() const override;
    DWORD      GetHash() const override { return 0; }

    std::unique_ptr<SpanSource> Prepare(const FillDrawing&, SpanFormat, const CRect&) const override;

    Kernel::CPtr<CFill> MakeTween(const CFill*, const TCInterpolater*) const override;
    Kernel::CPtr<CFill> MakeTweenSolid(const CFillSolid*, const TCInterpolater*) const override;

    void Serialize(CArchive&) override;
    void SerializeMetaFile(CGDIArchive*) override;
    bool GetProperties(IClassProperty*) const override;

protected:
    bool DrawMap(CBitmap&, const FillDrawing&, const CRect&, bool) const override;
};

// Only old documents hold it, and whoever loads one passes it through LoseShadeFill. Every other use is
// reported as a mistake.
class CFillShade : public CFill {
    TOVIX_CLASS(CFillShade)
public:
    explicit CFillShade(int shade = 0);
    CFillShade(const CFillShade&);

    Kernel::CPtr<CFill> Clone() const override;
    Kernel::CPtr<CFill> CloneGDI() const override { return Clone(); }

    Fill::Type     GetType() const override;
    Fill::FillType GetFillType() const override { return Fill::Shapeless; }
    CString        GetTypeAsString() const override;
    const CColour* GetLastColour() const override;
    CColour*       GetLastColour() override;
    DWORD          GetHash() const override;

    std::unique_ptr<SpanSource> Prepare(const FillDrawing&, SpanFormat, const CRect&) const override;
    bool                        Preview(CBitmap*) const override;

    void Serialize(CArchive&) override;
    void SerializeMetaFile(CGDIArchive*) override;
    bool GetProperties(IClassProperty*) const override;

protected:
    bool DrawMap(CBitmap&, const FillDrawing&, const CRect&, bool) const override;
};

// For a shade fill a none fill with its shade; any other fill comes back as it is.
Kernel::CPtr<CFill> LoseShadeFill(Kernel::CPtr<CFill>);

} // namespace TovixGDI
