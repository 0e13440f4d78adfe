#include "platform/base/Rect.h"

#include <algorithm>

namespace {

CRect Enclosing(const RECT& a, const RECT& b) {
    return {std::min(a.left, b.left), std::min(a.top, b.top), std::max(a.right, b.right),
            std::max(a.bottom, b.bottom)};
}

} // namespace

bool CRect::IntersectRect(const RECT& a, const RECT& b) {
    SetRect(std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right),
            std::min(a.bottom, b.bottom));
    if (IsRectEmpty())
        SetRectEmpty();
    return !IsRectEmpty();
}

bool CRect::UnionRect(const RECT& a, const RECT& b) {
    *this = CRect(a).IsRectEmpty() ? CRect(b) : CRect(b).IsRectEmpty() ? CRect(a) : Enclosing(a, b);
    if (IsRectEmpty())
        SetRectEmpty();
    return !IsRectEmpty();
}

void CRect::SetRect(int newLeft, int newTop, int newRight, int newBottom) {
    *this = {newLeft, newTop, newRight, newBottom};
}

void CRect::SetRectEmpty() { *this = {}; }

void CRect::NormalizeRect() {
    if (left > right)
        std::swap(left, right);
    if (top > bottom)
        std::swap(top, bottom);
}

void CRect::OffsetRect(int dx, int dy) { *this = {TopLeft() + SIZE{dx, dy}, BottomRight() + SIZE{dx, dy}}; }
void CRect::InflateRect(int dx, int dy) { InflateRect(dx, dy, dx, dy); }
void CRect::DeflateRect(int dx, int dy) { *this = {TopLeft() + SIZE{dx, dy}, BottomRight() - SIZE{dx, dy}}; }

void CRect::InflateRect(int toLeft, int toTop, int toRight, int toBottom) {
    *this = {TopLeft() - SIZE{toLeft, toTop}, BottomRight() + SIZE{toRight, toBottom}};
}

TCRect& TCRect::operator|=(const RECT& rect) {
    if (CRect(rect) == CRect())
        return *this;
    return (*this |= CRect(rect).TopLeft()) |= CRect(rect).BottomRight();
}

TCRect& TCRect::operator|=(const POINT& point) {
    const CRect spot(point, point);
    const bool  nothing = Get() == CRect() && !holdsOrigin;
    NormalizeRect();
    CRect::operator=(nothing ? spot : Enclosing(*this, spot));
    holdsOrigin = Get() == CRect();
    return *this;
}
