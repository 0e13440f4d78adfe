// Mesh gradients with their editor, envelopes, a warped picture on both roads, and a paper texture

#include "Landscape.h"
#include "Panels.h"

#include <TovixGDI/Colours.h>
#include <TovixGDI/Devices.h>
#include <TovixGDI/Fills.h>
#include <TovixGDI/MeshTool.h>
#include <TovixGDI/Meshes.h>
#include <TovixGDI/RenderTargets.h>

#include <random>
#include <ranges>

namespace sheet {
namespace {

constexpr int gap = 16 * pixel;

// ---- A gradient

// Three by three patches. Its outline is the border of the net, and each curve runs smoothly through its
// junctions.
CPtr<CFillDiscreteMesh> MakeApple(const CRect& box) {
    const T2DDblPoint places[4][4]  = {{{.17, .24}, {.41, .20}, {.59, .20}, {.83, .24}},
                                       {{.08, .47}, {.30, .40}, {.64, .43}, {.92, .47}},
                                       {{.13, .72}, {.36, .69}, {.66, .70}, {.87, .72}},
                                       {{.28, .91}, {.44, .94}, {.56, .94}, {.72, .91}}};
    const COLORREF    colours[4][4] = {
           {RGB(214, 58, 44), RGB(196, 150, 48), RGB(150, 128, 36), RGB(176, 34, 34)},
           {RGB(204, 34, 38), RGB(255, 196, 168), RGB(214, 40, 40), RGB(136, 14, 28)},
           {RGB(170, 22, 32), RGB(222, 52, 44), RGB(178, 20, 32), RGB(112, 12, 26)},
           {RGB(140, 30, 30), RGB(120, 40, 26), RGB(104, 30, 24), RGB(126, 36, 40)}};
    CFillBitmapMesh mesh;
    mesh.Create(3, 3);
    mesh.SetRect(box);
    mesh.SetInterpolator(Interpolator_Bicubic);
    mesh.SetExtrapolator(Extrapolator_Repeat);
    for (int row = 0; row < 4; ++row)
        for (int column = 0; column < 4; ++column) {
            mesh.MoveNode(mesh.GetJunction(row, column), places[row][column]);
            mesh.SetNodeColour(mesh.GetJunction(row, column), CRGBColour(colours[row][column]));
        }

    for (T2DMesh_Node* junction : mesh.GetJunctions())
        for (const Mesh_Direction direction : meshDirections) {
            const T2DMesh_Node *const next    = junction->GetJunction(direction),
                                      *before = junction->GetJunction(OppositeOf(direction));
            if (!next)
                continue;
            if (junction->IsCorner()) // the outline goes on round it
                for (const Mesh_Direction other : meshDirections)
                    before = other != direction && junction->GetNode(other) ? junction->GetJunction(other)
                                                                            : before;
            const T2DDblPoint at = junction->GetPosition(), to = next->GetPosition(),
                              from = before ? before->GetPosition() : at;
            const double share     = at.Distance(to) / from.Distance(to) * 0.36;
            mesh.MoveNode(junction->GetNode(direction),
                          {at.x + (to.x - from.x) * share, at.y + (to.y - from.y) * share});
        }

    // The shoulders, and the dip between them
    const auto moveHandle = [&](int row, int column, Mesh_Direction direction, double x, double y) {
        mesh.MoveNode(mesh.GetJunction(row, column)->GetNode(direction), {x, y});
        mesh.MoveNode(mesh.GetJunction(row, 3 - column)->GetNode(OppositeOf(direction)), {1 - x, y});
    };
    moveHandle(0, 0, Mesh_NextCol, .24, .16);
    moveHandle(0, 1, Mesh_PrevCol, .35, .17);
    moveHandle(0, 1, Mesh_NextCol, .47, .23);
    moveHandle(3, 1, Mesh_NextCol, .48, .92);
    moveHandle(3, 1, Mesh_PrevCol, .39, .965);

    const auto fill = MakePtr<CFillDiscreteMesh>();
    fill->SetMesh(&mesh);
    return fill;
}

void DrawApple(CRenderContext& page, const CFillDiscreteMesh& apple) {
    const CRect box = apple.GetMesh()->GetRect();
    FillBox(page, box, pale);
    {
        T2DCurve stalk;
        stalk.StartCurve(PointIn(box, .5, .25));
        stalk.AddCubic(PointIn(box, .49, .16), PointIn(box, .52, .09), PointIn(box, .58, .05));
        const CPenSession   pen(&page, RGB(96, 62, 30), 7.0 * pixel);
        const CBrushSession hollow(&page, CBrushNone());
        page.Curve(stalk);
    }

    // A mesh has a hard edge, so the shape that it fills lies just inside its border.
    const T2DMesh_Node* node   = apple.GetMesh()->GetFirstNode();
    CRect               inside = box;
    inside.DeflateRect(2 * pixel, 2 * pixel);
    inside.OffsetRect(0, pixel / 2);
    T2DCurve outline;
    outline.StartCurve(node->GetMappedPoint(inside));
    for (const Mesh_Direction direction : meshDirections)
        for (T2DMesh_Curve curve; curve.Set(node, direction); node = node->GetJunction(direction))
            outline.AddCubic(curve.points[1].GetMappedPoint(inside), curve.points[2].GetMappedPoint(inside),
                             curve.points[3].GetMappedPoint(inside));
    outline.AddClose();
    const CBrushSession brush(&page, &apple, CTransparency::GetNull());
    page.Curve(outline);
}

// The least that a host gives the editor
class Editor : public CGDIMeshTool {
public:
    explicit Editor(CFillBitmapMesh& edited) : mesh(edited) {}

    const T2DMesh_Net& GetNet() const override { return mesh; }
    T2DMesh_Net&       GetNet() override { return mesh; }
    CRect              GetMeshRect() const override { return mesh.GetRect(); }
    CWnd*              GetWnd() override { return nullptr; }
    CRenderContext*    GetRenderContext() override { return nullptr; }
    CRenderContext*    GetViewRenderContext() override { return nullptr; }

    void Click(CPoint point) {
        MouseMove(0, point);
        LButtonDown(0, point);
        LButtonUp(0, point);
    }

private:
    CFillBitmapMesh& mesh;
};

// As a window shows it: handles are sized in the pixels of a screen.
CPtr<CBitmap> DrawEditor(const CRect& box) {
    CBitmapRC window;
    Require(window.Create(InPixels(box), CBitmapRC::Depth32, box), "there is no memory for a render context");
    const auto apple = MakeApple(box);
    DrawApple(window, *apple);
    Editor editor(*apple->GetMesh());
    editor.Click(editor.GetNet().GetJunction(1, 1)->GetMappedPoint(box));
    editor.Draw(&window, false);
    return window.GetBitmap();
}

// ---- Warps

void DrawEnvelope(CRenderContext& page, CRect box, int style) {
    FillBox(page, box, pale);
    box.DeflateRect(10 * pixel, 12 * pixel);
    CWarpMesh mesh;
    mesh.SetSrcBBox(box);
    Require(mesh.SetFromT2DEnvelopeStyle(style), "an envelope style is missing");
    mesh.SetWarpFill(true);

    // The word is written at any size, and then fitted into the box.
    const CGDIFont          font = MakeFont(u"Liberation Sans", 100 * pixel, true);
    const CRect             written(0, -71 * pixel, 306 * pixel, 2 * pixel);
    const CMeshSession      warp(&page, &mesh);
    const CTransformSession fitted(&page, box, written);
    const CFontSession      fontSession(&page, font);
    const CBrushSession     brush(&page,
                                  *CGDIBrush::CreateLinearFillBrush(written, blue, style % 2 ? teal : coral));
    page.TextOutW({0, 0}, u"WARP");
}

CPtr<CWarpMesh> MakeFlag(CRect box) {
    box.DeflateRect(14 * pixel, 14 * pixel);
    const auto mesh = MakePtr<CWarpMesh>();
    mesh->Create(1, 4, box, true);
    mesh->SetWarpFill(true);
    const auto wave = [](T2DDblPoint at) {
        return T2DDblPoint(at.x * (0.96 + 0.04 * std::sin(4 * at.y)),
                           0.09 + 0.82 * at.y + (0.03 + 0.07 * at.x) * std::sin(11 * at.x - 1.2 * at.y));
    };

    // Control nodes lie on the wave's tangents; they come after their junctions, so they are moved first.
    for (T2DMesh_Node* node : mesh->GetNodes() | std::views::reverse) {
        const T2DDblPoint from = (node->IsJunction() ? node : node->GetNeighbourJunction())->GetPosition();
        mesh->MoveNode(node,
                       PointBetween(wave(from), wave(PointBetween(from, node->GetPosition(), 0.001)), 1000));
    }
    return mesh;
}

void Prepare(BitmapRenderTarget& target, const CRect& box, COLORREF background) {
    const CSize pixels = InPixels(box);
    Require(target.Create(pixels, BitmapRenderPixelFormat::Rgba, BitmapRenderBlendFormat::Opaque) ==
                BitmapRenderTarget::Success,
            "there is no memory for a render target");
    target.SetViewTransform(T2DLtGeneral(CRect(CPoint(), pixels), box));
    target.Clear(CRGBColour(background));
}

void DrawFlags(CRenderContext& page, const CRect& first, const CRect& second) {
    const auto    flag    = MakeFlag(first);
    const CRect   cloth   = flag->GetSrcBBox();
    const auto    picture = MakeLandscape(InPixels(cloth));
    const CGDIPen hem(ink, 2.0 * pixel);
    FillBox(page, first, pale);
    {
        const CMeshSession warp(&page, flag.get());
        page.DrawBitmap(picture.get(), cloth);
        const CPenSession   pen(&page, hem);
        const CBrushSession hollow(&page, CBrushNone());
        page.Rectangle(cloth);
    }

    const auto drawOnTarget = [&] {
        BitmapRenderTarget target;
        Prepare(target, first, pale);
        target.PushDistortion(MakePtr<WarpMeshDistortion>(flag));
        target.DrawBitmap(picture.get(), cloth, nullptr, nullptr, RenderTargetBitmapQuality::Bilinear);
        target.DrawRectangle(cloth, nullptr, &hem);
        return target.Detach(nullptr);
    };
    page.DrawBitmap(Once(second, drawOnTarget).get(), second);
}

// ---- A texture

// Threads that go over and under, and a little grain; its greys are opacities.
CPtr<CFill> MakeCanvas() {
    constexpr int side  = 96;
    const auto    weave = MakePtr<CMemoryBitmap>(side, side, 8, Kernel::ColourOrder::Grey);
    std::mt19937  random(3);
    for (int y = 0; y < side; ++y)
        for (int x = 0; x < side; ++x) {
            const double across     = ((x / 4 + y / 4) % 2 ? x : y) % 4 - 1.5;
            *weave->GetBits({x, y}) = BYTE(255 - 36 * across * across - random() % 70);
        }
    const auto fill = MakePtr<CFillBitmap>();
    fill->SetBitmapForFill(weave);
    fill->SetDefaultControls({0, 0, side * pixel, side * pixel});
    fill->SetShade(255);
    return fill;
}

CPtr<CBitmap> DrawOnCanvas(const CRect& box) {
    BitmapRenderTarget target;
    Prepare(target, box, RGB(250, 244, 230));
    target.PushBlendTexture({MakeCanvas(), 0});
    const std::pair<T2DDblPoint, COLORREF> discs[] = {
        {{.32, .42}, coral}, {{.68, .42}, teal}, {{.5, .62}, blue}};
    for (const auto& [place, colour] : discs) {
        T2DCurve        disc;
        const CGDIBrush brush(colour, 230);
        disc.AppendEllipse(CSize(box.Height() * 0.3, box.Height() * 0.3), 0, 36000,
                           PointIn(box, place.x, place.y), true);
        target.DrawCurve(disc, &brush, nullptr);
    }
    return target.Detach(nullptr);
}

} // namespace

void DrawMeshes(CRenderContext& page, const CRect& area) {
    CRect rest =
        DrawHeading(page, area, u"Meshes and warps",
                    u"Colours over a net of curves; text, shapes and pictures bent by one; a paper texture");
    CRect upper = CutTop(rest, 400 * pixel, gap), envelopes = upper;
    upper.right    = upper.left + 2 * AboveCaption(upper).Height() + gap;
    envelopes.left = upper.right + gap;

    const auto  apples = Split(upper, 2, 1, gap);
    const CRect whole  = DrawCaption(page, apples[0], u"A mesh gradient of 3 × 3 patches");
    DrawApple(page, *Once(whole, [&] { return MakeApple(whole); }));
    const CRect edited = DrawCaption(page, apples[1], u"In the mesh tool, with one junction selected");
    page.DrawBitmap(Once(edited, [&] { return DrawEditor(edited); }).get(), edited);

    const char16_t* const names[] = {u"Arch down", u"Arch up", u"Bulge",    u"Pinch",
                                     u"Wave",      u"Flag",    u"Wide top", u"Wide bottom"};
    const auto            cells   = Split(envelopes, 4, 2, gap);
    for (int style = 0; style < 8; ++style)
        DrawEnvelope(page, DrawCaption(page, cells[style], names[style]), style);

    const auto lower = Split(rest, 3, 1, gap);
    DrawFlags(page, DrawCaption(page, lower[0], u"A picture and its hem, on a render context"),
              DrawCaption(page, lower[1], u"The same on a render target"));
    const CRect textured = DrawCaption(page, lower[2], u"Shapes under a blend texture");
    page.DrawBitmap(Once(textured, [&] { return DrawOnCanvas(textured); }).get(), textured);
}

} // namespace sheet
