// Bitmaps, resources, metafiles, and the box that stands for what cannot be shown
#include "platform/base/Verify.h"
#include "platform/gdi/DeviceContext.h"
#include "platform/pixels/PixelServices.h"
#include "src/attributes/FineLine.h"
#include "src/bitmaps/Copies.h"
#include "src/bitmaps/MemoryBitmap.h"
#include "src/fills/pictures/TiledFrame.h"
#include "src/render/DrawingSessions.h"
#include "src/text/PictureName.h"

#include <algorithm>
#include <cmath>
#include <optional>

namespace TovixGDI {
namespace {

// Atomic, since the player may be set on one thread while another is drawing.
std::atomic<MetafilePlayer> metafilePlayer = nullptr;

constexpr int boxInset = 1000; // from a clip area, in logical units

CString GetName(const IPictureResource* resource) {
    return resource ? resource->GetFileName() : TCFileName();
}

// A picture without pixels is as good as none, and the host hears of either, and of one that is not whole.
const CBitmap* GetIfThere(const CBitmap* bitmap, const CString& name, const CDevice* device) {
    // Without a device the answer is the same but nobody is warned. A damaged picture is still
    // returned and drawn; its warning falls back on the name of the damaged file if the caller has
    // none.
    const bool isThere = bitmap && bitmap->Width() > 0;
    if (device && !isThere)
        device->OutputWarning(DescribeMissingPicture(name));
    else if (device && bitmap->GetDamagedFile())
        device->OutputWarning(DescribeDamagedPicture(name.empty() ? *bitmap->GetDamagedFile() : name));
    return isThere ? bitmap : nullptr;
}

// As marks show it: a hairline, and the name an eighth of an inch high in a corner
void DrawBoxAsShapes(CRenderContext& context, CRect box, const CString& name, bool cross, double dpi) {
    // Logical units to the inch: the root of the determinant is the mean scale, also under
    // rotation. At 96 dpi and a determinant of 4 this is 96 / 2 = 48. A determinant of zero gives
    // infinity, and nothing is drawn.
    const double inch = dpi / std::sqrt(std::abs(context.GetCurrentTransform().GetDeterminant()));
    if (!std::isfinite(inch))
        return;
    // The box can arrive inside out, for instance when a clip area is narrower than twice
    // boxInset. The width and height tests below need it in order.
    box.NormalizeRect();
    const CEdgeSession noEdge(&context, *CGDIPen::GetNull());
    if (cross) {
        const CPenSession   pen(&context, RGB(0, 0, 0), inch / 144);
        const CBrushSession hollow(&context, *CGDIBrush::GetNull());
        context.Rectangle(box);
        context.LineTo(box.TopLeft(), box.BottomRight());
        context.LineTo(CPoint(box.right, box.top), CPoint(box.left, box.bottom));
    }

    // With 48 units to the inch the name is 6 high. It is left out unless the box is wider than 6
    // and at least 14 high, since 13 / 2 is cut to 6.
    const int height = std::max(ToInt(inch / 8), 1);
    if (name.empty() || box.Width() <= height || box.Height() / 2 <= height)
        return;
    // Deflated before the text is shortened, so that the name is fitted to the width that is left
    // between the margins.
    box.DeflateRect(height / 2, height / 2);
    const CGDIFont     face = MakePictureNameFont(height);
    const CString      text = face.ApplyPathEllipsis(GetShownPictureName(name), box.Width());
    // Pushed before the white background is drawn, because TextOutBBox is given no font and has to
    // measure with the current one.
    const CFontSession font(&context, face);
    const CPenSession  noPen(&context, *CGDIPen::GetNull());
    {
        // The white brush ends with this block, after the background is filled and before the
        // black one for the text is pushed.
        const CBrushSession paper(&context, *CGDIBrush::GetStockWhite());
        context.Rectangle(context.TextOutBBox(box.TopLeft(), text, TextAlign::Top));
    }
    const CBrushSession ink(&context, *CGDIBrush::GetStockBlack());
    context.TextOutW(box.TopLeft(), text, TextAlign::Top);
}

// For a rectangle that is now given in other units
CFrameParams FitTo(const CRect& place, const CRect& rect, const CFrameParams& frame) {
    if (place == rect)
        return frame;
    // Only the widths are compared, so both rectangles must have the same proportions. If 100
    // units have become 1600, the factor is 16: a logical unit of 15 becomes 240, and one of 0
    // counts as 1 and becomes 16. An unchanged rectangle returns above with the zeros left as they
    // are.
    const double perUnit = double(place.Width()) / rect.Width();
    const auto   scaled  = [=](double units) { return perUnit * (units == 0 ? 1 : units); };
    CFrameParams fitting = frame;
    fitting.logicalUnits = {scaled(frame.logicalUnits.GetX()), scaled(frame.logicalUnits.GetY())};
    return fitting;
}

} // namespace

Kernel::CPtr<const CBitmap> IPictureResource::GetFullBitmap() const { return GetBitmap(true); }

// Returns the player that was set before, so that the caller can put it back.
MetafilePlayer SetMetafilePlayer(MetafilePlayer player) { return metafilePlayer.exchange(player); }

// ---- Bitmaps

// A warp that leaves pictures as they are only bends their outline. Where that leaves the picture is nothing.
// Where units can be seen, a picture is bent in finer ones.
template <class Drawing>
void CRenderContext::DrawWithinPicture(const CBitmap* picture, const CRect& rect, Drawing draw) {
    // A missing picture does not stop the drawing: draw still runs, with the rectangle as given.
    // The same goes for recording and for a context without a mesh.
    if (!picture || IsRecording() || !IsMeshApplied())
        return draw(rect);
    std::optional<ClipAreaSession> ends;
    if (!BitmapDrawRequiresWarping()) {
        const UnwarpedSession unwarped(*this);
        // The clip area is pushed while the mesh is suspended, so it is the straight rectangle.
        // The mesh is back in force when draw runs, and the optional holds the clip area until
        // draw has returned.
        ends.emplace(*this, T2DArrayPoint(rect, true));
    }
    const T2DArrayPoint corners(rect, false);
    const FineShape     fine(this, corners);
    // Corners 0 and 2 lie opposite each other and so give the whole rectangle. It may be in other
    // units than rect, so lengths that go with rect have to be converted, as FitTo does for
    // frames.
    draw(CRect((*fine)[0], (*fine)[2]));
}

void CRenderContext::DrawBitmap(const CBitmap* bitmap, const CRect& rect, const CString& name) {
    DrawAsObject([&] {
        const CBitmap* const picture = GetIfThere(bitmap, name, GetDevice());
        // A picture that is not there arrives as null together with its name, so DoDrawBitmap has
        // to cope with null.
        DrawWithinPicture(picture, rect, [&](const CRect& place) { DoDrawBitmap(picture, place, name); });
    });
}

void CRenderContext::DrawBitmap(const CBitmap& bitmap, const CRect& rect, const T2DArrayPoint& path,
                                const CArray<int>* counts) {
    DrawAsObject([&] {
        // Null counts mean that the path is a single polygon, and there is nothing to check.
        if (TC_VERIFY(!counts || CountsFit(path, *counts)))
            DoDrawBitmapInPath(bitmap, rect, path, counts);
    });
}

void CRenderContext::DrawBitmap(const CBitmap* bitmap, COutlineGenerator* generator) {
    DrawAsObject([&] { DoDrawOutlineBitmap(bitmap, generator); });
}

void CRenderContext::DrawBitmapWithMask(const CBitmap* bitmap, const CRect& rect,
                                        const Kernel::CPtr<CMemoryBitmap>& mask, const CString& name) {
    DrawAsObject([&] {
        const CBitmap* const picture = GetIfThere(bitmap, name, GetDevice());
        DrawWithinPicture(picture, rect,
                          [&](const CRect& place) { DoDrawBitmapWithMask(picture, place, mask, name); });
    });
}

void CRenderContext::DrawTiledFrame(const CBitmap* bitmap, const CRect& rect, const CString& name,
                                    const CFrameParams& frame) {
    DrawAsObject([&] {
        const CEdgeSession smooth(this); // frames keep their rim, whatever edge is pushed
        // A missing picture draws no frame at all, so DoDrawTiledFrame may rely on a picture that
        // is not null.
        if (const CBitmap* const picture = GetIfThere(bitmap, name, GetDevice()))
            DrawWithinPicture(picture, rect, [&](const CRect& place) {
                DoDrawTiledFrame(picture, place, name, FitTo(place, rect, frame));
            });
    });
}

void CRenderContext::DoDrawOutlineBitmap(const CBitmap*, COutlineGenerator*) {
    // The negated literal is false, so the check fails whenever this is reached. Kinds that are
    // given outline bitmaps need their own version.
    TC_VERIFY(!"this kind cannot draw it");
}

// Kinds that have no pixels of their own get the mask within the picture.
void CRenderContext::DoDrawBitmapWithMask(const CBitmap* bitmap, const CRect& rect,
                                          const Kernel::CPtr<CMemoryBitmap>& mask, const CString& name) {
    // The mask is used only if it has 8 bits a pixel and the picture has pixels to put it in.
    // Otherwise the picture is drawn without it, and a null bitmap is passed on as null.
    const bool masked = bitmap && mask && !bitmap->GetView().IsEmpty() && mask->GetBitsPerPixel() == 8;
    const bool smooth = GetBitmapSmoothing() != RC_BitmapSmoothing::None;
    // The masked copy is a temporary that is released when this statement ends, so DoDrawBitmap
    // must not keep the bare pointer.
    DoDrawBitmap(masked ? CopyWithMask(*bitmap, *mask, smooth).get() : bitmap, rect, name);
}

// As a picture that no brush recolours.
void CRenderContext::DoDrawTiledFrame(const CBitmap* picture, const CRect& rect, const CString& name,
                                      const CFrameParams& frame) {
    const TiledFrame composed = ComposeTiledFrame(*picture, rect, frame, GetRasterTransform(), std::nullopt);
    if (!composed.bitmap)
        return;
    // The brush has no fill, so it cannot recolour the frame, but it carries over the transparency
    // of the current brush, which would otherwise be lost.
    const CBrushSession plain(this, CGDIBrush(CFill::GetNull(), CurrentBrush()->GetTransparency()));
    DoDrawBitmap(composed.bitmap.get(), rect, name);
}

// ---- Resources

Kernel::CPtr<const CBitmap> CRenderContext::GetPicture(const IPictureResource* resource) const {
    if (!resource)
        return nullptr;
    // If neither subsampling nor a micro preview is allowed, the full bitmap is loaded. If only
    // subsampling is, GetBitmap(true) is called, and for a micro preview GetBitmap(false).
    const bool lasts      = !AllowSubsampled() && !ShouldUseMicroPreview();
    const auto picture    = lasts ? resource->GetFullBitmap() : resource->GetBitmap(!ShouldUseMicroPreview());
    const CDevice* device = GetDevice();
    // The file name is asked for after the bitmap was loaded, since loading can change it.
    if (!GetIfThere(picture.get(), resource->GetFileName(), device))
        return nullptr;
    // A reduced picture is reported only where the full one was asked for; in the other cases it
    // is expected.
    if (device && lasts && picture->IsSubSampled())
        device->OutputWarning(DescribeReducedPicture(resource->GetFileName()));
    return picture;
}

template <class Drawing>
void CRenderContext::DrawResource(const IPictureResource* resource, const CRect& rect, Drawing drawing) {
    DrawAsObject([&] {
        // The pointer holds the bitmap until drawing has returned, so the bare pointer passed
        // along stays valid. A null resource, or one without a picture, ends in the crossed box.
        if (const auto bitmap = GetPicture(resource))
            DrawWithinPicture(bitmap.get(), rect,
                              [&](const CRect& place) { drawing(bitmap.get(), place, GetName(resource)); });
        else
            DrawPictureBox(rect, GetName(resource), true);
    });
}

void CRenderContext::DrawBitmapResource(const IPictureResource* resource, const CRect& rect) {
    DrawResource(resource, rect, [&](const CBitmap* bitmap, const CRect& place, const CString&) {
        // The resource can be dereferenced, because DrawResource calls this only when GetPicture
        // found a bitmap, which it never does for a null resource.
        DoDrawBitmapResource(*resource, *bitmap, place);
    });
}

void CRenderContext::DoDrawBitmapResource(const IPictureResource& resource, const CBitmap& bitmap,
                                          const CRect& rect) {
    DoDrawBitmap(&bitmap, rect, resource.GetFileName());
}

void CRenderContext::DrawBitmapResourceWithMask(const IPictureResource* resource, const CRect& rect,
                                                const Kernel::CPtr<CMemoryBitmap>& mask) {
    DrawResource(resource, rect, [&](const CBitmap* bitmap, const CRect& place, const CString& name) {
        DoDrawBitmapWithMask(bitmap, place, mask, name);
    });
}

void CRenderContext::DrawTiledFrameResource(const IPictureResource* resource, const CRect& rect,
                                            const CFrameParams& frame) {
    DrawAsObject([&] {
        const auto         bitmap = GetPicture(resource); // first: loading may find it under another name
        const CEdgeSession smooth(this);
        // Unlike in DrawResource, no box is drawn in place of a frame whose picture is missing.
        if (bitmap)
            DrawWithinPicture(bitmap.get(), rect, [&](const CRect& place) {
                DoDrawTiledFrame(bitmap.get(), place, GetName(resource), FitTo(place, rect, frame));
            });
    });
}

// ---- Metafiles

void CRenderContext::PlayMetaFile(const MetafileHandle& metafile, const CRect& rect, const CString& name,
                                  int options) {
    DrawAsObject([&] {
        // Keeps whatever the metafile draws within its rectangle, and has to last until playing is
        // done.
        const ClipAreaSession inside(*this, T2DArrayPoint(rect, true));
        PlayMetaFileFromHandle(metafile, rect, name, options);
    });
}

void CRenderContext::PlayWithRegisteredPlayer(const MetafileHandle& metafile, const CRect& rect,
                                              const CString& name, int options, CDC* direct) {
    // Read once into a local, so that the player tested below is also the one called, even if
    // another is set meanwhile.
    const MetafilePlayer play    = metafilePlayer;
    const bool           present = std::visit([](const auto& handle) { return handle != nullptr; }, metafile);
    // The box appears if there is no player, if the handle is null, or if the player returns
    // false.
    if (!play || !present || !play(*this, metafile, rect, options, direct))
        DrawPictureBox(rect, name, true);
}

void CRenderContext::PlayToRecord(const MetafileHandle& metafile, const CRect& rect, const CString& name,
                                  int leastLineWidth, int dpi) {
    // A width of 0 asks for one to be worked out: the size of a pixel, taken back through the
    // transform and at least 1. If a pixel is 15 units and the transform halves lengths, the
    // result is 30. Without an inverse the width stays 0.
    if (const T2DLtGeneral toRecord = GetCurrentTransform(); leastLineWidth == 0 && toRecord.HasInverse()) {
        const double pixel =
            HasFewUnits(toRecord.ApplyToMaxRect(rect)) ? 1 : double(TCUnit::GetAppUpi()) / dpi;
        leastLineWidth = std::max(RoundHalfUp(toRecord.GetInverse().ApplyTo(pixel)), 1);
    }
    // The least line width is handed over in the place of the player's options.
    PlayWithRegisteredPlayer(metafile, rect, name, leastLineWidth, nullptr);
}

void CRenderContext::OutputFileDirect(const CString&, bool, int32_t, int32_t, const CRect&, const CRect&) {
    TC_VERIFY(!"this kind cannot draw it");
}

void CRenderContext::OutputDataDirect(const char*, int32_t, const CRect&, const CRect&) {
    TC_VERIFY(!"this kind cannot draw it");
}

// ---- The picture box

void CRenderContext::DrawPictureBox(const CRect& rect, const CString& name, bool cross) {
    DrawAsObject([&] {
        // A cropped picture shows only its clip area, so that is where the box goes.
        CRect box = rect;
        if (const T2DPolyPolygon* area = GetClipArea(); area && !area->IsEmpty()) {
            box = area->GetBBox();
            // The inset is taken in the coordinates of the clip area, and only then is the box
            // brought back through the inverse world transform, as what follows draws in logical
            // units. An area from 0 to 5000 gives 1000 to 4000.
            box.DeflateRect(boxInset, boxInset);
            box = GetWorldTransform().GetInverse().ApplyTo(box, false);
        }

        // A positive dpi means that the box is made of shapes, with frame, cross and name all
        // drawn there; the steps below are then skipped.
        if (const double dpi = GetDpiOfPictureBoxes(); dpi > 0) {
            DrawBoxAsShapes(*this, box, name, cross, dpi);
            return;
        }
        // Does not return: the cross and the name below may still be added to this rectangle.
        if (IsVector()) {
            const CPenSession   pen(this, RGB(0, 0, 0), double(GetWorldTransform().ApplyTo(CSize(1, 1)).cx));
            const CBrushSession hollow(this, CBrushNone());
            Rectangle(box);
        }
        if (cross) {
            const CSurfacePenSession   pen(this, CSurfacePen::Solid, 1, RGB(0, 0, 0));
            const CSurfaceBrushSession hollow(this, nullptr);
            SurfaceRectangle(box);
            SurfaceLine(box.left, box.top, box.right, box.bottom);
            SurfaceLine(box.right, box.top, box.left, box.bottom);
        }
        if (GetDeviceDC() && !name.empty()) {
            // The name goes straight to the device context, past the drawing methods, so this
            // session has to be open before the context is written to.
            const CSynchronousRenderSession finished(this);
            const double                    dpi =
                HasRasterDpi() ? GetRasterDpi() : GetViewTransform().ApplyTo(TCUnit::GetAppUpi());
            DrawPictureName(*GetDeviceDC(), box, GetCurrentTransform(), name, dpi);
        }
    });
}

} // namespace TovixGDI
