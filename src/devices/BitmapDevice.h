#pragma once

#include "src/devices/BaseBitmapDevice.h"

class CFont;

namespace TovixGDI {

class BrushEdge;
class CBitmapDeviceBlenderThread;
class CGDIFont;
struct TextRun;

// The device of a bitmap render context. Each shape, picture or text becomes an entity, which is blended at
// once or queued. Lack of memory throws.
class CBitmapDevice : public CBaseBitmapDevice {
    TOVIX_CLASS(CBitmapDevice)
public:
    using CBaseBitmapDevice::operator=;

    // Borrowed, and not passed on by assignment. Null: nothing is ever queued.
    void SetBlenderThread(CBitmapDeviceBlenderThread* thread) { blenderThread = thread; }

    // False: there is no target, or the paint cannot be drawn.
    bool         PolyPolygon(const T2DArrayPoint&, const CArray<int>& counts) override;
    bool         LineStylePolyPolygon(const T2DArrayPoint&, const CArray<int>& counts) override;
    virtual bool Polygon(const T2DArrayPoint&);

    // A picture over a logical rectangle, at a flat opacity; the clip areas do not apply.
    void BlendBitmap(const CBitmap*, const CRect&, Texture::SourceSampler) override;

    // Pixel for pixel: 8 bits are the covers of the fill, 32 bits are colours with their alpha.
    bool BlendBitmapAsPoly(const CBitmap*, const CRect& inDevicePixels, Texture::SourceSampler) override;

    // The point is the start of the baseline. With `ansi`, text of three pixels or less becomes light blocks.
    virtual bool ProcessTextOut(CPoint, const CString&, const CWordArray* glyphs, const CDWordArray* advances,
                                const CRect&, bool ansi);

    // As filled outlines look. False: it is another kind of text, or the paint cannot be drawn.
    bool FillSmallText(const TextRun&, const CGDIFont&, double flatness);

    // Nothing but an opaque colour is involved, so the text can go straight onto the device context.
    virtual bool CanProcessTextOutDirect(const CRect&) const;

protected:
    // With the current paint; the box is that of the shape, in logical units. False: as of polygons
    virtual bool FillCovers(const Plane&, const CRect& logicalBox);

private:
    class Preparation;

    bool BlendCovers(Plane covers, const T2DLtGeneral& fillTransform, const CRect& logicalBox,
                     Plane mask = {});

    bool BlendPixels(const CRect&, std::unique_ptr<SpanSource>);

    bool FillPolygons(const T2DArrayPoint&, const CArray<int>& counts);
    bool FillWithInkEdge(const T2DArrayPoint&, const CArray<int>& counts, const BrushEdge&);
    bool BlendColourEdge(const BrushEdge&);

    void DrawTextDirect(const TextRun&, const CRect& area, bool clipped);
    bool DrawTextToBitmap(const TextRun&, const CRect& area);
    void DrawText(CDC&, const T2DLtGeneral&, const TextRun&, const CRect* clip);
    bool IsTinyText(const TextRun&) const;

    CBitmapDeviceBlenderThread* blenderThread = nullptr;
    CBitmapDeviceBlendEntity    entity; // for what is blended at once
    std::shared_ptr<CFont>      textFont;
};

} // namespace TovixGDI
