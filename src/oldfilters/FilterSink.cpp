/*
 * Passes transforms, curves and text from a render context to the sink given to Create, with the
 * brush, pen and font current at that moment. Without a sink only the context's own transform
 * stack changes.
 */
#include "src/oldfilters/FilterSink.h"

namespace TovixGDI {

bool FilterSinkRCAdaptor::Create(FilterSink* fed) {
    sink = fed;
    if (!Create(std::make_unique<FilterSinkDevice>()))
        return false;
    Init();
    return true;
}

void FilterSinkRCAdaptor::PushWorldTransform(const T2DLtGeneral& transform) {
    CRenderContext::PushWorldTransform(transform);
    if (sink)
        sink->PushTransform(transform);
}

// The sink pops before the context, the reverse of the push, so the two stacks stay nested alike.
T2DLtGeneral FilterSinkRCAdaptor::PopWorldTransform() {
    if (sink)
        sink->PopTransform();
    return CRenderContext::PopWorldTransform();
}

// Any fill mode but WINDING reaches the sink as EvenOdd.
void FilterSinkRCAdaptor::DoPolyCurve(const T2DPolyCurve& shape) {
    using Rule = FilterSink::EFillRule;
    if (sink)
        sink->DrawPolyCurve(nullptr, shape, CurrentBrush(), CurrentPen(),
                            GetPolyFillMode() == WINDING ? Rule::NonZero : Rule::EvenOdd,
                            IsFillUnclosedCurves());
}

// All figures go into one poly-curve, so the fill rule applies to them together.
void FilterSinkRCAdaptor::LineStylePolyPolygon(const T2DArrayPoint& points, const CArray<int>& counts) {
    T2DPolyCurve shape;
    shape.AddCurves(points, &counts);
    DoPolyCurve(shape);
}

void FilterSinkRCAdaptor::ProcessTextOut(CPoint origin, const CString& text, const CWordArray* glyphs,
                                         const CDWordArray* advances, const CRect&, bool) {
    if (sink)
        sink->DrawSimpleTextWithWidths(nullptr, origin, text, glyphs, advances, CurrentBrush(), CurrentPen(),
                                       CurrentFont());
}

} // namespace TovixGDI
