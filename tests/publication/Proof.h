// A page of the sample as it ought to look, for holding another against it
#pragma once

#include "examples/sheet/Outputs.h"
#include "platform/pixels/PixelServices.h"
#include "tests/support/PageMeasure.h"
#include "tests/support/Pictures.h"

#include <gtest/gtest.h>

namespace test {

using namespace sheet;

// Per cent of wrong pixels. A fault in one panel would hide in the share of a page, so each has a limit too.
struct Limit {
    double page, panel;
};
constexpr Limit  exact{0, 0}, softEdges{0.05, 0.4}, hardEdges{0.5, 1};
constexpr double mostMissing = 0.1; // of a panel

// A panel with something that a format cannot hold, and how wrong that makes the panel, in per cent
struct Loss {
    CString panel;
    double  atMost;
};

class Proof {
public:
    explicit Proof(int number, RC_ColourOrder order = RC_ColourOrder::Bgr)
        : page(number), wanted(DrawIntoBitmap(page, order)) {}

    void Expect(const TovixPixels::View& got, const std::string& way, Limit limit,
                const std::vector<Loss>& losses = {}) const {
        const std::string name = FormatA("publication-%s-%d", way, page.number);
        Show(*Cut(got, CRect(0, 0, got.width, got.height)), name); // without alpha
        ASSERT_EQ(CSize(got.width, got.height), wanted->Size()) << name;

        double beyond = WrongPixels(got, *wanted);
        for (const auto& [title, area] : page.contents.panels) {
            const CRect  box   = InPage(area);
            const auto   shown = Cut(got, box), right = Cut(*wanted, box);
            const double wrong = WrongPixels(*shown, *right);
            const auto   loss  = std::ranges::find(losses, title, &Loss::panel);
            EXPECT_LE(wrong, loss != losses.end() ? loss->atMost : limit.panel)
                << name << ": " << ToUtf8(title);
            if (loss != losses.end())
                beyond -= wrong * box.Width() * box.Height() / got.width / got.height;
            else // paper is never wrong beside a hairline, so a missing one shows only the other way round
                EXPECT_LE(WrongPixels(*right, *shown, 160), mostMissing) << name << ": " << ToUtf8(title);
        }
        EXPECT_LE(beyond, limit.page) << name;
        if (testing::Test::HasFailure())
            Show(*wanted, name + "-wanted");
    }

    static CRect InPage(const CRect& area) { // pixels
        return {area.left / pixel, area.top / pixel, area.right / pixel, area.bottom / pixel};
    }

    Publication   page;
    CPtr<CBitmap> wanted;

private:
    static CPtr<CLtBitmap> Cut(const TovixPixels::View& view, const CRect& box) {
        const auto part = MakePtr<CLtBitmap>(box.Size(), 24);
        Kernel::CopyPixels(*part, view, &box);
        return part;
    }
};

} // namespace test
