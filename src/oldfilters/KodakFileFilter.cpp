/*
 * Imports a Photo CD picture by letting the Photo CD library write it to a temporary BMP file and
 * reading that back. For a disc's overview the derived class first chooses an image, and the path
 * is changed to it.
 */
#include "src/oldfilters/KodakFileFilter.h"

#include "platform/common/Progress.h"
#include "platform/objects/FileName.h"
#include "src/winmetafile/DiBitmap.h"

namespace TovixGDI {

using namespace FileFilterResult;

// A total of 0 is ignored, which avoids dividing by it. Otherwise 3 of 12 gives 3 * 100 / 12 = 25
// per cent.
int CFileFilterKodak::OnProgress(int16_t done, int16_t total, void* progress) {
    if (total && progress)
        static_cast<TCProgress*>(progress)->SetPos(done * 100 / total);
    else if (total)
        SendProgress(done * 100 / total, 100);
    return 0;
}

int CFileFilterKodak::FileImport(const CString& given, Imported& imported, TCProgress* progress, const int*) {
    constexpr int allowance = 500000, largest = 5;

    CPhotoCDLib library;
    TCFileName  path = given;
    if (CompareNoCase(path.GetTitle(), u"Overview.pcd") == 0) {
        CString name;
        if (!ChooseOverviewImage(library, given, name))
            return Abandoned;
        // "IMG1.PCD" is looked for as "IMAGES/IMG1.PCD" beside the overview, and if that does not
        // exist, "images/img1.pcd" is taken.
        const CString folder = path.GetPath(), image = u"IMAGES/" + TCFileName(name).GetTitle();
        path =
            folder + (TCFileName(folder + image).Exists() ? image : MakeLower(image)); // as discs are mounted
    }

    PCDphotoHdl opened = nullptr;
    if (library.PCDopen(TCSafeAnsiFilenameRead(path).c_str(), &opened) != 0)
        return Failed;
    // Declared after the library, so the photo is closed before the library goes, on every return
    // from here on.
    const std::unique_ptr<PCDphotoRec, decltype(library.PCDclose)> photo(opened, library.PCDclose);
    library.PCDsetAllowance(allowance);
    library.PCDsetResolution(opened, largest);
    library.PCDsetFormat(opened, TovixPCD::blueGreenRed);
    library.PCDsetProgress(opened, OnProgress, progress);
    if (progress)
        progress->SetRange(0, 100, 1, false);
    else
        SendProgress(0, 100);

    const TCFileName temporary = TCFileName::GetNewTempFileName(u"bmp");
    int              result = library.PCDIexport(opened, nullptr, "BMP", ToUtf8(CString(temporary)).c_str());
    if (auto picture = std::make_unique<CDiBitmap>(); result == Done && picture->FromDisk(temporary))
        imported = std::move(picture);
    else if (result == Done)
        result = Failed;
    // Deleted whether or not the picture could be read back.
    temporary.DeleteFile();
    if (progress)
        progress->Complete();
    return result;
}

} // namespace TovixGDI
