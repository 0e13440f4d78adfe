/*
 * Checks transparency groups and blend backgrounds by drawing one scene in two ways and comparing
 * the pixels: with and without groups, on the target and through Ghostscript, with groups painted
 * sparsely or all over. BothWays keeps a target and the text of a PDF page in step for this, and
 * its pushes and pops must balance before the page is rendered. The other tests work out single
 * pixels or the inked area by hand, down to targets that run out of bitmaps.
 */
#include "platform/base/Text.h"
#include "src/bitmaps/MemoryBitmap.h"
#include "tests/rendertarget/Target.h"
#include "tests/support/Files.h"

#include <fstream>
#include <random>

using namespace test;
using Options = RenderTargetTransparencyGroupOptions;

namespace {

// Colours as far as they show
int VisibleDistance(const TovixPixels::View& a, const TovixPixels::View& b) {
    int most = 0;
    for (int y = 0; y < a.height; ++y)
        for (int x = 0; x < a.width; ++x) {
            const Pixel first = PixelOf(a, x, y), second = PixelOf(b, x, y);
            most = std::max(most, std::abs(first.back() - second.back()));
            // Colours are weighted by their alpha, so what lies under alpha zero does not count,
            // and colours 100 apart at alpha 51 count as 100 * 51 / 255 = 20. The last channel is
            // left out because it is the alpha itself.
            for (size_t i = 0; i + 1 < first.size(); ++i)
                most = std::max(most, std::abs(first[i] * first.back() - second[i] * second.back()) / 255);
        }
    return most;
}

TEST(TargetGroups, GroupsThatChangeNothingLeaveThePageAsIfTheyWereNotThere) {
    using namespace Fill;
    const BlendMode modes[] = {Normal,  Darken,    Multiply,  Lighten,    Screen,
                               Overlay, SoftLight, HardLight, Difference, Exclusion};
    const auto      draw    = [&](Target& target, int pageAlpha, bool grouped) {
        // Both drawings start from the same seed, and the group calls take no random numbers, so
        // the triangles and colours are the same with and without groups.
        std::mt19937 random(pageAlpha);
        target.Clear(Translucent(0x60A0E0, pageAlpha));
        target.SetViewTransform(T2DLtScale(0.1));
        for (int i = 0; i < 24; ++i) {
            // Pushes come at 2, 8, 14 and 20 and pops at 10 and 22, so groups nest up to three
            // deep and two are still open after the loop. The loop at the end closes those.
            if (grouped && i % 6 == 2)
                target.PushBlendBackground({});
            if (grouped && i % 12 == 10)
                target.PopBlendBackground(false);
            const auto      point  = [&] { return CPoint(int(random() % 800), int(random() % 800)); };
            const COLORREF  colour = random() & 0xFFFFFF;
            const CGDIBrush brush  = Blending(colour, modes[i % 10], i % 3 ? 40 + random() % 216 : 255);
            target.DrawPolygon(Path({point(), point(), point()}), &brush, nullptr);
        }
        for (int open = 0; grouped && open < 2; ++open)
            target.PopBlendBackground(false);
    };
    for (const auto format : bothFormats)
        for (const auto blend : {BitmapRenderBlendFormat::Alpha, BitmapRenderBlendFormat::Opaque})
            for (const int pageAlpha : {0, 128, 255}) {
                Target direct({80, 80}, format, blend), grouped({80, 80}, format, blend);
                draw(direct, pageAlpha, false);
                draw(grouped, pageAlpha, true);
                if (blend == BitmapRenderBlendFormat::Opaque) // its alpha bytes mean nothing
                    for (Target* target : {&direct, &grouped})
                        target->GetBitmap()->SetAlphaToValue(255);
                EXPECT_LE(VisibleDistance(direct.View(), grouped.View()), 8)
                    << format << ' ' << blend << ' ' << pageAlpha;
            }
}

// Draws on a render target and writes the same as a PDF page, a point to the pixel.
class BothWays {
public:
    static constexpr int size = 240;

    Target target{{size, size}, Rgba, BitmapRenderBlendFormat::Opaque};

    // PDF counts y from the bottom, so a rectangle from 10 to 40 starts at 240 - 40 = 200 with a
    // height of 30. The q and Q keep the blend mode and the colour from reaching the next shape.
    void Paint(const CRect& rect, COLORREF colour, Fill::BlendMode mode = Fill::Normal, BYTE alpha = 255) {
        target.Paint(rect, Blending(colour, mode, alpha));
        streams.back() += FormatA("q %s %g %g %g rg %d %d %d %d re f Q\n", State(mode, alpha).c_str(),
                                  RedOf(colour) / 255., GreenOf(colour) / 255., BlueOf(colour) / 255.,
                                  rect.left, size - rect.bottom, rect.Width(), rect.Height());
    }

    void Push(const Options& options) {
        target.PushTransparencyGroup({}, options);
        // The options are kept until Pop, since the PDF needs them only once the content of the
        // group is complete. That content collects in a stream of its own.
        open.push_back(options);
        streams.emplace_back();
    }

    void Pop() {
        target.PopTransparencyGroup();
        const Options options = open.back();
        // AddStream takes the group's stream off the stack, so the line that draws the form
        // further down lands in the stream of the parent.
        const int     number  = AddStream(FormatA("/Subtype/Form/BBox[0 0 %d %d]/Resources 4 0 R"
                                                       "/Group<</S/Transparency/CS/DeviceRGB/I %s/K %s>>",
                                                  size, size, options.isolated ? "true" : "false",
                                             options.knockout ? "true" : "false"));
        open.pop_back();
        forms += FormatA("/X%d %d 0 R", number, number);
        // Blend mode and opacity belong to the use of the group, not to the form itself, so they
        // are set just before the form is drawn.
        streams.back() +=
            FormatA("q %s /X%d Do Q\n", State(options.blendMode, options.opacity).c_str(), number);
    }

    // Red, green and blue bytes
    std::vector<BYTE> RenderPdf() {
        // Takes the one stream left, the page's own, so all groups must have been popped. No
        // stream remains after this, so a page can be rendered only once.
        const int content = AddStream({});
        // Objects 3 and 4 were left empty until now, because the page needs the number of its
        // content and the resources need all the states and forms.
        objects[2] = FormatA("<</Type/Page/Parent 2 0 R/MediaBox[0 0 %d %d]/Resources 4 0 R/Contents %d 0 R"
                             "/Group<</S/Transparency/CS/DeviceRGB>>>>",
                             size, size, content);
        objects[3] = "<</ExtGState<<" + states + ">>/XObject<<" + forms + ">>>>";

        std::string file = "%PDF-1.4\n", table = "0000000000 65535 f \n";
        for (size_t i = 0; i < objects.size(); ++i) {
            // The size of the file so far is the offset at which the next object starts, so this
            // line has to come before the object is appended. An entry must be exactly 20 bytes
            // long, which is why a space stands before the line break.
            table += FormatA("%010d 00000 n \n", int(file.size()));
            file += std::to_string(i + 1) + " 0 obj\n" + objects[i] + "\nendobj\n";
        }
        const int        count = int(objects.size()) + 1;
        const TempFolder folder;
        // The stream is a temporary, so the file is closed and complete at the end of this
        // statement, before Ghostscript reads it. The xref table follows the objects directly, so
        // startxref is simply their total size.
        std::ofstream(folder.Path("page.pdf"))
            << file << "xref\n0 " << count << '\n'
            << table << "trailer<</Size " << count << "/Root 1 0 R>>\nstartxref\n"
            << file.size() << "\n%%EOF\n";
        // At 72 dots per inch a point is a pixel, which gives 240 by 240 pixels to match the
        // target.
        const Outcome outcome = test::Run("gs -q -dBATCH -dNOPAUSE -r72 -sDEVICE=ppmraw -o " +
                                          folder.Path("page.ppm") + ' ' + folder.Path("page.pdf"));
        EXPECT_EQ(outcome.output, "");
        const std::vector<BYTE> picture = ReadFile(folder.Path("page.ppm"));
        // Skips the header by counting 3 * 240 * 240 = 172800 bytes from the end. A shorter or
        // empty file gives fewer bytes, and the caller's check of the size then fails.
        return {picture.end() - std::min<size_t>(picture.size(), 3 * size * size), picture.end()};
    }

private:
    std::string State(Fill::BlendMode mode, BYTE alpha) {
        // Indexed by the blend mode, so the names must stand in the order of the enumeration.
        constexpr const char* names[] = {"Normal",    "Darken",    "Multiply",   "ColorBurn",
                                         "Lighten",   "Screen",    "ColorDodge", "Overlay",
                                         "SoftLight", "HardLight", "Difference", "Exclusion"};
        // The number is the length of the text so far, not a count. It grows with each state, so
        // the names stay unique: after /G0 for Normal at full alpha comes /G22.
        const std::string     name    = "/G" + std::to_string(states.size());
        states += name + FormatA("<</BM/%s/ca %g>>", names[mode], alpha / 255.);
        return name + " gs";
    }

    // Wraps the innermost stream in an object and removes it from the stack. PDF numbers objects
    // from 1, so the new size of the list is the number of the object just added; the first stream
    // becomes object 5.
    int AddStream(const std::string& entries) {
        objects.push_back("<<" + entries + "/Length " + std::to_string(streams.back().size()) +
                          ">>\nstream\n" + streams.back() + "\nendstream");
        streams.pop_back();
        return int(objects.size());
    }

    // The first four places are fixed, because other objects refer to them by number: catalogue,
    // pages, page and resources.
    std::vector<std::string> objects{"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                                     "", ""};
    std::vector<std::string> streams{""};
    std::vector<Options>     open;
    std::string              states, forms;
};

// A row for each kind of group, a column for each way of using it. All edges lie on multiples of five.
TEST(TargetGroups, AgreeWithGhostscript) {
    BothWays page;
    page.Paint({0, 0, 240, 240}, RGB(250, 240, 200));
    // Stripes give the groups a backdrop that changes under each shape, so a blend with the wrong
    // backdrop shows.
    for (int x = 0; x < 240; x += 20)
        page.Paint({x, 0, x + 10, 240}, RGB(40 + x / 2, 170, 230 - x / 2));

    for (int row = 0; row < 4; ++row)
        for (int column = 0; column < 4; ++column) {
            const auto at = [&](int x, int y) {
                return CRect(CPoint(60 * column + x, 60 * row + y), CSize(30, 30));
            };
            // The lower two rows knock out and the odd rows are isolated, which covers the four
            // combinations. The columns are plain, with an opacity of 150, multiplied, and, in the
            // upper two rows, with groups nested inside.
            page.Push({.blendMode = column == 2 ? Fill::Multiply : Fill::Normal,
                       .opacity   = BYTE(column == 1 ? 150 : 255),
                       .knockout  = row >= 2,
                       .isolated  = row % 2 == 1});
            page.Paint(at(5, 5), RGB(230, 40, 40), Fill::Normal, 180);
            page.Paint(at(25, 10), RGB(60, 200, 90), Fill::Multiply, 200);
            if (column == 3 && row < 2) {
                // An isolated group inside one that is not isolated, inside the group of the cell:
                // three levels, each with its own opacity or blend mode.
                page.Push({.opacity = 200});
                page.Paint(at(15, 15), RGB(200, 200, 30), Fill::Difference);
                page.Push({.blendMode = Fill::Screen, .isolated = true});
                page.Paint(at(0, 20), RGB(20, 90, 140), Fill::Multiply);
                page.Pop();
                page.Pop();
            }
            page.Paint(at(10, 25), RGB(70, 70, 220), Fill::HardLight, 128);
            page.Pop();
        }
    Show(page.target.View(), "target-groups");

    const std::vector<BYTE> theirs = page.RenderPdf();
    ASSERT_EQ(theirs.size(), 3u * 240 * 240);
    // Samples start at 2 and go in steps of 5, so they stay two pixels away from the edges, where
    // rounding could differ. The target stores blue first and the picture red, hence 2 - channel.
    for (int y = 2; y < 240; y += 5)
        for (int x = 2; x < 240; x += 5)
            for (int channel = 0; channel < 3; ++channel)
                ASSERT_NEAR(page.target.At(x, y)[2 - channel], theirs[3 * (240 * y + x) + channel], 4)
                    << x << ' ' << y;
}

TEST(TargetGroups, AGroupInAKnockoutGroupSeesOnlyWhatLiesUnderBothAndKnocksOutWhereItPaints) {
    Target target;
    target.Clear(CRGBColour(0x808080));
    target.PushTransparencyGroup({}, {.knockout = true});
    target.Paint({0, 0, 20, 20});
    target.PushTransparencyGroup({}, {});
    target.Paint({10, 0, 15, 9}, Blending(0x808080, Fill::Multiply));
    // With the rectangle above, this stretches the inner group around (5, 5) without painting
    // there, so that the black at that point must survive.
    target.Paint({0, 10, 5, 15}, Blending(0x808080, Fill::Multiply));
    target.PopTransparencyGroup();
    target.Paint({15, 15, 20, 20}, Blending(0xFFFFFF, Fill::Normal, 128)); // still knocks out
    target.PopTransparencyGroup();
    // The inner group multiplies with the grey page, not with the black square beneath it: 128 *
    // 128 / 255 = 64. At (17, 17) half white over the same grey gives 192, since the black is
    // knocked out there, too.
    EXPECT_EQ(target.At(12, 5)[0], 64);
    EXPECT_EQ(target.At(5, 5), black);
    EXPECT_EQ(target.At(17, 17)[0], 192);
}

// Groups are made ready where something is painted. One that is painted all over at once, with nothing, must
// look the same, also when the target changes under it.
TEST(TargetGroups, LookTheSameHoweverLittleOfThemIsPainted) {
    const auto draw = [](Target& target, bool allAtOnce) {
        std::mt19937 random(1);
        // The stamp has the pixel format of the target, because bitmaps of another format are
        // refused.
        Target       stamp({30, 20}, target.GetPixelFormat());
        stamp.PaintAll(Blending(0x3060C0, Fill::Normal, 90));
        const auto at     = [&] { return CPoint(int(random() % 100), int(random() % 100)); };
        const auto colour = [&] { return COLORREF(random() & 0xFFFFFF); };
        for (int i = 0; i < 400; ++i) {
            // In a round of 20, groups open at 3, 6 and 13 and close at 9, 18 and 19, so they nest
            // two deep and none is open at the end.
            if (i % 10 == 3 || i % 20 == 6) {
                target.PushTransparencyGroup(i % 3 ? CRect() : CRect(10, 20, 90, 80),
                                             {.blendMode = Fill::BlendMode(random() % 6),
                                              .opacity   = BYTE(100 + random() % 156),
                                              .knockout  = random() % 4 == 0,
                                              .isolated  = random() % 4 == 0});
                // An alpha of zero changes no pixel but makes the whole group ready at once. It
                // takes no random numbers either, so the two drawings stay in step.
                if (allAtOnce)
                    target.PaintAll(Blending(0, Fill::Multiply, 0)); // which looks at the backdrop, too
            } else if (i % 10 == 9 || i % 20 == 18) {
                target.PopTransparencyGroup();
            } else if (i % 7 == 0) {
                target.BlendCompatibleBitmap(stamp.GetBitmap(), at(), Fill::Multiply, 200);
            } else if (i % 17 == 0) {
                target.Clear(CRGBColour(colour()), CRect(at(), CSize(9, 30)));
            } else if (i % 11 == 0) {
                target.DiscreteLine({20, 90}, at(), {.colour = colour()});
            } else {
                target.Paint(CRect(at(), CSize(25, 12)),
                             Blending(colour(), Fill::BlendMode(random() % 12), random() % 256));
            }
        }
    };
    for (const auto format : bothFormats)
        for (const auto blend : {BitmapRenderBlendFormat::Alpha, BitmapRenderBlendFormat::Opaque}) {
            Target little({100, 100}, format, blend), whole({100, 100}, format, blend);
            draw(little, false);
            draw(whole, true);
            EXPECT_EQ(Distance(little.View(), whole.View()), 0) << format << ' ' << blend;
        }
}

// Whatever its opacity: the rim gives way to the rest of the group as far as it covers it.
TEST(TargetGroups, AGroupInAKnockoutGroupHasNoLightRim) {
    const CGDIBrush ink(COLORREF(0));
    for (const bool nested : {false, true}) {
        Target target;
        target.PushTransparencyGroup({}, {.knockout = true});
        target.PaintAll();
        target.PushTransparencyGroup({}, {.opacity = 128});
        if (nested)
            target.PushTransparencyGroup({}, {});
        // At a pixel half covered by the rim, half of the black below has to remain, which gives
        // about 64. Knocking it out completely would let the white page through and give about
        // 191.
        target.DrawEllipse({3, 3, 37, 37}, &ink, nullptr, 0, 36000);
        if (nested)
            target.PopTransparencyGroup();
        target.PopTransparencyGroup();
        target.PopTransparencyGroup();
        int lightest = 0;
        for (int y = 0; y < 40; ++y)
            for (int x = 0; x < 40; ++x)
                lightest = std::max(lightest, target.At(x, y)[0]);
        EXPECT_EQ(target.At(20, 20)[0], 127);
        // The middle is black at alpha 128 over white, 127. No pixel, on the rim or elsewhere, may
        // be lighter than that.
        EXPECT_EQ(lightest, 127);
    }
}

TEST(TargetGroups, AMaskStaysInPlaceHoweverTheGroupIsClipped) {
    const auto mask = Kernel::MakePtr<CMemoryBitmap>(20, 10, 8, Kernel::ColourOrder::Grey);
    for (int i = 0; i < 200; ++i)
        mask->GetBits()[i] = BYTE(i);
    Target target;
    target.SetDeviceClipRect({14, 12, 40, 40});
    target.PushTransparencyGroup({10, 10, 35, 35}, {.mask = mask});
    target.PaintAll();
    target.PopTransparencyGroup();
    // The mask starts at the group's corner (10, 10), not at that of the clip. Pixel (17, 13)
    // therefore reads column 7 of row 3, value 3 * 20 + 7 = 67, and black at that alpha leaves
    // 188.
    EXPECT_EQ(target.At(17, 13)[0], 255 - 67);
    EXPECT_EQ(target.At(13, 13), white);
    // Column 32 is inside the group but beyond the mask, which ends at 30, so nothing shows there.
    EXPECT_EQ(target.At(32, 13), white);
}

TEST(TargetGroups, ErasingStopsAtABlendBackground) {
    Target target;
    target.PushBlendBackground({0, 0, 20, 40});
    target.PaintAll();
    target.Paint({0, 0, 40, 10}, Blending(0, Fill::Erase));
    target.PopBlendBackground(false);
    // The eraser removes the ten rows painted within the background and leaves the white page
    // beneath alone, so 30 rows of 20 pixels remain.
    EXPECT_EQ(target.At(5, 5), white);
    EXPECT_EQ(target.GetInkedArea(), 20 * 30);
}

TEST(TargetGroups, CompatibleBitmapsGoStraightOntoTheTarget) {
    Target page, source({10, 10}), inks({10, 10}, Cmyka);
    source.PaintAll();
    CMemoryBitmap mask(4, 4, 8, Kernel::ColourOrder::Grey);
    mask.Clear(0xFFFFFF);
    // With an opacity of zero, whatever went into this group would vanish, so ink counted at the
    // end must have bypassed it.
    page.PushTransparencyGroup({}, {.opacity = 0});
    EXPECT_TRUE(page.BlendCompatibleBitmap(source.GetBitmap(), {35, -2}, Fill::Normal, 51));
    EXPECT_TRUE(page.BlendCompatibleBitmapMask(source.GetBitmap(), &mask, {0, 0}, Fill::Multiply, 255));
    // Lies entirely off the target: that is not a failure, and adding the size to such a position
    // must do no harm. A bitmap in another format and a null one are refused.
    EXPECT_TRUE(page.BlendCompatibleBitmap(source.GetBitmap(), {INT_MAX, INT_MIN}, Fill::Normal, 255));
    EXPECT_FALSE(page.BlendCompatibleBitmap(inks.GetBitmap(), {}, Fill::Normal, 255));
    EXPECT_FALSE(page.BlendCompatibleBitmap(nullptr, {}, Fill::Normal, 255));
    page.PopTransparencyGroup();
    // At (35, -2) only 5 by 8 pixels of the source are on the target, at 51 / 255 = 0.2, which
    // makes 8; the mask lets 4 by 4 more through, 16.
    EXPECT_NEAR(page.GetInkedArea(), 5 * 8 * 0.2 + 16, 1e-6);
}

TEST(TargetGroups, ADerivedTargetBlendsBitmapsIntoTheOpenGroup) {
    struct Derived : Target {
        using Target::BlendCompatibleDeviceBitmaps;
    } page;
    Target source({10, 10});
    source.PaintAll();
    page.PushTransparencyGroup({5, 0, 40, 40}, {.opacity = 51});
    page.BlendCompatibleDeviceBitmaps(source.GetBitmap(), {0, 0}, nullptr, 255, Fill::Normal);
    page.PopTransparencyGroup();
    // The group starts at column 5, so half of the ten columns are cut off, and its opacity leaves
    // a fifth of the remaining 50.
    EXPECT_NEAR(page.GetInkedArea(), 5 * 10 * 0.2, 1e-6);
}

TEST(TargetGroupsHostile, AGroupWithoutRoomSwallowsItsDrawingAndOneWithoutMemoryPassesItOn) {
    struct Starved : Target {
        mutable int bitmapsLeft = 0;

        bool CreateCompatibleBitmap(CSize size, Kernel::CPtr<CBitmap>& made,
                                    BitmapRenderPixelFormat::Type format) const override {
            // Once the count is used up, each further request fails, so the number chosen decides
            // which of the groups gets no bitmap.
            return bitmapsLeft-- > 0 && Target::CreateCompatibleBitmap(size, made, format);
        }
    };
    for (const int bitmaps : {2, 3, 99}) {
        Starved target;
        target.bitmapsLeft = bitmaps;
        target.PushTransparencyGroup({}, {.opacity = 51});
        // With 99 bitmaps memory is plentiful, but this group lies outside the 40 by 40 target, so
        // what is drawn into it must disappear.
        target.PushTransparencyGroup(bitmaps == 99 ? CRect(50, 50, 60, 60) : CRect(), {});
        target.PushBlendBackground({});
        target.Paint({0, 0, 40, 40});
        target.PopBlendBackground(false);
        target.DiscreteSetPixel(30, 30, 0);
        target.PopTransparencyGroup();
        target.Paint({0, 0, 10, 10});
        target.PopTransparencyGroup();
        // Swallowed drawing leaves the last square alone, 10 * 10 * 0.2 = 20. Where memory was
        // short, the large square passes on to the outer group, 40 * 40 * 0.2 = 320, and the last
        // square adds nothing to black.
        EXPECT_NEAR(target.GetInkedArea(), bitmaps == 99 ? 20 : 320, 1e-6);
        target.Paint({20, 0, 30, 10}); // all are closed
        EXPECT_EQ(target.At(25, 5), black);
        // A shortage of bitmaps is reported once, by the first EndDraw; the second returns zero
        // again.
        EXPECT_EQ(target.EndDraw() == 0, bitmaps == 99);
        EXPECT_EQ(target.EndDraw(), 0);
    }
}

} // namespace
