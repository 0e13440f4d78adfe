// What the gradients that are placed by two to four control points share, and how each gets its transparency.
#pragma once

#include "src/fills/gradients/FillGradient.h"

#include <array>
#include <span>

namespace TovixGDI {

struct GradientPaint;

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

    Points        GetDevicePoints(const FillDrawing&) const;
    GradientPaint GetPaint(const FillDrawing&, SpanFormat) const;
    DWORD         HashWithStops(DWORD ofPoints, DWORD kind) const {
                return ((ofPoints << 4) ^ stops.GetHash()) << 4 ^ kind;
    }

    // Centre, middle of the top edge, middle of the right edge
    void PlaceCentreAndAxes(const CRect&);

    template <class Kind>
    void TakeControlsOf(const CFill* other) {
        if (const ShapedGradient* kin = dynamic_cast<const Kind*>(other))
            points = kin->points;
    }

    // A copy of this fill with stops, centre and two axis points between its own and the other's. An axis
    // starts from whichever of its ends is nearer, so that the shape does not fold through its centre.
    template <class Kind>
    Kernel::CPtr<Kind> TweenCentreAndAxes(const Kind& other, const TCInterpolater* place) const {
        const auto tween = CloneAs<Kind>();
        tween->TakeTween(*this, other, place);
        return tween;
    }

    template <class Kind>
    Kernel::CPtr<Kind> CloneAs() const {
        return boost::static_pointer_cast<Kind>(Clone());
    }

    T2DDblPoint NearerEndOfAxis(int index, const ShapedGradient& other) const;

    void SerializeRecord(CGDIArchive*, int fillRecord, int transparencyRecord);

    static void SerializeTransparencySchema(CArchive&);

    Points points;

private:
    void TakeTween(const ShapedGradient& from, const ShapedGradient& to, const TCInterpolater*);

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
