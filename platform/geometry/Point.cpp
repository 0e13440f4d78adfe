#include "platform/geometry/Point.h"

#include <algorithm>
#include <bit>

namespace {

// A part of a length, 0 where there is no length
double Share(double part, double length) { return length != 0 ? part / length : 0; }

double WidthOf(const CRect& rect) { return double(rect.right) - rect.left; }
double HeightOf(const CRect& rect) { return double(rect.bottom) - rect.top; }

// Without it one exactly fitting page in ten would come out a pixel too large.
double Forgiven(double value) { return std::isfinite(value) ? 1e-6 + 1e-12 * std::abs(value) : 0; }

} // namespace

T2DDblSize::T2DDblSize(CSize offset, const CRect& unit)
    : cx(Share(offset.cx, WidthOf(unit))), cy(Share(offset.cy, HeightOf(unit))) {}

T2DDblPoint::T2DDblPoint(CPoint point, const CRect& unit)
    : x(Share(double(point.x) - unit.left, WidthOf(unit))),
      y(Share(double(point.y) - unit.top, HeightOf(unit))) {}

CPoint T2DDblPoint::Ceil() const { return {ToInt(std::ceil(x)), ToInt(std::ceil(y))}; }

CPoint T2DDblPoint::GetMappedPoint(const CRect& unit) const {
    return T2DDblPoint(unit.left + x * WidthOf(unit), unit.top + y * HeightOf(unit)).Round();
}

void T2DDblPoint::SetMappedPoint(CPoint point, const CRect& unit) { *this = {point, unit}; }

uint32_t T2DDblPoint::GetHash() const {
    const auto mix = [](uint64_t hash, double value) {
        hash = (hash ^ (value == 0 ? 0 : std::bit_cast<uint64_t>(value))) * 0x9E3779B97F4A7C15; // -0 equals 0
        return hash ^ hash >> 32;
    };
    return uint32_t(mix(mix(1, x), y));
}

T2DDblRect::T2DDblRect(const CRect& rect, const CRect& unit) {
    const T2DDblPoint first(rect.TopLeft(), unit), last(rect.BottomRight(), unit);
    *this = {first.x, last.x, first.y, last.y};
}

CRect T2DDblRect::Round() const {
    return {RoundHalfUp(left), RoundHalfUp(top), RoundHalfUp(right), RoundHalfUp(bottom)};
}

CRect T2DDblRect::RoundOut() const {
    const auto down = [](double value) { return ToInt(std::floor(value + Forgiven(value))); };
    const auto up   = [](double value) { return ToInt(std::ceil(value - Forgiven(value))); };
    return {down(left), down(top), up(right), up(bottom)};
}

CRect T2DDblRect::GetMappedRect(const CRect& unit) const {
    return {T2DDblPoint(left, top).GetMappedPoint(unit), T2DDblPoint(right, bottom).GetMappedPoint(unit)};
}

void T2DDblRect::NormalizeRect() {
    if (left > right)
        std::swap(left, right);
    if (top > bottom)
        std::swap(top, bottom);
}

T2DDblRect T2DDblRect::operator&(const T2DDblRect& other) const {
    const T2DDblRect common(std::max(left, other.left), std::min(right, other.right),
                            std::max(top, other.top), std::min(bottom, other.bottom));
    return common.left <= common.right && common.top <= common.bottom ? common : T2DDblRect();
}

T2DDblRect& T2DDblRect::operator|=(const T2DDblRect& other) {
    return *this = {std::min(left, other.left), std::max(right, other.right), std::min(top, other.top),
                    std::max(bottom, other.bottom)};
}

T2DDblRect& T2DDblRect::operator|=(T2DDblPoint point) {
    return *this |= T2DDblRect(point.x, point.x, point.y, point.y);
}
