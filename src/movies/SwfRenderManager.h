// Plays movies off screen and hands their frames to clients. A worker samples them; each batch reaches the
// host's thread through the host's own message queue:
//
//     auto& manager = SwfRenderManager::GetInstance();
//     manager.SetMainThreadHandler([](unsigned message, void* batch) { return Post(message, batch); });
//     manager.SetMainThreadMessageId(7);
//     manager.RenderFile(client, {path}, CSize(320, 240), nullptr);
//     manager.OnRender(static_cast<SwfRenderManager::Batch*>(batch)); // when the message arrives
//
// All is called on the host's thread, unless said otherwise.
#pragma once

#include "platform/common/EventDispatcher.h"
#include "platform/common/Locks.h"
#include "platform/common/WorkerThread.h"
#include "src/movies/SwfRenderWindow.h"

namespace TovixGDI {

class ISwfRenderClient {
public:
    ISwfRenderClient();
    ISwfRenderClient(const ISwfRenderClient&) {} // a copy is not registered
    virtual ~ISwfRenderClient();

    // The frame is the render's own bitmap, and is drawn into again later. It is null where the size is
    // empty.
    virtual void OnFrameRendered(Kernel::CPtr<CLtBitmap> frame, unsigned id, const TCSwfFile&, const CSize&,
                                 const DWORD* background) = 0;
    virtual void OnFramesDelivered()                      = 0; // after each batch
};

struct SwfRenderFrame {
    Kernel::CPtr<CLtBitmap> frame;
    unsigned                id = 0;
    TCSwfFile               file;
    CSize                   size;
};

class SwfRenderManagerThread : public TCWorkerThread {
public:
    ~SwfRenderManagerThread() override;

    // False: nothing changed.
    bool RegisterThread(SwfRenderWrapper&);
    bool UnregisterThread(SwfRenderWrapper&);

    unsigned GetFps() const { return fps; }
    void     SetFps(unsigned); // 0: 30

    void Go() override;

private:
    std::vector<SwfRenderWrapper*> wrappers;
    std::atomic<unsigned>          fps = 30;
    TCCriticalSection              section;
};

class SwfRenderManager : public TCEventDispatcher<> {
public:
    static constexpr unsigned DefaultFps = 30;

    using Batch = std::vector<SwfRenderFrame*>;

    // Called on the worker, it only posts. False: it could not, and the batch is dropped.
    using Handler = std::function<bool(unsigned message, void* batch)>;

    static SwfRenderManager& GetInstance();
    virtual ~SwfRenderManager();

    // Without both, every batch is dropped.
    void     SetMainThreadHandler(Handler);
    Handler  GetMainThreadHandler() const;
    void     SetMainThreadMessageId(unsigned number) { message = number; }
    unsigned GetMainThreadMessageId() const { return message; }

    bool IsBusy() const; // a batch has been posted, and not yet delivered

    void RegisterClient(ISwfRenderClient&);
    void UnregisterClient(ISwfRenderClient&);

    // Starts a render, or joins the one of the same path, size and background, and answers its id. The
    // background is 0xRRGGBB; without one the frames have alpha. A file that cannot be played is logged, and
    // its frames stay empty.
    unsigned RenderFile(ISwfRenderClient&, const TCSwfFile&, const CSize&, const DWORD* background);

    void Stop();
    void Stop(ISwfRenderClient&);
    void Stop(ISwfRenderClient&, unsigned id);
    void Stop(ISwfRenderClient&, const TCSwfFile&, const CSize&, const DWORD* background);

    void HandleClick(unsigned id, CPoint pixel);
    bool UpdateFlashVars(unsigned) { return false; } // a movie keeps the variables that it started with

    void OnThreadedRender(const Batch&); // on the worker; takes over the frames
    void OnRender(Batch*); // null drops the batch that is on its way; any other than that is ignored

    // Samples a second: a cycle takes three times as long as the last delivery.
    static unsigned GetFpsAfter(double deliveryMilliseconds);

private:
    struct RenderItemOptions {
        RenderItemOptions(const TCSwfFile&, const CSize&, const DWORD* background);
        bool operator==(const RenderItemOptions&) const; // of the file, only the path

        TCSwfFile            file;
        CSize                size;
        std::optional<DWORD> background;
    };

    struct RenderItem {
        RenderItemOptions                 options;
        unsigned                          id;
        std::unique_ptr<SwfRenderWrapper> wrapper;
        std::vector<ISwfRenderClient*>    clients;
    };

    struct Posted;
    friend SwfRenderManagerThread;

    SwfRenderManager() = default;

    RenderItem* Find(unsigned id);
    RenderItem* Find(const RenderItemOptions&);
    void        Leave(ISwfRenderClient&, RenderItem*);
    bool        Post(const Batch&); // without frames it only has the windows draw
    void        Deliver(const SwfRenderFrame&);
    void        StopManagerThread();

    std::vector<std::unique_ptr<RenderItem>> items;
    std::vector<ISwfRenderClient*>           clients;
    std::unique_ptr<SwfRenderManagerThread>  worker;
    unsigned                                 nextId  = 0;
    std::atomic<unsigned>                    message = 0;

    mutable std::mutex      mutex; // over these three
    Handler                 handler;
    std::shared_ptr<Posted> posted;
    bool                    delivering = false;
};

} // namespace TovixGDI
