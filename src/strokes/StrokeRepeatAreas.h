#pragma once

#include "platform/base/Rect.h"
#include "platform/objects/FieldsFwd.h"
#include "platform/objects/Object.h"
#include "platform/objects/RefCount.h"

namespace TovixGDI {

// A part of a brush's texture, from `start` (0 to 1, along it) to the start of the next
class CStrokeRepeatArea : public TCObject {
    TOVIX_CLASS(CStrokeRepeatArea)
public:
    enum RepeatStyle : int {}; // the host's; only kept

    double      GetStart() const { return start; }
    int         GetDivisor() const { return divisor; } // so many slices, picked by chance; 0: it is stretched
    RepeatStyle GetRepeat() const { return repeat; }
    void        SetStart(double value) { start = value; }
    void        SetDivisor(int value) { divisor = value; }
    void        SetRepeat(RepeatStyle value) { repeat = value; }

    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

private:
    static const TovixFields::List<CStrokeRepeatArea>& Fields();

    double      start   = 0;
    int         divisor = 0;
    RepeatStyle repeat  = {};
};

// Start, middle and end. The first and the last are drawn once, in their natural proportions; the middle
// fills the rest of a stroke. A brush with more than three draws only its caps.
class CStrokeRepeatAreas : public TCObject, public std::vector<CStrokeRepeatArea> {
    TOVIX_CLASS(CStrokeRepeatAreas)
public:
    static constexpr size_t mostAreas = 3;

    void Add(double start, int divisor, CStrokeRepeatArea::RepeatStyle = {});

    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;
};

// A place along a stroke where the texture's u goes on from texA at texB
struct CStrokeRepeatInfo {
    double position = 0, texA = 0, texB = 0;

    bool operator==(const CStrokeRepeatInfo&) const = default;
};

// The areas, laid out along one stroke. Between two boundaries u runs evenly.
class CStrokeRepeatAreas_Expanded : public Kernel::CRefCount {
public:
    static constexpr int mostTiles = 100000; // the last one is stretched over the rest

    // The line width is half of the stroke's.
    CStrokeRepeatAreas_Expanded(const CStrokeRepeatAreas&, CSize texture, double chordLength,
                                double lineWidth, int seed);

    // False: too many areas or no texture, and there are no boundaries.
    bool Create(const CStrokeRepeatAreas&, CSize texture, double chordLength, double lineWidth, int seed);

    const std::vector<CStrokeRepeatInfo>& GetAreas() const { return boundaries; }

    double GetChordLength() const { return length; }
    double GetLineWidth() const { return halfWidth; }
    int    GetSeed() const { return randomSeed; }
    CSize  GetTextureSize() const { return textureSize; }

    bool operator==(const CStrokeRepeatAreas_Expanded&) const; // made from the same numbers

private:
    std::vector<CStrokeRepeatInfo> boundaries;
    double                         length = 0, halfWidth = 0;
    int                            randomSeed = 0;
    CSize                          textureSize;
};

struct StrokeRepeatAreasExpandedWrapper : std::vector<Kernel::CPtr<const CStrokeRepeatAreas_Expanded>>,
                                          Kernel::CRefCount {};

} // namespace TovixGDI
