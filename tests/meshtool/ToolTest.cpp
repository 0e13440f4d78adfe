#include "tests/devices/Canvas.h"
#include "tests/meshtool/Keyboard.h"

#include <TovixGDI/MeshTool.h>
#include <TovixGDI/Meshes.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <sstream>

namespace test {
namespace {

using namespace TovixGDI;

// A window with a net of 2 x 2 patches: its junctions stand at 30, 120 and 210, their control nodes every 30.
class Editor : public CGDIMeshTool, public CWnd {
public:
    std::string notices;
    bool        captured = false;

    explicit Editor(bool fixed)
        : net(fixed ? Kernel::MakePtr<T2DMesh_Net>() : Kernel::CPtr<T2DMesh_Net>(new CWarpMesh)) {
        Create(2, 2);
        notices.clear();
        shown = Paint();
    }

    const T2DMesh_Net& GetNet() const override { return *net; }
    T2DMesh_Net&       GetNet() override { return *net; }
    CRect              GetMeshRect() const override { return {30, 30, 210, 210}; }
    CWnd*              GetWnd() override { return this; }
    CRenderContext*    GetRenderContext() override { return &window; }
    CRenderContext*    GetViewRenderContext() override { return nullptr; }
    void               SetCapture() override { captured = true; }
    void               ReleaseCapture() override { captured = false; }
    void OnModified(GDIMeshTool_Action action) override { notices += std::to_string(int(action)) + " "; }
    void InvalidateRect(const CRect& rect) const override { invalid.push_back(rect); }

    // After each event, what was invalidated must hold every pixel that looks different.
    void Play(const std::string& script) {
        std::istringstream words(script);
        UINT               flags = 0;
        CPoint             mouse;
        for (std::string word; words >> word;) {
            if (word == "to" || word == "click") {
                words >> mouse.x >> mouse.y;
                MouseMove(flags, mouse);
            }
            const std::map<std::string, std::function<void()>> events{
                {"to", [] {}},
                {"click", [&] { LButtonDown(flags, mouse), LButtonUp(flags, mouse); }},
                {"down", [&] { LButtonDown(flags, mouse); }},
                {"up", [&] { LButtonUp(flags, mouse); }},
                {"shift", [&] { flags ^= MK_SHIFT; }},
                {"escape", [&] { KeyDown(VK_ESCAPE, 1, 0); }},
                {"delete", [&] { KeyDown(VK_DELETE, 1, 0); }},
                {"delete-held", [&] { KeyDown(VK_DELETE, 1, KF_REPEAT); }},
                {"ctrl", [&] { keys.down = {VK_CONTROL}, KeyDown(VK_CONTROL, 1, 0); }},
                {"ctrl-up", [&] { keys.down = {}, KeyUp(VK_CONTROL, 1, KF_REPEAT | KF_UP); }},
                {"add", [&] { AddNode(); }},
                {"reinit", [&] { Reinit(); }},
                {"create",
                 [&] {
                Create(1, 1), invalid.push_back({0, 0, side, side});
                 }},
                {"free", [&] { SetSelectedNodesSmoothness(T2DMesh_Node::Free); }},
                {"smooth", [&] { SetSelectedNodesSmoothness(T2DMesh_Node::Continuous); }},
                {"transform", [&] { SetTransformMode(!IsTransformMode()); }},
                {"at-once", [&] { SetSingleClickAddNode(true); }},
                {"patches", [&] { SetPatchDragMode(true); }},
                {"escape-deselects", [&] { SetEscapeDeselectsNodes(true); }}};
            events.at(word)();

            const TovixPixels::View now    = Paint();
            int                     missed = 0;
            for (int y = 0; y < side; ++y)
                for (int x = 0; x < side; ++x)
                    missed += PixelAt(now, x, y) != PixelAt(shown, x, y) &&
                              std::ranges::none_of(
                                  invalid, [&](const CRect& rect) { return rect.PtInRect(CPoint(x, y)); });
            EXPECT_EQ(missed, 0) << "after " << word << " at " << mouse.x << " " << mouse.y;
            shown = now;
            invalid.clear();
        }
    }

    // The size, then each junction that is selected (*) or off the lines of the fresh net
    std::string Describe() const {
        std::string text = std::to_string(net->GetRowCount()) + "x" + std::to_string(net->GetColCount());
        for (const T2DMesh_Node* junction : net->GetJunctions())
            if (const CPoint at = junction->GetMappedPoint(GetMeshRect());
                junction->IsSelected() || at.x % 90 != 30 || at.y % 90 != 30)
                text +=
                    (junction->IsSelected() ? " *" : " ") + std::to_string(at.x) + "," + std::to_string(at.y);
        return text;
    }

    CPoint ControlAt(int row, int column, Mesh_Direction direction) const {
        return net->GetJunction(row, column)->GetNode(direction)->GetMappedPoint(GetMeshRect());
    }

    TovixPixels::View Paint() {
        Canvas canvas(side);
        canvas.Clear(0xC0C0C0);
        Draw(&canvas, false);
        return *canvas.GetBitmap();
    }

private:
    static constexpr int side = 260;

    Kernel::CPtr<T2DMesh_Net>  net;
    Canvas                     window{side};
    Keyboard                   keys{{}};
    TovixPixels::View          shown;
    mutable std::vector<CRect> invalid;
};

TEST(MeshTool, DoesWhatItsScriptsSayWithHostileOnesToo) {
    struct Script {
        const char *events, *net, *notices;
        bool        fixed = false;
    } const scripts[] = {
        // Selecting
        {"click 122 118", "2x2 *120,120", "6 "},
        {"click 120 120 click 30 30", "2x2 *30,30", "6 6 "},
        {"click 120 120 shift click 30 30 click 210 30 click 120 120", "2x2 *30,30 *210,30", "6 6 6 6 "},
        {"click 210 210 to 5 5 down to 200 200 to 130 60 up", "2x2 *30,30 *120,30", "6 6 "},
        {"click 210 210 shift to 5 5 down to 60 60 up", "2x2 *30,30 *210,210", "6 6 "},
        {"click 120 120 escape-deselects escape", "2x2", "6 "},
        {"click 5 5", "2x2", "6 "},
        // Dragging
        {"to 120 120 down to 130 140 to 135 100 up", "2x2 *135,100", "5 5 6 "},
        {"to 120 120 down to 130 140 to 120 120 up", "2x2 *120,120", "5 5 6 "},
        {"to 120 120 down to 130 140 escape to 50 50 up", "2x2 *120,120", "5 "},
        {"click 30 30 shift click 120 30 shift down to 125 40 up", "2x2 *35,40 *125,40", "6 6 5 6 "},
        {"click 30 30 shift click 120 30 shift down to 125 40 up", "2x2 *30,30 *125,40", "6 6 5 6 ", true},
        {"patches to 70 70 down to 60 75 up", "2x2 20,35 110,35 20,125 110,125", "5 6 "},
        {"click 160 160 patches to 140 140 down to 150 150 escape", "2x2", "5 "},
        {"to 75 120 down to 75 90 escape click 75 120 add", "2x3 75,30 75,120 75,210", "5 7 "},
        // Inserting
        {"click 60 75", "2x2", ""},
        {"click 60 75 click 62 74", "3x3 60,30 30,75 60,75 120,75 210,75 60,120 60,210", "7 "},
        {"click 75 31 add add", "2x3 75,30 75,120 75,210", "7 "},
        {"at-once click 29 165", "3x2 30,165 120,165 210,165", "6 "},
        {"click 75 31 click 120 120 add", "2x2 *120,120", "6 "},
        // Deleting
        {"click 120 120 delete-held", "2x2 *120,120", "6 "},
        {"click 120 120 delete", "1x1", "6 8 "},
        {"click 75 120 delete", "1x2", "8 "},
        {"click 75 30 delete", "2x2", "", true},
        {"to 5 5 down to 250 60 up delete", "2x1", "6 8 ", true},
        {"to 5 5 down to 250 250 up delete delete", "1x1", "6 8 "},
        {"to 120 120 down to 130 130 delete to 140 140 up click 30 30", "1x1 *30,30", "5 8 6 "},
        {"click 60 75 to 120 120 down to 130 130 create to 140 140 up", "1x1", "5 1 "},
        {"to 120 120 down to 130 140 up reinit", "2x2", "5 6 10 "},
        // The quad, around the curves of the selection
        {"click 30 30 transform to 50 100 down to 60 105 up delete reinit", "2x2 *40,35", "6 5 6 "},
        {"click 120 120 transform to 210 210 down to 250 230 up transform", "2x2 *140,130", "6 5 6 "},
        {"click 120 120 transform to 120 30 down to 160 30 ctrl up", "2x2 *140,120", "6 5 5 6 "},
        {"click 120 120 transform to 120 30 down to 160 30 ctrl ctrl-up up", "2x2 *120,120", "6 5 5 5 6 "},
        {"click 120 120 transform to 210 210 down to 250 230 escape", "2x2 *120,120", "6 5 "},
        {"transform to 50 50 down to 70 70 up", "2x2", "6 "}};
    for (const Script& script : scripts) {
        SCOPED_TRACE(script.events);
        Editor editor(script.fixed);
        editor.Play(script.events);
        EXPECT_EQ(editor.Describe(), script.net);
        EXPECT_EQ(editor.notices, script.notices);
        EXPECT_FALSE(editor.captured);
    }
}

TEST(MeshTool, HandlesAndCurvesFollowTheMouse) {
    Editor editor(false);
    editor.Play("to 75 120 down to 75 90 up"); // the middle of a curve
    EXPECT_EQ(editor.ControlAt(1, 0, Mesh_NextCol), CPoint(60, 80));
    EXPECT_EQ(editor.ControlAt(1, 1, Mesh_NextCol), CPoint(150, 160));

    editor.Play("to 150 160 down to 150 170 up"); // hidden, so that was a rubber band
    EXPECT_EQ(editor.ControlAt(1, 1, Mesh_NextCol), CPoint(150, 160));

    editor.Play("click 120 120 free to 150 160 down to 170 120 up");
    EXPECT_EQ(editor.ControlAt(1, 1, Mesh_PrevCol), CPoint(90, 80));
    EXPECT_FALSE(editor.DoAllSelectedNodesMatchSmoothness(T2DMesh_Node::Continuous));
    editor.Play("smooth");
    EXPECT_EQ(editor.ControlAt(1, 1, Mesh_PrevCol), CPoint(80, 100));
    EXPECT_EQ(editor.ControlAt(1, 1, Mesh_NextCol), CPoint(160, 140));

    const auto before = editor.GetNet().Clone();
    editor.Play("patches to 180 180 down to 190 170 to 185 190");
    EXPECT_EQ(editor.ControlAt(1, 1, Mesh_PrevCol), CPoint(85, 110)) << "a patch moves rigidly";
    ShowOpaque(editor.Paint(), "mesh-tool");
    editor.Play("escape");
    EXPECT_TRUE(static_cast<CWarpMesh&>(*before) == static_cast<CWarpMesh&>(editor.GetNet()));
}

TEST(MeshTool, ItemsKnowTheirBoxes) {
    Editor editor(false);
    editor.Play("click 30 30");
    const auto boxAt = [&](CPoint mouse) { return editor.HitTest(mouse)->GetBBox(editor.GetMeshRect()); };
    EXPECT_EQ(boxAt({31, 31}), CRect(26, 26, 35, 35));
    EXPECT_EQ(boxAt({60, 31}), CRect(56, 26, 65, 35)); // a handle that shows
    EXPECT_EQ(boxAt({75, 121}), CRect(72, 117, 79, 124));
    EXPECT_EQ(editor.GetAllItems()->GetBBox(editor.GetMeshRect()), CRect(26, 26, 215, 215));
    const auto around = editor.HitTest({60, 30})->GetOperationItems(GDIMeshTool_ItemOperation::Selection);
    EXPECT_EQ(around->GetBBox(editor.GetMeshRect()), CRect(26, 26, 65, 35)); // with its tangent

    editor.Play("transform");
    EXPECT_EQ(boxAt({75, 50}), CRect(27, 27, 124, 124));
}

TEST(MeshTool, ACopyTakesTheModeButNoDrag) {
    Editor editor(false), copy(false);
    editor.Play("patches click 30 30 transform to 50 100 down to 60 105");
    static_cast<CGDIMeshTool&>(copy) = editor;
    EXPECT_TRUE(copy.GetPatchDragMode() && copy.IsTransformMode() && copy.GetQuad() == editor.GetQuad());
    copy.Play("to 70 110 up");
    EXPECT_EQ(copy.notices, "");
}

TEST(MeshTool, ShowsARubberBandWhileItIsDragged) {
    Editor editor(false);
    editor.Play("to 5 5 down to 20 20");
    EXPECT_EQ(PixelAt(editor.Paint(), 12, 5) & 0xFFFFFF, 0x804040u) << "one pixel wide, and sharp";
    editor.Play("up");
    EXPECT_EQ(PixelAt(editor.Paint(), 12, 5) & 0xFFFFFF, 0xC0C0C0u);
}

// As the guide has pages: 750 units to a pixel, which is what a hand can aim at
struct FineEditor : CGDIMeshTool {
    static constexpr int pixel = 750;

    FineEditor() {
        Create(1, 1);
        Click({50'000, 50'000});
    }

    const T2DMesh_Net& GetNet() const override { return *net; }
    T2DMesh_Net&       GetNet() override { return *net; }
    CRect              GetMeshRect() const override { return {50'000, 50'000, 350'000, 350'000}; }
    CWnd*              GetWnd() override { return nullptr; }
    CRenderContext*    GetRenderContext() override { return nullptr; }
    CRenderContext*    GetViewRenderContext() override { return nullptr; }
    T2DLtGeneral       GetLtLogicalToDevice() override { return T2DLtScale(1.0 / pixel); }
    bool               ShouldIgnoreSmallDrag() const override { return true; }
    void               IgnoreSmallDrag() override { ++ignored; }

    void Click(CPoint at) { Drag(at, at); }
    void Drag(CPoint from, CPoint to) {
        MouseMove(0, from);
        LButtonDown(0, from);
        MouseMove(0, to);
        LButtonUp(0, to);
    }
    CPoint GetCorner() const { return net->GetJunction(0, 0)->GetMappedPoint(GetMeshRect()); }

    Kernel::CPtr<T2DMesh_Net> net{new CWarpMesh};
    int                       ignored = 0;
};

TEST(MeshTool, CountsInPixelsWhateverTheUnits) {
    FineEditor editor;
    editor.ignored = 0;
    editor.Drag({50'000, 50'000}, {50'600, 50'000});
    EXPECT_EQ(editor.ignored, 1);
    editor.Drag({50'600, 50'000}, {60'000, 50'000});
    EXPECT_EQ(editor.ignored, 1);
    EXPECT_EQ(editor.GetCorner(), CPoint(60'000, 50'000));

    editor.SetTransformMode(true);
    ASSERT_FALSE(editor.GetQuad().IsInvalid());
    const CPoint before = editor.GetCorner();
    editor.Drag({150'000, 120'000}, {157'500, 135'000});
    EXPECT_EQ(editor.GetCorner(), before + CSize(7'500, 15'000));

    const CPoint corner = editor.GetQuad().GetHandlePoint(CMeshTransformQuad::BottomRight).Round();
    editor.Drag(corner + CSize(3 * FineEditor::pixel, 0), corner + CSize(-60'000, -60'000));
    EXPECT_LT(editor.GetQuad().GetHandlePoint(CMeshTransformQuad::BottomRight).x, corner.x - 50'000);
    editor.DeselectNodes();
    editor.SetTransformQuadPosition();
    EXPECT_TRUE(editor.GetQuad().IsInvalid());
}

} // namespace
} // namespace test
