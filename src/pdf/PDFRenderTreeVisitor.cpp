/*
 * Draws render trees on a borrowed PDF device through a second device wrapped round it, to which
 * the base class sends its output. Render chooses between CMYK and RGB before it walks the tree,
 * and EndPage reads that choice to name the colour space in which the page blends, so the two must
 * run in this order for each page.
 */
#include "src/pdf/PDFRenderTreeVisitor.h"

#include "platform/base/Resources.h"
#include "platform/base/TextIds.h"
#include "src/pdf/PDFDevice.h"
#include "src/rendertree/RenderTree.h"
#include "src/rendertree/output/OutputColours.h"

namespace TovixGDI {

using ColourSpace = RenderTreeDeviceSettings::ColourSpace;

PDFRenderTreeVisitor::PDFRenderTreeVisitor(CPDFDevice* device) : pdf(device), treeDevice(device) {
    SetDevice(&treeDevice);
    treeDevice.SetDrawMode(GetModeForColourSpace(GetSettings()->colourSpace));
}

PDFRenderTreeVisitor::~PDFRenderTreeVisitor() {
    // The base class outlives treeDevice during destruction, so it must let go of it here. The PDF
    // device lives on and loses the draw mode set for this visitor.
    SetDevice(nullptr);
    pdf->SetDrawMode(nullptr);
}

void PDFRenderTreeVisitor::BeginPage(const CRect& page, const CRect& trim, const CRect& bleed) {
    pdf->BeginPage(page);
    pdf->SetTrimBox(trim);
    pdf->SetBleedBox(bleed);
}

void PDFRenderTreeVisitor::Render(RenderTree* tree) {
    const ColourSpace space = GetSettings()->colourSpace;
    pdf->CheckPagePlace();
    pdf->CheckInks();
    pdf->SetFillUnclosedCurves(true);
    // A missing tree or root counts as RGB.
    if (space == ColourSpace::Native)
        pdf->SetIsCMYK(tree && tree->GetRoot() && tree->GetRoot()->IsCMYKPreferred());
    else // greys are those of light, so that a colour has the same one on every page
        pdf->SetIsCMYK(space != ColourSpace::Rgb && space != ColourSpace::Grayscale);
    DeviceRenderTreeVisitor::Render(tree);
}

void PDFRenderTreeVisitor::EndPage() {
    // Only pages that keep live transparency name a blending space.
    if (GetSettings()->GetTransparency() != RenderTreeDeviceSettings::Transparency::Alpha)
        pdf->EndPage();
    else if (GetSettings()->colourSpace == ColourSpace::Grayscale)
        pdf->EndPage("transparency=DeviceGray");
    else
        pdf->EndPage(pdf->IsCMYK() ? "transparency=DeviceCMYK" : "transparency=DeviceRGB");
}

void PDFRenderTreeVisitor::VisitLayer(const TreeNodeLayer* layer) {
    // Where the file has layers, a hidden one is still written, marked as not visible.
    if (!layer->IsVisible() && !pdf->HasLayers())
        return;
    const bool begun = pdf->BeginLayer(layer->GetName(), layer->IsVisible(), layer->GetSecondFlag());
    layer->NeedsBlendEraseGroup() ? OutputAsRaster(layer, false) : VisitChildren(layer);
    if (begun)
        pdf->EndLayer();
}

void PDFRenderTreeVisitor::OnError(int code) {
    DeviceRenderTreeVisitor::OnError(code);
    pdf->OutputWarning(LoadLocalisedString(TextId::PageAbandoned));
}

} // namespace TovixGDI
