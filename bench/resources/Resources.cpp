// A photograph of 24 megapixels on its way into a document, onto pages and out of it, on one thread, beside
// programs that do the same. Both sides are measured in processor time, and a program's start is taken off.

#include "TovixGDI/Resources.h"

#include "TovixGDI/Devices.h"
#include "TovixGDI/Fills.h"
#include "TovixGDI/RenderTargets.h"
#include "bench/support/Programs.h"
#include "platform/pixels/PixelServices.h"
#include "tests/support/Filters.h"
#include "tests/support/Pixels.h"

#include <cairo.h>

using namespace TovixGDI;
using bench::Peer;
using Kernel::CPtr;
using Pictures = std::vector<CPtr<DocResource>>;

namespace {

// The cast is unchecked, so the name must belong to a file that imports as a bitmap. Each level
// halves both sides: level 3 turns 6000 x 4000 into 750 x 500.
CPtr<BitmapResource> Link(FilterManager& filters, const CString& name, int level) {
    const auto picture = boost::static_pointer_cast<BitmapResource>(filters.Import(nullptr, name, false));
    picture->SetSubSamplingIndex(level, true, true, false);
    return picture;
}

bool Save(const Pictures& pictures) {
    TCCompressionArchive zip;
    const auto           session = TCClassPropertySession::Create();
    // The session gets a plain pointer to the archive, which is therefore declared first and
    // destroyed last.
    session->SetMarshall(&zip);
    std::filesystem::remove("ours.zip");
    // The chain stops at the first step that fails, and the file is written only after the list
    // and its XML are in the archive. Open looks for the same two names, "document" and
    // "pictures".
    return zip.NewArchive() && CP_SaveList(session->CreateProperty("document"), "pictures", pictures) &&
           session->XMLSaveAllUsedForksToArchive() && zip.SaveArchive(u"ours.zip");
}

Pictures Open(TCCloakroom* cloakroom) {
    TCCompressionArchive zip;
    const auto           session = TCClassPropertySession::Create();
    Pictures             pictures;
    session->SetMarshall(&zip);
    session->cloakroom = cloakroom;
    // Unlike Save, which answers false, this throws, so a failed opening cannot be timed as a
    // quick one.
    if (!zip.OpenArchive(u"ours.zip") || !session->XMLLoadAllForksFromArchive() ||
        !CP_LoadList(session->GetFork("document", false), "pictures", pictures) ||
        !pictures.back()->HasOriginal())
        throw std::runtime_error("not opened");
    return pictures;
}

// The photographs of an opened document lie on the disk.
void MeasurePeakMemory() {
    // Reads ours.zip, so a Save must have come before.
    const Pictures pictures = Open(new TCCloakroom);
    // This first answer is dropped; the one taken right after it is the base from which the peak
    // of Save is counted.
    bench::TakePeakMemory();
    const int before = bench::TakePeakMemory();
    if (!Save(pictures))
        throw std::runtime_error("not saved");
    std::printf("Saving %zu photographs of %.1f MB takes another %d MB of memory (goal: one photograph)\n",
                pictures.size(), double(pictures[0]->GetDataSize()) / 1e6, bench::TakePeakMemory() - before);
}

// Two pages of five photographs, turned to and fro, with a budget that holds four at their own size
void MeasurePages(FilterManager& filters) {
    // Both settings are global and are not put back, so the measurements that follow in main run
    // under them too.
    BitmapResource::s_bSupportMicroCache = true;
    // At 3 bytes a pixel a photograph takes 72 MB: four come to 288 MB and fit, while a page of
    // five needs 360.
    MemoryManager::GetInstance().SetBudget(300'000'000);
    std::vector<CPtr<BitmapResource>> photos;
    for (int i = 0; i < 10; ++i)
        photos.push_back(Link(filters, Format(u"photos/%d.jpg", i), 3));
    CBitmapRC page;
    page.Create(CSize(1000, 800), CBitmapRC::Depth32);
    const auto turn = [&](int level) {
        return bench::Time<bench::ProcessorClock>([&] {
            for (int i = 0; i < 10; ++i) {
                // Pictures 0 and 5 each begin a new page.
                if (i % 5 == 0)
                    page.Clear(0xFFFFFFFF);
                photos[i]->SetSubSamplingIndex(level, true, true, false);
                // Two columns and three rows: picture 9 is fifth on its page and goes to 0, 520,
                // ending at 770 of 800.
                page.DrawBitmapResource(photos[i].get(),
                                        CRect(CPoint(i % 5 % 2 * 450, i % 5 / 2 * 260), CSize(400, 250)));
            }
        });
    };
    // Level 3 is 750 x 500, still larger than the 400 x 250 on the page, so both levels are drawn
    // reduced.
    const double shown = turn(3);
    bench::Report("Turning two pages of photographs (goal x12)", shown, "at their own size", turn(0));
}

// Fifty, on A4 at 300 dpi
void MeasureCopies(const BitmapResource& photo) {
    constexpr CSize paper(2480, 3508);
    const auto      time = [](auto draw) {
        return bench::Time<bench::ProcessorClock>([&] {
            // Five columns and ten rows: the last copy starts at 1920, 3060 and ends at 2370,
            // 3360, inside the paper.
            for (int i = 0; i < 50; ++i)
                draw(CRect(CPoint(i % 5 * 480, i / 5 * 340), CSize(450, 300)));
        });
    };

    const CSize   size = photo.GetSize();
    // cairo gets a generated photograph of the same size, not the decoded file. Its surface
    // borrows these pixels, so it is destroyed before they go.
    CMemoryBitmap pixels(size.cx, size.cy, 32, Kernel::ColourOrder::Bgr);
    Kernel::CopyPixels(pixels, test::Photograph(size.cx, size.cy));
    cairo_surface_t* const picture = cairo_image_surface_create_for_data(pixels.GetBits(), CAIRO_FORMAT_RGB24,
                                                                         size.cx, size.cy, 4 * size.cx);
    cairo_surface_t* const surface = cairo_image_surface_create(CAIRO_FORMAT_RGB24, paper.cx, paper.cy);
    cairo_t* const         cairo   = cairo_create(surface);
    const double           theirs  = time([&](const CRect& place) {
        // Without saving and restoring, each copy would be shifted and scaled on top of the one
        // before.
        cairo_save(cairo);
        cairo_translate(cairo, place.left, place.top);
        cairo_scale(cairo, double(place.Width()) / size.cx, double(place.Height()) / size.cy);
        cairo_set_source_surface(cairo, picture, 0, 0);
        cairo_paint(cairo);
        cairo_restore(cairo);
    });
    cairo_destroy(cairo);
    cairo_surface_destroy(surface);
    cairo_surface_destroy(picture);

    const auto report = [&](const char* what, auto draw) {
        bench::Report(what, time(draw), "cairo", theirs);
    };
    CBitmapRC context;
    context.Create(paper, CBitmapRC::Depth32);
    // One drawing call serves three reports; only the state of the context changes between them,
    // so their order matters.
    const auto onContext = [&](const CRect& place) { context.DrawBitmapResource(&photo, place); };
    report("Fifty copies of a photograph on a context", onContext);
    context.SetAllowFastBitmapBlend(true);
    report("    with SetAllowFastBitmapBlend", onContext);
    // Switched off again so that the next report differs from the first by its filter alone.
    context.SetAllowFastBitmapBlend(false);
    context.SetResampleFilter(FilterType::Triangle);
    report("    averaged", onContext);

    BitmapRenderTarget target;
    target.Create(paper, BitmapRenderPixelFormat::Rgba, BitmapRenderBlendFormat::Opaque);
    // Begins and ends outside the timed part, so the work of EndDraw is not counted.
    target.BeginDraw();
    report("    on a target", [&](const CRect& place) {
        target.DrawBitmapResource(&photo, place, nullptr, RenderTargetBitmapQuality::Bilinear);
    });
    target.EndDraw();
}

void MeasureMembers() {
    const auto                     session = TCClassPropertySession::Create();
    // The same objects are stored twice, once under 30,000 names and once as a list, so only the
    // way of finding them differs. Building the names is part of the time by name.
    IClassProperty* const          named   = session->CreateProperty("named");
    IClassProperty* const          listed  = session->CreateProperty("listed");
    std::vector<CPtr<CFillLinear>> fills(30'000);
    const auto                     getName = [](size_t i) { return "fill" + std::to_string(i); };
    for (size_t i = 0; i < fills.size(); ++i) {
        fills[i] = Kernel::MakePtr<CFillLinear>();
        CP_SaveObject(named, getName(i).c_str(), fills[i]);
    }
    CP_SaveList(listed, "fills", fills);
    bench::Compare(
        "30,000 objects of a document by name",
        [&] {
        for (size_t i = 0; i < fills.size(); ++i)
            CP_LoadObject(named, getName(i).c_str(), fills[i]);
        },
        "as a list", [&] { CP_LoadList(listed, "fills", fills); });
}

} // namespace

int main() {
    // File names below are relative to the working folder. It is declared first and so outlives
    // the objects that may still use its files.
    const bench::WorkingFolder folder;
    test::Filters              filters;
    CLtBitmap                  photo(CSize(6000, 4000), 24);
    Kernel::CopyPixels(photo, test::Photograph(6000, 4000));
    filters.Save(&photo, u"a.png");
    filters.Save(&photo, u"a.jpg", -1, 6);

    // The second command makes a picture of one pixel, so it costs little more than the start that
    // is to be taken off.
    const Peer vips{"vipsthumbnail", "vips black x.v 1 1"};
    const auto thumbnail = [](const std::string& name) {
        // 750 x 500 is what level 3 gives. One thread keeps the comparison even, and the .v format
        // spares vips from compressing its result.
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
        // Changing the level alters the object, so each run works on a copy and full stays at
        // level 0 for the clones below.
        BitmapResource copy(*full);
        copy.SetSubSamplingIndex(3, true, false, false);
        return copy.GetSize().cx == 750;
        },
        vips, thumbnail("a.jpg"));

    Pictures pictures;
    for (int i = 0; i < 20; ++i) {
        const auto picture = full->Clone();
        picture->ConvertToEmbedded();
        // Comes before the file is written, so the copies in photos differ as well. zip packs that
        // folder, and MeasurePages links its first ten files.
        picture->SetXmpTags({Format(u"photograph %d", i)}); // so that no two are equal
        picture->CopyResourceTo(Format(u"photos/%d.jpg", i));
        pictures.push_back(picture);
    }
    const std::string twenty = FormatA("twenty photographs of %.1f MB", pictures[0]->GetDataSize() / 1e6);
    const Peer        unzip{"unzip -t", "unzip -v"};
    // Goes before the openings, as it leaves the ours.zip that they and unzip read. zip only
    // stores, and its old archive is deleted first because zip would otherwise update it.
    Compare(
        "Saving " + twenty, [&] { return Save(pictures); }, Peer{"zip -0", "zip -v"},
        "rm -f theirs.zip; zip -0 -r theirs.zip photos");
    // unzip -t reads each entry and checks its sum without writing anything to disk.
    Compare(
        "Opening them", [&] { return !Open(nullptr).empty(); }, unzip, "unzip -t ours.zip");
    Compare(
        "Opening them into a cloakroom", [&] { return !Open(new TCCloakroom).empty(); }, unzip,
        "unzip -t ours.zip");
    MeasurePeakMemory();
    MeasurePages(filters);
    // Level 2 gives 1500 x 1000, so each copy of 450 x 300 is drawn at 0.3 of its size.
    MeasureCopies(*Link(filters, u"a.jpg", 2));
    MeasureMembers();
}
