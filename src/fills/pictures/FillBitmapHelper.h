// One placement of a picture: tiled over the lattice of three points, or stretched over a rectangle.
#pragma once

#include "platform/geometry/Transform.h"
#include "platform/pixels/View.h"
#include "src/fills/SpanSource.h"
#include "src/pixelops/FilterType.h"
#include "src/pixelops/PictureSampler.h"

namespace TovixGDI {

class CBitmap;
class CTransparencyAttributes;

class CFillBitmapHelper {
public:
    T2DLtGeneral transform; // from the coordinates of the placement to pixels

    // Tiling: where the picture's centre, the middle of its right edge and that of its top edge land
    T2DDblPoint centre, radius1, radius2;
    bool        mirrored = false; // every other tile

    BYTE alpha = 255; // scales that of the picture

    FilterType filter = FilterType::Nearest; // any other averages what is reduced

    // Stretching
    T2DDblRect                     rectangle;
    CRect                          part;  // empty: the picture is whole
    CSize                          whole; // of which it is that part
    bool                           smooth                 = false;
    const CTransparencyAttributes* transparencyAttributes = nullptr;

    // CMYK spans need a picture of inks. Tiles that are not reduced take the nearest pixel. Blank: no
    // picture, or a placement that spans no area.
    std::unique_ptr<SpanSource> PrepareTiled(const TovixPixels::View& picture, SpanFormat,
                                             const CRect&             area) const;
    std::unique_ptr<SpanSource> PrepareStretched(const TovixPixels::View& picture, SpanFormat) const;
    SamplePlacement             PlaceStretched(const TovixPixels::View& picture, FilterType) const;

    // The same into the clip rectangle of a map
    bool FillTiled(CBitmap& map, const CBitmap& picture) const;
    bool FillBitmap(CBitmap& map, const CBitmap& picture) const;

private:
    CSize GetWholeSize(const TovixPixels::View& picture) const;
};

} // namespace TovixGDI
