#pragma once

#include "src/attributes/Brush.h"
#include "src/attributes/Pen.h"
#include "src/lines/DrawingLineRenderer.h"

// Change what a line renderer paints with for the length of a scope

namespace TovixGDI {

// The pen, and its fill as the device's
class RendererPenSession {
public:
    RendererPenSession(IDrawingLineRenderer& renderer, const CGDIPen& given)
        : renderer(renderer), pen(given), formerFill(renderer.GetDeviceFill()) {
        renderer.PushPen(&pen);
        renderer.SetDeviceFill(pen.GetFill());
    }
    RendererPenSession(const RendererPenSession&) = delete;

    ~RendererPenSession() {
        renderer.PopPen();
        renderer.SetDeviceFill(formerFill);
    }

private:
    IDrawingLineRenderer& renderer;
    const CGDIPen         pen;
    const CFill* const    formerFill;
};

// A brush, and a pen without a line for the renderers that fill with their pen. What is drawn meanwhile is
// part of the line, and does not end a page that is drawn up to some object.
class RendererPaintSession {
public:
    RendererPaintSession(IDrawingLineRenderer& renderer, const CFill* fill, const CFill* transparency)
        : renderer(renderer), brush(fill, transparency), pen(fill, transparency, nullptr) {
        renderer.PushBrush(&brush);
        renderer.PushPen(&pen);
        renderer.IncrementTruncateDrawCount();
    }
    RendererPaintSession(const RendererPaintSession&) = delete;

    ~RendererPaintSession() {
        renderer.DecrementTruncateDrawCount();
        renderer.PopPen();
        renderer.PopBrush();
    }

private:
    IDrawingLineRenderer& renderer;
    const CGDIBrush       brush;
    const CGDIPen         pen;
};

} // namespace TovixGDI
