// Gradient lookups: the value that lies at t, from 0 to 1.
#pragma once

#include "platform/common/Gradient.h"
#include "src/fills/gradients/ColourIntPairs.h"
#include "src/fills/gradients/GradientColPos.h"

namespace TovixGDI {

// Values at sorted positions, interpolated byte by byte. Without positions every value is 0.
class CGradientFill : public Kernel::CGradient {
    TOVIX_CLASS(CGradientFill)
public:
    // The last value stands at the very end. No first position: opaque black at 0.
    explicit CGradientFill(std::unique_ptr<CGradientColPos> first = nullptr, DWORD last = 0xFFFFFFFF);
    CGradientFill(const CGradientFill&); // curves become straight
    CGradientFill& operator=(const CGradientFill&);
    CGradientFill& operator=(const CGradient&) override; // one of another class changes nothing

    void swap(CGradientFill& other) noexcept { positions.swap(other.positions); }

    void Insert(std::unique_ptr<CGradientColPos>); // where one stands already, that one stays

    const CGradientColPosList& GetColPosList() const { return positions; }
    CGradientColPosList&       GetColPosList() { return positions; }

    WORD     GetSingleValueFixed(double t) const override { return WORD(GetQuadValueFixed(t)); }
    uint64_t GetQuadValueFixed(double t) const override;

    Kernel::CPtr<CGradientFill> Clone() const;
    Kernel::CPtr<CGradient>     MakeClone() const override;
    bool                        operator==(const CGradient&) const override;

    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

private:
    CGradientColPosList positions;
};

// The colour comes from one list of stops, the alpha from the greys of another.
class CGradientFillWithTransparency : public Kernel::CGradient {
    TOVIX_CLASS(CGradientFillWithTransparency)
public:
    CGradientFillWithTransparency() = default;
    CGradientFillWithTransparency(ColourIntPairs fill, ColourIntPairs transparency)
        : fillStops(std::move(fill)), transparencyStops(std::move(transparency)) {}

    const ColourIntPairs& GetFillColourIntPairs() const { return fillStops; }
    const ColourIntPairs& GetTransparencyColourIntPairs() const { return transparencyStops; }

    WORD     GetSingleValueFixed(double t) const override; // not supported
    uint64_t GetQuadValueFixed(double t) const override;

    Kernel::CPtr<CGradient> MakeClone() const override;
    bool                    operator==(const CGradient&) const override;

    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

private:
    ColourIntPairs fillStops, transparencyStops;
};

// A list of stops and any other gradient: one gives the colour, the other the alpha.
class CGradientFillWithTransparencyMixed : public Kernel::CGradient {
    TOVIX_CLASS(CGradientFillWithTransparencyMixed)
public:
    enum GradientType : int { ColourFromStops, AlphaFromStops }; // any other number counts as the second

    CGradientFillWithTransparencyMixed() = default;
    CGradientFillWithTransparencyMixed(ColourIntPairs list, Kernel::CPtr<CGradient> other, GradientType kind)
        : stops(std::move(list)), gradient(std::move(other)), type(kind) {}

    const ColourIntPairs&   GetColourIntPairs() const { return stops; }
    Kernel::CPtr<CGradient> GetKernelGradient() const { return gradient; }
    GradientType            GetGradientType() const { return type; }

    WORD     GetSingleValueFixed(double t) const override; // not supported
    uint64_t GetQuadValueFixed(double t) const override;

    Kernel::CPtr<CGradient> MakeClone() const override; // shares the other gradient
    bool                    operator==(const CGradient&) const override;

    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

private:
    bool TakeLoaded(Kernel::CPtr<CGradient>);

    ColourIntPairs          stops;
    Kernel::CPtr<CGradient> gradient;
    GradientType            type = ColourFromStops;
};

} // namespace TovixGDI
