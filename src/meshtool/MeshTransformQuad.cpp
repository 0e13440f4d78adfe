// The quad at rest: its handles, what the mouse is over, and its look
#include "src/meshtool/MeshTransformQuad.h"

#include "platform/base/Host.h"
#include "platform/base/Verify.h"
#include "platform/gdi/DeviceContext.h"
#include "platform/gdi/Wnd.h"
#include "platform/geometry/Line.h"
#include "src/render/RenderContext.h"

#include <algorithm>
#include <numbers>

namespace TovixGDI {
namespace {

using std::numbers::pi;

// Positions here are the corner numbers of shape.corners, while the values of Handle run in
// another order: BottomRight is handle 4 but corner 2.
constexpr CMeshTransformQuad::Handle cornerHandles[] = {
    CMeshTransformQuad::TopLeft, CMeshTransformQuad::TopRight, CMeshTransformQuad::BottomRight,
    CMeshTransformQuad::BottomLeft};
constexpr CMeshTransformQuad::Handle edgeHandles[] = {CMeshTransformQuad::Top, CMeshTransformQuad::Right,
                                                      CMeshTransformQuad::Bottom, CMeshTransformQuad::Left};

constexpr double reach        = 10; // pixels, of handles and edges
constexpr int    handleRadius = 3, centreRadius = 6;

int IndexOf(CMeshTransformQuad::Handle handle, const CMeshTransformQuad::Handle (&handles)[4]) {
    const auto found = std::ranges::find(handles, handle);
    return found != std::end(handles) ? int(found - handles) : -1;
}

// The extra 1 makes up for right and bottom lying outside a rectangle: radius 3 about 10 gives 7
// to 14, seven pixels with the point in the middle.
CRect SquareAround(CPoint point, int radius) {
    CRect square(point, point);
    square.InflateRect(radius, radius, radius + 1, radius + 1);
    return square;
}

bool IsDown(UINT key) { return Host().keyDown && Host().keyDown(key); }

// Of a line without direction: -2 to 2 eighths of a turn
int ToEighths(double angle) { return RoundHalfUp((angle - pi * std::ceil(angle / pi - 0.5)) / (pi / 4)); }

} // namespace

// ---- Handles

CMeshTransformQuad::Handle CMeshTransformQuad::GetHandleFromCorner(int corner) {
    return unsigned(corner) < 4 ? cornerHandles[corner] : NoHandle;
}
CMeshTransformQuad::Handle CMeshTransformQuad::GetHandleFromEdge(int edge) {
    return unsigned(edge) < 4 ? edgeHandles[edge] : NoHandle;
}
bool CMeshTransformQuad::IsCornerHandle(Handle handle) { return IndexOf(handle, cornerHandles) >= 0; }
bool CMeshTransformQuad::IsEdgeHandle(Handle handle) { return IndexOf(handle, edgeHandles) >= 0; }

int CMeshTransformQuad::GetCornerFromHandle(Handle handle) {
    return TC_VERIFY(IsCornerHandle(handle)) ? IndexOf(handle, cornerHandles) : -1;
}

int CMeshTransformQuad::GetEdgeFromHandle(Handle handle) {
    return TC_VERIFY(IsEdgeHandle(handle)) ? IndexOf(handle, edgeHandles) : -1;
}

T2DDblPoint CMeshTransformQuad::GetHandlePoint(Handle which) const {
    if (const int corner = IndexOf(which, cornerHandles); corner >= 0)
        return shape.corners[corner];
    // For Left, edge 3, this asks for corner 4, and so relies on the index of T2DDblQuad going
    // round to corner 0.
    if (const int edge = IndexOf(which, edgeHandles); edge >= 0)
        return PointBetween(shape.corners[edge], shape.corners[edge + 1], 0.5);
    return TC_VERIFY(which == Centre) ? shape.centre : T2DDblPoint();
}

CPoint CMeshTransformQuad::GetHandlePoint(const T2DLtBase& toPixels, Handle which) const {
    return TC_VERIFY(which >= Centre && which <= TopRight) ? toPixels.ApplyTo(GetHandlePoint(which)).Round()
                                                           : CPoint();
}

// ---- Its points

bool CMeshTransformQuad::IsInvalid() const {
    return !shape.isSet || !shape.centre.IsFinite() ||
           !std::ranges::all_of(shape.corners.corners, &T2DDblPoint::IsFinite);
}

// Keeps what the centre is tied to: if that is a handle, the next SetPoints puts the centre on it
// again. The rest goes back to the defaults, with isSet false.
void CMeshTransformQuad::Clear() { shape = {.centreOn = shape.centreOn}; }

void CMeshTransformQuad::SetPoints(const T2DDblQuad& corners) {
    shape.corners = corners;
    shape.isSet   = true;
    UpdateCentre();
}

void CMeshTransformQuad::ResetCentre() {
    shape.centreOn = Centre;
    UpdateCentre();
}

void CMeshTransformQuad::UpdateCentre() {
    // A centre placed by the user, NoHandle, stays where it is. Centre needs GetMidPoint, because
    // GetHandlePoint(Centre) would just give back the old centre.
    if (shape.centreOn != NoHandle)
        shape.centre = shape.centreOn == Centre ? GetMidPoint() : GetHandlePoint(shape.centreOn);
}

T2DDblPoint CMeshTransformQuad::GetMidPoint() const {
    for (int edge = 0; edge < 4; ++edge)
        if (shape.corners[edge] == shape.corners[edge + 1])
            return {};
    // The lines joining the middles of opposite sides halve each other, so they meet at the mean
    // of the corners. For (0, 0), (8, 0), (8, 4), (0, 8) they run from (4, 0) to (4, 6) and from
    // (8, 2) to (0, 4), and meet at (4, 3).
    const T2DStraightLine down(GetHandlePoint(Top), GetHandlePoint(Bottom));
    const T2DStraightLine across(GetHandlePoint(Right), GetHandlePoint(Left));
    // In a crossed quad two opposite middles can coincide; such a line has no direction to
    // intersect, and the shared middle is already the answer.
    if (down.a == down.b || across.a == across.b)
        return down.a == down.b ? down.a : across.a;
    T2DDblPoint middle;
    down.Intersect(across, &middle);
    return middle;
}

// ---- What the mouse is over

CMeshTransformQuad::Handle CMeshTransformQuad::FindHandle(const T2DLtBase& toPixels, CPoint mouse) const {
    Handle nearest = NoHandle;
    double least   = reach * reach;
    // Only a strictly nearer handle replaces the last, so on a tie the earlier one stays, with
    // Centre first, and a mouse exactly 10 pixels away finds nothing.
    for (int which = Centre; which <= TopRight; ++which)
        if (const double away = T2DDblPoint(GetHandlePoint(toPixels, Handle(which))).SqrDistance(mouse);
            away < least) {
            least   = away;
            nearest = Handle(which);
        }
    return nearest;
}

CMeshTransformQuad::Handle CMeshTransformQuad::FindSector(const T2DLtBase& toPixels, CPoint mouse) const {
    constexpr Handle anticlockwise[] = {Right, TopRight, Top, TopLeft, Left, BottomLeft, Bottom, BottomRight};
    const CSize      arm             = mouse - GetHandlePoint(toPixels, Centre);
    // Eight sectors of 45 degrees, each centred on its direction. Pixels count y downwards, hence
    // the minus; & 7 brings negative sectors round. An arm of (-10, 10) has the angle -135
    // degrees, sector -3, which becomes 5, BottomLeft.
    return anticlockwise[RoundHalfUp(std::atan2(-double(arm.cy), arm.cx) / (pi / 4)) & 7];
}

bool CMeshTransformQuad::PtInQuad(const T2DLtBase& toPixels, CPoint mouse) const {
    T2DDblQuad corners = shape.corners;
    corners.Transform(T2DMatrix3x3(toPixels));
    bool inside = false;
    for (int edge = 0; edge < 4; ++edge) {
        const T2DDblPoint a = corners[edge], b = corners[edge + 1];
        if (a == b || T2DStraightLine(a, b).SegmentDistance(mouse) <= 1e-6)
            return false;
        // Counts the sides that a ray to the right crosses; an odd number means inside. With > for
        // both ends, a ray through a corner between a rising and a falling neighbour counts it
        // once. The first test also ensures that a.y and b.y differ before the division.
        inside ^= (a.y > mouse.y) != (b.y > mouse.y) &&
                  PointBetween(a, b, (mouse.y - a.y) / (b.y - a.y)).x > mouse.x;
    }
    return inside;
}

// The order decides: handles come before edges, because a corner lies on two of them, and before
// Inside, which would otherwise hide the centre. State and handle are set together, since
// GetTransform and GetDirection read them as a pair.
CMeshTransformQuad::State CMeshTransformQuad::HitTest(const T2DLtBase& toPixels, CPoint mouse) {
    const auto found = [&](State newState, Handle newHandle) {
        handle       = newHandle;
        return state = newState;
    };
    if (IsInvalid())
        return found(Nowhere, NoHandle);
    if (const Handle near = FindHandle(toPixels, mouse))
        return found(OnHandle, near);

    std::array<double, 4> away;
    for (int edge = 0; edge < 4; ++edge)
        away[edge] = T2DStraightLine(GetHandlePoint(toPixels, cornerHandles[edge]),
                                     GetHandlePoint(toPixels, cornerHandles[(edge + 1) & 3]))
                         .SegmentDistance(mouse);
    const auto nearest = std::ranges::min_element(away);
    if (*nearest < reach)
        return found(OnHandle, edgeHandles[nearest - away.begin()]);
    if (PtInQuad(toPixels, mouse))
        return found(Inside, NoHandle);
    // The reach is stored squared: SetDistanceForRotate(20) makes it 400, so 15 pixels away (225)
    // is in the zone and 25 (625) is not. During a drag the distance no longer matters.
    if (dragging || *nearest * *nearest <= rotateReach)
        return found(InRotateZone, FindSector(toPixels, mouse));
    return found(Nowhere, NoHandle);
}

void CMeshTransformQuad::UpdateStateForMouseOver(const T2DLtBase& toPixels, CPoint mouse) {
    if (!IsInvalid())
        HitTest(toPixels, mouse);
}

CMeshTransformQuad::Transform CMeshTransformQuad::GetTransform(State over) const {
    const bool control   = IsDown(VK_CONTROL);
    Transform  operation = over == Inside ? Move : over == InRotateZone ? Rotate : NoTransform;
    if (over == OnHandle)
        operation = handle == Centre         ? MoveCentre
                    : IsCornerHandle(handle) ? (control ? DistortCorner : ScaleCorner)
                    : IsEdgeHandle(handle)   ? (control ? SkewEdge : ScaleEdge)
                                             : NoTransform;
    // The operation fills the low byte and the keys add bits above it: SkewEdge with Shift is 5 +
    // 0x100 = 0x105. The keys are added even to NoTransform, so compare through GetOperation.
    return Transform(operation + (IsDown(VK_SHIFT) ? Constrain : 0) + (IsDown(VK_MENU) ? Reflect : 0));
}

// ---- Cursors

CMeshTransformQuad::Direction CMeshTransformQuad::Rotate90(Direction pair) {
    const bool known =
        pair == NorthSouth || pair == EastWest || pair == NorthWestSouthEast || pair == NorthEastSouthWest;
    // One bit is 45 degrees, so two places are a quarter turn, and bits pushed out on the left
    // come back on the right: EastWest, 68, becomes 272 | 1, masked to 17, NorthSouth.
    return TC_VERIFY(known) ? Direction((pair << 2 | pair >> 6) & 0xFF) : NoDirection;
}

CMeshTransformQuad::Direction CMeshTransformQuad::GetScaleDirection() const {
    const T2DDblQuad& corners = shape.corners;
    if (const int edge = IndexOf(handle, edgeHandles); edge >= 0 && corners[edge] != corners[edge + 1]) {
        constexpr Direction across[] = {EastWest, NorthEastSouthWest, NorthSouth, NorthWestSouthEast,
                                        EastWest};
        // Points across the edge: a level one, 0 eighths, takes entry 2, NorthSouth. The list
        // begins and ends with EastWest because -2 and 2 are both upright.
        return across[2 + ToEighths(T2DStraightLine(corners[edge], corners[edge + 1]).GetAngle())];
    }
    const int corner = IndexOf(handle, cornerHandles);
    if (corner < 0 || corners[corner - 1] == corners[corner] || corners[corner + 1] == corners[corner])
        return NoDirection;
    const auto angleTo = [&](int other) {
        return T2DStraightLine(InvertY(corners[corner]), InvertY(corners[other])).GetAngle();
    };
    constexpr Direction along[] = {NorthSouth, NorthEastSouthWest, EastWest, NorthWestSouthEast, NorthSouth};
    // The mean of the two angles is the line that halves the corner. An angle off by a whole turn
    // shifts the mean by half a turn, which ToEighths takes out: -90 and 180 degrees give 45, the
    // same line as 225.
    return along[2 + ToEighths((angleTo(corner - 1) + angleTo(corner + 1)) / 2)];
}

CMeshTransformQuad::Direction CMeshTransformQuad::GetDirection() const {
    // Indexed by Handle, so it must keep that enum's order.
    constexpr Direction ofHandle[] = {NoDirection, NoDirection, SouthWest, South, SouthEast,
                                      West,        East,        NorthWest, North, NorthEast};
    if (state != OnHandle)
        return state == InRotateZone ? ofHandle[handle] : NoDirection;
    const Transform transform = GetTransform();
    const bool      slides    = GetOperation(transform) == SkewEdge && IsConstrain(transform);
    return slides ? Rotate90(GetScaleDirection()) : GetScaleDirection();
}

// ---- Its look

CRect CMeshTransformQuad::GetBBox(const T2DLtBase& toPixels) const {
    CRect box;
    for (int which = Centre; which <= TopRight; ++which)
        box.UnionRect(box, SquareAround(GetHandlePoint(toPixels, Handle(which)),
                                        which == Centre ? centreRadius : handleRadius));
    return box;
}

void CMeshTransformQuad::DrawXor(CRenderContext* context, const T2DLtBase& toPixels) const {
    if (IsInvalid() || !context)
        return;
    CDC* const dc = context->GetDeviceDC();
    if (!TC_VERIFY(dc))
        return;

    constexpr COLORREF grey = RGB(128, 128, 128);
    CPen      solid(PS_SOLID, 1, grey), outline(shape.corners.IsConvex() ? PS_SOLID : PS_DOT, 1, grey);
    // Saved here so that RestoreDC puts the old pen back before the two pens are destroyed at the
    // end of the scope; GDI objects must not be deleted while selected.
    const int level = dc->SaveDC();
    dc->SetROP2(R2_XORPEN);
    dc->SetBkMode(TRANSPARENT);
    // XOR with black changes nothing, so filling the marks leaves the picture inside them as it
    // is.
    dc->SelectStockObject(BLACK_BRUSH);

    dc->SelectObject(&outline);
    context->DeviceMoveTo(GetHandlePoint(toPixels, TopLeft));
    // One unbroken path: GDI lines leave out their last pixel, so a corner shared by two sides is
    // drawn once. With XOR a second time would erase it.
    for (int corner = 1; corner <= 4; ++corner)
        context->DeviceLineTo(GetHandlePoint(toPixels, cornerHandles[corner & 3]));

    // Marks include their right and bottom.
    const auto markAround = [&](Handle which) {
        CRect square = SquareAround(GetHandlePoint(toPixels, which), handleRadius);
        square.InflateRect(0, 0, -1, -1);
        return square;
    };
    dc->SelectObject(&solid);
    for (int which = BottomLeft; which <= TopRight; ++which)
        context->DeviceRectangle(markAround(Handle(which)));

    const CPoint centre = GetHandlePoint(toPixels, Centre);
    const CRect  square = SquareAround(centre, centreRadius);
    // The ticks cover 4 to 6 pixels from the centre and the circle reaches 3, so they share no
    // pixel that XOR would erase again.
    context->DeviceVLine(centre.x, square.top, square.top + 3);
    context->DeviceVLine(centre.x, square.bottom - 3, square.bottom);
    context->DeviceHLine(centre.y, square.left, square.left + 3);
    context->DeviceHLine(centre.y, square.right - 3, square.right);
    context->DeviceEllipse(markAround(Centre));
    context->DeviceVLine(centre.x, centre.y, centre.y + 1);
    dc->RestoreDC(level);
}

} // namespace TovixGDI
