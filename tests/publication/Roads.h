// Every way from a page to pixels
#pragma once

#include "tests/publication/Chance.h"
#include "tests/publication/TargetPage.h"

#include <functional>
#include <string>
#include <vector>

namespace test {

// What a host draws, on a render context or on a target
class Page {
public:
    static constexpr int   points = 200, point = 1000;
    static constexpr CRect paper{0, 0, points* point, points* point};

    virtual ~Page() = default;

    virtual void RenderOn(CRenderContext&) = 0; // with what is pushed before it renders
    virtual void Draw(TargetPage&);             // unless it is overridden, what a metafile has recorded

    bool hasGroups = false; // which only targets draw, or what else they draw in their own way
};

// A host's renderer, written where it is needed
template <class Draw>
void RenderPart(CRenderContext& on, Draw draw) {
    struct Part : CRenderer {
        explicit Part(Draw& given) : draw(given) {}
        void Render(CRenderContext* context) override { draw(*context); }

        Draw& draw;
    } part(draw);
    on.Render(&part);
}

template <class Draw>
void RenderPart(TargetPage& on, Draw draw) {
    draw(on);
}

// What is recorded into an own metafile, and played there
template <class Draw>
void PlayRecorded(CRenderContext& on, const CRect& box, Draw draw) {
    TovixMetaFileRC recorder;
    draw(recorder);
    recorder.DetachMetaFile()->Play(&on, box);
}

template <class Draw>
void PlayRecorded(TargetPage& on, const CRect& box, Draw draw) {
    TovixMetaFileRC recorder;
    draw(recorder);
    on.Play(*recorder.DetachMetaFile(), box);
}

using Picture = CPtr<CBitmap>;
using Output  = std::function<Picture(Page&)>;

struct Way {
    std::string name;
    Output      got, wanted;
    Names       beyond = {}; // what it cannot hold, as traits of random pages
};

std::vector<Way> MakeWays(const std::string& pattern); // those whose names fit

// A movie of the page, in pixels of a third of a point. It traces "done".
std::vector<BYTE> MakeMovie(Page&);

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
