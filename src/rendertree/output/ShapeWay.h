// Which way a shape goes to a device that lacks some of its paint. Draws nothing, warns of nothing.
#pragma once

#include "src/attributes/Brush.h"
#include "src/attributes/Pen.h"
#include "src/rendertree/output/RenderTreeDevice.h"

#include <functional>
#include <optional>

namespace TovixGDI {

class TreeNode;

struct ShapeWay {
    enum Paint : BYTE {
        None,
        Own,     // the device's
        Bands,   // of one colour each
        Colours, // a picture inside the sharp shape, with alpha where the paint has it
        Picture  // of the fill or line as it looks
    };

    Paint fill = None, line = None;
    enum : BYTE { Together, Apart, InOne /* picture of both */ } parts = Together;
    enum : BYTE { AsLine, EndsApart, AsOutline } path                  = AsLine; // AsOutline: see RoadRules
};

// What is none is not drawn.
struct ShapePaint {
    const CGDIBrush& brush;
    const CGDIPen&   pen;

    bool clearFill = false,
         clearLine = false;                  // translucent, blended or textured, also by the state around it
    bool flatFill = false, flatLine = false; // becomes one picture with what lies beneath it
    bool changesBands = false;               // the fill's own adjustments do
    bool hasEdge      = false;               // of the fill
    bool isSoft       = false;               // clipped softly, or bent with its colours
};

// Where the roads to a device differ
struct RoadRules {
    // A context's device says only whether it takes a brush and a pen, as for an open shape. What it refuses
    // is asked for again: the outline of a line comes back as a shape that the line's paint fills, so that a
    // linear gradient stays one there. A recorded page has a picture inside that outline.
    bool asksAsOpen = false;

    // Lines that need an outline. So a translucent arrow is a picture from a context whose device has no
    // alpha, and in movies if it fades. Elsewhere its outline is a translucent shape.
    bool clearLinesAsPicture = false;

    bool clearPartsInOne = false; // a translucent line on a translucent fill, and what is soft
    bool takesOtherAlong = false; // the picture of a part has the other one too
    bool cutsPictures    = false; // by the shape; else all colours that the device lacks are such a part
    bool clearOutlines   = false; // flat solid and dashed lines stay shapes, which have alpha
    bool chainsAsPicture = false; // of which each object would be a shape
    bool masksShapes     = false; // where a picture has holes, but no alpha: else the shape's outline cuts it
    bool masksLines      = false; // as masksShapes, for what reaches beyond its path: else it covers its box
};

constexpr RoadRules contextCurves{.asksAsOpen          = true,
                                  .clearLinesAsPicture = true,
                                  .clearPartsInOne     = true,
                                  .cutsPictures        = true,
                                  .masksShapes         = true};
constexpr RoadRules contextPolygons{.asksAsOpen = true, .cutsPictures = true};
constexpr RoadRules GetRulesOfPages(bool cutsPictures) { // recorded ones
    return {.takesOtherAlong = true, .cutsPictures = cutsPictures, .masksLines = true};
}

// As RenderTreeDevice::GetPenBrushAction
using AskDevice = std::function<DevicePenBrushAction::Type(const CGDIBrush&, const CGDIPen&)>;

// What the device takes as it is it is asked for once.
ShapeWay FindShapeWay(const RoadRules&, const ShapePaint&, RenderTreeDeviceSettings::Transparency,
                      const AskDevice&);

// What a picture in a shape's place holds, and what cuts it
struct PictureWay {
    bool withPage                          = false; // up to the shape; else that alone, with alpha
    enum : BYTE { Whole, Shape, Mask } cut = Whole;
};

// Does it blend with what lies beneath? Does it reach beyond its path, as lines and edges do?
PictureWay FindPictureWay(const RoadRules&, bool blends, bool reaches,
                          RenderTreeDeviceSettings::Transparency);

// Colours along the edge of a fill that blends do so with the fill, too. No picture of both can be blended
// into the page. Ink is the fill's own.
bool BlendsWithEdge(Fill::BlendMode, const CLineStyle* edge);

// By which a picture of all of a recorded node can be blended into the page. None: by no single one
std::optional<Fill::BlendMode> FindBlendMode(const TreeNode&);

// Of a recorded page, but for what is around it
ShapePaint DescribePaint(const RenderTreeDevice&, const CGDIBrush&, const CGDIPen&);

} // namespace TovixGDI
