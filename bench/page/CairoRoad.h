/*
 * Draws a scene with cairo into an image of its own. The constructor turns the items into cairo
 * paths and patterns, one step for each item and in the same order, so that drawing mostly replays
 * what is ready; boxes are the exception and get their paint while drawing. DrawOn walks items and
 * steps side by side and can be given another context, while Draw uses the road's own and flushes
 * it so that GetPixels can be read. The scene is held by reference and must outlive the road.
 */
#pragma once

#include "bench/page/Scene.h"
#include "src/colour/ColOrder.h"

#include <cairo.h>

namespace page {

class CairoRoad : public Road {
public:
    explicit CairoRoad(const Scene& scene)
        : scene(scene), surface(cairo_image_surface_create(CAIRO_FORMAT_ARGB32, scene.width, scene.height),
                                cairo_surface_destroy),
          context(cairo_create(surface.get()), cairo_destroy), photo(scene.picture.pixels) {
        // MakePath and MakePhoto use the context and the copied pixels, so both have to be set up
        // by now. Boxes get a step too, although DrawBox does not use it, because that keeps the
        // indices equal.
        for (const Item& item : scene.items)
            steps.push_back(
                {MakePath(item.path, item.kind != Item::Line),
                 MakePath(item.clip, true),
                 {item.kind == Item::Photo ? MakePhoto() : MakePaint(item.paint), cairo_pattern_destroy}});
    }

    // Opaque white. The source it leaves behind does no harm, as each item sets its own.
    void Clear() override {
        cairo_set_source_rgb(context.get(), 1, 1, 1);
        cairo_paint(context.get());
    }

    void Draw() override {
        DrawOn(context.get());
        cairo_surface_flush(surface.get());
    }

    cairo_t* GetContext() const { return context.get(); }

    void DrawOn(cairo_t* cairo) const {
        cairo_set_line_join(cairo, CAIRO_LINE_JOIN_ROUND);
        for (size_t i = 0; i < steps.size(); ++i) {
            const Item& item = scene.items[i];
            if (item.kind == Item::Box) {
                DrawBox(cairo, item);
                continue;
            }
            // Saving and restoring is paid for only by items that change the clip or the
            // transform. Without it, both would carry over to the items that follow.
            const bool ownState = !item.clip.empty() || !item.transform.IsIdentity();
            if (ownState)
                cairo_save(cairo);
            // The clip is set before the transform, so it stays in page coordinates. cairo_clip
            // also empties the path, which the item needs.
            if (!item.clip.empty()) {
                cairo_append_path(cairo, steps[i].clip.get());
                cairo_clip(cairo);
            }
            if (ownState) {
                const T2DLtGeneral&  t = item.transform;
                // cairo lists a matrix by columns, so m21 comes second, and the shift, m13 and
                // m23, comes last.
                const cairo_matrix_t matrix{t.m11, t.m21, t.m12, t.m22, t.m13, t.m23};
                cairo_transform(cairo, &matrix);
            }
            DrawItem(cairo, item, steps[i]);
            if (ownState)
                cairo_restore(cairo);
        }
    }

    // Shows the surface's own memory and copies nothing, so it holds no longer than the road does.
    TovixPixels::View GetPixels() const override {
        return {TovixPixels::Layout::Bgr32, scene.width, scene.height,
                cairo_image_surface_get_data(surface.get()), cairo_image_surface_get_stride(surface.get())};
    }

private:
    // The deleter is a plain function pointer, so it has to be given whenever an owner is made.
    template <class Object>
    using Owned = std::unique_ptr<Object, void (*)(Object*)>;

    struct Step {
        Owned<cairo_path_t>    path, clip;
        Owned<cairo_pattern_t> source;
    };

    static void DrawBox(cairo_t* cairo, const Item& item) {
        // Made anew for each drawing, so its cost is timed. The owner lets go at the end of this
        // statement, and cairo keeps a reference of its own.
        cairo_set_source(cairo, Owned<cairo_pattern_t>(MakePaint(item.paint), cairo_pattern_destroy).get());
        cairo_rectangle(cairo, item.box.left, item.box.top, item.box.right - item.box.left,
                        item.box.bottom - item.box.top);
        cairo_fill(cairo);
    }

    // Expects an empty path, which filling and stroking leave behind. The source is set under the
    // item's transform, so gradients and photos move with the item.
    void DrawItem(cairo_t* cairo, const Item& item, const Step& step) const {
        cairo_set_source(cairo, step.source.get());
        if (item.kind == Item::Photo)
            cairo_rectangle(cairo, 0, 0, scene.picture.width, scene.picture.height);
        else
            cairo_append_path(cairo, step.path.get());
        if (item.kind == Item::Line) {
            cairo_set_line_width(cairo, item.size);
            cairo_stroke(cairo);
        } else {
            // Uses the context's fill rule, which is the winding rule unless the caller has
            // changed it.
            cairo_fill(cairo);
        }
    }

    // Uses the road's own context as a drawing board: it traces the path, copies it out and then
    // empties the context, so nothing is left over for the next path or for Draw.
    Owned<cairo_path_t> MakePath(const Path& path, bool closed) {
        cairo_t* const cairo = context.get();
        for (const Contour& contour : path) {
            Trace(
                contour, [&](auto to) { cairo_move_to(cairo, to.x, to.y); },
                [&](auto to) { cairo_line_to(cairo, to.x, to.y); },
                [&](auto a, auto b, auto to) { cairo_curve_to(cairo, a.x, a.y, b.x, b.y, to.x, to.y); });
            if (closed)
                cairo_close_path(cairo);
        }
        Owned<cairo_path_t> made(cairo_copy_path(cairo), cairo_path_destroy);
        cairo_new_path(cairo);
        return made;
    }

    // The caller owns the pattern. Opacity goes into each colour as alpha, with 255 becoming 1.
    static cairo_pattern_t* MakePaint(const Paint& paint) {
        using namespace TovixGDI;
        const auto   a = paint.start, b = paint.end;
        const double alpha = paint.opacity / 255.;
        if (paint.kind == Paint::Solid)
            return cairo_pattern_create_rgba(RedOf(paint.colour) / 255., GreenOf(paint.colour) / 255.,
                                             BlueOf(paint.colour) / 255., alpha);
        // The radial gradient has its centre at start and reaches to end: from (0, 0) to (3, 4)
        // the radius is 5.
        cairo_pattern_t* const gradient =
            paint.kind == Paint::Linear
                ? cairo_pattern_create_linear(a.x, a.y, b.x, b.y)
                : cairo_pattern_create_radial(a.x, a.y, 0, a.x, a.y, std::hypot(b.x - a.x, b.y - a.y));
        for (int i = 0, last = paint.GetLastStop(); i <= last; ++i) {
            const COLORREF colour = paint.GetStop(i);
            cairo_pattern_add_color_stop_rgba(gradient, double(i) / last, RedOf(colour) / 255.,
                                              GreenOf(colour) / 255., BlueOf(colour) / 255., alpha);
        }
        return gradient;
    }

    cairo_pattern_t* MakePhoto() {
        const int                    width = scene.picture.width;
        // The pattern keeps the surface alive after this owner lets go, but the pixels remain
        // those of photo, which must stay in place while the pattern is used.
        const Owned<cairo_surface_t> image(
            cairo_image_surface_create_for_data(reinterpret_cast<BYTE*>(photo.data()), CAIRO_FORMAT_RGB24,
                                                width, scene.picture.height, 4 * width),
            cairo_surface_destroy);
        cairo_pattern_t* const pattern = cairo_pattern_create_for_surface(image.get());
        cairo_pattern_set_filter(pattern, scene.smooth ? CAIRO_FILTER_BILINEAR : CAIRO_FILTER_NEAREST);
        // Beyond the border the edge pixels are repeated; otherwise bilinear sampling would blend
        // the rim with transparency.
        cairo_pattern_set_extend(pattern, CAIRO_EXTEND_PAD);
        return pattern;
    }

    const Scene&           scene;
    Owned<cairo_surface_t> surface;
    Owned<cairo_t>         context;
    // A copy of the scene's pixels, because cairo asks for memory it may write to.
    std::vector<DWORD>     photo;
    std::vector<Step>      steps;
};

} // namespace page
