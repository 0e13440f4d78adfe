#pragma once

#include "src/devices/BitmapDevice.h"
#include "src/devices/PickedColour.h"

namespace TovixGDI {

// In place of drawing shapes and text, it notes what each of them would lay on one pixel.
class CColourDevice : public CBitmapDevice {
public:
    void SetPickPoint(CPoint pixel) { pickPoint = pixel; }

    CPickedColourStack& GetPickedColours() { return picked; }

    bool PolyPolygon(const T2DArrayPoint&, const CArray<int>& counts) override;
    bool ProcessTextOut(CPoint, const CString&, const CWordArray* glyphs, const CDWordArray* advances,
                        const CRect&, bool ansi) override;

protected:
    bool FillCovers(const Plane&, const CRect& logicalBox) override;

private:
    CRect GetPixel() const { return {pickPoint, CSize(1, 1)}; }
    bool  PickColour(BYTE cover, const CRect& logicalBox);

    CPoint             pickPoint;
    CPickedColourStack picked;
};

} // namespace TovixGDI
