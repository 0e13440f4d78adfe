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
    // onFailure: memory ran out while the queue was blended, or an entity could not be prepared
    explicit CBitmapDeviceBlenderThread(int workers, std::function<void()> onFailure = {});

    int  GetWorkerCount() const { return workers; }
    bool IsIdle() const { return filling.count == 0 && blending.count == 0; }
    bool IsQueueing() const { return sessions > 0 && !held; }

    // The two ends of a session; they nest. What is queued by then is still blended.
    void Start() { ++sessions; }
    void Abort() { sessions -= sessions > 0; }

    // An entity to prepare. Until AddEntity queues it, it is the same one.
    CBitmapDeviceBlendEntity& GetFreeEntity();
    void                      AddEntity();

    // One of the caller's. If it is still to be prepared, it keeps its place: `await` is called before it is
    // read, and answers whether that went well.
    void AddEntity(Kernel::CPtr<CBitmapDeviceBlendEntity>, std::function<bool()> await = {});

    bool WaitUntilFinished(); // blends what is queued; false: there was a failure
    void Hold(bool hold);     // the same; then nothing is queued until it is let go

private:
    struct Guest {
        size_t                place;
        std::function<bool()> await;
    };

    struct Queue {
        std::vector<Kernel::CPtr<CBitmapDeviceBlendEntity>> entities; // those queued, then spare ones or null
        std::vector<CRect> areas; // side by side, for every stripe looks at all of them
        std::vector<Guest> guests;
        CRect              all;
        size_t             count    = 0;
        int64_t            bytes    = 0; // of masks
        const ClipMap*     lastClip = nullptr;
    };

    Kernel::CPtr<CBitmapDeviceBlendEntity>& GetFreePlace();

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
    // Null: nothing changes.
    [[nodiscard]] explicit CBitmapDeviceBlenderThreadSession(CBitmapDeviceBlenderThread*);
    [[nodiscard]] explicit CBitmapDeviceBlenderThreadSession(CBitmapRC*);
    CBitmapDeviceBlenderThreadSession(const CBitmapDeviceBlenderThreadSession&)            = delete;
    CBitmapDeviceBlenderThreadSession& operator=(const CBitmapDeviceBlenderThreadSession&) = delete;
    ~CBitmapDeviceBlenderThreadSession() override;

private:
    CBitmapDeviceBlenderThread* blender;
};

} // namespace TovixGDI
