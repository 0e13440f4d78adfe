/*
 * Checks the state that a device keeps between drawing calls, using CNullDevice. Warnings, clip
 * regions, processed colours and clip areas are set through the public methods and read back,
 * directly or after a replay into another render context. The hostile tests concern ownership: a
 * clone must hold its own copies of what the host lent to the device, and a very long chain of
 * clip areas must be freed with it.
 */
#include "src/colour/ColourProcessing.h"
#include "src/fills/Transparency.h"
#include "src/lines/LineStyleSolid.h"
#include "tests/support/Recorder.h"

using namespace test;

namespace {

// The page name becomes part of the text, so the same warning is kept once without a page and once
// for Page 1. A failed Check returns false, adds its own warning and reports one mistake.
TEST(Device, EachWarningIsKeptOnce) {
    Mistakes    mistakes;
    CNullDevice device;
    device.OutputWarning(u"Low ink");
    device.OutputWarning(u"Low ink");
    device.SetPageName(u"Page 1");
    device.OutputWarning(u"Low ink");
    EXPECT_TRUE(device.Check(true, 521));
    EXPECT_FALSE(device.Check(false, 521, 7));

    const CStringArray expected{u"Low ink", u"Page 1: Low ink",
                                u"Page 1: An error occurred and rendering of this page was abandoned (7)"};
    EXPECT_EQ(device.GetOutputWarnings(), expected);
    EXPECT_EQ(mistakes.count, 1);
}

TEST(Device, ClipRegionsLetThroughOnlyWhatMeetsOneOfThem) {
    CNullDevice device;
    device.SetDeviceClipRect({0, 0, 25, 100});
    device.PushClipRegion({0, 0, 10, 10});
    // The regions add up instead of cutting each other, and leave a gap from 10 to 20. The
    // device's own clip ends at 25, in the middle of the second.
    device.PushClipRegion({20, 0, 30, 10});

    const struct {
        // The rectangle is cut to the box round both regions and not to a single one: 5 to 90
        // becomes 5 to 25, across the gap. A rectangle that is not visible may come back unchanged
        // or empty, so callers must go by the result.
        CRect given, left;
        bool  visible;
    } cases[] = {{{12, 0, 18, 10}, {12, 0, 18, 10}, false},
                 {{5, 5, 90, 90}, {5, 5, 25, 10}, true},
                 {{40, 0, 50, 10}, {40, 0, 50, 10}, false},
                 {{0, 50, 10, 60}, {}, false}};
    for (const auto& [given, left, visible] : cases) {
        CRect rect = given;
        EXPECT_EQ(device.DeviceRectClip(rect), visible);
        EXPECT_EQ(rect, left);
    }

    CRect rect(0, 0, 5, 5);
    EXPECT_FALSE(device.ApplyClipping(rect)) << "it keeps no frame";
}

TEST(Device, ColoursComeOutProcessedAndMarked) {
    CNullDevice device;
    // A shade of -50 halves the channels, so 200 becomes 100 and 100 becomes 50.
    device.SetShade(-50);
    const CRGBColour colour(RGB(200, 100, 0));
    const auto       rgb = device.ProcessDeviceColour(&colour, false);
    EXPECT_EQ(rgb->GetRGB(), RGB(100, 50, 0));
    EXPECT_TRUE(rgb->IsDeviceCol());
    EXPECT_TRUE(device.ProcessDeviceColour(&colour, true)->IsCMYKPreferred());
}

TEST(Device, ClipAreasAreReplayedIntoAnotherRenderContext) {
    Recorder             source, other;
    const T2DArrayPoint  first(CRect(0, 0, 100, 100), true), second(CRect(50, 50, 200, 200), true);
    const ClipParameters soft(nullptr, 8, WINDING);
    source.PushClipArea(&first, nullptr, &soft);
    source.PushClipArea(&second);

    // The transform leads from the other context to this one, so areas are divided by 2 on the
    // way: the common part from 50 to 100 becomes 25 to 50, and the feather 8 becomes 4.
    source.Device().PushClipAreasToRC(&other, T2DLtScale(2));
    EXPECT_EQ(other.GetClipArea()->GetBBox(), CRect(25, 25, 50, 50));
    EXPECT_EQ(other.Device().GetState().clipAreas->parameters.feather, 4);
    EXPECT_EQ(other.Device().GetState().clipAreas->parameters.fillMode, WINDING);

    source.Device().PopClipAreasFromRC(&other);
    EXPECT_TRUE(other.GetClipArea()->IsEmpty());
}

TEST(DeviceHostile, ACloneOutlivesEverythingThatTheHostLent) {
    std::unique_ptr<CDevice> clone;
    {
        // All numbers in this block differ, so an attribute that ends up in the wrong place shows.
        const auto        fill     = Kernel::MakePtr<CFillSolid>(RGB(1, 2, 3));
        const auto        reColour = std::make_unique<CRGBColour>(RGB(4, 5, 6));
        CColourAttributes attributes(7, 8);
        CTransparencyFlat half(128);
        CLineStyleSolid   edge(9);
        CGDIPen           pen(RGB(0, 0, 0), 10);
        CGDIFont          font(u"Any", 11);
        fill->SetReColour(reColour.get());

        // It lives on the stack, so the clone cannot keep it alive with a reference and needs a
        // copy.
        CGDIColourTransform  uncounted;
        const T2DPolyPolygon area(CRect(0, 0, 12, 12));
        const ClipParameters parameters(&edge, 13, WINDING);

        CNullDevice device;
        device.SetFill(fill.get());
        device.SetTransparency(&half);
        device.SetEdge(&pen);
        device.SetFont(&font);
        device.SetReColour(reColour.get());
        device.SetColourAttributes(&attributes);
        device.SetColourTransform(&uncounted);
        device.PushClipArea(&area, &parameters);
        device.SetClipArea(&area);

        clone = device.Clone();
        // Changing the originals after the cloning shows whether the clone shares them; the end of
        // the block then destroys them all.
        fill->SetColour(CRGBColour());
        attributes.Initialise();
        edge.SetWidth(0);
        device.PopClipArea();
    }

    // The reference makes the next line an assignment to itself, which must not release the
    // attributes before copying them.
    const CDevice& same = *clone;
    *clone              = same;
    ASSERT_TRUE(dynamic_cast<CNullDevice*>(clone.get()));
    EXPECT_EQ(clone->GetFill()->GetLastColour()->GetRGB(), RGB(1, 2, 3));
    ASSERT_TRUE(clone->GetFill()->GetReColour()) << "a fill's own adjustments travel with it";
    EXPECT_EQ(clone->GetTransparency()->GetLastColour()->GetIntensity(), 128);
    EXPECT_EQ(clone->GetReColour()->GetRGB(), RGB(4, 5, 6));
    EXPECT_EQ(clone->GetColourAttributes()->GetContrast(), 8);
    EXPECT_EQ(clone->GetEdge()->GetLineStyle()->GetWidth(), 10);
    EXPECT_EQ(clone->GetFont()->lfHeight, 11);
    EXPECT_FALSE(clone->GetColourTransform()->DestIsCMYK());
    // 12 * 12, the area that was set before the original popped its clip.
    EXPECT_EQ(Area(*clone->GetClipArea()), 144);
    EXPECT_EQ(clone->GetState().clipAreas->parameters.edge->GetWidth(), 9);
    EXPECT_TRUE(clone->HasFeatheredClipArea());
}

TEST(DeviceHostile, ClipAreasThatAreNeverPoppedGoWithTheDevice) {
    auto device = std::make_unique<CNullDevice>();
    device->PushClipArea(nullptr, nullptr);
    // A weak pointer watches the oldest entry without keeping it alive.
    const std::weak_ptr first = device->GetState().clipAreas;
    for (int i = 0; i < 500000; ++i)
        device->PushClipArea(nullptr, nullptr);
    // If the entries released one another from their destructors, half a million nested calls
    // would exhaust the stack here.
    device.reset();
    EXPECT_TRUE(first.expired());
}

} // namespace
