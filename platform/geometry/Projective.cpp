#include "platform/geometry/Projective.h"

#include <algorithm>

namespace {

// 1 or -1 as the outline turns at a corner; 0 where it goes straight on or back
int GetTurn(const T2DDblQuad& quad, int corner) {
    const T2DDblPoint at = quad[corner], before = quad[corner - 1], after = quad[corner + 1];
    const double      cross = (at.x - before.x) * (after.y - at.y) - (at.y - before.y) * (after.x - at.x);
    const double      least = 1e-10 * at.Distance(before) * at.Distance(after);
    return cross > least ? 1 : cross < -least ? -1 : 0;
}

bool SpansThePlane(const T2DDblQuad& quad) {
    return GetTurn(quad, 0) && GetTurn(quad, 1) && GetTurn(quad, 2) && GetTurn(quad, 3);
}

T2DMatrix3x3 FromUnitSquare(const T2DDblQuad& q) {
    const T2DDblSize twist(q[0].x - q[1].x + q[2].x - q[3].x, q[0].y - q[1].y + q[2].y - q[3].y);
    const T2DDblSize a(q[1].x - q[2].x, q[1].y - q[2].y), b(q[3].x - q[2].x, q[3].y - q[2].y);
    const double     area = a.cx * b.cy - b.cx * a.cy;
    const double     g    = (twist.cx * b.cy - b.cx * twist.cy) / area;
    const double     h    = (a.cx * twist.cy - twist.cx * a.cy) / area;
    return Kernel::CMatrix<3>{{q[1].x - q[0].x + g * q[1].x, q[1].y - q[0].y + g * q[1].y, g,
                               q[3].x - q[0].x + h * q[3].x, q[3].y - q[0].y + h * q[3].y, h, q[0].x, q[0].y,
                               1}};
}

// The inverse but for a factor, which means nothing to such a map
T2DMatrix3x3 Adjugate(const T2DMatrix3x3& matrix) {
    const auto   at = [&](int row, int column) { return matrix.d[row % 3 * 3 + column % 3]; };
    T2DMatrix3x3 result;
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 3; ++column)
            result.d[column * 3 + row] = at(row + 1, column + 1) * at(row + 2, column + 2) -
                                         at(row + 1, column + 2) * at(row + 2, column + 1);
    return result;
}

} // namespace

T2DMatrix3x3::T2DMatrix3x3(const T2DLtGeneral& t)
    : CMatrix{{t.m11, t.m21, 0, t.m12, t.m22, 0, t.m13, t.m23, 1}} {}

void T2DMatrix3x3::SetScale(double x, double y) { *this = T2DMatrix3x3(T2DLtScale(x, y)); }
void T2DMatrix3x3::AndTranslate(double x, double y) { *this = *this * T2DMatrix3x3(T2DLtTranslate(x, y)); }

bool T2DMatrix3x3::Infer(const T2DDblQuad& to, const T2DDblQuad& from) {
    if (!SpansThePlane(to) || !SpansThePlane(from))
        return false;
    *this = Adjugate(FromUnitSquare(from)) * FromUnitSquare(to);
    if (const double scale = d[8]; scale != 0)
        for (double& element : d)
            element /= scale;
    return true;
}

T2DMatrix3x3 T2DMatrix3x3::operator*(const T2DMatrix3x3& after) const {
    CMatrix product;
    for (int row = 0; row < 9; row += 3)
        for (int column = 0; column < 3; ++column)
            for (int i = 0; i < 3; ++i)
                product.d[row + column] += d[row + i] * after.d[3 * i + column];
    return product;
}

bool T2DMatrix3x3::IsIdentity(double tolerance) const {
    return std::ranges::equal(d, T2DMatrix3x3().d,
                              [&](double a, double b) { return std::abs(a - b) <= tolerance; });
}

bool T2DMatrix3x3::IsScaleAndTranslate(double tolerance) const {
    return std::ranges::all_of(std::array{d[1], d[2], d[3], d[5], d[8] - 1},
                               [&](double element) { return std::abs(element) <= tolerance; });
}

T2DDblRect GetBoxAround(std::span<const T2DDblPoint> points) {
    T2DDblRect box(points[0].x, points[0].x, points[0].y, points[0].y);
    for (const T2DDblPoint& point : points)
        box |= point;
    return box;
}

T2DDblQuad::T2DDblQuad(const T2DDblRect& rect)
    : T2DDblQuad({rect.left, rect.top}, {rect.right, rect.top}, {rect.right, rect.bottom},
                 {rect.left, rect.bottom}) {}

void T2DDblQuad::Transform(const T2DMatrix3x3& matrix) {
    for (T2DDblPoint& corner : corners)
        corner = matrix.LinearMult(corner);
}

T2DDblRect T2DDblQuad::GetBBox() const { return GetBoxAround(corners); }

bool T2DDblQuad::IsConvex() const {
    return std::abs(GetTurn(*this, 0) + GetTurn(*this, 1) + GetTurn(*this, 2) + GetTurn(*this, 3)) == 4;
}
