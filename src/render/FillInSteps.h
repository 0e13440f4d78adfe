#pragma once

#include "src/fills/Fill.h"
#include "src/render/BorrowingSessions.h"

namespace TovixGDI {

// For a fill whose colours are made first, and then changed by the context. What the context changes replaces
// the fill's own changes, and brightness comes before recolouring: under a brightness, a fill's own
// recolouring is the context's while this lives.
class FillInSteps : Session {
public:
    FillInSteps(CRenderContextStack& context, const CFill* fill)
        : recolour(&context, fill && context.CurrentColourAttributes() && !context.CurrentReColour()
                                 ? fill->GetReColour()
                                 : nullptr),
          first(fill) {
        if (!fill || (!context.CurrentReColour() && !context.CurrentColourAttributes()))
            return;
        plain = fill->CloneWithAdjustments();
        if (context.CurrentReColour())
            plain->SetReColour(nullptr);
        if (context.CurrentColourAttributes())
            plain->SetColourAttributes(nullptr);
        first = plain.get();
    }

    const CFill* GetFirst() const { return first; }

private:
    BorrowingSession<CColour, &CRenderContextStack::PushReColour, &CRenderContextStack::PopReColour> recolour;
    Kernel::CPtr<CFill>                                                                              plain;
    const CFill*                                                                                     first;
};

} // namespace TovixGDI
