#pragma once

#include "src/attributes/Brush.h"
#include "src/attributes/Clip.h"
#include "src/attributes/Pen.h"
#include "src/render/RenderContextSurface.h"
#include "src/text/Font.h"

// Objects that change the drawing state for the length of a scope, also of one that an exception leaves. One
// without a name ends at once, and one on the heap must end before the next that takes its place begins.

namespace TovixGDI {

class Session {
public:
    Session()                          = default;
    Session(const Session&)            = delete;
    Session& operator=(const Session&) = delete;
};

// Pushes an attribute of its own: a copy, or one made from the arguments of one of its constructors.
template <class Attribute, class Context, auto push, auto pop>
class AttributeSession : Session {
public:
    template <class... Arguments>
    [[nodiscard]] explicit AttributeSession(Context* context, const Arguments&... arguments)
        : attribute(arguments...), context(context) {
        (context->*push)(&attribute);
    }

    ~AttributeSession() { (context->*pop)(); }

private:
    Attribute attribute;
    Context*  context;
};

template <class Attribute, auto push, auto pop>
using StackSession = AttributeSession<Attribute, CRenderContextStack, push, pop>;
template <class Attribute, auto push, auto pop>
using SurfaceSession = AttributeSession<Attribute, CRenderContextSurface, push, pop>;

using CPenSession  = StackSession<CGDIPen, &CRenderContextStack::PushPen, &CRenderContextStack::PopPen>;
using CEdgeSession = StackSession<CGDIPen, &CRenderContextStack::PushEdge, &CRenderContextStack::PopEdge>;
using CBrushSession =
    StackSession<CGDIBrush, &CRenderContextStack::PushBrush, &CRenderContextStack::PopBrush>;
using CFontSession = StackSession<CGDIFont, &CRenderContextStack::PushFont, &CRenderContextStack::PopFont>;
using CClipSession = StackSession<CClip, &CRenderContextStack::PushClip, &CRenderContextStack::PopClip>;

using CSurfacePenSession   = SurfaceSession<CSurfacePen, &CRenderContextSurface::PushSurfacePen,
                                          &CRenderContextSurface::PopSurfacePen>;
using CSurfaceBrushSession = SurfaceSession<CSurfaceBrush, &CRenderContextSurface::PushSurfaceBrush,
                                            &CRenderContextSurface::PopSurfaceBrush>;

class CTransformSession : Session {
public:
    [[nodiscard]] CTransformSession(CRenderContextStack* context, const T2DLtGeneral& transform)
        : context(context) {
        context->PushWorldTransform(transform);
    }
    [[nodiscard]] CTransformSession(CRenderContextStack* context, const CRect& to, const CRect& from)
        : CTransformSession(context, T2DLtGeneral(to, from)) {}

    ~CTransformSession() { context->PopWorldTransform(); }

private:
    CRenderContextStack* context;
};

class CMeshSession : Session {
public:
    [[nodiscard]] CMeshSession(CRenderContextStack*, const T2DMesh_Net*); // neither may be null
    ~CMeshSession();

private:
    CRenderContextStack* context = nullptr;
};

// Queued drawing is finished first, and none is queued meanwhile.
class CSynchronousRenderSession : Session {
public:
    [[nodiscard]] explicit CSynchronousRenderSession(CRenderContextStack* context) : context(context) {
        context->ForceSynchronousRender();
    }

    ~CSynchronousRenderSession() { context->ReleaseSynchronousRender(); }

private:
    CRenderContextStack* context;
};

} // namespace TovixGDI
