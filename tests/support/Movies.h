// Exports of movies, and a tweened page with the picture that players should show of it
#pragma once

#include "TovixGDI/Movies.h"
#include "TovixGDI/RenderContexts.h"
#include "platform/base/ByteWriter.h"
#include "platform/swf/Reader.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/devices/BitmapRC.h"
#include "src/fills/FillSolid.h"
#include "src/fills/gradients/FillEllipse.h"
#include "src/fills/gradients/FillLinear.h"
#include "src/lines/LineStyleSolid.h"
#include "src/render/DrawingSessions.h"
#include "tests/support/Files.h"
#include "tests/support/Pictures.h"
#include "tests/support/Pixels.h"
#include "tests/support/Workshop.h"

#include <gtest/gtest.h>

namespace test {

using namespace TovixGDI;

// Units to a pixel: pixel 50 lies at 37000. Positions and sizes given in pixels must be multiplied
// by it before they reach a context.
constexpr int MoviePixel = 740;

constexpr CRect InPixels(int left, int top, int right, int bottom) {
    return {left * MoviePixel, top * MoviePixel, right * MoviePixel, bottom * MoviePixel};
}

// Objects have the animation IDs 0 to 9, which are their depths too.
struct MovieExport {
    // The context gets the addresses of the writer and the order, so both must be declared before
    // it: they are then built earlier and destroyed later. The writer is initialised before the
    // context is created.
    explicit MovieExport(const CRect& page = InPixels(0, 0, 100, 100), SWFVersion version = 8)
        : context(&writer, &order, page, 30, RGB(255, 255, 255), false, version, 0) {
        writer.Init();
        context.Create();
    }

    // The ID and the motion are set before asking whether the object placed earlier can be used
    // again. If it can, draw is not called, so callers must not rely on it running in each frame.
    void Object(int id, const MotionTransform& motion, const std::function<void(CRenderContext&)>& draw) {
        context.SetAnimationInfo(id, Format(u"object%d", id), nullptr);
        context.SetMotionTransform(motion);
        if (context.CanRecyclePlace(id))
            return;
        context.StartObject();
        draw(context);
        context.EndObject();
    }

    void Box(int id, const MotionTransform& motion = {}, const CRect& rect = InPixels(0, 0, 50, 50)) {
        Object(id, motion, [&](CRenderContext& on) {
            const CBrushSession brush(&on, RGB(0, 0, 200));
            on.Rectangle(rect);
        });
    }

    // Ends the frame that holds the objects placed since the last call, so it comes after them.
    void Show(int frames = 1) { context.EndAnimationFrame(nullptr, false, frames, false, false); }

    // One more frame, which stops and traces "done"
    void ShowLast(const CString& script = {}) {
        // Set before the frame ends, so that the actions belong to it. The trace is appended
        // directly, so a script must bring its own closing semicolon.
        context.SetFrameActions(script + u"trace('done');");
        context.EndAnimationFrame(nullptr, true, 1, true, false);
    }

    std::vector<BYTE> Save(const std::string& name = "movie.swf") {
        context.WriteFile(folder.Name(name));
        return ReadFile(folder.Path(name));
    }

    // Saves first, so the frames must be complete. A file that cannot be parsed makes value()
    // throw, which fails the test.
    TovixSWF::Movie Read() { return TovixSWF::Read(Save()).value(); }

    TempFolder        folder;
    CSWFScoutExporter writer;
    CArray<int>       order = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9};
    CSWFRC            context;
};

// Mono, 16 bits, a saw
inline std::vector<BYTE> MakeWave(int rate, int samples) {
    // Takes four characters and leaves out the closing zero, as RIFF names have none.
    const auto word = [](const char* text) { return std::span(reinterpret_cast<const BYTE*>(text), 4); };
    ByteWriter out;
    // The first size counts all that follows it: 36 bytes of headers and two for each sample. With
    // 1000 samples it is 2036, in a file of 2044 bytes.
    out.Bytes(word("RIFF")).U32(36 + 2 * samples).Bytes(word("WAVE")).Bytes(word("fmt ")).U32(16);
    // PCM, one channel, the rate, bytes per second, bytes per sample frame, bits per sample; then
    // the data.
    out.U16(1).U16(1).U32(rate).U32(2 * rate).U16(2).U16(16).Bytes(word("data")).U32(2 * samples);
    // Climbs in steps of 300 from 0 to 29700, within a signed 16 bit sample, and starts again
    // after 100 samples.
    for (int i = 0; i < samples; ++i)
        out.U16(i % 100 * 300);
    return out.bytes;
}

namespace tweened {

constexpr CSize size(400, 300);
// The same area in units, 296000 by 222000.
constexpr CRect page = InPixels(0, 0, size.cx, size.cy);

inline T2DPolyCurve Oval(const CRect& box) {
    T2DPolyCurve oval;
    oval.curves.emplace_back().AppendEllipse({box.Width() / 2.0, box.Height() / 2.0}, 0, 36000,
                                             box.CenterPoint(), true);
    return oval;
}

// A movie skews a gradient with its shape, while a render context keeps its bands square to its axis. So the
// two linear ones run in the directions that the pose leaves square to each other.
inline void Draw(CRenderContext& on) {
    const auto at      = [](int x, int y) { return T2DDblPoint(x * MoviePixel, y * MoviePixel); };
    const auto fillBox = [&](const CFill& fill, const CFill* transparency, const CRect& box) {
        const CBrushSession brush(&on, &fill, transparency);
        on.Rectangle(box);
    };
    CFillLinear linear;
    linear.Clear();
    linear.Add(CRGBColour(RGB(250, 200, 0)), 0);
    linear.Add(CRGBColour(RGB(0, 120, 200)), GradientEnd);
    // Runs along (64, 124), and the fading below along (284, -145), which are square to each
    // other. Scaled by 0.8 and 0.9 and skewed by 0.2 they become about (73.5, 111.6) and (201.1,
    // -130.5), still nearly square. Change one and the other must follow.
    linear.SetControls(at(38, -7), at(102, 117));
    fillBox(linear, nullptr, InPixels(10, 10, 130, 100));

    CFillEllipse round;
    // Takes over the two colours of the linear gradient, which must be filled in by now.
    round.SetColourIntPairs(linear.GetColourIntPairs());
    // Centred at (210, 55) like the box it fills, but larger than it.
    round.SetDefaultControls(InPixels(120, -30, 300, 140));
    fillBox(round, nullptr, InPixels(150, 10, 270, 100));

    // The band from 80 to 115 crosses the lower edges of both gradients, so the fading shows over
    // colour and over white.
    CTransparencyLinear fading;
    fading.SetControls(at(58, 170), at(342, 25));
    fillBox(CFillSolid(RGB(120, 0, 120)), &fading, InPixels(20, 80, 380, 115));
    {
        CLineStyleSolid style(8 * MoviePixel);
        style.SetJoinStyle(CLineStyle::Join_Rounded);
        const CFillSolid      ink(RGB(0, 90, 40));
        const CPenSession     pen(&on, &ink, &style);
        const CBrushSession   brush(&on, RGB(230, 60, 40));
        // The star crosses itself, and winding fills its middle. The mode, brush and pen end with
        // this block.
        const FillModeSession winding(on, WINDING);
        T2DArrayPoint         star;
        for (const CPoint point : {CPoint(70, 120), {110, 230}, {10, 160}, {130, 160}, {30, 230}})
            star.emplace_back(point.x * MoviePixel, point.y * MoviePixel);
        star.AddClose();
        on.Polygon(star);
        // Halves the oval and then moves it, so it covers (290, 10) to (380, 65).
        const CTransformSession moved(&on,
                                      T2DLtScale(0.5) + T2DLtTranslate(290 * MoviePixel, 10 * MoviePixel));
        on.PolyCurve(Oval(InPixels(0, 0, 180, 110)));
    }
    {
        const ClipAreaSession outer(on, Oval(InPixels(140, 125, 260, 235)), nullptr);
        fillBox(CFillSolid(RGB(0, 160, 160)), nullptr, InPixels(140, 125, 260, 160));
        {
            // Narrows the outer clip: the fill of the whole page shows where both ovals overlap,
            // from x = 190 to 260.
            const ClipAreaSession inner(on, Oval(InPixels(190, 130, 300, 230)), nullptr);
            fillBox(CFillSolid(RGB(255, 140, 0)), nullptr, page);
        }
        // Drawn after the inner clip has ended, so it must appear left of 190 too; a clip that was
        // not undone would cut it off there.
        fillBox(CFillSolid(RGB(40, 40, 160)), nullptr, InPixels(140, 205, 260, 235));
    }
    {
        CLtBitmap picture(CSize(90, 70), 24);
        picture.Clear(RGB(20, 150, 60));
        // Marks one corner, so that a flipped or wrongly turned picture stands out.
        const CRect corner(0, 0, 45, 25);
        picture.Clear(RGB(240, 220, 40), &corner);
        // Turned by 25 degrees about its own top left corner, then moved there.
        const CTransformSession turned(&on, T2DLtRotate(2500) +
                                                T2DLtTranslate(275 * MoviePixel, 165 * MoviePixel));
        on.DrawBitmap(&picture, InPixels(0, 0, 90, 70));
    }
    const CFontSession  font(&on, CString(u"DejaVu Sans"), 64 * MoviePixel);
    const CBrushSession brush(&on, RGB(0, 0, 0));
    on.TextOutW({60 * MoviePixel, 235 * MoviePixel}, u"Bold 80");
}

// Half way it is at (210, 145), at 0.8 by 0.9, skewed by 0.2 and turned by 10 degrees. The camera is at
// (220, 150), and sees 1.25 times the page, turned by -5 degrees.
inline std::vector<BYTE> Export() {
    MotionTransform motion, camera;
    motion.anchorX = 200 * MoviePixel, motion.anchorY = 150 * MoviePixel;
    motion.startX = 180 * MoviePixel, motion.startY = 150 * MoviePixel;
    motion.endX = 240 * MoviePixel, motion.endY = 140 * MoviePixel;
    motion.motionPath.StartCurve({motion.startX, motion.startY});
    motion.motionPath.AddLine({motion.endX, motion.endY});
    motion.endScaleX = 1, motion.startScaleX = 0.6, motion.endScaleY = 0.8;
    // The turn goes the short way: 350 degrees count as -10, and half way to 30 is 10. A plain
    // mean would give 190.
    motion.endSkew = 0.4, motion.startRotation = 35000, motion.endRotation = 3000;
    camera.startX = camera.endX = 220 * MoviePixel, camera.startY = camera.endY = 150 * MoviePixel;
    camera.endScaleX = camera.endScaleY = 1.5, camera.endRotation = 35000;

    MovieExport movie(page);
    // The first keyframe runs from 0 to 0.5 of the motion in four frames. The last starts and ends
    // at 0.5, so the movie stops in the half way pose that ExpectPicture draws.
    for (const bool last : {false, true}) {
        motion.startTime = camera.startTime = last ? 0.5 : 0;
        motion.endTime = camera.endTime = 0.5;
        // The camera comes first, since Object replaces the motion transform with its own.
        movie.context.SetMotionTransform(camera);
        movie.context.DrawKeyframeCamera(page, 0);
        movie.Object(3, motion, Draw);
        last ? movie.ShowLast() : movie.Show(4);
    }
    return movie.Save();
}

// Within 4 levels of a bitmap render context, further than 2 pixels from any edge there
inline void ExpectPicture(const TovixPixels::View& shown) {
    const auto move = [](int x, int y) { return T2DLtTranslate(x * MoviePixel, y * MoviePixel); };
    CBitmapRC  context;
    context.Create(size, CBitmapRC::Depth32, page);
    context.Clear(0xFFFFFFFF);
    {
        // Read from left to right: the anchor goes to the origin, the object is scaled, skewed and
        // turned, and is put at its place relative to the camera, (-10, -5). Then the camera is
        // undone, with its turn and scale reversed, and its view is centred on the page.
        const CTransformSession posed(&context, move(-200, -150) + T2DLtScale(0.8, 0.9) + T2DLtShearX(0.2) +
                                                    T2DLtRotate(1000) + move(210 - 220, 145 - 150) +
                                                    T2DLtRotate(500) + T2DLtScale(1 / 1.25) + move(200, 150));
        Draw(context);
    }
    Show(In(TovixPixels::Layout::Bgr24, *context.GetBitmap()), "movie-tweened-wanted");
    // Stops here on another size, because the loops below index both pictures with the expected
    // width.
    ASSERT_EQ(CSize(shown.width, shown.height), size);
    const auto wanted = ColoursOf(*context.GetBitmap()), got = ColoursOf(shown);
    // The largest difference among red, green and blue; alpha is left out.
    const auto apart = [](TovixPixels::Colour32 a, TovixPixels::Colour32 b) {
        int most = 0;
        for (int i = 0; i < 3; ++i)
            most =
                std::max(most, std::abs(int(TovixPixels::Channel(a, i)) - int(TovixPixels::Channel(b, i))));
        return most;
    };
    int    worst = 0, inked = 0;
    CPoint where;
    // The margin of 3 keeps the 5 by 5 neighbourhood below inside the picture.
    for (int y = 3; y < size.cy - 3; ++y)
        for (int x = 3; x < size.cx - 3; ++x) {
            const int at   = y * size.cx + x;
            bool      calm = true;
            // Calm means that no pixel within 2 differs by more than 16 in the wanted picture.
            // Gradients pass and edges do not, as those are smoothed differently.
            for (int dy = -2; dy <= 2; ++dy)
                for (int dx = -2; dx <= 2; ++dx)
                    calm &= apart(wanted[at + dy * size.cx + dx], wanted[at]) <= 16;
            inked += calm && apart(wanted[at], 0xFFFFFF) > 16;
            if (calm && apart(wanted[at], got[at]) > worst)
                worst = apart(wanted[at], got[at]), where = {x, y};
        }
    EXPECT_LE(worst, 4) << "at " << where.x << ", " << where.y;
    // Guards against an empty success: without enough calm pixels that are not white, the limit on
    // the worst one would prove little.
    EXPECT_GT(inked, 10000);
}

} // namespace tweened

} // namespace test
