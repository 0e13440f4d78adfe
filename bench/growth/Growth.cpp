// Catalogues and maps, beside others with a quarter as much in them. x0.25 is in proportion; where each thing
// is compared with all others, it is x0.06.
#include "bench/support/Programs.h"
#include "tests/support/Filters.h"

#include <TovixGDI/Codecs.h>
#include <TovixGDI/Devices.h>
#include <TovixGDI/Fills.h>
#include <TovixGDI/Geometry.h>
#include <TovixGDI/LineStyles.h>
#include <TovixGDI/Pdf.h>
#include <TovixGDI/RenderTrees.h>
#include <TovixGDI/Resources.h>

#include <cmath>
#include <numbers>

using namespace TovixGDI;
using Kernel::CPtr;

namespace {

// Raised by Measure for each job that grows too fast, and printed at the end of main.
int growing = 0; // jobs

// The nth of as many files as are asked for
CString GetPicture(int n) {
    const CString file = Format(u"%d.png", n);
    if (!std::filesystem::exists(ToUtf8(file))) {
        CLtBitmap bitmap(CSize(60, 40), 24);
        // The largest job asks for 20,000 files, and 19,999 * 77 still fits in 24 bits, so each
        // file has its own colour value.
        bitmap.Clear(n * 77);
        TovixIMG::LibPNG::Save(&bitmap, file);
    }
    return file;
}

// Fetches the first count pictures into the document in order. An entry is null if what was
// imported is no BitmapResource.
std::vector<CPtr<BitmapResource>> Import(CGDIResourceManager& document, int count, bool embed) {
    std::vector<CPtr<BitmapResource>> pictures;
    for (int i = 0; i < count; ++i)
        pictures.push_back(boost::dynamic_pointer_cast<BitmapResource>(
            FilterManager::GetInstance()->Import(&document, GetPicture(i), embed)));
    return pictures;
}

// The document is destroyed inside the job, so taking it down is measured as well.
void Embed(int count) {
    CGDIResourceManager document;
    Import(document, count, true);
}

// For each thousandth of the budget that is asked for, all may be measured.
void Draw(int count) {
    BitmapResource::s_bSupportMicroCache = true;
    // The budget belongs to the whole process. It is kept here and put back at the end, so that
    // later jobs run with the usual one.
    const size_t budget                  = MemoryManager::GetInstance().GetBudget();
    // At four bytes a pixel the 6,000 pictures of the larger run need 57.6 million bytes, which
    // leaves room in 100 << 20.
    MemoryManager::GetInstance().SetBudget(100 << 20);
    CGDIResourceManager document;
    CBitmapRC           page;
    page.Create(CSize(400, 400), CBitmapRC::Depth32);
    for (const auto& picture : Import(document, count, false))
        page.DrawBitmapResource(picture.get(), CRect(0, 0, 20, 20));
    MemoryManager::GetInstance().SetBudget(budget);
}

void SaveApart(int count) {
    CGDIResourceManager  document;
    const auto           pictures = Import(document, count, false);
    TCCompressionArchive archive;
    const auto           session = TCClassPropertySession::Create();
    session->SetMarshall(&archive);
    session->discreteResources = true;
    // The steps depend on each other and stop at the first that fails. The exception keeps a
    // broken save from being reported as a fast one.
    if (!archive.NewArchive() || !CP_SaveList(session->CreateProperty("document"), "pictures", pictures) ||
        !session->XMLSaveAllUsedForksToArchive() || !archive.SaveArchive(u"document.zip"))
        throw std::runtime_error("not saved");
}

// Recorded pages of fifty, with a warning for each picture, that it is coarse
void PublishCatalogue(int count) {
    CGDIResourceManager document;
    const auto          pictures = Import(document, count, false);
    // Declared before the device that gets its address, so that it is destroyed after it.
    PDFSettings         settings;
    CPDFDevice          file(&settings);
    settings.OnPreOpen(&file);
    file.Open(u"catalogue.pdf", settings.GetOpenOptions());
    settings.OnPostOpen(&file, nullptr);
    PDFRenderTreeVisitor visitor(&file);
    for (int first = 0; first < count; first += 50) {
        TreeRenderTarget page;
        page.BeginDraw();
        // The page has 72,000 units to the inch and is recorded at 150 pixels to the inch: 420,000
        // x 595,000 units become 875 x 1240 pixels.
        page.SetViewTransform(T2DLtScale(150 / 72000.));
        page.SetDeviceClipRect(CRect(0, 0, 875, 1240));
        // Ten columns and five rows to a page. Picture 57 is on the second page, in column 7 and
        // row 0, at (280000, 0). Its 60 pixels cover 36,000 units, which is 120 to the inch.
        for (int i = first; i < std::min(count, first + 50); ++i)
            page.DrawBitmapResource(pictures[i].get(),
                                    CRect(CPoint(i % 10 * 40000, i / 10 % 5 * 40000), CSize(36000, 24000)),
                                    CGDIBrush::GetNull(), RenderTargetBitmapQuality::Bilinear);
        page.EndDraw();
        visitor.BeginPage(CRect(0, 0, 420000, 595000), {}, {});
        visitor.Render(page.GetTree());
        visitor.EndPage();
    }
    file.Close();
}

// Makes a circle with as many waves as bays, and teeth that repeat every three points. The teeth
// shrink as points are added, to keep their form: at 8,000 points they rise by 112.5 a step, where
// neighbours are about 236 apart.
T2DPolyPolygon MakeCoast(int count, int bays) {
    T2DArrayPoint points;
    for (int i = 0; i < count; ++i) {
        const double angle = 2 * std::numbers::pi * i / count;
        const double far   = 300000 + 9000 * std::sin(bays * angle) + i % 3 * 900000. / count;
        points.push_back(T2DDblPoint(500000 + far * std::cos(angle), 500000 + far * std::sin(angle)).Round());
    }
    return points;
}

// With 40 bays against 31 the two coasts cross again and again.
void CutRoads(int count) {
    T2DPolyPolygon inside;
    T2DGeometricLineOperations::Split(MakeCoast(count, 40), MakeCoast(count, 31), T2DFill::Winding, &inside);
}

void DrawIslands(int count) {
    CBitmapRC page;
    page.Create(CSize(1000, 1000), CBitmapRC::Depth32, CRect(0, 0, 1000000, 1000000));
    T2DArrayPoint points;
    // Puts 250 islands in a row, 4000 apart and 3000 wide, so that they never touch. The larger
    // run has 60,000 in 240 rows, which end within the 1,000,000 units of the page.
    for (int i = 0; i < count; ++i)
        points.AppendRect(CRect(CPoint(i % 250 * 4000, i / 250 * 4000), CSize(3000, 3000)), false);
    CLineStyleSolid line(400);
    line.SetAlignInner();
    const CPenSession pen(&page, CFillSolid::GetStockBlack(), &line);
    // One call draws all islands as a single shape, with four points to each.
    page.PolyPolygon(points, CArray<int>(count, 4));
}

void Measure(const std::string& what, void (*work)(int), int count) {
    const double four = bench::Time<bench::ProcessorClock>([&] { work(4 * count); });
    const double one  = bench::Time<bench::ProcessorClock>([&] { work(count); });
    bench::Report(FormatA("%d %s", 4 * count, what.c_str()), four, FormatA("%d", count), one);
    // Four times as much takes 4 times as long in proportion and 16 times with the square. The
    // limit of 8 is twice the one and half the other.
    growing += four > 8 * one;
}

} // namespace

int main() {
    const bench::WorkingFolder folder;
    const test::Filters        filters;
    Measure("pictures embedded", Embed, 5000);
    Measure("drawn, with room for all", Draw, 1500);
    Measure("saved, with a fork for each", SaveApart, 2500);
    Measure("in a recorded catalogue, into PDF", PublishCatalogue, 5000);
    Measure("points of a coast cut to a land of as many", CutRoads, 8000);
    Measure("islands in a shape with a line inside its edge", DrawIslands, 15000);
    // The result is only printed. The exit code stays 0 whatever the number.
    std::printf("%d grow with the square\n", growing);
}
