#include "src/render/DeviceSessions.h"

#include "platform/gdi/DeviceContext.h"

namespace TovixGDI {
namespace {

constexpr COLORREF opaque = RGB(255, 255, 255); // in an alpha plane

// What a selection answers belongs to the device context, so its value is taken.
template <class Object>
decltype(Object::data) ValueOf(const CGdiObject* previous) {
    const auto* object = dynamic_cast<const Object*>(previous);
    return object ? object->data : nullptr;
}

CPen MakeOpaque(const CPen& pen) {
    LOGPEN description;
    if (!pen.GetLogPen(&description))
        return {};
    return CPen(int(description.lopnStyle), description.lopnWidth.x, opaque);
}

CBrush MakeOpaque(const CBrush& brush) {
    LOGBRUSH description;
    CBrush   result;
    if (!brush.GetLogBrush(&description))
        return result;
    if (description.lbStyle == BS_NULL)
        result.CreateBrushIndirect(&description);
    else if (description.lbStyle == BS_HATCHED)
        result.CreateHatchBrush(int(description.lbHatch), opaque);
    else
        result.CreateSolidBrush(opaque);
    return result;
}

} // namespace

template <class Object, int stockNull>
DeviceObjectSession<Object, stockNull>::DeviceObjectSession(CDC* dc, Object* object) : dc(dc) {
    if (dc)
        previous = ValueOf<Object>(object ? dc->SelectObject(object) : dc->SelectStockObject(stockNull));
}

template <class Object, int stockNull>
DeviceObjectSession<Object, stockNull>::DeviceObjectSession(CDC* dc, int stockObject) : dc(dc) {
    if (dc)
        previous = ValueOf<Object>(dc->SelectStockObject(stockObject));
}

template <class Object, int stockNull>
DeviceObjectSession<Object, stockNull>::~DeviceObjectSession() {
    Object object;
    object.data = previous;
    if (previous)
        dc->SelectObject(&object);
}

template class DeviceObjectSession<CPen, NULL_PEN>;
template class DeviceObjectSession<CBrush, NULL_BRUSH>;

CDeviceSession::CDeviceSession(CRenderContextSurface* context, CPen* pen, CBrush* brush, int rop2)
    : context(context), previousRop2(context->DeviceSetROP2(rop2)) {
    previousPen.data   = ValueOf<CPen>(context->DeviceSelectObject(pen));
    previousBrush.data = ValueOf<CBrush>(context->DeviceSelectObject(brush));
}

CDeviceSession::~CDeviceSession() {
    if (previousPen.data)
        context->DeviceSelectObject(&previousPen);
    if (previousBrush.data)
        context->DeviceSelectObject(&previousBrush);
    context->DeviceSetROP2(previousRop2);
}

CGenericDeviceSession::CGenericDeviceSession(CRenderContextSurface* context, CPen* pen, CBrush* brush) {
    if (context && pen) {
        CPen white = MakeOpaque(*pen);
        colourPen.emplace(context->GetBitmapDC(), pen);
        alphaPen.emplace(context->GetAlphaBitmapDC(), &white);
    }
    if (context && brush) {
        CBrush white = MakeOpaque(*brush);
        colourBrush.emplace(context->GetBitmapDC(), brush);
        alphaBrush.emplace(context->GetAlphaBitmapDC(), &white);
    }
}

} // namespace TovixGDI
