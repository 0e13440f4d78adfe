// Five scenes on an A4 page at 300 dpi, by every road, with cairo's time as 1.
// `bench_page 3 context` runs one scene, or one road of it, for a profiler.
#include "bench/page/CairoRoad.h"
#include "bench/page/ContextRoad.h"
#include "bench/page/QtRoad.h"
#include "bench/page/Scenes.h"
#include "bench/page/TargetRoad.h"
#include "bench/support/Measure.h"

#include <functional>

using namespace page;

namespace {

// Of the fastest engine known, for each scene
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
    {"cairo", Make<CairoRoad>},     {"Qt", Make<QtRoad>},
    {"context", Make<ContextRoad>}, {"context, 8 threads", Make<ContextRoad, 8>, 8},
    {"target", Make<TargetRoad>},   {"target, 8 threads", Make<TargetRoad>, 8},
};

// That a fast road also draws the page shows in how little it differs from cairo, in levels a channel.
double MeanDifference(const pixels::View& a, const pixels::View& b) {
    int64_t sum = 0;
    for (int y = 0; y < a.height; ++y)
        for (int x = 0; x < 4 * a.width; ++x)
            sum += x % 4 == 3 ? 0 : std::abs(a.Row(y)[x] - b.Row(y)[x]);
    return double(sum) / 3 / a.width / a.height;
}

void Measure(int index, const std::string& only) {
    const Scene           scene = MakeScene(index);
    std::unique_ptr<Road> first;
    double                firstTime = 0;
    std::printf("%s (goal %.2f)\n", scene.name.c_str(), goals[index]);
    for (const Entry& entry : roads) {
        if (!only.empty() && entry.name != only)
            continue;
        std::unique_ptr<Road> road = entry.make(scene);
        road->Clear();
        const double time = bench::Time([&] { road->Draw(); }, entry.threads);
        road->Clear();
        road->Draw();
        const double difference = first ? MeanDifference(road->GetPixels(), first->GetPixels()) : 0;
        if (!first) {
            first     = std::move(road);
            firstTime = time;
        }
        std::printf("    %-28s %9.2f ms   %5.3f   differs by %.2f\n", entry.name.c_str(), time,
                    time / firstTime, difference);
        std::fflush(stdout);
    }
}

} // namespace

int main(int count, char** arguments) {
    for (int index = 0; index < sceneCount; ++index)
        if (count < 2 || std::to_string(index + 1) == arguments[1])
            Measure(index, count > 2 ? arguments[2] : "");
}
