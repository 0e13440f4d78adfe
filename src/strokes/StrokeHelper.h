#pragma once

#include "src/strokes/StrokeVisitor.h"

namespace TovixGDI {

class CLineStyleStroke;
class CStrokeVisitor_Sprayed;

struct CStrokeHelper_Vertex {
    double x = 0, y = 0; // transformed
    double t = 0;        // the length of the path so far, in its own units

    T2DDblPoint GetPoint() const { return {x, y}; }
};

// Walks a path and reports it to a stroke visitor, with a cross-section wherever the texture jumps or the
// pressure curve bends. Style and profile, which may be null, are borrowed.
class CStrokeHelper {
public:
    CStrokeHelper(const CLineStyleStroke&, const T2DLtGeneral&, const CPoint*, int count, bool closed,
                  const CPressureProfile*);
    virtual ~CStrokeHelper() = default;

    void Generate(CStrokeVisitor&, double resolution) const;

    // Half widths: after the transform, and in the path's own units
    double GetDestWidth() const { return destWidth; }
    double GetSourceWidth() const { return sourceWidth; }
    double GetCurveChordLength() const { return length; }

    double GetNextCurvePoint(int index, double) const {
        return size_t(index) < vertices.size() ? vertices[index].t : 1;
    }

    double GetNextPressurePoint(int, double) const; // a mistake: the pressure is the visitor's

    // One vertex on; beyond the last, `next` is null.
    void IncrementCurvePointers(int& index, const CStrokeHelper_Vertex*& previous,
                                const CStrokeHelper_Vertex*& current,
                                const CStrokeHelper_Vertex*& next) const;

    static void Interpolate(T2DDblPoint& out, const T2DDblPoint& a, const T2DDblPoint& b, double f) {
        out = PointBetween(a, b, f);
    }
    static void Interpolate(T2DDblPoint& out, const T2DDblPoint& from, const T2DDblSize& step, double f) {
        out = {from.x + step.cx * f, from.y + step.cy * f};
    }

protected:
    void StrokeStart(CStrokeVisitor&) const;
    void StrokeMiddle(CStrokeVisitor&) const;
    void StrokeEnd(CStrokeVisitor&) const;

private:
    bool       HasMiddle() const;
    T2DDblSize GetNormal(size_t segmentEnd, double halfWidth) const;
    void       AddPoint(CStrokeVisitor&, size_t segmentEnd, double position, double texBefore,
                        double texAfter) const;
    double     GetTurn(size_t vertex, size_t next) const;
    void       AddJoin(CStrokeVisitor&, size_t vertex, double tex) const;

    const CLineStyleStroke&           style;
    const CPressureProfile*           profile;
    double                            sourceWidth, destWidth, length = 0;
    std::vector<CStrokeHelper_Vertex> vertices; // no two neighbours in one place
    bool                              closed;   // the last is where the first is
};

// Hands a whole path to a sprayed visitor. Style, points and profile are borrowed.
class CStrokeHelperSprayed {
public:
    CStrokeHelperSprayed(const CLineStyleStroke& style, const T2DLtGeneral& transform, const CPoint* points,
                         int count, bool closed, double flow, const CPressureProfile* profile)
        : style(&style), transform(transform), points(points), count(count), closed(closed), flow(flow),
          profile(profile) {}
    virtual ~CStrokeHelperSprayed() = default;

    void Generate(CStrokeVisitor_Sprayed&, const CRect* clip) const;

private:
    const CLineStyleStroke* style;
    T2DLtGeneral            transform;
    const CPoint*           points;
    int                     count;
    bool                    closed;
    double                  flow;
    const CPressureProfile* profile;
};

} // namespace TovixGDI
