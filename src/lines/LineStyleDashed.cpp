/*
 * Draws a line as dashes and gaps whose lengths are percentages of its width. The helper turns the
 * list into lengths, lets PatternWalk cut the path into numbered runs, and strokes the even ones
 * with CLineStyleSolidHelper or, on request, reports their centre lines. On a closed path it holds
 * back the dashes at the start and the end to draw them as one. The style also blends lists for
 * tweens, rounds real dash lengths to percentages, and keeps the width at 1 or more when it is
 * stored or loaded.
 */
#include "src/lines/LineStyleDashed.h"

#include "platform/common/Interpolater.h"
#include "platform/objects/Archive.h"
#include "src/lines/LineFields.h"
#include "src/lines/LineStyleSolid.h"
#include "src/lines/LineStyleSolidHelper.h"
#include "src/lines/PatternWalk.h"

#include <algorithm>
#include <numeric>

namespace TovixGDI {
namespace {

constexpr uint64_t mostPointsPerFlush = 1 << 16; // they are filled together, while they are in the cache
constexpr size_t   mostPointsPerLine  = 1 << 24; // what is left of the path then is drawn solid
constexpr size_t   mostTweenSegments  = 1 << 16;

class CLineStyleDashedHelper : CLineStyleHelper {
public:
    CLineStyleDashedHelper(const CLineStyleDashed& style, bool segmentsOnly, CLineStyleVisitor* visitor,
                           double resolution)
        : CLineStyleHelper(style, visitor, resolution), dashed(style), segmentsOnly(segmentsOnly),
          stroker(style, visitor, resolution) {}

    void Generate(const CPoint* points, int count, bool isClosed) {
        if (!Init(points, count, isClosed))
            return;
        ProcessLineEnds();

        std::vector<int> lengths(dashed.GetSegmentSpacing().size());
        for (size_t i = 0; i < lengths.size(); ++i)
            lengths[i] = dashed.GetSegmentLength(int(i));
        visitor->RestrictOutput(GetRestriction(lengths));

        // If no entry has a length, there is no pattern to walk and the path is drawn unbroken.
        if (std::ranges::any_of(lengths, [](int length) { return length > 0; }))
            Walk(std::move(lengths));
        else
            Emit(path, closed);
        visitor->Flush();
    }

private:
    // A fifth of the width or of the shortest dash, whichever is less: width 100 with dashes of
    // 300 and 50 gives 10. Gaps, at the odd places, do not count.
    int GetRestriction(const std::vector<int>& lengths) const {
        double shortest = style.GetWidth();
        for (size_t i = 0; i < lengths.size(); i += 2)
            shortest = std::min<double>(shortest, lengths[i]);
        return ToInt(shortest * 0.2);
    }

    void Walk(std::vector<int> lengths) {
        // A zero entry takes up one unit from here on. Later checks for dots therefore ask the
        // style's own list, where the zero can still be seen.
        for (int& length : lengths)
            length = std::max(length, 1);
        // Dashes and gaps take turns, so an odd list swaps them in its second round.
        if (const size_t count = lengths.size(); count % 2 != 0) {
            // The list {3, 1, 2} becomes {3, 1, 2, 3, 1, 2}: dashes of 3, 2, 1 and gaps of 1, 3,
            // 2. SetDotsApart needs the even count, as it looks at the gap behind each dash.
            lengths.resize(2 * count);
            std::copy_n(lengths.begin(), count, lengths.begin() + count);
        }
        SetDotsApart(lengths);
        const double sides = std::abs(style.GetInnerWidthScalar()) + std::abs(style.GetOuterWidthScalar());

        // The limit in points is divided by the points of a cap to get one in runs, so rounder
        // caps allow fewer dashes before the rest is drawn solid.
        const PatternWalk walk{.lengths     = std::move(lengths),
                               .snap        = true,
                               .mostRuns    = mostPointsPerLine / stroker.GetPointsPerCap(),
                               .visibleArea = visitor->GetVisibleArea(),
                               .reach       = std::abs(style.GetWidth()) * (sides + 1)};

        // Counted in dashes, which are half the runs. With 16 points per cap a batch is 4096
        // dashes, and run 8192 begins the second.
        const uint64_t dashesPerFlush = mostPointsPerFlush / stroker.GetPointsPerCap();
        uint64_t       batch          = 0;
        uint64_t       lastNumber     = 0;
        T2DArrayPoint  first, last; // of a closed path; they are one where the last ends at the path's start
        auto           rest = walk.Run(path, [&](uint64_t number, std::span<const CPoint> run) {
            // Noted for gaps too: it stays 0 only if the first dash took up the whole path.
            lastNumber = number;
            // A run that ended at the path's start was taken for the last, but another one has
            // come, so it is drawn by itself. This must happen before the return for gaps, or that
            // dash would be lost.
            Emit(last); // it only passed there
            last.clear();
            if (number % 2 != 0 || IsNothing(number))
                return;
            if (const uint64_t due = number / 2 / dashesPerFlush; due != batch) {
                visitor->Flush();
                batch = due;
            }
            // Held back until the end of the path shows whether a dash runs into it.
            if (closed && number == 0)
                first.assign(run.begin(), run.end());
            else if (closed && run.back() == path.back())
                last.assign(run.begin(), run.end());
            else
                Emit(run);
        });
        // The walk stopped at its limit. The remainder takes the place of the last dash, so on a
        // closed path it still joins the first; a dash already waiting there is drawn before it is
        // overwritten.
        if (!rest.empty()) {
            visitor->WarnOfUnfinishedLine();
            Emit(last);
            last = std::move(rest);
        }
        // Nothing ends at the start of the path, so the first dash stands alone. If it was the
        // only run, it goes all the way round and is closed, without caps in the middle of the
        // line.
        if (last.empty())
            return Emit(first, lastNumber == 0); // a dash can be longer than the path
        // The first point is left out because the last dash already ends on it.
        if (!first.empty())
            last.insert(last.end(), first.begin() + 1, first.end());
        Emit(last);
    }

    // Square dots turn with the path, and those of an aligned line lie straight beside it. So they take as
    // much of it from their gaps as shows its direction.
    void SetDotsApart(std::vector<int>& lengths) const {
        const CWordArray& spacing   = dashed.GetSegmentSpacing();
        const int         shortest  = ToInt(std::abs(style.GetWidth()) / 64);
        const bool        isCentred = style.GetInnerWidthScalar() == style.GetOuterWidthScalar();
        if (segmentsOnly || (isCentred && style.GetLineCap() != CLineStyle::Extended))
            return;
        for (size_t i = 0; i < lengths.size(); i += 2)
            if (spacing[i % spacing.size()] == 0 && lengths[i + 1] > 2 * shortest && shortest > lengths[i]) {
                // What the dot gains its gap loses, so the period stays. At width 640 a dot of 1
                // and a gap of 640 become 10 and 631.
                lengths[i + 1] -= shortest - lengths[i];
                lengths[i] = shortest;
            }
    }

    // A dash of no length is what its caps are, and flat ones are nothing.
    bool IsNothing(uint64_t number) const {
        const CWordArray& spacing = dashed.GetSegmentSpacing();
        // Numbers go on counting from period to period. The remainder by the style's own count
        // also fits an odd list, whose second round has the same entries.
        return !segmentsOnly && style.GetLineCap() == CLineStyle::Flat &&
               spacing[number % spacing.size()] == 0;
    }

    void Emit(std::span<const CPoint> dash, bool isClosed = false) {
        // Centre lines have no caps to show a dash without extent, so one whose points all
        // coincide is dropped.
        if (!segmentsOnly) {
            stroker.GenerateSegment(dash, isClosed);
        } else if (std::ranges::adjacent_find(dash, std::not_equal_to()) != dash.end()) {
            const std::span<const CPoint> straight = stroker.Straighten(dash);
            T2DOutline                    centreLine;
            centreLine.Add(T2DArrayPoint(straight.data(), int(straight.size())), false);
            visitor->VisitOutline(centreLine);
        }
    }

    const CLineStyleDashed& dashed;
    const bool              segmentsOnly;
    CLineStyleSolidHelper   stroker;
};

// Collects the centre lines that the helper emits for GetDashes. Each outline holds a single open
// polygon, hence GetAt(0).
class MiddleLines final : public CLineStyleVisitor {
public:
    void AddInnerPoint(const CPoint&) override {}
    void AddOuterPoint(const CPoint&) override {}
    void VisitObject(const T2DLtGeneral&, const CChain&, int) override {}
    void VisitOutline(const T2DOutline& dash) override { dashes += dash.GetAt(0); }

    T2DPolyPolygon dashes;
};

// Both lists repeat until they end together. An empty one counts as zeros.
CWordArray TweenSegments(const CWordArray& from, const CWordArray& to, const TCInterpolater& at) {
    const auto value = [](const CWordArray& list, size_t i) {
        return list.empty() ? 0 : int(list[i % list.size()]);
    };
    // Lists of 2 and 3 entries blend into 6. The least common multiple is 0 if a list is empty, so
    // the result is made at least as long as the longer list; that also holds where the limit cuts
    // the multiple short.
    const size_t together = std::min(std::lcm(from.size(), to.size()), mostTweenSegments);

    CWordArray tween(std::max({together, from.size(), to.size()}));
    for (size_t i = 0; i < tween.size(); ++i)
        tween[i] = WORD(at.Between(value(from, i), value(to, i)));
    return tween;
}

} // namespace

template class PatternLineStyle<CLineStyleDashed>;

TOVIX_CLASS_IMPL(CLineStyleDashed, CLineStyle::GetThisClass(), 1)

const TovixFields::List<CLineStyleDashed>& CLineStyleDashed::Fields() {
    static const TovixFields::List<CLineStyleDashed> list{
        TovixFields::Field(&CLineStyleDashed::segments, "DotSegments")
            .Always()
            .KeptIfAbsent()
            .Mask(Mask_Pattern)};
    return list;
}

Kernel::CPtr<CLineStyle> CLineStyleDashed::MakeTween(const CLineStyle&     other,
                                                     const TCInterpolater& at) const {
    // Asked first, because a solid line has no list to blend with.
    if (other.IsSolid())
        return MakeTweenToSolid(other, at);

    Kernel::CPtr<CLineStyle> tween = CLineStyle::MakeTween(other, at);
    // With a style of another kind there is no second list, and the pattern is left as the base
    // class made it.
    if (const auto* dashed = dynamic_cast<const CLineStyleDashed*>(&other))
        static_cast<CLineStyleDashed&>(*tween).segments = TweenSegments(segments, dashed->segments, at);
    return tween;
}

// The gaps close while the period stays.
Kernel::CPtr<CLineStyle> CLineStyleDashed::MakeTweenToSolid(const CLineStyle&     solid,
                                                            const TCInterpolater& at) const {
    CLineStyleDashed gapless;
    gapless.SetMasked(solid, ~Mask_MultiStyle);
    // The list {200, 100} is blended with {300, 0}: halfway it is {250, 50}, which still adds up
    // to 300. A dash without a gap behind it counts as having one of 0.
    for (size_t i = 0; i < segments.size(); i += 2) {
        const WORD gap = i + 1 < segments.size() ? segments[i + 1] : 0;
        gapless.segments.push_back(WORD(segments[i] + gap));
        gapless.segments.push_back(0);
    }
    return MakeTween(gapless, at);
}

void CLineStyleDashed::SetSegmentSpacing(const int* first, const int* pastLast) {
    segments.assign(first, pastLast);
}

// Rounds a pattern to whole percentages. As a rounded period drifts away from the real one, the
// pattern is written out several times if that brings the average closer, within eight entries.
// With periods of 2.5 from {1.25, 1.25}, one round is off by 0.5 and two are exact, giving {1, 2,
// 1, 1}.
CWordArray CLineStyleDashed::GetPercents(std::span<const double> dashes, double percentsPerUnit) {
    constexpr size_t longest  = 8;
    constexpr double noise    = 1e-6;
    const double     period   = std::accumulate(dashes.begin(), dashes.end(), 0.0) * percentsPerUnit;
    const auto       getDrift = [&](size_t rounds) {
        return std::abs(std::remainder(double(rounds) * period, 1)) / double(rounds);
    };
    size_t rounds = 1;
    for (size_t more = 2; !dashes.empty() && more * dashes.size() <= longest; ++more)
        if (getDrift(more) + noise < getDrift(rounds))
            rounds = more;

    CWordArray percents;
    double     end = 0;
    // The ends are rounded, not the lengths, so errors do not add up along the list.
    for (size_t i = 0; i < rounds * dashes.size(); ++i) {
        const double start = std::round(end);
        end += dashes[i % dashes.size()] * percentsPerUnit;
        percents.push_back(Clamp<WORD>(std::round(end) - start));
    }
    return percents;
}

void CLineStyleDashed::SetDefaultSegments() { segments.insert(segments.end(), {100, 100}); }

// An entry of 150 at width 40 is 60 long. An index outside the list throws.
int CLineStyleDashed::GetSegmentLength(int index) const {
    return RoundHalfUp(segments.at(index) * GetWidth() / 100);
}

bool CLineStyleDashed::HasDots() const { // an odd list swaps dashes and gaps
    for (size_t i = 0; i < segments.size(); i += 1 + (segments.size() % 2 == 0))
        if (segments[i] == 0)
            return true;
    return false;
}

void CLineStyleDashed::Generate(const CPoint* points, int count, bool closed, CLineStyleVisitor* visitor,
                                double resolution) const {
    CLineStyleDashedHelper(*this, segmentsOnly, visitor, resolution).Generate(points, count, closed);
}

T2DPolyPolygon CLineStyleDashed::GetDashes(const T2DArrayPoint& points, const std::vector<int>& counts,
                                           bool closed, double resolution) const {
    // A copy is changed, so this style keeps its line ends and multi style, which would otherwise
    // add to or alter the centre lines.
    CLineStyleDashed style(*this);
    style.SetGenerateSegmentsOnly(true);
    style.SetLineEnd(Mask_StartLineEnd | Mask_FinishLineEnd, LineEnd::None);
    style.SetMultiStyle(Multi_None);
    MiddleLines lines;
    style.Generate(points, counts, closed, &lines, resolution);
    return std::move(lines.dashes);
}

// That of the unbroken line, which costs the same however fine the pattern is
TCRect CLineStyleDashed::GetBBox(const CPoint* points, int count, bool closed) const {
    CLineStyleSolid solid;
    solid.SetMasked(*this, ~DWORD(0));
    // The taper is handed over separately from the masked attributes, as null if there is none.
    solid.SetTaper(GetTaper() ? GetTaper()->data() : nullptr);
    return solid.GetBBox(points, count, closed);
}

// The pattern is measured in widths: a stored one never has less than a unit to go by.
void CLineStyleDashed::RaiseThinWidth() {
    // Written as a negation so that a width that is not a number is raised too.
    if (!(GetWidth() > 1))
        SetWidth(1);
}

void CLineStyleDashed::Serialize(CArchive& archive) {
    int schema = 1;
    TCFF::SerializeSchema(archive, schema);
    CLineStyle::Serialize(archive);
    // Follows the base class, which handles the width. It also runs when storing, so saving a
    // thinner line widens the style itself.
    RaiseThinWidth();
    if (schema < 1)
        return;

    if (archive.IsStoring())
        archive << int32_t(segments.size());
    else
        segments.resize(archive.ReadCount(sizeof(int32_t)));
    // Entries take 32 bits in the archive though they are WORDs in memory, which is why ReadCount
    // is given that size.
    for (WORD& segment : segments)
        TCFF::SerializeAsDWord(archive, segment);
}

bool CLineStyleDashed::SetProperties(IClassProperty* node) {
    const bool loaded = PatternLineStyle::SetProperties(node);
    RaiseThinWidth();
    return loaded;
}

} // namespace TovixGDI
