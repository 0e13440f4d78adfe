/*
 * Lays copies of a chain's objects along a path and hands them to the visitor one by one, each
 * with its own transform. The helper walks the path by distance, places one or more dabs at each
 * stop, and carries scale, rotation, index and random sequence from object to object, so the order
 * of its calls decides the picture. The style owns the chain and keeps the height measured from
 * it; the line's width divided by that height gives the factor for sizes, offsets and spacing.
 * Whatever replaces or changes the chain must therefore measure it again.
 */
#include "src/lines/LineStyleChain.h"

#include "platform/base/Verify.h"
#include "src/lines/LineFields.h"
#include "src/lines/LineStyleHelper.h"
#include "src/lines/Step.h"

#include <algorithm>
#include <iterator>
#include <utility>
#include <vector>

namespace TovixGDI {
namespace {

constexpr int mostObjectsPerLine = 100'000;
constexpr int fullTurn           = 36000;

class CLineStyleChainHelper : CLineStyleHelper {
public:
    CLineStyleChainHelper(const CLineStyleChain& style, CLineStyleVisitor* visitor, double resolution)
        : CLineStyleHelper(style, visitor, resolution), chain(*style.GetChain()), size(chain.GetSize()),
          factor(style.GetChainWidth() > 0 ? style.GetWidth() / style.GetChainWidth() : 1),
          scale(chain.GetScale()), random(chain.GetSeed()) {}

    void Generate(const CPoint* points, int count, bool isClosed) {
        if (!Init(points, count, isClosed))
            return;
        ProcessLineEnds();

        const double spacing = factor * chain.GetSpacing();
        // Walk needs a positive spacing to get ahead, and GetNextIndex divides by the size.
        if (size >= 1 && chain.GetDabs() >= 1 && spacing > 0 && IsFinite(spacing))
            Walk(spacing);
        if (unfinished)
            visitor->WarnOfUnfinishedLine();
    }

private:
    // Objects lie on the path, equally far from each other along it, however finely it is divided. Each has
    // the direction from the one before it, or from the corner behind that.
    void Walk(double spacing) {
        // Without repeated points no edge has length zero, so the walk can divide by the length.
        std::vector<CPoint> points;
        std::ranges::unique_copy(path, std::back_inserter(points));
        const auto edgeTo   = [&](size_t i) { return Step::Between(points[i - 1], points[i]); };
        const auto isCorner = [&](size_t i) {
            return i + 1 < points.size() && !IsSmooth(edgeTo(i), edgeTo(i + 1));
        };
        // Measures from point i and stops as soon as one spacing is reached, so long sides are not
        // followed to their end.
        const auto isLongSide = [&](size_t i) { // up to the next corner; ragged lines have short ones
            double length = 0;
            do
                length += edgeTo(++i).Length();
            while (length < spacing && i + 1 < points.size() && !isCorner(i));
            return length >= spacing;
        };

        CPoint from       = points.front();
        bool   isAtCorner = true;
        double travelled  = spacing; // since the last placement: the first is due at once
        for (size_t i = 1; i < points.size() && !unfinished; ++i) {
            const Step   edge   = edgeTo(i);
            const double length = edge.Length();
            if (i > 1) {
                // Counts what the curve has beyond its straight edges, so that a coarser division
                // does not shift the objects.
                travelled += GetArcBeyond(edgeTo(i - 1), edge);
                // A corner becomes the new origin for directions if an object was placed since the
                // last corner, or if the side ahead is at least one spacing long. Otherwise the
                // older origin stays, and a ragged stretch does not turn the objects with each
                // tiny side.
                if (isCorner(i - 1) && (!std::exchange(isAtCorner, true) || isLongSide(i - 1)))
                    from = points[i - 1];
            }
            // One at a corner lies as the side before it does, also where another output has it slightly
            // later.
            const double reach = isCorner(i) ? length + spacing / 100 : length;
            // With spacing 10 and a first edge of 25, objects lie at 0, 10 and 20. Travelled goes
            // from 10 to -20 meanwhile; adding the edge leaves 5, so the next object comes 5 into
            // the following edge.
            for (; travelled + reach >= spacing && !unfinished; travelled -= spacing) {
                const Step   along = edge / length * (spacing - travelled);
                const CPoint at    = along.From(points[i - 1]);
                const Step   chord = Step::Between(from, at);
                // The first object lies on its origin, and so short a chord has no usable
                // direction: the edge gives it instead.
                PlaceDabs(points[i - 1], along,
                          chord.Length() > spacing / 100 ? chord / chord.Length() : edge / length);
                from       = at;
                isAtCorner = false;
            }
            travelled += length;
        }
    }

    // The side is chosen anew for each dab, before Place picks the object. With random sides and
    // random order both draw from one sequence, so swapping these steps would change existing
    // drawings.
    void PlaceDabs(CPoint from, Step along, Step unit) {
        const Step    left = -unit.Inward() * (factor * chain.GetOffset());
        const TCAngle direction =
            chain.IsFollowPath() ? TCAngle::FromRadians(std::atan2(-unit.y, unit.x)) : 0;
        for (int dab = 0; dab < chain.GetDabs() && !unfinished; ++dab)
            Place((IsNextLeft() ? along + left : along - left).From(from), direction);
    }

    void Place(CPoint at, TCAngle direction) {
        // Set by the object after the last one allowed, so a line with exactly that many counts as
        // finished.
        if ((unfinished = placed == mostObjectsPerLine))
            return;
        TCAngle angle = direction.Get() + rotation + chain.GetRotation().Get() % fullTurn;
        angle.Normalise();
        index = GetNextIndex(angle);

        // An object whose scale has outgrown a double is not drawn but still counts, so the walk
        // reaches its limit.
        if (IsFinite(factor * scale))
            visitor->VisitObject(T2DLtScale(factor * scale) + T2DLtRotate(angle) + T2DLtTranslate(at.x, at.y),
                                 chain, index);
        scale *= chain.GetScaleIncrement();
        rotation = (rotation + chain.GetRotationIncrement().Get() % fullTurn) % fullTurn;
        ++placed;
    }

    bool IsNextLeft() {
        switch (chain.GetOffsetType()) {
        case DlOffset::Left:
            return true;
        case DlOffset::Alternate:
            return placed % 2 == 0;
        case DlOffset::Random:
            return random() & 0x100;
        default:
            return false;
        }
    }

    int GetNextIndex(TCAngle angle) {
        switch (chain.GetOrderType()) {
        case DlOrder::Random:
            // A draw of 32767 would give size itself, one past the last object.
            return std::min(int(random() / 32767.0 * size), size - 1);
        case DlOrder::Directional:
            // Needs the normalised angle, below a full turn: of 8 objects, 9000 picks index 2. The
            // product is taken in 64 bits, as a large chain would overflow an int.
            return int(int64_t(size) * angle.Get() / fullTurn);
        default:
            TC_VERIFY(chain.GetOrderType() == DlOrder::Sequential);
            return (index + 1) % size;
        }
    }

    const CChain& chain;
    const int     size;
    const double  factor; // from the chain's own size to the line's
    double        scale;
    TCRandom      random; // one sequence for sides and order
    int           rotation   = 0;
    // One before the first, so that sequential order begins with object 0.
    int           index      = -1;
    int           placed     = 0;
    bool          unfinished = false;
};

} // namespace

template class PatternLineStyle<CLineStyleChain>;

TOVIX_CLASS_IMPL(CLineStyleChain, CLineStyle::GetThisClass(), 1)

const TovixFields::List<CLineStyleChain>& CLineStyleChain::Fields() {
    static const TovixFields::List<CLineStyleChain> list{
        ObjectField(&CLineStyleChain::chain, "Chain").Mask(Mask_Pattern),
        TovixFields::Field(&CLineStyleChain::chainWidth).Mask(Mask_Pattern)};
    return list;
}

// The width of 1 is a placeholder until SetChain has measured the chain.
CLineStyleChain::CLineStyleChain(const CChain* given) : PatternLineStyle(1) { SetChain(given, true); }

CLineStyleChain::CLineStyleChain(double width, const CChain* given) : PatternLineStyle(width) {
    SetChain(given, false);
}

CLineStyleChain::CLineStyleChain(const CLineStyleChain& other) : IPropHandler(), PatternLineStyle(other) {
    Fields().Copy(*this, other);
}

void CLineStyleChain::SetChain(const CChain* given, bool setWidth) {
    SetChainPrivate(given);
    SetChainWidth();
    if (setWidth)
        SetWidth(chainWidth);
}

void CLineStyleChain::SetChainPrivate(const CChain* given) {
    // The clone is made before the old chain is released, so a style can be given its own chain.
    chain = given ? given->BaseClone() : std::make_unique<CChain>();
}

// That of its objects alone: line ends have a height of their own.
void CLineStyleChain::SetChainWidth() {
    int height = 0;
    // Also ends the recursion: the constructor of bare comes back here with a chain that has no
    // objects. For the same reason bare gets its chain by SetChainPrivate, which does not measure.
    if (chain->GetSize() != 0) {
        CLineStyleChain bare;
        bare.SetChainPrivate(chain.get());
        bare.chainWidth       = -1; // objects are then placed at their own size
        const CPoint sample[] = {{0, 0}, {chain->GetSampleLength(), 0}};
        height                = bare.GetBBox(sample, 2, false).Height();
    }
    // At least 1, since GetReach and the helper's factor divide by it.
    chainWidth = std::max(height, 1);
}

void CLineStyleChain::Transform(const T2DLtGeneral& transform) {
    CLineStyle::Transform(transform);
    if (IsScalable()) {
        chain->Transform(transform);
        SetChainWidth();
    }
}

void CLineStyleChain::Generate(const CPoint* points, int count, bool closed, CLineStyleVisitor* visitor,
                               double resolution) const {
    CLineStyleChainHelper(*this, visitor, resolution).Generate(points, count, closed);
}

double CLineStyleChain::GetReach() const {
    double radius = 0;
    // The furthest corner counts, not the height, because an object may be turned to any angle. A
    // radius of 30 at scale 1 and an offset of 10 reach 40; a line twice as wide as the chain
    // reaches 80.
    for (int index = 0; index < chain->GetSize(); ++index)
        radius = std::max(radius, GetFurthestCorner(chain->GetVisibleBox({}, index)));
    const double atOwnSize = radius * std::abs(chain->GetScale()) + std::abs(double(chain->GetOffset()));
    return std::max(CLineStyle::GetReach(), atOwnSize * std::abs(GetWidth()) / chainWidth);
}

void CLineStyleChain::Serialize(CArchive& archive) {
    TCFF::SerializeSchema(archive, 1, 1);
    CLineStyle::Serialize(archive);
    if (archive.IsStoring()) {
        archive.WriteOwned(chain.get());
        return;
    }
    // An archive without a chain gives an empty one, which keeps the pointer from being null. The
    // height is not stored, so it is measured after reading.
    std::unique_ptr<CChain> read = archive.ReadOwned<CChain>();
    chain                        = read ? std::move(read) : std::make_unique<CChain>();
    SetChainWidth();
}

bool CLineStyleChain::SetProperties(IClassProperty* node) {
    if (!PatternLineStyle::SetProperties(node))
        return false;
    SetChainWidth();
    return true;
}

} // namespace TovixGDI
