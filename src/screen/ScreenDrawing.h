#pragma once

#include "platform/common/Locks.h"
#include "src/render/RenderContextStack.h"
#include "src/rendertarget/IBitmapRenderTarget.h"
#include "src/screen/RenderTargetContext.h"

namespace TovixGDI {

struct InvalidBatch;

// Keeps the invalid areas of a window, and redraws them into its render target; examples/window.cpp shows
// how. A back buffer is clipped, erased and scrolled alike, and otherwise left to the host. Any thread may
// abort. For all else, hosts that use several threads take the lock themselves.
class ScreenDrawing {
public:
    using Context = Kernel::CPtr<RenderTargetContext>;

    static constexpr unsigned recordingTimeLimit = 650; // milliseconds

    void           SetRenderContext(Context other) { context = std::move(other); }
    void           SetBackBufferRenderContext(Context other) { backContext = std::move(other); }
    const Context& GetRenderContext() const { return context; }
    const Context& GetBackBufferRenderContext() const { return backContext; }

    // Null: there is no such target, or it has no bitmap behind it.
    Kernel::CPtr<IBitmapRenderTarget> GetBitmapTarget() const;
    Kernel::CPtr<IBitmapRenderTarget> GetBackBufferBitmapTarget() const;

    // The pixels of the window, as the target's device clip rectangle. No invalid area is drawn beyond them.
    bool   Create(const CRect&);
    void   SetRect(const CRect&);
    CPoint GetOrigin() const { return frame.TopLeft(); }

    // Each as the bytes of a pixel, the first one lowest: in RGB that is blue, unlike in a COLORREF. At first
    // white, and no ink.
    void         SetEraseColour(DWORD rgb, DWORD cmyk);
    const DWORD& GetEraseCol() const { return eraseColour; }

    void SetActive(bool value) { active = value; } // false: nothing is drawn, erased or scrolled
    bool IsActive() const { return active; }

    // Areas are in the units of the page. One that joins the next is drawn in the same call as that. Give a
    // large selection as one area: thousands of small ones take ten times as long.
    void AddInvalidArea(const CRect& area, bool joinNext = false) { areas.push_back({area, joinNext}); }
    void AddInvalidAreaSmartMerge(const CRect&); // into the first with which it wastes at most a fifth
    void ClearInvalidAreas() { areas.clear(); }
    bool HasInvalidAreas() const { return !areas.empty(); }
    void SetAutoClearInvalidAreas(bool value) {
        autoClear = value;
    } // at first on: Draw clears even aborted ones

    void Erase(const CRect& pixels);
    void Scroll(int dx, int dy); // what it lays bare is for the host to invalidate

    // With useTree the page is recorded, and replayed on all processors once the host has drawn it: a counted
    // brush or bitmap that it changes between two shapes shows its last state in both. A recording that
    // passes the time limit is given up for direct drawing, now and for good, which is logged. Decoding
    // counts, so load the pictures first (GetBitmap(true)); a new ScreenDrawing records again. Unlimited, it
    // records only while Num Lock is on.
    void Draw(RenderTargetDraw*, bool eraseAreas, bool unlimited, bool useTree);

    void SetAbort(bool); // it holds until it is taken back
    bool IsAborting() const;

    void Lock() const { lock.lock(); }
    void Unlock() const { lock.unlock(); }

private:
    bool DrawThroughTree(RenderTargetDraw&, const InvalidBatch&, unsigned timeLimit);
    void CallHost(RenderTargetDraw&, RenderTargetContext&);

    mutable TCCriticalSection lock;

    Context      context, backContext;
    DWORD        eraseColour = 0xFFFFFF, eraseInks = 0;
    CRect        frame; // of the window; empty: all of the target
    bool         active = true, autoClear = true, treesEnabled = true;
    InvalidAreas areas; // the oldest first
};

} // namespace TovixGDI
