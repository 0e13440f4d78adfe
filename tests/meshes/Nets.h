// Nets to work on, and ways to compare what they draw
#pragma once

#include "platform/objects/Archive.h"
#include "platform/objects/PropertyHelpers.h"
#include "src/colour/CMYKColour.h"
#include "src/colour/RGBColour.h"
#include "tests/rendertarget/PictureTools.h"
#include "tests/support/Pictures.h"

#include <TovixGDI/Meshes.h>

#include <gtest/gtest.h>

namespace test {

using namespace TovixGDI;
using Kernel::CPtr;
using Kernel::MakePtr;
using TovixPixels::Layout;
using TovixPixels::View;

// Moves every node at random, by up to that share of a patch
inline void Shake(T2DMesh_Net& net, double share, unsigned seed = 1) {
    // The fixed seed gives the same net on each run, so a failure can be repeated.
    std::mt19937 random(seed);
    // The draw runs from -1 to 1 in steps of 0.001. With a share of 0.2 and two columns, a node
    // moves by at most 0.1 of the net's width.
    const auto   by = [&](int patches) { return (random() % 2001 / 1000.0 - 1) * share / patches; };
    for (T2DMesh_Node* node : net.GetNodes()) {
        // Two declarators are evaluated in order, so dx takes its number first. As arguments of
        // one call, their order would be left to the compiler.
        const double dx = by(net.GetColCount()), dy = by(net.GetRowCount());
        net.MoveNode(node, {node->GetPosition().x + dx, node->GetPosition().y + dy});
    }
}

inline CPtr<CFillBitmapMesh> MakeGradient(int rows, int columns, const CRect& rect, bool inks = false) {
    const auto mesh = MakePtr<CFillBitmapMesh>();
    mesh->Create(rows, columns);
    mesh->SetRect(rect);
    Shake(*mesh, 0.1);
    // Junctions carry the colours, while handles only shape the patches. This generator is apart
    // from the one in Shake, so changing the bend leaves the colours as they are.
    std::mt19937 random(2);
    for (T2DMesh_Node* junction : mesh->GetJunctions())
        if (inks)
            mesh->SetNodeColour(junction, CCMYKColour(random()));
        else
            mesh->SetNodeColour(junction, CRGBColour(random() & 0xFFFFFF));
    return mesh;
}

inline CPtr<CFillDiscreteMesh> FillOf(const CFillBitmapMesh& mesh) {
    const auto fill = MakePtr<CFillDiscreteMesh>();
    fill->SetMesh(&mesh);
    return fill;
}

// Unbent, or in an envelope style; it bends fills.
inline CPtr<CWarpMesh> MakeWarp(const CRect& box, int style = -1) {
    const auto mesh = MakePtr<CWarpMesh>();
    mesh->Create(2, 3, box, true);
    if (style >= 0)
        mesh->SetFromT2DEnvelopeStyle(style);
    mesh->SetWarpFill(true);
    return mesh;
}

// Opaque, changing by about a level a pixel, and nowhere grey: greys become other inks than their neighbours.
inline CPtr<CBitmap> SmoothPicture(int width, int height, Layout layout = Layout::Bgr24) {
    // The first channel stays within 10 to 130 and the second within 140 to 250, so the two are
    // never equal and no pixel is grey.
    Words words;
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            words.push_back(TovixPixels::Pack<TovixPixels::Colour32>(
                int(70 + 60 * std::sin(x / 55.0 + y / 100.0)), int(195 + 55 * std::cos(y / 50.0)),
                30 + (x + y) * 190 / (width + height), 255));
    // The words are Rgb32; the copy turns them into the layout asked for.
    const auto bitmap = BitmapOf(Blank(layout, width, height));
    Kernel::CopyPixels(*bitmap, Picture(Layout::Rgb32, words, height));
    return bitmap;
}

inline const BYTE* BytesAt(const View& view, int x, int y) {
    return view.Row(y) + TovixPixels::RowBytes(view.layout, x);
}

// `most` and `mean` are per byte, not per pixel; `pixels` tells how many pixels were compared at
// all.
struct Difference {
    int    most = 0, pixels = 0;
    double mean = 0;
};

// Of the first bytes of those pixels around which `counts` holds for some way
template <class Counts>
Difference Compare(const View& a, const View& b, int bytes, int margin, Counts counts) {
    // A pixel counts if `counts` holds in the whole square around it: a margin of 3 asks for 49
    // pixels. The size is taken from `a`, so `b` must be at least as large.
    Difference found;
    for (int y = margin; y < a.height - margin; ++y)
        for (int x = margin; x < a.width - margin; ++x) {
            bool all = true;
            for (int dy = -margin; all && dy <= margin; ++dy)
                for (int dx = -margin; all && dx <= margin; ++dx)
                    all = counts(x + dx, y + dy);
            found.pixels += all;
            for (int i = 0; all && i < bytes; ++i) {
                const int off = std::abs(BytesAt(a, x, y)[i] - BytesAt(b, x, y)[i]);
                found.most    = std::max(found.most, off);
                found.mean += off;
            }
        }
    // If no pixel counted, the result is all zeros and looks like a perfect match, so callers who
    // filter should check `pixels` too.
    found.mean /= std::max(found.pixels * bytes, 1);
    return found;
}

inline Difference Compare(const View& a, const View& b) {
    return Compare(a, b, int(TovixPixels::RowBytes(a.layout, 1)), 0, [](int, int) { return true; });
}

} // namespace test
