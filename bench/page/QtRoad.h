/*
 * Draws a scene with QPainter into a 32-bit image. The constructor turns paths, clips and paints
 * into Qt's own objects once, as steps that share their index with the scene's items, and drawing
 * walks both lists together. The scene is held by reference, and the photo wraps the scene's
 * pixels without copying them, so the scene has to outlive the road and keep its items and picture
 * unchanged. Drawing adds to what the image holds, so Clear comes first for a fresh page.
 */
#pragma once

#include "bench/page/Scene.h"
#include "src/colour/ColOrder.h"

#include <QImage>
#include <QPainter>
#include <QPainterPath>

namespace page {

// Qt's raster engine
class QtRoad : public Road {
public:
    explicit QtRoad(const Scene& scene)
        : scene(scene), image(scene.width, scene.height, QImage::Format_RGB32),
          photo(reinterpret_cast<const uchar*>(scene.picture.pixels.data()), scene.picture.width,
                scene.picture.height, QImage::Format_RGB32) {
        // Lines stay open, or the stroke would gain a segment from the last point back to the
        // first; clips are closed whatever the item is.
        for (const Item& item : scene.items)
            steps.push_back({MakePath(item.path, item.kind != Item::Line), MakePath(item.clip, true),
                             MakeBrush(item.paint)});
    }

    void Clear() override { image.fill(Qt::white); }

    void Draw() override { DrawOn(image); }

    QImage& GetImage() { return image; }

    void DrawOn(QPaintDevice& device) const {
        QPainter painter(&device);
        painter.setRenderHints(QPainter::Antialiasing);
        painter.setRenderHint(QPainter::SmoothPixmapTransform, scene.smooth);
        for (size_t i = 0; i < steps.size(); ++i) {
            const Item& item     = scene.items[i];
            const Step& step     = steps[i];
            const bool  ownState = !item.clip.empty() || !item.transform.IsIdentity();
            if (ownState) {
                painter.save();
                // The clip is set before the transform because Qt reads a clip path in the
                // coordinates current at that moment, and the scene's clips are not transformed.
                if (!item.clip.empty())
                    painter.setClipPath(step.clip);
                const T2DLtGeneral& t = item.transform;
                // QTransform takes its numbers in the order for row vectors, so m21 and m12 change
                // places: x becomes m11 * x + m12 * y + m13 in terms of t.
                painter.setTransform(QTransform(t.m11, t.m21, t.m12, t.m22, t.m13, t.m23));
            }
            if (item.kind == Item::Photo)
                painter.drawImage(0, 0, photo);
            else if (item.kind == Item::Box)
                painter.fillRect(
                    QRectF(At({item.box.left, item.box.top}), At({item.box.right, item.box.bottom})),
                    MakeBrush(item.paint));
            else if (item.kind == Item::Line)
                painter.strokePath(step.path,
                                   QPen(step.brush, item.size, Qt::SolidLine, Qt::FlatCap, Qt::RoundJoin));
            else
                painter.fillPath(step.path, step.brush);
            if (ownState)
                painter.restore();
        }
    }

    TovixPixels::View GetPixels() const override {
        // constBits doesn't detach the image, where bits could copy it first. The view points into
        // the image and shows later drawing as well.
        return {TovixPixels::Layout::Bgr32, scene.width, scene.height, const_cast<BYTE*>(image.constBits()),
                image.bytesPerLine()};
    }

private:
    struct Step {
        QPainterPath path, clip;
        QBrush       brush;
    };

    static QPointF At(T2DDblPoint point) { return {point.x, point.y}; }

    static QPainterPath MakePath(const Path& path, bool closed) {
        QPainterPath made;
        // Qt fills by the odd-even rule unless told otherwise, while the scene's paths are filled
        // by winding.
        made.setFillRule(Qt::WindingFill);
        for (const Contour& contour : path) {
            Trace(
                contour, [&](auto to) { made.moveTo(At(to)); }, [&](auto to) { made.lineTo(At(to)); },
                [&](auto a, auto b, auto to) { made.cubicTo(At(a), At(b), At(to)); });
            if (closed)
                made.closeSubpath();
        }
        return made;
    }

    static QBrush MakeBrush(const Paint& paint) {
        const auto colourOf = [&](COLORREF rgb) {
            return QColor(TovixGDI::RedOf(rgb), TovixGDI::GreenOf(rgb), TovixGDI::BlueOf(rgb), paint.opacity);
        };
        if (paint.kind == Paint::Solid)
            return colourOf(paint.colour);
        // For a radial gradient the axis runs from the centre to a point of the circle, so its
        // length is the radius.
        const QLineF axis(At(paint.start), At(paint.end));
        QGradient    gradient = paint.kind == Paint::Linear
                                    ? QGradient(QLinearGradient(axis.p1(), axis.p2()))
                                    : QGradient(QRadialGradient(axis.p1(), axis.length()));
        // The last stop is at least 1, so the division holds. With two colours between, the stops
        // lie at 0, 1/3, 2/3 and 1.
        for (int i = 0, last = paint.GetLastStop(); i <= last; ++i)
            gradient.setColorAt(double(i) / last, colourOf(paint.GetStop(i)));
        return gradient;
    }

    const Scene&      scene;
    QImage            image;
    QImage            photo;
    std::vector<Step> steps;
};

} // namespace page
