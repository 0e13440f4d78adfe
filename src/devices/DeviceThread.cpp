/*
 * Keeps a private copy of a device and one pending job, a closure that draws on it, and runs the
 * job on a worker thread or, failing that, on the caller's. The usual order is SetFromDevice,
 * SetDeviceEntity, SetData and Start, with Finish to collect the result. No lock guards `device`,
 * `job` and `failed`: the threads keep apart because the methods that change them wait for the
 * worker first. Go drops the job and detaches the entity at its end, so both must be given anew.
 */
#include "src/devices/DeviceThread.h"

#include "platform/base/Verify.h"
#include "src/devices/BitmapDevice.h"
#include "src/lines/OutlineGenerator.h"

#include <exception>
#include <memory>
#include <utility>

namespace TovixGDI {
namespace {

void Attach(CDevice* device, Kernel::CPtr<CBitmapDeviceBlendEntity> entity) {
    // A dynamic_cast of null gives null, so having no device is as harmless here as having one of
    // another kind.
    if (auto* const bitmapDevice = dynamic_cast<CBaseBitmapDevice*>(device))
        bitmapDevice->SetBlendEntity(std::move(entity));
}

template <class Array>
const Array* UnlessEmpty(const Array& array) {
    return array.empty() ? nullptr : &array;
}

} // namespace

CBitmapDeviceTextBlendData::CBitmapDeviceTextBlendData(CPoint position, const CString& text,
                                                       const CWordArray* glyphs, const CDWordArray* advances,
                                                       const CRect& rect, bool ansi)
    : position(position), text(text), glyphs(glyphs ? *glyphs : CWordArray()),
      advances(advances ? *advances : CDWordArray()), rect(rect), ansi(ansi) {}

CDeviceThread::~CDeviceThread() { WaitUntilFinished(); }

CDevice* CDeviceThread::SetFromDevice(const CDevice* source) {
    if (!TC_VERIFY(source))
        return nullptr;
    WaitUntilFinished();
    // Another class means a new object, which ends the old copy: pointers from earlier calls must
    // not be kept.
    if (device && device->GetRuntimeClass() == source->GetRuntimeClass())
        *device = *source;
    else
        device = source->Clone();
    return device.get();
}

void CDeviceThread::SetDeviceEntity(Kernel::CPtr<CBitmapDeviceBlendEntity> entity) {
    WaitUntilFinished();
    Attach(device.get(), std::move(entity));
}

// ---- Jobs

void CDeviceThread::SetJob(Job next) {
    WaitUntilFinished();
    job  = std::move(next);
    done = false;
}

void CDeviceThread::SetData(T2DPolyPolygon* owned) {
    // std::function needs a closure that can be copied, hence shared_ptr and not unique_ptr.
    SetJob([shape = std::shared_ptr<const T2DPolyPolygon>(owned)](CDevice& on) {
        return shape && on.PolyPolygon(shape->points, shape->counts);
    });
}

void CDeviceThread::SetData(Kernel::CPtr<const CBitmap> picture, const CRect& rect,
                            Texture::SourceSampler sampler) {
    SetJob([=](CDevice& on) {
        on.BlendBitmap(picture.get(), rect, sampler);
        return picture != nullptr;
    });
}

void CDeviceThread::SetData(Kernel::CPtr<const CBitmap> picture, COutlineGenerator* outline) {
    CRect      bounds;
    // The bounds are taken now, so the job never touches the outline. One that is missing or empty
    // counts as success with nothing drawn.
    const bool shows = outline && outline->GetBounds(bounds) && !bounds.IsRectEmpty();
    SetJob([=](CDevice& on) {
        return !shows || on.BlendBitmapAsPoly(picture.get(), bounds,
                                              on.GetSmoothDraw() ? Texture::Smooth : Texture::Nearest);
    });
}

void CDeviceThread::SetData(Kernel::CPtr<const CBitmapDeviceTextBlendData> run) {
    SetJob([=](CDevice& on) {
        auto* const writer = dynamic_cast<CBitmapDevice*>(&on);
        return writer && run &&
               writer->ProcessTextOut(run->position, run->text, UnlessEmpty(run->glyphs),
                                      UnlessEmpty(run->advances), run->rect, run->ansi);
    });
}

// ---- Running

void CDeviceThread::Start() {
    WaitUntilFinished();
    if (job && !TCWorkerThread::Start())
        Go();
}

bool CDeviceThread::Finish() {
    WaitUntilFinished();
    Go();
    return !std::exchange(failed, false);
}

void CDeviceThread::Go() {
    if (!job)
        return;
    try {
        // A failure outlasts later jobs that succeed, until Finish reports it.
        failed |= !device || !job(*device);
    } catch (const std::exception&) {
        failed = true;
    }
    // What the job holds is released before `done` turns true, so whoever waits for it finds that
    // already let go.
    job = nullptr;
    Attach(device.get(), nullptr);
    done = true;
    done.notify_all();
}

} // namespace TovixGDI
