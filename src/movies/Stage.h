// One movie being played: its frames, its mouse and keys, and its picture. Points are in twips.
#pragma once

#include "src/movies/Timeline.h"

namespace TovixGDI {
class BitmapRenderTarget;
}

namespace TovixGDI::player {

class Stage {
public:
    explicit Stage(TovixSWF::Movie);

    const TovixSWF::Movie& GetMovie() const { return performance.movie; }
    TovixSWF::Interpreter& GetMachine() { return performance.machine; }
    Instance&              GetRoot() { return *root; }
    bool                   IsFrozen() const { return performance.IsFrozen(); }
    bool                   HasChanged() const { return performance.changed; } // since Draw

    void Advance(); // the first call shows the first frame
    void MoveMouse(T2DDblPoint);
    void PressMouse(bool down);
    void PressKey(bool down, int code);

    void Draw(BitmapRenderTarget&, const T2DLtGeneral& toPixels);

private:
    class Painter;

    void RunTasks();
    void Hover();

    Performance performance;
    Instance*   root;

    std::optional<T2DDblPoint> mouse;
    bool                       mouseIsDown = false;
    Instance *                 hovered = nullptr, *pressed = nullptr;
};

} // namespace TovixGDI::player
