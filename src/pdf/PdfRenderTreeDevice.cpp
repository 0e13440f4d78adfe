#include "src/pdf/PdfRenderTreeDevice.h"

#include "src/attributes/Brush.h"
#include "src/attributes/Pen.h"
#include "src/attributes/Pictures.h"
#include "src/pdf/PDFDevice.h"
#include "src/rendertree/output/OutputColours.h"

#include <numeric>

namespace TovixGDI {

const RenderTreeDeviceSettings* PdfRenderTreeDevice::GetSettings() const {
    return pdf->CCompositeDevice::GetPDFSettings();
}

CRect PdfRenderTreeDevice::GetBleedBox() { return pdf->GetBleedBox(); }
CRect PdfRenderTreeDevice::GetShownArea() { return pdf->IsMoved() ? CRect() : pdf->GetCurrentPageSize(); }

bool PdfRenderTreeDevice::SupportsText(const CGDIFont* font, const CString& text, const CWordArray& glyphs,
                                       const T2DLtGeneral&) const {
    return MaySetText() && pdf->IsFontSupported(font, text, &glyphs);
}

void PdfRenderTreeDevice::CheckFontWarnings(const CGDIFont* font) const {
    if (MaySetText())
        pdf->CheckFontWarnings(font);
}

IPlateDevice* PdfRenderTreeDevice::GetPlateDevice() { return pdf->GetPlateDevice(); }
IOverprint*   PdfRenderTreeDevice::GetOverprint() { return pdf->GetOverprint(); }

void PdfRenderTreeDevice::CheckPaintWarnings(const CGDIBrush* brush, const CGDIPen* pen) {
    pdf->CheckPaintWarnings(brush, pen);
}

DevicePenBrushAction::Type PdfRenderTreeDevice::GetPenBrushAction(const CGDIBrush* brush, const CGDIPen* pen,
                                                                  bool closed, bool text) {
    return pdf->GetPenBrushAction(brush, pen, closed, text);
}

bool PdfRenderTreeDevice::CutsPictures() const { return MayClip(); }

DeviceBitmapAction::Type PdfRenderTreeDevice::GetBitmapAction(const CBitmap* bitmap, const CRect& rect,
                                                              const CGDIBrush* brush) {
    return pdf->GetBitmapAction(bitmap, rect, brush);
}

void PdfRenderTreeDevice::SetWorldTransform(const T2DLtGeneral& transform) {
    pdf->SetCurrentTransform(transform);
}
void PdfRenderTreeDevice::SetBrush(const CGDIBrush* brush) {
    const auto fill = brush ? PlaceStopsOfPage(*brush->GetFill()) : nullptr;
    placed          = fill ? Kernel::MakePtr<CGDIBrush>(fill.get(), brush->GetTransparency()) : nullptr;
    pdf->SetBrush(placed ? placed.get() : brush);
}
void PdfRenderTreeDevice::SetPen(const CGDIPen* pen) { pdf->SetPen(pen); }

void PdfRenderTreeDevice::SetPolyFillMode(RenderTargetFillMode::Type mode) {
    pdf->SetPolyFillMode(mode == RenderTargetFillMode::Winding ? WINDING : ALTERNATE);
}

void PdfRenderTreeDevice::SetColourManager(const IColourManager* manager) {
    RenderTreeDevice::SetColourManager(manager);
    pdf->SetColourManager(manager, true);
}

Kernel::CPtr<const CGDIColourTransform> PdfRenderTreeDevice::GetDocRgbTransform() const {
    return ForSurface(pdf->GetColourTransform(), false);
}

Kernel::CPtr<const CGDIColourTransform> PdfRenderTreeDevice::GetDocCmykTransform() const {
    return ForSurface(pdf->GetColourTransform(), true);
}

void PdfRenderTreeDevice::SetDrawMode(const CDrawMode* mode) {
    RenderTreeDevice::SetDrawMode(mode);
    pdf->SetDrawMode(mode);
}

void PdfRenderTreeDevice::OutputWarning(const CString& text) { pdf->OutputWarning(text); }

void PdfRenderTreeDevice::BeginDraw() { pdf->PaintPaper(); }

bool PdfRenderTreeDevice::MayClip() const { return !(GetSettings() && GetSettings()->noPolygonClipping); }

bool PdfRenderTreeDevice::PushPolyPolygonClip(const CPoint* points, const int* counts, int polygons) {
    if (!MayClip())
        return false;
    T2DArrayPoint mapped(points, std::accumulate(counts, counts + polygons, 0));
    mapped.Transform(pdf->GetCurrentTransform());
    pdf->PushClipArea(mapped.data(), counts, polygons);
    return true;
}

bool PdfRenderTreeDevice::PushPolyCurveClip(const T2DPolyCurve* curve) {
    if (!MayClip() || !curve)
        return false;
    T2DPolyCurve mapped = *curve;
    mapped.Transform(pdf->GetCurrentTransform());
    pdf->PushClipCurveArea(mapped, nullptr);
    return true;
}

bool PdfRenderTreeDevice::PopClip() {
    pdf->PopClipArea();
    return true;
}

bool PdfRenderTreeDevice::DrawTextW(const CGDIFont* font, const CPoint& origin, const CString& text,
                                    const CWordArray& glyphs, const CDWordArray& widths, bool ansi) {
    pdf->SetFont(font);
    return pdf->ProcessTextOut(origin, text, &glyphs, widths.empty() ? nullptr : &widths, {}, ansi);
}

bool PdfRenderTreeDevice::DrawPolyCurve(const T2DPolyCurve* curve) { return curve && pdf->PolyCurve(*curve); }

bool PdfRenderTreeDevice::DrawPolyPolygon(const CPoint* points, const int* counts, int polygons,
                                          bool closed) {
    return pdf->PolyPolygon(points, counts, polygons, closed);
}

bool PdfRenderTreeDevice::DrawBitmap(const CBitmap* bitmap, const CRect& rect,
                                     const IPictureResource* resource) {
    pdf->CheckBitmapWarnings(bitmap, resource ? resource->GetFileName() : TCFileName(), rect,
                             pdf->GetCurrentTransform());
    return pdf->DrawBitmap(bitmap, rect, pdf->GetCurrentTransform(), pdf->GetBrush(), resource);
}

void PdfRenderTreeDevice::SetDrawingText(bool on) {
    pdf->SetRCFlags(on ? pdf->GetRCFlags() | RC_Flags::Text : pdf->GetRCFlags() & ~RC_Flags::Text);
}

bool PdfRenderTreeDevice::BlendsPictures(Fill::BlendMode mode) const { return pdf->BlendsPictures(mode); }

bool PdfRenderTreeDevice::SetPictureBlendMode(Fill::BlendMode mode) { return pdf->SetPictureBlendMode(mode); }

void PdfRenderTreeDevice::SetSmoothPictures(bool smooth) { pdf->SetSmoothPictures(smooth); }

int PdfRenderTreeDevice::GetMostDpi() const { return pdf->GetMostDpi(); }

std::unique_ptr<BandedPicture> PdfRenderTreeDevice::StartPicture(CSize size, const CRect& rect) {
    return pdf->StartPicture(size, rect);
}

} // namespace TovixGDI
