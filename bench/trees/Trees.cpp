// The five scenes recorded and replayed, beside cairo's recording surface and QPicture; painting a back
// buffer. `bench_trees 3` runs one scene, `bench_trees 0` none.
#include "bench/page/CairoRoad.h"
#include "bench/page/QtRoad.h"
#include "bench/page/Scenes.h"
#include "bench/page/TargetRoad.h"
#include "bench/support/Measure.h"

#include <TovixGDI/Screens.h>

#include <QGuiApplication>
#include <QPicture>

#include <cstring>
#include <ctime>

using namespace page;
using namespace TovixGDI;
using bench::Report, bench::Time;

namespace {

// Record has to run before Replay, which paints the latest recording onto the context of the same
// road that drew it.
class CairoRecording {
public:
    explicit CairoRecording(const Scene& scene) : road(scene) {}

    void Record() {
        // Without extents the recording is unbounded. The reset also frees the recording of the
        // run before.
        surface.reset(cairo_recording_surface_create(CAIRO_CONTENT_COLOR_ALPHA, nullptr));
        cairo_t* const cairo = cairo_create(surface.get());
        road.DrawOn(cairo);
        // This gives up only the context's reference; the recording lives on in surface.
        cairo_destroy(cairo);
    }

    void Replay(const CRect& area) {
        cairo_t* const cairo = road.GetContext();
        cairo_set_source_surface(cairo, surface.get(), 0, 0);
        // Only this rectangle is filled, so the same recording serves for the whole page and for
        // the small square.
        cairo_rectangle(cairo, area.left, area.top, area.Width(), area.Height());
        cairo_fill(cairo);
    }

private:
    CairoRoad                                                          road;
    std::unique_ptr<cairo_surface_t, decltype(&cairo_surface_destroy)> surface{nullptr,
                                                                               cairo_surface_destroy};
};

void Measure(const Scene& scene) {
    // The square has its top left corner at the centre of the scene; it is not centred there.
    const CRect whole(0, 0, scene.width, scene.height), square(whole.CenterPoint(), CSize(256, 256));
    std::printf("%s\n", scene.name.c_str());

    TargetRoad       road(scene);
    TreeRenderTarget recorder;
    CairoRecording   cairo(scene);
    const auto       record = [&] {
        recorder.BeginDraw();
        recorder.SetViewTransform(toPixels);
        recorder.SetDeviceClipRect(whole);
        road.DrawOn(recorder);
        recorder.EndDraw();
    };
    // Besides being timed, these runs leave behind the tree and the surface that the replays below
    // draw, so they must come first.
    bench::Compare("    recording (goal x0.67)", record, "cairo", [&] { cairo.Record(); });

    // Replays go to the road's own target, the one that drawing directly uses too, so the two
    // times differ only in where the commands come from.
    const auto replay = [&](const CRect& area, int threads) {
        return Time([&] { DrawRenderTreeInArea(&road.GetTarget(), area, recorder.GetTree(), nullptr); },
                    threads);
    };
    const double ours = replay(whole, 1);
    Report("    replay (goal x0.91)", ours, "drawing directly", Time([&] { road.Draw(); }));
    Report("    replay (goal x1.8)", ours, "cairo", Time([&] { cairo.Replay(whole); }));

    QtRoad   qt(scene);
    QPicture picture;
    // Recorded once and untimed: of QPicture only the replay is compared.
    qt.DrawOn(picture);
    Report("    replay (goal x1.8)", ours, "QPicture", Time([&] {
               QPainter painter(&qt.GetImage());
               picture.play(&painter);
           }));
    Report("    a square of 256 pixels (goal x3)", replay(square, 1), "cairo",
           Time([&] { cairo.Replay(square); }));
    Report("    replay on 8 threads (goal x5)", replay(whole, 8), "one thread", ours);

    // What the stripes add to the work shows also on a machine that is busy.
    const auto processorTime = [&](int threads) {
        const tbb::global_control limit(tbb::global_control::max_allowed_parallelism, threads);
        const std::clock_t        start = std::clock();
        for (int run = 0; run < 10; ++run)
            DrawRenderTreeInArea(&road.GetTarget(), whole, recorder.GetTree(), nullptr);
        // Seconds for ten runs, times 1000 for milliseconds and divided by 10: 0.5 s in all gives
        // 50 ms a run.
        return 100. * double(std::clock() - start) / CLOCKS_PER_SEC;
    };
    // If 8 threads finish 5 times sooner, they work 8 / 5 = 1.6 times as long in sum, and 1 / 1.6
    // is about 0.63. A lower factor means that the stripes add too much work for that.
    Report("    processor time of 8 threads (x0.63 allows x5)", processorTime(8), "one thread",
           processorTime(1));
}

void MeasurePainting() {
    CScreenRC screen;
    screen.SetRect({0, 0, 1280, 800});
    const HBITMAP window = TovixPixels::PixelStore::Make(1280, 800, TovixPixels::Layout::Bgr32);
    CDC           dc(window);
    const auto    from = screen.GetBitmap()->GetView();
    // Both sides fill the same window bitmap. The size_t comes before the multiplication, so that
    // it is not done in int.
    bench::Compare(
        "painting a back buffer of 1280 x 800 (goal x0.33)", [&] { screen.UpdateDC(&dc); }, "memcpy",
        [&] { std::memcpy(window->bits, from.bits, size_t(window->stride) * window->height); });
}

// With a back buffer or without, the page draws the same on the first context; the second is
// ignored.
struct Page : RenderTargetDraw {
    void DrawWithBackBuffer(RenderTargetContext* context, RenderTargetContext*) override { Draw(context); }
};

// Gives the screen an opaque bitmap of the window's size to draw on. The view transform is set on
// the target before the context is made from it.
void Open(ScreenDrawing& screen, const CRect& window, const T2DLtGeneral& view) {
    const auto target = Kernel::MakePtr<BitmapRenderTarget>();
    target->Create(window.Size(), BitmapRenderPixelFormat::Rgba, BitmapRenderBlendFormat::Opaque);
    target->SetViewTransform(view);
    screen.SetRenderContext(Kernel::MakePtr<RenderTargetContext>(target.get()));
    screen.Create(window);
}

// One of 2,000 boxes in a window moves by a pixel.
void MeasureDragging() {
    struct Boxes : Page {
        // 50 boxes to a row, 16 apart, and 40 rows, 15 apart, just fill 800 x 600. Box 777 is in
        // column 27 of row 15, at (432, 225).
        static CRect GetBox(int i) { return {CPoint(i % 50 * 16, i / 50 * 15), CSize(12, 12)}; }

        void Draw(RenderTargetContext* context) override {
            IRenderTarget&  target = *context->GetRenderTarget();
            const CGDIBrush blue(RGB(40, 80, 160));
            // Boxes outside the invalid area are skipped here, before any drawing call; cairo is
            // handed all 2,000 and clips them itself.
            for (int i = 0; i < 2000; ++i)
                if (target.IsRectInClip(GetBox(i)))
                    target.DrawRectangle(GetBox(i), &blue, nullptr);
        }
    } page;

    constexpr CRect window(0, 0, 800, 600);
    // One pixel wider than a box, so it covers both the old and the new place. The boxes
    // themselves stay put: a run repaints what such a move would uncover.
    const CRect     moved(Boxes::GetBox(777).TopLeft(), CSize(13, 12));
    ScreenDrawing   screen;
    Open(screen, window, {});

    cairo_surface_t* const surface = cairo_image_surface_create(CAIRO_FORMAT_RGB24, 800, 600);
    cairo_t* const         cairo   = cairo_create(surface);
    bench::Compare(
        "dragging one of 2,000 boxes (goal x0.5)",
        [&] {
        // The area is marked in each run, since it is what tells the screen what to redraw. The
        // last argument of Draw is the one that MeasureLongLine calls recorded.
        screen.AddInvalidArea(moved);
        screen.Draw(&page, true, false, true);
        },
        "cairo",
        [&] {
        cairo_save(cairo);
        cairo_rectangle(cairo, moved.left, moved.top, moved.Width(), moved.Height());
        cairo_clip(cairo);
        cairo_set_source_rgb(cairo, 1, 1, 1);
        cairo_paint(cairo);
        cairo_set_source_rgb(cairo, 0.2, 0.3, 0.6);
        for (int i = 0; i < 2000; ++i) {
            const CRect box = Boxes::GetBox(i);
            cairo_rectangle(cairo, box.left, box.top, box.Width(), box.Height());
            cairo_fill(cairo);
        }
        // Also takes away the clip, which would otherwise stay in force for the next run.
        cairo_restore(cairo);
    });
    cairo_destroy(cairo);
    cairo_surface_destroy(surface);
}

// A closed one of 200,000 points, all of it in the window
void MeasureLongLine(const std::string& name, CLineStyle::JoinStyle join) {
    struct Coast : Page {
        T2DArrayPoint   points;
        // 750 units are one pixel under the view scale of 1 / 750.
        CLineStyleSolid line{750};

        void Draw(RenderTargetContext* context) override {
            const CGDIPen pen(CFillSolid::GetStockBlack(), &line);
            context->GetRenderTarget()->DrawPolygon(points, nullptr, &pen);
        }
    } page;
    page.line.SetJoinStyle(join);
    for (int i = 0; i < 200'000; ++i) {
        // angle * 20'000 is i * pi / 5, so the radius swings once in 10 points: 20,000 small waves
        // round the circle, each up to 12 pixels to either side of a radius of 400 pixels.
        const double angle = i * M_PI / 100'000, radius = 300'000 + 9000 * std::sin(angle * 20'000);
        page.points.push_back(
            CPoint(int(400'000 + radius * std::cos(angle)), int(300'000 + radius * std::sin(angle))));
    }

    ScreenDrawing screen;
    Open(screen, {0, 0, 1000, 800}, T2DLtScale(1. / 750));
    // The two redraws differ only in this flag, and both may use 8 threads.
    const auto redraw = [&](bool recorded) {
        return Time(
            [&] {
            // The whole window in units: 1000 and 800 pixels, times 750.
            screen.AddInvalidArea({0, 0, 750'000, 600'000});
            screen.Draw(&page, true, false, recorded);
            },
            8);
    };
    Report("a line of 200,000 points, " + name + ", recorded (goal x1)", redraw(true), "direct",
           redraw(false));
}

} // namespace

int main(int count, char** arguments) {
    // Copied before QGuiApplication gets the arguments, as Qt may remove those it knows.
    const std::string only = count > 1 ? arguments[1] : "";
    // Qt reads this when the application is made, so it must come first; no display is then
    // needed.
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QGuiApplication application(count, arguments);
    for (int index = 0; index < sceneCount; ++index)
        if (only.empty() || only == std::to_string(index + 1))
            Measure(MakeScene(index));
    MeasurePainting();
    MeasureDragging();
    MeasureLongLine("round joins", CLineStyle::Join_Rounded);
    MeasureLongLine("direct joins", CLineStyle::Join_Direct);
}
