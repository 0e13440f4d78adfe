#pragma once

#include "src/lines/LineStyleVisitor.h"

namespace TovixGDI {

// Joins the two edges of each piece into a polygon, to be filled by winding. The edges of a double line
// become thin lines of their own.
class CObjectsLineVisitor : public CLineStyleVisitor {
public:
    CObjectsLineVisitor()                                      = default;
    CObjectsLineVisitor(const CObjectsLineVisitor&)            = delete;
    CObjectsLineVisitor& operator=(const CObjectsLineVisitor&) = delete;
    virtual ~CObjectsLineVisitor()                             = default;

    void AddInnerPoint(const CPoint& point) override { inner.push_back(point); }
    void AddOuterPoint(const CPoint& point) override { outer.push_back(point); }
    void ExpectPoints(size_t) override;
    void ClosePolygon(bool closed) override;

    void RestrictOutput(int shortestPiece) override { restriction = shortestPiece; }
    void OuterLine(int width) override { outerLineWidth = width; }
    void InnerLine(int width) override { innerLineWidth = width; }
    void SetJoin(CLineStyle::JoinStyle value, double) override { join = value; }
    void SetLineCap(CLineStyle::LineCap value) override { cap = value; }
    void SetResolution(double value) override { resolution = value; }
    void LimitTo(Limit) override;
    void SetTurn(Turn) override;
    void BeginRims(Limit, Turn) override;
    void EndRims() override;

    // A closed polygon. The visitor may take the points away.
    virtual void VisitPolygon(T2DArrayPoint&&) = 0;

    virtual T2DLtGeneral GetRasterTransform() const { return {}; }

protected:
    // One of the lines of a double line, along its middle
    virtual void GenerateMultipleLine(const T2DArrayPoint&, int width, bool closed);

    // The first polygon, often the only one, is not copied.
    static void Append(T2DPolyPolygon& to, T2DArrayPoint&& polygon);

    bool                  IsLimited() const { return !limit.area.IsEmpty(); }
    const T2DPolyPolygon& GetLimit() const { return limit.area; }
    bool                  HasMoreRims() const { return inRims; } // what has come waits for them

    // What has come for one line, all at once. False: it would take too long, and the line is as it was.
    bool CutToLimit(T2DPolyPolygon&);

private:
    void GenerateSingleLine();
    void GenerateMultipleLines(bool closed);
    void GenerateRims();

    T2DArrayPoint         inner, outer;
    T2DPolyPolygon        innerRims, outerRims; // both edges of a double line round a shape
    int                   restriction    = 0;
    int                   outerLineWidth = 0;
    int                   innerLineWidth = 0;
    CLineStyle::JoinStyle join           = CLineStyle::Join_Direct;
    CLineStyle::LineCap   cap            = CLineStyle::Flat;
    double                resolution     = 0;
    Limit                 limit;
    T2DPolyPolygon        outerLines; // that have a limit of their own
    bool                  isOuterLine = false;
    Turn                  turn        = Turn::Unknown;
    bool                  inRims      = false;
};

} // namespace TovixGDI
