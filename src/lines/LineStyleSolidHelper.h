#pragma once

#include "src/lines/LineStyleHelper.h"
#include "src/lines/Step.h"

namespace TovixGDI {

// The stroker: turns a path into the inner and the outer edge of its line, with caps and joins.
// It allocates nothing, but for the rare piece whose ends it straightens.
class CLineStyleSolidHelper : CLineStyleHelper {
public:
    CLineStyleSolidHelper(const CLineStyle&, CLineStyleVisitor*, double resolution);

    // A whole line: offset, line ends, outline, Flush
    void Generate(const CPoint*, int count, bool isClosed);
    void GenerateCalligraphic(const CPoint*, int count, bool isClosed, T2DDblSize nibOffset);

    // One piece of a longer line, just as it is given, and no Flush; may be called again and again. A closed
    // piece repeats its first point.
    void GenerateSegment(std::span<const CPoint>, bool isClosed = false);

    // The points that such an open piece really follows; until the next call
    std::span<const CPoint> Straighten(std::span<const CPoint>);

    int GetPointsPerCap() const { return HasRoundCaps() ? 2 * quarterSteps + 4 : 4; }

private:
    enum class Side { Inner, Outer };

    // One straight stretch of the path and the corners of its rectangle
    struct Segment {
        CPoint from, to;
        Step   step, unit;
        CPoint innerStart, innerEnd, outerStart, outerEnd;

        double share = 0.5; // of its length, for each of its corners

        CPoint Start(Side side) const { return side == Side::Inner ? innerStart : outerStart; }
        CPoint End(Side side) const { return side == Side::Inner ? innerEnd : outerEnd; }
    };

    bool    Outline(); // false: the path has no two distinct points
    void    OutlineEdges();
    void    Trace(std::span<const CPoint>); // both edges of what has two distinct points
    void    SetUpVisitor();
    void    KeepSeen();
    void    StraightenEnds();
    Segment MakeSegment(CPoint from, CPoint to) const;
    void    Add(Side, CPoint);

    std::span<const CPoint> PullEnds(std::span<const CPoint>, const CLineStyle::Taper&, bool isInner);

    bool HasThinLines() const { return !nib && !style.IsMultiStyleNone(); }
    bool HasCaps() const { return !nib && style.IsMultiStyleNone(); }
    bool HasRoundCaps() const;
    void StartCap(const Segment&);
    void EndCap(const Segment&);
    void RoundCap(CPoint inner, CPoint outer, Step unit, Step from);

    void Join(const Segment& before, const Segment& after);
    void DirectJoin(const Segment& before, const Segment& after);
    void RoundJoin(const Segment& before, const Segment& after);
    void NibJoin(const Segment& before, const Segment& after);
    void Arc(Side, CPoint centre, Step from, double angle);
    int  GetArcSteps(double angle) const;

    const double width, innerWidth, outerWidth;
    int          stepsByWidth    = 0; // to a quarter circle: as the width in resolutions asks,
    double       stepsByFlatness = 0; // as it takes to look round,
    int          quarterSteps    = 2; // and as caps have
    Step         capTurn;             // cosine and sine of one such step

    std::optional<Step>              nib; // from one tip to the other
    std::optional<CLineStyle::Taper> taper;
    T2DArrayPoint                    straightened;
};

} // namespace TovixGDI
