/*
 * Checks quad scanning and mesh gradient fills by drawing on a 400 by 400 page and comparing the
 * pixels with cairo, with hand-worked values or with another drawing of the same fill. Most
 * gradient tests build a mesh with MakeGradient, wrap it in a fill through FillOf and then either
 * draw a whole bitmap through Drawn or ask Prepare for a span source and read rows from it.
 * DrawWithCairo turns the same mesh into a cairo pattern to serve as reference. The later tests
 * leave pixels aside and check how a mesh mixes, selects, compares, visits and repositions its
 * junctions and colours.
 */
#include "platform/common/Bands.h"
#include "platform/raster/QuadScan.h"
#include "src/colour/ColourVisitor.h"
#include "src/colour/DrawMode.h"
#include "src/fills/SpanMaps.h"
#include "tests/meshes/Nets.h"
#include "tests/support/Cairo.h"

namespace test {
namespace {

// placed lies 30 pixels inside page on each side, so the tests also have pixels that the mesh
// should leave empty.
const CRect page(0, 0, 400, 400), placed(30, 30, 370, 370);

// The bitmap starts as noise, not zeros, so a pixel the fill fails to write shows up as a
// difference. Callers rely on this when they expect 0 outside the mesh.
CPtr<CBitmap> Drawn(const CFill& fill, const T2DLtGeneral& transform = {}, Layout layout = Layout::Bgr32) {
    const auto map = BitmapOf(Noise(layout, page.Width(), page.Height()));
    EXPECT_TRUE(fill.Draw_LPF(map.get(), transform, nullptr));
    return map;
}

// Three bytes of each junction's word, as blue, green and red
View DrawWithCairo(const CFillBitmapMesh& mesh, const std::function<DWORD(const CColour&)>& wordOf) {
    // Each patch is sent to cairo as four boundary curves and four corner colours. Only the
    // corners are coloured, which is why the comparison holds for bilinear mixing.
    cairo_pattern_t* const pattern = cairo_pattern_create_mesh();
    for (const T2DMesh_Node* node : mesh.GetJunctions()) {
        // A patch is reached from its first corner. Junctions in the last column or last row have
        // no neighbour on one of these sides and so start no patch.
        if (!node->GetNode(Mesh_NextCol) || !node->GetNode(Mesh_NextRow))
            continue;
        cairo_mesh_pattern_begin_patch(pattern);
        // The walk goes round the patch one side at a time, and after four steps node is back at
        // the corner it began from. node is the loop's own copy of the pointer, so moving it does
        // not disturb the outer loop.
        for (int side = 0; side < 4; ++side) {
            T2DMesh_Curve curve(node, meshDirections[side]);
            // Curve points are relative to the mesh's rectangle, with 0 to 1 spanning it, and
            // cairo needs them in page pixels.
            curve.Transform(T2DMatrix3x3(T2DLtGeneral(mesh.GetRect(), CRect(0, 0, 1, 1))));
            const auto& [a, b, c, d] = curve.points;
            // Cairo wants a single starting point for each patch; the later sides go on from where
            // the previous curve ended.
            if (side == 0)
                cairo_mesh_pattern_move_to(pattern, a.x, a.y);
            cairo_mesh_pattern_curve_to(pattern, b.x, b.y, c.x, c.y, d.x, d.y);
            // Cairo numbers a corner by the side that starts there, so the colour has to be read
            // before node moves on to the next junction.
            const DWORD word = wordOf(*mesh.GetNodeColour(node));
            cairo_mesh_pattern_set_corner_color_rgb(pattern, side, BYTE(word >> 16) / 255.,
                                                    BYTE(word >> 8) / 255., BYTE(word) / 255.);
            node = node->GetJunction(meshDirections[side]);
        }
        cairo_mesh_pattern_end_patch(pattern);
    }
    const View view = Blank(Layout::Bgr32, page.Width(), page.Height());
    PaintWithCairo(view, pattern);
    return view;
}

TEST(QuadScan, NeighboursShareTheirPixelsAndFoldedQuadsAreEvenOdd) {
    using Vertex = TovixRaster::QuadVertex<double>;
    // One counter for each pixel of a 20 by 20 area. The counts add up over the three scans below,
    // so the later checks depend on the earlier ones.
    std::vector<int> hits(20 * 20);
    const auto       scan = [&](Vertex a, Vertex b, Vertex c, Vertex d) {
        TovixRaster::ScanQuad(std::array{a, b, c, d}, CRect(0, 0, 20, 20),
                                    [&](const TovixRaster::QuadSpan<double>& span) {
            for (int x = span.from; x < span.to; ++x) {
                ++hits[span.y * 20 + x];
                // Each vertex carries its own x as its value, so the value interpolated at a pixel
                // must equal the x of its centre, for instance 7.5 for pixel 7.
                EXPECT_NEAR(span.values + span.step * (x - span.first), x + 0.5, 1e-9);
            }
        });
    };
    const auto at = [](double x, double y) { return Vertex{x, y, x}; };
    // The two quads share the slanting edge from (3.5, -5) to (16.5, 21) and together cover the
    // area. A count of 1 in all 400 pixels means no gap and no double hit along that edge.
    scan(at(-5, -5), at(3.5, -5), at(16.5, 21), at(-5, 21)); // through the centres of pixels
    scan(at(3.5, -5), at(25, -5), at(25, 21), at(16.5, 21));
    EXPECT_EQ(std::ranges::count(hits, 1), 400);
    // These corners cross over into a bow tie: one triangle on the left and one on the right,
    // meeting at (10, 10), each of area 100. Those 200 pixels go from 1 to 2, while the triangles
    // above and below stay at 1. Pixel (2, 10) is in the left one.
    scan(at(0, 0), at(20, 20), at(20, 0), at(0, 20));
    EXPECT_EQ(std::ranges::count(hits, 2), 200);
    EXPECT_EQ(hits[10 * 20 + 2], 2);
}

TEST(MeshGradient, IsCairosMeshPattern) {
    // Cairo carries three channels but there are four inks, so inks are compared in two passes: 0
    // takes the lower three bytes of the word and 1 the upper three. -1 is the plain RGB case.
    for (const int firstInk : {-1, 0, 1}) {
        const bool inks = firstInk >= 0;
        const auto mesh = MakeGradient(2, 2, placed, inks);
        mesh->SetInterpolator(Interpolator_Bilinear);
        const View theirs = DrawWithCairo(*mesh, [&](const CColour& colour) {
            return inks ? colour.GetCMYK() >> 8 * firstInk : colour.GetBGR();
        });
        View       ours   = *Drawn(*FillOf(*mesh), {}, inks ? Layout::Cmyka40 : Layout::Bgr32);
        const int  alpha  = inks ? 4 : 3;
        // Comparing the picture with itself serves only to count its opaque pixels. This must come
        // before ours.bits is shifted, because alpha is an index from the true start of a pixel.
        const auto holes =
            Compare(ours, ours, 1, 2, [&](int x, int y) { return BytesAt(ours, x, y)[alpha] == 255; });
        // Moves the three-byte window along by one ink in the second pass, to match the word
        // shifted by 8 bits for cairo.
        ours.bits += std::max(firstInk, 0);
        const auto off =
            Compare(ours, theirs, 3, 2, [&](int x, int y) { return BytesAt(theirs, x, y)[3] == 255; });
        EXPECT_LE(off.most, 3);
        EXPECT_LT(off.mean, 0.6);
        EXPECT_GT(off.pixels, 100000);
        EXPECT_NEAR(holes.pixels, off.pixels, 1400) << "cairo's reaches half a pixel further";
    }
}

TEST(MeshGradient, EndsSmoothlyAlongItsBorderAndHasNoSeamWhereItFoldsOverIt) {
    const auto             mesh    = MakeGradient(2, 2, placed);
    const View             theirs  = Blank(Layout::Bgr32, page.Width(), page.Height());
    // The surface draws straight into the memory of theirs, so that view must outlive it.
    cairo_surface_t* const surface = cairo_image_surface_create_for_data(
        theirs.bits, CAIRO_FORMAT_ARGB32, theirs.width, theirs.height, theirs.pitch);
    cairo_t* const      cairo = cairo_create(surface);
    const T2DMesh_Node* node  = mesh->GetJunction(0, 0);
    // Follows the mesh's outer border once round, along the first row, down the last column and
    // back, to end at junction (0, 0). Filling this path gives cairo's antialiased coverage, which
    // the mesh's alpha is then held against.
    for (const Mesh_Direction side : {Mesh_NextCol, Mesh_NextRow, Mesh_PrevCol, Mesh_PrevRow})
        for (; node->GetJunction(side); node = node->GetJunction(side)) {
            T2DMesh_Curve curve(node, side);
            curve.Transform(T2DMatrix3x3(T2DLtGeneral(mesh->GetRect(), CRect(0, 0, 1, 1))));
            const auto& [a, b, c, d] = curve.points;
            // Without a current point this starts the path; afterwards it adds a line of no
            // length, as the previous curve ended here.
            cairo_line_to(cairo, a.x, a.y);
            cairo_curve_to(cairo, b.x, b.y, c.x, c.y, d.x, d.y);
        }
    cairo_fill(cairo);
    cairo_destroy(cairo);
    // The surface has to be finished before theirs is read, since cairo may hold back drawing
    // until then.
    cairo_surface_destroy(surface);

    // Called once before and once after the junction is moved, so it has to prepare a new source
    // from the mesh as it stands each time.
    const auto paint = [&] {
        const CRect area(CPoint(), page.Size());
        return FillOf(*mesh)->Prepare({}, SpanFormat::Bgra, area);
    };
    const auto rowOf = [](SpanSource& source, int y, int x, int count) {
        std::vector<DWORD> colours(count);
        source.Generate(colours.data(), nullptr, x, y, count);
        return colours;
    };
    const auto whole = paint();
    for (int y = 0; y < page.Height(); ++y)
        for (int x = 0; const DWORD colour : rowOf(*whole, y, 0, page.Width()))
            ASSERT_NEAR(colour >> 24, BytesAt(theirs, x++, y)[3], 40) << x << ' ' << y;

    // Pulls the middle junction above the top border: -0.3 of a height of 340 puts it at y = -72,
    // off the page, so patches overlap across the border. Columns 180 to 219 straddle the middle
    // at x = 200, and must be fully opaque there, with no antialiased edge showing through.
    mesh->MoveNode(mesh->GetJunction(1, 1), T2DDblPoint(0.5, -0.3));
    const auto folded = paint();
    for (int y = 50; y < 350; ++y)
        for (const DWORD colour : rowOf(*folded, y, 180, 40))
            ASSERT_EQ(colour >> 24, 255) << y;
}

TEST(MeshGradient, TheRulesForMixingGiveTheirValues) {
    // Reds of 40, 80, 200 along a row; halfway through the second patch the weights are 1, 7, 7, 1
    // sixteenths, after a quarter 9, 105, 11 and 3 in 128.
    const std::tuple<int, int, double, int> cases[] = {{0, 3, 0.25, 110}, {2, 3, 0.25, 99}, {2, 0, 0.25, 93},
                                                       {2, 1, 0.25, 88},  {2, 2, 0.25, 88}, {2, 4, 0.5, 122},
                                                       {2, 5, 0.25, 96},  {1, 0, 0.5, 137}, {1, 1, 0.5, 145},
                                                       {1, 2, 0.5, 150},  {1, 3, 0.5, 130}, {3, 3, 0.5, 7}};
    for (const auto& [interpolator, extrapolator, u, red] : cases) {
        CFillBitmapMesh mesh;
        mesh.Create(1, 2);
        for (size_t i = 0; i < 6; ++i)
            mesh.SetNodeColour(mesh.GetJunctions()[i], CRGBColour(std::array{40, 80, 200}[i % 3]));
        mesh.SetInterpolator(Render_Interpolator(interpolator));
        mesh.SetExtrapolator(Render_Extrapolator(extrapolator));
        const auto map = BitmapOf(Picture(Layout::Rgb24, Words(2000, 7), 1));
        // Two patches over 2000 pixels make each 1000 wide, so u = 0.25 in the second is read at
        // pixel 1250.
        mesh.Scan(*map, {0, 0, 2000, 500});
        EXPECT_NEAR(*map->GetBits({int(1000 + 1000 * u), 0}), red, 1) << interpolator << " " << extrapolator;
    }
}

TEST(MeshGradient, FollowsTheWholeTransform) {
    const auto fill  = FillOf(*MakeGradient(2, 3, placed));
    const auto plain = Drawn(*fill);
    Show(*plain, "mesh-gradient");
    // The corner lies outside the mesh and held noise, so drawing must have cleared it. The
    // comparisons below use zero alpha to tell which pixels the mesh reached.
    EXPECT_EQ(WordsOf(*plain)[0], 0u);

    for (const bool turn : {false, true}) {
        // The turn maps (x, y) to (400 - y, x) and the mirror maps it to (400 - x, y), which match
        // RotateRight90 and FlipH on a 400 by 400 bitmap.
        const T2DLtGeneral transform =
            turn ? T2DLtGeneral(0, -1, 400, 1, 0, 0) : T2DLtGeneral(-1, 0, 400, 0, 1, 0);
        const auto wanted = plain->Clone();
        // Both branches of the conditional must be void, hence the cast.
        turn ? void(wanted->RotateRight90()) : wanted->FlipH();
        const auto moved = fill->Clone();
        moved->Transform(transform);
        const View view = *wanted;
        // The transform may come with the drawing or be applied to the fill beforehand; both must
        // give the same picture. Only the clone is changed, so the next round starts from the same
        // fill.
        for (const auto& drawn : {Drawn(*fill, transform), Drawn(*moved)}) {
            const auto off =
                Compare(*drawn, view, 4, 1, [&](int x, int y) { return BytesAt(view, x, y)[3] != 0; });
            EXPECT_LE(off.most, 2);
            EXPECT_GT(off.pixels, 100000);
        }
    }
    // The mesh becomes 340 * 0.002 = 0.68 pixels high, and then nothing at all is expected to be
    // drawn.
    EXPECT_EQ(WordsOf(*Drawn(*fill, T2DLtScale(1, 0.002))), Words(400 * 400, 0)) << "lower than a pixel";
}

TEST(MeshGradient, TilesFromManyThreadsAreTheWhole) {
    for (const SpanFormat format : {SpanFormat::Bgra, SpanFormat::Cmyk}) {
        const auto mesh = MakeGradient(3, 3, placed);
        mesh->GetNodeColour(mesh->GetJunction(1, 1))->SetAlpha(10);
        const auto        fill = FillOf(*mesh);
        const FillDrawing drawing{T2DLtRotate(700) + T2DLtScale(1.3)};
        const auto        whole = CreateSpanMap(format, page.Size(), true),
                   tiled        = CreateSpanMap(format, page.Size(), true);
        DrawSpans(*whole, *fill->Prepare(drawing, format, page), {format, page});
        // The 25 tiles of 80 by 80 cover the page without overlapping, so threads write to
        // separate pixels of one map. Each calls Prepare on the shared fill, which therefore must
        // not change the fill in ways other threads can see.
        ParallelFor(25, [&](int i) {
            const CRect tile(CPoint(i % 5 * 80, i / 5 * 80), CSize(80, 80));
            DrawSpans(*tiled, *fill->Prepare(drawing, format, tile), {format, tile});
        });
        EXPECT_EQ(WordsOf(*whole), WordsOf(*tiled));
        EXPECT_EQ(whole->GetAlphaAtPixel(0, 0), 0);
        // Follows the junction with alpha 10 through the mesh's box and the drawing's transform.
        // The point need not fall on a pixel centre, hence the tolerance.
        const CPoint faint = drawing.transform.ApplyTo(mesh->GetJunction(1, 1)->GetMappedPoint(placed));
        EXPECT_NEAR(whole->GetAlphaAtPixel(faint.x, faint.y), 10, 3);
    }
}

TEST(MeshGradient, TakesTheDrawModeOfADrawingAndKeepsNothingOfIt) {
    // Clears cyan and leaves the other inks alone, so its effect is easy to tell apart. The using
    // line keeps the base's other Process overloads from being hidden by this one.
    struct NoCyan : CDrawMode {
        using CDrawMode::Process;
        void Process(BYTE* cyan, BYTE*, BYTE*, BYTE*, const CGDIColourTransform*, const CColour*,
                     const CColour*, int) const override {
            *cyan = 0;
        }
    } const mode;
    const auto fill = FillOf(*MakeGradient(1, 1, placed, true));
    const auto map  = CreateSpanMap(SpanFormat::Cmyk, page.Size(), true);
    map->GetAlpha(false)->Clear(0);
    ASSERT_TRUE(fill->Draw_LPF(map.get(), {.transform = {}, .drawMode = &mode}));
    // Drawn again with the same fill but without the mode: cyan has to come back, which shows that
    // the fill did not keep it.
    const auto plain = Drawn(*fill, {}, Layout::Cmyk32);
    EXPECT_GT(plain->GetBits({200, 200})[0], 0);
    EXPECT_EQ(map->GetBits({200, 200})[0], 0);
    EXPECT_EQ(map->GetBits({200, 200})[1], plain->GetBits({200, 200})[1]);
    // The corner is outside the mesh and its alpha was cleared to 0, so the 255 comes from the
    // drawing.
    EXPECT_EQ(map->GetAlphaAtPixel(0, 0), 255);
    EXPECT_EQ(fill->GetMesh()->GetSamplesDimension(), 4);
    fill->GetMesh()->Scan(*map, placed);
    // Unlike drawing through the fill, scanning the mesh directly changes its own sample
    // dimension, here from 4 to 5.
    EXPECT_EQ(fill->GetMesh()->GetSamplesDimension(), 5);
}

TEST(MeshGradient, NewJunctionsTakeTheColourBetween) {
    const auto between = [](const CColour& a, const CColour& b, double t) {
        CFillBitmapMesh mesh;
        mesh.Create(1, 1);
        for (T2DMesh_Node* junction : mesh.GetJunctions())
            mesh.SetNodeColour(junction, junction->GetPosition().x == 0 ? a : b);
        // The spline is inserted from the right-hand junction backwards, so the distance is 1 - t
        // for a point at t from the left. It adds a column, and the new junctions become (0, 1)
        // and (1, 1).
        mesh.InsertSpline(mesh.GetJunction(0, 1), Mesh_PrevCol, 1 - t);
        // Cloned because the mesh's own colour goes when the spline is deleted on the next line.
        auto colour = mesh.GetNodeColour(mesh.GetJunction(1, 1))->Clone();
        mesh.DeleteSplines(mesh.GetJunction(0, 1), false);
        // Counts the colours still stored. Back at four junctions there must be four, so those of
        // the removed junctions may not linger.
        int left = 0;
        for (auto position = mesh.GetFirstColourPosition(); position; ++left)
            mesh.GetNextColour(position);
        EXPECT_EQ(left, 4);
        return colour;
    };
    // Halfway, each channel is 127.5, which becomes 0x80 in red and blue but 127 in alpha. The
    // transparent end still counts fully towards the colour.
    EXPECT_TRUE(between(CRGBColour(0x0000FF), CRGBColour(0xFF0000, {}, 0, 0), 0.5)
                    ->IsEqual(CRGBColour(0x800080, {}, 0, 127)));
    // A quarter of the way, 0xC8 (200) falls to 150, or 0x96, and 0x64 (100) gives 25, or 0x19. A
    // CMYK and an RGB end do not mix into a CMYK colour.
    EXPECT_TRUE(
        between(CCMYKColour(0xC8000000), CCMYKColour(0x00000064), 0.25)->IsEqual(CCMYKColour(0x96000019)));
    EXPECT_FALSE(between(CCMYKColour(0xC8000000), CRGBColour(0), 0.25)->IsCMYKPreferred());

    struct Linked : CRGBColour {
        using CRGBColour::CRGBColour;
        bool                     IsLinked() const override { return true; }
        // Without its own Clone, a copy would be a plain CRGBColour and lose the link.
        std::unique_ptr<CColour> Clone() const override { return std::make_unique<Linked>(*this); }
    };
    // Two linked colours that differ only in tint stay linked and mix the tint: 20 + 0.25 * 60 =
    // 35.
    const auto tint = between(Linked(99, {}, 20), Linked(99, {}, 80), 0.25);
    EXPECT_TRUE(tint->IsLinked());
    EXPECT_EQ(tint->GetTint(), 35);
}

TEST(MeshGradient, EditsGoToTheSelectionIfThereIsOne) {
    const auto fill = FillOf(*MakeGradient(1, 2, placed));
    auto&      mesh = *fill->GetMesh();
    const auto same = fill->Clone();
    EXPECT_TRUE(*same == *fill);
    EXPECT_EQ(fill->GetTypeAsString(), u"Mesh");
    // Nothing is selected yet, so this reaches the whole mesh; the 200 is what the unselected
    // junctions still hold further down.
    fill->SetAlpha(200);
    EXPECT_FALSE(*same == *fill);

    mesh.GetJunction(1, 1)->SetSelected(true);
    mesh.GetJunction(1, 2)->SetSelected(true);
    // The colour passed in belongs to a junction that is itself being recoloured, so the setter
    // has to cope with an argument from its own mesh.
    mesh.SetSelectedNodesColour(*mesh.GetNodeColour(mesh.GetJunction(1, 1)));
    fill->SetAlpha(9);
    // The fill reports the selection's alpha, while the mesh goes on reporting that of its first
    // junction, which is not selected.
    EXPECT_EQ(fill->GetAlpha(), 9);
    EXPECT_EQ(mesh.GetAlpha(), 200);
    EXPECT_EQ(mesh.GetColour(), mesh.GetNodeColour(mesh.GetFirstNode()));
    EXPECT_EQ(mesh.GetSelectedNodesColour(), mesh.GetNodeColour(mesh.GetJunction(1, 2)));

    CFillDiscreteMesh empty, other;
    empty.SetAlpha(3);
    // With no junctions there is nothing to set, and the 3 must not leak into another empty mesh
    // through a shared default.
    EXPECT_EQ(other.GetAlpha(), 255);
    EXPECT_TRUE(empty == other);
    EXPECT_FALSE(empty == *fill);
}

TEST(MeshGradient, IsComparedByItsColoursAndNotByItsLastScan) {
    const auto mesh = MakeGradient(1, 1, placed);
    mesh->SetNodeColour(mesh->GetFirstNode(), CCMYKColour(MakeKymc(0, 0, 0, 255)));
    CFillBitmapMesh copy;
    // Assigns only the net part of the mesh, before the scan, so that the scan's results exist on
    // one side of the comparison alone.
    static_cast<T2DMesh_Net&>(copy) = *mesh->CloneGDI();
    mesh->Scan(*BitmapOf(Blank(Layout::Cmyk32, 9, 9)), {0, 0, 9, 9});
    EXPECT_TRUE(copy == *mesh);

    const CCMYKColour rich(MakeKymc(255, 255, 255, 255)), richer(MakeKymc(254, 255, 255, 255));
    // The test needs two inks that differ yet look the same in RGB. After an RGB scan their
    // samples cannot tell them apart, so equality has to look at the colours themselves.
    ASSERT_EQ(rich.GetRGB(), richer.GetRGB());
    mesh->SetNodeColour(mesh->GetFirstNode(), rich);
    copy = *mesh;
    copy.SetNodeColour(copy.GetFirstNode(), richer);
    mesh->Scan(*BitmapOf(Blank(Layout::Bgr32, 9, 9)), {0, 0, 9, 9});
    EXPECT_FALSE(*FillOf(*mesh) == *FillOf(copy));
}

TEST(MeshGradient, ShowsVisitorsEveryJunctionAndStandsInByTheirMean) {
    struct Reddener : CColourVisitor {
        BYTE red = 0;
        // Gives a different red on each visit: 40, 80, 120 and 160 for the four junctions, whose
        // mean is 100. A junction skipped or visited twice would shift it.
        void VisitColour(CColour* colour) override { colour->SetRGB(RGB(red += 40, 0, 7)); }
    } visitor;
    const auto fill = FillOf(*MakeGradient(1, 1, placed));
    fill->Accept(&visitor);
    EXPECT_EQ(fill->GetStandInColour()->GetRGB(), RGB(100, 0, 7));
}

TEST(MeshGradient, ANewBoxLeavesItWhereItIs) {
    const auto   mesh   = MakeGradient(2, 2, {});
    const CPoint before = mesh->GetJunction(1, 1)->GetMappedPoint(placed);
    // The first box only places the mesh, since there was none to convert from. The second must
    // rescale the positions: a page point (200, 200), halfway across placed, is 0.375 across and
    // 3.75 down the new box, so positions may go beyond 1.
    mesh->SetBBox(placed); // from none
    mesh->SetBBox({-100, 50, 700, 90});
    EXPECT_EQ(mesh->GetJunction(1, 1)->GetMappedPoint(mesh->GetRect()), before);
}

} // namespace
} // namespace test
