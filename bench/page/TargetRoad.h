/*
 * Draws a scene through a bitmap render target, with the attributes of each item prepared in the
 * constructor and kept at the item's index. Drawing pushes an item's clip and transform where it
 * has them, draws it, and pops them in reverse order; boxes take a shorter way and make their
 * brush as they are drawn. The scene is held by reference and must outlive the road.
 */
#pragma once

#include "bench/page/Attributes.h"
#include "src/rendertarget/BitmapRenderTarget.h"

namespace page {

// Through a bitmap render target. Words are given as text, so shaping them is part of the time.
class TargetRoad : public Road {
public:
    explicit TargetRoad(const Scene& scene, TovixGDI::BitmapRenderPixelFormat::Type format = {})
        : scene(scene), steps(scene.items.begin(), scene.items.end()), photo(MakeBitmap(scene.picture)) {
        target.Create(CSize(scene.width, scene.height), format, TovixGDI::BitmapRenderBlendFormat::Opaque);
        // Items are handed over in logical units, and this view transform brings them to pixels. A
        // caller that wants to draw in pixels has to replace it.
        target.SetViewTransform(toPixels);
    }

    void Clear() override { target.Clear(TovixGDI::CRGBColour(0xFFFFFF)); }

    void Draw() override { DrawOn(target); }

    void DrawOn(TovixGDI::IRenderTarget& to) const {
        to.SetPolygonFillMode(winding);
        for (size_t i = 0; i < steps.size(); ++i) {
            if (const Item& item = scene.items[i]; item.kind == Item::Box) {
                // The brush is a temporary that lives to the end of this statement, long enough
                // for the call. A box's clip and transform are not looked at.
                to.DrawRectangle(InUnits(item.box), MakeBrush(item.paint).get(), nullptr);
                continue;
            }
            const Attributes& step        = steps[i];
            const bool        transformed = !scene.items[i].transform.IsIdentity();
            // Pushed before the world transform, since clips are not transformed.
            if (step.clip)
                to.PushClipArea(step.clip.get(), {winding});
            if (transformed)
                to.PushWorldTransform(step.transform);
            DrawItem(to, scene.items[i], step);
            if (transformed)
                to.PopWorldTransform();
            if (step.clip)
                to.PopClipArea();
        }
    }

    TovixGDI::BitmapRenderTarget& GetTarget() { return target; }

    TovixPixels::View GetPixels() const override { return target.GetBitmap()->GetView(); }

private:
    static constexpr auto winding = TovixGDI::RenderTargetFillMode::Winding;

    void DrawItem(TovixGDI::IRenderTarget& to, const Item& item, const Attributes& step) const {
        // The photo goes to a rectangle of its own size in logical units, so its scale, turn and
        // place come from the item's transform alone.
        if (item.kind == Item::Photo)
            to.DrawBitmap(photo.get(), CRect(CPoint(), toUnits.ApplyTo(photo->Size())), nullptr, nullptr,
                          scene.smooth ? TovixGDI::RenderTargetBitmapQuality::Bilinear
                                       : TovixGDI::RenderTargetBitmapQuality::Nearest);
        else if (item.kind == Item::Word)
            to.DrawTextPos(step.origin, item.word, {}, step.brush.get(), nullptr, step.font.get(), nullptr, 0,
                           false);
        else
            to.DrawPolyCurve(&step.curves, step.brush.get(), step.pen.get());
    }

    const Scene&                    scene;
    TovixGDI::BitmapRenderTarget    target;
    std::vector<Attributes>         steps;
    Kernel::CPtr<TovixGDI::CBitmap> photo;
};

} // namespace page
