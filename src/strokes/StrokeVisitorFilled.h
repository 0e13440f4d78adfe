#pragma once

#include "src/strokes/StrokeVisitor.h"

namespace TovixGDI {

// Tiles a stroke with texture polygons, in two strips that meet on the centre line. An upper polygon is
// (centre, edge, edge', centre') with v from 0.5 to 1, a lower one (edge, centre, centre', edge') with v from
// 0 to 0.5. Joins add triangles. Until the end cap the last two polygons are an open pair, which the next
// report closes; the cap marks the edges that are soft.
class CStrokeVisitor_Filled : public CStrokeVisitor {
public:
    CStrokeVisitor_Filled(IDrawingLineRenderer* renderer, const CStroke& stroke, bool = false)
        : CStrokeVisitor(renderer, stroke) {}

    void AddCap(const CLineStyle::LineCap&, const T2DDblPoint& a, const T2DDblPoint& b,
                const double& length) override;
    void AddJoin(const CLineStyle::JoinStyle&, const T2DDblSize& inNormal, const T2DDblPoint&,
                 const T2DDblSize& outNormal, const T2DDblSize& miter, const double& t, const double& tex,
                 const double& reserved, const double& inLength, const double& outLength,
                 const double& cross) override;
    void AddPoint(const T2DDblPoint& centre, const T2DDblSize& normal, const double& t,
                  const double& texBefore, const double& texAfter) override;

    const std::vector<Texture::CPolygon>& GetPolygons() const { return polygons; }

    // The same area. At a corner whose legs have no room for a common inner point, beside a curve for
    // instance, they lie on each other; here each ends where the other is nearer.
    const std::vector<Texture::CPolygon>&
    GetPolygonsWithoutCrossings(std::vector<Texture::CPolygon>& changed) const;

protected:
    // Where a short piece folds a polygon over itself, a triangle is left.
    void CatchSelfIntersectingPolygon(int index, bool upperSide);

    static double GetTriangleArea(const Texture::CVertex&, const Texture::CVertex&,
                                  const Texture::CVertex&); // twice

    // Of the endless lines, unless the crossing is to lie within a segment, give or take `eps`
    static bool LinesIntersect(const T2DDblPoint& a1, const T2DDblPoint& a2, const T2DDblPoint& b1,
                               const T2DDblPoint& b2, T2DDblPoint& out, bool clipA, bool clipB, double eps);

private:
    struct CrossSection {
        Texture::CVertex upper, centre, lower;
    };
    struct Join;
    struct Crossing { // of the two legs at a corner
        T2DDblPoint corner;
        double      halfWidth, reach; // the latter to where a common inner point would lie
        size_t      end, start;

        void Untangle(std::vector<Texture::CPolygon>& first, std::vector<Texture::CPolygon>& second) const;
    };

    Texture::CVertex MakeVertex(T2DDblPoint, double u, double v, double t);
    CrossSection     MakeCrossSection(T2DDblPoint centre, T2DDblSize normal, double t, double u);

    bool HasOpenPair() const;
    void OpenPair(const CrossSection&, double t);
    void ClosePair(const CrossSection&, bool untwist = true);
    void GoOn(const CrossSection&, const Join&);

    void AddJoin_Miter(const Join&);
    void AddJoin_BevelRound(const Join&, bool round, bool reversal);
    void AddFan(const Join&, bool round, const Texture::CVertex& centre, const Texture::CVertex& from,
                const Texture::CVertex& to);
    void AddFanToStart(const Join&, bool round, Texture::CVertex centre, const Texture::CVertex& from,
                       Texture::CVertex to);
    void AddJoin_Bevel(const Texture::CVertex&, const Texture::CVertex&, const Texture::CVertex&);
    void AddJoin_Round(const Join&, const Texture::CVertex& centre, const Texture::CVertex& from,
                       const Texture::CVertex& to);

    std::vector<Texture::CPolygon> polygons;
    std::vector<Crossing>          crossings;  // as if no polygon stood before the first pair
    Texture::CVertex               lastCentre; // where the open pair begins
    double                         lastT     = 0;
    size_t                         firstPair = 0;
    bool                           isRing    = false; // its end has been joined to its start
};

} // namespace TovixGDI
