// Plays a movie into bitmaps: shapes and their tweens, bitmaps, texts and text fields, sprites, masks, blend
// modes, buttons and scripts, which may make clips and fields, drag and draw. It has no sound, video, typing
// or filters, and the movie reaches no file and no address. So scripts lack Sound, SharedObject, XML,
// LoadVars and their like, BitmapData, most of flash.geom, super, registerClass, addProperty, watch,
// transform and _droptarget; the log tells once of each that a movie asks for. They style text fields only as
// a whole, and set neither their variable nor their password: what that would hide shows. They cannot change
// a Date, and their timers run once for each frame at most. The newer byte code is not run. A movie that asks
// for too much time or memory stands still. One thread at a time.
//
//     TCShockwaveFlash player(CSize(320, 240));
//     player.put_Movie(path);
//     player.Update(); // now and then
//     player.Draw(bitmap);
#pragma once

#include "platform/geometry/Transform.h"
#include "platform/objects/RefCount.h"

#include <chrono>
#include <functional>
#include <memory>

namespace TovixGDI {
class CBitmap;
namespace player {
class Stage;
}
} // namespace TovixGDI

class TCShockwaveFlash {
public:
    static constexpr int32_t OwnBackground = -1; // the movie's, or white

    explicit TCShockwaveFlash(CSize); // pixels; the movie is fitted in, centred and in proportion
    ~TCShockwaveFlash();

    void put_FlashVars(const CString& text) { variables = text; } // before put_Movie; see TCSwfFile
    bool put_Movie(const CString& path); // shows the first frame; false: no movie, and nothing shows
    void put_BackgroundColor(int32_t colour) { background = colour; } // 0xRRGGBB

    void OnTrace(std::function<void(const CString&)> listener) {
        onTrace = std::move(listener);
    } // before put_Movie

    // Time. Update follows the clock at the movie's rate, and catches up by five frames at most. Advance
    // takes frames one after the other, and timers and getTimer count their lengths: for stills, a GIF or an
    // AVI.
    void Update();
    void Advance(int frames = 1);
    int  CurrentFrame() const; // from 0
    bool IsFrozen() const;     // it has passed a limit

    // In pixels. A key has the code that its scripts were attached with.
    void OnMouseMove(CPoint);
    void OnLButtonDown(CPoint);
    void OnLButtonUp(CPoint);
    void OnKeyDown(int code);
    void OnKeyUp(int code);

    bool HasChanged() const; // since it was last drawn
    void Invalidate();       // gives up the picture that it keeps

    // Over the background, opaque, into a bitmap of 32 bits and of the player's size. False: it is another.
    bool Draw(TovixGDI::CBitmap&);

private:
    using Clock = std::chrono::steady_clock;

    T2DLtGeneral GetTwipsToPixels() const;
    void         Press(CPoint, bool down);

    const CSize                              size;
    CString                                  variables;
    int32_t                                  background = OwnBackground;
    std::function<void(const CString&)>      onTrace;
    std::unique_ptr<TovixGDI::player::Stage> stage;
    Kernel::CPtr<TovixGDI::CBitmap>          layer; // the movie alone, with alpha; or over that background
    int32_t                                  layerUnder = OwnBackground;
    Clock::time_point                        started, due;
    CPoint                                   mouse{INT32_MIN, INT32_MIN};
};
