// Every way from a page to pixels
#pragma once

#include "tests/publication/Chance.h"
#include "tests/publication/TargetPage.h"

#include <functional>
#include <string>
#include <vector>

namespace test {

// Drawn by the calls of a render context, or of a render target
struct Page : CRenderer {
    static constexpr int   points = 200, point = 1000;
    static constexpr CRect paper{0, 0, points* point, points* point};

    virtual void RenderOn(CRenderContext& context) { context.Render(this); } // with what is pushed before
    virtual void Draw(TargetPage&); // unless it is overridden, what a metafile has recorded

    bool hasGroups = false; // which only targets draw
};

using Picture = CPtr<CBitmap>;
using Output  = std::function<Picture(Page&)>;

struct Way {
    std::string name;
    Output      got, wanted;
    Names       beyond = {}; // what it cannot hold, as traits of random pages
};

std::vector<Way> MakeWays(const std::string& pattern); // those whose names fit

// What comes out beside what is wanted, at a pixel to the point
struct Trial {
    Trial(const Way&, Page&);

    bool Passes() const { return failure.empty() && wrong <= 0.5; }
    void Expect(const std::string& name, const std::string& content) const; // leaves pictures of what fails

    Picture     got, wanted;
    double      wrong = 0; // per cent
    std::string failure;
};

} // namespace test
