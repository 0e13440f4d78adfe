// What the pages are made of, by names that a written page can use too
#pragma once

#include "examples/sheet/Frame.h"

#include <TovixGDI/Fills.h>
#include <TovixGDI/LineStyles.h>
#include <TovixGDI/Meshes.h>
#include <TovixGDI/WinMetafiles.h>

namespace test {

using namespace sheet;

constexpr COLORREF keyColour = RGB(255, 0, 255);

// Smooth but for one corner, which shows how it lies and has the key colour. 96 x 80 pixels, times the scale
CPtr<CBitmap> MakePicture(const std::string& layout, double scale = 1);

CPtr<CLineStyle>           MakeLine(const std::string& kind, double width);
CPtr<CFill>                MakeMeshFill(const CRect&, const std::vector<COLORREF>&); // of nine junctions
CPtr<CWarpMesh>            MakeWarp(const CRect& source, int envelope, bool ofFills, bool ofLines);
std::shared_ptr<CMetafile> MakeClipArt();
T2DPolyCurve               MakeLetters(const CRect&);

const IPictureTube& GetMoulding();
const CColour&      GetSpotColour();

inline T2DArrayPoint Points(std::initializer_list<CPoint> corners) {
    return {corners.begin(), int(corners.size())};
}

// The call of these functions that has made it last; empty: none
std::string FindRecipe(const void*);

} // namespace test
