#pragma once

#include "platform/common/WorkerThread.h"
#include "src/bitmaps/Bitmap.h"
#include "src/devices/BlendEntity.h"
#include "src/render/Device.h"

#include <atomic>
#include <functional>

namespace TovixGDI {

class COutlineGenerator;

// The arguments of one text output, copied
struct CBitmapDeviceTextBlendData : CObject, Kernel::CRefCount {
    CBitmapDeviceTextBlendData(CPoint, const CString&, const CWordArray* glyphs, const CDWordArray* advances,
                               const CRect&, bool ansi);

    CPoint      position;
    CString     text;
    CWordArray  glyphs; // these two are empty when none were given
    CDWordArray advances;
    CRect       rect;
    bool        ansi;
};

// Runs one drawing job at a time on its own copy of a device, beside the thread that draws. It is for hosts:
// a render context prepares its own shapes faster than it could hand them over.
//
//     if (CDeviceThread* thread = context.GetDeviceThread()) { // with what its device has been given by now
//         thread->SetData(new T2DPolyPolygon(shape));
//         thread->Start();
//     }
//
// All members are for the drawing thread. Those that change something let a running job end first.
class CDeviceThread : public TCWorkerThread {
public:
    CDeviceThread() = default;
    ~CDeviceThread() override;

    CDevice* SetFromDevice(const CDevice*); // answers its copy; null: that kind cannot be copied
    CDevice* GetDevice() const { return device.get(); }

    // The next job is prepared into this, not blended at once.
    void SetDeviceEntity(Kernel::CPtr<CBitmapDeviceBlendEntity>);

    // Each replaces a job that has not been started. Bitmaps must not change until they are blended.
    void SetData(T2DPolyPolygon* owned);
    void SetData(Kernel::CPtr<const CBitmap>, const CRect& logical, Texture::SourceSampler);
    void SetData(Kernel::CPtr<const CBitmap>, COutlineGenerator*); // pixel for pixel, at its bounds
    void SetData(Kernel::CPtr<const CBitmapDeviceTextBlendData>);

    void Start(); // when the system has no thread to give, the job is done before this returns

    // Returns when the job is done, started or not. False: one has failed since the last call.
    bool Finish();

    // False from SetData to the end of the job; it can be waited for.
    const std::atomic<bool>* GetDoneHandle() const { return &done; }
    bool                     IsInactive() const { return done; }

protected:
    void Go() override;

private:
    using Job = std::function<bool(CDevice&)>;

    void SetJob(Job);

    std::unique_ptr<CDevice> device;
    Job                      job;
    std::atomic<bool>        done   = true;
    bool                     failed = false;
};

} // namespace TovixGDI
