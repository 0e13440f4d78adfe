#pragma once

#include "src/strokes/StrokeSprayBrush.h"
#include "src/strokes/StrokeVisitor.h"

namespace TovixGDI {

struct LineBitmap;

// Places the dabs of a spray brush along a path, and draws them. It takes no reports, but the whole path; its
// two half widths hold the whole width of the line.
class CStrokeVisitor_Sprayed : public CStrokeVisitor {
public:
    using Dab = std::pair<Texture::CPolygon, Kernel::CPtr<const CBitmap>>;

    static constexpr int mostDabs = 100000;

    CStrokeVisitor_Sprayed(IDrawingLineRenderer*, const CStroke&, int seed);

    void Create(const IDrawingLineRenderer*); // takes over whether it smooths
    void SetFlow(double value) { flow = value; }
    int  GetSeed() const override { return seed; }

    // A second call goes on where the first ended. The transform leads to pixels; dabs outside the clip, if
    // there is one, only count for the box.
    void Generate(const CPoint*, int count, const T2DLtGeneral&, bool, const CPressureProfile*,
                  const CRect* clip);

    const std::vector<Dab>& GetPolygons() const { return dabs; }
    std::vector<Dab>&       GetPolygons() { return dabs; }

    void AddCap(const CLineStyle::LineCap&, const T2DDblPoint&, const T2DDblPoint&, const double&) override {}
    void AddJoin(const CLineStyle::JoinStyle&, const T2DDblSize&, const T2DDblPoint&, const T2DDblSize&,
                 const T2DDblSize&, const double&, const double&, const double&, const double&, const double&,
                 const double&) override {}
    void AddPoint(const T2DDblPoint&, const T2DDblSize&, const double&, const double&,
                  const double&) override {}
    virtual void Close(const CLineStyle::JoinStyle&) {}

    void Output() const override;

    // Into a bitmap of 8 or 32 bits, where the denser dab wins. Of the transform only the translation counts.
    virtual void Output(Kernel::CPtr<CBitmap>, const T2DLtGeneral&) const;

    const CBitmap* GetStrokeTexture(int index) const override;

    // The next value under a controller: a whole one below `count`, or one from 0 to 1. Without a pressure,
    // the controllers that need one change nothing.
    void EvaluateControlledValue(int& value, StrokeBrushController, int minimum, int count, TCRandom&,
                                 const double* pressure) const;
    void EvaluateControlledNormalisedValue(double& value, StrokeBrushController, TCRandom&, double step,
                                           const double* pressure) const;

protected:
    // With a shift, the target's pixels are so many times halved.
    void TextureSourceDest(const T2DLtGeneral&, CBitmap*, Texture::Mode = Texture::Mode::Ink,
                           int shift = 0) const;

private:
    struct Run;

    // A quantity that varies, with a generator of its own
    struct Quantity {
        double   value;
        TCRandom random;
    };

    Quantity MakeQuantity(double start, DWORD generator) const {
        return {start, TCRandom(DWORD(seed) + generator)};
    }
    double Next(Quantity&, StrokeBrushController, const Run&) const;

    void        PaintFinely(const LineBitmap&, int shift) const;
    T2DDblPoint GetCentre(const Run&, CPoint onPath, double direction);
    void        Resize(Run&);
    double      GetAngle(const Run&, double direction);
    double      GetOpacity(const Run&);
    double      GetStep(const Run&);

    Texture::SourceSampler sampler = Texture::Smooth;
    int                    seed;
    double                 flow = 1;

    Quantity alpha = MakeQuantity(1, 0), scale = MakeQuantity(1, 1), angle = MakeQuantity(0, 2);
    Quantity angleVariance = MakeQuantity(0, 3), pathWeight = MakeQuantity(1, 4);
    Quantity jitterX = MakeQuantity(0, 5), jitterY = MakeQuantity(0, 6), jitterSize = MakeQuantity(0, 7);
    TCRandom textureRandom{DWORD(seed) + 8};
    Quantity stepVariance = MakeQuantity(1, 9);
    TCRandom stepRandom{DWORD(seed) + 10};
    Quantity jitterOpacity = MakeQuantity(0, 11);

    T2DCurveMetrics  path{nullptr, 0, false};
    double           distance = 0; // of the next dab
    double           turned   = 0; // by the rotation increment
    int              texture = 0, placed = 0;
    std::vector<Dab> dabs;
};

} // namespace TovixGDI
