/*
 * Fills an EPSData from the bytes or the path of an EPS file. EpsStructure takes the file apart,
 * the place of the PostScript is noted, and once a bounding box is found the preview is loaded as
 * well. Copies clone the previews instead of sharing them.
 */
#include "src/eps/EPSData.h"

#include "src/eps/EpsStructure.h"
#include "src/filters/FilterManager.h"

namespace TovixGDI {
namespace {

Kernel::CPtr<CLtBitmap> LoadTiff(std::span<const BYTE> file) {
    if (FilterManager* const filters = FilterManager::GetInstance())
        return filters->Load(file, 24, FormatId::Tiff, false, 0);
    // Without a filter manager the bitmap decodes the TIFF itself; failing to load or to convert
    // gives null.
    const auto bitmap = Kernel::MakePtr<CLtBitmap>();
    const bool loaded =
        bitmap->Create(Kernel::MakePtr<Kernel::RefRawData>(file.data(), file.size()), FormatId::Tiff);
    return loaded && bitmap->SetColourDepth(24) ? bitmap : nullptr;
}

} // namespace

void EPSData::Copy(const EPSData& other) {
    postscriptOffset = other.postscriptOffset;
    postscriptLength = other.postscriptLength;
    box              = other.box;
    // An invalid bitmap becomes a new empty one, so the copy is null only where the original is.
    bitmap           = !other.bitmap             ? nullptr
                       : other.bitmap->IsValid() ? other.bitmap->Clone()
                                                 : Kernel::MakePtr<CLtBitmap>();
    metafile.reset(other.metafile ? static_cast<CMetafile*>(other.metafile->Clone().release()) : nullptr);
}

bool EPSData::LoadPreview(const EpsStructure& file) {
    bitmap   = nullptr;
    metafile = nullptr;
    if (file.metafile.empty())
        bitmap = file.tiff.empty() ? nullptr : LoadTiff(file.tiff);
    else if (auto picture = std::make_unique<CMetafile>(); picture->FromMemory(file.metafile))
        metafile = std::move(picture);
    return bitmap || metafile;
}

bool EPSGetData(EPSData& data, std::span<const BYTE> bytes) {
    const EpsStructure file(bytes);
    data.postscriptOffset = file.postscriptOffset;
    data.postscriptLength = DWORD(file.postscript.size());

    const std::optional<CRect> box = file.FindBoundingBox(EpsStructure::Search::WholeFile);
    // Box and previews then keep their former values.
    if (!box)
        return false;
    data.box = *box;
    // The result is ignored, since a file without a preview still counts as read.
    data.LoadPreview(file);
    return true;
}

bool EPSGetData(EPSData& data, const CString& path) {
    const auto file = Kernel::RefRawData::Load(path);
    return file && EPSGetData(data, file->GetBytes());
}

} // namespace TovixGDI
