/*
 * Loads a movie into a stage, moves it on by the clock or by single frames, and copies its picture
 * into the caller's bitmap. Mouse points arrive in pixels and reach the stage in twips, through
 * the inverse of the transform that drawing uses. The picture is kept in a layer between calls,
 * and is made again when the stage has changed, the layer was given up, or a movie that blends
 * gets another background.
 */
#include "src/movies/ShockwaveFlash.h"

#include "platform/base/Text.h"
#include "platform/base/Verify.h"
#include "platform/swf/Reader.h"
#include "src/bitmaps/Bitmap.h"
#include "src/colour/RGBColour.h"
#include "src/movies/Stage.h"
#include "src/movies/SwfFile.h"
#include "src/pixelops/Conversion.h"
#include "src/rendertarget/BitmapRenderTarget.h"

using namespace TovixGDI;

namespace {

constexpr int MostCatchingUp = 5;

using Milliseconds = std::chrono::duration<double, std::milli>;

std::chrono::nanoseconds OnClock(double milliseconds) {
    return std::chrono::duration_cast<std::chrono::nanoseconds>(Milliseconds(milliseconds));
}

double GetFrameLength(const TovixSWF::Movie& movie) { return 1000 / (movie.rate > 0 ? movie.rate : 12); }

} // namespace

TCShockwaveFlash::TCShockwaveFlash(CSize size) : size(size) {}

TCShockwaveFlash::~TCShockwaveFlash() = default;

bool TCShockwaveFlash::put_Movie(const CString& path) {
    // The old movie goes first, so a file that cannot be read leaves neither a stage nor a picture
    // behind.
    stage.reset();
    layer                                = nullptr;
    std::optional<TovixSWF::Movie> movie = TovixSWF::ReadFile(path);
    if (!movie)
        return false;
    if (movie->newerScripts)
        TCTraceError(ToUtf8(path) + " has scripts in the newer byte code, which our player does not run");
    stage                       = std::make_unique<player::Stage>(std::move(*movie));
    // The listener and the variables must be in place before the first Advance, which already runs
    // the scripts of the first frame.
    stage->GetMachine().onTrace = onTrace;
    for (const auto& [name, value] : TCSwfFile::ParseFlashVars(variables))
        stage->GetMachine().SetVariable(stage->GetRoot(), name, value);
    started = Clock::now();
    stage->Advance();
    due = Clock::now() + OnClock(GetFrameLength(stage->GetMovie()));
    return true;
}

void TCShockwaveFlash::Update() {
    const Clock::time_point now = Clock::now();
    if (!stage || now < due)
        return;
    const auto    period = OnClock(GetFrameLength(stage->GetMovie()));
    // Counts the frames that are due and moves due past now by whole periods. At 20 frames a
    // second and 120 ms late, 120 / 50 + 1 = 3 frames run and due lies 30 ms ahead. At 1000 ms
    // late it is 21, of which 5 run and the rest are dropped.
    const int64_t behind = (now - due) / period + 1;
    due += behind * period;

    double& time = stage->GetMachine().milliseconds;
    if (const double played = Milliseconds(now - started).count(); played > time)
        time = played;
    else // Advance has taken the movie beyond the clock, which goes on from there
        started = now - OnClock(time);
    for (int64_t frames = std::min<int64_t>(behind, MostCatchingUp); frames > 0; --frames)
        stage->Advance();
}

void TCShockwaveFlash::Advance(int frames) {
    for (; stage && frames > 0; --frames) {
        stage->GetMachine().milliseconds += GetFrameLength(stage->GetMovie());
        stage->Advance();
    }
}

int  TCShockwaveFlash::CurrentFrame() const { return stage ? stage->GetRoot().GetFrame() : 0; }
bool TCShockwaveFlash::IsFrozen() const { return stage && stage->IsFrozen(); }
bool TCShockwaveFlash::HasChanged() const { return !layer || (stage && stage->HasChanged()); }

// Needs a stage. Puts the middle of the movie at the origin, scales by the tighter side and moves
// it to the middle of the player. A movie of 11000 by 8000 twips in 320 by 240 pixels scales by
// 320 / 11000, as 240 / 8000 would be too wide.
T2DLtGeneral TCShockwaveFlash::GetTwipsToPixels() const {
    const T2DDblRect area(stage->GetMovie().stage);
    const double     width = area.right - area.left, height = area.bottom - area.top;
    if (width <= 0 || height <= 0)
        return T2DLtScale(1. / TovixSWF::TwipsPerPixel);
    return T2DLtTranslate(-area.left - width / 2, -area.top - height / 2) +
           T2DLtScale(std::min(size.cx / width, size.cy / height)) +
           T2DLtTranslate(size.cx / 2., size.cy / 2.);
}

void TCShockwaveFlash::OnMouseMove(CPoint point) {
    mouse = point;
    if (stage)
        stage->MoveMouse(GetTwipsToPixels().GetInverse().ApplyTo(T2DDblPoint(point.x + 0.5, point.y + 0.5)));
}

void TCShockwaveFlash::Press(CPoint point, bool down) {
    // The stage presses what the mouse was last found over, so a press at another point has to
    // move it there first.
    if (point != mouse)
        OnMouseMove(point);
    if (stage)
        stage->PressMouse(down);
}

void TCShockwaveFlash::OnLButtonDown(CPoint point) { Press(point, true); }
void TCShockwaveFlash::OnLButtonUp(CPoint point) { Press(point, false); }

void TCShockwaveFlash::OnKeyDown(int code) {
    if (stage)
        stage->PressKey(true, code);
}

void TCShockwaveFlash::OnKeyUp(int code) {
    if (stage)
        stage->PressKey(false, code);
}

void TCShockwaveFlash::Invalidate() { layer = nullptr; }

bool TCShockwaveFlash::Draw(CBitmap& canvas) {
    const TovixPixels::View to = canvas.GetView();
    if (CSize(to.width, to.height) != size ||
        (to.layout != TovixPixels::Layout::Bgr32 && to.layout != TovixPixels::Layout::Rgb32))
        return false;
    TovixSWF::Colour under{255, 255, 255};
    if (background != OwnBackground)
        under = {BYTE(background >> 16), BYTE(background >> 8), BYTE(background)};
    else if (stage)
        under = stage->GetMovie().background.value_or(under);

    // Instances that blend see the background, so the picture has it already.
    const bool blends = stage && stage->GetMovie().blends;
    // Without blends the layer keeps its alpha, and a new background needs no new picture.
    if (HasChanged() || (blends && layerUnder != background)) {
        // Given up before the attempt, so that after a failure HasChanged stays true and the next
        // call tries again.
        layer = nullptr;
        BitmapRenderTarget target;
        if (target.Create(size, BitmapRenderPixelFormat::Rgba, BitmapRenderBlendFormat::Alpha) !=
            IBitmapRenderTarget::Success)
            return false;
        if (blends)
            target.Clear(CRGBColour(RGB(under.r, under.g, under.b)));
        if (stage)
            stage->Draw(target, GetTwipsToPixels());
        layer      = target.GetBitmap();
        layerUnder = background;
    }

    return ConvertOverBackground(to, layer->GetView(), RGB(under.r, under.g, under.b));
}
