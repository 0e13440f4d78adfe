// What the gradients that are placed by two to four control points share, and how each gets its transparency.
#pragma once

#include "src/fills/FillGradient.h"

#include <array>
#include <span>

namespace TovixGDI {

class ShapedGradient : public CFillGradient {
public:
    void SetControls(const T2DArrayPoint&) override;
    void GetControls(T2DArrayPoint*) const override;

    using CFill::SetControls;
    using CFill::Transform;
    void Transform(const T2DLtGeneral&) override;

    bool  IsEqual(const CFill&, TCIsEqualFlag::Type) const override;
    DWORD GetHash() const override;

    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

protected:
    using Points = std::array<T2DDblPoint, 4>;
    using Keys   = std::span<const char* const>;

    explicit ShapedGradient(Keys pointKeys) : keys(pointKeys) {}

    bool KeepsToRectangle() const override { return true; }

    Points GetDevicePoints(const FillDrawing&) const;
    bool   TakesSmoothRoad(const FillDrawing&, SpanFormat) const;
    DWORD  HashPoints() const;

    // Centre, middle of the top edge, middle of the right edge
    void PlaceCentreAndAxes(const CRect&);

    template <class Kind>
    void TakeControlsOf(const CFill* other) {
        if (const ShapedGradient* kin = dynamic_cast<const Kind*>(other))
            points = kin->points;
    }

    // A copy of this fill with stops, centre and two axis points between its own and the other's. An axis
    // starts from whichever of its ends is nearer, so that the shape does not fold through its centre.
    Kernel::CPtr<CFill> TweenCentreAndAxes(const ShapedGradient& other, const TCInterpolater*) const;
    T2DDblPoint         NearerEndOfAxis(int index, const ShapedGradient& other) const;

    void SerializeRecord(CGDIArchive*, DWORD fillRecord, DWORD transparencyRecord);

    static void SerializeTransparencySchema(CArchive&);

    Points points;

private:
    Keys keys; // one for each point in use: its name in property trees
};

// Makes the transparency Self out of the fill of the same shape. It starts out fading from opaque to clear.
template <class Self, class Shape>
class TransparencyOf : public Shape {
public:
    TransparencyOf() { this->ReInitGradient(); }

    Kernel::CPtr<CFill> Clone() const override {
        return Kernel::MakePtr<Self>(static_cast<const Self&>(*this));
    }
    Kernel::CPtr<CFill> CloneGDI() const override { return Clone(); }
    bool                IsTransparency() const override { return true; }

    void Serialize(CArchive& archive) override {
        Shape::SerializeTransparencySchema(archive);
        Shape::Serialize(archive);
    }

protected:
    void InitGradient() override {
        this->AddGreyStop(255, 0);
        this->AddGreyStop(0, GradientEnd);
    }
};

} // namespace TovixGDI
