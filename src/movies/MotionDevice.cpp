/*
 * Keeps what is known of the object being exported and answers questions about it, while the
 * drawing itself is left to derived devices. The setters only store; a camera keyframe instead
 * goes straight into the context's list of placements. Calls that a movie cannot take are reported
 * and answered with null or false.
 */
#include "src/movies/MotionDevice.h"

#include "platform/base/Verify.h"
#include "src/attributes/Brush.h"
#include "src/attributes/Pen.h"
#include "src/movies/MotionRC.h"

namespace TovixGDI {

TOVIX_ABSTRACT_CLASS_IMPL(CMotionDevice, CCompositeDevice::GetThisClass(), 0)

CMotionDevice& CMotionDevice::operator=(const CDevice& other) {
    CCompositeDevice::operator=(other);
    // From a device of another kind only the base part is taken over, and context and object stay
    // as they were.
    if (const auto* motion = dynamic_cast<const CMotionDevice*>(&other)) {
        context = motion->context;
        object  = motion->object;
    }
    return *this;
}

void CMotionDevice::SetAnimationInfo(int id, const CString& name, void** hostData) {
    object.animationID = id;
    object.name        = name;
    object.hostData    = hostData;
}

void CMotionDevice::SetMaskDepth(int depth, int hostValue) {
    object.maskDepth = depth;
    object.maskValue = hostValue;
}

void CMotionDevice::DrawKeyframeCamera(const CRect&, int) {
    // The transform and ID are copied as they stand now, so both must be set before this call.
    context->GetMotionPlacement()->push_back(
        {{}, MotionPlacement::Camera, {-1}, object.animationID, -1, object.transform});
}

void CMotionDevice::SetBrushAndPen(const CGDIBrush* brush, const CGDIPen* pen) {
    // Bare pointers are kept, so brush and pen must live as long as they are in use here. Null
    // means none.
    object.brush = brush;
    object.pen   = pen;
}

const CGDIBrush& CMotionDevice::GetBrush() const {
    return object.brush ? *object.brush : *CGDIBrush::GetNull();
}
const CGDIPen& CMotionDevice::GetPen() const { return object.pen ? *object.pen : *CGDIPen::GetNull(); }

std::unique_ptr<CColour> CMotionDevice::ProcessDeviceColour(const CColour*, bool) const {
    // A negated text is false, so the check fails on every call.
    TC_VERIFY(!"a motion device takes colours as they are");
    return nullptr;
}

Kernel::CPtr<CBitmap> CMotionDevice::ProcessDeviceBitmap(const CBitmap*) const {
    TC_VERIFY(!"a motion device takes bitmaps as they are");
    return nullptr;
}

void CMotionDevice::SetClipRects(const std::list<CRect>&) {
    TC_VERIFY(!"a motion device clips by curves only");
}
// The qualified call passes by overrides of SetClipRects, so these three are reported even where a
// derived device accepts rectangles.
void CMotionDevice::PushClip(const CClip*) { CMotionDevice::SetClipRects({}); }
void CMotionDevice::PopClip() { CMotionDevice::SetClipRects({}); }
void CMotionDevice::PushClipArea(const CPoint*, const int*, int) { CMotionDevice::SetClipRects({}); }

bool CMotionDevice::ProcessTextOut(CPoint, const CString&, const CWordArray*, const CDWordArray*,
                                   const CRect&, bool) {
    return TC_VERIFY(!"a motion device takes text as outlines only");
}

} // namespace TovixGDI
