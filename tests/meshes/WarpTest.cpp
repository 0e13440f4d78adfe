/*
 * Bends points, lines, boxes and pictures through warp meshes and compares the results with worked
 * values, with a second way to the same answer, or with ImageMagick. A warp holds two nets, the
 * bent one and its counterpart over the source box, and much here depends on both keeping the same
 * lines. The later tests store meshes and fills, read them back and draw them, first intact and
 * then damaged. The two Draw helpers take an object through its drawing code on a small surface of
 * 40 by 40 pixels.
 */
#include "platform/common/Bands.h"
#include "src/fills/SpanMaps.h"
#include "tests/meshes/Nets.h"
#include "tests/support/Archives.h"
#include "tests/support/Damage.h"
#include "tests/support/Files.h"

namespace test {
namespace {

const CRect box(10000, 20000, 110000, 80000);

CPoint Bent(const CWarpMesh& mesh, CPoint point) {
    mesh.ApplyTo(&point, 1);
    return point;
}

CPtr<CBitmap> Bent(const CWarpMesh& mesh, CPtr<CBitmap> picture, const T2DLtGeneral& toDevice, CRect& area) {
    // `area` goes in as the clip and comes out as the place of the returned bitmap, so the clip is
    // copied before the call. The result can be null when nothing falls into the clip.
    const CRect clip = area;
    return mesh.ApplyToBmp(picture, mesh.GetSrcBBox(), {}, toDevice, area, &clip);
}

TEST(Warp, AnArchBendsLinesAndHoldsWhatLiesOutside) {
    const auto up = MakeWarp(box, 1), down = MakeWarp(box, 0);
    EXPECT_EQ(up->GetEnvelopeID(), 1);
    // Style 1 keeps the middle of the top edge and lowers its ends by 18000, three tenths of the
    // box's height; style 0 lowers the middle instead.
    EXPECT_EQ(Bent(*up, {10000, 20000}), CPoint(10000, 38000));
    // A point outside is first brought to the nearest place on the box, here the middle of the top
    // edge, which this arch leaves alone.
    EXPECT_EQ(Bent(*up, {60000, -999999}), CPoint(60000, 20000));
    EXPECT_EQ(Bent(*down, {60000, 20000}), CPoint(60000, 38000));
    EXPECT_FALSE(up->SetFromT2DEnvelopeStyle(8) || up->SetFromT2DEnvelopeStyle(-1));
    // An envelope only one unit wide is refused.
    const T2DEnvelope thin({0, 0, 1, 50}, *T2DGetDefaultEnvelopeStyles()[0].GetCurve());
    EXPECT_FALSE(up->SetFromT2DEnvelope(&thin));

    T2DPolyPolygon lines(
        T2DArrayPoint(std::array<CPoint, 4>{{{0, 0}, {199, 0}, {10000, 20000}, {110000, 20000}}}.data(), 4),
        {2, 2});
    up->ApplyTo(&lines.points, &lines.counts, 10);
    // The first line lies wholly beyond the corner of the box, so its points fall together and one
    // is left. The second runs along the top edge and is divided to follow the arch.
    EXPECT_EQ(lines.counts, (std::vector{1, 101}));
    EXPECT_EQ(lines.GetBBox(), CRect(10000, 20000, 110000, 38000));
}

TEST(Warp, LinesBendInUnitsAsCoarseAsPixels) {
    const CRect   page(0, 0, 200, 100);
    T2DArrayPoint outline(page, true);
    // A unit is a pixel here, so rounding to whole units must not make the division stop early and
    // leave long straight pieces.
    MakeWarp(page, 1)->ApplyTo(&outline, nullptr, 1. / 32);
    for (size_t i = 1; i < outline.size(); ++i)
        EXPECT_LT(T2DDblPoint(outline[i - 1]).Distance(outline[i]), 10);
}

TEST(Warp, LinesThatComeAndGoMoveNoPointAndTheInverseLeadsBack) {
    const auto mesh = MakeWarp(box, 5), before = MakePtr<CWarpMesh>(*mesh);
    const auto expectAsBefore = [&] {
        for (int i = 0; i < 50; ++i) {
            // The steps keep the points inside the box: x ends at 10010 + 49 * 1999 = 107961, and
            // y stays below 20010 + 59000. Outside it the inverse would find nothing.
            const CPoint point(box.left + 10 + i * 1999, box.top + 10 + i * 7919 % 59000);
            CPoint       bent = Bent(*mesh, point);
            EXPECT_LE(T2DDblPoint(bent).Distance(Bent(*before, point)), 1);
            EXPECT_EQ(mesh->InverseApplyTo(&bent, 1), 1);
            // The bent point was rounded to whole units before going back, so a small error
            // remains.
            EXPECT_LE(T2DDblPoint(bent).Distance(point), 2);
        }
    };
    mesh->InsertSplines(mesh->GetFirstNode(), Mesh_NextCol, 0.3, 0.6);
    // Counted from the junction towards the previous column, so 0.2 lies near the right end of
    // that curve.
    mesh->InsertSpline(mesh->GetJunction(1, 2), Mesh_PrevCol, 0.2);
    expectAsBefore();
    mesh->DeleteSplines(mesh->GetJunction(1, 1), false);
    expectAsBefore();
    // The source net must have gained and lost the same lines, so that a junction still finds its
    // partner at the same row and column.
    EXPECT_EQ(mesh->GetSourceNode(mesh->GetJunction(1, 1)), mesh->GetCounterpart()->GetJunction(1, 1));

    T2DArrayPoint    points(std::array<CPoint, 2>{{{0, 0}, {60000, 50000}}}.data(), 2);
    std::vector<int> counts{1, 1};
    mesh->InverseApplyTo(&points, &counts);
    // The inverse drops points that lie outside the bent net, where ApplyTo would pull them to its
    // border. The first part is left with a count of 0 but keeps its place in the list.
    EXPECT_EQ(counts, (std::vector{0, 1}));

    // Going through the base class must renew the source net as well, or points would no longer
    // come back unmoved.
    static_cast<T2DMesh_Net&>(*mesh).Create(3, 3); // as the tool does
    EXPECT_EQ(Bent(*mesh, {12345, 54321}), CPoint(12345, 54321));
}

TEST(Warp, TakesAnyNetOverAnEvenLatticeAndMovesWithIt) {
    T2DMesh_Net net(2);
    net.MoveNodeWithSmoothness(net.GetJunction(1, 1), {0.25, 0.75});
    CBitmapMesh plain;
    plain = net;
    // One net is of the plain base type and the other a CBitmapMesh, and the warp has to accept
    // either.
    for (const auto& given : {net.Clone(), plain.Clone()}) {
        const auto mesh                  = MakeWarp(box, 1);
        static_cast<T2DMesh_Net&>(*mesh) = *given;
        // The middle of the box goes to 0.25, 0.75 of it: 10000 + 0.25 * 100000 and 20000 + 0.75 *
        // 60000. Nothing is left of the arch.
        EXPECT_EQ(Bent(*mesh, {60000, 50000}), CPoint(35000, 65000));
        mesh->TransformMeshNodes(T2DMatrix3x3(T2DLtScale(0.5)));
        // Both nets are scaled in their own units, thus about the top left corner of the box. It
        // now ends at 60000, 50000, its middle is 35000, 35000, and that goes to 10000 + 0.25 *
        // 50000, 20000 + 0.75 * 30000.
        EXPECT_EQ(Bent(*mesh, {35000, 35000}), CPoint(22500, 42500));
    }
}

TEST(Warp, BoundsHoldWhatIsBent) {
    const auto  mesh = MakeWarp(box, 1);
    // The arch keeps the top of the part at 20000, where its crown is, and raises the lower edge
    // from 50000 to 45500.
    const CRect part(35000, 20000, 85000, 50000), bent(35000, 20000, 85000, 45500);
    const auto  expectNear = [&](const CRect& found, const CRect& wanted) {
        EXPECT_LE(T2DDblPoint(found.TopLeft()).Distance(wanted.TopLeft()), 150);
        EXPECT_LE(T2DDblPoint(found.BottomRight()).Distance(wanted.BottomRight()), 150);
    };
    expectNear(mesh->GetTransformedArea(part, true, 0), bent);
    expectNear(mesh->GetTransformedArea(part, false, 1e-3), bent);
    expectNear(mesh->GetTransformedArea(part, false, 0), bent);
    // A part outside the box has no bent area, though single points there are pulled to the
    // border.
    EXPECT_TRUE(mesh->GetTransformedArea({0, 0, 5, 5}, false, 1e-3).IsRectEmpty());

    const T2DLtGeneral       onward = T2DLtScale(0.5) + T2DLtTranslate(700, 0);
    const WarpMeshDistortion distortion(mesh);
    // The box passed in is already placed by `onward`, and the answer is in that same space.
    expectNear(distortion.GetApproxDestBBox(onward.ApplyTo(part, false), onward),
               onward.ApplyTo(bent, false));
    expectNear(distortion.GetDestBBox(), box);
}

TEST(WarpedPicture, IsImageMagicksBilinearDistortion) {
    const TempFolder folder;
    const CRect      whole(0, 0, 400, 300);
    const auto       picture = SmoothPicture(400, 300);
    // Raw bytes without a header, which is why the command states the size and depth. Rows of 1200
    // bytes need no padding, so the bits can be written as one block.
    WriteFile(folder.Path("in.bgr"), {picture->GetBits(), 400 * 300 * 3});
    const Outcome outcome =
        test::Run("convert -size 400x300 -depth 8 " + folder.Path("in.bgr") +
                  " -virtual-pixel edge -filter point -interpolate bilinear -distort BilinearForward "
                  "'0,0 30,20 400,0 370,50 0,300 10,280 400,300 330,240' -depth 8 " +
                  folder.Path("out.bgr"));
    ASSERT_EQ(outcome.status, 0) << outcome.output;
    auto       bytes = ReadFile(folder.Path("out.bgr"));
    const View theirs{Layout::Bgr24, 400, 300, bytes.data(), 1200};

    CWarpMesh mesh;
    mesh.Create(1, 1, whole, true);
    const T2DDblQuad quad({30, 20}, {370, 50}, {330, 240}, {10, 280});
    // Handles are placed by the same rule as junctions. They then lie at the thirds of straight
    // edges, and the cubic patch becomes exactly the bilinear map of the quad. The first node goes
    // to 30, 20, which is 0.075 of the width.
    for (T2DMesh_Node* node : mesh.GetNodes()) {
        const auto [u, v] = node->GetPosition();
        const auto place =
            PointBetween(PointBetween(quad[0], quad[1], u), PointBetween(quad[3], quad[2], u), v);
        mesh.MoveNode(node, {place.x / 400, place.y / 300});
    }
    CRect      over = whole;
    const View ours = *mesh.ApplyTo(picture.get(), whole, over, {}, {}, nullptr, false, nullptr);
    // Partly covered pixels at the edge are left out, as the two programs smooth them differently.
    const auto off = Compare(ours, theirs, 3, 1, [&](int x, int y) { return BytesAt(ours, x, y)[3] == 255; });
    EXPECT_LE(off.most, 2);
    EXPECT_LT(off.mean, 0.6);
    EXPECT_NEAR(off.pixels, 74200, 1500); // the quad's area

    mesh.SetInterpolator(Interpolator_Texture);
    // With this interpolator the bitmap is cut to the bounding box of the quad, x from 10 to 370
    // and y from 20 to 280, and `over` reports where it lies.
    EXPECT_EQ(mesh.ApplyTo(picture.get(), whole, over, {}, {}, nullptr, false, nullptr)->Size(),
              CSize(360, 260));
    EXPECT_EQ(over, CRect(10, 20, 370, 280));
}

TEST(WarpedPicture, OverTheSourceBoxNeedsNoRectangle) {
    const auto         mesh    = MakeWarp(box, 2);
    const auto         picture = SmoothPicture(100, 60);
    const T2DLtGeneral toDevice(CRect(0, 0, 100, 60), box);
    const CRect        clip(10, 5, 90, 50);
    // A copy, because Bent writes the resulting place into it while the clip itself is needed
    // again.
    CRect              area = clip;
    const auto         told = Bent(*mesh, picture, toDevice, area),
               found        = mesh->ApplyToBmp(picture, {}, toDevice, &clip);
    // Compare takes its size from the first view, so a difference in size has to stop the test
    // here.
    ASSERT_EQ(found->Size(), told->Size());
    EXPECT_EQ(Compare(*found, *told).most, 0);

    const CRect beside(200, 0, 300, 60);
    EXPECT_FALSE(mesh->ApplyToBmp(picture, {}, toDevice, &beside));
}

TEST(WarpedPicture, OfEveryLayoutComesThroughAnUnbentMeshAsItIs) {
    const CRect whole(0, 0, 37, 23);
    const auto  mesh = MakeWarp(whole);
    for (const Layout layout : AllLayouts()) {
        if (layout == Layout::Cmyk32A8 || IsPalette(layout))
            continue;
        const auto picture = BitmapOf(Noise(layout, 37, 23));
        CRect      area    = whole;
        const View bent = *Bent(*mesh, picture, {}, area), wanted = Blank(bent.layout, 37, 23);
        ASSERT_EQ(area, whole);
        // Results carry alpha whatever the source has, with inks in Cmyka40 and the others in
        // Bgr32.
        EXPECT_EQ(bent.layout, IsInk(layout) ? Layout::Cmyka40 : Layout::Bgr32);
        // A plain conversion of the source is the measure: an unbent mesh must not change one
        // byte.
        Kernel::CopyPixels(wanted, *picture);
        EXPECT_EQ(Compare(bent, wanted).most, 0) << int(layout);
    }

    // Only the clip rectangle counts, and a scan leaves the rest of its target alone.
    const auto picture = BitmapOf(Layout::Bgr24, {1, 2, 3, 4}),
               target  = BitmapOf(Layout::Bgr24, {9, 9, 9, 9, 9});
    picture->SetClipRect({1, 0, 3, 1});
    mesh->SetSrcBitmap(picture.get());
    mesh->Scan(*target, {2, 0, 4, 1});
    // The clip leaves the source pixels 2 and 3, which are stretched over places 2 and 3 of the
    // target, one to one.
    EXPECT_EQ(WordsOf(*target), (Words{9, 9, 2, 3, 9}));
}

TEST(WarpedPicture, ThatShrinksIsAveraged) {
    Words stripes(512 * 512);
    // 512 is a multiple of 4, so the white pixels form upright stripes.
    for (size_t i = 0; i < stripes.size(); ++i)
        stripes[i] = i % 4 ? 0 : 0xFFFFFF;
    CRect      area(0, 0, 100, 100);
    const View bent = *Bent(*MakeWarp({0, 0, 100, 100}, 2), BitmapOf(Layout::Bgr24, stripes, 512), {}, area);
    // One pixel in four is white, and 255 / 4 is 63.75. Picking single source pixels would give 0
    // or 255.
    for (int x = 10; x < 90; ++x)
        EXPECT_EQ(*BytesAt(bent, x, 50), 64);
}

TEST(WarpedPicture, TilesFromManyThreadsAreTheWhole) {
    const auto mesh = MakeWarp(box);
    Shake(*mesh, 0.15);
    for (const auto& picture : {BitmapOf(Photograph(200, 150)), BitmapOf(Noise(Layout::Rgb48, 1500, 900))}) {
        const T2DLtGeneral toDevice = T2DLtScale(0.004) + T2DLtRotate(-1000);
        CRect              all(-100, 0, 500, 500);
        const View         whole = *Bent(*mesh, picture, toDevice, all),
                   tiled         = Blank(whole.layout, whole.width, whole.height);
        // White with an alpha of 0: a pixel that no tile has painted stays transparent, and the
        // comparison finds it if the whole has paint there.
        Kernel::ClearImage(tiled, 0xFFFFFF);
        ParallelFor(30, [&](int i) {
            // Six columns from -100 and five rows from 0 cover the area of the whole: i = 8 is the
            // tile at 100, 100. Tiles do not overlap, so the threads write to different pixels
            // while they share one mesh.
            CRect tile(CPoint(i % 6 * 100 - 100, i / 6 * 100), CSize(100, 100));
            if (const auto part = Bent(*mesh, picture, toDevice, tile)) {
                // After the call `tile` holds the place of the part on the device, while `tiled`
                // begins at the corner of the whole.
                tile.OffsetRect(-all.left, -all.top);
                Kernel::CopyPixels(tiled, *part, nullptr, &tile);
            }
        });
        // Pixels count if either picture has some alpha there; the colour of fully transparent
        // ones does not matter.
        EXPECT_EQ(Compare(whole, tiled, 4, 0,
                          [&](int x, int y) { return BytesAt(whole, x, y)[3] || BytesAt(tiled, x, y)[3]; })
                      .most,
                  0);
    }
}

// ---- Stored forms

std::vector<BYTE> Store(const TCObject& object, bool asTree) {
    if (asTree) {
        const auto session = TCClassPropertySession::Create();
        CP_SaveObject(session->CreateProperty("main"), "object", &object);
        const std::string xml = session->WriteProperties("main");
        return {xml.begin(), xml.end()};
    }
    return Archived([&](CArchive& archive) { archive.WriteObject(&object); });
}

// Gives null both for data that cannot be read and for data that makes the reader throw, so
// damaged input needs no handling by the callers.
template <class Class>
CPtr<Class> Load(const std::vector<BYTE>& bytes, bool asTree) try {
    CMemFile   file(bytes.data(), bytes.size());
    const auto session = TCClassPropertySession::Create();
    if (!asTree)
        return CArchive(&file, CArchive::load).ReadShared<Class>();
    CPtr<Class> object;
    if (session->ReadProperties("main", std::string(bytes.begin(), bytes.end())))
        CP_LoadObject(session->GetFork("main", false), "object", object);
    return object;
} catch (const std::exception&) {
    return nullptr;
}

Words Draw(const CFill& fill, const T2DLtGeneral& transform = {}) {
    const auto map = BitmapOf(Blank(Layout::Bgr32, 40, 40));
    EXPECT_TRUE(fill.Draw(map.get(), transform, nullptr));
    return WordsOf(*map);
}

Words Draw(const CWarpMesh& mesh, const T2DLtGeneral& transform = {}) {
    // This moves the source box even of a const mesh. Compare a mesh before drawing it, or draw a
    // clone.
    mesh.SetSrcBBox({0, 0, 40, 40});
    // The width of this rectangle does not fit into an int, which the division of its sides has to
    // cope with. The results of this call and the next ones are not looked at; they just have to
    // return.
    T2DArrayPoint points(CRect(INT32_MIN, -5, INT32_MAX, 30), true);
    mesh.ApplyTo(&points, nullptr, 0);
    mesh.InverseApplyTo(CRect(5, 5, 30, 30));
    mesh.GetDestBBox(true);
    mesh.GetSourceArea({0, 0, 40, 40}, transform, {});
    CRect      area(0, 0, 40, 40);
    const auto bent = Bent(mesh, SmoothPicture(9, 9), transform, area);
    return bent ? WordsOf(*bent) : Words();
}

TEST(StoredMeshes, ReadBackEqualAndDrawTheSame) {
    const auto gradient = MakeGradient(2, 1, {2, 3, 38, 36});
    gradient->SetQuality(4);
    gradient->SetExtrapolator(Extrapolator_Mean);
    const auto fill = FillOf(*gradient);
    const auto warp = MakeWarp(box, 4);
    warp->InsertSplines(warp->GetFirstNode(), Mesh_NextCol, 0.2, 0.7);
    for (const bool asTree : {false, true}) {
        const auto readFill = Load<CFill>(Store(*fill, asTree), asTree);
        ASSERT_TRUE(readFill);
        EXPECT_TRUE(*readFill == *fill);
        EXPECT_EQ(Draw(*readFill), Draw(*fill));

        warp->SetWarpLine(false);
        const auto readWarp = Load<CWarpMesh>(Store(*warp, asTree), asTree);
        ASSERT_TRUE(readWarp);
        // The archive does not keep this flag, which reads back as true, while the tree keeps the
        // false that was stored.
        warp->SetWarpLine(!asTree);
        EXPECT_TRUE(*readWarp == *warp);
        // A clone is drawn so that the warp keeps its own source box for the next round.
        EXPECT_EQ(Draw(*readWarp), Draw(static_cast<CWarpMesh&>(*warp->Clone())));
    }
    CWarpMesh other(*warp);
    // Equality takes in the source net: with its lines spread evenly again, the copy bends
    // differently though its visible net is the same.
    other.GetCounterpart()->Reinit();
    EXPECT_FALSE(other == *warp);
    // A source net of one patch no longer matches the lines of the bent net, and both forms refuse
    // to load such a pair.
    other.GetCounterpart()->Create(1, 1);
    EXPECT_FALSE(Load<CWarpMesh>(Store(other, false), false) || Load<CWarpMesh>(Store(other, true), true));

    std::vector<BYTE>      xml    = Store(*fill, true);
    const std::string_view legacy = "LegacyAlpha=\"128\" ", before = "_class";
    // Puts the attribute in front of the first class attribute, as older trees have it, and the
    // reader must take it as the alpha.
    xml.insert(std::ranges::search(xml, before).begin(), legacy.begin(), legacy.end());
    EXPECT_EQ(Load<CFill>(xml, true)->GetAlpha(), 128);
}

TEST(StoredMeshes, HostileFilesAreRefusedOrDrawn) {
    for (const bool asTree : {false, true}) {
        ForEachDamaged(Store(*FillOf(*MakeGradient(1, 2, {0, 0, 40, 40})), asTree), 600,
                       [&](const auto& bytes) {
            // Damage can leave a readable object. Cloning and drawing it then shows whether its
            // contents were checked well enough on loading.
            if (const auto fill = Load<CFill>(bytes, asTree))
                Draw(*fill->Clone());
        });
        ForEachDamaged(Store(*MakeWarp(box, 4), asTree), 600, [&](const auto& bytes) {
            if (const auto warp = Load<CWarpMesh>(bytes, asTree)) {
                warp->InsertSplines(warp->GetFirstNode(), Mesh_NextCol, 0.5, 0.5);
                Draw(*warp);
            }
        });
    }
}

TEST(Meshes, HostileNetsAndZoomsEndWell) {
    const T2DLtGeneral transforms[] = {{},
                                       T2DLtScale(5000) + T2DLtTranslate(-9e4, -9e4),
                                       T2DLtScale(1e12),
                                       T2DLtScale(1e-9),
                                       T2DLtScale(0, 1),
                                       T2DLtScale(NAN),
                                       T2DLtScale(1e300)};
    // The positive values are shares for Shake, up to the edge of what a double holds; the
    // negative one flattens the nets to a line.
    for (const double wild : {0.0, 3.0, 1e4, 1e307, -1.0})
        for (const T2DLtGeneral& transform : transforms) {
            const auto gradient = MakeGradient(2, 2, {0, 0, 40, 40});
            const auto warp     = MakeWarp({0, 0, 40, 40});
            // Neither value is a sensible quality, so the fill must bring them into its range by
            // itself.
            gradient->SetQuality(wild > 3 ? -7 : 99);
            gradient->SetInterpolator(Interpolator_Bicubic);
            // The list type is written out because the two pointers have different types, from
            // which none could be deduced.
            for (T2DMesh_Net* net : std::initializer_list<T2DMesh_Net*>{gradient.get(), warp.get()})
                wild < 0 ? net->TransformNodes(T2DMatrix3x3(T2DLtScale(1, 0))) : Shake(*net, wild);
            const Words colours = Draw(*FillOf(*gradient), transform), picture = Draw(*warp, transform);
            // Just one case has a known result. The nets reach from about -90000 to 110000, so the
            // surface lies deep inside them and its 40 * 40 = 1600 pixels must be covered. The
            // others need only come to an end.
            if (wild == 0 && transform.m11 == 5000) {
                EXPECT_EQ(std::ranges::count(colours, 0), 0);
                EXPECT_EQ(std::ranges::count_if(picture, [](uint64_t word) { return word >> 24 == 255; }),
                          1600);
            }
        }
}

} // namespace
} // namespace test
