#pragma once

#include "bench/support/Measure.h"

#include <random>

void MeasureShapes();
void MeasureCoverage();
void MeasurePictures();

// The same numbers in every run
inline double Between(double low, double high) {
    static std::mt19937 dice(1);
    return std::uniform_real_distribution(low, high)(dice);
}

// Results go here, so that the work for them is not optimised away.
inline volatile size_t sink;
