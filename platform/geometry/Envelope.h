#pragma once

#include "platform/geometry/Curve.h"

#include <optional>

// The outline into which a rectangle is bent: four cubics, 13 points, clockwise from the left top. The
// rectangle's right and bottom are exclusive, so the unbent outline runs one unit inside them.
class T2DEnvelope {
public:
    T2DEnvelope() = default;
    T2DEnvelope(const CRect& reference, T2DCurve outline) : rect(reference), curve(std::move(outline)) {}

    const CRect&    GetRect() const { return rect; }
    const T2DCurve* GetCurve() const { return curve ? &*curve : nullptr; }

private:
    CRect                   rect;
    std::optional<T2DCurve> curve;
};

// Arch up, arch down, bulge, pinch, wave, flag, wide top, wide bottom. Documents store the index.
const std::vector<T2DEnvelope>& T2DGetDefaultEnvelopeStyles();
