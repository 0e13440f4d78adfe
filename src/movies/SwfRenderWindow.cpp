/*
 * Keeps the picture of one playing movie up to date. OnCreate makes the player and its bitmaps;
 * OnTimer moves the movie on and draws into those same bitmaps, so a frame handed out earlier
 * shows the newer picture. A movie without a background colour is drawn twice, on black and on
 * white, and CalculateAlpha works out colours and alpha from the difference. The wrapper holds the
 * settings that the window reads back through its pointer, and the worker knows it from the end of
 * its constructor to the start of its destructor.
 */
#include "src/movies/SwfRenderWindow.h"

#include "platform/base/Text.h"
#include "platform/base/Verify.h"
#include "platform/common/Bands.h"
#include "src/movies/SwfRenderManager.h"

namespace TovixGDI {
namespace {

constexpr DWORD Opaque = 0xFF000000, White = 0xFFFFFFFF;

Kernel::CPtr<CLtBitmap> MakeCanvas(CSize size, DWORD pixel, bool transparent) {
    const auto              bitmap = Kernel::MakePtr<CLtBitmap>(size, 32, true);
    const TovixPixels::View view   = bitmap->GetView();
    for (int y = 0; y < view.height; ++y)
        std::fill_n(reinterpret_cast<DWORD*>(view.Row(y)), view.width, pixel);
    bitmap->SetTransparent(transparent);
    return bitmap;
}

// Half-covered red is 0x800000 on black and 0xFF7F7F on white: its cover is 0x80 + 255 - 0xFF =
// 128, red becomes 128 * 255 / 128 = 255, green and blue 0, and the result is 0x80FF0000.
DWORD WithAlpha(DWORD onBlack, DWORD onWhite) {
    if (onWhite == onBlack)
        return onBlack | Opaque;
    // The loop would make 0x00FFFFFF of an untouched pixel.
    if (onWhite == White && onBlack == Opaque)
        return 0;
    DWORD result = 0, cover = 0;
    for (const int shift : {0, 8, 16}) { // red comes last, and its cover is the alpha
        const DWORD black = BYTE(onBlack >> shift);
        // Where black comes out brighter than white the sum passes 255, hence the limit. Cover is
        // never less than black, so the division below stays within a byte.
        cover             = std::min<DWORD>(black + 255 - BYTE(onWhite >> shift), 255);
        result |= (cover ? black * 255 / cover : 255) << shift;
    }
    return result | cover << 24;
}

} // namespace

void SwfRenderWindow::OnCreate() {
    const CSize size = wrapper->GetSize();
    if (size.cx <= 0 || size.cy <= 0)
        return;
    const bool transparent = !wrapper->GetBackgroundColour();
    frame                  = MakeCanvas(size, 0, transparent);
    if (transparent) {
        onBlack = MakeCanvas(size, Opaque, true);
        onWhite = MakeCanvas(size, White, true);
    }
    control = std::make_unique<TCShockwaveFlash>(size);
    control->put_FlashVars(wrapper->GetSwfFile().CreateFlashVars());
    control->put_Movie(wrapper->GetSwfFile().path);
}

void SwfRenderWindow::OnTimer() {
    // Comes first, or a window without a player or a change would stay due. At 30 a second the
    // next time is 33 * 3 / 4 = 24 ms ahead.
    OnFpsChanged();
    if (!control)
        return;
    control->Update();
    if (!control->HasChanged())
        return;
    const auto draw = [&](DWORD background, CLtBitmap& canvas) {
        control->put_BackgroundColor(background & ~Opaque);
        control->Draw(canvas);
    };
    if (const DWORD* const background = wrapper->GetBackgroundColour())
        return draw(*background, *frame);
    // No Update between the two, as both must show the same moment.
    draw(0, *onBlack);
    draw(White, *onWhite);
    CalculateAlpha(frame, onBlack, onWhite);
}

void SwfRenderWindow::SetFps(unsigned rate) {
    rate = rate ? rate : SwfRenderManager::DefaultFps;
    // Setting the same rate again must not put off the time that is due.
    if (fps.exchange(rate) != rate)
        OnFpsChanged();
}

// Three quarters of the period: a batch that comes a little early must not miss its frame.
void SwfRenderWindow::OnFpsChanged() { due = Clock::now() + std::chrono::milliseconds(1000 / fps) * 3 / 4; }

void SwfRenderWindow::HandleClick(CPoint point) {
    if (!control)
        return;
    control->OnMouseMove(point);
    control->OnLButtonDown(point);
    control->OnLButtonUp(point);
}

void SwfRenderWindow::CalculateAlpha(Kernel::CPtr<CLtBitmap> destination, Kernel::CPtr<CLtBitmap> onBlack,
                                     Kernel::CPtr<CLtBitmap> onWhite) {
    if (!destination || !onBlack || !onWhite)
        return;
    const TovixPixels::View to = destination->GetView(), black = onBlack->GetView(),
                            white = onWhite->GetView();
    for (const TovixPixels::View* view : {&to, &black, &white})
        if (Describe(view->layout).bitsPerPixel != 32 || view->width != to.width || view->height != to.height)
            return;
    ParallelRows(to.height, to.width, [&](int top, int bottom) {
        for (int y = top; y < bottom; ++y) {
            const auto row = [y](const TovixPixels::View& view) {
                return reinterpret_cast<DWORD*>(view.Row(y));
            };
            std::transform(row(black), row(black) + to.width, row(white), row(to), WithAlpha);
        }
    });
}

SwfRenderWrapper::SwfRenderWrapper(SwfRenderManagerThread& worker, unsigned id, const TCSwfFile& file,
                                   const CSize& size, const DWORD* background)
    : worker(worker), id(id), file(file), size(size),
      background(background ? std::optional(*background) : std::nullopt) {
    window.OnCreate();
    frame = window.GetCurrentFrame();
    // Last, so that the worker never meets a half-made wrapper.
    worker.RegisterThread(*this);
}

SwfRenderWrapper::~SwfRenderWrapper() { worker.UnregisterThread(*this); }

} // namespace TovixGDI
