#include "src/eps/EPSImport.h"

#include "platform/postscript/Interpreter.h"
#include "src/colour/ColourManager.h"
#include "src/eps/EPSDriver.h"
#include "src/eps/EpsStructure.h"
#include "src/metafile/MetafileFiles.h"

#include <algorithm>

namespace TovixGDI {

namespace {

// The box in points as whole pixels, as its picture information tells
CSize GetPageSize(const CRect& box, int dpi) {
    constexpr double pointsPerInch = 72;
    return {std::max(ToInt(box.Width() * dpi / pointsPerInch), 1),
            std::max(ToInt(box.Height() * dpi / pointsPerInch), 1)};
}

// A drawing ends with its marks, and by rules that cut a little of them. A picture shows the page.
void ShowPage(TMetaFile& document, CSize points, CSize pixels) {
    constexpr int unitsPerPixel = postscript::unitsPerPoint;
    document.GetRecords().SetTransform(
        T2DLtScale(double(pixels.cx) / points.cx, double(pixels.cy) / points.cy));
    document.GetRecords().SetBounds({0, -pixels.cy * unitsPerPixel, pixels.cx * unitsPerPixel, 0});
}

} // namespace

std::unique_ptr<TMetaFile> ImportEPS(std::span<const BYTE> file, const tagImportInfo* given,
                                     const Filter::RawData& profile) {
    const tagImportInfo wanted(given);
    const bool          inks = wanted.GetColourOrder() == Kernel::ColourOrder::Cmyk;
    EPSDriver           driver;
    driver.SetResolution(wanted.GetDpi());
    driver.SetCMYK(inks);
    if (const IColourManager* manager = wanted.GetColourManager())
        driver.CreateTransform(profile,
                               inks ? manager->GetWorkingCMYKProfile() : manager->GetWorkingRGBProfile());

    stPS_CONFIG       config{EPSDriver::Callback, &driver};
    std::vector<BYTE> storage;
    postscript::Interpret(EpsStructure(file).GetProgram(storage), config);
    std::unique_ptr<TMetaFile> document = driver.GetMetaFile();
    if (document)
        document->SetDataSize(DWORD(file.size()));
    return document;
}

std::unique_ptr<TMetaFile> ImportEPS(const CString& path, const tagImportInfo* wanted,
                                     const Filter::RawData& profile) {
    const auto file = IsPostScriptFile(path) ? Kernel::RefRawData::Load(path) : nullptr;
    return file ? ImportEPS(file->GetBytes(), wanted, profile) : nullptr;
}

Kernel::CPtr<CBitmap> ImportEPSAsBitmap(std::span<const BYTE> file, const tagImportInfo* given,
                                        const Filter::RawData& profile) {
    constexpr CSize     largest(3072, 3072);
    const tagImportInfo wanted(given);
    const auto          document = ImportEPS(file, &wanted, profile);
    if (!document)
        return nullptr;
    const int   dpi     = wanted.GetDpi().cx;
    const auto  page    = EpsStructure(file).FindBoundingBox(EpsStructure::Search::WholeFile);
    const bool  isPage  = page && !page->IsRectEmpty();
    const CSize natural = isPage ? GetPageSize(*page, dpi) : document->GetBBox(dpi).Size();
    CSize       size(std::max(natural.cx, 1), std::max(natural.cy, 1));
    ScaleSizeToFit(size, largest, false);
    if (isPage)
        ShowPage(*document, page->Size(), size);

    const auto bitmap = PlayTMetaFileToBitmap(document.get(), size, wanted.GetColourOrder(), false, true);
    const int  longer = std::max({natural.cx, natural.cy, largest.cx});
    const int  shown  = std::max(MulDiv(dpi, largest.cx, longer), 1);
    if (bitmap)
        bitmap->SetResolution(shown, shown);
    return bitmap;
}

Kernel::CPtr<CBitmap> ImportEPS(const CString& path, const tagImportInfo* wanted) {
    const auto file = IsPostScriptFile(path) ? Kernel::RefRawData::Load(path) : nullptr;
    return file ? ImportEPSAsBitmap(file->GetBytes(), wanted, nullptr) : nullptr;
}

} // namespace TovixGDI
