// A page made from a seed, on which what a host can push and draw meets in ways that nobody thought of
#pragma once

#include "tests/publication/Chance.h"
#include "tests/publication/Roads.h"

#include <memory>

namespace test {

class ProgramPage;

// Each object is a box of one colour until its traits change that.
class RandomPage : public Page {
public:
    RandomPage(int seed, Names leftOut);
    ~RandomPage() override;

    void RenderOn(CRenderContext&) override;
    void Draw(TargetPage&) override;
    void Write(ProgramPage&) const;

    std::vector<std::string> traits; // that it has, as "2 fill=mesh"

private:
    class Surroundings;
    class Object;

    template <class On>
    void DrawWhole(On&) const;
    template <class On>
    void DrawBetween(size_t first, size_t end, On&) const;

    bool HasTrait(const std::string& name) const;

    const Names                          leftOut;
    std::unique_ptr<Surroundings>        around; // pushed before the page is rendered
    std::vector<std::unique_ptr<Object>> objects;
    size_t                               firstOfSecondPart = 0; // 0: it is rendered at once
};

} // namespace test
