/*
 * Holds what a device shares whatever its output is: warnings gathered for the caller, curve
 * support read from the settings, transforms taken from the borrowed colour manager, and shapes
 * unpacked into the pointer calls that a derived device implements.
 */
#include "src/rendertree/output/RenderTreeDevice.h"

#include "src/attributes/Brush.h"
#include "src/attributes/Pen.h"
#include "src/colour/ColourManager.h"

#include <algorithm>

namespace TovixGDI {

bool RenderTreeDevice::SupportsPolyCurve(const T2DPolyCurve*) const {
    // A device without settings counts as one that takes curves.
    return !GetSettings() || !GetSettings()->expandCurves;
}

void RenderTreeDevice::OutputWarning(const CString& text) {
    // Equal texts leave one entry, at the place of the first.
    if (!std::ranges::count(warnings, text))
        warnings.push_back(text);
}

void RenderTreeDevice::SetNullBrush() { SetBrush(CGDIBrush::GetNull()); }
void RenderTreeDevice::SetNullPen() { SetPen(CGDIPen::GetNull()); }

Kernel::CPtr<const CGDIColourTransform> RenderTreeDevice::GetDocRgbTransform() const {
    return colourManager ? colourManager->GetWorkingTransform(false) : nullptr;
}

Kernel::CPtr<const CGDIColourTransform> RenderTreeDevice::GetDocCmykTransform() const {
    return colourManager ? colourManager->GetWorkingTransform(true) : nullptr;
}

bool RenderTreeDevice::PushPolyPolygonClip(const T2DPolyPolygon& area) {
    return PushPolyPolygonClip(area.points.data(), area.counts.data(), int(area.counts.size()));
}

bool RenderTreeDevice::DrawPolyPolygon(const T2DPolyPolygon& shape) {
    return DrawPolyPolygon(shape.points.data(), shape.counts.data(), int(shape.counts.size()),
                           shape.IsClosed());
}

} // namespace TovixGDI
