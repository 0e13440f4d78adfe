#pragma once

#include "platform/geometry/Polygon.h"
#include "platform/objects/FieldsFwd.h"
#include "platform/objects/RefCount.h"

#include <memory>
#include <optional>

namespace TovixGDI {

class CLineStyle;
class CLineStyleVisitor;

// One entry of a CAD line's pattern. Its length is in pattern units.
class CLineStyleCADSegment : public TCObject {
    TOVIX_CLASS(CLineStyleCADSegment)
public:
    static constexpr int s_nSchema = 1; // of every kind

    explicit CLineStyleCADSegment(double length = 1) : length(length) {}
    CLineStyleCADSegment(const CLineStyleCADSegment&) = default;

    virtual std::unique_ptr<CLineStyleCADSegment> Clone() const = 0;
    virtual CLineStyleCADSegment&                 operator=(const CLineStyleCADSegment&);
    bool                                          operator==(const CLineStyleCADSegment&) const;

    double       GetLength() const { return length; }
    virtual bool IsSpace() const { return false; }
    virtual bool IsDash() const { return false; }
    virtual void SetWidth(double) {}
    virtual void ChangeUnits(double) {} // for a path with so many for each unit

    // How far from its run it may draw, if beyond the line's width
    virtual double GetReach() const { return 0; }

    virtual size_t GetOutlineSize() const { return 0; } // in points, where it has no bound of its own

    // Draws one run of the path. The worker is the solid style for dashes.
    virtual void Generate(const CLineStyle* worker, const CPoint*, int count, bool closed, CLineStyleVisitor*,
                          double resolution) const = 0;

    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

protected:
    virtual bool IsEqual(const CLineStyleCADSegment& sameKind) const;

    static void SerializeSchema(CArchive&);

private:
    static const TovixFields::List<CLineStyleCADSegment>& Fields();

    double length;
};

// What all kinds do alike, given their own type
template <class Self, class Base = CLineStyleCADSegment>
class CADSegmentKind : public Base {
public:
    using Base::Base;

    std::unique_ptr<CLineStyleCADSegment> Clone() const override {
        return std::make_unique<Self>(static_cast<const Self&>(*this));
    }

    // A segment of another kind changes nothing.
    CADSegmentKind& operator=(const CLineStyleCADSegment& other) override {
        if (const Self* same = dynamic_cast<const Self*>(&other))
            static_cast<Self&>(*this) = *same;
        return *this;
    }

    void swap(Self& other) { std::swap(static_cast<Self&>(*this), other); }

    void Serialize(CArchive& archive) override {
        Base::SerializeSchema(archive);
        Base::Serialize(archive);
    }
};

// A solid line with round caps
class CLineStyleCADSegmentDash : public CADSegmentKind<CLineStyleCADSegmentDash> {
    TOVIX_CLASS(CLineStyleCADSegmentDash)
public:
    using CADSegmentKind::CADSegmentKind;

    bool IsDash() const override { return true; }
    void Generate(const CLineStyle*, const CPoint*, int, bool, CLineStyleVisitor*, double) const override;
};

class CLineStyleCADSegmentSpace : public CADSegmentKind<CLineStyleCADSegmentSpace> {
    TOVIX_CLASS(CLineStyleCADSegmentSpace)
public:
    using CADSegmentKind::CADSegmentKind;

    bool IsSpace() const override { return true; }
    void Generate(const CLineStyle*, const CPoint*, int, bool, CLineStyleVisitor*, double) const override {}
};

// A disc as wide as the line. It takes no room, and has no shape until it is given a width.
class CLineStyleCADSegmentDot : public CADSegmentKind<CLineStyleCADSegmentDot> {
    TOVIX_CLASS(CLineStyleCADSegmentDot)
public:
    CLineStyleCADSegmentDot() : CADSegmentKind(0.0) {}

    void SetWidth(double) override;
    void Generate(const CLineStyle*, const CPoint*, int, bool, CLineStyleVisitor*, double) const override;

private:
    std::optional<T2DOutline> outline;
};

// Something placed at the middle of its run: scaled, turned by the angle (radians) against the run, and moved
// by the offsets, which are in the path's own units and axes.
class CLineStyleCADComplexSegment : public CLineStyleCADSegment {
    TOVIX_CLASS(CLineStyleCADComplexSegment)
public:
    explicit CLineStyleCADComplexSegment(double angle = 0, double xOffset = 0, double yOffset = 0,
                                         double scale = 1, double length = 1);

    void ChangeUnits(double perUnit) override { scale *= perUnit, xOffset *= perUnit, yOffset *= perUnit; }

    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

protected:
    bool IsEqual(const CLineStyleCADSegment&) const override;

    double scale, xOffset, yOffset, angle;

private:
    static const TovixFields::List<CLineStyleCADComplexSegment>& Fields();
};

// A label, 10 points high at scale 1
class CLineStyleCADSegmentText
    : public CADSegmentKind<CLineStyleCADSegmentText, CLineStyleCADComplexSegment> {
    TOVIX_CLASS(CLineStyleCADSegmentText)
public:
    explicit CLineStyleCADSegmentText(const CString& text = {}, double angle = 0, double xOffset = 0,
                                      double yOffset = 0, double scale = 1, double length = 1);

    double GetReach() const override;
    size_t GetOutlineSize() const override;
    void   Generate(const CLineStyle*, const CPoint*, int, bool, CLineStyleVisitor*, double) const override;

    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

private:
    static const TovixFields::List<CLineStyleCADSegmentText>& Fields();

    bool IsEqual(const CLineStyleCADSegment&) const override;
    void CreateOutline();

    CString    text;
    T2DOutline outline; // y up
};

// Stands for a shape of a drawing's shape file; it holds nothing itself.
class CLineStyleCADShape : public TCObject, public Kernel::CRefCount {
    TOVIX_CLASS(CLineStyleCADShape)
};

// Keeps the place of a shape, and draws nothing.
class CLineStyleCADSegmentShape
    : public CADSegmentKind<CLineStyleCADSegmentShape, CLineStyleCADComplexSegment> {
    TOVIX_CLASS(CLineStyleCADSegmentShape)
public:
    explicit CLineStyleCADSegmentShape(const CLineStyleCADShape* shape = nullptr, double angle = 0,
                                       double xOffset = 0, double yOffset = 0, double scale = 1,
                                       double length = 1);

    const CLineStyleCADShape* GetShape() const { return shape.get(); }

    void Generate(const CLineStyle*, const CPoint*, int, bool, CLineStyleVisitor*, double) const override {}

    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

private:
    bool IsEqual(const CLineStyleCADSegment&) const override;

    Kernel::CPtr<const CLineStyleCADShape> shape;
};

} // namespace TovixGDI
