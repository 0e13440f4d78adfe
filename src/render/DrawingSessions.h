// Scopes for the steps that kinds of render context break an object into
#pragma once

#include "src/attributes/FineLine.h"
#include "src/render/RenderContext.h"
#include "src/render/Sessions.h"

namespace TovixGDI {

// Gives a device its paint for one step of an object, and takes it away however the step ends
class PaintSession : Session {
public:
    PaintSession(CDevice& device, const CFill* fill, const CFill* transparency, const CGDIPen* edge = nullptr)
        : device(device), previousFill(device.GetFill()), previousTransparency(device.GetTransparency()),
          previousEdge(device.GetEdge()) {
        device.SetTransparency(transparency);
        device.SetFill(fill);
        device.SetEdge(edge);
    }

    ~PaintSession() {
        device.SetEdge(previousEdge);
        device.SetFill(previousFill);
        device.SetTransparency(previousTransparency);
    }

private:
    CDevice&       device;
    const CFill*   previousFill;
    const CFill*   previousTransparency;
    const CGDIPen* previousEdge;
};

class FillModeSession : Session {
public:
    FillModeSession(CRenderContext& context, int mode)
        : context(context), previous(context.SetPolyFillMode(mode)) {}
    ~FillModeSession() { context.SetPolyFillMode(previous); }

private:
    CRenderContext& context;
    int             previous;
};

// While text is drawn, whatever it is drawn as
class TextSession : Session {
public:
    explicit TextSession(CRenderContext& context)
        : context(context), previous(context.SetRCFlag(RC_Flags::Text, true)) {}
    ~TextSession() { context.SetRCFlag(RC_Flags::Text, previous); }

private:
    CRenderContext& context;
    bool            previous;
};

// There must be points.
class ClipAreaSession : Session {
public:
    ClipAreaSession(CRenderContext& context, const T2DArrayPoint& area, const CArray<int>* counts = nullptr,
                    const ClipParameters* parameters = nullptr)
        : context(context) {
        context.PushClipArea(&area, counts, parameters);
    }
    ClipAreaSession(CRenderContext& context, const T2DPolyCurve& area, const ClipParameters* parameters)
        : context(context) {
        context.PushClipCurveArea(area, parameters);
    }
    ~ClipAreaSession() { context.PopClipArea(); }

private:
    CRenderContext& context;
};

// Hides the meshes
class UnwarpedSession : Session {
public:
    explicit UnwarpedSession(CRenderContextStack& context) : context(context) { context.PushMesh(nullptr); }
    ~UnwarpedSession() { context.PopMesh(); }

private:
    CRenderContextStack& context;
};

// Other units to draw in, with a pen, a brush and an edge that look the same there
class UnitsSession : Session {
public:
    UnitsSession(CRenderContext* context, const T2DLtGeneral& toPlace)
        : pen(context, *InUnits(*context->CurrentPen(), toPlace.GetInverse())),
          brush(context, *context->CurrentBrush()->GetTransformed(toPlace.GetInverse(), true)),
          edge(context, *InUnits(*context->CurrentEdge(), toPlace.GetInverse())), units(context, toPlace) {}

private:
    CPenSession       pen;
    CBrushSession     brush;
    CEdgeSession      edge;
    CTransformSession units;
};

// The shape in such units, while this lives. Itself, where its own cannot be seen, nor turn its line
template <class Shape>
class FineShape : Session {
public:
    FineShape(CRenderContext* context, const Shape& given, bool turnsLine = false) : shape(given) {
        // Measuring goes through all points, and most pages need no fine units whatever the box.
        if (!(turnsLine || context->NeedsFineUnits({})) || !FitsFineUnits(GetBox()))
            return;
        fine.emplace(given).Transform(T2DLtScale(FineLine::perUnit));
        units.emplace(context, T2DLtScale(1. / FineLine::perUnit));
    }

    const Shape& operator*() const { return fine ? *fine : shape; }

private:
    CRect GetBox() const {
        if constexpr (requires { shape.GetApproxBBox(); })
            return shape.GetApproxBBox();
        else
            return shape.GetBBox();
    }

    const Shape&                shape;
    std::optional<Shape>        fine;
    std::optional<UnitsSession> units;
};

template <class Undo>
class AtScopeEnd : Session {
public:
    explicit AtScopeEnd(Undo undo) : undo(undo) {}
    ~AtScopeEnd() { undo(); }

private:
    Undo undo;
};

} // namespace TovixGDI
