/*
 * Holds the single resolution manager and reports to its listener when resources reach full size.
 * Attach and Detach keep the list, and the last Detach also reports that all are done.
 */
#include "src/resources/ResolutionManager.h"

#include "platform/base/ProcessEnd.h"

#include <algorithm>

namespace TovixGDI {

BitmapResourceResolutionManager& BitmapResourceResolutionManager::GetInstance() {
    static BitmapResourceResolutionManager manager;
    // A static, so the callback is registered once, on the first call.
    [[maybe_unused]] static const bool ends = AtProcessEnd([] { manager.SetResolutionListener(nullptr); });
    return manager;
}

void BitmapResourceResolutionManager::SetResolutionListener(
    std::unique_ptr<BitmapResourceResolutionListener> given) {
    listener = std::move(given);
}

void BitmapResourceResolutionManager::Detach(BitmapResource* resource) {
    const auto found = std::ranges::find(resources, resource);
    if (found == resources.end())
        return;
    // The entry goes before the listener is told, and emptiness is tested after the first call, so
    // a resource attached during it holds back the final report.
    resources.erase(found);
    if (const auto told = listener) { // it may replace itself
        told->OnFullLoadComplete(resource);
        if (resources.empty())
            told->OnAllFullLoadsComplete();
    }
}

} // namespace TovixGDI
