// Maps that keep lines straight but not parallel, and the quadrilaterals that fix them.
#pragma once

#include "platform/common/Matrix.h"
#include "platform/geometry/Transform.h"

#include <span>

struct T2DDblQuad;

// For row vectors: X = d0 x + d3 y + d6, Y = d1 x + d4 y + d7, W = d2 x + d5 y + d8. a * b applies a first.
struct T2DMatrix3x3 : Kernel::CMatrix<3> {
    T2DMatrix3x3() : CMatrix{{1, 0, 0, 0, 1, 0, 0, 0, 1}} {}
    T2DMatrix3x3(const CMatrix& elements) : CMatrix(elements) {}
    explicit T2DMatrix3x3(const T2DLtGeneral&);

    void SetIdentity() { *this = {}; }
    void SetScale(double x, double y);
    void AndTranslate(double x, double y); // afterwards

    // The map that takes the corners of `from` onto those of `to`. False, and no change: three corners of one
    // of them lie in a line.
    bool Infer(const T2DDblQuad& to, const T2DDblQuad& from);

    T2DMatrix3x3 operator*(const T2DMatrix3x3& after) const;
    T2DDblPoint  LinearMult(T2DDblPoint point) const {
         const double w = d[2] * point.x + d[5] * point.y + d[8];
         return {(d[0] * point.x + d[3] * point.y + d[6]) / w, (d[1] * point.x + d[4] * point.y + d[7]) / w};
    }

    T2DLtGeneral GetAffine() const { return {d[0], d[3], d[6], d[1], d[4], d[7]}; } // as if W were 1
    bool         IsIdentity(double tolerance) const;
    bool         IsScaleAndTranslate(double tolerance) const;
};

T2DDblRect GetBoxAround(std::span<const T2DDblPoint>); // at least one

// Clockwise from the left top
struct T2DDblQuad {
    std::array<T2DDblPoint, 4> corners;

    T2DDblQuad() = default;
    T2DDblQuad(T2DDblPoint a, T2DDblPoint b, T2DDblPoint c, T2DDblPoint d) : corners{a, b, c, d} {}
    explicit T2DDblQuad(const T2DDblRect&);
    explicit T2DDblQuad(const CRect& rect) : T2DDblQuad(T2DDblRect(rect)) {}

    // Counted round and round: 4 is 0 again, -1 is 3.
    T2DDblPoint&       operator[](int corner) { return corners[corner & 3]; }
    const T2DDblPoint& operator[](int corner) const { return corners[corner & 3]; }
    bool               operator==(const T2DDblQuad&) const = default;

    void       Transform(const T2DMatrix3x3&);
    T2DDblRect GetBBox() const;
    bool       IsConvex() const; // strictly, either way round
};

class T2DLtPlanar {
public:
    T2DLtPlanar() = default;
    explicit T2DLtPlanar(const T2DMatrix3x3& given) : matrix(given) {}

    void                SetToIdentity() { matrix = {}; }
    const T2DMatrix3x3& GetMatrix() const { return matrix; }
    T2DDblPoint         ApplyTo(T2DDblPoint point) const { return matrix.LinearMult(point); }
    CPoint              ApplyTo(CPoint point) const { return matrix.LinearMult(point).Round(); }

private:
    T2DMatrix3x3 matrix;
};
