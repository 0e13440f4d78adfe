// The pass that prints: pictures that lie along the axes of the paper

#include "src/bitmaps/LtBitmap.h"
#include "src/colour/ColourProcessing.h"
#include "src/colour/DrawMode.h"
#include "src/print/BitmapOutputHelper.h"
#include "src/print/FlatteningRC.h"
#include "src/print/PrinterRCMode.h"
#include "src/render/DrawingSessions.h"

namespace TovixGDI {

// A keyed picture of two colours, recoloured in one that overprints, is as a shape of that colour.
bool CPrinterRCModeDraw::IsPictureOnPlate(const CBitmap& bitmap) const {
    const CDrawMode* const mode     = context.CurrentDrawMode();
    const CColour* const   recolour = context.CurrentReColour();
    int                    clear    = context.CurrentTransparencyAttributes()->GetTransparencyIndex();
    // Any picture but a recoloured two-colour one with a clear index counts as on the plate. The
    // bitmap is asked for its own index only when the context sets no key.
    if (!mode || !recolour || bitmap.GetBitsPerPixel() != 1 || bitmap.GetPaletteSize() < 2 ||
        !(IsKeyed() || bitmap.GetTransparencyIndex(clear)))
        return true;
    const int shade = GetShadeOfFullInk(context.CurrentColourAttributes(), context.CurrentShade());
    // With clear index 0 the entry that shows is 1, otherwise 0. If the recolour cannot be drawn
    // at this shade, the picture stays only when that entry is not zero.
    return CanDrawShaded(*mode, *recolour, shade) ||
           TovixPixels::ToColour(bitmap.GetPalette()[clear == 0]) != 0;
}

void CPrinterRCModeDraw::DrawBitmap(const CBitmap& bitmap, const CRect& rect, const CString& name) {
    if (!IsPictureOnPlate(bitmap))
        return;
    CPrinterDevice&    device = GetDevice();
    // Bitmap pixels are mapped into rect first and then to the device: 300 pixels in a rect 600
    // wide get a factor of 2 before the transform.
    const T2DLtGeneral toDevice =
        T2DLtGeneral(rect, CRect(CPoint(), bitmap.Size())) + context.GetCurrentTransform();

    if (device.GetUseOPI()) {
        T2DPolyPolygon placement(rect), crop = *context.GetClipArea();
        placement.Transform(context.GetCurrentTransform());
        crop.Transform(context.GetWorldTransform().GetInverse());
        // The device is offered the picture even when boxes are shown, but its success then does
        // not end the method, and the box is drawn as well.
        if (device.OPIBitmap(&bitmap, rect, name, &placement, &crop) && !context.ShowsPictureBoxes())
            return;
    }
    if (context.ShowsPictureBoxes()) {
        context.DrawPictureBox(rect, name, true);
        return;
    }

    const CGDIBrush& brush = *context.CurrentBrush();
    const bool       holes = bitmap.IsTransparent() || IsKeyed();
    // Pixels go out unrendered only if nothing here would change them and the picture lies
    // upright. A quarter turn fails because m11 is 0, a mirrored picture because m11 or m22 is
    // negative.
    const bool       asItIs =
        !holes && !brush.IsTransparent() && brush.GetFill()->GetShade() == 0 && !context.CurrentDrawMode() &&
        !context.CurrentReColour() && !context.CurrentImageAdjustments() && context.CurrentShade() == 0 &&
        !context.CurrentColourAttributes() && dynamic_cast<const CLtBitmap*>(&bitmap) && !bitmap.IsCMYK() &&
        !NeedsProfile(bitmap, RenderTreeDeviceSettings::ColourSpace::Rgb, context.GetColourTransform()) &&
        toDevice.m11 > std::abs(toDevice.m21) && toDevice.m22 > 0;
    if (asItIs)
        SendBitmap(bitmap, toDevice.ApplyToDRect(CRect(CPoint(), bitmap.Size())).Round());
    else
        DrawRendered(bitmap, toDevice, holes && OverlapsEarlier());
}

// With all that the context does to pictures, mirrored and turned as it lies on the paper
void CPrinterRCModeDraw::DrawRendered(const CBitmap& source, const T2DLtGeneral& toDevice, bool asStrips) {
    const CRect whole(CPoint(), source.Size());
    const CRect onDevice = toDevice.ApplyToDRect(whole).Round();
    if (onDevice.IsRectEmpty())
        return;

    const auto   sign   = [](double value) { return value < 0 ? -1. : 1.; };
    const bool   turned = std::abs(toDevice.m21) > std::abs(toDevice.m11);
    // Only directions are kept, each factor being 1 or -1, so the work bitmap starts at the
    // source's resolution. Turned, a 300 by 200 picture takes 200 by 300.
    T2DLtGeneral laid   = turned ? T2DLtGeneral(0, sign(toDevice.m12), 0, sign(toDevice.m21), 0, 0)
                                 : T2DLtScale(sign(toDevice.m11), sign(toDevice.m22));
    CSize        size   = laid.ApplyToMaxRect(whole).Size();
    if (asStrips) // finer ones would be lost
        size = CSize(std::min(size.cx, onDevice.Width()), std::min(size.cy, onDevice.Height()));
    // A mirrored axis puts 300 pixels at -300 to 0. This moves them to start at 0 and, for strips,
    // shrinks them to the size limited above.
    laid += T2DLtGeneral(CRect(CPoint(), size), laid.ApplyToMaxRect(whole));

    FlatteningRC<CAlphaBitmapRC> onNothing(context.CurrentDrawMode());
    FlatteningRC<CBitmapRC>      onPaper(context.CurrentDrawMode());
    // Only the chosen context is created and drawn on. The alpha one supplies the coverage that
    // strips and masks need.
    CBitmapRC&                   work = asStrips ? static_cast<CBitmapRC&>(onNothing) : onPaper;
    if (work.Create(size, CBitmapRC::Depth32)) {
        work.SetModesFrom(context);
        work.CloseInkPictureLog();
        work.SetDeviceSmoothDraw(false);
        work.SetViewTransform(laid);
        PushColourState(context, work);
        work.DrawBitmap(&source, whole);
        onNothing.BlendToWhite();
    }
    const auto printed = asStrips ? onNothing.Finish() : onPaper.Finish();
    // On failure the context is told and nothing goes to the device, so no half-drawn picture is
    // printed.
    if (work.HadError() || !printed) {
        context.OnError(RcError::DrawingFailed);
        return;
    }

    // The helper class is deduced from the member pointer, so one lambda serves both ways of
    // output.
    const auto send = [&]<class Helper>(void (Helper::*output)(const CBitmap*, BYTE)) {
        Helper helper(printed.get(), context.GetDeviceDC(), onDevice.left, onDevice.top, onDevice.Width(),
                      onDevice.Height(), CLtBitmap::PaintWithoutAlpha);
        (helper.*output)(onNothing.GetAlphaBitmap(), 0);
    };
    if (!asStrips)
        SendBitmap(*printed, onDevice);
    else if (context.GetStripTransparent())
        send(&CBitmapStripHelper::OutputIndexStrips);
    else
        send(&CBitmapMaskHelper::BuildIndexMask);
}

// No comment stands for this one, so its pixels go even while OPI is on.
void CPrinterRCModeDraw::SendBitmap(const CBitmap& bitmap, const CRect& onDevice) {
    CPrinterDevice&  device = GetDevice();
    const bool       opi    = device.GetUseOPI();
    // The guard puts back the value read above, so a device that had OPI off keeps it off.
    const AtScopeEnd restore([&] { device.SetUseOPI(opi); });
    device.SetUseOPI(false);
    device.DrawBitmap(&bitmap, onDevice);
}

} // namespace TovixGDI
