#include "platform/gdi/Metafile.h"

namespace gdi {

namespace {

// A file may reset its own clip, but never the one of the context that it is played on.
class ClippedSink : public Sink {
public:
    explicit ClippedSink(CDC& dc) : sink(dc.Sink()), outer(dc.State().clip) {}
    ClippedSink() = default; // draws nothing

    bool Shape(const State& state, const T2DPolyDblCurve& shape, bool fill, bool stroke) override {
        return !sink || sink->Shape(Clipped(state), shape, fill, stroke);
    }
    bool Text(const State& state, const TextRun& run) override {
        return !sink || sink->Text(Clipped(state), run);
    }
    bool Picture(const State& state, const Image& image) override {
        return !sink || sink->Picture(Clipped(state), image);
    }

private:
    // Sinks know a clip by its address, so the combined one lasts until the file's changes.
    const State& Clipped(const State& state) {
        if (!outer)
            return state;
        if (state.clip && state.clip != inner) {
            auto regions = std::make_shared<std::vector<Region>>(*outer);
            regions->insert(regions->end(), state.clip->begin(), state.clip->end());
            inner = state.clip;
            both  = std::move(regions);
        }
        copy      = state;
        copy.clip = state.clip ? both : outer;
        return copy;
    }

    Sink* sink = nullptr;
    Clip  outer, inner, both;
    State copy;
};

template <class Handle>
bool PlayOn(const Handle& file, const CRect& target, CDC& dc, PlayOptions options) {
    ClippedSink sink(dc);
    options.after += dc.State().ToDevice();
    return Play(file, target, sink, options);
}

template <class Handle>
void WalkThrough(const Handle& file, const Walker& see) {
    constexpr CRect anywhere(0, 0, 1 << 16, 1 << 16);
    ClippedSink     nowhere;
    Play(file, anywhere, nowhere, {.see = [&](const Op& op, const State& state) {
             see(op, state);
             return true;
         }});
}

} // namespace

bool Play(const HMETAFILE& file, const CRect& target, CDC& dc, PlayOptions options) {
    return PlayOn(file, target, dc, std::move(options));
}

bool Play(const HENHMETAFILE& file, const CRect& target, CDC& dc, PlayOptions options) {
    return PlayOn(file, target, dc, std::move(options));
}

void Walk(const HMETAFILE& file, const Walker& see) { WalkThrough(file, see); }
void Walk(const HENHMETAFILE& file, const Walker& see) { WalkThrough(file, see); }

} // namespace gdi
