#include "platform/gdi/Decode.h"
#include "platform/gdi/Records.h"

// One kind of metafile becomes the other by being played into the other's recorder.

namespace TovixDC {

namespace {

constexpr double frameUnitsPerInch = 2540;

// The first window that the file sets, else its placeable box
CSize GetWindowSize(const Wmf& file) {
    const State state;
    for (const Metafile::Record& record : file.records)
        if (record.type == wmf::SetWindowExt)
            if (const Op op = Decode(file, record, state); !op.damaged && op.a && op.b)
                return {op.a, op.b};
    return file.box.Size();
}

// In 0.01 mm. Extents are a size; below 0 only a ratio of sides; 0 nothing.
CSize GetPictureSize(const Wmf& file, const METAFILEPICT& picture) {
    const auto inFrameUnits = [](CSize size, double unitsPerInch) {
        return CSize(RoundHalfUp(std::abs(size.cx * frameUnitsPerInch / unitsPerInch)),
                     RoundHalfUp(std::abs(size.cy * frameUnitsPerInch / unitsPerInch)));
    };
    constexpr double unitsPerInch[] = {96, 254, 2540, 100, 1000, 1440}; // of the fixed map modes
    if (picture.xExt > 0 && picture.yExt > 0)
        return inFrameUnits({picture.xExt, picture.yExt}, picture.mm >= MM_TEXT && picture.mm <= MM_TWIPS
                                                              ? unitsPerInch[picture.mm - MM_TEXT]
                                                              : frameUnitsPerInch);
    CSize size = file.unitsPerInch ? inFrameUnits(file.box.Size(), file.unitsPerInch)
                                   : inFrameUnits(GetWindowSize(file), Caps().dpi.cx);
    if (picture.xExt < 0 && picture.yExt < 0)
        size.cy = RoundHalfUp(double(size.cx) * picture.yExt / picture.xExt);
    return size;
}

// Records that cannot be read are left out. False: the play did not reach the end.
template <class Handle>
bool PlayWhatCanBeRead(const Handle& file, const CRect& target, CDC& recorder, bool* complete,
                       const T2DLtGeneral& after = {}) {
    size_t     played = 0;
    const bool sound  = Play(file, target, *recorder.Sink(),
                             {.after = after, .see = [&](const Op&, const State&) { return ++played > 0; }});
    if (played != file->records.size())
        return false;
    if (complete)
        *complete = sound;
    return true;
}

} // namespace

HENHMETAFILE ToEmf(const HMETAFILE& file, const METAFILEPICT& picture, bool* complete) {
    if (!file)
        return nullptr;
    HMETAFILE played = file;
    if (picture.mm >= MM_TEXT && picture.mm <= MM_TWIPS) { // the extents are its window, y up but for pixels
        auto framed = std::make_shared<Wmf>(*file);
        framed->box = {0, 0, picture.xExt,
                       picture.mm == MM_TEXT ? picture.yExt : SaturatedDifference(0, picture.yExt)};
        played      = framed;
    }
    const CRect frame(CPoint(), GetPictureSize(*file, picture));
    const auto  dc = RecordEmf(frame);
    return PlayWhatCanBeRead(played, frame, *dc, complete, T2DLtScale(Caps().dpi.cx / frameUnitsPerInch))
               ? FinishEmf(*dc)
               : nullptr;
}

HMETAFILE ToWmf(const HENHMETAFILE& file, bool* complete) {
    if (!file)
        return nullptr;
    const CRect     box(CPoint(), file->frame.Size());
    const auto      dc    = RecordWmf(box);
    bool            sound = true, kept = true;
    const HMETAFILE recorded = PlayWhatCanBeRead(file, box, *dc, &sound) ? FinishWmf(*dc, &kept) : nullptr;
    if (complete)
        *complete = sound && kept;
    return recorded ? OpenWmf(Bits(recorded, true, &box, int(frameUnitsPerInch))) : nullptr;
}

} // namespace TovixDC
