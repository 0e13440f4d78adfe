/*
 * Shared tools for the line tests. A style is run through Generate with one of two receivers:
 * Recorder keeps the calls, points, outlines and objects for exact comparison, while Canvas acts
 * as a renderer and turns them into ink that can be measured or shown. Beads is a chain with
 * shapes of its own, and MakeEveryKind returns sample styles to feed to either.
 */
#pragma once

#include "platform/raster/Rasterizer.h"

#include <TovixGDI/LineStyles.h>

#include <gmock/gmock.h>

// These two sit in the global namespace beside CPoint and CRect, because GoogleTest finds PrintTo
// through the namespace of the printed type. Inside test they would be passed over and failures
// would print raw bytes.
inline void PrintTo(const CPoint& point, std::ostream* out) {
    *out << '(' << point.x << ", " << point.y << ')';
}
inline void PrintTo(const CRect& rect, std::ostream* out) {
    *out << '[' << rect.left << ' ' << rect.top << ' ' << rect.right << ' ' << rect.bottom << ']';
}

namespace test {

using namespace TovixGDI;

using Points = std::vector<CPoint>;

inline void Generate(const CLineStyle& style, const Points& path, CLineStyleVisitor& visitor,
                     bool closed = false, double resolution = 0) {
    style.Generate(path.data(), int(path.size()), closed, &visitor, resolution);
}

// Writes down what it is told. The calls, a letter each: outline O, set-up S, restriction R, close C, flush
// F.
struct Recorder final : CLineStyleVisitor {
    struct Object {
        T2DLtGeneral placement;
        int          index;

        // Where the object's own origin lands on the path, which is often enough to check a
        // placement.
        CPoint At() const { return placement.ApplyTo(CPoint(0, 0)); }
    };

    // Points, objects and the two line widths leave no letter here, so a string such as OOSCF
    // stays the same however many points a path yields.
    std::string             calls;
    Points                  inner, outer;
    std::vector<T2DOutline> outlines;
    std::vector<Object>     objects;
    // These hold the value of the latest call, not a history.
    int                     restriction = 0, outerLine = 0, innerLine = 0;
    // Empty unless a test sets it. The constructor below generates at once, so to limit the
    // visible area, construct an empty Recorder, set this, and then call Generate.
    std::optional<CRect>    visible;

    Recorder() = default;
    Recorder(const CLineStyle& style, const Points& path, bool closed = false, double resolution = 0) {
        Generate(style, path, *this, closed, resolution);
    }

    void AddInnerPoint(const CPoint& point) override { inner.push_back(point); }
    void AddOuterPoint(const CPoint& point) override { outer.push_back(point); }
    void VisitObject(const T2DLtGeneral& placement, const CChain&, int index) override {
        objects.push_back({placement, index});
    }
    void VisitOutline(const T2DOutline& outline) override {
        calls += 'O';
        outlines.push_back(outline);
    }
    void RestrictOutput(int length) override {
        calls += 'R';
        restriction = length;
    }
    void OuterLine(int width) override { outerLine = width; }
    void InnerLine(int width) override { innerLine = width; }
    void SetResolution(double) override { calls += 'S'; }
    void ClosePolygon(bool) override { calls += 'C'; }
    void Flush() override { calls += 'F'; }

    std::optional<CRect> GetVisibleArea() const override { return visible; }
};

// A drawing road in small: ink in an 8-bit mask, 1000 units to the pixel
class Canvas : public IDrawingLineRenderer {
public:
    static constexpr int unit = 1000;

    Canvas(int width, int height) : area(0, 0, width, height), ink(size_t(width) * height) {}

    void   Draw(const CLineStyle&, const Points&, bool closed = false);
    double GetInkedArea() const; // in pixels
    // There is no range check: x must stay below the width and y below the height, or the index
    // lands in another row or past the end.
    BYTE   At(int x, int y) const { return ink[size_t(y) * area.Width() + x]; }
    void   Show(const std::string& name) const;

    const CRect       area;
    // One byte for each pixel, row by row from the top: 0 is bare and 255 fully covered. Repeated
    // draws add to it, so a fresh picture needs a new Canvas.
    std::vector<BYTE> ink;
    // Uses the GDI numbers: 1 fills by the even-odd rule, 2 by winding.
    int               fillMode       = 1;
    size_t            polygons       = 0;
    // Set to false, the canvas reports no visible area, and a style cannot tell what lies outside
    // the picture.
    bool              tellsWhatShows = true;

    // Returns the mode that was in force, so a caller can put it back after its own drawing.
    int                  SetPolyFillMode(int mode) override { return std::exchange(fillMode, mode); }
    void                 LineStylePolyPolygon(const T2DArrayPoint&, const std::vector<int>& counts) override;
    std::optional<CRect> GetVisibleArea() const override;

private:
    // No line of these kinds asks for the rest.
    [[noreturn]] static void Unused() { throw std::logic_error("not expected of a line"); }

    const CGDIPen* CurrentPen() const override { return nullptr; }
    void           PushPen(const CGDIPen*) override {} // as chains do for their objects
    const CGDIPen* PopPen() override { return nullptr; }
    void           PushWorldTransform(const T2DLtGeneral&) override { Unused(); }
    T2DLtGeneral   PopWorldTransform() override { Unused(); }
    T2DLtGeneral   GetTopWorldTransform() const override { Unused(); }
    unsigned       GetWorldTransformStackSize() const override { Unused(); }
    T2DLtGeneral   GetViewTransform() const override { Unused(); }
    T2DLtGeneral   GetCurrentTransform() const override { Unused(); }
    T2DLtGeneral   GetRasterTransform() const override { Unused(); }
    void           PolyPolygon(const T2DArrayPoint&, const std::vector<int>&) override { Unused(); }
    void           ProcessPolygon(const T2DArrayPoint&) override { Unused(); }
    void           DrawBitmap(const CBitmap*, const CRect&, const CString&) override { Unused(); }
    void           DrawBitmap(const CBitmap*, COutlineGenerator*, const CRect&) override { Unused(); }
    void           BlendBitmap(const CBitmap*, const CRect&, Texture::SourceSampler) override { Unused(); }
    bool           BlendBitmapAsPoly(const CBitmap*, const CRect&, const CRect&) override { Unused(); }
    bool           ApplyClipping(CRect&) const override { Unused(); }
    bool           AlphaDestination() const override { Unused(); }
    void           SetTextureBase(Texture::CTextureBase*, bool) override { Unused(); }
    Texture::CTextureBase* GetTextureBase() const override { Unused(); }
};

// A host's chain: squares and triangles in turn, each 10000 across
class Beads : public CChain {
    // Gives the class the name under which a chain is stored; saving a style with a chain that
    // lacks it fails.
    TOVIX_CLASS(Beads)
public:
    // Two objects make one square and one triangle. The default spacing of 12000 exceeds their
    // 10000 across, so neighbours on a straight line stay apart.
    explicit Beads(double spacing = 12000, int size = 2) : CChain(spacing), size(size) {}

    int                     GetSize() const override { return size; }
    std::unique_ptr<CChain> BaseClone() const override { return std::make_unique<Beads>(*this); }
    CRect                   GetVisibleBox(const T2DLtGeneral&, int index) const override;
    void DrawObject(Kernel::CPtr<IDrawingLineRenderer>&, const T2DLtGeneral&, int index) const override;

private:
    int size;
};

// One of every kind that draws, a tenth of an inch wide, with a pattern worth the name
std::vector<Kernel::CPtr<CLineStyle>> MakeEveryKind();

} // namespace test
