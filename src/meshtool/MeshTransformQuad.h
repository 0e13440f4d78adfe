// The frame with handles by which a selection is moved, scaled, skewed, distorted and turned. Its points are
// logical; whatever meets the mouse takes the transform to pixels, and the mouse in pixels. Shift constrains,
// Ctrl distorts or skews, Alt mirrors the change; Host().keyDown tells of them.
#pragma once

#include "platform/geometry/Projective.h"

#include <optional>

namespace TovixGDI {

class CRenderContext;

class CMeshTransformQuad {
public:
    enum Handle : int {
        NoHandle,
        Centre, // the point about which it turns
        BottomLeft,
        Bottom,
        BottomRight,
        Left,
        Right,
        TopLeft,
        Top,
        TopRight
    };

    enum State : int { Nowhere, OnHandle, Inside, InRotateZone };

    // An operation, with or without the last two
    enum Transform : int {
        NoTransform,
        Move,
        MoveCentre,
        Rotate,
        DistortCorner,
        SkewEdge,
        ScaleCorner,
        ScaleEdge,
        Constrain = 0x100,
        Reflect   = 0x200
    };

    // Of the host's cursor: one for turning, a pair for scaling. The diagonal pairs are named for logical
    // coordinates whose y points up.
    enum Direction : int {
        NoDirection        = 0,
        South              = 1,
        SouthEast          = 2,
        East               = 4,
        NorthEast          = 8,
        North              = 16,
        NorthWest          = 32,
        West               = 64,
        SouthWest          = 128,
        NorthSouth         = North | South,
        NorthWestSouthEast = NorthWest | SouthEast,
        EastWest           = East | West,
        NorthEastSouthWest = NorthEast | SouthWest
    };

    bool operator==(const CMeshTransformQuad& other) const { return shape.corners == other.shape.corners; }

    // It does nothing before it is given corners, nor with a coordinate that is no number.
    bool IsInvalid() const;
    void Clear();
    void SetPoints(const T2DDblQuad&);
    void GetPoints(T2DDblQuad& corners) const { corners = shape.corners; }
    void ResetCentre();
    void SetDistanceForRotate(double pixels) {
        rotateReach = pixels * pixels;
    } // from the outline; at first any

    T2DDblPoint GetMidPoint() const; // (0, 0) when a side has no length
    T2DDblPoint GetHandlePoint(Handle) const;
    CPoint      GetHandlePoint(const T2DLtBase&, Handle) const;
    CRect       GetBBox(const T2DLtBase&) const; // what DrawXor touches
    bool        PtInQuad(const T2DLtBase&, CPoint) const;

    // ---- The mouse

    State HitTest(const T2DLtBase&, CPoint); // and remembers it
    void  UpdateStateForMouseOver(const T2DLtBase&, CPoint);
    void  UpdateStateForMouseDown(const T2DLtBase&, CPoint) {} // a press keeps what the last move found

    void OnLButtonDown(const T2DLtBase&, CPoint);
    void OnMouseMove(const T2DLtBase&, CPoint);
    void OnLButtonUp(const T2DLtBase&, CPoint);

    void OnDragStart(const T2DLtBase&, CPoint);
    void OnDragChange(const T2DLtBase&, CPoint);
    void OnDragEnd() { dragging = false; }
    void OnDragCancel();

    // 1 for Shift, Ctrl and Alt, which make a drag start afresh as the operation that they now choose
    int OnKeyStateChange(const T2DLtBase&, UINT key, UINT repeat, UINT flags);
    int OnKeyChange(const T2DLtBase& t, UINT key, UINT repeat, UINT flags) {
        return OnKeyStateChange(t, key, repeat, flags);
    }
    int OnSysKeyChange(const T2DLtBase& t, UINT key, UINT repeat, UINT flags) {
        return OnKeyStateChange(t, key, repeat, flags);
    }

    bool      InDrag() const { return dragging; }
    bool      IsDragAltered() const; // has the last drag moved a corner?
    State     GetState() const { return state; }
    CPoint    GetDragStart() const { return dragStart; }
    CPoint    GetDragEnd() const { return dragEnd; }
    Transform GetTransform() const { return dragging ? dragTransform : GetTransform(state); }
    Direction GetDirection() const;

    // ---- From the quad as the last drag found it to the quad as it is; the identity where there is no such
    // map

    void GetTransformMatrix(T2DMatrix3x3&) const;
    void GetPlanarTransform(T2DLtPlanar&) const;
    void GetPlanarTransform(T2DLtPlanar&, const T2DDblQuad& from) const; // from that one, while it is convex
    void TransformPoint(CPoint&) const;

    // A second time erases it. The context's own transforms come on top: put them aside before, as by
    // SetViewTransform({}).
    void DrawXor(CRenderContext*, const T2DLtBase& toPixels) const;

    // ---- Corners count clockwise from the left top; edge i follows corner i.

    static Handle GetHandleFromCorner(int);
    static Handle GetHandleFromEdge(int);
    static int    GetCornerFromHandle(Handle); // -1: it is none
    static int    GetEdgeFromHandle(Handle);
    static bool   IsCornerHandle(Handle);
    static bool   IsEdgeHandle(Handle);

    static Transform GetOperation(Transform transform) { return Transform(transform & 0xFF); }
    static bool      IsConstrain(Transform transform) { return transform & Constrain; }
    static bool      IsReflect(Transform transform) { return transform & Reflect; }

    static T2DDblSize  ConstrainDragSize(const T2DDblSize&); // onto the nearest axis or diagonal
    static T2DDblPoint InvertY(const T2DDblPoint& point) { return {point.x, -point.y}; }
    static Direction   Rotate90(Direction); // of a pair

protected:
    void SetState(State value) { state = value; }

private:
    struct Shape {
        static constexpr double far = -30000;

        T2DDblQuad  corners{{far, far}, {far, far}, {far, far}, {far, far}};
        T2DDblPoint centre{far, far};
        Handle      centreOn = Centre; // Centre: in the middle; NoHandle: where the user put it
        bool        isSet    = false;
    };

    Transform GetTransform(State) const;
    Direction GetScaleDirection() const;
    Handle    FindHandle(const T2DLtBase&, CPoint) const;
    Handle    FindSector(const T2DLtBase&, CPoint) const;
    void      UpdateCentre();
    void      DragCentre(const T2DLtBase&, T2DDblSize);

    Shape     shape, saved; // the second as the drag found it
    Handle    handle        = NoHandle;
    Transform dragTransform = NoTransform;
    State     state = Nowhere, dragState = Nowhere;
    CPoint    dragStart, dragEnd;
    bool      dragging    = false;
    double    rotateReach = 1e300; // squared
};

} // namespace TovixGDI
