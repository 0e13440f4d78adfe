/*
 * Makes fills of a chosen kind and keeps each in a counted body that copies of a handle share.
 */
#include "src/scripting/GDIFill.h"

#include "src/fills/FillSolid.h"
#include "src/fills/gradients/FillConical.h"
#include "src/fills/gradients/FillCorners.h"
#include "src/fills/gradients/FillEllipse.h"
#include "src/fills/gradients/FillLinear.h"
#include "src/fills/pictures/FillBitmap.h"
#include "src/fills/pictures/FillFractal.h"

namespace TovixGDI {
namespace {

Kernel::CPtr<CFill> MakeFill(FillStyle::Style style) {
    // The place in the table is the value of FillStyle::Style, so both must keep the same order.
    const CRuntimeClass* const kinds[] = {CFillNone::GetThisClass(),       CFillSolid::GetThisClass(),
                                          CFillLinear::GetThisClass(),     CFillEllipse::GetThisClass(),
                                          CFillRadial::GetThisClass(),     CFillConical::GetThisClass(),
                                          CFillFractal::GetThisClass(),    CFillThreeColour::GetThisClass(),
                                          CFillFourColour::GetThisClass(), CFillBitmap::GetThisClass()};
    // The cast makes a negative style huge, so -1 fails the test just as 10 does, and both give
    // NoFill.
    return static_cast<CFill*>(
        kinds[size_t(style) < std::size(kinds) ? style : FillStyle::NoFill]->CreateObject());
}

} // namespace

GDIFill GDIFill::Create(FillStyle::Style style) try {
    return GDIFill(Kernel::MakePtr<GDIFillImpl>(style, MakeFill(style)));
} catch (const std::bad_alloc&) {
    return GDIFill();
}

GDIFill GDIFill::Clone() const {
    // An empty handle, or a fill that gives no clone, ends as an empty handle.
    const Kernel::CPtr<CFill> copy = body ? body->fill->Clone() : nullptr;
    return GDIFill(copy ? Kernel::MakePtr<GDIFillImpl>(body->style, copy) : nullptr);
}

void GDIFill::SetFillStyle(FillStyle::Style style) {
    // Asking for the style it already has keeps the fill and its settings.
    if (body && body->style != style)
        *body = {style, MakeFill(style)};
}

} // namespace TovixGDI
