#pragma once

#include <atomic>
#include <memory>
#include <vector>

namespace TovixGDI {

class BitmapResource;

class BitmapResourceResolutionListener {
public:
    virtual ~BitmapResourceResolutionListener() = default;

    virtual void OnFullLoadComplete(BitmapResource*) {}
    virtual void OnAllFullLoadsComplete() {}
};

// The levels at which the host wants reduced pictures, for any thread; and, for one thread, its list of the
// resources that it is bringing to full size.
class BitmapResourceResolutionManager {
public:
    static BitmapResourceResolutionManager& GetInstance();

    // Pictures are reduced to the low level when memory is short. At 0 they are not reduced.
    int  GetLowResSubSamplingIndex() const { return lowLevel; }
    void SetLowResSubSamplingIndex(int level) { lowLevel = level; }
    int  GetThumbnailResSubSamplingIndex() const { return thumbnailLevel; }
    void SetThumbnailResSubSamplingIndex(int level) { thumbnailLevel = level; }

    void SetResolutionListener(std::unique_ptr<BitmapResourceResolutionListener>);
    void Attach(BitmapResource* resource) { resources.push_back(resource); }
    void Detach(BitmapResource*); // tells the listener

private:
    std::vector<BitmapResource*>                      resources;
    std::shared_ptr<BitmapResourceResolutionListener> listener;
    std::atomic<int>                                  lowLevel = 0, thumbnailLevel = 0;
};

} // namespace TovixGDI
