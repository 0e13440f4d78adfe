// A picture of any layout, placed by an affine transform, as rows of pixels of any other.
#pragma once

#include "platform/geometry/Transform.h"
#include "platform/pixels/View.h"
#include "src/pixelops/FilterType.h"

#include <optional>

namespace TovixGDI {

// Where target pixels lie in the source. The source pixel i reaches from i to i + 1.
struct SamplePlacement {
    double u = 0.5, v = 0.5; // of the target pixel (0, 0)
    double uPerColumn = 1, vPerColumn = 0;
    double uPerRow = 0, vPerRow = 1;

    // The source laid exactly over a rectangle that the transform takes into target pixels
    static SamplePlacement Cover(int sourceWidth, int sourceHeight, const T2DDblRect&, const T2DLtGeneral&);

    // Over the whole pixels that are nearest to it, so that the first and last pixels of each edge meet those
    // of the source. What is turned, or averaged by the filter, is laid exactly.
    static SamplePlacement Fit(int sourceWidth, int sourceHeight, const T2DDblRect&, const T2DLtGeneral&,
                               FilterType = FilterType::Nearest);

    double GetLongestStep() const; // from one target pixel to the next
};

struct SampleOptions {
    bool       smooth  = false;
    bool       resized = true;                // false: most layouts need no smoothing
    bool       levels  = false;               // its greys are opacities, which are smoothed as colours are
    FilterType filter  = FilterType::Nearest; // the others average when reducing

    std::optional<COLORREF> keyColour; // pixels of this colour are transparent
    std::optional<int>      keyIndex;  // in palette sources; holds over the colour
};

// Keeps its source alive. Const, so any number of threads may sample at once; a pixel does not depend on the
// run that it is asked for in. Beyond the border of the source its nearest pixel holds.
class PictureSampler {
public:
    PictureSampler(const TovixPixels::View& source, const SamplePlacement&, const SampleOptions&);

    // The target pixels from (x, y) on, written into `to` from (toX, toY) on, where they must have room. Any
    // buffer can be a view: {layout, count, 1, bytes}. Inks stay inks, and what has no transparency is
    // opaque.
    void Sample(int x, int y, int count, const TovixPixels::View& to, int toX = 0, int toY = 0) const;

    // The part of the rectangle that lies inside the target, in bands
    void Fill(const TovixPixels::View& to, const CRect&) const;

    bool HasTransparency() const;

private:
    struct Run;
    struct Stretch;

    bool ResampleToPlacedSize();
    void AverageBoxes(double step);
    void MakePaletteColours();

    TovixPixels::View CopyAsPlain(const CRect& part) const;

    void SampleRun(const Run&, const TovixPixels::View& to, int toX, int toY) const;
    void SampleWords(const Run&, uint64_t*) const;
    void SampleInkBox(const Run&, uint64_t*) const;
    template <class Colour>
    void SampleBox(const Run&, Colour*) const;
    template <class Visit>
    void ForBoxes(const Run&, Visit) const;
    template <class Colour>
    bool IsKey(Colour) const;
    template <class Colour>
    void SampleColours(const Run&, Colour*) const;
    template <class Colour>
    void Gather(const int* xs, const int* ys, int count, Colour*) const;
    template <class Colour>
    void ApplyKey(Colour*, int count, bool targetHasAlpha) const;

    TovixPixels::View source;
    SamplePlacement   placement;
    SampleOptions     options; // as they hold for this source

    int                   boxSize = 1;    // a side in pixels
    std::vector<uint32_t> paletteColours; // with the alpha that keys and the transparent index give
};

} // namespace TovixGDI
