/*
 * Blends two fills at the place an interpolater gives. Prepare asks both fills for span sources
 * and wraps them in one that generates each run twice and mixes the results byte by byte; in
 * colours, a blank end is answered with one of the two sources unmixed. Adjustments go to both
 * fills through ForBoth, and control points travel as one list, the first fill's before the
 * second's. What is read from an archive or from properties passes through TakeLoaded, which
 * limits the nesting and clones the fills before they become the tween's own.
 */
#include "src/fills/FillTween.h"

#include "platform/base/Resources.h"
#include "platform/base/TextIds.h"
#include "platform/base/Verify.h"
#include "platform/objects/Archive.h"
#include "platform/objects/PropertyHelpers.h"
#include "src/colour/Colour.h"
#include "src/colour/InterpolateProperty.h"
#include "src/fills/SpanMaps.h"

namespace TovixGDI {

namespace {

// Prepare sets isOpaque when the two fills are mixed by alpha and this one has none of its own.
// Its alpha is then forced to 255, because HideClear and Mix read it.
struct TweenEnd {
    std::unique_ptr<SpanSource> source;
    bool                        isOpaque; // whatever its alpha bytes say

    void Generate(DWORD* colours, BYTE* alpha, int x, int y, int count) const {
        source->Generate(colours, alpha, x, y, count);
        if (!isOpaque)
            return;
        // Without an alpha array the alpha sits in the top byte of each colour. With inks that
        // byte is an ink, and TweenSource::Generate passes an array in that case.
        if (alpha)
            std::fill_n(alpha, count, 255);
        else
            std::for_each_n(colours, count, [](DWORD& colour) { colour |= 0xFF000000; });
    }
};

// A transparency that has nothing to draw counts as transparent.
class TweenSource : public SpanSource {
public:
    TweenSource(TweenEnd from, TweenEnd to, int shareOfSecond, bool hasAlpha, bool isInInks)
        : first(std::move(from)), second(std::move(to)), share(std::clamp(shareOfSecond, 0, 255)),
          byAlpha(hasAlpha), inks(isInInks) {}

    void Generate(DWORD* colours, BYTE* alpha, int x, int y, int count) const override {
        ForEachPiece(colours, alpha, x, count, [&](DWORD* pieceColours, BYTE* pieceAlpha, int left, int n) {
            DWORD       otherColours[spanPiece];
            BYTE        ownAlpha[spanPiece], otherAlpha[spanPiece];
            // Inks leave no room for alpha in the colour. If clear pixels have to be found and the
            // caller wants no alpha, it goes into a scratch array.
            BYTE* const levels = pieceAlpha || !(byAlpha && inks) ? pieceAlpha : ownAlpha;
            first.Generate(pieceColours, levels, left, y, n);
            second.Generate(colours ? otherColours : nullptr, levels ? otherAlpha : nullptr, left, y, n);
            // Clear pixels are dealt with before mixing, since afterwards it can no longer be told
            // which side had an alpha of 0. With inks all four bytes take part; otherwise the top
            // byte is alpha and keeps its value.
            if (byAlpha && inks)
                for (int i = 0; i < n; ++i)
                    HideClear(pieceColours[i], otherColours[i], levels[i], otherAlpha[i], 0xFFFFFFFF);
            else if (byAlpha)
                for (int i = 0; i < n; ++i)
                    HideClear(pieceColours[i], otherColours[i], pieceColours[i] >> 24, otherColours[i] >> 24,
                              0xFFFFFF);
            if (colours)
                Mix(reinterpret_cast<BYTE*>(pieceColours), reinterpret_cast<BYTE*>(otherColours), 4 * n,
                    share);
            if (levels)
                Mix(levels, otherAlpha, n, share);
        });
    }

    bool IsBlank() const override { return first.source->IsBlank() && second.source->IsBlank(); }

private:
    // What lies under a clear pixel never shows: it takes the colour of the other one.
    static void HideClear(DWORD& a, DWORD& b, int alphaOfA, int alphaOfB, DWORD channels) {
        // With a clear 0x00000000 and b opaque 0xFFFF0000, a becomes 0x00FF0000, and share 128
        // then gives 0x80FF0000, the same colour at half strength. Left alone it would have given
        // 0x80800000, a darkened one. If both are clear, neither changes.
        if (alphaOfA == 0 && alphaOfB != 0)
            a = (a & ~channels) | (b & channels);
        else if (alphaOfB == 0 && alphaOfA != 0)
            b = (b & ~channels) | (a & channels);
    }

    // a + (b - a) share / 255, rounded towards a
    static void Mix(BYTE* __restrict a, const BYTE* b, int count, WORD share) {
        for (int i = 0; i < count; ++i) {
            const BYTE way  = std::max(a[i], b[i]) - std::min(a[i], b[i]);
            // From 200 to 100 at share 128: 100 * 128 / 255 is 50, so the result is 150. The
            // largest product, 255 * 255 = 65025, still fits a WORD because the constructor clamps
            // the share, and share 255 reaches b exactly.
            const BYTE part = WORD(way * share) / 255;
            a[i]            = b[i] > a[i] ? a[i] + part : a[i] - part;
        }
    }

    TweenEnd first, second;
    WORD     share;
    bool     byAlpha, inks;
};

template <class T>
auto CloneOf(const T* object) {
    return object ? object->Clone() : nullptr;
}

// Counts the fills within a fill, itself included. False: they are more than allowed.
bool CountDown(const CFill* fill, int& allowed) {
    // The count drops before the descent and both branches draw on it, so even a tween that holds
    // itself comes to an end. A missing fill within a tween counts as one too.
    const auto* tween = dynamic_cast<const CFillTween*>(fill);
    return --allowed >= 0 &&
           (!tween || (CountDown(tween->GetFirst(), allowed) && CountDown(tween->GetSecond(), allowed)));
}

} // namespace

TOVIX_CLASS_IMPL(CFillTween, CFill::GetThisClass(), 10)

CFillTween::CFillTween(const TCInterpolater* place, const CFill* from, const CFill* to)
    : first(CloneOf(from)), second(CloneOf(to)), interpolater(CloneOf(place)) {}

CFillTween::CFillTween(const CFillTween& other)
    : IPropHandler(), CFill(other), first(CloneOf(other.GetFirst())), second(CloneOf(other.GetSecond())),
      interpolater(CloneOf(other.GetInterpolater())) {}

void CFillTween::Set(Kernel::CPtr<TCInterpolater> place, Kernel::CPtr<CFill> from, Kernel::CPtr<CFill> to) {
    interpolater = std::move(place);
    first        = std::move(from);
    second       = std::move(to);
}

void CFillTween::ReplaceFills(Kernel::CPtr<CFill> from, Kernel::CPtr<CFill> to) {
    if (from)
        first = std::move(from);
    if (to)
        second = std::move(to);
}

template <class Function>
void CFillTween::ForBoth(Function function) {
    // Were both ends the same object, it would be visited twice and a Transform would apply to it
    // twice. The constructors and TakeLoaded clone the ends; Set and ReplaceFills leave that to
    // the caller.
    for (CFill* fill : {first.get(), second.get()})
        if (fill)
            function(*fill);
}

Kernel::CPtr<CFill> CFillTween::Clone() const { return Kernel::MakePtr<CFillTween>(*this); }

Kernel::CPtr<CFill> CFillTween::CloneGDI() const {
    const auto copy = Kernel::MakePtr<CFillTween>();
    copy->Set(CloneOf(GetInterpolater()), first ? first->CloneGDI() : nullptr,
              second ? second->CloneGDI() : nullptr);
    copy->SetBlendMode(GetBlendMode());
    return copy;
}

void CFillTween::SetFrom(const CFill* source) {
    CFill::SetFrom(source);
    const auto* other = dynamic_cast<const CFillTween*>(source);
    if (!other)
        return;
    // The settings go into the fills already here, so the ends keep their kind; an end missing on
    // either side is skipped.
    if (first && other->first)
        first->SetFrom(other->GetFirst());
    if (second && other->second)
        second->SetFrom(other->GetSecond());
    interpolater = CloneOf(other->GetInterpolater());
}

CString CFillTween::GetTypeAsString() const { return LoadLocalisedString(TextId::TweenFill); }

std::unique_ptr<SpanSource> CFillTween::Prepare(const FillDrawing& drawing, SpanFormat format,
                                                const CRect& area) const {
    if (!IsComplete())
        return nullptr;
    auto from = first->Prepare(drawing, format, area);
    auto to   = second->Prepare(drawing, format, area);
    if (!from || !to)
        return nullptr;
    // Runs from 0, the first fill alone, to 255, the second alone. In the blank case below, a
    // blank first fill at share 100 gives the second unmixed, while at share 0 the blank source
    // itself is returned.
    const int  share     = interpolater->AsTransparency();
    const bool inColours = format != SpanFormat::Opacity;
    // A fill that has nothing to draw leaves the other one as it is, but at its own end it counts alone.
    if (inColours && (from->IsBlank() || to->IsBlank()))
        return share == 255 || (share > 0 && from->IsBlank()) ? std::move(to) : std::move(from);
    const bool fromIsOpaque = !first->HasAlphaChannel(drawing);
    const bool toIsOpaque   = !second->HasAlphaChannel(drawing);
    // One fill with alpha is enough to need the treatment of clear pixels. Opacity has no colours
    // that could lie under a clear pixel, so there the opaque flags stay off too.
    const bool byAlpha      = inColours && !(fromIsOpaque && toIsOpaque);
    return std::make_unique<TweenSource>(TweenEnd{std::move(from), byAlpha && fromIsOpaque},
                                         TweenEnd{std::move(to), byAlpha && toIsOpaque}, share, byAlpha,
                                         format == SpanFormat::Cmyk);
}

// Colours

bool CFillTween::HasAlphaChannel(const FillDrawing& drawing) const {
    return (first && first->HasAlphaChannel(drawing)) || (second && second->HasAlphaChannel(drawing));
}

const CColour* CFillTween::GetLastColour() const { return second ? GetSecond()->GetLastColour() : nullptr; }
CColour*       CFillTween::GetLastColour() { return second ? second->GetLastColour() : nullptr; }

void CFillTween::SetAlpha(BYTE alpha) {
    ForBoth([&](CFill& fill) { fill.SetAlpha(alpha); });
}

void CFillTween::Accept(CColourVisitor* visitor) {
    ForBoth([&](CFill& fill) { fill.Accept(visitor); });
}

void CFillTween::Accept(CColourReplaceVisitor*) { TC_VERIFY(false); }

std::unique_ptr<CColour> CFillTween::GetStandInColour() const {
    if (!IsComplete())
        return CFill::GetStandInColour();
    return first->GetStandInColour()->MakeTween(second->GetStandInColour().get(), GetInterpolater());
}

// Adjustments

void CFillTween::SetReColour(const CColour* colour) {
    ForBoth([&](CFill& fill) { fill.SetReColour(colour); });
}

void CFillTween::SetShade(int percent) {
    ForBoth([&](CFill& fill) { fill.SetShade(percent); });
}

void CFillTween::SetDrawMode(const CDrawMode* mode) {
    ForBoth([&](CFill& fill) { fill.SetDrawMode(mode); });
}

void CFillTween::SetColourAttributes(const CColourAttributes* attributes) {
    ForBoth([&](CFill& fill) { fill.SetColourAttributes(attributes); });
}

void CFillTween::SetTransparencyAttributes(const CTransparencyAttributes* attributes) {
    ForBoth([&](CFill& fill) { fill.SetTransparencyAttributes(attributes); });
}

void CFillTween::SetSmoothDraw(bool on) {
    ForBoth([&](CFill& fill) { fill.SetSmoothDraw(on); });
}

// Position

void CFillTween::SetControls(const T2DArrayPoint& controls) {
    if (!first || !second)
        return;
    T2DArrayPoint present;
    first->GetControls(&present);
    if (controls.size() < present.size())
        return;
    // The list holds the first fill's points, then the second's, as GetControls delivers them:
    // with 3 in the first, a list of 5 gives 3 and 2. A list shorter than the first fill's own is
    // ignored.
    const int split = int(present.size());
    first->SetControls(T2DArrayPoint(controls.data(), split));
    second->SetControls(T2DArrayPoint(controls.data() + split, int(controls.size()) - split));
}

void CFillTween::SetControls(const CFill* source) {
    const auto* other = dynamic_cast<const CFillTween*>(source);
    if (other && first)
        first->SetControls(other->GetFirst());
    if (other && second)
        second->SetControls(other->GetSecond());
}

void CFillTween::SetDefaultControls(const CRect& rect) {
    ForBoth([&](CFill& fill) { fill.SetDefaultControls(rect); });
}

void CFillTween::GetControls(T2DArrayPoint* controls) const {
    controls->clear();
    for (const CFill* fill : {GetFirst(), GetSecond()}) {
        // Each fill needs a list of its own because a tween's GetControls clears what it is given:
        // writing straight into controls, a nested second tween would wipe the first fill's
        // points.
        T2DArrayPoint own;
        if (fill)
            fill->GetControls(&own);
        controls->insert(controls->end(), own.begin(), own.end());
    }
}

void CFillTween::Transform(const T2DLtGeneral& transform) {
    ForBoth([&](CFill& fill) { fill.Transform(transform); });
    CFill::Transform(transform);
}

// Comparison and persistence

bool CFillTween::IsEqual(const CFill& fill, TCIsEqualFlag::Type flag) const {
    if (!CFill::IsEqual(fill, flag))
        return false;
    const auto& other = static_cast<const CFillTween&>(fill);
    // With one or both missing, the pointers are compared, so a missing object equals just another
    // missing one.
    const auto same = [flag](const auto& a, const auto& b) { return a && b ? a->IsEqual(*b, flag) : a == b; };
    return same(first, other.first) && same(second, other.second) &&
           (interpolater && other.interpolater ? *interpolater == *other.interpolater
                                               : interpolater == other.interpolater);
}

DWORD CFillTween::GetHash() const {
    const auto hash = [](const auto& object) { return object ? object->GetHash() : 0; };
    // Without the two different numbers, equal ends would cancel out in the xor.
    return (hash(first) + 2134351) ^ (hash(second) + 934123) ^ hash(interpolater);
}

// A file can name one fill many times, or a tween within itself. Copies end that, and their number is
// limited.
bool CFillTween::TakeLoaded(const CFill* firstRead, const CFill* secondRead) {
    // The allowance is for both fills together, and when it is exceeded the tween keeps the fills
    // it had.
    int allowed = 256;
    if (!CountDown(firstRead, allowed) || !CountDown(secondRead, allowed))
        return false;
    Set(interpolater, CloneOf(firstRead), CloneOf(secondRead));
    return true;
}

void CFillTween::Serialize(CArchive& archive) {
    int schema = 1;
    TCFF::SerializeSchema(archive, schema);
    CFill::Serialize(archive);
    if (archive.IsStoring()) {
        archive.WriteObject(first.get());
        archive.WriteObject(second.get());
        archive.WriteObject(interpolater.get());
        return;
    }
    // The order is that of writing. The fills are read into locals, which keep them alive until
    // TakeLoaded has cloned them.
    const auto firstRead  = archive.ReadShared<CFill>();
    const auto secondRead = archive.ReadShared<CFill>();
    interpolater          = archive.ReadShared<TCInterpolater>();
    if (!TakeLoaded(firstRead.get(), secondRead.get()))
        AfxThrowArchiveException(CArchiveException::badIndex);
}

bool CFillTween::GetProperties(IClassProperty* node) const {
    if (!CFill::GetProperties(node) || !CP_SaveObject(node, "first", first) ||
        !CP_SaveObject(node, "last", second))
        return false;
    PutInterpolateProperty(node, interpolater);
    return true;
}

bool CFillTween::SetProperties(IClassProperty* node) {
    CFill::SetProperties(node);
    // The locals start as the present fills, so an end that loading leaves alone is kept, as a
    // clone.
    Kernel::CPtr<CFill> firstRead = first, secondRead = second;
    CP_LoadObject(node, "first", firstRead);
    CP_LoadObject(node, "last", secondRead);
    GetInterpolateProperty(node, interpolater);
    return TakeLoaded(firstRead.get(), secondRead.get());
}

// CTransparencyTween

TOVIX_CLASS_IMPL(CTransparencyTween, CFillTween::GetThisClass(), 10)

Kernel::CPtr<CFill> CTransparencyTween::Clone() const { return Kernel::MakePtr<CTransparencyTween>(*this); }

void CTransparencyTween::Serialize(CArchive& archive) {
    TCFF::SerializeSchema(archive, 0, 0);
    CFillTween::Serialize(archive);
}

T2DDblPoint TweenPoint(const TCInterpolater* place, const T2DDblPoint& from, const T2DDblPoint& to) {
    // Both coordinates are taken at the same place: halfway from (0, 10) to (10, 30) is (5, 20).
    return {place->Between(from.x, to.x), place->Between(from.y, to.y)};
}

} // namespace TovixGDI
