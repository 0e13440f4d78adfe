/*
 * Edits the stops of a gradient, runs their colours through the processing settings and builds the
 * lookups used for drawing. Each lookup asks for a word per stop, so one builder serves RGB, inks
 * and alpha. Searches expect the stops in order of position: adding, moving and tweening sort the
 * list, while changes made through the vector itself need a call to Sort. The processing settings
 * are mostly borrowed pointers, which must outlive their use here.
 */
#include "src/fills/gradients/ColourIntPairs.h"

#include "platform/common/Interpolater.h"
#include "platform/objects/Archive.h"
#include "platform/objects/ClassProperty.h"
#include "src/colour/ColourProcessing.h"
#include "src/colour/MonoColour.h"
#include "src/fills/gradients/GradientFill.h"

#include <algorithm>

namespace TovixGDI {

ColourIntPairs ColourIntPairs::Clone() const {
    ColourIntPairs copy;
    // Only the stops are assigned; copying the whole object would also take the borrowed pointers
    // and the recolour.
    copy.assign(begin(), end());
    copy.shade = shade;
    return copy;
}

ColourIntPairs ColourIntPairs::CloneGDI() const {
    ColourIntPairs copy = Clone();
    copy.MakeGDISafe();
    return copy;
}

void ColourIntPairs::MakeGDISafe() {
    for (CColourIntPair& stop : *this)
        stop.MakeGDISafe();
}

// Stops

int ColourIntPairs::Add(const CColourIntPair& stop) {
    // Read before the insertion, because the argument may be an element of this list and push_back
    // can move the elements.
    const int value = stop.GetValue();
    if (capacity() == 0)
        reserve(4);
    push_back(stop);
    Sort();
    // The new stop was last and the sort is stable, so it ends up behind its equals. Adding 5000
    // to 0, 5000, 10000 gives index 2.
    return int(std::ranges::upper_bound(*this, value, {}, &CColourIntPair::GetValue) - begin()) - 1;
}

int ColourIntPairs::Find(int value, const CColour* colour) const {
    const auto found = std::ranges::find_if(*this, [&](const CColourIntPair& stop) {
        return stop.GetValue() == value && colour && stop.GetColour() && stop.GetColour()->IsEqual(*colour);
    });
    return found == end() ? -1 : int(found - begin());
}

void ColourIntPairs::Move(int index, int value) {
    // A bad index throws here, whereas Delete ignores it. After the sort the stop may have another
    // index.
    at(index).SetValue(value);
    Sort();
}

void ColourIntPairs::Delete(int index) {
    // The check compares as unsigned, so -1 from Find is refused as well.
    if (Has(index))
        erase(begin() + index);
}

void ColourIntPairs::Sort() {
    // The test spares a list already in order the work and the buffer of a stable sort.
    if (!std::is_sorted(begin(), end()))
        std::stable_sort(begin(), end());
}

void ColourIntPairs::Reverse() {
    std::reverse(begin(), end());
    // Positions are mirrored, 2000 becoming 8000. The difference is taken in 64 bits so that
    // extreme positions cannot overflow before the clamp.
    for (CColourIntPair& stop : *this)
        stop.SetValue(Clamp<int>(int64_t(GradientEnd) - stop.GetValue()));
}

void ColourIntPairs::Accept(CColourVisitor* visitor) {
    for (CColourIntPair& stop : *this)
        stop.Accept(visitor);
}

void ColourIntPairs::Accept(CColourReplaceVisitor* visitor) {
    for (CColourIntPair& stop : *this)
        stop.Accept(visitor);
}

// Processing

void ColourIntPairs::SetAttributes(const CFillAttributes& attributes) {
    shade            = attributes.shade;
    drawMode         = attributes.drawMode;
    colourAttributes = attributes.colourAttributes;
    colourTransform  = attributes.colourTransform;
    SetReColour(attributes.recolour);
}

void ColourIntPairs::SetAttributes(const Kernel::CPtr<const CFillAttributes>& attributes) {
    if (attributes)
        SetAttributes(*attributes);
}

void ColourIntPairs::SetReColour(const CColour* colour) { recolour = colour ? colour->Clone() : nullptr; }

bool ColourIntPairs::IsProcessed() const {
    // Colour attributes that are present but not set do not count as processing.
    return (colourAttributes && colourAttributes->IsSet()) || drawMode || recolour || shade != 0 ||
           colourTransform;
}

DWORD ColourIntPairs::GetProcessedColour(bool cmyk, const CColour* colour) const {
    if (!IsProcessed())
        return cmyk ? colour->GetKYMC() : colour->GetRGB();
    return GetProcessedColourValue(colourAttributes, colourTransform, cmyk, *colour, recolour.get(), drawMode,
                                   shade);
}

DWORD ColourIntPairs::GetRGB(int index) const {
    // Clearing the top byte leaves room for GetRGBA to put the alpha there. A missing index, such
    // as Last() of an empty list, gives 0.
    return Has(index) ? GetProcessedColour(false, &(*this)[index].GetColourOrBlack()) & 0xFFFFFF : 0;
}

DWORD ColourIntPairs::GetKYMC(int index) const {
    return Has(index) ? GetProcessedColour(true, &(*this)[index].GetColourOrBlack()) : 0;
}

DWORD ColourIntPairs::GetBGR(int index) const { return SwapRedAndBlue(GetRGB(index)); }
DWORD ColourIntPairs::GetCMYK(int index) const { return ReverseInks(GetKYMC(index)); }
DWORD ColourIntPairs::GetRGBA(int index) const { return GetRGB(index) | DWORD(GetAlpha(index)) << 24; }
BYTE  ColourIntPairs::GetAlpha(int index) const { return Has(index) ? (*this)[index].GetAlpha() : 0; }

// Lookups

template <class Value>
Kernel::CPtr<CGradientFill> ColourIntPairs::MakeGradient(Value valueOfStop) const {
    if (empty())
        return Kernel::MakePtr<CGradientFill>(std::make_unique<CGradientColPos>(0, 0), 0);
    // The last stop gives only its value, which the gradient takes as its end; its position and
    // curve are not used. With a single stop both ends have the same value.
    auto gradient =
        Kernel::MakePtr<CGradientFill>(front().GetColourGradient(valueOfStop(0)), valueOfStop(Last()));
    for (int i = 1; i < Last(); ++i)
        gradient->Insert((*this)[i].GetColourGradient(valueOfStop(i)));
    return gradient;
}

Kernel::CPtr<CGradientFill> ColourIntPairs::GetRGBGradientFill(bool withAlpha) const {
    return MakeGradient([&](int i) { return withAlpha ? GetRGBA(i) : GetRGB(i); });
}

Kernel::CPtr<CGradientFill> ColourIntPairs::GetKYMCGradientFill() const {
    return MakeGradient([&](int i) { return GetKYMC(i); });
}

Kernel::CPtr<CGradientFill> ColourIntPairs::GetAlphaGradientFill() const {
    return MakeGradient([&](int i) { return GetAlpha(i); });
}

auto ColourIntPairs::FindPlace(double place) const -> Place {
    const auto positionOf = [&](int i) { return i == Last() ? GradientEnd : (*this)[i].GetValue(); };
    Place      found;
    // Goes on while the stop found is not beyond the place, as each such stop becomes both ends.
    // For stops at 0, 5000 and 10000, place 0.75 first sets both to 1, then to to 2, and a
    // straight curve gives a share of 0.5. At place 1 both ends stay on one stop and the share is
    // 0.
    for (int i = 1; i <= Last() && found.to == found.from; ++i)
        if (positionOf(i) > positionOf(found.from)) { // of two at one place the first counts
            found.to = i;
            if (positionOf(i) * 0.0001 <= place)
                found.from = i;
        }
    // A place at or before the first stop keeps share 0 and so has that stop's colour.
    if (found.to != found.from && place * GradientEnd > positionOf(found.from))
        found.share = (*this)[found.from].GetColourGradient(0)->GetRangePos(place, positionOf(found.to));
    return found;
}

// A copy of a stop's colour at that stop and beyond the ends; elsewhere between(previous stop, next stop)
template <class Between>
std::unique_ptr<CColour> ColourIntPairs::ColourAt(int value, Between between) const {
    if (empty())
        return nullptr;
    const auto next =
        std::ranges::find_if(*this, [value](const auto& stop) { return stop.GetValue() >= value; });
    if (next == end())
        return back().GetColourOrBlack().Clone();
    if (next == begin() || next->GetValue() == value)
        return next->GetColourOrBlack().Clone();
    // Here the value lies strictly between the two positions, so the callers may divide by their
    // distance.
    return between(next[-1], *next);
}

std::unique_ptr<CColour> ColourIntPairs::MakeColourForValue(int value) const {
    return ColourAt(value, [&](const CColourIntPair& from, const CColourIntPair& to) {
        const CColour& a    = from.GetColourOrBlack();
        const CColour& b    = to.GetColourOrBlack();
        const auto*    mono = CMonoColour::GetThisClass();
        const double   t    = value * 0.0001;

        std::unique_ptr<CColour> colour;
        // Two greys give a grey and two colours that prefer CMYK give CMYK; a mixed pair falls
        // back to RGB.
        if (a.IsReallyKindOf(mono) && b.IsReallyKindOf(mono))
            colour = std::make_unique<CMonoColour>(GetRGBGradientFill(false)->GetSingleValueByte(t));
        else if (a.IsCMYKPreferred() && b.IsCMYKPreferred())
            colour = std::make_unique<CCMYKColour>(GetKYMCGradientFill()->GetQuadValueDword(t));
        else
            colour = std::make_unique<CRGBColour>(GetRGBGradientFill(false)->GetQuadValueDword(t));

        // Alpha is mixed linearly by position: from 0 at 2000 to 200 at 6000, position 3000 has a
        // share of 0.25 and alpha 50.
        const double share = (double(value) - from.GetValue()) / (double(to.GetValue()) - from.GetValue());
        colour->SetAlpha(BYTE(from.GetAlpha() + share * (to.GetAlpha() - from.GetAlpha())));
        return colour;
    });
}

// By the colours' own tweening
std::unique_ptr<CColour> ColourIntPairs::MakeColour(int value) const {
    return ColourAt(value, [value](const CColourIntPair& from, const CColourIntPair& to) {
        const auto place = Kernel::MakePtr<TCInterpolater>(from.GetValue(), value, to.GetValue());
        return from.GetColourOrBlack().MakeTween(&to.GetColourOrBlack(), place.get());
    });
}

int ColourIntPairs::GetGreyLevels() const {
    const auto level = [this](int i) {
        const CColour& colour = (*this)[i].GetColourOrBlack();
        // The lowest byte stands for the whole colour: black ink for colours that prefer CMYK, red
        // for the others.
        return int(BYTE(colour.IsCMYKPreferred() ? colour.GetUntintedKYMC() : colour.GetUntintedRGB()));
    };
    int levels = 0;
    // Adds up the changes between neighbours, whether up or down: levels 0, 200, 100 make 300,
    // capped at 255. Fewer than two stops give 0.
    for (int i = 0; i < Last(); ++i)
        levels = std::min(levels + std::abs(level(i + 1) - level(i)), 255);
    return levels;
}

void ColourIntPairs::SetTween(const ColourIntPairs& a, const ColourIntPairs& b, const TCInterpolater* place) {
    std::vector<CColourIntPair> mixed; // this list may be one of the two
    const auto                  add = [&](const CColour& from, const CColour& to, int value) {
        mixed.emplace_back(*from.MakeTween(&to, place), value);
    };
    if (a.size() == b.size()) {
        // Lists of equal length are mixed stop by stop, positions included.
        for (size_t i = 0; i < a.size(); ++i)
            add(a[i].GetColourOrBlack(), b[i].GetColourOrBlack(),
                place->Between(a[i].GetValue(), b[i].GetValue()));
    } else {
        // Otherwise the lists are merged by position until one is used up, each giving its colour
        // at every position met. Stops at 0, 10000 and at 0, 5000, 10000 give three, the middle
        // one using the first list's colour at 5000.
        for (size_t i = 0, j = 0; i < a.size() && j < b.size();) {
            const int value = std::min(a[i].GetValue(), b[j].GetValue());
            add(*a.MakeColour(value), *b.MakeColour(value), value);
            // A position found in both lists advances both, so it gives one stop; at least one
            // index advances each time, which ends the loop.
            i += a[i].GetValue() == value;
            j += b[j].GetValue() == value;
        }
    }
    // Only the stops are exchanged; shade and the other processing of this list remain.
    swap(mixed);
    Sort();
}

// Comparison and persistence

DWORD ColourIntPairs::GetHash() const {
    DWORD hash = 0;
    // Doubling the earlier hash makes the order matter: colour hashes 1, 2 give 5, but 2, 1 give
    // 7. Positions and curves are left out, so lists with equal hashes still need IsEqual.
    for (const CColourIntPair& stop : *this)
        hash ^= stop.GetColourOrBlack().GetHash() + 2 * hash;
    return hash;
}

bool ColourIntPairs::IsEqual(const ColourIntPairs& other, TCIsEqualFlag::Type flag) const {
    return std::ranges::equal(*this, other,
                              [flag](const auto& a, const auto& b) { return a.IsEqual(b, flag); });
}

void ColourIntPairs::SerializeHelper(CArchive& archive) {
    if (archive.IsStoring()) {
        archive << DWORD(size());
        for (CColourIntPair& stop : *this)
            stop.Serialize(archive);
        return;
    }
    clear();
    // Each stop is added with its defaults and then reads itself. The stored order is kept, as
    // nothing is sorted here.
    for (DWORD left = archive.ReadCount(2 * sizeof(WORD)); left > 0; --left)
        emplace_back().Serialize(archive);
}

bool ColourIntPairs::GetProperties(IClassProperty* node) const {
    for (const CColourIntPair& stop : *this)
        stop.GetProperties(node->AddProperty(IClassProperty::ITEM_TAG));
    return true;
}

bool ColourIntPairs::SetProperties(IClassProperty* node) {
    // The old stops go first, so a node without items leaves an empty list.
    clear();
    for (IClassProperty* item : node->GetChildren(IClassProperty::ITEM_TAG))
        emplace_back().SetProperties(item);
    return true;
}

} // namespace TovixGDI
