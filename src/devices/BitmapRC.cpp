// The bitmap render context: its bitmap, threads, clip areas and blend background

#include "src/devices/BitmapRC.h"

#include "platform/base/Verify.h"
#include "platform/common/Bands.h"
#include "platform/common/Values.h"
#include "platform/gdi/DeviceContext.h"
#include "platform/gdi/Regions.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/devices/BitmapDevice.h"
#include "src/devices/BitmapDeviceBlender.h"
#include "src/devices/DeviceThread.h"
#include "src/render/DrawingSessions.h"

#include <algorithm>

namespace TovixGDI {
namespace {

constexpr int mostThreads = 64;

constexpr double finestDpi = 5080; // finer ones come from rectangles in other units

// 0: it cannot be told
int GetDpi(int pixels, int logical) {
    // With a GetAppUpi of 1000, 600 pixels over 2000 units give 300. An empty rectangle gives 0,
    // and so does a result above finestDpi.
    const double dpi = logical > 0 ? double(pixels) * TCUnit::GetAppUpi() / logical : 0;
    return dpi <= finestDpi ? RoundHalfUp(dpi) : 0;
}

CBitmap::Order OrderOf(bool cmyk) { return cmyk ? Kernel::ColourOrder::Cmyk : Kernel::ColourOrder::Bgr; }

} // namespace

CBitmapRC::CBitmapRC(RC_ColourOrder order, int threads) : CRenderContext(order) {
    if (threads < 2)
        return;
    // Eight threads wanted on four processors make four workers. If fewer than two are left there
    // is no blender, and every shape is blended at once.
    const int workers = std::min({threads, Kernel::GetNumberOfCPUsWithAffinity(), mostThreads});
    if (workers >= 2)
        blenderThread = std::make_unique<CBitmapDeviceBlenderThread>(
            workers, [this] { OnError(RcError::DrawingFailed); });
}

CBitmapRC::~CBitmapRC() { CBitmapRC::Destroy(); }

// ---- The bitmap

bool CBitmapRC::Create(CSize size, BIT_DEPTH depth) {
    // A bad size is turned down before Destroy, so the present bitmap survives it. A failure
    // further down leaves the context without bitmap or device.
    if (size.cx <= 0 || size.cy <= 0)
        return false;
    Destroy();

    if (IsCMYK())
        bitmap = Kernel::MakePtr<CCMYKBitmap>();
    else
        bitmap = Kernel::MakePtr<CLtBitmap>(needsDevice);
    if (!bitmap->Create(size.cx, size.cy, depth, OrderOf(IsCMYK()), Kernel::BitmapOrigin::Top) ||
        bitmap->GetView().IsEmpty() ||
        TovixPixels::IsInk(bitmap->GetView().layout) !=
            IsCMYK()) { // no layout has those colours at that depth
        bitmap = nullptr;
        OnError(RcError::NoBitmap);
        return false;
    }
    bitmap->SetTransparent(false);
    if (HasRasterDpi())
        bitmap->SetResolution(GetRasterDpi(), GetRasterDpi());
    bitmap->SetClipRect(CRect(CPoint(), size));

    BindDevice(bitmap->GetClipRect());
    if (HasOwnDC())
        AttachBitmapDC();
    Init();
    return true;
}

bool CBitmapRC::Create(CSize size, BIT_DEPTH depth, const CRect& logical, const CRenderContext* modes,
                       int border) {
    // In 64 bits, for twice the border may not fit an int. A size of 100 with a border of 8 makes
    // 116 pixels, of which 8 to 108 are the inside that the logical rectangle is mapped onto.
    const int64_t borders = 2 * int64_t(border);
    if (!Create(CSize(Clamp<int>(size.cx + borders), Clamp<int>(size.cy + borders)), depth))
        return false;
    CRect inside = GetDeviceClipRect();
    inside.DeflateRect(border, border);
    SetViewTransform(T2DLtGeneral(inside, logical));
    // Reckoned from the inside, since the border has no share in the logical size. A raster
    // resolution that was set goes first; the other Create has applied it by now.
    if (!HasRasterDpi())
        bitmap->SetResolution(GetDpi(inside.Width(), logical.Width()),
                              GetDpi(inside.Height(), logical.Height()));
    if (modes)
        SetModesFrom(*modes);
    return true;
}

void CBitmapRC::AttachBitmap(CBitmap* attached) {
    if (!TC_VERIFY(attached))
        return;
    // Destroy drops the context's reference, which could free the very bitmap that is to be
    // attached.
    const Kernel::CPtr<CBitmap> held = attached; // it may be the present one
    Destroy();
    bitmap      = held;
    // Here the context follows the bitmap; in Create it is the bitmap that is made for the
    // context's colours.
    colourOrder = bitmap->IsCMYK()  ? RC_ColourOrder::Cmyk
                  : bitmap->IsRGB() ? RC_ColourOrder::Rgb
                                    : RC_ColourOrder::Bgr;
    BindDevice(bitmap->GetClipRect());
    if (GetLtBitmap() && bitmap->GetBitsPerPixel() == 32 && bitmap->IsTransparent())
        GetBitmapDevice()->SetKeepsAlpha(true);
    Init();
}

std::unique_ptr<CBitmapDevice> CBitmapRC::NewBitmapDevice() const {
    return std::make_unique<CBitmapDevice>();
}

// Each bitmap gets a new device, so the settings that outlast one (filter, smoothing, blender) are
// kept in the context and handed over here, before the base class takes the device.
void CBitmapRC::BindDevice(const CRect& clip) {
    std::unique_ptr<CBitmapDevice> made = NewBitmapDevice();
    made->SetBitmap(bitmap.get());
    made->SetResampleFilter(filter);
    made->SetSmoothLevels(GetBitmapSmoothing() != RC_BitmapSmoothing::None);
    made->SetBlenderThread(blenderThread.get());
    CRenderContext::Create(std::move(made));
    SetDeviceClipRect(clip);
}

CBitmapDevice* CBitmapRC::GetBitmapDevice() { return dynamic_cast<CBitmapDevice*>(GetDevice()); }

void CBitmapRC::Render(CRenderer* page) {
    // Remembered so that, after an exception, only a background pushed by the page itself is taken
    // away; one that was there before stays.
    const bool hadBackground = GetBlendBackground();
    try {
        CRenderContext::Render(page);
    } catch (...) {
        if (!hadBackground && GetBlendBackground())
            PopBlendBackground(false);
        throw;
    }
    if (!GetDevice()) // a detached bitmap leaves it
        OnError(RcError::NoBitmap);
}

void CBitmapRC::Destroy() {
    // The order matters. Queued shapes are still to be drawn into the bitmap, and their guests
    // wait on the device threads, so the queue ends before the threads go. The clips are popped
    // while the device contexts that they restore still exist.
    FinishQueuedDrawing();
    deviceThreads.clear(); // their devices hold the bitmap
    while (!savedClips.empty())
        CBitmapRC::PopClipArea();

    // The device may be the last to hold a detached bitmap, and with it the device context.
    CBitmapDevice* const device = GetBitmapDevice();
    if (CLtBitmap* const drawnOn = device ? device->GetLtBitmap() : nullptr;
        drawnOn && IsDeviceDCAttached()) {
        // Detached first, so that nothing draws on a device context that is being deleted. Without
        // needsDevice it is only detached.
        DetachDeviceDC(nullptr);
        if (needsDevice)
            drawnOn->DeleteBitmapDC();
    }
    CRenderContext::Destroy();
    bitmap     = nullptr;
    background = nullptr;
    backgroundRect.SetRectEmpty();
}

void CBitmapRC::NoteProfile() const {
    if (bitmap)
        profile.Note(*bitmap, GetColourTransform());
}

Kernel::CPtr<CBitmap> CBitmapRC::GetBitmap(const CGDIColourTransform* transform, const CRect* part,
                                           bool copy) const {
    FinishQueuedDrawing();
    if (!bitmap)
        return nullptr;
    NoteProfile();
    // Without a transform the result keeps the bitmap's kind of colours. A change between inks and
    // light is a conversion even if the transform itself has nothing to do.
    const bool inks = transform ? transform->DestIsCMYK() : bitmap->IsCMYK();
    const bool converts =
        inks != bitmap->IsCMYK() || (transform && transform->HasTransform(bitmap->IsCMYK()));
    // This is the context's own bitmap, so later drawing shows in it; `copy` asks for one that
    // stays as it is.
    if (!converts && !copy && (!part || *part == bitmap->GetClipRect()))
        return bitmap;

    Kernel::CPtr<CBitmap> made;
    if (inks)
        made = Kernel::MakePtr<CCMYKBitmap>();
    else
        made = Kernel::MakePtr<CLtBitmap>();
    const CSize size = part ? part->Size() : bitmap->Size();
    // A new bitmap has 40 bits with inks and 32 without, whatever the depth of the present one: a
    // part of a 24-bit page comes out in 32.
    if (!made->Create(size.cx, size.cy, inks ? 40 : 32, OrderOf(inks), Kernel::BitmapOrigin::Top))
        return nullptr;
    made->SetDotsPerInch(bitmap->GetDotsPerInch());
    made->Convert(transform, bitmap.get(), part);
    // Converted colours belong to the target of the transform, so their profile is noted anew;
    // copied ones keep the profile of the page.
    if (converts)
        PageProfile().Note(*made, transform);
    else
        made->SetProfile(bitmap->GetProfile());
    // Where nothing is drawn on a page without paper, a part of it covers nothing.
    if (auto* const colours = dynamic_cast<CLtBitmap*>(made.get()); colours && bitmap->IsTransparent())
        colours->NoteAlphaChange();
    return made;
}

CLtBitmap* CBitmapRC::GetLtBitmap() const {
    FinishQueuedDrawing();
    NoteProfile();
    return dynamic_cast<CLtBitmap*>(bitmap.get());
}

CCMYKBitmap* CBitmapRC::GetCMYKBitmap() const {
    FinishQueuedDrawing();
    NoteProfile();
    return dynamic_cast<CCMYKBitmap*>(bitmap.get());
}

Kernel::CPtr<CBitmap> CBitmapRC::DetachBitmap(const CGDIColourTransform* transform) {
    Kernel::CPtr<CBitmap> result = GetBitmap();
    if (result && transform) {
        // A change between inks and light needs another kind of bitmap. Otherwise the pixels are
        // converted in place, with no second bitmap in memory.
        if (transform->DestIsCMYK() != result->IsCMYK()) {
            result = GetBitmap(transform);
        } else {
            result->Convert(transform, result.get());
            PageProfile().Note(*result, transform);
        }
    }
    bitmap = nullptr;
    return result;
}

Kernel::CPtr<CLtBitmap> CBitmapRC::DetachLtBitmap() { return GetLtBitmap(); }

Kernel::CPtr<CCMYKBitmap> CBitmapRC::DetachCMYKBitmap() {
    // The local reference keeps the bitmap alive once the member is null. A bitmap without inks
    // stays attached, and null is returned.
    const Kernel::CPtr<CCMYKBitmap> inks = GetCMYKBitmap();
    if (inks)
        bitmap = nullptr;
    return inks;
}

void CBitmapRC::Clear(DWORD colour) {
    // Through GetBitmap the queue is drawn first; shapes still waiting in it would otherwise turn
    // up on the cleared page.
    const auto cleared = GetBitmap();
    if (!cleared)
        return;
    cleared->Clear(colour);
    if (CBitmapDevice* const device = GetBitmapDevice())
        device->ClearPlate();
}

bool CBitmapRC::SetColourOrder(RC_ColourOrder order) {
    // The order is stored even without a bitmap, and then holds for the next Create.
    if (std::exchange(colourOrder, order) == order || !bitmap)
        return true;
    const int  depth = bitmap->GetBitsPerPixel();
    // Inks need 32 or 40 bits, and 40 bits are for inks alone: from 24 bits to inks, or from 40
    // bits to light, the new depth is 32. The drawing is lost, for Create makes an empty bitmap of
    // the same size.
    const bool fits  = IsCMYK() ? depth == Depth32 || depth == Depth40 : depth != Depth40;
    return Create(bitmap->Size(), fits ? BIT_DEPTH(depth) : Depth32);
}

void CBitmapRC::SaveBitmap(const CString& path) const {
    if (const auto saved = GetBitmap())
        saved->DebugSave(path);
}

// ---- Its device context

bool CBitmapRC::HasOwnDC() const { return bitmap && !bitmap->IsCMYK() && needsDevice; }

// Asking finishes the queue, so what the caller draws on the device context lands on top of all
// shapes before it. Null with inks.
CDC* CBitmapRC::GetBitmapDC() {
    CLtBitmap* const drawnOn = GetLtBitmap();
    return drawnOn ? drawnOn->GetBitmapDC() : nullptr;
}

CDC* CBitmapRC::AttachBitmapDC() { return TC_VERIFY(bitmap) ? AttachDeviceDC(GetBitmapDC()) : nullptr; }

void CBitmapRC::DeleteBitmapDC(CDC* previous) {
    if (!HasOwnDC())
        return;
    DetachDeviceDC(previous);
    // If the one to go back to is the bitmap's own, it is still in use and stays.
    if (previous != GetBitmapDC())
        bitmap->DeleteBitmapDC();
}

// ---- Resolution

void CBitmapRC::SetRasterDpi(int dpi) {
    CRenderContext::SetRasterDpi(dpi);
    if (bitmap)
        bitmap->SetResolution(GetRasterDpi(), GetRasterDpi());
}

// The widths are taken over in pixels of this bitmap: a thinnest line of 2 units in the output is
// 1 here if toPixels halves lengths.
void CBitmapRC::SetPartOf(const CRenderContext& output, const T2DLtGeneral& toPixels) {
    keepsPixels  = output.GetBitmapSmoothing() == RC_BitmapSmoothing::None;
    thinnestLine = toPixels.ApplyTo(output.GetThinnestLine());
    dashUnit     = toPixels.ApplyTo(output.GetDashUnit());
    CloseInkPictureLog();
}

// Stored as well as passed on, since BindDevice gives it to the next device. The previous filter
// is returned, so that a caller can put it back.
FilterType CBitmapRC::SetResampleFilter(FilterType wanted) {
    if (CBitmapDevice* const device = GetBitmapDevice())
        device->SetResampleFilter(wanted);
    return std::exchange(filter, wanted);
}

RC_BitmapSmoothing CBitmapRC::SetBitmapSmoothing(RC_BitmapSmoothing smoothing) {
    if (CBitmapDevice* const device = GetBitmapDevice())
        device->SetSmoothLevels(smoothing != RC_BitmapSmoothing::None);
    return CRenderContext::SetBitmapSmoothing(smoothing);
}

// A 32nd of a pixel in logical units: at 10 units to the pixel, 0.3125.
double CBitmapRC::GetWarpAccuracy() const { return GetInverseTransform().ApplyTo(1.0 / 32); }

// ---- Threads

void CBitmapRC::FinishQueuedDrawing() const {
    if (blenderThread)
        blenderThread->WaitUntilFinished();
}

CDeviceThread* CBitmapRC::GetDeviceThread() {
    CBitmapDevice* const device = GetBitmapDevice();
    if (!device || !blenderThread || synchronousRenders > 0)
        return nullptr;

    // The one that has been at work longest comes first.
    auto free = std::ranges::find_if(deviceThreads, &CDeviceThread::IsInactive);
    // An inactive thread is taken first, then a new one while there are fewer than workers, and
    // last the one in front, which may be busy.
    if (free == deviceThreads.end() && std::ssize(deviceThreads) < blenderThread->GetWorkerCount())
        free = deviceThreads.insert(free, std::make_unique<CDeviceThread>());
    else if (free == deviceThreads.end())
        free = deviceThreads.begin();
    // The chosen one goes to the back and the others keep their order: from A, B, C with B
    // inactive comes A, C, B. This is what keeps the longest at work in front.
    std::rotate(free, free + 1, deviceThreads.end());

    CDeviceThread* const thread = deviceThreads.back().get();
    // A busy thread has to end its earlier shape before it is given another state.
    if (!thread->Finish())
        OnError(RcError::DrawingFailed);
    if (!thread->SetFromDevice(device))
        return nullptr;
    device->SetTransparencyMaskBitmap(nullptr); // it is for the next shape, which is the thread's

    const auto entity = Kernel::MakePtr<CBitmapDeviceBlendEntity>();
    // The entity is queued while still empty, which fixes its place among the shapes; the thread
    // fills it later, and the queue calls Finish before reading it. The bare pointer holds because
    // the vector moves only owners about, and Destroy empties the queue before the threads.
    blenderThread->AddEntity(entity, [thread] { return thread->Finish(); });
    thread->SetDeviceEntity(entity);
    return thread;
}

// Calls nest. Holding draws what is queued, and from then on neither the queue nor GetDeviceThread
// takes new shapes.
int CBitmapRC::ForceSynchronousRender() {
    if (blenderThread)
        blenderThread->Hold(true);
    return ++synchronousRenders;
}

int CBitmapRC::ReleaseSynchronousRender() {
    // A release too many stops at 0, and only the last one lets the queue go on.
    synchronousRenders = std::max(synchronousRenders - 1, 0);
    if (blenderThread && synchronousRenders == 0)
        blenderThread->Hold(false);
    return synchronousRenders;
}

// ---- Clip areas, which also hold for what is drawn through the device contexts

void CBitmapRC::PushClipArea(const T2DArrayPoint* points, const CArray<int>* counts,
                             const ClipParameters* parameters) {
    // The base class may decline to push, which shows only in the size of its stack. Our entry is
    // made beforehand, so that both stacks grow together or not at all.
    const size_t     before = GetStacks().clipAreas.Size();
    auto&            saved  = savedClips.emplace_back();
    bool             holds  = false;
    // Runs on an early return and on an exception too. If the base class has pushed, PopClipArea
    // takes back both entries and restores the contexts saved so far; if not, only our own entry
    // goes.
    const AtScopeEnd undo([&] {
        if (!holds)
            GetStacks().clipAreas.Size() > before ? CBitmapRC::PopClipArea() : savedClips.pop_back();
    });
    CRenderContext::PushClipArea(points, counts, parameters);
    if (GetStacks().clipAreas.Size() == before)
        return;

    const bool told     = GetDevice() && GetDevice()->GetState().clipAreas;
    const auto contexts = told ? GetClippedDCs() : std::array<CDC*, 2>();
    for (size_t i = 0; i < contexts.size(); ++i) {
        if (!contexts[i])
            continue;
        const ClipArea& area         = *GetDevice()->GetState().clipAreas;
        // Saved before the region is made, so that `undo` can restore this context if that throws.
        // 0 stays for a context that was not touched. RGN_AND narrows the region already there, so
        // nested clips intersect.
        saved[i]                     = contexts[i]->SaveDC();
        const TovixDC::Region region = MakeRegion(area.polygons, area.GetToWorld() + GetViewTransform(),
                                                  ClipParameters::GetFillRule(parameters));
        contexts[i]->SelectClipRgn(&region, RGN_AND);
    }
    holds = true;
}

void CBitmapRC::PopClipArea() {
    if (!savedClips.empty()) {
        // A copy, because pop_back destroys the entry.
        const std::array<int, 2> saved = savedClips.back();
        savedClips.pop_back();
        if (saved != std::array<int, 2>()) { // else they might have to be made
            const auto contexts = GetClippedDCs();
            for (size_t i = 0; i < contexts.size(); ++i)
                if (contexts[i] && saved[i] != 0)
                    contexts[i]->RestoreDC(saved[i]);
        }
    }
    CRenderContext::PopClipArea();
}

// Not through GetBitmapDC, which would finish the queue at every clip
std::array<CDC*, 2> CBitmapRC::GetClippedDCs() {
    CBitmapDevice* const device = GetBitmapDevice();
    return {device && needsDevice ? device->GetBitmapDC() : nullptr, GetAlphaBitmapDC()};
}

void CBitmapRC::PushDrawMode(const CDrawMode* mode) {
    CRenderContext::PushDrawMode(mode);
    if (CBitmapDevice* const device = GetBitmapDevice())
        device->ShowPlateOf(CurrentDrawMode());
}

// The plate is chosen after the base class has popped, and so follows the mode beneath.
const CDrawMode* CBitmapRC::PopDrawMode() {
    const CDrawMode* const popped = CRenderContext::PopDrawMode();
    if (CBitmapDevice* const device = GetBitmapDevice())
        device->ShowPlateOf(CurrentDrawMode());
    return popped;
}

// ---- The blend background

void CBitmapRC::PushBlendBackground(const CRect& rect) {
    // Here an empty rectangle means the whole bitmap; in SetBlendBackground it means no
    // background.
    if (bitmap)
        TakeBlendBackground(rect.IsRectEmpty() ? bitmap->GetClipRect() : rect);
}

void CBitmapRC::SetBlendBackground(const CRect& rect) { TakeBlendBackground(rect); }

void CBitmapRC::TakeBlendBackground(const CRect& rect) {
    if (!bitmap)
        return;
    FinishQueuedDrawing();
    // Cut to the bitmap, so UpdateBlendBackground copies only pixels that exist. A background of
    // the same size is used again, and only its pixels are replaced.
    backgroundRect = Intersection(rect, bitmap->GetClipRect());

    if (backgroundRect.IsRectEmpty()) {
        background = nullptr;
    } else if (!background || background->Size() != backgroundRect.Size()) {
        // In 32 bits, as it is blended
        const int  width = backgroundRect.Width(), height = backgroundRect.Height();
        const auto order = bitmap->GetIteratorType() == TovixPixels::Layout::Rgb32 ? Kernel::ColourOrder::Rgb
                                                                                   : Kernel::ColourOrder::Bgr;
        if (bitmap->IsCMYK())
            background = Kernel::MakePtr<CCMYKBitmap>(width, height, 32);
        else
            background = Kernel::MakePtr<CLtBitmap>(width, height, 32, order);
    }
    if (CBitmapDevice* const device = GetBitmapDevice())
        device->SetBlendBackground(background, backgroundRect.TopLeft());
    CBitmapRC::UpdateBlendBackground();
}

void CBitmapRC::UpdateBlendBackground() {
    FinishQueuedDrawing();
    if (bitmap && GetBlendBackground())
        Kernel::CopyPixels(*background, *bitmap, &backgroundRect);
}

void CBitmapRC::PopBlendBackground(bool keep) {
    // With `keep` the background bitmap stays for the next push of the same size, which then
    // allocates nothing. The device loses it either way.
    if (keep)
        backgroundRect.SetRectEmpty();
    else
        background = nullptr;
    if (CBitmapDevice* const device = GetBitmapDevice())
        device->SetBlendBackground(nullptr, CPoint(-1, -1));
}

void CBitmapRC::ResetBlendBackground() { CBitmapRC::PopBlendBackground(false); }

} // namespace TovixGDI
