#pragma once

#include "platform/gdi/Sink.h"

namespace TovixDC {

// Hands everything on. A context owns its sink; with this one it draws into a sink that it has only borrowed.
struct BorrowedSink : Sink {
    explicit BorrowedSink(Sink& lent) : sink(lent) {}

    bool Shape(const State& state, const T2DPolyDblCurve& shape, bool fill, bool stroke) override {
        return sink.Shape(state, shape, fill, stroke);
    }
    bool Text(const State& state, const TextRun& run) override { return sink.Text(state, run); }
    bool Picture(const State& state, const Image& image) override { return sink.Picture(state, image); }

    Sink& sink;
};

} // namespace TovixDC
