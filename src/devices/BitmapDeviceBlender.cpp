/*
 * Two queues take turns: the drawing thread fills one with entities while worker threads blend the
 * other into the bitmap. AddEntity appends and, at a limit of count or bytes, calls StartBlending,
 * which finishes the blend before, waits for guests still being prepared, swaps the queues and
 * starts the workers. These share out the stripes through one atomic counter and read the queue
 * without locks, which holds because the drawing thread changes it only when no loop runs.
 * WaitUntilFinished brings both queues to empty and reports a failure once.
 */
#include "src/devices/BitmapDeviceBlender.h"

#include "src/devices/BitmapRC.h"

#include <utility>

namespace TovixGDI {
namespace {

constexpr size_t  mostQueued      = 1024;
constexpr size_t  mostGuests      = 64;       // whose masks are not counted
constexpr int64_t mostQueuedBytes = 32 << 20; // in each of the two queues
constexpr int     stripeHeight    = 64;

int64_t SizeOf(const Plane& mask) { return mask.view.pitch * mask.view.height; }

// The masks that an entity keeps alive, but for a clip that it shares with the one before
int64_t BytesHeld(const CBitmapDeviceBlendEntity::Content& content, const ClipMap* clipBefore) {
    // Three shapes in a row under one clip count it once; clips A, B, A count A twice, as only the
    // one before is compared.
    const bool ownClip = content.clip && content.clip.get() != clipBefore;
    return SizeOf(content.covers) + SizeOf(content.mask) +
           (ownClip ? SizeOf(content.clip->GetFeatheredPart()) : 0);
}

} // namespace

CBitmapDeviceBlenderThread::CBitmapDeviceBlenderThread(int workers, std::function<void()> onFailure)
    : workers(workers), onFailure(std::move(onFailure)) {}

Kernel::CPtr<CBitmapDeviceBlendEntity>& CBitmapDeviceBlenderThread::GetFreePlace() {
    if (filling.count == filling.entities.size()) {
        filling.areas.resize(filling.count + 1);
        filling.entities.emplace_back();
    }
    return filling.entities[filling.count];
}

CBitmapDeviceBlendEntity& CBitmapDeviceBlenderThread::GetFreeEntity() {
    auto& entity = GetFreePlace();
    // Null where the place is new or last held a guest; otherwise an entity blended before is used
    // again.
    if (!entity)
        entity = Kernel::MakePtr<CBitmapDeviceBlendEntity>();
    return *entity;
}

void CBitmapDeviceBlenderThread::AddEntity() {
    const auto& content = GetFreeEntity().content;
    filling.bytes += BytesHeld(content, std::exchange(filling.lastClip, content.clip.get()));
    filling.areas[filling.count] = content.area;
    filling.all.UnionRect(filling.all, content.area);
    // Not `==`: guests raise the count without this test, so 1023 entities and two guests make
    // 1025 before the next one comes by here.
    if (++filling.count >= mostQueued || filling.bytes > mostQueuedBytes)
        StartBlending();
}

// Room is made first, for this one cannot be waited for yet.
void CBitmapDeviceBlenderThread::AddEntity(Kernel::CPtr<CBitmapDeviceBlendEntity> entity,
                                           std::function<bool()>                  await) {
    if (!entity)
        return;
    if (filling.guests.size() == mostGuests)
        StartBlending();
    auto& place = GetFreePlace();
    filling.guests.push_back({filling.count, std::move(await)});
    place = std::move(entity);
    ++filling.count;
}

void CBitmapDeviceBlenderThread::BlendStripes() {
    const CRect       all      = blending.all;
    const std::span   areas    = std::span(blending.areas).first(blending.count);
    const auto* const entities = blending.entities.data();
    // Each number is handed out once. 130 rows give stripes 0 to 129 / 64 = 2, of 64, 64 and 2
    // rows.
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
    for (const auto& [place, await] : filling.guests) {
        // The area is known only once the guest is prepared, so the wait comes first. `|=` takes
        // no short cut: after one failure the other guests are still waited for.
        failed |= await && !await();
        filling.areas[place] = filling.entities[place]->GetArea();
        filling.all.UnionRect(filling.all, filling.areas[place]);
    }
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
    // Guests are the caller's and are let go, or GetFreeEntity would hand them out again; own
    // entities stay as spares, without their masks.
    for (const Guest& guest : blending.guests)
        blending.entities[guest.place] = nullptr;
    for (size_t i = 0; i < blending.count; ++i)
        if (blending.entities[i])
            blending.entities[i]->content = {};
    blending.guests.clear();
    blending.all      = {};
    blending.count    = 0;
    blending.bytes    = 0;
    blending.lastClip = nullptr;
}

bool CBitmapDeviceBlenderThread::WaitUntilFinished() {
    if (IsIdle())
        return true;
    StartBlending();
    FinishBlending();
    if (!std::exchange(failed, false))
        return true;
    if (onFailure)
        onFailure();
    return false;
}

void CBitmapDeviceBlenderThread::Hold(bool hold) {
    WaitUntilFinished();
    held = hold;
}

CBitmapDeviceBlenderThreadSession::CBitmapDeviceBlenderThreadSession(CBitmapDeviceBlenderThread* blender)
    : blender(blender) {
    if (blender)
        blender->Start();
}

CBitmapDeviceBlenderThreadSession::CBitmapDeviceBlenderThreadSession(CBitmapRC* context)
    : CBitmapDeviceBlenderThreadSession(context ? context->GetDeviceBlenderThread() : nullptr) {}

CBitmapDeviceBlenderThreadSession::~CBitmapDeviceBlenderThreadSession() {
    if (!blender)
        return;
    blender->Abort();
    blender->WaitUntilFinished();
}

} // namespace TovixGDI
