#pragma once

#include "platform/raster/Texture.h"
#include "src/lines/LineStyle.h"
#include "src/strokes/Stroke.h"

#include <list>

namespace TovixGDI {

class CLineStyleStroke;
class IDrawingLineRenderer;

// Makes a textured stroke whose two halves are held apart, so that one can be drawn alone: the edges of
// shapes are made so. Its blocks are in logical units. Stroke and profile, which may be null, are borrowed.
class CStroker {
public:
    using Blocks = std::list<Texture::CPolygon>;

    struct DistanceValue {
        double distance = 0, value = 0;
    };

    // v runs from 0 on the innermost side to 1 on the outermost, over the halves that there are.
    CStroker(const CStroke*, int seed, const CPressureProfile*, bool inner, bool outer);
    virtual ~CStroker() = default;

    void Reset(bool inner, bool outer); // the ranges of v stay
    void SetTextureParamInnerRange(double atEdge, double atCentre) { innerHalf.range = {atEdge, atCentre}; }
    void SetTextureParamOuterRange(double atCentre, double atEdge) { outerHalf.range = {atCentre, atEdge}; }

    // In place of the blocks it had. An empty clip gives none; it has no other effect.
    void Stroke(const CPoint*, int count, double width, bool closed, CLineStyle::JoinStyle, double miterLimit,
                const T2DDblRect* clip);
    void Stroke(const CPoint*, int count, double width, const CLineStyleStroke*, bool closed,
                const T2DDblRect* clip);

    // Blocks outside a rectangle cost next to nothing when they are drawn, so all of them stay.
    void ClipBlocks(const T2DDblRect&) {}
    void ClipBlocks(Blocks&, const T2DDblRect&) {}

    const Blocks& GetInnerPolygons() const { return innerHalf.blocks; }
    const Blocks& GetOuterPolygons() const { return outerHalf.blocks; }
    T2DDblRect    GetBBox() const;

    // With the inner half, ink is inverted. Bitmaps have 8 or 32 bits; the transform leads to their pixels
    // or, with a rectangle, to those of the device on which the bitmap covers it.
    void Output(IDrawingLineRenderer*) const;
    void Output(const Kernel::CPtr<CBitmap>&, const T2DLtGeneral&) const;
    void Output(const Kernel::CPtr<CBitmap>&, const CBitmap* texture, const T2DLtGeneral&, const CRect&,
                bool multithreaded = true, bool smoothEdges = false) const;

private:
    struct Half {
        bool                      wanted = false;
        std::pair<double, double> range;
        Blocks                    blocks;
    };
    struct Station;

    std::vector<DistanceValue> GetPressure(double length, double halfWidth) const;

    void AddBlocks(const T2DArrayPoint&, double halfWidth);
    void AddBlockPair(const Station& from, const Station& to, T2DDblSize normal, double halfWidth);

    static void JoinBlocks(Blocks&, bool outer, CLineStyle::JoinStyle, double miterLimit, bool closed);

    Half                    innerHalf, outerHalf;
    bool                    isClosed = false;
    const CStroke*          stroke;
    int                     seed;
    const CPressureProfile* profile;
};

} // namespace TovixGDI
