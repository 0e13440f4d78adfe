// One render of a movie: its player and its bitmaps. Only the host's thread writes pixels.
#pragma once

#include "src/bitmaps/LtBitmap.h"
#include "src/movies/ShockwaveFlash.h"
#include "src/movies/SwfFile.h"

#include <atomic>
#include <optional>

namespace TovixGDI {

class SwfRenderManagerThread;
class SwfRenderWrapper;

// It has no timer of its own: the manager calls OnTimer before it delivers a frame, when that is due.
class SwfRenderWindow {
public:
    explicit SwfRenderWindow(SwfRenderWrapper* wrapper) : wrapper(wrapper) {}

    void OnCreate(); // without an area there is no player and no frame
    void OnTimer();  // brings the frame up to date, in place
    bool IsTimerDue() const { return Clock::now() >= due; }

    unsigned GetFps() const { return fps; }
    void     SetFps(unsigned); // 0: 30
    void     OnFpsChanged();

    void HandleClick(CPoint);

    Kernel::CPtr<CLtBitmap> GetCurrentFrame() const { return frame; }

    // Colours and alpha from the same picture on black and on white; all of 32 bits and of one size
    static void CalculateAlpha(Kernel::CPtr<CLtBitmap> destination, Kernel::CPtr<CLtBitmap> onBlack,
                               Kernel::CPtr<CLtBitmap> onWhite);

private:
    using Clock = std::chrono::steady_clock;

    SwfRenderWrapper*                 wrapper;
    std::unique_ptr<TCShockwaveFlash> control;
    Kernel::CPtr<CLtBitmap>           frame, onBlack, onWhite;
    std::atomic<unsigned>             fps = 30; // the worker asks for it
    Clock::time_point                 due;
};

class SwfRenderWrapper {
public:
    // The background is 0xRRGGBB. Null: frames have alpha.
    SwfRenderWrapper(SwfRenderManagerThread&, unsigned id, const TCSwfFile&, const CSize&,
                     const DWORD* background);
    SwfRenderWrapper(const SwfRenderWrapper&)            = delete;
    SwfRenderWrapper& operator=(const SwfRenderWrapper&) = delete;
    virtual ~SwfRenderWrapper();

    const DWORD*            GetBackgroundColour() const { return background ? &*background : nullptr; }
    unsigned                GetId() const { return id; }
    const TCSwfFile&        GetSwfFile() const { return file; }
    const CSize&            GetSize() const { return size; }
    Kernel::CPtr<CLtBitmap> GetCurrentFrame() const { return frame; }
    SwfRenderWindow&        GetWindow() { return window; }

    void HandleClick(CPoint point) { window.HandleClick(point); }

private:
    SwfRenderManagerThread&    worker;
    Kernel::CPtr<CLtBitmap>    frame;
    const unsigned             id;
    const TCSwfFile            file;
    const CSize                size;
    const std::optional<DWORD> background;
    SwfRenderWindow            window{this};
};

} // namespace TovixGDI
