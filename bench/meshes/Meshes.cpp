// A curved net of 4 x 4 patches on 2400 x 2400 pixels: its gradient beside cairo's mesh pattern, and a
// picture through it beside OpenCV's remap, which is given its maps ready made
#include "TovixGDI/Meshes.h"
#include "bench/support/Measure.h"
#include "src/bitmaps/MemoryBitmap.h"
#include "src/colour/RGBColour.h"
#include "src/fills/SpanMaps.h"

#include <cairo.h>
#include <opencv2/imgproc.hpp>

#include <random>

using namespace TovixGDI;

namespace {

// The margin of 100 pixels around placed leaves 2200 x 2200 for the mesh. Curve shifts a node by
// at most 0.04 of that, which is 88 pixels, so no node leaves the bitmap.
constexpr int side = 2400, pictureSide = 2000;
const CRect   whole(0, 0, side, side), placed(100, 100, side - 100, side - 100);

// The shift in x depends on y alone and the one in y on x alone. Both come from the position read
// before the move. The gradient and the picture go through this same function, so both are
// measured on the same bends.
void Curve(T2DMesh_Net& net) {
    for (T2DMesh_Node* node : net.GetNodes()) {
        const auto [x, y] = node->GetPosition();
        net.MoveNode(node, {x + 0.04 * std::sin(7 * y), y + 0.04 * std::sin(6 * x + 1)});
    }
}

// The first line sets our processor time beside the peer's, taken by the same clock. The second
// compares the work with itself on 8 threads and leaves that clock aside, since processor time
// adds up over the threads and would hide the gain.
template <class Work>
void Report(const std::string& what, Work work, const std::string& peer, double theirs) {
    bench::Report(what, bench::Time<bench::ProcessorClock>(work), peer, theirs);
    bench::Report(what + ", 8 threads", bench::Time(work, 8), "one thread", bench::Time(work));
}

// Rebuilds the mesh as 16 cairo patches, but times the painting alone.
double TimeCairo(const CFillBitmapMesh& mesh, CBitmap& map) {
    cairo_pattern_t* const pattern = cairo_pattern_create_mesh();
    // The quotient and remainder name the junction where a patch starts: patch 6 starts at
    // junction (1, 2).
    for (int patch = 0; patch < 16; ++patch) {
        const T2DMesh_Node* corner = mesh.GetJunction(patch / 4, patch % 4);
        cairo_mesh_pattern_begin_patch(pattern);
        cairo_mesh_pattern_move_to(pattern, corner->GetMappedPoint(placed).x,
                                   corner->GetMappedPoint(placed).y);
        // The step moves along the edge just drawn and then raises the index, so corner and
        // direction stay in pace on the way round the patch.
        for (int edge = 0; edge < 4; corner = corner->GetJunction(meshDirections[edge++])) {
            const T2DMesh_Curve curve(corner, meshDirections[edge]);
            // Point 0 of the curve is where the path already stands, so cairo is given points 1 to
            // 3.
            const auto          at  = [&](int i) { return curve.points[i].GetMappedPoint(placed); };
            // Corner n of a cairo patch is where its side n starts, so edge numbers the colour as
            // well.
            const DWORD         rgb = mesh.GetNodeColour(corner)->GetRGB();
            cairo_mesh_pattern_curve_to(pattern, at(1).x, at(1).y, at(2).x, at(2).y, at(3).x, at(3).y);
            cairo_mesh_pattern_set_corner_color_rgb(pattern, edge, RedOf(rgb) / 255., GreenOf(rgb) / 255.,
                                                    BlueOf(rgb) / 255.);
        }
        cairo_mesh_pattern_end_patch(pattern);
    }
    // The surface draws straight into the bitmap's memory, which must outlive it. A row is taken
    // as 4 x 2400 = 9600 bytes without padding.
    cairo_surface_t* const surface =
        cairo_image_surface_create_for_data(map.GetBits(), CAIRO_FORMAT_ARGB32, side, side, 4 * side);
    cairo_t* const context = cairo_create(surface);
    // Replaces pixels instead of blending, so what an earlier pass left plays no part.
    cairo_set_operator(context, CAIRO_OPERATOR_SOURCE);
    cairo_set_source(context, pattern);
    const double taken = bench::Time<bench::ProcessorClock>([&] { cairo_paint(context); });
    cairo_destroy(context);
    cairo_surface_destroy(surface);
    cairo_pattern_destroy(pattern);
    return taken;
}

void CompareGradients() {
    CFillBitmapMesh mesh;
    mesh.Create(4, 4);
    mesh.SetRect(placed);
    Curve(mesh);
    std::mt19937 random(1);
    for (T2DMesh_Node* junction : mesh.GetJunctions())
        mesh.SetNodeColour(junction, CRGBColour(random() & 0xFFFFFF));
    CFillDiscreteMesh fill;
    fill.SetMesh(&mesh);

    CMemoryBitmap map(side, side, 32, Kernel::ColourOrder::Bgr);
    const double  cairo = TimeCairo(mesh, map);
    Report(
        "mesh gradient into a map", [&] { fill.Draw_LPF(&map, {}, nullptr); }, "cairo", cairo);
    Report(
        "mesh gradient as spans, as devices take it",
        [&] {
        // Prepare is called within the timed work, so its cost counts too.
        DrawSpans(map, *fill.Prepare({}, SpanFormat::Bgra, whole), {SpanFormat::Bgra, whole});
        },
        "cairo", cairo);
}

// Where each pixel comes from: found for every eighth, and spread between them
cv::Mat MakeMap(const CWarpMesh& mesh) {
    cv::Mat coarse(side / 8, side / 8, CV_32FC2), map;
    for (int y = 0; y < coarse.rows; ++y)
        for (int x = 0; x < coarse.cols; ++x) {
            // The middle of a block of 8 x 8 pixels, which is where the linear cv::resize below
            // takes a coarse sample to lie.
            CPoint     point(8 * x + 4, 8 * y + 4);
            // The point is changed in place. Where there is no inverse, -1 becomes -2000, well
            // outside the picture.
            const auto place =
                mesh.InverseApplyTo(&point, 1) ? T2DDblPoint(point, placed) : T2DDblPoint(-1, -1);
            coarse.at<cv::Vec2f>(y, x) = {float(place.x * pictureSide), float(place.y * pictureSide)};
        }
    cv::resize(coarse, map, {side, side});
    return map;
}

void ComparePictures() {
    CWarpMesh mesh;
    mesh.Create(4, 4, placed, true);
    Curve(mesh);
    const cv::Mat map = MakeMap(mesh);
    // Keeps remap on one thread, like the first line of each report.
    cv::setNumThreads(1);
    for (const int bytes : {4, 3}) {
        const auto picture =
            Kernel::MakePtr<CMemoryBitmap>(pictureSide, pictureSide, 8 * bytes, Kernel::ColourOrder::Bgr);
        std::generate_n(picture->GetBits(), picture->GetTotalBytes(), std::mt19937());
        // Must follow the random bytes, which would overwrite the alpha.
        picture->SetAlphaToValue(255);

        // Wraps the picture's memory without a copy. A row of 2000 pixels takes 6000 bytes at 24
        // bits, a multiple of four, so it needs no padding.
        const cv::Mat from(pictureSide, pictureSide, CV_8UC(bytes), picture->GetBits());
        cv::Mat       to;
        const double  remap =
            bench::Time<bench::ProcessorClock>([&] { cv::remap(from, to, map, {}, cv::INTER_LINEAR); });
        CRect covered;
        Report(
            "warped picture of " + std::to_string(8 * bytes) + " bits",
            [&] { mesh.ApplyToBmp(picture, placed, {}, {}, covered, &whole); }, "OpenCV remap", remap);
    }
}

} // namespace

int main() {
    CompareGradients();
    ComparePictures();
}
