#include "bench/geometry/Benchmarks.h"

// Without an argument all; else "shapes", "coverage" or "pictures"
int main(int count, char** arguments) {
    const std::string wanted = count > 1 ? arguments[1] : "";
    if (wanted.empty() || wanted == "shapes")
        MeasureShapes();
    if (wanted.empty() || wanted == "coverage")
        MeasureCoverage();
    if (wanted.empty() || wanted == "pictures")
        MeasurePictures();
}
