#include "TovixGDI/Bitmaps.h"
#include "TovixGDI/Colours.h"
#include "TovixGDI/Devices.h"
#include "TovixGDI/Fills.h"
#include "TovixGDI/Host.h"
#include "TovixGDI/Meshes.h"
#include "TovixGDI/Metafiles.h"
#include "TovixGDI/RenderTargets.h"
#include "TovixGDI/RenderTrees.h"
#include "TovixGDI/Strokes.h"
#include "platform/gdi/Clipboard.h"
#include "platform/gdi/Records.h"
#include "platform/gdi/Shapes.h"
#include "platform/objects/CompressionArchive.h"
#include "platform/pixels/PixelServices.h"
#include "src/filters/ImportInfo.h"
#include "src/render/BorrowingSessions.h"
#include "src/text/TextLayout.h"
#include "tests/support/Damage.h"
#include "tests/support/LineKinds.h"
#include "tests/support/Metafiles.h"
#include "tests/support/PageMeasure.h"
#include "tests/support/Pictures.h"
#include "tests/support/Recorder.h"

#include <thread>

using namespace TovixGDI;
using Kernel::CPtr, Kernel::MakePtr;
using test::GetColour;
using testing::ElementsAre;

namespace {

constexpr COLORREF red = RGB(255, 0, 0), blue = RGB(0, 0, 255), white = RGB(255, 255, 255);
constexpr CRect    sheet(0, 0, 72000, 36000);
constexpr CSize    sheetPixels(360, 180);

struct Page : CBitmapRC {
    explicit Page(CSize size = sheetPixels) {
        Create(size, Depth32, sheet);
        Clear(0xFFFFFFFF);
    }
    COLORREF At(int x, int y) const { return GetColour(*GetBitmap(), x, y); }
};

struct Target : BitmapRenderTarget {
    explicit Target(CSize size = sheetPixels) {
        Create(size, BitmapRenderPixelFormat::Rgba, BitmapRenderBlendFormat::Opaque);
        Clear(CRGBColour(white));
        SetViewTransform(T2DLtGeneral(CRect(CPoint(), size), sheet));
    }
};

void Paint(CRenderContext& context, const CRect& rect, COLORREF colour) {
    const CBrushSession brush(&context, colour);
    context.Rectangle(rect);
}

CPtr<CLtBitmap> MakeBands(COLORREF top) {
    const auto  bitmap = MakePtr<CLtBitmap>(CSize(40, 40), 24);
    const CRect upper(0, 0, 40, 20);
    bitmap->Clear(RGB(250, 200, 0));
    bitmap->Clear(top, &upper);
    return bitmap;
}

// Every kind of record that a recorder makes, but meshes. Layers and recolouring show on one road each.
void DrawScene(CRenderContext& context, bool recolour = true, int layerOpacity = 255) {
    Paint(context, sheet, RGB(235, 240, 245));
    {
        CFillLinear gradient;
        gradient.SetControls(T2DDblPoint(2000, 0), T2DDblPoint(14000, 0));
        const CBrushSession brush(&context, &gradient, nullptr);
        const CPenSession   pen(&context, blue, 600.);
        context.Ellipse({2000, 2000, 14000, 14000});
        context.PolyLine(test::Points({{16000, 2000}, {16000, 14000}, {20000, 8000}}));
        const FillModeSession winding(context, WINDING);
        context.PolyPolygon(
            test::Points(
                {{2000, 16000}, {12000, 16000}, {7000, 30000}, {2000, 20000}, {12000, 20000}, {7000, 34000}}),
            {3, 3});
    }
    for (const COLORREF top : {red, blue}) { // the second may well lie at the address of the first
        const CRect place = top == red ? CRect(22000, 2000, 30000, 10000) : CRect(32000, 2000, 40000, 10000);
        CFillBitmap picture;
        picture.SetBitmapForFill(MakeBands(top));
        picture.SetControlsForNonTiling(place);
        const CBrushSession brush(&context, &picture, nullptr);
        context.Rectangle(place);
    }
    context.DrawBitmap(MakeBands(RGB(0, 150, 0)).get(), {42000, 2000, 50000, 10000}, u"bands");
    {
        const T2DArrayPoint wedge =
            test::Points({{52000, 2000}, {70000, 2000}, {60000, 16000}, {52000, 2000}});
        const ClipAreaSession   clip(context, wedge); // pushed in other units than the shape
        const CTransformSession outer(&context, T2DLtTranslate(52000, 4000));
        const CTransformSession inner(&context, T2DLtRotate(-1000) + T2DLtScale(2));
        T2DPolyCurve            curves;
        curves.AddRect({0, 0, 9000, 3000});
        const CBrushSession brush(&context, red);
        context.PolyCurve(curves);
    }
    {
        const CFontSession  font(&context, u"Liberation Sans", -8000);
        const CBrushSession brush(&context, RGB(0, 0, 90));
        context.TextOutW({16000, 26000}, u"Café", TextAlign::Baseline | TextAlign::Left);
    }
    const CRGBColour tone(RGB(0, 120, 120));
    if (recolour)
        context.PushReColour(&tone);
    Paint(context, {40000, 18000, 48000, 30000}, RGB(120, 120, 120));
    if (recolour)
        context.PopReColour();

    context.PushBlendBackground({});
    context.PushLayer({.opacity = layerOpacity});
    Paint(context, {52000, 18000, 68000, 30000}, RGB(0, 0, 0));
    context.PopLayer();
    context.PopBlendBackground(false);
}

template <class Drawing>
std::unique_ptr<TMetaFile> Recorded(Drawing draw) {
    TovixMetaFileRC recorder;
    draw(recorder);
    return recorder.DetachMetaFile();
}

std::vector<std::string> KindsOf(const TMRTransform& group) {
    std::vector<std::string> kinds;
    for (const auto& record : group.GetChildren())
        kinds.push_back(record->GetRuntimeClassName() + FormatA("%+d", record->GetStackChange().entries));
    return kinds;
}

std::vector<BYTE> Zip(const char* name, std::span<const BYTE> member, std::span<const BYTE> base = {}) {
    CMemFile             out, in(base.data(), base.size());
    TCCompressionArchive archive, old;
    archive.NewArchive(&out);
    if (old.OpenArchive(&in))
        for (const std::string& each : old.GetFileNames())
            archive.AddFile(each.c_str(), old.Extract(each.c_str())->GetData(),
                            old.GetFileSize(each.c_str()));
    archive.AddFile(name, member.data(), member.size());
    archive.CloseArchive();
    return out.Detach();
}

std::unique_ptr<TMetaFile> FromXml(std::string_view xml) {
    return ImportMetafile(Zip("document", {reinterpret_cast<const BYTE*>(xml.data()), xml.size()}));
}

int GetLargestDifference(const TovixPixels::View& a, const TovixPixels::View& b) {
    int largest = 0;
    for (int y = 0; y < a.height; ++y)
        for (int x = 0; x < a.width; ++x)
            for (const int shift : {0, 8, 16})
                largest = std::max(largest, std::abs(int(GetColour(a, x, y) >> shift & 255) -
                                                     int(GetColour(b, x, y) >> shift & 255)));
    return largest;
}

} // namespace

TEST(OwnMetafile, SavedAndLoadedItEqualsDirectDrawingOnBothRoads) {
    const auto document = Recorded([](CRenderContext& on) { DrawScene(on); })->Clone();
    ASSERT_TRUE(document);
    ASSERT_EQ(document->GetBBox(), sheet);
    Page direct, played;
    DrawScene(direct);
    TMetaFile(*document).Play(&played, sheet);
    test::Show(*played.GetBitmap(), "own-metafile");
    EXPECT_LE(GetLargestDifference(*direct.GetBitmap(), *played.GetBitmap()), 1);

    Page   notRecoloured;
    Target target;
    DrawScene(notRecoloured, false);
    document->Play(&target, sheet);
    test::Show(*target.GetBitmap(), "own-metafile-target");
    EXPECT_LT(test::WrongPixels(*target.GetBitmap(), *notRecoloured.GetBitmap(), 4), 0.1);
}

// What the host has pushed for text, and the key that a picture is cut out by
TEST(OwnMetafile, APictureShowsTheSameOnBothRoadsWhateverBrushIsPushed) {
    for (const COLORREF pushed : {white, RGB(0, 0, 0), red})
        for (const bool keyed : {false, true}) {
            CTransparencyAttributes key;
            key.SetTransparencyColour(RGB(250, 200, 0));
            const auto document = Recorded([&](CRenderContext& on) {
                const CBrushSession                  brush(&on, pushed);
                const BorrowedTransparencyAttributes cut(&on, keyed ? &key : nullptr);
                on.DrawBitmap(MakeBands(blue).get(), {4000, 4000, 44000, 34000}, {});
            });
            Page       page;
            Target     target;
            document->Play(&page, sheet);
            document->Play(&target, sheet);
            EXPECT_EQ(page.At(100, 50), blue);
            EXPECT_EQ(page.At(100, 150), keyed ? white : RGB(250, 200, 0));
            for (const int y : {50, 150})
                EXPECT_EQ(GetColour(*target.GetBitmap(), 100, y), page.At(100, y)) << pushed << keyed;
        }
}

TEST(OwnMetafile, AMissingPictureIsItsBoxWithItsName) {
    const CRect box(4000, 4000, 64000, 34000);
    const auto  draw = [&](CRenderContext& on) { on.DrawBitmap(nullptr, box, u"bridge.png"); };
    Page        direct, played;
    Target      directTarget, playedTarget;
    draw(direct);
    directTarget.DrawPictureBox(box, u"bridge.png", true);

    const auto document = Recorded(draw)->Clone();
    document->Play(&played, box);
    CStringArray warnings;
    playedTarget.BeginDraw();
    document->Play(&playedTarget, box);
    EXPECT_EQ(playedTarget.EndDraw(warnings), 0);
    test::Show(*played.GetBitmap(), "own-metafile-missing");
    test::Show(*playedTarget.GetBitmap(), "own-metafile-missing-target");
    EXPECT_EQ(GetLargestDifference(*direct.GetBitmap(), *played.GetBitmap()), 0);
    EXPECT_EQ(GetLargestDifference(*directTarget.GetBitmap(), *playedTarget.GetBitmap()), 0);
    EXPECT_EQ(played.GetDevice()->GetOutputWarnings(), direct.GetDevice()->GetOutputWarnings());
    EXPECT_EQ(warnings, direct.GetDevice()->GetOutputWarnings());
}

TEST(OwnMetafile, AWorldTransformThatIsSetReplacesThoseBefore) {
    const auto draw = [](CRenderContext& on) {
        Paint(on, sheet, white);
        for (int i = 0; i < 3; ++i) {
            on.SetWorldTransform(T2DLtTranslate(20000 * i, 0));
            Paint(on, {0, 0, 10000, 10000}, red);
            const CTransformSession inner(&on, T2DLtTranslate(0, 15000));
            Paint(on, {0, 0, 10000, 10000}, blue);
        }
        on.PopWorldTransform(); // the one that was set stays
        Paint(on, {0, 30000, 10000, 36000}, red);
    };
    Page direct, played;
    draw(direct);
    Recorded(draw)->Play(&played, sheet);
    EXPECT_EQ(GetLargestDifference(*direct.GetBitmap(), *played.GetBitmap()), 0);
}

TEST(OwnMetafile, AnEmptyClipHidesAllUntilItIsPopped) {
    const auto document = Recorded([](CRenderContext& on) {
        const T2DArrayPoint   frame(CRect(4000, 4000, 30000, 30000), true), nothing;
        const ClipAreaSession outer(on, frame);
        {
            const ClipAreaSession inner(on, nothing);
            Paint(on, sheet, red);
        }
        Paint(on, sheet, blue);
    });
    Page       page;
    document->Clone()->Play(&page, sheet);
    EXPECT_EQ(page.At(100, 100), blue);
    EXPECT_EQ(page.At(300, 100), white);
}

// In whatever units it was recorded, and however large it is shown
TEST(OwnMetafile, ClipAreasAreAsRoundAsShapes) {
    constexpr CSize large(1600, 800);
    constexpr int   halfAPixel = 128;
    for (const int radius : {50, 3900, 4100, 30000, 600000}) {
        const auto draw = [&](CRenderContext& on, bool clipped) {
            T2DPolyCurve disc;
            disc.curves.emplace_back().AppendEllipse(T2DDblSize(radius, radius), 0, 36000, {radius, radius},
                                                     true);
            const CBrushSession brush(&on, blue);
            if (!clipped)
                return on.PolyCurve(disc);
            const ClipAreaSession inside(on, disc, nullptr);
            on.Rectangle({0, 0, 2 * radius, 2 * radius});
        };
        const auto shape = Recorded([&](CRenderContext& on) { draw(on, false); });
        const auto crop  = Recorded([&](CRenderContext& on) { draw(on, true); });
        Page       page(large), croppedPage(large);
        Target     target(large), croppedTarget(large);
        shape->Play(&page, sheet);
        crop->Play(&croppedPage, sheet);
        shape->Play(&target, sheet);
        crop->Play(&croppedTarget, sheet);
        EXPECT_LE(GetLargestDifference(*page.GetBitmap(), *croppedPage.GetBitmap()), halfAPixel) << radius;
        EXPECT_LE(GetLargestDifference(*target.GetBitmap(), *croppedTarget.GetBitmap()), halfAPixel)
            << radius;
    }
}

TEST(OwnMetafile, AskedForItsSizeItIsNotUnpacked) {
    const test::TempFolder folder;
    const auto             answers = [&](const char* member, std::string_view xml) {
        test::WriteFile(folder.Path("a.png"),
                                    Zip(member, {reinterpret_cast<const BYTE*>(xml.data()), xml.size()}));
        ImageInfo image;
        return GetInfoFromMetafile(folder.Name("a.png"), image) ? CSize(image.width, image.height) : CSize();
    };
    const std::string endless =
        "<document Bounds=\"0 0 72000 36000\" XDPI=\"96\" YDPI=\"96\"><Records>" + std::string(9 << 20, ' ');
    EXPECT_EQ(answers("document", endless), CSize(96, 48)); // the end, which is missing, was not looked for
    EXPECT_EQ(answers("document", "<document Other=\"1\"/>"), CSize());
    EXPECT_EQ(answers("other", endless), CSize());
}

TEST(OwnMetafile, ATreeIsHeldInProportionToItsFile) {
    const std::string           xml = "<document>" + std::string(65 << 20, ' ') + "</document>";
    const std::span<const BYTE> tree(reinterpret_cast<const BYTE*>(xml.data()), xml.size());
    constexpr std::string_view  noTree = "docu.ent", name = "document";
    EXPECT_TRUE(ImportMetafile(Zip("document", tree))); // what is written can be read

    std::vector<BYTE> packed = Zip("docu.ent", tree);
    ASSERT_LT(packed.size(), 1u << 20);
    const auto find = [&] { return std::ranges::search(packed, noTree).begin(); };
    for (auto at = find(); at != packed.end(); at = find())
        std::ranges::copy(name, at);
    EXPECT_FALSE(ImportMetafile(packed));
}

TEST(OwnMetafile, RecordedAgainALayerStillShows) {
    const auto first  = Recorded([](CRenderContext& on) { DrawScene(on, true, 128); });
    const auto second = Recorded([&](CRenderContext& on) { first->Play(&on, sheet); });
    Target     target;
    second->Play(&target, sheet);
    EXPECT_NEAR(GetColour(*target.GetBitmap(), 300, 120) & 255, 117, 2);
}

TEST(OwnMetafile, MeshesWarpTheirChildrenOnBothRoads) {
    const auto document = Recorded([](CRenderContext& on) {
                              constexpr CRect square(0, 0, 20000, 20000);
                              CWarpMesh       mesh;
                              mesh.Create(1, 1, square, true);
                              mesh.TransformNodes(T2DMatrix3x3(T2DLtScale(2, 1)));
                              Paint(on, sheet, white);
                              {
                                  const CMeshSession warped(&on, &mesh);
                                  Paint(on, square, red);
                              }
                              Paint(on, {0, 26000, 20000, 34000}, blue);
                          })->Clone();
    Page       page;
    Target     target;
    TMetaFile(*document).Play(&page, sheet);
    document->Play(&target, sheet);
    for (const TovixPixels::View& played :
         {TovixPixels::View(*page.GetBitmap()), TovixPixels::View(*target.GetBitmap())}) {
        EXPECT_EQ(GetColour(played, 190, 50), red);
        EXPECT_EQ(GetColour(played, 210, 50), white);
        EXPECT_EQ(GetColour(played, 90, 150), blue);
        EXPECT_EQ(GetColour(played, 110, 150), white);
    }
}

TEST(OwnMetafile, AClipWithinAWarpIsBentOnBothRoads) {
    const auto document = Recorded([](CRenderContext& on) {
        constexpr CRect square(0, 0, 20000, 20000), half(0, 0, 10000, 20000);
        CWarpMesh       mesh;
        mesh.Create(1, 1, square, true);
        mesh.TransformNodes(T2DMatrix3x3(T2DLtScale(2, 1)));
        const CMeshSession    warped(&on, &mesh);
        const ClipAreaSession clipped(on, T2DPolyPolygon(half).points);
        Paint(on, square, red);
    });
    Page       page;
    Target     target;
    document->Play(&page, document->GetBBox());
    document->Play(&target, document->GetBBox());
    for (const TovixPixels::View& played :
         {TovixPixels::View(*page.GetBitmap()), TovixPixels::View(*target.GetBitmap())}) {
        EXPECT_EQ(GetColour(played, 90, 50), red);
        EXPECT_EQ(GetColour(played, 110, 50), white);
    }
}

TEST(OwnMetafile, AnEdgeIsRoughOnBothRoads) {
    const auto edge     = test::MakeInkStroke(3000);
    const auto document = Recorded([&](CRenderContext& on) {
        const CEdgeSession rough(&on, nullptr, edge.get());
        Paint(on, {10000, 6000, 60000, 30000}, red);
    });
    Page       smooth, page;
    Target     target;
    Paint(smooth, {10000, 6000, 60000, 30000}, red);
    document->Play(&page, document->GetBBox());
    document->Play(&target, document->GetBBox());
    EXPECT_GT(test::WrongPixels(*page.GetBitmap(), *smooth.GetBitmap(), 64), 0.5);
    EXPECT_LT(test::WrongPixels(*target.GetBitmap(), *page.GetBitmap(), 64), 0.1);
}

TEST(OwnMetafile, APictureThatIsDrawnAgainIsHeldOnceUntilItChanges) {
    const auto picture  = MakeBands(red);
    const auto document = Recorded([&](CRenderContext& on) {
        const auto draw = [&](int times) {
            for (int i = 0; i < times; ++i)
                on.DrawBitmap(picture.get(), sheet);
        };
        draw(2);
        picture->SetTransparentColour(red);
        draw(1);
        picture->SetResolution(300, 300);
        draw(1);
        picture->Clear(blue);
        draw(3);
    });
    const auto numbers  = [](const TMetaFile& file) { // in the order in which each is first drawn
        std::vector<const CBitmap*> known;
        std::vector<int>            drawn;
        file.GetRecords().ForEachConstRecord([&](const TMetafileRecord& record) {
            if (const auto* const drawing = dynamic_cast<const TMRBitmap*>(&record)) {
                if (!std::ranges::count(known, drawing->bitmap.get()))
                    known.push_back(drawing->bitmap.get());
                drawn.push_back(int(std::ranges::find(known, drawing->bitmap.get()) - known.begin()));
            }
        });
        return drawn;
    };
    EXPECT_THAT(numbers(*document), testing::ElementsAre(0, 0, 1, 2, 3, 3, 3));
    CPtr<Kernel::RefRawData> file;
    ASSERT_TRUE(ExportMetafile(document.get(), file));
    EXPECT_THAT(numbers(*ImportMetafile(file->GetBytes())), testing::ElementsAre(0, 0, 1, 2, 3, 3, 3));
}

TEST(OwnMetafile, FillsKeepTheirOwnRecolouringAndBrightness) {
    const auto draw = [](CRenderContext& context) {
        const CRGBColour        green(RGB(0, 120, 0));
        const CColourAttributes bright(60, 0);
        for (const int column : {0, 1, 2}) { // all have the same stops
            const CRect box(CPoint(18000 * column, 0), CSize(18000, 36000));
            CFillLinear fill;
            fill.SetControls(T2DDblPoint(0, 0), T2DDblPoint(0, 36000));
            fill.SetReColour(column == 1 ? &green : nullptr);
            fill.SetColourAttributes(column == 2 ? &bright : nullptr);
            const CBrushSession brush(&context, &fill, nullptr);
            context.Rectangle(box);
        }
        const CRect box(CPoint(54000, 0), CSize(18000, 36000));
        CFillBitmap picture;
        picture.SetBitmapForFill(MakeBands(0));
        picture.SetControlsForNonTiling(box);
        picture.SetReColour(&green);
        const CBrushSession brush(&context, &picture, nullptr);
        context.Rectangle(box);
    };
    Page direct;
    draw(direct);
    const auto document = Recorded(draw), loaded = document->Clone();
    for (const bool saved : {false, true}) {
        Page played;
        (saved ? *loaded : *document).Play(&played, sheet);
        for (const int x : {45, 135, 225, 315})
            for (const int y : {30, 90, 150})
                for (const int shift : {0, 8, 16})
                    EXPECT_NEAR(played.At(x, y) >> shift & 255, direct.At(x, y) >> shift & 255, 2)
                        << saved << ", " << x << ", " << y;
    }
}

TEST(OwnMetafile, BrushStrokesKeepOneCopyOfTheirBrush) {
    const auto texture = MakeBands(red);
    const auto style   = MakePtr<CLineStyleStroke>(6000.);
    style->GetStroke().SetTexture(texture.get());
    const auto draw = [&](CRenderContext& on) {
        Paint(on, sheet, white);
        const CPenSession pen(&on, nullptr, style.get());
        for (const int y : {12000, 24000})
            on.LineTo(10000, y, 60000, y);
    };
    Page direct, played;
    draw(direct);
    const auto document = Recorded(draw);
    texture->Clear(blue);
    EXPECT_EQ(document->GetBitmaps().size(), 1u);
    document->Clone()->Play(&played, sheet);
    EXPECT_NE(direct.At(180, 55), white);
    EXPECT_LE(GetLargestDifference(*direct.GetBitmap(), *played.GetBitmap()), 1);
}

TEST(OwnMetafile, ABrushThatIsStillInItsFileIsRecordedWhole) {
    const test::TempFolder folder;
    CStroke_Brush          saved;
    saved.AppendTexture(MakeBands(red).get());
    ASSERT_TRUE(saved.Save(folder.Name("brush"), true, false));

    const auto late = MakePtr<CStroke_Brush>();
    late->SetFileName(folder.Name("brush"), false);
    const auto style = MakePtr<CLineStyleStroke>(6000.);
    style->GetStroke().SetBrush(late.get());
    const auto document = Recorded([&](CRenderContext& on) {
        const CPenSession pen(&on, nullptr, style.get());
        on.LineTo(10000, 12000, 60000, 12000);
    });
    EXPECT_EQ(document->GetBitmaps().size(), 1u);
}

TEST(OwnMetafile, WindowsMetafilesArriveAsRecordsOrStayEmbedded) {
    using namespace TovixDC::wmf;
    const HMETAFILE square   = test::Assemble({{SetWindowExt, 10, 10},
                                               {CreateBrush, BS_SOLID, 0x00FF, 0, 0},
                                               {SelectObject, 0},
                                               {Rectangle, 10, 10, 0, 0}});
    const auto      recorded = Recorded([&](CRenderContext& on) { on.PlayMetaFile(square, sheet); });
    EXPECT_EQ(recorded->GetBBox(), sheet);

    TMetaFile embedding;
    auto      older    = std::make_unique<TMRHMETAFILE>();
    auto      enhanced = std::make_unique<TMRHENHMETAFILE>();
    older->handle      = square;
    older->bounds      = {0, 0, 36000, 36000};
    enhanced->handle   = TovixDC::ToEmf(square, {MM_ANISOTROPIC, 2540, 2540});
    enhanced->bounds   = {36000, 0, 72000, 36000};
    embedding.GetRecords().AddRecord(std::move(older));
    embedding.GetRecords().AddRecord(std::move(enhanced));
    embedding.OnRender();
    for (const TMetaFile* document : {recorded.get(), &embedding}) {
        Page page;
        document->Clone()->Play(&page, sheet);
        EXPECT_EQ(std::pair(page.At(90, 90), page.At(270, 90)), std::pair(red, red));
    }
}

// On a page in pixels too
TEST(OwnMetafile, ThinLinesOfWindowsMetafilesShowOnScreens) {
    using namespace TovixDC::wmf;
    const HMETAFILE line = test::Assemble({{SetWindowExt, 10000, 10000},
                                           {CreatePen, PS_SOLID, 0, 0, 0, 0},
                                           {SelectObject, 0},
                                           {Polyline, 2, 0, 5050, 10000, 5050}});
    for (const int side : {72000, 96}) {
        TovixMetaFileRC recorder;
        recorder.PlayMetaFile(line, {0, 0, side, side});
        const TMetaFile& recorded = *recorder.GetMetaFile();
        Target           target({96, 96});
        target.SetViewTransform(T2DLtScale(96. / side));
        target.BeginDraw();
        recorded.Play(&target, recorded.GetBBox());
        target.EndDraw();
        int ink = 0;
        for (int y = 44; y < 54; ++y)
            ink += 255 - (GetColour(*target.GetBitmap(), 50, y) & 255);
        EXPECT_NEAR(ink, 255, 10) << side;
    }
}

// Whatever the recorder's resolution; and on a page in pixels
TEST(OwnMetafile, HatchesOfWindowsMetafilesAreThoseOfAScreen) {
    const auto dc = TovixDC::RecordEmf({0, 0, 5080, 2540});
    dc->SetMapMode(MM_ANISOTROPIC);
    dc->SetWindowExt({2000, 1000});
    dc->SetViewportExt({192, 96});
    for (int left = 100; const int kind : {HS_CROSS, HS_DIAGCROSS}) {
        CBrush hatch;
        hatch.CreateHatchBrush(kind, blue);
        dc->SelectObject(&hatch);
        dc->Draw(TovixDC::MakeBox(CRect(left, 100, left + 800, 700)), true, false);
        dc->Draw(TovixDC::MakeBox(CRect(left, 800, left + 100, 900)), true, false); // as in a legend
        dc->SelectStockObject(WHITE_BRUSH);
        left += 1000;
    }
    const HENHMETAFILE chart = TovixDC::FinishEmf(*dc);
    for (const auto& [side, dpi] : {std::pair(72000, 96), {72000, 600}, {96, 96}}) {
        const CRect     place(0, 0, 2 * side, side);
        const CSize     pixels(384, 192);
        TovixMetaFileRC recorder;
        recorder.SetDPI(dpi);
        recorder.PlayMetaFile(chart, place);
        CBitmapRC direct, played;
        for (CBitmapRC* const page : {&direct, &played}) {
            page->Create(pixels, CBitmapRC::Depth32, place);
            page->SetRasterDpi(192);
            page->Clear(0xFFFFFFFF);
        }
        direct.PlayMetaFile(chart, place);
        recorder.GetMetaFile()->Play(&played, recorder.GetBBox());
        test::Show(*played.GetBitmap(), FormatA("metafile-hatches-%d-%d", side, dpi));
        EXPECT_LT(test::WrongPixels(*direct.GetBitmap(), *played.GetBitmap(), 64), 1) << side << " " << dpi;
    }
}

TEST(OwnMetafile, OtherProgramsAcceptItsFile) {
    const test::TempFolder folder;
    const auto             document = Recorded([](CRenderContext& on) { DrawScene(on); });
    ASSERT_TRUE(ExportMetafile(document.get(), folder.Name("a.tmf")));
    const auto outcome =
        test::Run("cd " + folder.Path() +
                  " && unzip -tq a.tmf && unzip -q a.tmf && xmllint --noout document && pngcheck thumb.png");
    EXPECT_EQ(outcome.status, 0) << outcome.output;
    EXPECT_THAT(outcome.output, testing::HasSubstr("240x120"));
    EXPECT_EQ(GetColour(*GetThumbnailFromMetafile(folder.Name("a.tmf")), 200, 80), RGB(0, 0, 0));
    EXPECT_EQ(ImportMetafile(folder.Name("a.tmf"))->GetDataSize(),
              test::ReadFile(folder.Path("a.tmf")).size());

    STGMEDIUM medium;
    ASSERT_TRUE(ExportMetafile(document.get(), &medium));
    EXPECT_EQ(ImportMetafileAsBitmap(GlobalBytes(medium.hGlobal))->Size(), CSize(96, 48));
    ReleaseStgMedium(&medium);
}

TEST(OwnMetafile, MetadataIsWrittenOnlyIntoDocuments) {
    const test::TempFolder     folder;
    ImageMetaData::XmpMetaData metadata;
    metadata.SetTags({u"lake"});
    ASSERT_TRUE(ExportMetafile(Recorded([](CRenderContext& on) { Paint(on, sheet, red); }).get(),
                               folder.Name("a.tmf")));
    EXPECT_FALSE(TMFGetMetaData(folder.Name("a.tmf")));
    ASSERT_TRUE(TMFSetMetaData(folder.Name("a.tmf"), &metadata));
    EXPECT_THAT(TMFGetMetaData(folder.Name("a.tmf"))->GetTags(), ElementsAre(u"lake"));
    EXPECT_EQ(ImportMetafile(folder.Name("a.tmf"))->GetBBox(), sheet);

    const std::vector<BYTE> stranger = Zip("letter.txt", std::vector<BYTE>(9, 'x'));
    test::WriteFile(folder.Path("b.zip"), stranger);
    EXPECT_TRUE(ImportMetafile(folder.Name("b.zip")));
    EXPECT_FALSE(TMFSetMetaData(folder.Name("b.zip"), &metadata));
    EXPECT_EQ(test::ReadFile(folder.Path("b.zip")), stranger);
    EXPECT_FALSE(FromXml("<document Bounds="));
}

TEST(OwnMetafile, KeepsThePicturesOfBlends) {
    const auto makePicture = [](COLORREF top) {
        const auto fill = MakePtr<CFillBitmap>();
        fill->SetBitmapForFill(MakeBands(top));
        fill->SetControlsForNonTiling(sheet);
        return fill;
    };
    const auto        half  = MakePtr<TCInterpolater>(0, 0.5, 1);
    const CPtr<CFill> plain = makePicture(red);
    const CPtr<CFill> blend = plain->MakeTween(makePicture(blue).get(), half.get());
    const CFillTween  nested(half.get(), blend.get(), makePicture(RGB(0, 255, 0)).get());
    const auto        draw = [&](CRenderContext& on) {
        int left = 0;
        for (const CFill* fill : std::initializer_list<const CFill*>{blend.get(), plain.get(), &nested}) {
            const CBrushSession brush(&on, fill, nullptr);
            on.Rectangle({left, 0, left + 24000, 36000});
            left += 24000;
        }
    };
    Page direct, read;
    draw(direct);
    Kernel::CPtr<Kernel::RefRawData> file;
    ASSERT_TRUE(ExportMetafile(Recorded(draw).get(), file));
    ImportMetafile(file->GetBytes())->Play(&read, sheet);
    EXPECT_NE(direct.At(60, 40), white);
    EXPECT_EQ(GetLargestDifference(*read.GetBitmap(), *direct.GetBitmap()), 0);
}

TEST(OwnMetafile, SchemeColoursOlderListsAndUnknownRecordsAreRead) {
    const auto session = TCClassPropertySession::Create();
    CRGBColour(blue).GetProperties(session->GetFork("item", true));
    session->GetFork("item", false)->AddAttribute("_class", "CRGBColour");
    CFillSolid(red).GetProperties(session->GetFork("fill", true));
    const std::string fill = session->WriteProperties("fill");
    const std::string key  = fill.substr(fill.find('<', 1) + 1, fill.find(" _class") - fill.find('<', 1) - 1);

    const auto square = [&](int left, const std::string& colour) {
        return FormatA(
            R"(<item _class="TMRPolygon"><Brush _class="CGDIBrush"><fill _class="CFillSolid"><%s _class="SchemeColour" %s</%s></fill></Brush>)"
            R"(<Points><item value="%d 0"/><item value="%d 0"/><item value="%d 10"/><item value="%d 10"/></Points></item>)",
            key, colour, key, left, left + 10, left + 10, left);
    };
    const test::Mistakes quiet;
    const auto           document = FromXml(
                  R"(<document Bounds="0 0 20 10" Transform="5 0 0 0 5 0"><Records><item _class="TMRFromTheFuture"/>)" +
                  square(0, R"(index="1"><scheme _class="ColourScheme" _id="1"><Colours><item _class="Unknown"/>)" +
                                session->WriteProperties("item") + "</Colours></scheme>") +
                  square(10, R"(index="1" tint="100"><scheme _class="ColourScheme" _ref="1"/>)") +
                  "</Records></document>");
    ASSERT_TRUE(document);
    EXPECT_EQ(document->GetRecords().GetChildren().size(), 2u);
    EXPECT_FALSE(GetPixelSize(*document)); // it tells no resolution
    Page page;
    page.Clear(0);
    document->Play(&page, sheet);
    EXPECT_EQ(std::pair(page.At(90, 90), page.At(270, 90)), std::pair(blue, white));
}

TEST(OwnMetafile, WhatItsFileHasLostIsTold) {
    CPtr<Kernel::RefRawData> file;
    ASSERT_TRUE(ExportMetafile(Recorded([](CRenderContext& on) { DrawScene(on); }).get(), file));
    CMemFile             in(file->GetData(), file->GetSize());
    TCCompressionArchive archive;
    ASSERT_TRUE(archive.OpenArchive(&in));
    const auto        tree = archive.Extract("document");
    const std::string sound(reinterpret_cast<const char*>(tree->GetData()), tree->GetSize());

    const test::TempFolder     folder;
    ImageMetaData::XmpMetaData metadata;
    metadata.SetTags({u"lake"});
    std::string log;
    Host().log = [&](std::string_view line) { log += line; };
    for (const auto& [from, to, told] :
         {std::tuple("<", "<", ""),
          {"@data/1.png", "@data/99.png", "The document's member data/99.png is missing or cannot be read"},
          {"@data/1.png", "@document", "Cannot read \"@document\" as \"Image\""},
          {"CFillLinear", "CFillHologram", "Cannot read an object of class \"CFillHologram\" as \"fill\""},
          {"rgb=\"", "rgb=\"z", "Cannot read \"z"}}) {
        SCOPED_TRACE(to);
        std::string xml = sound;
        ASSERT_NE(xml.find(from), xml.npos);
        xml.replace(xml.find(from), std::string_view(from).size(), to);
        log.clear();
        const std::vector<BYTE> bytes =
            Zip("document", {reinterpret_cast<const BYTE*>(xml.data()), xml.size()}, file->GetBytes());
        const auto document = ImportMetafile(bytes);
        ASSERT_TRUE(document);
        EXPECT_THAT(log, testing::StartsWith(told));
        EXPECT_EQ(log.empty(), !*told);
        EXPECT_EQ(document->HasDamage(), *told != 0);
        EXPECT_EQ(document->Clone()->HasDamage(), *told != 0);

        test::WriteFile(folder.Path("a.tmf"), bytes);
        ASSERT_TRUE(TMFSetMetaData(folder.Name("a.tmf"), &metadata));
        EXPECT_EQ(TMFGetMetaData(folder.Name("a.tmf"))->GetTags(), metadata.GetTags());
        CMemFile             original(bytes.data(), bytes.size());
        TCCompressionArchive before, after;
        ASSERT_TRUE(before.OpenArchive(&original) && after.OpenArchive(folder.Name("a.tmf")));
        for (const std::string& name : before.GetFileNames())
            EXPECT_TRUE(*before.Extract(name.c_str()) == *after.Extract(name.c_str())) << name;
    }
    Host().log = nullptr;
}

TEST(OwnMetafile, SharedAttributesAreRemappedOnceAndNeverChangedByPlaying) {
    const auto  document = Recorded([](CRenderContext& on) {
        for (const int left : {0, 36000})
            Paint(on, {left, 0, left + 36000, 36000}, RGB(10, 0, 0));
    });
    const auto& records  = document->GetRecords().GetChildren();
    EXPECT_EQ(records[0]->brush, records[1]->brush);
    const TMetaFile before(*document);
    document->RemapColours(
        [](const CColour* colour, void*) -> CColour* { return new CRGBColour(colour->GetRGB() + 10); },
        nullptr);
    EXPECT_EQ(records[0]->brush, records[1]->brush);

    CColourMapper mapper;
    document->FillMap(&mapper);
    ASSERT_THAT(mapper.GetEntries(), ElementsAre(testing::Key(RGB(20, 0, 0))));
    const CRGBColour replacement(blue);
    mapper.PushBack(RGB(20, 0, 0), &replacement);
    const auto colourOf = [](const TMetaFile& played, const CColourMapper* colours) {
        return GetColour(
            *PlayTMetaFileToBitmap(&played, {20, 20}, Kernel::ColourOrder::Bgr, false, false, colours), 15,
            5);
    };
    EXPECT_EQ(colourOf(*document, &mapper), blue);
    EXPECT_EQ(colourOf(*document, nullptr), RGB(20, 0, 0));
    EXPECT_EQ(colourOf(before, nullptr), RGB(10, 0, 0));
}

TEST(OwnMetafile, EveryStopOfPensMeshesAndBlendsIsMappedAndRemapped) {
    const CRGBColour from(red), to(blue), green(RGB(0, 255, 0));
    const auto       along = [&](auto fill) {
        fill->Clear();
        fill->Add(from, 0);
        fill->Add(to, 10000);
        return fill;
    };
    CFillBitmapMesh net;
    net.Create(1, 1);
    net.SetRect({0, 0, 72000, 12000});
    for (T2DMesh_Node* junction : net.GetJunctions())
        net.SetNodeColour(junction, junction->GetPosition().x < 0.5 ? from : to);
    CFillDiscreteMesh mesh;
    mesh.SetMesh(&net);
    const auto half   = MakePtr<TCInterpolater>(0, 0.5, 1);
    const auto linear = along(MakePtr<CFillLinear>());
    const auto round  = along(MakePtr<CFillRadial>());
    linear->SetDefaultControls(sheet);
    round->SetDefaultControls(sheet);
    const auto blend       = linear->MakeTween(round.get(), half.get());
    const auto document    = Recorded([&](CRenderContext& on) {
        CLineStyleSolid line(12000.);
        {
            const CBrushSession brush(&on, &mesh, nullptr);
            on.Rectangle({0, 0, 72000, 12000});
        }
        const CPenSession pen(&on, linear.get(), &line);
        on.LineTo(0, 18000, 72000, 18000);
        const CBrushSession brush(&on, blend.get(), nullptr);
        const CPenSession   none(&on, *CGDIPen::GetNull());
        on.Rectangle({0, 24000, 72000, 36000});
    });
    const auto expectGreen = [](const TMetaFile& played, const CColourMapper* mapper) {
        Page page;
        page.PushColourMapper(mapper);
        played.Play(&page, sheet);
        page.PopColourMapper();
        for (const int y : {30, 90, 150})
            for (const int x : {20, 180, 340})
                EXPECT_EQ(page.At(x, y), RGB(0, 255, 0)) << x << ' ' << y;
    };
    CColourMapper mapper;
    mapper.PushBack(red, &green);
    mapper.PushBack(blue, &green);
    expectGreen(*document, &mapper);
    document->RemapColours([](const CColour*, void*) -> CColour* { return new CRGBColour(RGB(0, 255, 0)); },
                           nullptr);
    expectGreen(*document, nullptr);
}

// Its clip area waits for the first drawing, and is recorded behind the layer.
TEST(OwnMetafile, OnTargetsALayerMayEndBeforeAClipAreaThatIsRecordedWithinIt) {
    for (const int feather : {0, 2000}) {
        const T2DArrayPoint  left(CRect(0, 0, 36000, 36000), true);
        const ClipParameters soft(nullptr, feather, ALTERNATE);
        const auto           document = Recorded([&](CRenderContext& on) {
            on.PushClipArea(&left, nullptr, &soft);
            on.PushLayer({.opacity = 127});
            Paint(on, {0, 0, 72000, 18000}, 0);
            on.PopLayer();
            Paint(on, {0, 18000, 72000, 36000}, 0);
            on.PopClipArea();
        });
        Target               direct;
        TreeRenderTarget     recorder;
        recorder.BeginDraw();
        recorder.SetDeviceClipRect(CRect(CPoint(), sheetPixels));
        recorder.SetViewTransform(direct.GetViewTransform());
        document->Play(&recorder, document->GetBBox());
        document->Play(&direct, document->GetBBox());
        recorder.EndDraw();
        const auto replayed = recorder.GetTree()->GetBitmap(sheetPixels, sheet, false);
        Kernel::BlendMatteWithAlpha(*replayed, white);
        for (const auto& page : {direct.Detach(nullptr), replayed}) {
            EXPECT_EQ(GetColour(*page, 90, 45), RGB(128, 128, 128)) << feather;
            EXPECT_EQ(GetColour(*page, 90, 135), 0) << feather;
            EXPECT_EQ(GetColour(*page, 270, 135), white) << feather;
        }
    }
}

TEST(OwnMetafile, AGivenTransparencyKeepsItsPlaceThroughGroups) {
    CTransparencyLinear fade;
    fade.SetControls(T2DDblPoint(0, 0), T2DDblPoint(72000, 0));
    const auto          document = Recorded([](CRenderContext& on) {
        const CTransformSession doubled(&on, T2DLtScale(2));
        Paint(on, {0, 0, 36000, 18000}, red);
    });
    Page                played, direct;
    Target              target;
    const CFillSolid    solid(red);
    const CBrushSession brush(&direct, &solid, &fade);
    direct.Rectangle(sheet);
    document->Play(&played, sheet, nullptr, &fade);
    document->Play(&target, sheet, nullptr, &fade);
    EXPECT_LE(GetLargestDifference(*direct.GetBitmap(), *played.GetBitmap()), 1);
    EXPECT_LE(GetLargestDifference(*direct.GetBitmap(), *target.GetBitmap()), 4);
}

TEST(Recorder, ClipsWaitAndRegionsEnd) {
    const T2DArrayPoint area(sheet, true);
    T2DOutline          region;
    region.AddRect(sheet);
    region.AddRect(sheet);

    TovixMetaFileRC recorder;
    recorder.SetClipRegion(region, {}, {});
    for (int i = 0; i < 3; ++i)
        recorder.PushClipArea(&area);
    recorder.Polygon(area); // neither pen nor brush
    recorder.PushLayer({});
    Paint(recorder, sheet, red);
    for (int i = 0; i < 3; ++i)
        recorder.PopClipArea();
    recorder.SetLogicalClipRect({});

    const std::string pop = "TMRClipOutline-1";
    EXPECT_THAT(KindsOf(recorder.GetMetaFile()->GetRecords()),
                ElementsAre("TMRClipOutline+2", "TMRPushLayer+1", "TMRClipOutline+3", "TMRPolygon+0", pop,
                            pop, pop, pop, pop));
}

TEST(Recorder, BoundsCountUprightLinesAndNothingOutsideTheClip) {
    TovixMetaFileRC recorder;
    EXPECT_EQ(recorder.GetBBox(), CRect(0, 0, 100000, 100000));
    EXPECT_EQ(recorder.GetBBox(96), CRect());
    {
        const ClipAreaSession clip(recorder, T2DArrayPoint({10000, 10000, 20000, 20000}, true));
        Paint(recorder, {15000, 15000, 90000, 90000}, red);
        Paint(recorder, {50000, 50000, 60000, 60000}, red);
    }
    EXPECT_EQ(recorder.GetBBox(), CRect(15000, 15000, 20000, 20000));
    const CPenSession pen(&recorder, red, 200.);
    recorder.LineTo(30000, 16000, 30000, 18000);
    EXPECT_EQ(recorder.GetBBox().right, 30100);
}

TEST(Recorder, BoundsHoldTheInkAndTheBarsOfText) {
    CGDIFont font(u"Z003", -60000);
    font.lfUnderline   = 1;
    const auto picture = Recorded([&](CRenderContext& on) {
        const CFontSession  selected(&on, font);
        const CBrushSession brush(&on, red);
        on.TextOutW({0, 0}, u"jf");
    });
    CRect      shown = font.GetBBox({}, u"jf", nullptr, nullptr, false), cells = font.GetNominalBBox(u"jf");
    for (const T2DArrayPoint& bar : GetTextBars({{}, u"jf", nullptr, nullptr, {}, false}, font))
        shown.UnionRect(shown, bar.GetBBox());
    EXPECT_LT(shown.left, cells.left);
    shown.UnionRect(shown, cells);
    EXPECT_EQ(picture->GetBBox(), shown);
    EXPECT_EQ(picture->GetRecords().GetChildren().back()->GetBBox(), cells);
}

TEST(OwnMetafile, TextByGlyphsIsTheSameOnBothRoads) {
    const CGDIFont   font(u"DejaVu Sans", -20000);
    const CWordArray glyphs{WORD(font.GetGlyphID(u'ﬁ')), WORD(font.GetGlyphID('t'))};
    const auto       document = Recorded([&](CRenderContext& on) {
        const CFontSession  selected(&on, font);
        const CBrushSession brush(&on, red);
        on.TextOutW({4000, 24000}, u"fit");
    });
    document->GetRecords().ForEachRecord([&](TMetafileRecord& record) {
        if (auto* const text = dynamic_cast<TMRText*>(&record)) {
            text->glyphs = glyphs; // as files may hold them
            text->widths = {16000, 10000};
        }
    });
    Page   page;
    Target target;
    document->Play(&page, document->GetBBox());
    document->Play(&target, document->GetBBox());
    EXPECT_LT(test::WrongPixels(*target.GetBitmap(), *page.GetBitmap()), 0.05);
}

TEST(Records, SubstitutesAndTheWidthsOfGlyphs) {
    TMRBitmap       picture({0, 0, 100, 100}, MakeBands(red).get(), {});
    const CLtBitmap tall(CSize(10, 20), 24), wide(CSize(40, 10), 24);
    picture.SubstituteBitmap(&tall);
    EXPECT_EQ(picture.rect, CRect(25, 0, 75, 100));
    picture.SubstituteBitmap(&wide);
    EXPECT_EQ(picture.rect, CRect(0, 37, 100, 62));

    const CWordArray  glyphs{1, 2, 3};
    const CDWordArray widths{10, 10, 11};
    TMRText           text({}, u"ab", &glyphs, &widths, {}, false, nullptr);
    const auto        session = TCClassPropertySession::Create();
    text.GetProperties(session->GetFork("text", true));
    EXPECT_THAT(session->WriteProperties("text"),
                testing::HasSubstr(R"(GlyphWidths="10 10 11" Widths="15 16")"));

    test::Recorder context;
    text.SubstituteText(u"AB", u"no");
    text.SubstituteText(u"ab", u"yes");
    const CBrushSession brush(&context, red);
    text.Play(&context, nullptr, nullptr, nullptr);
    EXPECT_THAT(context.Texts(), ElementsAre(u"yes"));

    // A document hands them on through its groups.
    const auto document = Recorded([](CRenderContext& on) {
        const CTransformSession moved(&on, T2DLtTranslate(10, 10));
        const CBrushSession     ink(&on, red);
        on.DrawBitmap(MakeBands(red).get(), {0, 0, 100, 100});
        on.TextOutW({0, 0}, u"ab");
    });
    document->GetRecords().SubstituteText(u"ab", u"again");
    document->SubstituteBitmap(&tall);
    context.calls.clear();
    document->Play(&context, document->GetBBox());
    ASSERT_THAT(context.Kinds(), ElementsAre("bitmap", "text"));
    EXPECT_EQ(context.calls[0].bitmap->GetSize(), tall.GetSize());
    EXPECT_EQ(context.calls[1].text, u"again");
}

TEST(OwnMetafile, SizesAndKindsOfBitmaps) {
    for (auto [size, enlarge, fitted] : {std::tuple(CSize(200, 100), false, CSize(100, 50)),
                                         {{50, 20}, false, {50, 20}},
                                         {{50, 20}, true, {100, 40}},
                                         {{9000, 1}, true, {100, 1}}}) {
        ScaleSizeToFit(size, {100, 100}, enlarge);
        EXPECT_EQ(size, fitted);
    }
    const auto document = Recorded([](CRenderContext& on) {
        const CBrushSession brush(&on, red);
        on.Ellipse(sheet);
    });
    document->SetDPI(700);
    EXPECT_EQ(GetPixelSize(*document)->cx, 705);
    const auto play = [&](Kernel::ColourOrder::Type order, bool alpha) {
        return PlayTMetaFileToBitmap(document.get(), {40, 40}, order, false, alpha);
    };
    const auto grey = play(Kernel::ColourOrder::Grey, false);
    EXPECT_EQ(grey->GetBitsPerPixel(), 8);
    EXPECT_NEAR(GetColour(*grey, 20, 10) & 0xFF,
                0.299 * (red & 0xFF) + 0.587 * (red >> 8 & 0xFF) + 0.114 * (red >> 16), 2);
    for (const auto order :
         {Kernel::ColourOrder::Bgr, Kernel::ColourOrder::Cmyk, Kernel::ColourOrder::Grey}) {
        const auto bitmap = play(order, true);
        EXPECT_EQ(bitmap->IsCMYK(), order == Kernel::ColourOrder::Cmyk);
        EXPECT_EQ(bitmap->IsMono(), order == Kernel::ColourOrder::Grey);
        EXPECT_EQ(bitmap->GetXResolution(), 700);
        EXPECT_EQ(std::pair(+bitmap->GetAlphaAtPixel(0, 0), +bitmap->GetAlphaAtPixel(20, 10)),
                  std::pair(0, 255));
    }
    document->SetDPI(72001);
    EXPECT_FALSE(GetPixelSize(*document));
}

TEST(OwnMetafile, APictureFillsOddSidesToTheirEdges) {
    const auto document = Recorded([](CRenderContext& on) { Paint(on, {0, 0, 33000, 11000}, red); });
    const auto bitmap =
        PlayTMetaFileToBitmap(document.get(), {33, 11}, Kernel::ColourOrder::Bgr, false, true);
    EXPECT_EQ(bitmap->GetAlphaAtPixel(0, 0), 255);
    EXPECT_EQ(bitmap->GetAlphaAtPixel(32, 10), 255);
}

TEST(OwnMetafile, LayersAreTranslucentInItsBitmapsToo) {
    const auto document = Recorded([](CRenderContext& on) {
        Paint(on, {0, 0, 20000, 40000}, RGB(0, 0, 200));
        on.PushLayer({.opacity = 128});
        Paint(on, {0, 0, 40000, 40000}, RGB(200, 0, 0));
        on.PopLayer();
    });
    for (const bool alpha : {false, true})
        for (const auto order : {Kernel::ColourOrder::Bgr, Kernel::ColourOrder::Cmyk}) {
            const auto bitmap = PlayTMetaFileToBitmap(document.get(), {40, 40}, order, false, alpha);
            ASSERT_TRUE(bitmap);
            EXPECT_EQ(bitmap->IsCMYK(), order == Kernel::ColourOrder::Cmyk);
            EXPECT_EQ(std::pair(+bitmap->GetAlphaAtPixel(10, 20), +bitmap->GetAlphaAtPixel(30, 20)),
                      std::pair(255, alpha ? 128 : 255));
            if (!bitmap->IsCMYK()) {
                EXPECT_NEAR(GetColour(*bitmap, 10, 20) & 255, 100, 1);
                EXPECT_NEAR(GetColour(*bitmap, 30, 20) >> 8 & 255, alpha ? 0 : 127, 1);
            }
        }
}

TEST(OwnMetafile, ThreadsPlayOneDocument) {
    const auto               document = Recorded([](CRenderContext& on) { DrawScene(on); });
    const CTransparencyFlat  veil(128);
    Page                     pages[3];
    std::vector<std::thread> threads;
    for (Page& page : pages)
        threads.emplace_back([&] { document->Play(&page, sheet, nullptr, &veil); });
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(GetLargestDifference(*pages[0].GetBitmap(), *pages[2].GetBitmap()), 0);
}

TEST(OwnMetafile, HostileFilesLeaveTheStacksAsTheyWere) {
    const test::Mistakes quiet;
    const CRGBColour     callers(blue);
    const auto           play = [&](const std::unique_ptr<TMetaFile>& document) {
        if (!document)
            return;
        Page                page({24, 12});
        Target              target({24, 12});
        const T2DArrayPoint half({0, 0, 36000, 36000}, true);
        page.PushReColour(&callers);
        page.PushClipArea(&half);
        target.PushClipArea(half, {});
        document->Play(&page, sheet);
        document->Play(&target, sheet);

        ASSERT_EQ(page.PopReColour(), &callers);
        ASSERT_EQ(page.GetWorldTransformStackSize(), 1u);
        const CGDIBrush brush(RGB(1, 2, 3));
        Paint(page, sheet, RGB(1, 2, 3));
        target.DrawRectangle(sheet, &brush, nullptr);
        for (const CPtr<CBitmap>& bitmap : {page.GetBitmap(), target.GetBitmap()})
            ASSERT_EQ(std::pair(GetColour(*bitmap, 5, 5), GetColour(*bitmap, 20, 5)),
                                std::pair(RGB(1, 2, 3), white));
    };

    const auto scene = Recorded([](CRenderContext& on) { DrawScene(on); });
    for (const bool pushes : {false, true}) { // only the pops, and only the pushes
        auto uneven = std::make_unique<TMetaFile>();
        scene->GetRecords().ForEachConstRecord([&](const TMetafileRecord& record) {
            if (const int entries = record.GetStackChange().entries; pushes ? entries > 0 : entries < 0)
                uneven->GetRecords().AddRecord(record.CloneRecord());
        });
        play(uneven);
    }

    CPtr<Kernel::RefRawData> file;
    ASSERT_TRUE(ExportMetafile(scene.get(), file));
    test::ForEachDamaged(file->GetBytes(), 100,
                         [&](const std::vector<BYTE>& bytes) { play(ImportMetafile(bytes)); });

    // Digits of the tree become others, so that it stays well formed.
    CMemFile             in(file->GetData(), file->GetSize());
    TCCompressionArchive archive;
    ASSERT_TRUE(archive.OpenArchive(&in));
    const auto   tree = archive.Extract("document");
    std::mt19937 random(1);
    for (int i = 0; i < 250; ++i) {
        std::string xml(reinterpret_cast<const char*>(tree->GetData()), tree->GetSize());
        for (int changes = 0; changes < 4; ++changes)
            if (const size_t at = xml.find_first_of("0123456789", random() % xml.size()); at != xml.npos)
                xml.replace(at, 1, std::array{"0", "7", "-", "2147483647", "-2147483648", " "}[random() % 6]);
        play(ImportMetafile(
            Zip("document", {reinterpret_cast<const BYTE*>(xml.data()), xml.size()}, file->GetBytes())));
    }
}
