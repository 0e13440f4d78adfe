/*
 * Strokes a path as a flat nib does, whose one setting is its angle. Generate turns that angle and
 * the line's width into an offset from the nib's middle to a tip and leaves the outline to
 * CLineStyleSolidHelper. Tweening, transforming and loading set the angle through SetNibAngle,
 * which normalises it.
 */
#include "src/lines/LineStyleCalligraphic.h"

#include "platform/common/Interpolater.h"
#include "platform/objects/Archive.h"
#include "src/lines/LineFields.h"
#include "src/lines/LineStyleSolidHelper.h"

namespace TovixGDI {
namespace {

constexpr int fullTurn = 36000;

} // namespace

template class PatternLineStyle<CLineStyleCalligraphic>;

TOVIX_CLASS_IMPL(CLineStyleCalligraphic, CLineStyle::GetThisClass(), 1)

const TovixFields::List<CLineStyleCalligraphic>& CLineStyleCalligraphic::Fields() {
    static const TovixFields::List<CLineStyleCalligraphic> list{
        TovixFields::Field(&CLineStyleCalligraphic::nibAngle, "nibAngle")
            .Default(defaultNibAngle)
            .Mask(Mask_Pattern)};
    return list;
}

Kernel::CPtr<CLineStyle> CLineStyleCalligraphic::MakeTween(const CLineStyle&     other,
                                                           const TCInterpolater& at) const {
    Kernel::CPtr<CLineStyle> tween = CLineStyle::MakeTween(other, at);
    if (const auto* nib = dynamic_cast<const CLineStyleCalligraphic*>(&other)) {
        // Blended modulo a full turn, as angles a turn apart are the same nib. The cast below
        // relies on the base class making a tween of this style's own class.
        const double angle = at.BetweenMod(nibAngle.Get(), nib->nibAngle.Get(), fullTurn);
        static_cast<CLineStyleCalligraphic&>(*tween).SetNibAngle(ToInt(angle));
    }
    return tween;
}

void CLineStyleCalligraphic::SetNibAngle(TCAngle angle) {
    nibAngle = angle;
    nibAngle.Normalise();
}

T2DDblSize CLineStyleCalligraphic::GetNibOffset() const {
    // The sine is negated because y grows downwards. At 4500 and width 10 the offset is about
    // {3.54, -3.54}.
    return {nibAngle.Cos() * GetWidth() / 2, -nibAngle.Sin() * GetWidth() / 2};
}

void CLineStyleCalligraphic::Transform(const T2DLtGeneral& transform) {
    CLineStyle::Transform(transform);
    // Scaling alone leaves the angle as it is.
    if (transform.IsRotateOrShear())
        SetNibAngle(nibAngle.Get() % fullTurn + transform.PolarDecompose().turn.GetAngle().Get());
}

void CLineStyleCalligraphic::Generate(const CPoint* points, int count, bool closed,
                                      CLineStyleVisitor* visitor, double resolution) const {
    CLineStyleSolidHelper(*this, visitor, resolution)
        .GenerateCalligraphic(points, count, closed, GetNibOffset());
}

void CLineStyleCalligraphic::Serialize(CArchive& archive) {
    const int schema = TCFF::SerializeSchema(archive, 1, 2);
    CLineStyle::Serialize(archive);
    nibAngle.Serialize(archive);
    // A first-form angle of 13500 becomes 18000 - 13500 = 4500.
    if (archive.IsLoading()) // the first form measured the other way round, from the left
        SetNibAngle(schema == 1 ? TCAngle(fullTurn / 2 - nibAngle.Get() % fullTurn) : nibAngle);
}

} // namespace TovixGDI
