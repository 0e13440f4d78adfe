#pragma once

#include "src/pdf/PdfRenderTreeDevice.h"
#include "src/rendertree/output/DeviceRenderTreeVisitor.h"

namespace TovixGDI {

// Writes render trees as the pages of a PDF device, which it borrows: BeginPage, Render and EndPage for each.
// A page that is abandoned leaves a warning with the device, and ends the later pages too: ask IsAborting.
class PDFRenderTreeVisitor : public DeviceRenderTreeVisitor {
public:
    // The device has its settings already, and the colour manager of the document, which serves all that the
    // visitor sends. It may come later through GetDevice().
    explicit PDFRenderTreeVisitor(CPDFDevice*);
    PDFRenderTreeVisitor(const PDFRenderTreeVisitor&)            = delete;
    PDFRenderTreeVisitor& operator=(const PDFRenderTreeVisitor&) = delete;
    ~PDFRenderTreeVisitor() override;

    // The page begins at 0 on the left; the device's PDFTranslate, in points, then chooses another part of
    // the tree.
    void BeginPage(const CRect& page, const CRect& trim,
                   const CRect& bleed); // an empty box is the one before it
    void Render(RenderTree*) override;
    void EndPage();

    void VisitLayer(const TreeNodeLayer*) override; // a hidden one is left out of files that have no layers
    void OnError(int code) override;

protected:
    bool ShowsHiddenLayers() const override { return false; }

private:
    CPDFDevice*         pdf;
    PdfRenderTreeDevice treeDevice;
};

} // namespace TovixGDI
