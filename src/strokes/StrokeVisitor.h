#pragma once

#include "platform/geometry/Line.h"
#include "src/lines/DrawingLineRenderer.h"
#include "src/lines/LineStyle.h"
#include "src/lines/OutlineGenerator.h"
#include "src/strokes/Stroke.h"

#include <map>

namespace TovixGDI {

// Takes the reports of a CStrokeHelper and makes a stroke of them. They come in the order of the path: the
// start cap, cross-sections and joins, the end cap. Then the caller asks for the Output. Of a closed path the
// last join, at t = 1, is that of its end with its start, and the caps do not show.
//
// Points are in the units to which the helper's transform leads. A normal reaches from the centre line to the
// outer edge. t runs from 0 to 1 along the path, tex along the brush's texture.
class CStrokeVisitor {
public:
    struct tagHslColour {
        int hue = 0, saturation = 0, lightness = 0; // degrees, and per cent

        bool operator==(const tagHslColour&) const = default;
    };
    using TextureHslMap = std::map<int, std::pair<Kernel::CPtr<const CBitmap>, tagHslColour>>;

    // The renderer is held by count and may be null; the stroke is borrowed.
    CStrokeVisitor(IDrawingLineRenderer*, const CStroke&, bool = false);
    virtual ~CStrokeVisitor() = default;

    virtual int GetSeed() const { return 0; }

    // a and b: the first two points of the path, or the last two
    virtual void AddCap(const CLineStyle::LineCap&, const T2DDblPoint& a, const T2DDblPoint& b,
                        const double& length) = 0;

    // miter: from the point to the tip of the corner on the outer side. The lengths are those of the two
    // segments. cross is above 0 where the outer side opens.
    virtual void AddJoin(const CLineStyle::JoinStyle&, const T2DDblSize& inNormal, const T2DDblPoint&,
                         const T2DDblSize& outNormal, const T2DDblSize& miter, const double& t,
                         const double& tex, const double& reserved, const double& inLength,
                         const double& outLength, const double& cross) = 0;

    // The two places in the texture differ where it jumps.
    virtual void AddPoint(const T2DDblPoint& centre, const T2DDblSize& normal, const double& t,
                          const double& texBefore, const double& texAfter) = 0;

    virtual void Output() const = 0;

    const CStroke&        GetStroke() const { return *stroke; }
    IDrawingLineRenderer* GetRenderContext() const { return renderer.get(); }
    void                  SetRenderContext(IDrawingLineRenderer* other) { renderer = other; }

    // Half widths: after the transform, and in the path's own units
    double GetDestWidth() const { return destWidth; }
    double GetSourceWidth() const { return sourceWidth; }
    void   SetDestWidth(double value) { destWidth = value; }
    void   SetSourceWidth(double value) { sourceWidth = value; }

    double GetResolution() const { return resolution; }
    void   SetResolution(double value) { resolution = value > 0 ? value : resolution; }
    bool   IsClosed() const { return closed; }
    void   SetClosed(bool value) { closed = value; }
    bool   GetAntiClockWise() const { return antiClockWise; }
    void   SetAntiClockWise(bool value) { antiClockWise = value; }

    // Around all that it has been given
    const T2DDblRect& GetBBox() const { return box; }
    bool              IsBBoxValid() const { return boxValid; }
    void              SetBBox(const T2DDblRect&);
    T2DDblRect        GetSrcBBox() const; // taken back through the renderer's raster transform

    // After the half widths and the resolution. Without a profile the factors are 1.
    void                      SetPressure(const CPressureProfile*, double length);
    const T2DDblCurveMetrics* GetPressureMetrics() const { return pressures ? &*pressures : nullptr; }

    double GetNormalisedWidthAtParam(double t) const { return GetResponse(t, widthScale); }
    double GetOpacityAtParam(double t) const { return GetResponse(t, opacityScale); }
    double GetDestWidthAtParam(double t) const {
        return std::max(destWidth * GetNormalisedWidthAtParam(t), leastDestWidth);
    }
    double GetSourceWidthAtParam(double t) const { return sourceWidth * GetNormalisedWidthAtParam(t); }
    double GetTextureAtParam(double t, double a, double b) const {
        return stroke->GetTextureAtParam(t, a, b);
    }

    // For hosts that texture polygons themselves. Clipped ones end at 16 vertices.
    static bool PolyRectClipSC(const Texture::CPolygon&, const T2DDblRect&); // may it touch?
    static bool PolyRectClipSH(Texture::CPolygon& out, const Texture::CPolygon&,
                               const T2DDblRect&); // is any left?

    // Their steps. The line lies at c; it keeps its low side when b < a, else its high one.
    static void PRC_GetOutcode(WORD&, const Texture::CVertex*, const T2DDblRect&);
    static void PRC_Clip(Texture::CPolygon& out, const Texture::CPolygon&, int& count, bool horizontal,
                         double a, double b, double c);
    static bool PRC_Inside(const Texture::CVertex*, bool horizontal, double a, double b, double c);
    static void PRC_Intersect(Texture::CVertex& out, const Texture::CVertex* p, const Texture::CVertex* q,
                              bool horizontal, double c);

protected:
    // The height of the smallest copy of a texture that is drawn. The first and the last row of each are
    // faded, and thin strokes would lose their ink with them.
    static constexpr int leastCopy = 32;

    // Where the stroke is thinner it is made this wide, and fainter by as much.
    void   SetLeastDestWidth(double value) { leastDestWidth = value; }
    double GetFaintnessAtParam(double t) const {
        return leastDestWidth > 0 ? destWidth * GetNormalisedWidthAtParam(t) / GetDestWidthAtParam(t) : 1;
    }

    virtual const CBitmap* GetStrokeTexture(int index) const; // the copy that suits the stroke's width

    // In the hue of the renderer's pen, if that is solid and the texture is no ink. The visitor holds it.
    const CBitmap*       GetRecolouredStrokeTexture(int index, const IDrawingLineRenderer*) const;
    static void          ColouriseBitmap(CBitmap*, const tagHslColour&);
    const TextureHslMap& GetTextureHslMap() const { return recoloured; }

    void ExtendBBox(const T2DDblPoint&);
    void ExtendBBox(double x, double y) { ExtendBBox(T2DDblPoint(x, y)); }
    void ExtendBBox(const T2DDblRect&);

    static T2DDblPoint Moved(T2DDblPoint point, T2DDblSize by, double times = 1) {
        return {point.x + by.cx * times, point.y + by.cy * times};
    }

private:
    double GetResponse(double t, double scale) const;

    const CStroke*                     stroke;
    Kernel::CPtr<IDrawingLineRenderer> renderer;

    T2DDblRect box;
    bool       boxValid = false, closed = false, antiClockWise = false;
    double     resolution = 1, destWidth = 0, leastDestWidth = 0, sourceWidth = 0;

    std::optional<T2DDblCurveMetrics> pressures;
    double                            lower = 0, upper = 1, widthScale = 1, opacityScale = 1;

    mutable TextureHslMap recoloured;
};

// The bounds of a visitor's stroke, or of the part of it that a bitmap holds
class COutlineGeneratorStroke : public COutlineGenerator {
public:
    explicit COutlineGeneratorStroke(const CStrokeVisitor* visitor, std::optional<CRect> part = {})
        : visitor(visitor), part(part) {}

    bool GetBounds(T2DDblRect&) const override;
    bool GetBounds(CRect&) const override;

    virtual const CStrokeVisitor* GetVisitor() const { return visitor; }

private:
    const CStrokeVisitor* visitor;
    std::optional<CRect>  part;
};

} // namespace TovixGDI
