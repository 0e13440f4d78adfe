#pragma once

#include "platform/gdi/Sink.h"
#include "src/attributes/Brush.h"
#include "src/attributes/Pen.h"
#include "src/fills/gradients/GradientStrips.h"

#include <optional>

namespace TovixGDI {

class CRenderContext;

// The colour that the context's transparency attributes make transparent, if any
std::optional<COLORREF> GetKeyColour(const CRenderContext&);

// The sink that turns what a metafile draws into the public calls of a render context: pens with their
// ends and joins, brushes under the transparency of the caller's brush, text as text. While it lives,
// what is played goes into GetTarget(); afterwards the context's stacks are as they were.
class CMetaFileDrawState : public TovixDC::Sink {
public:
    CMetaFileDrawState(CRenderContext&, const CRect& destination, double leastLineWidth, double dashUnit);
    CMetaFileDrawState(const CMetaFileDrawState&) = delete;
    ~CMetaFileDrawState() override;

    const CRect& GetTarget() const { return target; }
    double       GetPixel() const { return dashUnit; } // its side there
    bool         HasDrawn() const { return drawn; }

    bool Shape(const TovixDC::State&, const T2DPolyDblCurve&, bool fill, bool stroke) override;
    bool Text(const TovixDC::State&, const TovixDC::TextRun&) override;
    bool Picture(const TovixDC::State&, const TovixDC::Image&) override;
    bool Flush(); // what waits, in case that it becomes part of a gradient

private:
    enum class Figures { All, Closed, Open };

    const CGDIPen*            SelectPen(const TovixDC::State&, const T2DLtGeneral& toTarget);
    const CGDIBrush*          SelectBrush(const TovixDC::State&);
    Kernel::CPtr<const CFill> MakeFill(COLORREF, int rop2) const; // null for the key colour
    Kernel::CPtr<const CFill> MakePattern(const TovixPixels::PixelStore&) const;
    Kernel::CPtr<const CFill> GetTransparencyUnder(const T2DLtGeneral&) const;

    bool IsNextRing(const TovixDC::State&, const T2DPolyDblCurve&) const;
    void DrawRings();
    bool DrawHatch(const TovixDC::State&, const T2DPolyDblCurve&, const CGDIBrush* lines);
    bool DrawShape(const TovixDC::State&, const T2DPolyDblCurve&, const CGDIBrush*, const CGDIPen*);
    void DrawFigures(const T2DPolyDblCurve&, Figures, const T2DLtGeneral& toTarget, const CGDIBrush*,
                     const CGDIPen*);
    void SelectClip(const TovixDC::Clip&);
    bool Finish();

    CRenderContext&               context;
    const std::optional<COLORREF> keyColour;
    Kernel::CPtr<const CFill>     transparency;
    CRect                         target;
    double                        leastWidth, dashUnit, patternPixel;
    bool                          enlarged = false, drawn = false;

    // The last ones, and what they were made of
    std::shared_ptr<const TovixDC::Pen>   penSource;
    std::shared_ptr<const TovixDC::Brush> brushSource;
    double                                penScale = 0;
    float                                 penMiter = 0;
    int                                   penRop2 = 0, brushRop2 = 0;
    Kernel::CPtr<const CGDIPen>           pen;
    Kernel::CPtr<const CGDIBrush>         brush;

    TovixDC::Clip clip;
    int           clipAreas = 0;

    T2DPolyPolygon polygons; // kept for its memory
    GradientStrips strips;

    struct Ring {
        TovixDC::State                state;
        T2DPolyDblCurve               shape;
        Kernel::CPtr<const CGDIBrush> brush;
    };
    std::vector<Ring> rings; // each fills the hole of the one before
};

} // namespace TovixGDI
