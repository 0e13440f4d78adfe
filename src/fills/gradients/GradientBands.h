// Gradients as polygons of one colour each, for devices that have nothing better. The bands overlap so that
// no gap can open between them: they are to be painted from the last to the first.
#pragma once

#include "src/fills/Fill.h"
#include "src/fills/gradients/ColourIntPairs.h"

namespace TovixGDI {

class CClipHelper {
public:
    virtual ~CClipHelper() = default;

    // Appends a polygon and a colour for each band. The number of steps is made even, and at least 2.
    void Run(const ColourIntPairs& processed, const CFill::BandRequest&, T2DOutline*, BandColours&);

protected:
    virtual void Generate() = 0;
    virtual void BuildColourTable() { table = MakeTable(steps); }

    std::vector<DWORD> MakeTable(int count) const;
    int                LastOfRun(int first) const; // of equal entries

    // From here on bands are given, and the bounds are, in the frame that the transform leads into.
    void WorkIn(const T2DLtGeneral&);

    void AddBand(const T2DArrayPoint&, int entry);
    void AddBandIfInBounds(const T2DArrayPoint&, int entry);

    int GetReach(CPoint from) const; // a radius that takes in all of the bounds

    int                steps = 0;
    std::vector<DWORD> table;
    CRect              bounds;

private:
    const ColourIntPairs*         stops = nullptr;
    bool                          cmyk  = false;
    std::optional<T2DPolyPolygon> clip;
    T2DLtGeneral                  back;
    T2DOutline*                   outline = nullptr;
    BandColours*                  colours = nullptr;
};

// Strips. Repeated too finely for strips, it makes none.
class CLinearClipHelper : public CClipHelper {
public:
    CLinearClipHelper(CPoint from, CPoint to, bool repeat = false) : start(from), end(to), repeat(repeat) {}

private:
    struct Strip {
        int64_t right;
        int     entry;
    };

    void Generate() override;
    void AddStrips(int64_t first, int64_t last);
    void AddStrip(int64_t left, const Strip&);

    CPoint             start, end;
    bool               repeat;
    std::vector<Strip> strips; // from the left
};

// Sectors, from the first colour to the last and back
class CConicalClipHelper : public CClipHelper {
public:
    CConicalClipHelper(CPoint apex, CPoint direction) : centre(apex), radius(direction) {}

private:
    void Generate() override;
    void BuildColourTable() override;
    void AddSectors(CPoint apex, int entries); // of so many entries each

    CPoint centre, radius;
};

// Ever larger copies of one shape, and last a square behind everything
class NestedClipHelper : public CClipHelper {
public:
    NestedClipHelper(CPoint middle, CPoint first, CPoint second)
        : centre(middle), radius1(first), radius2(second) {}

protected:
    virtual T2DArrayPoint MakeShape(int reach) const = 0;
    T2DArrayPoint         MakeSquare(int reach) const;

    CPoint centre;

private:
    void Generate() override;

    CPoint radius1, radius2;
};

class CEllipseClipHelper : public NestedClipHelper {
public:
    using NestedClipHelper::NestedClipHelper;

private:
    T2DArrayPoint MakeShape(int reach) const override;
};

class CSquareClipHelper : public NestedClipHelper {
public:
    using NestedClipHelper::NestedClipHelper;

private:
    T2DArrayPoint MakeShape(int reach) const override { return MakeSquare(reach); }
};

} // namespace TovixGDI
