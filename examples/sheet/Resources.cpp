// Pictures of a document that has been saved, moved and opened again

#include "Landscape.h"
#include "Panels.h"
#include "Published.h"

#include <TovixGDI/Resources.h>

#include <filesystem>

namespace sheet {
namespace {

using Pictures = std::vector<CPtr<BitmapResource>>;

struct Folder {
    Folder() { Require(mkdtemp(path.data()), "no temporary folder"); }
    ~Folder() { std::filesystem::remove_all(path); }

    CString operator/(const char* name) const { return FromUtf8(path + '/' + name); }

    std::string path = std::filesystem::temp_directory_path() / "sheet-XXXXXX";
};

void Save(const Pictures& pictures, const CString& path) {
    TCCompressionArchive zip;
    const auto           session = TCClassPropertySession::Create();
    session->SetMarshall(&zip);
    session->relativePath = TCFileName(path).GetPath();
    Require(zip.NewArchive() && CP_SaveList(session->CreateProperty("document"), "pictures", pictures) &&
                session->XMLSaveAllUsedForksToArchive() && zip.SaveArchive(path),
            "could not save a document");
}

Pictures Open(const CString& path) {
    TCCompressionArchive zip;
    const auto           session = TCClassPropertySession::Create();
    Pictures             pictures;
    session->SetMarshall(&zip);
    session->documentPath = path;
    Require(zip.OpenArchive(path) && session->XMLLoadAllForksFromArchive() &&
                CP_LoadList(session->GetFork("document", true), "pictures", pictures),
            "could not open a document");
    return pictures;
}

Pictures MakeDocument(CSize size) {
    FilterManager& filters = PublishFilters();
    const Folder   folder;
    const auto     import = [&](const char* name, CSize pixels, bool embed) {
        filters.Save(MakeLandscape(pixels).get(), folder / name);
        const auto picture =
            boost::dynamic_pointer_cast<BitmapResource>(filters.Import(nullptr, folder / name, embed));
        Require(picture != nullptr, std::string("could not import ") + name);
        return picture;
    };
    const Pictures placed = {import("old/pictures/lake.jpg", size, false),
                             import("gone/lake.png", size, true),
                             import("gone/side.png", {size.cy, size.cx}, true),
                             import("gone/small.png", size, true), import("gone/holiday.jpg", size, false)};
    placed[2]->ExifRotateRight();
    Save(placed, folder / "old/document.zip");
    std::filesystem::remove_all(folder.path + "/gone");
    std::filesystem::rename(folder.path + "/old", folder.path + "/new");

    const Pictures opened = Open(folder / "new/document.zip");
    opened[3]->SetSubSamplingIndex(3, true, true, false);
    for (const auto& picture : opened) // while the folder is there
        picture->GetBitmap(true);
    return opened;
}

} // namespace

void DrawResources(CRenderContext& page, const CRect& area) {
    const CRect body =
        DrawHeading(page, area, u"Document resources",
                    u"Saved in a document, whose folder was then moved; loaded when they are asked for");
    const auto      cells  = Split(body, 5, 1, 14 * pixel);
    const Pictures& opened = Once(area, [&] { return MakeDocument(InPixels(AboveCaption(cells[0]))); });

    const CString captions[] = {u"Linked, and found again", u"Embedded; its file has gone",
                                u"Turned, in the same bytes", u"Reduced, as when memory is short",
                                u"Linked to a file that has gone"};
    for (size_t i = 0; i < opened.size(); ++i) {
        const CRect place = DrawCaption(page, cells[i], captions[i]);
        if (i == 3) // as a resource it would be drawn whole where the page is to last
            page.DrawBitmap(opened[i]->GetBitmap(true).get(), place);
        else
            page.DrawBitmapResource(opened[i].get(), place);
        Require(opened[i]->IsAllocated() == (i < 4), "wrong: " + ToUtf8(captions[i]));
    }
}

} // namespace sheet
