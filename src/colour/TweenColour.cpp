/*
 * Makes the colour that lies between two others, and implements the blend that remembers its ends.
 * CColour::MakeTween picks the form: a tint of the same colour, a CTweenColour when an end is
 * linked, or else a fixed mix from MixValues. A CTweenColour owns clones of both ends and works
 * its value out from them on each request. Its ends or interpolater can be missing, so its methods
 * check IsComplete or the pointers before using them.
 */
#include "src/colour/TweenColour.h"

#include "platform/base/Resources.h"
#include "platform/base/Text.h"
#include "platform/base/TextIds.h"
#include "platform/base/Verify.h"
#include "platform/objects/Archive.h"
#include "platform/objects/PropertyHelpers.h"
#include "src/colour/CMYKColour.h"
#include "src/colour/ColourIds.h"
#include "src/colour/ColourVisitor.h"
#include "src/colour/HSLColour.h"
#include "src/colour/InterpolateProperty.h"
#include "src/colour/RGBColour.h"

namespace TovixGDI {

TOVIX_CLASS_IMPL(CTweenColour, CColour::GetThisClass(), colourClassSchema)

namespace {

std::unique_ptr<CColour> MixValues(const CColour& from, const CColour& to, const TCInterpolater& place) {
    if (place.hsl) {
        const auto* end = dynamic_cast<const CHSLColour*>(&to);
        // The tint is interpolated separately and passed along, so the untinted values are used.
        // An end that is already HSL is taken as it is, without a detour through RGB.
        return CHSLColour(from.GetUntintedRGB())
            .MakeHueTween(end ? *end : CHSLColour(to.GetUntintedRGB()), place,
                          short(place.Between(from.GetTint(), to.GetTint())));
    }
    // One end that prefers CMYK is enough to mix both as inks. Here and in the RGB case the ends'
    // tints are already in the values, so the result needs none.
    if (from.IsCMYKPreferred() || to.IsCMYKPreferred())
        return std::make_unique<CCMYKColour>(place.BetweenColour(from.GetKYMC(), to.GetKYMC()));
    return std::make_unique<CRGBColour>(place.BetweenColour(from.GetRGB(), to.GetRGB()));
}

} // namespace

std::unique_ptr<CColour> CColour::MakeTween(const CColour* other, const TCInterpolater* place) const {
    if (!other || !place)
        return nullptr;

    std::unique_ptr<CColour> tween;
    // Tested before the links, so two linked colours of equal value give a clone, which keeps its
    // link, and not a CTweenColour. Tints of 20 and 60 give 40 halfway.
    if (EqualColourValue(other, TCIsEqualFlag::Normal)) { // two tints of one ink stay on its plate
        tween = Clone();
        tween->SetTint(short(place->Between(tint, other->tint)));
        // The clone brought this colour's name, which only fits if both ends share it.
        if (name != other->name)
            tween->SetName({});
    } else if (IsLinked() || other->IsLinked()) {
        tween = std::make_unique<CTweenColour>(*place, *this, *other);
    } else {
        tween = MixValues(*this, *other, *place);
    }
    // Set last because each branch leaves an opacity of its own: the clone has this colour's, a
    // new colour its default.
    tween->SetAlpha(short(place->Between(alpha, other->alpha)));
    return tween;
}

CTweenColour::CTweenColour(const TCInterpolater& place, const CColour& from, const CColour& to)
    : interpolater(place.Clone()), first(from.Clone()), last(to.Clone()) {}

// The parts are copied deeply, as each tween owns its ends; a missing part stays missing.
CTweenColour::CTweenColour(const CTweenColour& other)
    : CColour(other), interpolater(other.interpolater ? other.interpolater->Clone() : nullptr),
      first(other.first ? other.first->Clone() : nullptr), last(other.last ? other.last->Clone() : nullptr) {}

CTweenColour& CTweenColour::operator=(const CTweenColour& other) {
    CTweenColour copy(other); // the other may be one of our ends
    CColour::    operator=(copy);
    // After the swaps the copy holds the old parts and destroys them on return, when nothing reads
    // the other any more.
    interpolater.swap(copy.interpolater);
    first.swap(copy.first);
    last.swap(copy.last);
    return *this;
}

std::unique_ptr<CColour> CTweenColour::Clone() const { return std::make_unique<CTweenColour>(*this); }

// Between two tints of one colour lies another of its tints.
bool CTweenColour::IsBetweenTints() const { return IsComplete() && first->EqualColour(last.get()); }

std::unique_ptr<CColour> CTweenColour::NewAsUnlinked() const {
    // Unlinks the ends only when they are tints of one colour. Either call can give null, for
    // instance for a broken link, and then to is null as well.
    const auto from = IsBetweenTints() ? first->NewAsUnlinked() : nullptr;
    const auto to   = from ? last->NewAsUnlinked() : nullptr;
    if (!to)
        return IsLinked() ? MakePlainColour() : Clone();
    // Neither argument is null here, since IsBetweenTints has checked for the interpolater, so
    // MakeTween gives a colour.
    auto between = from->MakeTween(to.get(), interpolater.get());
    // MakeTween has mixed the tints of the ends; the tween's own tint still has to go on top.
    between->SetTint(CombineTints(between->GetTint(), tint));
    between->SetAlpha(alpha);
    return between;
}

// The question is a pointer to a virtual method, so each end answers with its own override. An
// incomplete tween answers false.
bool CTweenColour::EitherEnd(bool (CColour::*question)() const) const {
    return IsComplete() && ((*first.*question)() || (*last.*question)());
}

bool CTweenColour::IsGDIColour() const { return IsComplete() && first->IsGDIColour() && last->IsGDIColour(); }
bool CTweenColour::IsLinked() const { return EitherEnd(&CColour::IsLinked); }
bool CTweenColour::IsCMYKPreferred() const { return EitherEnd(&CColour::IsCMYKPreferred); }
// The ends are equal colours here, so asking the first is enough.
bool CTweenColour::IsSpotColour() const { return IsBetweenTints() && first->IsSpotColour(); }

DWORD CTweenColour::GetUntintedRGB() const {
    // Includes the tints of the ends, but not the tween's own.
    return IsComplete() ? interpolater->BetweenColour(first->GetRGB(), last->GetRGB()) : 0;
}

DWORD CTweenColour::GetUntintedKYMC() const {
    return IsComplete() ? interpolater->BetweenColour(first->GetKYMC(), last->GetKYMC()) : 0;
}

void CTweenColour::SetRGB(DWORD) { TC_VERIFY(!"a tween has no value of its own"); }

bool CTweenColour::EqualColourValue(const CColour* other, TCIsEqualFlag::Type flag) const {
    const auto* tween = dynamic_cast<const CTweenColour*>(other);
    // Two incomplete tweens count as equal, an incomplete and a complete one don't, and any other
    // kind of colour gives false.
    if (!tween || !IsComplete() || !tween->IsComplete())
        return tween && IsComplete() == tween->IsComplete();
    return *interpolater == *tween->interpolater && first->IsEqual(*tween->first, flag) &&
           last->IsEqual(*tween->last, flag);
}

void CTweenColour::Accept(CColourVisitor* visitor) { visitor->VisitTweenColour(this); }

void CTweenColour::ContentsAccept(CColourVisitor* visitor) {
    for (CColour* end : {first.get(), last.get()})
        if (end)
            end->Accept(visitor);
}

CString CTweenColour::GetDisplayName() const {
    if (IsCMYKPreferred()) {
        const DWORD kymc = GetKYMC();
        return Format(LoadLocalisedString(TextId::CmykBlend), int(CyanOf(kymc)), int(MagentaOf(kymc)),
                      int(YellowOf(kymc)), int(BlackOf(kymc)));
    }
    const DWORD rgb = GetRGB();
    return Format(LoadLocalisedString(TextId::RgbBlend), int(RedOf(rgb)), int(GreenOf(rgb)),
                  int(BlueOf(rgb)));
}

void CTweenColour::Serialize(CArchive& archive) {
    SerializeHead(archive, 1);
    if (archive.IsStoring()) {
        // Reading below follows the same order: first, last, interpolater. The ends are owned by
        // this tween alone, while the interpolater is read as a shared object.
        archive.WriteOwned(first.get());
        archive.WriteOwned(last.get());
        archive.WriteObject(interpolater.get());
    } else {
        first        = archive.ReadOwned<CColour>();
        last         = archive.ReadOwned<CColour>();
        interpolater = archive.ReadShared<TCInterpolater>();
    }
}

void CTweenColour::SerializeMetaFile(CGDIArchive* archive) { WritePlainRecord(archive); }

bool CTweenColour::GetProperties(IClassProperty* node) const {
    // Stops at the first part that cannot be saved, so the interpolater is written only after both
    // ends.
    if (!CColour::GetProperties(node) || !CP_SaveObject(node, "first", first) ||
        !CP_SaveObject(node, "last", last))
        return false;
    PutInterpolateProperty(node, interpolater);
    return true;
}

// What cannot be read stays as it was.
bool CTweenColour::SetProperties(IClassProperty* node) {
    CP_LoadObject(node, "first", first);
    CP_LoadObject(node, "last", last);
    GetInterpolateProperty(node, interpolater);
    // The result is the base class's alone; an end that fails to load doesn't make it false.
    return CColour::SetProperties(node);
}

} // namespace TovixGDI
