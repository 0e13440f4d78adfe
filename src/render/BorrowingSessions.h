// Sessions for players, which push what is kept alive elsewhere. Null pushes nothing.
#pragma once

#include "src/render/DrawingSessions.h"

namespace TovixGDI {

template <class Attribute, auto push, auto pop>
class BorrowingSession : Session {
public:
    BorrowingSession(CRenderContextStack* on, const Attribute* attribute)
        : context(attribute ? on : nullptr) {
        if (context)
            (context->*push)(attribute);
    }
    ~BorrowingSession() {
        if (context)
            (context->*pop)();
    }

private:
    CRenderContextStack* context;
};

using BorrowedPen  = BorrowingSession<CGDIPen, &CRenderContextStack::PushPen, &CRenderContextStack::PopPen>;
using BorrowedEdge = BorrowingSession<CGDIPen, &CRenderContextStack::PushEdge, &CRenderContextStack::PopEdge>;
using BorrowedBrush =
    BorrowingSession<CGDIBrush, &CRenderContextStack::PushBrush, &CRenderContextStack::PopBrush>;
using BorrowedFont =
    BorrowingSession<CGDIFont, &CRenderContextStack::PushFont, &CRenderContextStack::PopFont>;
using BorrowedMesh =
    BorrowingSession<T2DMesh_Net, &CRenderContextStack::PushMesh, &CRenderContextStack::PopMesh>;
using BorrowedColourMapper = BorrowingSession<CColourMapper, &CRenderContextStack::PushColourMapper,
                                              &CRenderContextStack::PopColourMapper>;
using BorrowedTransparencyAttributes =
    BorrowingSession<CTransparencyAttributes, &CRenderContextStack::PushTransparencyAttributes,
                     &CRenderContextStack::PopTransparencyAttributes>;

} // namespace TovixGDI
