// The pages of the sample, each A3
#pragma once

#include "Frame.h"

namespace sheet {

constexpr CRect paper(0, 0, 1754 * pixel, 2480 * pixel);
constexpr int   pageCount = 3;

void DrawPage(CRenderContext&, int number); // from 1

} // namespace sheet
