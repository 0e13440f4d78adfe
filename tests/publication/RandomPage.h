// A page made from a seed, on which what a host can push and draw meets in ways that nobody thought of
#pragma once

#include "examples/sheet/Frame.h"

#include <set>

namespace test {

// Each object is a box of one colour until its traits change that. A trait depends on the seed and its own
// name alone, so one can be left out and the others stay: that is how a page shrinks.
class RandomPage : public TovixGDI::CRenderer {
public:
    static constexpr int   points = 200, point = 1000;
    static constexpr CRect paper{0, 0, points* point, points* point};

    using Names = std::set<std::string>; // "2 fill" of one object; "fill" of all; "fill=mesh", one kind of it

    RandomPage(int seed, const Names& leftOut);
    ~RandomPage() override;

    void Render(TovixGDI::CRenderContext*) override;

    std::vector<std::string> traits; // that it has, as "2 fill=mesh"

private:
    class Object;
    void DrawFrom(size_t first, TovixGDI::CRenderContext&) const;

    std::vector<std::unique_ptr<Object>> objects;
};

} // namespace test
