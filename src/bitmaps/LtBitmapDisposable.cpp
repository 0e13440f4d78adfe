/*
 * Moves a bitmap's pixels out to a swap file and back, while its shape and palette stay in memory.
 * The object attaches itself to the memory manager for its whole life; GetHBITMAP brings the
 * pixels back. A swapFile that exists marks them as out, and swapLock guards it. That lock is
 * recursive because methods that hold it call others that take it.
 */
#include "src/bitmaps/LtBitmapDisposable.h"

#include "platform/base/Errors.h"
#include "src/bitmaps/SwapFile.h"

#include <utility>

namespace TovixGDI {

namespace {

size_t BytesOf(const TovixPixels::PixelStore& store) { return size_t(store.stride) * store.height; }

} // namespace

CLtBitmapDisposable::CLtBitmapDisposable() : CLtBitmap(false) { MemoryManager::GetInstance().Attach(this); }

CLtBitmapDisposable::~CLtBitmapDisposable() { MemoryManager::GetInstance().Detach(this); }

HBITMAP CLtBitmapDisposable::GetHBITMAP() const {
    const std::lock_guard guard(swapLock);
    // The share taken here keeps CanDispose false until the caller drops the handle.
    HBITMAP               pinned = CLtBitmap::GetHBITMAP();
    EnsureNotFlushed();
    return pinned;
}

// Pixels that are out are not fetched only to be thrown away: whoever wants them has asked before.
HBITMAP CLtBitmapDisposable::ExchangeStore(HBITMAP next) {
    const size_t bytes = next ? BytesOf(*next) : 0;
    residentBytes      = 0;
    MemoryManager::GetInstance().MakeRoom(bytes);

    const std::lock_guard guard(swapLock);
    const HBITMAP         old = CLtBitmap::ExchangeStore(std::move(next));
    residentBytes             = bytes;
    return std::exchange(swapFile, nullptr) ? nullptr : old;
}

bool CLtBitmapDisposable::IsFlushed() const {
    const std::lock_guard guard(swapLock);
    return swapFile != nullptr;
}

bool CLtBitmapDisposable::CanDispose(bool) const {
    // A bitmap in use elsewhere is passed over, not waited for. The weak pointer counts the
    // holders without becoming one.
    const std::unique_lock guard(swapLock, std::try_to_lock);
    return guard && !swapFile && Shape() && Shape()->weak_from_this().use_count() == 1;
}

void CLtBitmapDisposable::Dispose(bool) { FlushToDisk(); }

bool CLtBitmapDisposable::FlushToDisk() {
    const CString          folder = MemoryManager::GetInstance().GetDisposalPath();
    const std::unique_lock guard(swapLock, std::try_to_lock);
    if (!guard || folder.empty() || !CanDispose(false))
        return false;

    // Taking a share after the count was seen to be 1 also makes the last holder's writes visible here.
    const HBITMAP store = CLtBitmap::GetHBITMAP();
    // Memory is given up only after the write succeeded.
    swapFile            = SwapFile::Write(folder, {store->bits, BytesOf(*store)});
    if (!swapFile)
        return false;
    store->bits   = nullptr;
    store->owner  = nullptr;
    residentBytes = 0;
    return true;
}

void CLtBitmapDisposable::EnsureNotFlushed() const {
    const std::lock_guard guard(swapLock);
    if (!swapFile)
        return;
    TovixPixels::PixelStore&      store = *Shape();
    const std::shared_ptr<BYTE[]> block = MemoryManager::ManagedAllocate(BytesOf(store));
    if (!block)
        AfxThrowMemoryException();
    // If this throws, the store and swapFile are unchanged.
    swapFile->Read({block.get(), BytesOf(store)});

    store.bits    = block.get();
    store.owner   = block;
    residentBytes = BytesOf(store);
    swapFile      = nullptr;
}

} // namespace TovixGDI
