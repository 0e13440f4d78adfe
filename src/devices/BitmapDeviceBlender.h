#pragma once

#include "src/devices/BlendEntity.h"

#include <functional>

namespace TovixGDI {

class CBitmapRC;

// Shares the drawing of a page among several threads. While a session is open, shapes are prepared and
// queued. Then each worker takes stripes of the page and blends the whole queue into them, in order: no
// locks, rows that stay in the worker's cache, and the same bytes as on one thread.
//
// All members are for the drawing thread.
class CBitmapDeviceBlenderThread {
public:
    // onFailure: memory ran out while the queue was blended
    CBitmapDeviceBlenderThread(int workers, std::function<void()> onFailure);

    int  GetWorkerCount() const { return workers; }
    bool IsIdle() const { return queued == 0; }
    bool IsQueueing() const { return sessions > 0 && !held; }

    // An entity to prepare. Until AddEntity queues it, it is the same one.
    CBitmapDeviceBlendEntity& GetFreeEntity();
    void                      AddEntity();

    void WaitUntilFinished(); // blends what is queued
    void Hold(bool hold);     // the same; then nothing is queued until it is let go

private:
    friend class CBitmapDeviceBlenderThreadSession;

    void BlendQueue() const;

    int                   workers;
    std::function<void()> onFailure;
    int                   sessions = 0;
    bool                  held     = false;

    std::vector<std::unique_ptr<CBitmapDeviceBlendEntity>> entities; // the queue, then spare ones
    size_t                                                 queued      = 0;
    int64_t                                                queuedBytes = 0; // of masks
};

// While one lives, a render context with several threads uses them. When it ends, all is drawn.
class CBitmapDeviceBlenderThreadSession : public CObject {
public:
    explicit CBitmapDeviceBlenderThreadSession(CBitmapDeviceBlenderThread*); // null: nothing changes
    explicit CBitmapDeviceBlenderThreadSession(CBitmapRC*);
    CBitmapDeviceBlenderThreadSession(const CBitmapDeviceBlenderThreadSession&)            = delete;
    CBitmapDeviceBlenderThreadSession& operator=(const CBitmapDeviceBlenderThreadSession&) = delete;
    ~CBitmapDeviceBlenderThreadSession() override;

private:
    CBitmapDeviceBlenderThread* blender;
};

} // namespace TovixGDI
