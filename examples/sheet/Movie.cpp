// A scene exported as a movie with tweens, and played again

#include "Panels.h"

#include <TovixGDI/Fills.h>
#include <TovixGDI/Movies.h>

#include <cmath>
#include <numbers>

namespace sheet {
namespace {

// The stills are (25 - 1) / (5 - 1) = 6 frames apart: 1, 7, 13, 19 and 25. Keep frames - 1
// divisible by shown - 1, or the last still misses the last frame.
constexpr int   frames = 25, shown = 5;
constexpr CRect scene(0, 0, 240'000, 285'000);

void DrawGround(CRenderContext& movie) {
    const auto sky = MakePtr<CFillLinear>();
    sky->Clear();
    sky->Add(CRGBColour(blue), 0);
    sky->Add(CRGBColour(RGB(190, 225, 245)), GradientEnd);
    // The gradient runs straight down and ends at 245'000, where the ground begins.
    sky->SetControls(T2DDblPoint(0, 0), T2DDblPoint(0, 245'000));
    const CGDIBrush brush(sky.get(), nullptr);
    movie.PushBrush(&brush);
    movie.Rectangle(scene);
    movie.PopBrush();
    FillBox(movie, CRect(0, 245'000, scene.right, scene.bottom), teal);
}

// Ten corners, 36 degrees apart, alternate between radius 28'000 and 12'000. The negated cosine
// puts the first tip at the top, (0, -28'000); the next corner is about (7053, -9708). The star is
// centred on the origin, and the motion transform puts it into the scene.
void DrawStar(CRenderContext& movie) {
    T2DArrayPoint star;
    for (int i = 0; i < 10; ++i) {
        const double angle = i * std::numbers::pi / 5, radius = i % 2 ? 12'000 : 28'000;
        star.push_back(T2DDblPoint(radius * std::sin(angle), -radius * std::cos(angle)).Round());
    }
    star.AddClose();
    const CGDIBrush brush(gold);
    const CGDIPen   pen(coral, 2500);
    movie.PushBrush(&brush);
    movie.PushPen(&pen);
    movie.Polygon(star);
    movie.PopPen();
    movie.PopBrush();
}

void DrawTitle(CRenderContext& movie) { Write(movie, CPoint(0, 0), u"Lift-off", {20'000, true, white}); }

// Each object is drawn once; its movement comes from the start and end values of its motion
// transform. The ground keeps the default one.
void Export(const TCFileName& path) {
    MotionTransform still, flight, slide;
    flight.startX = 35'000, flight.startY = 230'000, flight.startScaleX = flight.startScaleY = 0.5;
    flight.endX = 195'000, flight.endY = 45'000, flight.endScaleX = flight.endScaleY = 1.3;
    flight.endRotation = 12'000;
    // Only x changes, so the title slides to the left at one height, over the ground between
    // 245'000 and 285'000.
    slide.startX = 145'000, slide.endX = 15'000, slide.startY = slide.endY = 272'000;

    CSWFScoutExporter writer;
    // The same ids, in the same order, that the loop below gives to the objects. The ground comes
    // first, to lie behind the star and the title.
    const CArray<int> order = {0, 1, 2};
    writer.Init();
    CSWFRC movie(&writer, &order, scene, 24, white, false, 8, 0);
    Require(movie.Create(), "could not start a movie");
    for (int id = 0; const auto& [motion, draw] :
                     {std::pair(&still, &DrawGround), {&flight, DrawStar}, {&slide, DrawTitle}}) {
        movie.SetAnimationInfo(id++, u"", nullptr);
        movie.SetMotionTransform(*motion);
        movie.StartObject();
        draw(movie);
        movie.EndObject();
    }
    movie.EndAnimationFrame(nullptr, false, frames, true, false);
    movie.WriteFile(path);
}

std::vector<CPtr<CLtBitmap>> Play(CSize size) {
    const TCFileName path(TCFileName::GetNewTempFileName());
    Export(path);
    TCShockwaveFlash player(size);
    const bool       loaded = player.put_Movie(path);
    // Deleted before the result is checked, so a movie that fails to load leaves no temporary file
    // behind.
    path.DeleteFile();
    Require(loaded, "could not play a movie");

    std::vector<CPtr<CLtBitmap>> stills;
    // The player advances after each drawing, so the first still shows the movie's first frame.
    for (int i = 0; i < shown; ++i, player.Advance((frames - 1) / (shown - 1))) {
        stills.push_back(MakePtr<CLtBitmap>(size, 32));
        Require(player.Draw(*stills.back()), "could not draw a frame");
    }
    return stills;
}

} // namespace

void DrawMovie(CRenderContext& page, const CRect& area) {
    const CRect body =
        DrawHeading(page, area, u"Flash movies", u"Exported with tweens, and played by the library");
    const auto cells = Split(body, shown, 1, 12 * pixel);
    const auto place = [](const CRect& cell) { return FitInto(AboveCaption(cell), scene.Size()); };

    // Static, so the movie is exported and played on the first call only. Later calls reuse these
    // stills, in the size of the first call's cell.
    static const auto stills = Play(InPixels(place(cells[0])));
    for (int i = 0; i < shown; ++i) {
        DrawCaption(page, cells[i], Format(u"Frame %d", 1 + i * (frames - 1) / (shown - 1)));
        page.DrawBitmap(stills[i].get(), place(cells[i]));
    }
}

} // namespace sheet
