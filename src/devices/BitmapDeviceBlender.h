#pragma once

#include "platform/common/StartedLoop.h"
#include "src/devices/BlendEntity.h"

#include <atomic>
#include <functional>
#include <optional>

namespace TovixGDI {

class CBitmapRC;

// Shares the drawing of a page among several threads. While a session is open, shapes are prepared and
// queued. Then each worker takes stripes of the page and blends the whole queue into them, in order: no
// locks, rows that stay in the worker's cache, and the same bytes as on one thread. Meanwhile the next queue
// fills.
//
// All members are for the drawing thread.
class CBitmapDeviceBlenderThread {
public:
    // onFailure: memory ran out while the queue was blended
    CBitmapDeviceBlenderThread(int workers, std::function<void()> onFailure);

    int  GetWorkerCount() const { return workers; }
    bool IsIdle() const { return filling.count == 0 && blending.count == 0; }
    bool IsQueueing() const { return sessions > 0 && !held; }

    // An entity to prepare. Until AddEntity queues it, it is the same one.
    CBitmapDeviceBlendEntity& GetFreeEntity();
    void                      AddEntity();

    void WaitUntilFinished(); // blends what is queued
    void Hold(bool hold);     // the same; then nothing is queued until it is let go

private:
    friend class CBitmapDeviceBlenderThreadSession;

    struct Queue {
        std::vector<std::unique_ptr<CBitmapDeviceBlendEntity>> entities; // those queued, then spare ones
        std::vector<CRect> areas; // side by side, for every stripe looks at all of them
        CRect              all;
        size_t             count = 0;
        int64_t            bytes = 0; // of masks
    };

    void StartBlending();
    void FinishBlending();
    void BlendStripes();

    int                   workers;
    std::function<void()> onFailure;
    int                   sessions = 0;
    bool                  held     = false;

    Queue                      filling, blending;
    std::atomic<int>           nextStripe = 0;
    bool                       failed     = false; // and not yet told
    std::optional<StartedLoop> loop;               // last: it ends before what it reads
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
