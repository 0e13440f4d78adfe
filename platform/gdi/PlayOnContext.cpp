#include "platform/gdi/Metafile.h"
#include "platform/gdi/Pens.h"

namespace TovixDC {

namespace {

// A file may reset its own clip, but never the one of the context that it is played on. In a box of other
// proportions than the picture's its lines keep one width all round, as where its records are drawn one by
// one.
class PlacedSink : public Sink {
public:
    PlacedSink(CDC& dc, const T2DLtGeneral& toBox, const T2DLtGeneral& toDevice)
        : sink(dc.Sink()), outer(dc.State().clip) {
        if (toDevice.HasInverse() && toBox.HasInverse() && !IsRound(toBox, 0.01))
            evenly = toDevice.GetInverse() + toBox.GetInverse() + T2DLtScale(toBox.ApplyTo(1.0)) + toDevice;
    }
    PlacedSink() = default; // draws nothing

    bool Shape(const State& state, const T2DPolyDblCurve& shape, bool fill, bool stroke) override {
        if (!sink)
            return true;
        if (!evenly || !stroke || !(state.pen->width > 0) || !state.ToDevice().HasInverse())
            return sink->Shape(Clipped(state), shape, fill, stroke);
        const bool filled = !fill || sink->Shape(Clipped(state), shape, true, false);
        State      even   = Clipped(state);
        even.placement += *evenly;
        T2DPolyDblCurve path = shape;
        path.Transform(state.ToDevice() + even.ToDevice().GetInverse());
        return sink->Shape(even, path, false, true) && filled;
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

    Sink*                       sink = nullptr;
    Clip                        outer, inner, both;
    State                       copy;
    std::optional<T2DLtGeneral> evenly; // on the device, for pens
};

CRect GetBox(const HMETAFILE& file) { return file ? file->box : CRect(); }
CRect GetBox(const HENHMETAFILE& file) { return file ? file->frame : CRect(); }

template <class Handle>
bool PlayOn(const Handle& file, const CRect& target, CDC& dc, PlayOptions options) {
    options.after += dc.State().ToDevice();
    PlacedSink sink(dc, {target, GetBox(file)}, options.after);
    return Play(file, target, sink, options);
}

template <class Handle>
void WalkThrough(const Handle& file, const Walker& see) {
    constexpr CRect anywhere(0, 0, 1 << 16, 1 << 16);
    PlacedSink      nowhere;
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

} // namespace TovixDC
