#pragma once

#include "src/lines/LineStyle.h"
#include "src/strokes/Stroke.h"

namespace TovixGDI {

class CStrokeVisitor;
class IDrawingLineRenderer;
class RendererPenSession;

// A brush stroke. Unlike the other styles it gives no geometry: it draws by itself, through the renderer of a
// CDrawingLineVisitor, and other visitors get nothing. It is always centred on its path, with straight caps
// and without line ends. As the edge of a shape it uses only one of its halves.
class CLineStyleStroke : public CLineStyle {
    TOVIX_CLASS(CLineStyleStroke)
public:
    // Keys in property trees
    static constexpr const char* g_attStroke = "Stroke";
    static constexpr const char* g_attSeed   = "Seed";
    static constexpr const char* g_attFlow   = "Flow";
    static constexpr const char* g_attOuter  = "Outer";
    static constexpr const char* g_attInner  = "Inner";

    // All but the copy start with a new, empty brush and a fresh seed.
    explicit CLineStyleStroke(TCCryptoObjectManager* = nullptr);
    explicit CLineStyleStroke(double width, TCCryptoObjectManager* = nullptr);
    explicit CLineStyleStroke(const CLineStyle&);
    CLineStyleStroke(const CLineStyleStroke&) = default;

    Kernel::CPtr<CLineStyle> Clone() const override;

    bool IsStroke() const override { return true; }
    bool IsEdge() const override { return !outer || !inner; }

    const CStroke&         GetStroke() const { return stroke; }
    CStroke&               GetStroke() { return stroke; }
    TCCryptoObjectManager* GetManager() const { return stroke.GetManager(); }
    void                   SetManager(TCCryptoObjectManager* registry) { stroke.SetManager(registry); }

    // One seed always draws the same variation.
    const int& GetSeed() const { return seed; }
    void       SetSeed(int value) { seed = value; }
    void       ReSeed();

    double GetFlow() const { return flow; } // the opacity of a spray's dabs, 0 to 1
    void   SetFlow(double value) { flow = value; }

    // One half alone shows the whole texture; ink on the inner half is inverted.
    bool ShouldAddOuter() const { return outer; }
    bool ShouldAddInner() const { return inner; }
    void SetAddOuter(bool value) { outer = value; }
    void SetAddInner(bool value) { inner = value; }

    using CLineStyle::Generate;
    void Generate(const CPoint*, int count, bool closed, CLineStyleVisitor*,
                  double resolution) const override;
    void Generate(const T2DArrayPoint&, const std::vector<int>& counts, bool closed, CLineStyleVisitor*,
                  double resolution) const override;

    // The texture along each polygon, into a bitmap of 8 or 32 bits to whose pixels the transform leads
    void Generate(Kernel::CPtr<CBitmap>, const T2DLtGeneral&, const T2DArrayPoint&,
                  const std::vector<int>& counts) const;

    using CLineStyle::GetBBox;
    TCRect GetBBox(const CPoint*, int count, bool closed) const override;
    TCRect GetApproxBBox(const CRect&, bool noEnds = false) const override;
    double GetReach() const override;

    // Mask_KindData stands for profile, brush, seed, flow and halves.
    using CLineStyle::SetMasked;
    void SetMasked(const CLineStyle& source, DWORD mask) override;
    bool IsStyleEqual(const CLineStyle&) const override;
    bool IsEqualMasked(const CLineStyle&, DWORD mask) const override;

    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

private:
    static const TovixFields::List<CLineStyleStroke>& Fields();

    T2DArrayPoint                       GetDrawnPath(const CPoint*, int count, bool closed) const;
    std::unique_ptr<CStrokeVisitor>     Visit(IDrawingLineRenderer&, const T2DArrayPoint&, bool closed,
                                              double resolution) const;
    std::unique_ptr<RendererPenSession> PushStandInPen(IDrawingLineRenderer&) const;

    CStroke stroke;
    int     seed  = 0;
    double  flow  = 1;
    bool    outer = true, inner = true;
};

// Pressure lines and textured strokes. A warp can bend their path, but not their pixels.
bool IsPaintedIntoBitmap(const CLineStyle&);
bool IsStrokeOfShapes(const CLineStyle&); // a brush that is not painted

// Such a line is as wide on all sides where its path is stretched unevenly, so that its own box is too small.
bool KeepsWidth(const CLineStyle&, const T2DLtGeneral& toPixels);

// In the path's units, around the box of a path and a line that keeps its width; of others the path's alone
CRect GetPaintedBox(const CLineStyle&, CRect ofPath, const T2DLtGeneral& toPixels);

bool IsSprayed(const CLineStyle*);

} // namespace TovixGDI
