#include "src/devices/BitmapDeviceBlender.h"

#include "src/devices/BitmapRC.h"

namespace TovixGDI {
namespace {

constexpr size_t  mostQueued      = 1024;
constexpr int64_t mostQueuedBytes = 32 << 20; // in each of the two queues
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
    if (filling.count == filling.entities.size()) {
        filling.areas.resize(filling.count + 1);
        filling.entities.push_back(std::make_unique<CBitmapDeviceBlendEntity>());
    }
    return *filling.entities[filling.count];
}

void CBitmapDeviceBlenderThread::AddEntity() {
    const auto&    content = GetFreeEntity().content;
    const ClipMap* clipBefore =
        filling.count > 0 ? filling.entities[filling.count - 1]->content.clip.get() : nullptr;
    filling.bytes += BytesHeld(content, clipBefore);
    filling.areas[filling.count] = content.area;
    filling.all.UnionRect(filling.all, content.area);
    if (++filling.count == mostQueued || filling.bytes > mostQueuedBytes)
        StartBlending();
}

void CBitmapDeviceBlenderThread::BlendStripes() {
    const CRect       all      = blending.all;
    const std::span   areas    = std::span(blending.areas).first(blending.count);
    const auto* const entities = blending.entities.data();
    for (int stripe; (stripe = nextStripe++) <= (all.Height() - 1) / stripeHeight;) {
        const int   top = all.top + stripe * stripeHeight;
        const CRect part(all.left, top, all.right, top + std::min(stripeHeight, all.bottom - top));
        for (size_t i = 0; i < areas.size(); ++i)
            if (areas[i].top < part.bottom && areas[i].bottom > part.top)
                entities[i]->Blend(part);
    }
}

void CBitmapDeviceBlenderThread::StartBlending() {
    FinishBlending();
    if (filling.count == 0)
        return;
    std::swap(filling, blending);
    nextStripe = 0;
    try {
        loop.emplace(workers, [this](int) { BlendStripes(); });
    } catch (const std::bad_alloc&) {
        failed = true;
    }
}

void CBitmapDeviceBlenderThread::FinishBlending() {
    try {
        if (loop)
            loop->Finish();
    } catch (const std::bad_alloc&) {
        failed = true;
    }
    loop.reset();
    for (size_t i = 0; i < blending.count; ++i)
        blending.entities[i]->content = {};
    blending.all   = {};
    blending.count = 0;
    blending.bytes = 0;
}

void CBitmapDeviceBlenderThread::WaitUntilFinished() {
    if (IsIdle())
        return;
    StartBlending();
    FinishBlending();
    if (std::exchange(failed, false))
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
