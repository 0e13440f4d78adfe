/*
 * Answers for a colour that only points at another one. The forwarding methods ask GetRefColour
 * afresh on each call and keep no copy, so a change in the target shows at once. Each of them also
 * handles null, the broken link, with an answer such as false, an empty name or black. Tint and
 * opacity belong to the reference itself.
 */
#include "src/colour/RefColour.h"

#include "platform/base/Verify.h"
#include "platform/objects/ClassProperty.h"
#include "src/colour/ColourIds.h"
#include "src/colour/ColourVisitor.h"

namespace TovixGDI {

TOVIX_ABSTRACT_CLASS_IMPL(CRefColour, CColour::GetThisClass(), colourClassSchema)

CRefColour::CRefColour(CString colourName, short colourTint) : CColour(std::move(colourName), colourTint) {}

bool CRefColour::IsCMYKPreferred() const {
    const CColour* target = GetRefColour();
    return target && target->IsCMYKPreferred();
}

bool CRefColour::IsSpotColour() const {
    const CColour* target = GetRefColour();
    // With a broken link the reference's own flag counts, which is also the case in which
    // CanSetIsSpotColour lets it be set.
    return target ? target->IsSpotColour() : spot;
}

bool CRefColour::IsReallyKindOf(const CRuntimeClass* kind) const {
    const CColour* target = GetColour();
    return target && target->IsKindOf(kind);
}

const CRuntimeClass* CRefColour::GetRealRuntimeClass() const {
    const CColour* target = GetRefColour();
    // A broken reference reports its own class, so the answer is never null.
    return target ? target->GetRuntimeClass() : GetRuntimeClass();
}

bool CRefColour::EqualColour(const CColour* other) const {
    const CColour* target = GetRefColour();
    return target && target->EqualColour(other);
}

CString CRefColour::GetColourName() const {
    const CColour* target = GetRefColour();
    return target ? target->GetName() : CString();
}

CString CRefColour::GetDisplayName() const {
    const CColour* target = GetRefColour();
    return target ? target->GetName() : CString();
}

std::unique_ptr<CColour> CRefColour::NewAsUnlinked() const {
    const CColour*           target = GetRefColour();
    // If the target is a reference too, this call follows the chain to its end, and each level
    // adds its tint on the way back.
    std::unique_ptr<CColour> copy   = target ? target->NewAsUnlinked() : nullptr;
    if (copy) {
        copy->SetTint(CombineTints(copy->GetTint(), tint));
        // Tints combine, but opacity doesn't: the reference's own replaces the target's.
        copy->SetAlpha(alpha);
    }
    return copy;
}

DWORD CRefColour::GetUntintedRGB() const {
    const CColour* target = GetRefColour();
    // The target's tint is part of the value here, hence GetRGB and not GetUntintedRGB; only this
    // reference's tint is still to be applied.
    return target ? target->GetRGB() : 0;
}

DWORD CRefColour::GetUntintedKYMC() const {
    const CColour* target = GetRefColour();
    return target ? target->GetKYMC() : 0;
}

void CRefColour::SetRGB(DWORD) { TC_VERIFY(!"a reference has no value of its own"); }

void CRefColour::Accept(CColourVisitor* visitor) { visitor->VisitRefColour(this); }

void CRefColour::Serialize(CArchive& archive) { SerializeHead(archive); }

void CRefColour::SerializeMetaFile(CGDIArchive* archive) { WritePlainRecord(archive); }

bool CRefColour::GetProperties(IClassProperty* node) const {
    // Set before the base class runs, so the session is marked even if saving then fails.
    // SetProperties does the same.
    node->GetSession()->hasRefColour = true;
    return CColour::GetProperties(node);
}

bool CRefColour::SetProperties(IClassProperty* node) {
    node->GetSession()->hasRefColour = true;
    return CColour::SetProperties(node);
}

} // namespace TovixGDI
