#pragma once

#include "platform/geometry/Transform.h"
#include "platform/objects/EnumNames.h"
#include "platform/objects/FieldsFwd.h"
#include "platform/objects/Object.h"
#include "platform/objects/RefCount.h"

#include <memory>

namespace TovixGDI {

class CColourVisitor;
class IDrawingLineRenderer;

namespace DlOrder {
enum Type : int { Sequential, Random, Directional }; // which object comes next
}

namespace DlOffset {
enum Type : int { Left, Right, Alternate, Random }; // to which side of the path it is pushed
}

// How objects are strung along a path. This class has none: the host derives one that owns them and overrides
// the first six virtual members. Without TOVIX_CLASS it draws, but cannot be saved.
class CChain : public TCObject {
    TOVIX_CLASS(CChain)
public:
    explicit CChain(double spacing = 0);

    virtual int                     GetSize() const { return 0; }
    virtual CRect                   GetVisibleBox(const T2DLtGeneral&, int /*index*/) const { return {}; }
    virtual std::unique_ptr<CChain> BaseClone() const;
    virtual void                    Accept(CColourVisitor*) {}
    virtual void                    Transform(const T2DLtGeneral&);

    // PolyPolygon takes a brush and a pen that are pushed here, LineStylePolyPolygon the paint of the chain's
    // pen, which is the current pen but has no line meanwhile. The transparency and the blend mode of that
    // pen reach an object with a brush of its own only if the brush takes them from CurrentPen().
    virtual void DrawObject(Kernel::CPtr<IDrawingLineRenderer>&, const T2DLtGeneral&, int /*index*/) const {}

    std::unique_ptr<CChain> Clone() const { return BaseClone(); }
    bool                    operator==(const CChain&) const; // the objects take no part

    // From one placement to the next (at 0 nothing is drawn), and how many objects each gets
    double GetSpacing() const { return spacing; }
    void   SetSpacing(double value) { spacing = value; }
    void   SetSpacingFromVisibleBoxes(double gap); // 0: average objects touch; 0.5: half of one between them
    int    GetSampleLength() const;                // of a line that shows every object
    int    GetDabs() const { return dabs; }
    void   SetDabs(int value) { dabs = value; }

    DlOrder::Type GetOrderType() const { return orderType; }
    void          SetOrderType(int value) { orderType = DlOrder::Type(value); }

    // The increments apply after each object.
    TCAngle GetRotation() const { return rotation; }
    void    SetRotation(const TCAngle& value) { rotation = value; }
    TCAngle GetRotationIncrement() const { return rotationIncrement; }
    void    SetRotationIncrement(const TCAngle& value) { rotationIncrement = value; }
    bool    IsFollowPath() const { return followPath; }
    void    SetIsFollowPath(bool value) { followPath = value; }
    double  GetScale() const { return scale; }
    void    SetScale(double value) { scale = value; }
    double  GetScaleIncrement() const { return scaleIncrement; } // a factor
    void    SetScaleIncrement(double value) { scaleIncrement = value; }

    DlOffset::Type GetOffsetType() const { return offsetType; }
    void           SetOffsetType(int value) { offsetType = DlOffset::Type(value); }
    int            GetOffset() const { return offsetAmount; }
    void           SetOffset(int value) { offsetAmount = value; }
    bool           IsOffsetEnabled() const { return offsetAmount != 0; }

    // The same seed gives the same arrangement.
    int  GetSeed() const { return seed; }
    void SetSeed(int value) { seed = value; }
    void ReSeed();

    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

private:
    static const TovixFields::List<CChain>& Fields();

    double         spacing;
    int            dabs      = 1;
    DlOrder::Type  orderType = DlOrder::Sequential;
    TCAngle        rotation, rotationIncrement;
    bool           followPath     = true;
    DlOffset::Type offsetType     = DlOffset::Alternate;
    int            offsetAmount   = 0;
    double         scale          = 1;
    double         scaleIncrement = 1;
    int            seed           = 0;
};

} // namespace TovixGDI

template <>
struct Kernel::EnumTraits<TovixGDI::DlOrder::Type> {
    static constexpr const char* c_names[] = {"Sequential", "Random", "Directional", ""};
};

template <>
struct Kernel::EnumTraits<TovixGDI::DlOffset::Type> {
    static constexpr const char* c_names[] = {"Left", "Right", "Alternate", "Random", ""};
};
