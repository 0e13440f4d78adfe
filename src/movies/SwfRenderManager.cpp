/*
 * Renders movies for clients that share one worker thread. The worker samples the current frames
 * and hands them as a batch to the host's handler; the host brings the batch to OnRender, which
 * passes the frames to the clients and sets the worker's rate by the time they took. Requests for
 * the same path, size and background share one item, which lives as long as it has clients. Only
 * one batch is under way at a time, guarded by the mutex, and the worker ends with the last item.
 */
#include "src/movies/SwfRenderManager.h"

#include "platform/base/Numbers.h"
#include "platform/base/ProcessEnd.h"

#include <algorithm>

namespace TovixGDI {

ISwfRenderClient::ISwfRenderClient() { SwfRenderManager::GetInstance().RegisterClient(*this); }

// Leaves the renders before the list of clients; this may end the worker and wait for it.
ISwfRenderClient::~ISwfRenderClient() {
    SwfRenderManager::GetInstance().Stop(*this);
    SwfRenderManager::GetInstance().UnregisterClient(*this);
}

// ---- The worker

SwfRenderManagerThread::~SwfRenderManagerThread() {
    Abort();
    WaitUntilFinished();
}

bool SwfRenderManagerThread::RegisterThread(SwfRenderWrapper& wrapper) {
    const TCRecursiveLock lock(section);
    const bool            isNew = !std::ranges::count(wrappers, &wrapper);
    if (isNew)
        wrappers.push_back(&wrapper);
    return isNew;
}

bool SwfRenderManagerThread::UnregisterThread(SwfRenderWrapper& wrapper) {
    const TCRecursiveLock lock(section);
    return std::erase(wrappers, &wrapper);
}

// Go divides by the rate, so 0 must not get through.
void SwfRenderManagerThread::SetFps(unsigned rate) { fps = rate ? rate : SwfRenderManager::DefaultFps; }

// Between two samples, batches without frames have the windows draw at their own rates.
void SwfRenderManagerThread::Go() {
    using Clock               = std::chrono::steady_clock;
    SwfRenderManager& manager = SwfRenderManager::GetInstance();
    const auto        after   = [](unsigned rate) { return std::chrono::milliseconds(1000 / rate); };
    for (Clock::time_point sample = Clock::now(); !IsAborting();) {
        const Clock::time_point now      = Clock::now();
        const bool              samples  = now >= sample;
        unsigned                drawRate = 1;
        SwfRenderManager::Batch batch;
        TCRecursiveLock         lock(section);
        for (SwfRenderWrapper* const wrapper : wrappers) {
            drawRate = std::max(drawRate, wrapper->GetWindow().GetFps());
            if (samples)
                batch.push_back(new SwfRenderFrame{wrapper->GetCurrentFrame(), wrapper->GetId(),
                                                   wrapper->GetSwfFile(), wrapper->GetSize()});
        }
        const bool idle = wrappers.empty();
        // Let go before Post, which calls the host's handler; wrappers can come and go meanwhile.
        lock.unlock();
        // Post takes over the frames even when it refuses the batch. The next sample is then not
        // put off, and the worker tries again after its pause.
        if (!idle && manager.Post(batch) && samples)
            sample = now + after(fps);
        Clock::duration pause = after(idle ? SwfRenderManager::DefaultFps : drawRate);
        // With windows at 25 frames a second the pause is 40 ms, or 10 if the next sample is 10 ms
        // away. It is rounded up, and at least 1, so that the loop does not spin.
        if (const auto left = sample - Clock::now(); left.count() > 0)
            pause = std::min(pause, left);
        Sleep(DWORD(std::max<int64_t>(std::chrono::ceil<std::chrono::milliseconds>(pause).count(), 1)));
    }
}

// ---- Renders

struct SwfRenderManager::Posted {
    // The host sees plain pointers, while frames owns what they point to. Delivery goes by frames,
    // whatever the host does to the batch.
    explicit Posted(const Batch& batch) : batch(batch), frames(batch.begin(), batch.end()) {}

    Batch                                        batch; // what the host is shown
    std::vector<std::unique_ptr<SwfRenderFrame>> frames;
};

SwfRenderManager::RenderItemOptions::RenderItemOptions(const TCSwfFile& file, const CSize& size,
                                                       const DWORD* background)
    : file(file), size(size), background(background ? std::optional(*background) : std::nullopt) {}

bool SwfRenderManager::RenderItemOptions::operator==(const RenderItemOptions& other) const {
    return file.path == other.file.path && size == other.size && background == other.background;
}

SwfRenderManager::~SwfRenderManager() { Stop(); }

SwfRenderManager& SwfRenderManager::GetInstance() {
    static SwfRenderManager            manager;
    // Runs once, with the first call, so that the worker is stopped and the handler let go at the
    // end of the process.
    [[maybe_unused]] static const bool ends = AtProcessEnd([] {
        manager.Stop();
        manager.SetMainThreadHandler({});
    });
    return manager;
}

void SwfRenderManager::SetMainThreadHandler(Handler post) {
    const std::lock_guard lock(mutex);
    // The old handler leaves in the parameter and is destroyed after the lock is released, so its
    // destructor may call the manager.
    handler.swap(post);
}

SwfRenderManager::Handler SwfRenderManager::GetMainThreadHandler() const {
    const std::lock_guard lock(mutex);
    return handler;
}

bool SwfRenderManager::IsBusy() const {
    const std::lock_guard lock(mutex);
    return posted || delivering;
}

void SwfRenderManager::RegisterClient(ISwfRenderClient& client) { clients.push_back(&client); }

void SwfRenderManager::UnregisterClient(ISwfRenderClient& client) {
    if (const auto found = std::ranges::find(clients, &client); found != clients.end())
        clients.erase(found);
}

SwfRenderManager::RenderItem* SwfRenderManager::Find(unsigned id) {
    const auto found = std::ranges::find(items, id, &RenderItem::id);
    return found == items.end() ? nullptr : found->get();
}

SwfRenderManager::RenderItem* SwfRenderManager::Find(const RenderItemOptions& options) {
    const auto found = std::ranges::find(items, options, &RenderItem::options);
    return found == items.end() ? nullptr : found->get();
}

unsigned SwfRenderManager::RenderFile(ISwfRenderClient& client, const TCSwfFile& file, const CSize& size,
                                      const DWORD* background) {
    if (!worker)
        worker = std::make_unique<SwfRenderManagerThread>();
    worker->Start();
    const RenderItemOptions options(file, size, background);
    RenderItem*             item = Find(options);
    if (!item) {
        // The wrapper and the item get the same number; it goes up only once both have it.
        auto wrapper = std::make_unique<SwfRenderWrapper>(*worker, nextId, file, size, background);
        item         = items.emplace_back(new RenderItem{options, nextId++, std::move(wrapper)}).get();
    }
    if (!std::ranges::count(item->clients, &client))
        item->clients.push_back(&client);
    return item->id;
}

void SwfRenderManager::Leave(ISwfRenderClient& client, RenderItem* item) {
    if (item)
        std::erase(item->clients, &client);
    // Sweeps all items, so Stop can take a client off each of them first and then call this with
    // no item.
    std::erase_if(items, [](const auto& one) { return one->clients.empty(); });
    StopManagerThread();
}

void SwfRenderManager::Stop() {
    // The wrappers were made with a reference to the worker and have to go before it.
    items.clear();
    StopManagerThread();
}

void SwfRenderManager::Stop(ISwfRenderClient& client) {
    for (const auto& item : items)
        std::erase(item->clients, &client);
    Leave(client, nullptr);
}

void SwfRenderManager::Stop(ISwfRenderClient& client, unsigned id) { Leave(client, Find(id)); }

void SwfRenderManager::Stop(ISwfRenderClient& client, const TCSwfFile& file, const CSize& size,
                            const DWORD* background) {
    Leave(client, Find({file, size, background}));
}

void SwfRenderManager::StopManagerThread() {
    if (!items.empty() || !worker)
        return;
    worker->Abort();
    // The worker may be inside the host's handler just now, so the handler must not wait for the
    // thread that calls this.
    worker->WaitUntilFinished();
    worker.reset();
}

void SwfRenderManager::HandleClick(unsigned id, CPoint pixel) {
    if (const RenderItem* const item = Find(id))
        item->wrapper->HandleClick(pixel);
}

// ---- Batches

void SwfRenderManager::OnThreadedRender(const Batch& batch) {
    if (!batch.empty())
        Post(batch);
}

bool SwfRenderManager::Post(const Batch& batch) {
    const auto       own    = std::make_shared<Posted>(batch);
    const unsigned   number = message;
    std::unique_lock lock(mutex);
    // A batch still waiting or being delivered makes this one drop out, and own frees its frames.
    if (posted || delivering || !handler || !number)
        return false;
    const Handler post = handler;
    // Set before the handler is called, since the host may reach OnRender before the handler
    // returns. That takes the mutex too, so the lock is released first.
    posted             = own;
    lock.unlock();
    if (post(number, &own->batch))
        return true;
    lock.lock();
    // OnRender may have taken the batch meanwhile, and another may have followed; only this one is
    // withdrawn.
    if (posted == own)
        posted.reset();
    return false;
}

// A client may stop any render and destroy any client, itself too.
void SwfRenderManager::Deliver(const SwfRenderFrame& frame) {
    const RenderItem* const item = Find(frame.id);
    if (!item)
        return;
    // Copies, as the first client called may end the item. Each client is looked up again by its
    // address before its turn, so one that has been stopped or destroyed is not called.
    const RenderItemOptions options = item->options;
    for (ISwfRenderClient* const client : std::vector(item->clients))
        if (const RenderItem* const still = Find(frame.id);
            still && std::ranges::count(still->clients, client))
            client->OnFrameRendered(frame.frame, frame.id, options.file, options.size,
                                    options.background ? &*options.background : nullptr);
}

// Keeps delivery to about a third of the time: 100 ms allow about 3 frames a second. However slow
// the clients are, the rate stays at 1 or more.
unsigned SwfRenderManager::GetFpsAfter(double milliseconds) {
    return milliseconds > 0 ? std::clamp(Clamp<unsigned>(1000 / (milliseconds * 3)), 1u, DefaultFps)
                            : DefaultFps;
}

void SwfRenderManager::OnRender(Batch* batch) {
    std::unique_lock lock(mutex);
    // No batch means that the posted one is given up, and the worker may post again.
    if (!batch)
        posted.reset();
    // Compared by address only, so a batch that is out of date is ignored without being read.
    if (!posted || batch != &posted->batch)
        return;
    const std::shared_ptr<Posted> own = std::move(posted);
    // Holds off new batches until the clients are done, even if one of them comes back here
    // through a message loop.
    delivering                        = true;
    lock.unlock();
    // The deleter runs although the pointer is null, and so clears the flag on each way out.
    const std::shared_ptr<void> done(nullptr, [this](void*) { // also when a client throws
        const std::lock_guard ending(mutex);
        delivering = false;
    });

    for (const auto& item : items)
        if (SwfRenderWindow& window = item->wrapper->GetWindow(); window.IsTimerDue())
            window.OnTimer();
    // A batch without frames serves only the timers and leaves the rate alone.
    if (own->frames.empty())
        return;
    const auto start = std::chrono::steady_clock::now();
    for (const auto& frame : own->frames)
        Deliver(*frame);
    for (ISwfRenderClient* const client : std::vector(clients))
        if (std::ranges::count(clients, client))
            client->OnFramesDelivered();
    // A client may have stopped the last render, and the worker with it.
    if (worker)
        worker->SetFps(GetFpsAfter(
            std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count()));
}

} // namespace TovixGDI
