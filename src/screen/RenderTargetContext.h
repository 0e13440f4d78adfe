#pragma once

#include "src/rendertarget/IRenderTarget.h"
#include "src/rendertree/AbortFlag.h"

namespace TovixGDI {

// What a host is given to draw a page with. Copies share the target and the flag; both are held by count, so
// they come from Kernel::MakePtr.
class RenderTargetContext : public Kernel::CRefCount {
public:
    RenderTargetContext() = default;
    explicit RenderTargetContext(IRenderTarget* target) : target(target) {}

    virtual Kernel::CPtr<RenderTargetContext> Clone() const {
        return Kernel::MakePtr<RenderTargetContext>(*this);
    }

    IRenderTarget* GetRenderTarget() const { return target.get(); } // may be null
    void           SetRenderTarget(Kernel::CPtr<IRenderTarget> other) { target = std::move(other); }

    AbortFlag* GetAbortFlag() const { return flag.get(); }
    void       SetAbortFlag(AbortFlag* other) { flag = other ? other : Kernel::MakePtr<AbortFlag>(); }
    void       SetAbort(bool abort) { flag->SetAbort(abort); }
    bool       IsAborting() const { return flag->IsAborting(); }

private:
    Kernel::CPtr<IRenderTarget> target;
    Kernel::CPtr<AbortFlag>     flag = Kernel::MakePtr<AbortFlag>();
};

// The host's drawing of its page. It does not keep the contexts, and returns early once they are aborting.
class RenderTargetDraw {
public:
    virtual ~RenderTargetDraw() = default;

    virtual void Draw(RenderTargetContext*)                                                = 0;
    virtual void DrawWithBackBuffer(RenderTargetContext*, RenderTargetContext* backBuffer) = 0;
};

} // namespace TovixGDI
