// The fill between two fills of different kinds: it draws both and mixes them.
#pragma once

#include "platform/common/Interpolater.h"
#include "src/fills/Fill.h"

namespace TovixGDI {

// Almost everything is passed on to both fills. While one of them is missing, nothing can be drawn.
class CFillTween : public CFill {
    // A default-constructed tween is a valid state with all three parts null, so the inline
    // methods below test a pointer before they follow it.
    TOVIX_CLASS(CFillTween)
public:
    CFillTween() = default;
    CFillTween(const TCInterpolater*, const CFill* first, const CFill* second); // copies all three
    CFillTween(const CFillTween&);

    virtual void Set(Kernel::CPtr<TCInterpolater>, Kernel::CPtr<CFill> first, Kernel::CPtr<CFill> second);
    void         ReplaceFills(Kernel::CPtr<CFill> first, Kernel::CPtr<CFill> second); // null: that one stays

    // The interpolater counts as much as the fills: with both fills set but no interpolater, the
    // tween is still incomplete.
    bool                  IsComplete() const { return first && second && interpolater; }
    // The getters lend their pointers: the tween keeps its own references, and null means that the
    // part is not set.
    const CFill*          GetFirst() const { return first.get(); }
    const CFill*          GetSecond() const { return second.get(); }
    const TCInterpolater* GetInterpolater() const { return interpolater.get(); }

    Kernel::CPtr<CFill> Clone() const override;
    Kernel::CPtr<CFill> CloneGDI() const override;
    void                SetFrom(const CFill*) override;

    // MakeNeutralInInks returns null for this type, so the greys of a tween are not replaced
    // there.
    Fill::Type     GetType() const override { return Fill::Other; }
    Fill::FillType GetFillType() const override { return Fill::Shapeless; }
    CString        GetTypeAsString() const override;
    // The first fill answers for both; without one the answer is false.
    bool           IsTransparency() const override { return first && first->IsTransparency(); }
    // A tween with a part missing is not blank, though it cannot be drawn. Code that wants to know
    // whether there is anything to draw has to ask IsComplete as well.
    bool           IsBlank() const override { return IsComplete() && first->IsBlank() && second->IsBlank(); }

    std::unique_ptr<SpanSource> Prepare(const FillDrawing&, SpanFormat, const CRect&) const override;

    using CFill::HasAlphaChannel;
    // Alone, this override would hide CFill's other overloads of the name; the using line above
    // keeps them callable on a tween.
    bool           HasAlphaChannel(const FillDrawing&) const override;
    const CColour* GetLastColour() const override;
    CColour*       GetLastColour() override;
    void           SetAlpha(BYTE) override;
    void           Accept(CColourVisitor*) override;
    void           Accept(CColourReplaceVisitor*) override; // not supported

    void SetReColour(const CColour*) override;
    void SetShade(int) override;
    void SetDrawMode(const CDrawMode*) override;
    void SetColourAttributes(const CColourAttributes*) override;
    void SetTransparencyAttributes(const CTransparencyAttributes*) override;
    void SetSmoothDraw(bool) override;
    // Asks the first fill only, so a different setting in the second one does not show.
    bool GetSmoothDraw() const override { return first && first->GetSmoothDraw(); }

    void SetControls(const T2DArrayPoint&) override; // the first fill's, then the second's
    void SetControls(const CFill*) override;
    void SetDefaultControls(const CRect&) override;
    void GetControls(T2DArrayPoint*) const override;

    using CFill::Transform;
    void Transform(const T2DLtGeneral&) override;

    bool  IsEqual(const CFill&, TCIsEqualFlag::Type) const override;
    DWORD GetHash() const override;

    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

    std::unique_ptr<CColour> GetStandInColour() const override;

private:
    bool TakeLoaded(const CFill* firstRead, const CFill* secondRead);

    template <class Function>
    void ForBoth(Function);

    Kernel::CPtr<CFill>          first, second;
    Kernel::CPtr<TCInterpolater> interpolater;
};

// The inherited constructors do not cover the one that copies a CFillTween, so a plain tween does
// not become a transparency by copying.
class CTransparencyTween : public CFillTween {
    TOVIX_CLASS(CTransparencyTween)
public:
    using CFillTween::CFillTween;

    Kernel::CPtr<CFill> Clone() const override;
    // Goes through the virtual Clone, so both ways of copying give the same result.
    Kernel::CPtr<CFill> CloneGDI() const override { return Clone(); }
    // True even while no fill is set, where the base class would say false.
    bool                IsTransparency() const override { return true; }

    void Serialize(CArchive&) override;
};

T2DDblPoint TweenPoint(const TCInterpolater*, const T2DDblPoint&, const T2DDblPoint&);

} // namespace TovixGDI
