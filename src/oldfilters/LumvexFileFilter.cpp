/*
 * Imports a photo editor's document as one picture: the file is embedded in a resource, whose
 * bitmap is packed as a DIB and given to a CLumvexBitmap.
 */
#include "src/oldfilters/LumvexFileFilter.h"

#include "src/photoeditor/LumvexResource.h"
#include "src/winmetafile/DiBitmap.h"

namespace TovixGDI {

int CFileFilterLumvex::FileImport(const CString& path, Imported& imported, TCProgress*, const int*) {
    if (path.empty())
        return FileFilterResult::FileMissing;
    LumvexResource document(nullptr, false);
    if (!document.EmbedFile(path))
        return document.GetUserCancelled() ? FileFilterResult::Abandoned : FileFilterResult::Failed;

    const auto    bitmap  = document.GetLtBitmap();
    const HGLOBAL packed  = bitmap ? bitmap->CreateAsDib() : nullptr;
    auto          picture = std::make_unique<CLumvexBitmap>();
    if (!packed || !picture->FromHGlobal(packed, false)) {
        // GlobalFree ignores null, so a missing bitmap and a refused DIB can share this path.
        GlobalFree(packed);
        return FileFilterResult::Failed;
    }
    picture->SetOriginalFilename(path);
    imported = std::move(picture);
    return FileFilterResult::Done;
}

} // namespace TovixGDI
