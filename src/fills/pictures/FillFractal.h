// Clouds: a square plasma map, coloured by the stops and tiled like a picture.
#pragma once

#include "src/fills/gradients/ShapedGradient.h"

namespace TovixGDI {

class CFillFractal : public GradientKind<CFillFractal, Fill::Plasma, 545, WithAxes<>> {
    TOVIX_CLASS(CFillFractal)
public:
    static constexpr int mostCells = 4096; // a side

    CFillFractal();

    int  GetGrain() const { return grain; } // roughness
    int  GetSeed() const { return seed; }
    int  GetResolution() const { return resolution; } // cells a side; outside 2 to 4096 nothing is drawn
    bool WantInvertedTiling() const { return tileInverted; }
    void SetGrain(int value) { grain = value; }
    void SetSeed(int value) { seed = value; }
    void SetResolution(int cells) { resolution = cells; }

    // Every other tile. Render targets repeat them all alike, unless shade, recolour or other adjustments of
    // the fill are set.
    void SetTileInverted(bool mirrored) { tileInverted = mirrored; }

    Fill::Type GetType() const override { return Fill::Other; }

    std::unique_ptr<SpanSource> Prepare(const FillDrawing&, SpanFormat, const CRect&) const override;

    bool IsEqual(const CFill&, TCIsEqualFlag::Type) const override;

    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

protected:
    bool KeepsToRectangle() const override { return false; }

private:
    friend GradientKind;

    void MoveTowards(const CFillFractal&, const TCInterpolater*);

    static const TovixFields::List<CFillFractal>& Fields();

    static constexpr int defaultGrain      = 40;
    static constexpr int defaultResolution = 128;

    int  grain        = defaultGrain;
    int  seed         = 0;
    int  resolution   = defaultResolution;
    bool tileInverted = false;
};

class CTransparencyFractal : public TransparencyOf<CTransparencyFractal, CFillFractal> {
    TOVIX_CLASS(CTransparencyFractal)
};

} // namespace TovixGDI
