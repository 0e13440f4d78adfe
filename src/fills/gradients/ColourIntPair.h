// A stop of a gradient: a colour, its position, and the curve by which it turns into the next stop's colour.
#pragma once

#include "platform/common/Spline.h"
#include "platform/common/Values.h"
#include "platform/geometry/Point.h"
#include "platform/objects/EnumNames.h"

#include <memory>

namespace TovixGDI {

class CColour;
class CColourReplaceVisitor;
class CColourVisitor;
class CGDIArchive;
class CGradientColPos;

// Positions are hundredths of a percent of the gradient's length.
constexpr int GradientEnd = 10000;

class CColourIntPair : public TCObject {
    TOVIX_CLASS(CColourIntPair)
public:
    // Curves run from (0, 0) to (1, 1): x is the way to the next stop, y the share of its colour.
    enum Type : int { Linear, Bezier, Spline };

    CColourIntPair();
    CColourIntPair(const CColour&, int value);
    CColourIntPair(const CColourIntPair&);
    CColourIntPair(CColourIntPair&&) noexcept;
    CColourIntPair& operator=(CColourIntPair) noexcept;
    ~CColourIntPair() override;

    void swap(CColourIntPair&) noexcept;

    const CColour* GetColour() const { return colour.get(); } // may be null
    CColour*       GetColour() { return colour.get(); }
    const CColour& GetColourOrBlack() const;
    void           SetColour(const CColour&);
    BYTE           GetAlpha() const;
    void           SetAlpha(BYTE);
    int            GetValue() const { return value; }
    void           SetValue(int position) { value = position; }

    Type GetType() const { return type; }
    void SetLinear() { type = Linear; }
    void SetBezier(T2DDblPoint, T2DDblPoint);
    void SetSpline(Kernel::CSpline);
    bool IsStraight() const;
    bool GetBezierPoints(T2DDblPoint&, T2DDblPoint&) const; // false: no Bezier, nothing written
    bool GetSpline(Kernel::CSpline&) const;                 // false: no spline, and this one comes near

    // The stop's position and curve with another value
    std::unique_ptr<CGradientColPos> GetColourGradient(DWORD colour) const;
    std::unique_ptr<CGradientColPos> GetAlphaGradient(BYTE alpha) const;

    void MakeGDISafe();
    void Accept(CColourVisitor*);
    void Accept(CColourReplaceVisitor*);

    bool IsEqual(const CColourIntPair&, TCIsEqualFlag::Type) const;
    bool operator==(const CColourIntPair& other) const { return IsEqual(other, TCIsEqualFlag::Normal); }
    bool operator<(const CColourIntPair& other) const { return value < other.value; }

    void Serialize(CArchive&) override;
    void SerializeMetaFile(CGDIArchive*); // without the curve
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

private:
    std::unique_ptr<CColour> colour;
    int                      value = 0;
    Type                     type  = Linear;
    T2DDblPoint              p1, p2;
    Kernel::CSpline          spline;
};

} // namespace TovixGDI

template <>
struct Kernel::EnumTraits<TovixGDI::CColourIntPair::Type> {
    static constexpr const char* c_names[] = {"Linear", "Bezier", "Spline", ""};
};
