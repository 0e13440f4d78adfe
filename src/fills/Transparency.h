// Transparencies are fills whose grey levels are opacities: 255 is opaque, 0 is clear. Each kind derives from
// the fill of its shape and stands in that fill's header; here are the two without a shape.
#pragma once

#include "src/fills/FillSolid.h"

namespace TovixGDI {

// Abstract; only a host's own kinds derive from it, and they answer IsTransparency themselves.
class CTransparency : public CFill {
public:
    static const CFill* GetNull(); // a shared CTransparencyNone
};

// Everything stays opaque. It leaves a map as it is; its spans are 255.
class CTransparencyNone : public CFillNone {
    TOVIX_CLASS(CTransparencyNone)
public:
    Kernel::CPtr<CFill> Clone() const override;
    bool                IsTransparency() const override { return true; }

    std::unique_ptr<SpanSource> Prepare(const FillDrawing&, SpanFormat, const CRect&) const override;

    Kernel::CPtr<CFill> MakeTween(const CFill*, const TCInterpolater*) const override;
    Kernel::CPtr<CFill> MakeTweenSolid(const CFillSolid*, const TCInterpolater*) const override;

    void Serialize(CArchive&) override;

protected:
    bool DrawMap(CBitmap&, const FillDrawing&, const CRect&, bool) const override { return true; }
};

// One opacity everywhere
class CTransparencyFlat : public CFillSolid {
    TOVIX_CLASS(CTransparencyFlat)
public:
    explicit CTransparencyFlat(BYTE level = 255);

    BYTE GetLevel() const;
    void SetLevel(BYTE);

    Kernel::CPtr<CFill> Clone() const override;
    Kernel::CPtr<CFill> CloneGDI() const override { return Clone(); }
    bool                IsTransparency() const override { return true; }

    std::unique_ptr<SpanSource> Prepare(const FillDrawing&, SpanFormat, const CRect&) const override;

    Kernel::CPtr<CFill> MakeTweenSolid(const CFillSolid*, const TCInterpolater*) const override;

    void Serialize(CArchive&) override;
};

} // namespace TovixGDI
