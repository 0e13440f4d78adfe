// Five scenes on an A4 page at 300 dpi, by every road, beside cairo.
// `bench_page 3 context` runs one scene, or one road of it, for a profiler.
#include "bench/page/CairoRoad.h"
#include "bench/page/ContextRoad.h"
#include "bench/page/QtRoad.h"
#include "bench/page/Scenes.h"
#include "bench/page/TargetRoad.h"
#include "bench/support/Measure.h"
#include "platform/base/Text.h"

#include <functional>

using namespace page;

namespace {

// The share of cairo's time that the fastest engine known needs, for each scene
constexpr double goals[sceneCount] = {0.29, 0.12, 0.27, 0.19, 0.17};

struct Entry {
    std::string                                        name;
    std::function<std::unique_ptr<Road>(const Scene&)> make;
    int                                                threads = 1;
};

template <class Kind, auto... arguments>
std::unique_ptr<Road> Make(const Scene& scene) {
    return std::make_unique<Kind>(scene, arguments...);
}

const Entry roads[] = {
    {"Qt", Make<QtRoad>},
    {"context", Make<ContextRoad>},
    {"context, 8 threads", Make<ContextRoad, 8>, 8},
    {"target", Make<TargetRoad>},
    {"target, 8 threads", Make<TargetRoad>, 8},
};

// That a fast road also draws the page shows in how little it differs from cairo, in levels a channel.
double MeanDifference(const pixels::View& a, const pixels::View& b) {
    int64_t sum = 0;
    for (int y = 0; y < a.height; ++y)
        for (int x = 0; x < 4 * a.width; ++x)
            sum += x % 4 == 3 ? 0 : std::abs(a.Row(y)[x] - b.Row(y)[x]);
    return double(sum) / 3 / a.width / a.height;
}

double TimeRoad(Road& road, int threads) {
    road.Clear();
    const double time = bench::Time([&] { road.Draw(); }, threads);
    road.Clear();
    road.Draw();
    return time;
}

void Measure(int index, const std::string& only) {
    const Scene  scene = MakeScene(index);
    CairoRoad    cairo(scene);
    const double cairoTime = TimeRoad(cairo, 1);
    std::printf("%s (goal x%.1f)\n", scene.name.c_str(), 1 / goals[index]);
    for (const Entry& entry : roads) {
        if (!only.empty() && entry.name != only)
            continue;
        const std::unique_ptr<Road> road = entry.make(scene);
        const double                time = TimeRoad(*road, entry.threads);
        bench::Report(FormatA("    %s (%.2f levels from cairo)", entry.name,
                              MeanDifference(road->GetPixels(), cairo.GetPixels())),
                      time, "cairo", cairoTime);
    }
}

} // namespace

int main(int count, char** arguments) {
    for (int index = 0; index < sceneCount; ++index)
        if (count < 2 || std::to_string(index + 1) == arguments[1])
            Measure(index, count > 2 ? arguments[2] : "");
}
