#pragma once

#include "platform/common/Memory.h"
#include "src/bitmaps/LtBitmap.h"

namespace TovixGDI {

class SwapFile;

// A bitmap whose pixels the memory manager may send to a swap file, from any thread, and which fetches
// them back when asked for them. They stay while a view, a handle or a device context of them lives:
// whoever takes a bare pointer from GetBits keeps a view beside it.
class CLtBitmapDisposable : public CLtBitmap, public MemoryManager::IDisposable {
public:
    CLtBitmapDisposable();
    CLtBitmapDisposable(const CLtBitmapDisposable&) = delete;
    ~CLtBitmapDisposable() override;

    // Throws when the swap file cannot be read or there is no memory; a later call tries again.
    HBITMAP GetHBITMAP() const override;

    bool IsFlushed() const;

    void   Dispose(bool force) override;
    bool   CanDispose(bool force) const override;
    DWORD  GetChecksum() const override { return CLtBitmap::GetChecksum(); }
    size_t Measure() const override { return residentBytes; }

protected:
    HBITMAP ExchangeStore(HBITMAP) override;

    bool FlushToDisk();
    void EnsureNotFlushed() const;

private:
    mutable std::recursive_mutex      swapLock;
    mutable std::unique_ptr<SwapFile> swapFile; // exists while the pixels are out
    mutable std::atomic<size_t>       residentBytes = 0;
};

} // namespace TovixGDI
