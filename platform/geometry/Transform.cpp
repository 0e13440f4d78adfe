#include "platform/geometry/Transform.h"

#include "platform/geometry/Polygon.h"

#include <algorithm>
#include <numbers>

namespace {

using std::numbers::pi;

// What is smaller than this part of the entries is the noise of rounding.
constexpr double noise = 1e-12;

} // namespace

T2DLtGeneral::T2DLtGeneral(const CRect& to, const CRect& from) { Set(T2DDblRect(to), T2DDblRect(from)); }

T2DLtGeneral::T2DLtGeneral(const XFORM& form)
    : T2DLtGeneral(form.eM11, form.eM21, form.eDx, form.eM12, form.eM22, form.eDy) {}

XFORM T2DLtGeneral::GetXForm() const { return {m11, m21, m12, m22, m13, m23}; }

void T2DLtGeneral::Set(const T2DDblRect& to, const T2DDblRect& from) {
    const auto   ratio = [](double length, double source) { return source != 0 ? length / source : 1; };
    const double x     = ratio(to.right - to.left, from.right - from.left);
    const double y     = ratio(to.bottom - to.top, from.bottom - from.top);
    *this              = {x, 0, to.left - x * from.left, 0, y, to.top - y * from.top};
}

void T2DLtGeneral::Set(T2DDblPoint from0, T2DDblPoint from1, T2DDblPoint from2, T2DDblPoint to0,
                       T2DDblPoint to1, T2DDblPoint to2) {
    const auto frame = [](T2DDblPoint origin, T2DDblPoint a, T2DDblPoint b) {
        return T2DLtGeneral(a.x - origin.x, b.x - origin.x, origin.x, a.y - origin.y, b.y - origin.y,
                            origin.y);
    };
    const T2DLtGeneral source = frame(from0, from1, from2);
    if (source.HasInverse())
        *this = source.GetInverse() + frame(to0, to1, to2);
    else
        *this = T2DLtTranslate(to0.x - from0.x, to0.y - from0.y);
}

bool T2DLtGeneral::HasInverse() const {
    const double determinant = GetDeterminant();
    return std::isnormal(determinant) && std::isfinite(m13) && std::isfinite(m23) &&
           std::abs(determinant) > noise * (std::abs(m11 * m22) + std::abs(m12 * m21));
}

T2DLtGeneral T2DLtGeneral::GetInverse() const {
    if (!HasInverse())
        return {0, 0, 0, 0, 0, 0};
    const double determinant = GetDeterminant();
    const double a = m22 / determinant, b = -m12 / determinant;
    const double c = -m21 / determinant, d = m11 / determinant;
    return {a, b, -(a * m13 + b * m23), c, d, -(c * m13 + d * m23)};
}

bool T2DLtGeneral::IsIdentity() const { return IsAlmostEqual({}, 1e-10); }

bool T2DLtGeneral::IsRotateOrShear() const {
    return std::abs(m12) + std::abs(m21) > noise * (std::abs(m11) + std::abs(m22));
}

bool T2DLtGeneral::IsAlmostEqual(const T2DLtGeneral& other, double tolerance) const {
    const auto near = [&](double a, double b) { return std::abs(a - b) <= tolerance; };
    return near(m11, other.m11) && near(m12, other.m12) && near(m13, other.m13) && near(m21, other.m21) &&
           near(m22, other.m22) && near(m23, other.m23);
}

T2DLtScale T2DLtGeneral::GetScale() const { return {std::hypot(m11, m21), std::hypot(m12, m22)}; }
T2DLtScale T2DLtGeneral::GetFlip() const {
    return GetDeterminant() < 0 ? PolarDecompose().flip : T2DLtScale();
}
T2DLtRotate    T2DLtGeneral::GetRotation() const { return PolarDecompose().turn; }
T2DLtTranslate T2DLtGeneral::GetTranslation() const { return {m13, m23}; }
T2DLtShearX    T2DLtGeneral::GetSkew() const { return T2DLtShearX(GetShearX()); }

// The cotangent of the angle between the mapped axes
double T2DLtGeneral::GetShearX() const {
    if (!HasInverse())
        return 0;
    const double shear = (m11 * m12 + m21 * m22) / std::abs(GetDeterminant());
    return std::abs(shear) > 1e-9 ? shear : 0;
}

T2DLtGeneral::Polar T2DLtGeneral::PolarDecompose() const {
    T2DLtScale flip;
    double     turn = 0;
    if (GetDeterminant() >= 0) {
        turn = std::atan2(m12 - m21, m11 + m22);
    } else {
        // Of the two mirrors, the one that leaves the smaller turn
        turn = std::atan2(-(m12 + m21), m11 - m22);
        flip = {1, -1};
        if (std::abs(turn) > pi / 2) {
            turn -= std::copysign(pi, turn);
            flip = {-1, 1};
        }
    }

    // What is left is symmetric. A uniform zoom has no axes of its own: noise must not make some up.
    T2DLtGeneral stretch = T2DLtGeneral(m11, m12, 0, m21, m22, 0) + T2DLtRotate::Radians(-turn) + flip;
    double       axes    = 0;
    if (std::abs(stretch.m12) > 1e-9 * (stretch.m11 + stretch.m22)) {
        axes = 0.5 * std::atan2(-2 * stretch.m12, stretch.m11 - stretch.m22);
        if (std::abs(axes) > pi / 4)
            axes -= std::copysign(pi / 2, axes);
        stretch = T2DLtRotate::Radians(axes) + stretch + T2DLtRotate::Radians(-axes);
    }
    return {GetTranslation(), flip, T2DLtRotate::Radians(turn), T2DLtRotate::Radians(axes),
            T2DLtScale(stretch.m11, stretch.m22)};
}

CSize T2DLtGeneral::ApplyTo(CSize size) const {
    const T2DDblSize mapped = ApplyTo(T2DDblSize(size));
    return {RoundHalfUp(mapped.cx), RoundHalfUp(mapped.cy)};
}

int T2DLtGeneral::ApplyTo(int length) const { return RoundHalfUp(ApplyTo(double(length))); }

CRect T2DLtGeneral::ApplyTo(const CRect& rect, bool outward) const {
    if (outward)
        return ApplyToMaxRect(rect);
    if (IsRotateOrShear())
        return ApplyToDRect(rect).Round();
    return {ApplyTo(rect.TopLeft()), ApplyTo(rect.BottomRight())};
}

CRect T2DLtGeneral::ApplyToMaxRect(const CRect& rect) const { return ApplyToDRect(rect).RoundOut(); }

T2DDblRect T2DLtGeneral::ApplyToDRect(const T2DDblRect& rect) const {
    const T2DDblPoint first = ApplyTo(T2DDblPoint(rect.left, rect.top));
    T2DDblRect        box(first.x, first.x, first.y, first.y);
    box |= ApplyTo(T2DDblPoint(rect.right, rect.top));
    box |= ApplyTo(T2DDblPoint(rect.right, rect.bottom));
    box |= ApplyTo(T2DDblPoint(rect.left, rect.bottom));
    return box;
}

void T2DLtGeneral::ApplyTo(CPoint* points, int count) const {
    const T2DLtGeneral map = *this;
    for (int i = 0; i < count; ++i)
        points[i] = map.ApplyTo(points[i]);
}

void T2DLtGeneral::ApplyTo(T2DArrayPoint* corners, const CRect& rect) const {
    *corners = T2DArrayPoint(rect, false);
    corners->Transform(*this);
}

T2DLtRotate::T2DLtRotate(TCAngle angle) {
    constexpr int quarter = 9000;
    const int     rest    = angle.Get() % (4 * quarter);
    if (rest % quarter == 0) { // exact
        constexpr double sines[] = {0, 1, 0, -1, 0};
        const int        turns   = (rest / quarter + 4) % 4;
        m11                      = sines[turns + 1];
        m12                      = sines[turns];
    } else {
        m11 = std::cos(rest * pi / (2 * quarter));
        m12 = std::sin(rest * pi / (2 * quarter));
    }
    m21 = 0 - m12;
    m22 = m11;
}

T2DLtRotate T2DLtRotate::Radians(double angle) {
    const auto  cleaned = [](double value) { return std::abs(value) < 1e-15 ? 0 : value; }; // quarter turns
    T2DLtRotate rotation(TCAngle{});
    rotation.m11 = rotation.m22 = cleaned(std::cos(angle));
    rotation.m12                = cleaned(std::sin(angle));
    rotation.m21                = 0 - rotation.m12;
    return rotation;
}

TCAngle T2DLtRotate::GetAngle() const {
    const int hundredths = RoundHalfUp(GetRadians() * 18000 / pi);
    return hundredths == -18000 ? 18000 : hundredths;
}

double T2DLtRotate::GetRadians() const { return std::atan2(m12, m11); }
