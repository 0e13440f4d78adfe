#include "src/eps/EPSImport.h"

#include "platform/postscript/Interpreter.h"
#include "src/colour/ColourManager.h"
#include "src/eps/EPSDriver.h"
#include "src/eps/EpsStructure.h"
#include "src/metafile/MetafileFiles.h"

#include <algorithm>

namespace TovixGDI {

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
    const CSize natural = document->GetBBox(dpi).Size();
    CSize       size(std::max(natural.cx, 1), std::max(natural.cy, 1));
    ScaleSizeToFit(size, largest, false);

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
