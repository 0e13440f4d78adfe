// The curves and patches of a mesh net, as values: they do not follow later changes of the net.
#pragma once

#include "platform/geometry/Mesh.h"

class T2DMesh_Curve {
public:
    T2DDblPoint points[4];

    T2DMesh_Curve() = default;
    T2DMesh_Curve(const T2DMesh_Node* junction, Mesh_Direction direction) { Set(junction, direction); }

    bool Set(const T2DMesh_Node* junction, Mesh_Direction); // false: no curve leaves it that way
    void Transform(const T2DMatrix3x3&);                    // of its four points

    T2DDblPoint Evaluate(double t) const;
    T2DDblRect  GetBBox(double /*tolerance*/ = 0) const; // exact
    bool        IsNearLine(double tolerance) const;      // straight and evenly paced

    std::array<T2DMesh_Curve, 2> Split(double t) const;

    // Does it come within the tolerance of the point? t is where it comes nearest.
    bool IsPointOnCurve2(T2DDblPoint, double& t, double tolerance) const;
};

// The Coons patch of four curves. u runs from its first junction in the direction given, v a quarter turn
// clockwise from that: for Mesh_NextCol, towards the next row.
class T2DMesh_Patch {
public:
    T2DMesh_Patch() = default;
    T2DMesh_Patch(const T2DMesh_Node* junction, Mesh_Direction direction) { Set(junction, direction); }

    static Mesh_Direction GetCrossDirection(Mesh_Direction); // that of v

    bool Set(const T2DMesh_Node* junction, Mesh_Direction); // false: there is no patch
    void Transform(const T2DMatrix3x3&);

    T2DMesh_Curve GetCurveAtU(double u) const; // along v
    T2DMesh_Curve GetCurveAtV(double v) const;
    T2DDblPoint   Evaluate(double u, double v) const { return GetCurveAtU(u).Evaluate(v); }
    void          Evaluate(T2DDblPoint& point, double u, double v) const { point = Evaluate(u, v); }

    T2DDblRect GetMinMaxBox() const; // holds all of it, and may be larger
    T2DDblQuad GetQuad() const;      // its corners

    // 1: the two borders along u are near lines; 2: those along v; 3: all
    int IsNearQuad(double tolerance) const;

    // The quarters, row by row
    std::array<T2DMesh_Patch, 4> Subdivide(double u = 0.5, double v = 0.5) const;

    // Does it come within the tolerance of the point? u and v are where it comes nearest; of a patch that
    // folds over the point, one such place.
    bool GetParametricPosition(T2DDblPoint, double& u, double& v, double tolerance, bool = true) const;
    bool IsPointInPatch1(T2DDblPoint point, double& u, double& v, double tolerance) const {
        return GetParametricPosition(point, u, v, tolerance);
    }
    bool IsPointInPatch2(T2DDblPoint point, double& u, double& v, double tolerance) const {
        return GetParametricPosition(point, u, v, tolerance);
    }

private:
    T2DMesh_Patch Transposed() const;

    std::array<T2DMesh_Curve, 4> rows; // the control points of the same surface as a bicubic
};
