// Scenes on an A4 page at 300 dpi, by every road, beside cairo; in inks, beside the same road in RGB.
// `bench_page 3 context` runs one job, or one road of it, for a profiler.
#include "bench/page/CairoRoad.h"
#include "bench/page/ContextRoad.h"
#include "bench/page/Office.h"
#include "bench/page/QtRoad.h"
#include "bench/page/Scenes.h"
#include "bench/page/TargetRoad.h"
#include "bench/support/Measure.h"
#include "platform/base/Text.h"
#include "src/colour/GDIColourTransform.h"

#include <functional>

using namespace page;
using namespace TovixGDI;

namespace {

// The share of cairo's time that the fastest engine known needs, for each scene
constexpr double goals[sceneCount] = {0.29, 0.12, 0.27, 0.19, 0.17};

// Indices into the tables of MakeScene, and into goals, so they must follow the order there.
constexpr int polygons = 0, largeShapes = 1, pictures = 2;

std::string onlyRoad;

// The whole name has to match: "context" does not also choose "context, 8 threads".
bool IsWanted(const std::string& road) { return onlyRoad.empty() || road == onlyRoad; }

// A way to build a road, kept as a function so that a road which is not wanted is never built. The
// thread count decides whether the entry runs at all and how TimeRoad measures it.
struct Entry {
    std::string                                        name;
    std::function<std::unique_ptr<Road>(const Scene&)> make;
    int                                                threads = 1;
};

// Binds further constructor arguments at compile time, so that each instance is a plain function
// of the scene, as Entry wants it. Make<ContextRoad, 8> calls ContextRoad(scene, 8).
template <class Kind, auto... arguments>
std::unique_ptr<Road> Make(const Scene& scene) {
    return std::make_unique<Kind>(scene, arguments...);
}

// The context learns its thread count from its constructor as well as from the timing; the target
// is built alike in both its entries, and only the last field differs.
const Entry roads[] = {
    {"Qt", Make<QtRoad>},
    {"context", Make<ContextRoad>},
    {"context, 8 threads", Make<ContextRoad, 8>, 8},
    {"target", Make<TargetRoad>},
    {"target, 8 threads", Make<TargetRoad>, 8},
};

// That a fast road also draws the page shows in how little it differs from cairo, in levels a channel.
double MeanDifference(const TovixPixels::View& a, const TovixPixels::View& b) {
    // The sum needs 64 bits: an A4 page at 300 dpi has 8.7 million pixels, and at 765 levels each
    // they could add up to 6.7 thousand million. In the loop x counts bytes, and the fourth byte
    // of each pixel is left out. Both views must have the same size and four bytes a pixel.
    int64_t sum = 0;
    for (int y = 0; y < a.height; ++y)
        for (int x = 0; x < 4 * a.width; ++x)
            sum += x % 4 == 3 ? 0 : std::abs(a.Row(y)[x] - b.Row(y)[x]);
    return double(sum) / 3 / a.width / a.height;
}

// Stays the same as long as the pixels do
unsigned Digest(const TovixPixels::View& view) {
    // Hashes row by row over the bytes that hold pixels, so padding between rows has no influence.
    // The values of std::hash depend on the standard library, and just 16 bits are kept: different
    // digests prove different pixels, but equal ones don't prove equality.
    size_t digest = 0;
    for (int y = 0; y < view.height; ++y)
        digest = digest * 31 + std::hash<std::string_view>()({reinterpret_cast<const char*>(view.Row(y)),
                                                              size_t(RowBytes(view.layout, view.width))});
    return unsigned(digest & 0xFFFF);
}

// Leaves the road with exactly one drawing on white, whatever the timing did before. Without the
// second Clear and Draw, translucent items could lie on top of themselves, and the callers'
// digests and differences would depend on the number of runs. One thread is measured in processor
// time, several by the default clock.
double TimeRoad(Road& road, int threads = 1) {
    const auto draw = [&] { road.Draw(); };
    road.Clear();
    const double time = threads == 1 ? bench::Time<bench::ProcessorClock>(draw) : bench::Time(draw, threads);
    road.Clear();
    road.Draw();
    return time;
}

// Cairo is drawn first, since its pixels are the reference for each road after it. The goal comes
// as a share of cairo's time and is printed as a speed: 0.25 becomes x4.0.
void MeasureBesideCairo(const Scene& scene, double goal, int mostThreads = 1) {
    std::printf("%s (goal x%.1f)\n", scene.name.c_str(), 1 / goal);
    CairoRoad    cairo(scene);
    const double cairoTime = TimeRoad(cairo);
    for (const Entry& entry : roads) {
        if (!IsWanted(entry.name) || entry.threads > mostThreads)
            continue;
        const std::unique_ptr<Road> road = entry.make(scene);
        const double                time = TimeRoad(*road, entry.threads);
        bench::Report(FormatA("    %s (%.2f levels from cairo, #%04x)", entry.name,
                              MeanDifference(road->GetPixels(), cairo.GetPixels()),
                              Digest(road->GetPixels())),
                      time, "cairo", cairoTime);
    }
}

void CompareRoads(const std::string& name, Road& road, int threads, const std::string& otherName,
                  Road&& other) {
    // Kept in a variable because the digest reads the pixels that this call leaves; as two
    // arguments of Report they could be evaluated in either order.
    const double time = TimeRoad(road, threads);
    bench::Report(FormatA("    %s (#%04x)", name, Digest(road.GetPixels())), time, otherName,
                  TimeRoad(other));
}

// Inks are reached in two ways. Without a profile the picture's bytes are themselves taken as inks
// and the transform is null; with one the picture stays RGB and the transform is set on the road.
// The peer draws the unchanged scene in RGB either way.
void MeasureInks(const Scene& scene, bool throughProfile, double goal) {
    std::printf("%s in inks%s (goal x%.1f)\n", scene.name.c_str(),
                throughProfile ? ", through a profile" : "", 1 / goal);
    const auto press = throughProfile ? Kernel::MakePtr<CGDIColourTransform>() : nullptr;
    if (press) {
        press->SetLogColSpaceCmyk(u"default_cmyk.icc");
        press->SetDestinationProfile(u"default_cmyk.icc", true);
    }
    // A copy, so that the peer's scene keeps its RGB picture. It must outlive the roads made from
    // it, as a TargetRoad holds its scene by reference.
    Scene inInks        = scene;
    inInks.picture.inks = !throughProfile;
    if (IsWanted("context")) {
        ContextRoad road(inInks, 1, RC_ColourOrder::Cmyk);
        road.GetContext().SetColourTransform(press.get());
        CompareRoads("context", road, 1, "in RGB", ContextRoad(scene));
    }
    if (IsWanted("target")) {
        TargetRoad road(inInks, BitmapRenderPixelFormat::Cmyka);
        road.GetTarget().SetColourTransform(press.get());
        CompareRoads("target", road, 1, "in RGB", TargetRoad(scene));
    }
}

// The goal is a gain in speed here, not a share of time as in MeasureBesideCairo, so it is printed
// as it stands.
void MeasureThreads(const Scene& scene, double goal) {
    std::printf("%s on 8 threads (goal x%.1f)\n", scene.name.c_str(), goal);
    ContextRoad road(scene, 8);
    CompareRoads("context", road, 8, "on one", ContextRoad(scene));
}

void MeasureMemory() {
    std::printf("a million polygons in one path (goal 300 MB, with the path and the page)\n");
    bench::TakePeakMemory();
    SceneMaker    maker("", 2480, 3508);
    TargetRoad    road(maker.scene);
    T2DArrayPoint points;
    CArray<int>   counts;
    for (int i = 0; i < 1000000; ++i) {
        // From 3 to 8 corners in turn, 5.5 on average, which makes about 5.5 million points for
        // the path.
        counts.push_back(3 + i % 6);
        for (const T2DDblPoint point :
             maker.Around(maker.Anywhere(), maker.Between(8, 40), counts.back()).points)
            points.push_back(InUnits(point));
    }
    const CGDIBrush brush(RGB(0, 0, 200));
    road.Clear();
    road.GetTarget().DrawPolyPolygon(points, counts, true, &brush, nullptr);
    std::printf("    target (#%04x) %d MB\n", Digest(road.GetPixels()), bench::TakePeakMemory());
}

Scene MakeNearestPictures() {
    Scene scene = MakeScene(pictures);
    scene.name += ", nearest pixel";
    scene.smooth = false;
    return scene;
}

// The order of this list gives the jobs their numbers on the command line, 1 to 25, so a job
// inserted in the middle renumbers those after it. The lambdas capture by value because they run
// after these loops have ended, and a scene is built only when its job runs.
std::vector<std::function<void()>> ListJobs() {
    std::vector<std::function<void()>> jobs;
    for (int index = 0; index < sceneCount; ++index)
        jobs.push_back([=] { MeasureBesideCairo(MakeScene(index), goals[index], 8); });
    for (int index = 0; index < sceneCount; ++index)
        jobs.push_back([=] { MeasureInks(MakeScene(index), false, 1.25); });
    jobs.push_back([] {
        MeasureInks(MakeScene(pictures), true, 2.5);
        MeasureInks(MakeNearestPictures(), true, 2.5);
    });
    for (const int side : {8, 32, 256})
        jobs.push_back([=] { MeasureBesideCairo(MakeBoxes(side, Paint::Solid), 0.25); });
    for (const auto& size : {std::pair{8, 0.5}, {32, 0.2}, {256, 0.1}})
        jobs.push_back([=] { MeasureBesideCairo(MakeBoxes(size.first, Paint::Linear), size.second); });
    jobs.push_back([] {
        Scene scene = MakeScene(largeShapes, true);
        scene.name += ", four stops";
        MeasureBesideCairo(scene, 0.09);
    });
    jobs.push_back([] { MeasureBesideCairo(MakeNearestPictures(), 0.3); });
    jobs.push_back([] { MeasureThreads(MakeScene(polygons), 2.7); });
    jobs.push_back(MeasureMemory);
    for (const int dpi : {96, 300})
        jobs.push_back([=] { MeasureLetters(dpi); });
    for (const int objects : {1, 20})
        jobs.push_back([=] { MeasureGroups(objects); });
    return jobs;
}

} // namespace

int main(int count, char** arguments) {
    onlyRoad = count > 2 ? arguments[2] : "";
    // The number goes up for skipped jobs too, so a job has the same number whether it runs alone
    // or with the others. Without arguments each job runs; a number that is not in the list runs
    // nothing.
    for (int number = 0; const auto& job : ListJobs())
        if (const std::string name = std::to_string(++number); count < 2 || name == arguments[1]) {
            std::printf("%s. ", name.c_str());
            job();
        }
}
