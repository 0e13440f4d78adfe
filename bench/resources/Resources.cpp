// A photograph of 24 megapixels on its way into a document and out of it, on one thread, beside programs that
// do the same. Both sides are measured in processor time, and a program's start is taken off.

#include "TovixGDI/Resources.h"

#include "bench/support/Programs.h"
#include "platform/pixels/PixelServices.h"
#include "tests/support/Filters.h"
#include "tests/support/Pixels.h"

using namespace TovixGDI;
using bench::Peer;
using Kernel::CPtr;
using Pictures = std::vector<CPtr<DocResource>>;

namespace {

CPtr<BitmapResource> Link(FilterManager& filters, const CString& name, int level) {
    const auto picture = boost::static_pointer_cast<BitmapResource>(filters.Import(nullptr, name, false));
    picture->SetSubSamplingIndex(level, true, true, false);
    return picture;
}

bool Save(const Pictures& pictures) {
    TCCompressionArchive zip;
    const auto           session = TCClassPropertySession::Create();
    session->SetMarshall(&zip);
    std::filesystem::remove("ours.zip");
    return zip.NewArchive() && CP_SaveList(session->CreateProperty("document"), "pictures", pictures) &&
           session->XMLSaveAllUsedForksToArchive() && zip.SaveArchive(u"ours.zip");
}

bool Open(TCCloakroom* cloakroom) {
    TCCompressionArchive zip;
    const auto           session = TCClassPropertySession::Create();
    Pictures             pictures;
    session->SetMarshall(&zip);
    session->cloakroom = cloakroom;
    return zip.OpenArchive(u"ours.zip") && session->XMLLoadAllForksFromArchive() &&
           CP_LoadList(session->GetFork("document", false), "pictures", pictures) &&
           pictures.back()->HasOriginal();
}

} // namespace

int main() {
    const bench::WorkingFolder folder;
    test::Filters              filters;
    CLtBitmap                  photo(CSize(6000, 4000), 24);
    Kernel::CopyPixels(photo, test::Photograph(6000, 4000));
    filters.Save(&photo, u"a.png");
    filters.Save(&photo, u"a.jpg", -1, 6);

    const Peer vips{"vipsthumbnail", "vips black x.v 1 1"};
    const auto thumbnail = [](const std::string& name) {
        return "vipsthumbnail --vips-concurrency=1 " + name + " -s 750x500 -o small.v";
    };
    for (const std::string name : {"a.jpg", "a.png"})
        Compare(
            "Import, and level 3 of " + name, [&] { return Link(filters, FromUtf8(name), 3)->IsAllocated(); },
            vips, thumbnail(name));

    const auto full = Link(filters, u"a.jpg", 0);
    Compare(
        "From level 0 to 3 (goal: x6.7)",
        [&] {
        BitmapResource copy(*full);
        copy.SetSubSamplingIndex(3, true, false, false);
        return copy.GetSize().cx == 750;
        },
        vips, thumbnail("a.jpg"));

    Pictures pictures;
    for (int i = 0; i < 20; ++i) {
        const auto picture = full->Clone();
        picture->ConvertToEmbedded();
        picture->SetXmpTags({Format(u"photograph %d", i)}); // so that no two are equal
        picture->CopyResourceTo(Format(u"photos/%d.jpg", i));
        pictures.push_back(picture);
    }
    const std::string twenty = FormatA("twenty photographs of %.1f MB", pictures[0]->GetDataSize() / 1e6);
    const Peer        unzip{"unzip -t", "unzip -v"};
    Compare(
        "Saving " + twenty, [&] { return Save(pictures); }, Peer{"zip -0", "zip -v"},
        "rm -f theirs.zip; zip -0 -r theirs.zip photos");
    Compare(
        "Opening them", [&] { return Open(nullptr); }, unzip, "unzip -t ours.zip");
    Compare(
        "Opening them into a cloakroom", [&] { return Open(new TCCloakroom); }, unzip, "unzip -t ours.zip");
}
