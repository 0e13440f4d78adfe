#include "tests/devices/Canvas.h"
#include "tests/meshtool/Keyboard.h"

#include <TovixGDI/MeshTool.h>

#include <gtest/gtest.h>

namespace test {
namespace {

using Quad = TovixGDI::CMeshTransformQuad;

const T2DLtGeneral toPixels = T2DLtScale(2);

// From (100, 100) to (300, 200) in pixels
Quad MakeQuad() {
    Quad quad;
    quad.SetPoints(T2DDblQuad(CRect(50, 50, 150, 100)));
    return quad;
}

std::vector<int> PixelsOf(const Quad& quad) {
    std::vector<int> numbers;
    for (const auto handle :
         {Quad::TopLeft, Quad::TopRight, Quad::BottomRight, Quad::BottomLeft, Quad::Centre}) {
        numbers.push_back(quad.GetHandlePoint(toPixels, handle).x);
        numbers.push_back(quad.GetHandlePoint(toPixels, handle).y);
    }
    return numbers;
}

void Drag(Quad& quad, CPoint from, CPoint to) {
    quad.OnMouseMove(toPixels, from);
    quad.OnLButtonDown(toPixels, from);
    quad.OnMouseMove(toPixels, {7, 9}); // must leave no trace
    quad.OnLButtonUp(toPixels, to);
}

TEST(TransformQuad, TellsWhatTheMouseIsOver) {
    const std::tuple<CPoint, Quad::State, Quad::Transform, Quad::Direction> cases[] = {
        {{203, 152}, Quad::OnHandle, Quad::MoveCentre, Quad::NoDirection},
        {{306, 207}, Quad::OnHandle, Quad::ScaleCorner, Quad::NorthEastSouthWest},
        {{140, 91}, Quad::OnHandle, Quad::ScaleEdge, Quad::NorthSouth},
        {{100, 130}, Quad::OnHandle, Quad::ScaleEdge, Quad::EastWest},
        {{140, 110}, Quad::Inside, Quad::Move, Quad::NoDirection},
        {{200, 82}, Quad::InRotateZone, Quad::Rotate, Quad::North},
        {{90, 212}, Quad::InRotateZone, Quad::Rotate, Quad::SouthWest},
        {{200, 79}, Quad::Nowhere, Quad::NoTransform, Quad::NoDirection}};
    Quad quad = MakeQuad();
    quad.SetDistanceForRotate(20);
    for (const auto& [mouse, state, transform, direction] : cases) {
        EXPECT_EQ(quad.HitTest(toPixels, mouse), state) << mouse.x << " " << mouse.y;
        EXPECT_EQ(quad.GetTransform(), transform);
        EXPECT_EQ(quad.GetDirection(), direction);
    }
    EXPECT_FALSE(quad.PtInQuad(toPixels, {150, 100}));

    const Keyboard keys({VK_SHIFT, VK_CONTROL});
    quad.HitTest(toPixels, {140, 100});
    EXPECT_EQ(quad.GetDirection(), Quad::EastWest) << "the edge slides";
    quad.Clear();
    Drag(quad, {140, 110}, {0, 0});
    EXPECT_TRUE(quad.IsInvalid());
}

TEST(TransformQuad, DragsDoWhatTheKeysChoose) {
    constexpr UINT shift = VK_SHIFT, ctrl = VK_CONTROL, alt = VK_MENU;
    struct Case {
        CPoint           from, to;
        std::set<UINT>   keys;
        std::vector<int> wanted;
    } const cases[] = {
        {{140, 130}, {150, 160}, {}, {110, 130, 310, 130, 310, 230, 110, 230, 210, 180}},
        {{140, 130}, {170, 150}, {shift}, {125, 125, 325, 125, 325, 225, 125, 225, 225, 175}},
        {{200, 150}, {230, 170}, {}, {100, 100, 300, 100, 300, 200, 100, 200, 230, 170}},
        {{200, 150}, {296, 104}, {}, {100, 100, 300, 100, 300, 200, 100, 200, 300, 100}},
        {{400, 150}, {200, 0}, {}, {150, 250, 150, 50, 250, 50, 250, 250, 200, 150}},
        {{400, 150}, {210, 0}, {shift}, {150, 250, 150, 50, 250, 50, 250, 250, 200, 150}},
        {{300, 200}, {340, 260}, {}, {100, 100, 340, 100, 340, 260, 100, 260, 220, 180}},
        {{300, 200}, {350, 200}, {shift}, {100, 100, 340, 100, 340, 220, 100, 220, 220, 160}},
        {{300, 200}, {340, 260}, {alt}, {60, 40, 340, 40, 340, 260, 60, 260, 200, 150}},
        {{300, 200}, {340, 260}, {ctrl}, {100, 100, 300, 100, 340, 260, 100, 200, 210, 165}},
        {{300, 200}, {340, 220}, {ctrl, alt}, {60, 80, 300, 100, 340, 220, 100, 200, 200, 150}},
        {{300, 200}, {340, 220}, {ctrl, alt, shift}, {100, 100, 300, 100, 340, 200, 60, 200, 200, 150}},
        {{200, 100}, {230, 80}, {}, {100, 80, 300, 80, 300, 200, 100, 200, 200, 140}},
        {{200, 100}, {230, 80}, {alt}, {100, 80, 300, 80, 300, 220, 100, 220, 200, 150}},
        {{200, 100}, {230, 80}, {ctrl}, {130, 80, 330, 80, 300, 200, 100, 200, 215, 140}},
        {{200, 100}, {230, 80}, {ctrl, shift, alt}, {130, 100, 330, 100, 270, 200, 70, 200, 200, 150}}};
    for (const Case& one : cases) {
        const Keyboard keys(one.keys);
        Quad           quad = MakeQuad();
        Drag(quad, one.from, one.to);
        EXPECT_EQ(PixelsOf(quad), one.wanted) << &one - cases;
        EXPECT_EQ(quad.IsDragAltered(), one.from != CPoint(200, 150));

        CPoint corner(150, 100);
        quad.TransformPoint(corner);
        EXPECT_EQ(corner, quad.GetHandlePoint(Quad::BottomRight).Round());
    }
}

TEST(TransformQuad, AKeyChangesADragAndACentreKeepsToItsCorner) {
    Keyboard keys({});
    Quad     quad = MakeQuad();
    Drag(quad, {200, 150}, {303, 197});
    const auto before = PixelsOf(quad);

    quad.OnMouseMove(toPixels, {300, 100});
    quad.OnLButtonDown(toPixels, {300, 100});
    quad.OnMouseMove(toPixels, {360, 80});
    EXPECT_EQ(PixelsOf(quad), (std::vector{100, 80, 360, 80, 360, 200, 100, 200, 360, 200}));
    keys.down = {VK_CONTROL};
    EXPECT_EQ(quad.OnKeyChange(toPixels, 'A', 1, 0), 0);
    EXPECT_EQ(quad.OnKeyChange(toPixels, VK_CONTROL, 1, 0), 1);
    EXPECT_EQ(PixelsOf(quad), (std::vector{100, 100, 360, 80, 300, 200, 100, 200, 300, 200}));
    quad.OnMouseMove(toPixels, {900000, 0});
    quad.OnDragCancel();
    EXPECT_EQ(PixelsOf(quad), before);
    EXPECT_FALSE(quad.InDrag());
}

TEST(TransformQuad, DrawnTwiceItIsGone) {
    Canvas     canvas(320);
    const Quad quad    = MakeQuad();
    const auto changed = [&] {
        CRect box;
        for (int y = 0; y < 320; ++y)
            for (int x = 0; x < 320; ++x)
                if (canvas.At(x, y) != 0xFFFFFF)
                    box.UnionRect(box, CRect(x, y, x + 1, y + 1));
        return box;
    };
    quad.DrawXor(&canvas, toPixels);
    ShowOpaque(*canvas.GetBitmap(), "transform-quad");
    EXPECT_EQ(changed(), quad.GetBBox(toPixels));
    EXPECT_EQ(canvas.At(150, 100), 0x7F7F7Fu);
    quad.DrawXor(&canvas, toPixels);
    EXPECT_EQ(changed(), CRect());
}

} // namespace
} // namespace test
