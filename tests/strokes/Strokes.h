// Small brushes, and one figure drawn on either road
#pragma once

#include "tests/support/Pictures.h"

#include <TovixGDI/Bitmaps.h>
#include <TovixGDI/Devices.h>
#include <TovixGDI/Fills.h>
#include <TovixGDI/LineStyles.h>
#include <TovixGDI/Metafiles.h>
#include <TovixGDI/RenderContexts.h>
#include <TovixGDI/Strokes.h>

#include <gtest/gtest.h>

namespace strokes {

using namespace TovixGDI;
using Kernel::CPtr;
using Kernel::MakePtr;

constexpr int   unit = 500; // to the pixel
constexpr CSize paper(240, 180);

// Textures without any symmetry, which fade before their border. Those for edges are full at the bottom.
CPtr<CLtBitmap> MakeInk(CSize = {128, 32}, bool forEdges = false);
CPtr<CLtBitmap> MakeColours(CSize = {128, 32});

CPtr<CStroke_Brush>      MakeBrush(const CPtr<CLtBitmap>&);
CPtr<CStroke_SprayBrush> MakeSpray(const CPtr<CLtBitmap>&, bool steady = false); // steady: nothing varies
CPtr<CLineStyleStroke>   MakeStroke(const CPtr<CStroke_Brush>&, double pixelsWide, bool inner = true,
                                    bool outer = true);

// Straight from point to point
std::unique_ptr<CPressureProfile> MakeProfile(const std::vector<T2DDblPoint>&, double scaleOpacity = 0);

T2DArrayPoint MakePath(const std::vector<T2DDblPoint>& inPixels);
T2DArrayPoint MakeZigzag(); // with gentle and sharp corners, either way

// A line, a shape with an edge, or both
struct Figure {
    T2DArrayPoint          path;
    CPtr<const CLineStyle> line = CLineStyle::GetNull(), edge = CLineStyle::GetNull();
    CPtr<const CFill> penFill = MakePtr<CFillSolid>(RGB(0, 0, 0)), transparency = CTransparency::GetNull();
    CPtr<const CFill> fill = CFill::GetNull();
    T2DLtGeneral      world;
};

// On white paper, as BGRA or inks. With several tiles each has a bitmap of its own, and they are put
// together.
struct Road {
    bool target = false, inks = false;
    int  tilesAcross = 1;
};

TovixPixels::View Draw(const Figure&, Road = {});

struct Difference {
    double mean = 0; // over the pixels that are not paper in either
    int    most = 0, painted = 0;
    int    unlike = 0; // pixels that differ by more than roundings do
};

Difference Compare(const TovixPixels::View&,
                   const TovixPixels::View&);       // of one size and one order of channels
CRect      GetPaintedBox(const TovixPixels::View&); // on white BGRA

inline int InkAt(const TovixPixels::View& view, int x, int y) { return 255 - view.Row(y)[4 * x + 1]; }

} // namespace strokes
