/*
 * Draws a scene through the library's bitmap render context. The constructor prepares an
 * Attributes for each item, and Draw walks items and attributes by the same index, pushing clip,
 * transform, pen and brush and popping them in reverse. Coordinates are handed over in logical
 * units, and the view transform takes them to pixels. The scene is held by reference and must
 * outlive the road.
 */
#pragma once

#include "bench/page/Attributes.h"
#include "src/devices/BitmapDeviceBlender.h"
#include "src/devices/BitmapRC.h"

namespace page {

// Through a bitmap render context. Words are given as text, so shaping them is part of the time.
class ContextRoad : public Road {
public:
    // Each item is converted by Attributes' constructor, straight from the range of items.
    explicit ContextRoad(const Scene& scene, int threads = 1,
                         TovixGDI::RC_ColourOrder order = TovixGDI::RC_ColourOrder::Bgr)
        : scene(scene), context(order, threads), steps(scene.items.begin(), scene.items.end()),
          photo(MakeBitmap(scene.picture)) {
        context.Create(CSize(scene.width, scene.height), TovixGDI::CBitmapRC::Depth32);
        context.SetViewTransform(toPixels);
        // Matches cairo's default rule, so paths that cross themselves are filled alike on both
        // roads.
        context.SetPolyFillMode(WINDING);
        if (scene.smooth) {
            context.SetAllowFastBitmapBlend(true);
            context.SetDeviceSmoothDraw(true);
        }
    }

    // In CMYK, zero means no ink, which is white paper; in RGB, white is all bits set.
    void Clear() override { context.Clear(context.IsCMYK() ? 0 : 0xFFFFFF); }

    void Draw() override {
        // Lives until the last item is drawn, so the threads serve the whole scene.
        const TovixGDI::CBitmapDeviceBlenderThreadSession threads(&context);
        for (size_t i = 0; i < steps.size(); ++i) {
            if (scene.items[i].kind == Item::Box) {
                DrawBox(scene.items[i]);
                continue;
            }
            const Attributes& step        = steps[i];
            const bool        transformed = !scene.items[i].transform.IsIdentity();
            // Pushed before the world transform, so the clip stays in page coordinates, as on the
            // cairo road.
            if (step.clip)
                context.PushClipCurveArea(*step.clip);
            if (transformed)
                context.PushWorldTransform(step.transform);
            // One of the two is null, or both for a photo, so a filled shape gets no outline and a
            // line no filling.
            context.PushPen(step.pen.get());
            context.PushBrush(step.brush.get());
            DrawItem(scene.items[i], step);
            context.PopBrush();
            context.PopPen();
            if (transformed)
                context.PopWorldTransform();
            if (step.clip)
                context.PopClipArea();
        }
    }

    TovixGDI::CBitmapRC& GetContext() { return context; }

    TovixPixels::View GetPixels() const override { return context.GetBitmap()->GetView(); }

private:
    void DrawBox(const Item& item) {
        // Made for each drawing, so its cost is timed, and kept until after the pop.
        const auto brush = MakeBrush(item.paint);
        context.PushPen(nullptr);
        context.PushBrush(brush.get());
        context.Rectangle(InUnits(item.box));
        context.PopBrush();
        context.PopPen();
    }

    void DrawItem(const Item& item, const Attributes& step) {
        if (item.kind == Item::Photo) {
            // Placed at the origin in its natural size; the item's transform does the rest.
            context.DrawBitmap(photo.get(), CRect(CPoint(), toUnits.ApplyTo(photo->Size())));
        } else if (item.kind == Item::Word) {
            context.PushFont(step.font.get());
            context.TextOutW(step.origin, item.word,
                             TovixGDI::TextAlign::Baseline | TovixGDI::TextAlign::Left);
            context.PopFont();
        } else {
            // Serves lines and filled shapes alike, as the pen and brush pushed by Draw decide
            // which it is.
            context.PolyCurve(step.curves);
        }
    }

    const Scene&                    scene;
    TovixGDI::CBitmapRC             context;
    std::vector<Attributes>         steps;
    Kernel::CPtr<TovixGDI::CBitmap> photo;
};

} // namespace page
