#include "src/devices/BitmapDeviceBlender.h"

#include "platform/common/Bands.h"
#include "src/devices/BitmapRC.h"

#include <atomic>

namespace TovixGDI {
namespace {

constexpr size_t  mostQueued      = 1024;
constexpr int64_t mostQueuedBytes = 64 << 20;
constexpr int     stripeHeight    = 64;

int64_t SizeOf(const Plane& mask) { return mask.view.pitch * mask.view.height; }

// The masks that an entity keeps alive, but for a clip that it shares with the one before
int64_t BytesHeld(const CBitmapDeviceBlendEntity::Content& content, const ClipMap* clipBefore) {
    const bool ownClip = content.clip && content.clip.get() != clipBefore;
    return SizeOf(content.covers) + SizeOf(content.mask) +
           (ownClip ? SizeOf(content.clip->GetFeatheredPart()) : 0);
}

} // namespace

CBitmapDeviceBlenderThread::CBitmapDeviceBlenderThread(int workers, std::function<void()> onFailure)
    : workers(workers), onFailure(std::move(onFailure)) {}

CBitmapDeviceBlendEntity& CBitmapDeviceBlenderThread::GetFreeEntity() {
    if (queued == entities.size())
        entities.push_back(std::make_unique<CBitmapDeviceBlendEntity>());
    return *entities[queued];
}

void CBitmapDeviceBlenderThread::AddEntity() {
    const ClipMap* clipBefore = queued > 0 ? entities[queued - 1]->content.clip.get() : nullptr;
    queuedBytes += BytesHeld(GetFreeEntity().content, clipBefore);
    if (++queued == mostQueued || queuedBytes > mostQueuedBytes)
        WaitUntilFinished();
}

void CBitmapDeviceBlenderThread::BlendQueue() const {
    std::vector<CRect> areas; // side by side, for every stripe looks at all of them
    CRect              all;
    for (size_t i = 0; i < queued; ++i) {
        areas.push_back(entities[i]->content.area);
        all.UnionRect(all, areas.back());
    }

    const int        stripes = (all.Height() - 1) / stripeHeight + 1;
    std::atomic<int> next    = 0;
    ParallelFor(std::min(workers, stripes), [&](int) {
        for (int stripe = next++; stripe < stripes; stripe = next++) {
            const int   top = all.top + stripe * stripeHeight;
            const CRect part(all.left, top, all.right, top + std::min(stripeHeight, all.bottom - top));
            for (size_t i = 0; i < areas.size(); ++i)
                if (areas[i].top < part.bottom && areas[i].bottom > part.top)
                    entities[i]->Blend(part);
        }
    });
}

void CBitmapDeviceBlenderThread::WaitUntilFinished() {
    if (IsIdle())
        return;
    bool failed = false;
    try {
        BlendQueue();
    } catch (const std::bad_alloc&) {
        failed = true;
    }
    for (size_t i = 0; i < queued; ++i)
        entities[i]->content = {};
    queued      = 0;
    queuedBytes = 0;
    if (failed)
        onFailure();
}

void CBitmapDeviceBlenderThread::Hold(bool hold) {
    WaitUntilFinished();
    held = hold;
}

CBitmapDeviceBlenderThreadSession::CBitmapDeviceBlenderThreadSession(CBitmapDeviceBlenderThread* blender)
    : blender(blender) {
    if (blender)
        ++blender->sessions;
}

CBitmapDeviceBlenderThreadSession::CBitmapDeviceBlenderThreadSession(CBitmapRC* context)
    : CBitmapDeviceBlenderThreadSession(context ? context->GetDeviceBlenderThread() : nullptr) {}

CBitmapDeviceBlenderThreadSession::~CBitmapDeviceBlenderThreadSession() {
    if (!blender)
        return;
    --blender->sessions;
    blender->WaitUntilFinished();
}

} // namespace TovixGDI
