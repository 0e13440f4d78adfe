#pragma once

#include "src/composite/CompositeRC.h"
#include "src/pdf/PDFDevice.h"

namespace TovixGDI {

// Draws one page of a document that the host has opened. The host also begins and ends the page, and catches
// the CPDFException that any call may throw.
//
//     PDF_begin_page_ext(handle, 595, 842, "");
//     CPdfRC context;
//     context.SetPDFSettings(&settings);
//     context.Create(CRect(0, 0, 595000, 842000), handle);
//     context.Render(&page);
//     PDF_end_page_ext(handle, "");
//
// Ask HadError after each page: the next one forgets it. For an output in inks the colour order is Cmyk. If a
// context outlives its document, call Destroy before that ends, also if it is to draw the next one. That
// forgets what was pushed.
//
// Text stays text where it has a line of a kind that PDF lacks, one beside its letters for example. Its font
// is embedded then, and that line lies over all letters; elsewhere each letter lies over the line of the one
// before.
class CPdfRC : public CCompositeRC {
public:
    explicit CPdfRC(RC_ColourOrder = RC_ColourOrder::Bgr);
    ~CPdfRC() override;

    bool Create(const CRect& page, PDF_s*); // (0, 0, width, height); SetViewTransform chooses what it shows
    bool Create(std::unique_ptr<CDevice>) override; // false unless it is a CPDFDevice

    CPDFDevice*        GetPDFDevice() { return static_cast<CPDFDevice*>(GetDevice()); } // null before Create
    const CPDFDevice*  GetPDFDevice() const { return static_cast<const CPDFDevice*>(GetDevice()); }
    void               SetPDFSettings(const CompositeSettings*) override;
    const PDFSettings* GetPDFSettings() const;

    // Null: the document's, which CPDFDevice::SetColourManager has given it
    void SetColourTransform(const CGDIColourTransform*) override;

    void SetPageRect(const CRect& rect) { SetDeviceClipRect(rect); }

    double       GetDeviceDpi() const override { return 72000; }
    T2DLtGeneral GetRasterTransform() const override;
    RC_PicMode   SetPicMode(RC_PicMode) override; // metafiles are never played whole
    void         Render(CRenderer*) override;
    void         Reset() override;

    // Where the file's version has no layers, a hidden one is left out, and this is true for it and for those
    // within it: end them as any other. False: what follows is shown as if there were no layer.
    bool BeginLayer(const CString& name, bool visible, bool) override;
    bool EndLayer() override;
    bool DrawObject() const override;

    // It is called whenever drawing asks whether to stop, so at least once for each object.
    void SetObjectCallback(void (*function)(void*), void* argument);
    bool AbortDraw() const override;

    // ---- As the device's, once it has been created

    void PDFScale(double x, double y) { Device().PDFScale(x, y); }
    void PDFTranslate(double x, double y) { Device().PDFTranslate(x, y); }
    void CreateVirtualFile(const CString& name, const void* bytes, size_t size) {
        Device().CreateVirtualFile(name, bytes, size);
    }

    void FormButton(CString name, CRect rect, CString list) { Device().FormButton(name, rect, list); }
    void FormCheckBox(CString name, CRect rect, CString list) { Device().FormCheckBox(name, rect, list); }
    void FormRadioButton(CString name, CRect rect, CString list) {
        Device().FormRadioButton(name, rect, list);
    }
    void FormListBox(CString name, CRect rect, CString list) { Device().FormListBox(name, rect, list); }
    void FormComboBox(CString name, CRect rect, CString list) { Device().FormComboBox(name, rect, list); }
    void FormTextField(CString name, CRect rect, CString list) { Device().FormTextField(name, rect, list); }
    void FormSignature(CString name, CRect rect, CString list) { Device().FormSignature(name, rect, list); }
    void FormGroupBox(CString name, CRect rect, CString list) { Device().FormGroupBox(name, rect, list); }
    void MovieAnnotation(CString name, CRect rect, CString list) {
        Device().MovieAnnotation(name, rect, list);
    }
    void ScreenAnnotation(CString name, CRect rect, CString list) {
        Device().ScreenAnnotation(name, rect, list);
    }
    void RichMediaAnnotation(CString name, CRect rect, CString list) {
        Device().RichMediaAnnotation(name, rect, list);
    }

    int FormLoadFont(CString name) { return Device().FormLoadFont(name); }
    int FormAction(CString type, CString list) { return Device().FormAction(type, list); }
    int CreateFormImageTemplate(CLtBitmap* bitmap, CRect rect) {
        return Device().CreateFormImageTemplate(bitmap, rect);
    }
    int CreateFormImageTemplate(CString name, CRect rect) {
        return Device().CreateFormImageTemplate(name, rect);
    }
    int FormImageTemplate(CString name, CRect rect) { return Device().FormImageTemplate(name, rect); }
    int CreateAnnotationPosterTemplate(CString name, CRect rect) {
        return Device().CreateAnnotationPosterTemplate(name, rect);
    }
    int AnnotationPosterTemplate(CString name, CRect rect) {
        return Device().AnnotationPosterTemplate(name, rect);
    }
    int CreateAnnotationPosterImage(CString name, CRect rect) {
        return Device().CreateAnnotationPosterImage(name, rect);
    }
    int AnnotationPosterImage(CString name, CRect rect) { return Device().AnnotationPosterImage(name, rect); }

protected:
    CRect GetShownArea() const override;
    bool  IsLayerOutOfSight(const CString& name, bool visible) const override;
    bool  CanStroke(const T2DPolyCurve&) const override;
    bool  PaintsInInks() const override;

private:
    CPDFDevice& Device(); // throws without one
    bool        LacksLayers() const;
    bool        IsLeftOut() const; // what is drawn now

    std::vector<std::pair<CString, bool>> openLayers; // their names, and whether they are visible

    std::unique_ptr<CDC> memoryDC; // for measuring text
    void (*callback)(void*) = nullptr;
    void* callbackArgument  = nullptr;
};

} // namespace TovixGDI
