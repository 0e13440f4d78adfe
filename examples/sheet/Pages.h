// The pages of the sample, each A3
#pragma once

#include "Frame.h"

namespace sheet {

constexpr CRect paper(0, 0, 1754 * pixel, 2480 * pixel);
constexpr int   pageCount = 3;

constexpr int bleed = 18 * pixel; // 3 mm

// What every page has
constexpr CRect spotBand(-bleed, -bleed, paper.right + bleed, 36 * pixel);
constexpr CRect pageNumber(1540 * pixel, 110 * pixel, 1680 * pixel, 136 * pixel);
constexpr CRect signature(1377 * pixel, 2422 * pixel, 1677 * pixel, 2448 * pixel);

// Draws on any kind of render context, which brings the colour transform. Once is enough for the contents.
struct Publication : CRenderer {
    explicit Publication(int page) : number(page) {}

    void Render(CRenderContext*) override;

    const int number; // of the page, from 1
    Contents  contents;
};

} // namespace sheet
