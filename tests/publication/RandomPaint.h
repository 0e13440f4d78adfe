// The colours, fills, lines and pictures of random pages
#pragma once

#include "tests/publication/Chance.h"
#include "tests/publication/Materials.h"

namespace test {

class RandomPaint : protected Chance {
public:
    using Chance::Chance;

protected:
    static constexpr int point = 1000;

    std::shared_ptr<CColour> MakeColour(const std::string& of);
    CPtr<CBitmap>            ChoosePicture(const std::string& of);
    CPtr<CFill>              MakeFill(const std::string& of, int percent);
    CPtr<const CFill>        MakeTransparency(const std::string& of, int percent);
    CPtr<const CGDIBrush>    MakeBrush();
    CPtr<const CGDIPen>      MakePen();

    CPoint At(double x, double y) const { return PointIn(box, x, y); }

    CRect box;             // of the object
    bool  warped  = false; // it lies in a warp
    bool  layered = false; // and in a layer: a recorded one keeps to itself what is erased in it

private:
    CPtr<CFill>      MakeShapedFill(const std::string& kind, const std::string& of, const CColour*);
    CPtr<CLineStyle> MakeLineStyle();

    template <class Fill, class Transparency>
    CPtr<CFill> MakeGradient(const std::string& of, const CColour* first, int stops,
                             std::initializer_list<CPoint> controls);
};

} // namespace test
