#pragma once

#include "src/devices/BitmapRC.h"
#include "src/devices/PickedColour.h"

namespace TovixGDI {

// Finds the colours at one pixel of a drawing:
//
//     CColourRC picker;
//     picker.SetRect(window);
//     picker.SetViewTransform(view);
//     picker.SetTarget(mouse);
//     picker.Render(&page);
//     const auto colour = picker.GetColourStack()->GetBlended();
//
// Lines that are painted as pixels, as pressure lines and textured strokes are, leave no colour.
class CColourRC : public CBitmapRC {
public:
    CColourRC();

    void SetRect(const CRect&);   // only its size counts
    void SetTarget(CPoint pixel); // after SetRect; starts a fresh pick

    CPickedColourStack* GetColourStack(); // good until the next SetRect; null before the first

    bool CanPerformFastBitmapBlend(const CBitmap*) const override { return false; }

protected:
    std::unique_ptr<CBitmapDevice> NewBitmapDevice() const override;
};

} // namespace TovixGDI
