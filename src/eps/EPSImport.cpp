/*
 * Turns the bytes of an EPS or PostScript file into a drawing or a bitmap. MakeDrawing sets up an
 * EPSDriver, lets the interpreter run the program that EpsStructure finds, and takes the finished
 * metafile from the driver; MakeBitmap scales that drawing to whole pixels and plays it. The
 * public functions differ in the colour spaces and the profile they pass on. Those that take a
 * path go through ImportFile, which loads the bytes and reports a refusal. A null drawing passes
 * through as a null bitmap.
 */
#include "src/eps/EPSImport.h"

#include "platform/postscript/Interpreter.h"
#include "src/colour/ColourManager.h"
#include "src/colour/ColourProfile.h"
#include "src/eps/EPSDriver.h"
#include "src/eps/EpsStructure.h"
#include "src/filters/Refusal.h"
#include "src/metafile/MetafileFiles.h"

#include <algorithm>
#include <optional>

namespace TovixGDI {

namespace {

// Whole ones, as the picture information tells
CSize InPixels(CSize points, int dpi) {
    // A side of 595 points at 96 dpi gives 595 * 96 / 72 = 793.33, hence 793 pixels. Tiny sides
    // are raised to 1.
    constexpr double pointsPerInch = 72;
    return {std::max(ToInt(points.cx * dpi / pointsPerInch), 1),
            std::max(ToInt(points.cy * dpi / pointsPerInch), 1)};
}

// A page has its lower left corner at the origin.
CRect GetPageBox(CSize size) {
    // y runs downwards, so the page lies above the origin: its top is minus the height and its
    // bottom is 0.
    constexpr double unitsPerPoint = TovixPostScript::unitsPerPoint;
    return {0, ToInt(-size.cy * unitsPerPoint), ToInt(size.cx * unitsPerPoint), 0};
}

// An empty box counts as none, and the callers then keep to the drawing's own bounds.
std::optional<CSize> FindPageSize(std::span<const BYTE> file) {
    const auto box = EpsStructure(file).FindBoundingBox(EpsStructure::Search::WholeFile);
    return box && !box->IsRectEmpty() ? std::optional(box->Size()) : std::nullopt;
}

constexpr const char* noPostScript = "it is no PostScript";

std::string WhyNothing(std::span<const BYTE> file) {
    const bool isPostScript = !TovixPostScript::FindProgram(EpsStructure(file).postscript).empty();
    return file.empty() ? "it is empty" : isPostScript ? PictureRequest::noPicture : noPostScript;
}

// What import(bytes) makes of the file, whose name the log then tells
template <class Import>
auto ImportFile(const CString& path, Import import) {
    const PictureRequest request(path);
    // The head is checked before loading, so a large file of another kind is not read whole.
    const auto           file    = IsPostScriptFile(path) ? Kernel::RefRawData::Load(path) : nullptr;
    auto                 picture = file ? import(file->GetBytes()) : nullptr;
    if (!picture)
        request.RefuseContent(path, file ? WhyNothing(file->GetBytes()) : noPostScript);
    return picture;
}

// But for the model that the file's profile is of. Ghostscript draws nothing where a profile, of a scanner
// say, leads only one way.
PSDVSPACES GetWorkingSpaces(const IColourManager* manager, const Filter::RawData& profile) {
    if (!manager)
        return {};
    const auto leads = [](const HPROFILE& from, const HPROFILE& to) {
        return TovixICM::Make(from, to, nullptr, LCS_GM_GRAPHICS, NORMAL_MODE | USE_RELATIVE_COLORIMETRIC);
    };
    const HPROFILE srgb = TovixICM::Srgb();
    PSDVSPACES     spaces;
    // The file's profile comes last, so that it overwrites the manager's space of the same model:
    // a CMYK profile replaces inks and leaves rgb. If it does not lead both ways, the manager's
    // space remains.
    for (const HPROFILE& space : {manager->GetWorkingRGBProfile(), manager->GetWorkingCMYKProfile(),
                                  profile ? CColourProfile::OpenProfile(profile) : nullptr}) {
        const DWORD model = TovixICM::Space(space);
        const bool  isRgb = model == TovixICM::Signature("RGB ");
        const bool  leadsBothWays =
            TovixICM::HaveSameBytes(space, srgb) || (leads(space, srgb) && leads(srgb, space));
        if ((isRgb || model == TovixICM::Signature("CMYK")) && leadsBothWays)
            (isRgb ? spaces.rgb : spaces.inks) = space;
    }
    return spaces;
}

std::unique_ptr<TMetaFile> MakeDrawing(std::span<const BYTE> file, const tagImportInfo& wanted,
                                       const Filter::RawData& profile, const PSDVSPACES& spaces) {
    const PictureRequest request;
    const bool           inks = wanted.GetColourOrder() == Kernel::ColourOrder::Cmyk;
    EPSDriver            driver;
    driver.SetResolution(wanted.GetDpi());
    driver.SetCMYK(inks);
    const IColourManager* const manager = wanted.GetColourManager();
    // The profile must be of the model asked for. With an RGB profile and inks wanted no transform
    // is made, and the driver leaves the colours as they are.
    if (manager && profile &&
        TovixICM::Space(CColourProfile::OpenProfile(profile)) == TovixICM::Signature(inks ? "CMYK" : "RGB "))
        driver.CreateTransform(profile,
                               inks ? manager->GetWorkingCMYKProfile() : manager->GetWorkingRGBProfile());

    const EpsStructure structure(file);
    stPS_CONFIG        config{EPSDriver::Callback, &driver, structure.isCut, spaces};
    // GetProgram may answer with a view into storage, so this has to live until Interpret has
    // returned.
    std::vector<BYTE>  storage;
    TovixPostScript::Interpret(structure.GetProgram(storage), config);
    std::unique_ptr<TMetaFile> document = driver.GetMetaFile();
    if (!document)
        return request.Refuse({}, WhyNothing(file));
    document->SetDataSize(DWORD(file.size()));
    return document;
}

// Of what MakeDrawing has drawn
Kernel::CPtr<CBitmap> MakeBitmap(std::unique_ptr<TMetaFile> document, std::span<const BYTE> file,
                                 const tagImportInfo& wanted) {
    constexpr CSize largest(3072, 3072);
    if (!document)
        return nullptr;
    const int   dpi     = wanted.GetDpi().cx;
    const auto  page    = FindPageSize(file);
    const CSize natural = page ? InPixels(*page, dpi) : document->GetBBox(dpi).Size();
    CSize       size(std::max(natural.cx, 1), std::max(natural.cy, 1));
    ScaleSizeToFit(size, largest, false);
    if (page) { // which is a whole number of pixels now
        // Pixels were rounded, so each axis gets its own scale: 100 points at 96 dpi become 133
        // pixels and a factor of 1.33. The bounds then count pixels as if they were points, which
        // has to match this transform.
        document->GetRecords().SetTransform(
            T2DLtScale(double(size.cx) / page->cx, double(size.cy) / page->cy));
        document->GetRecords().SetBounds(GetPageBox(size));
    }

    const auto bitmap = PlayTMetaFileToBitmap(document.get(), size, wanted.GetColourOrder(), false, true);
    // The resolution falls with the size, so that the printed size is kept. For 5100 by 6600
    // pixels at 600 dpi, longer is 6600 and shown is 600 * 3072 / 6600 = 279. If both sides fit,
    // longer is 3072 and the dpi stays.
    const int  longer = std::max({natural.cx, natural.cy, largest.cx});
    const int  shown  = std::max(MulDiv(dpi, largest.cx, longer), 1);
    if (bitmap)
        bitmap->SetResolution(shown, shown);
    return bitmap;
}

} // namespace

std::unique_ptr<TMetaFile> ImportEPS(std::span<const BYTE> file, const tagImportInfo* given,
                                     const Filter::RawData& profile) {
    const tagImportInfo wanted(given);
    return MakeDrawing(file, wanted, profile, GetWorkingSpaces(wanted.GetColourManager(), profile));
}

std::unique_ptr<TMetaFile> ImportEPS(const CString& path, const tagImportInfo* wanted,
                                     const Filter::RawData& profile) {
    return ImportFile(path, [&](std::span<const BYTE> file) { return ImportEPS(file, wanted, profile); });
}

Kernel::CPtr<CBitmap> ImportEPSAsBitmap(std::span<const BYTE> file, const tagImportInfo* given,
                                        const Filter::RawData& profile) {
    // The bytes go along a second time because MakeBitmap reads the page box from them.
    return MakeBitmap(ImportEPS(file, given, profile), file, tagImportInfo(given));
}

// Without a usable box the drawing keeps the bounds it had.
void FitPage(TMetaFile& drawing, std::span<const BYTE> file) {
    if (const auto page = FindPageSize(file))
        drawing.GetRecords().SetBounds(GetPageBox(*page));
}

PSDVSPACES GetSrgbAndWorkingInks(const IColourManager* manager) {
    return {nullptr, GetWorkingSpaces(manager, nullptr).inks};
}

Kernel::CPtr<CBitmap> ImportEPSAsSrgbBitmap(std::span<const BYTE> file, const tagImportInfo* given) {
    const tagImportInfo wanted(given);
    const PSDVSPACES    spaces = GetSrgbAndWorkingInks(wanted.GetColourManager());
    // With a null profile MakeDrawing gives the driver no colour transform, so the conversion is
    // left to the caller.
    return MakeBitmap(MakeDrawing(file, wanted, nullptr, spaces), file, wanted);
}

Kernel::CPtr<CBitmap> ImportEPS(const CString& path, const tagImportInfo* wanted) {
    return ImportFile(path,
                      [&](std::span<const BYTE> file) { return ImportEPSAsBitmap(file, wanted, nullptr); });
}

} // namespace TovixGDI
