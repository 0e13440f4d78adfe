// What the gradients that are placed by two to four control points share, and how each gets its transparency.
// Each pixel has the colour of its left top corner: on a bullet of few pixels, move round ones half a pixel
// left and up.
#pragma once

#include "platform/base/Resources.h"
#include "src/fills/gradients/FillGradient.h"

#include <array>
#include <span>

namespace TovixGDI {

struct GradientPaint;

class ShapedGradient : public CFillGradient {
public:
    void SetControls(const T2DArrayPoint&) override;
    void GetControls(T2DArrayPoint*) const override;
    void
    SetDefaultControls(const CRect&) override; // centre, middle of the top edge, middle of the right edge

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

    int           GetPointCount() const { return int(keys.size()); }
    Points        GetDevicePoints(const FillDrawing&) const;
    GradientPaint GetPaint(const FillDrawing&, SpanFormat) const;
    DWORD         HashWithStops(DWORD ofPoints, DWORD kind) const {
                return ((ofPoints << 4) ^ stops.GetHash()) << 4 ^ kind;
    }

    // Makes a tween out of a copy: stops, centre and two axis points go part of the way to the other's. An
    // axis starts from whichever of its ends is nearer, so that the shape does not fold through its centre.
    void        MoveTowards(const ShapedGradient&, const TCInterpolater*);
    T2DDblPoint NearerEndOfAxis(int index, const ShapedGradient& other) const;

    void SerializeRecord(CGDIArchive*, int fillRecord, int transparencyRecord);

    static void SerializeTransparencySchema(CArchive&);

    Points points;

private:
    Keys keys; // one for each point in use: its name in property trees
};

// For the shapes that are placed by a centre and the ends of two axes
template <class Base = ShapedGradient>
class WithAxes : public Base {
public:
    const T2DDblPoint& GetCentre() const { return this->points[0]; }
    const T2DDblPoint& GetHorizontal() const { return this->points[1]; }
    const T2DDblPoint& GetVertical() const { return this->points[2]; }

    using Base::SetControls;
    void SetControls(const T2DDblPoint& centre, const T2DDblPoint& horizontal, const T2DDblPoint& vertical) {
        this->points = {centre, horizontal, vertical};
    }

protected:
    explicit WithAxes(auto... rest) : Base(pointKeys, rest...) {}

private:
    static constexpr const char* pointKeys[] = {"centre", "horizontal", "vertical"};
};

// Gives a kind its copies.
template <class Self, class Base>
class CopiedAs : public Base {
public:
    Kernel::CPtr<CFill> Clone() const override {
        return Kernel::MakePtr<Self>(static_cast<const Self&>(*this));
    }

protected:
    using Base::Base;
};

// What all shapes do alike, given their own type and the number of their name in the string table. One that
// tweens in its own way has a MoveTowards of its own, and names this template as a friend.
template <class Self, Fill::FillType shape, unsigned nameId, class Base = ShapedGradient>
class GradientKind : public CopiedAs<Self, Base> {
public:
    Fill::FillType GetFillType() const override { return shape; }
    CString        GetTypeAsString() const override { return LoadLocalisedString(nameId); }

    using Base::SetControls;
    void SetControls(const CFill* other) override {
        if (const GradientKind* kin = dynamic_cast<const Self*>(other))
            this->points = kin->points;
    }

    Kernel::CPtr<CFill> MakeTween(const CFill* other, const TCInterpolater* place) const override {
        const auto* kin = dynamic_cast<const Self*>(other);
        if (!kin)
            return CFillGradient::MakeTween(other, place);

        const auto tween = boost::static_pointer_cast<Self>(this->Clone());
        tween->MoveTowards(*kin, place);
        return tween;
    }

protected:
    using CopiedAs<Self, Base>::CopiedAs;
};

// Makes the transparency Self out of the fill of the same shape. It starts out fading from opaque to clear.
template <class Self, class Shape>
class TransparencyOf : public CopiedAs<Self, Shape> {
public:
    TransparencyOf() { this->ReInitGradient(); }

    Kernel::CPtr<CFill> CloneGDI() const override { return this->Clone(); }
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
