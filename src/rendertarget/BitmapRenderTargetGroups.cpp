// Transparency groups, and laying whole bitmaps over each other
#include "platform/base/Verify.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/Bitmap.h"
#include "src/colour/ColourChain.h"
#include "src/colour/DrawMode.h"
#include "src/colour/GDIColourTransform.h"
#include "src/pixelops/Lanes.h"
#include "src/rendertarget/BitmapRenderTarget.h"

#include <algorithm>
#include <cstring>

namespace TovixGDI {
namespace {

namespace Format = BitmapRenderPixelFormat;

// Manages the stack of transparency groups and blends whole bitmaps into the target or the open
// group. OpenGroup pushes an entry with its own pixels and attaches groupRenderer to it; the
// renderer calls PrepareGroup for each part it is about to paint, and CloseGroup blends the
// painted box into what lies beneath. Planes are recycled through sparePlanes, so pixels outside
// the prepared box may be stale and must not be read. Soft clips are groups on the same stack,
// which move to softClipsAside and back as drawing requires. Pushes that fail are only counted, so
// that pops still pair up.
void ClearToTransparent(const Plane& pixels) {
    // Row by row, because a plane may be part of a larger one, with pixels of others between its
    // rows.
    for (int y = 0; y < pixels.view.height; ++y)
        std::memset(pixels.view.Row(y), 0, size_t(pixels.view.width) * pixels.pixelSize);
}

// Extends a box around another; function(part) for what that adds
template <class Function>
void Extend(CRect& box, const CRect& around, Function function) {
    // The box stays a rectangle, so corners that neither box covered are handed over too. From
    // (2,2,5,5) and (0,3,8,6) it becomes (0,2,8,6), and the parts are (0,2,2,5), (5,2,8,5) and
    // (0,5,8,6); the top one is empty.
    CRect all;
    all.UnionRect(box, around);
    if (all == box)
        return;
    // An empty box counts as a point at the top left, which leaves the bottom part as the whole of
    // the new box.
    const CRect done = box.IsRectEmpty() ? CRect(all.TopLeft(), CSize(0, 0)) : box;
    box              = all;
    for (const CRect& part :
         {CRect(all.left, all.top, all.right, done.top), CRect(all.left, done.top, done.left, done.bottom),
          CRect(done.right, done.top, all.right, done.bottom),
          CRect(all.left, done.bottom, all.right, all.bottom)})
        if (!part.IsRectEmpty())
            function(part);
}

Plane PartOf(const Plane& whole, const CRect& part) {
    // Copies the view with its pin, so the part shares the pixels and keeps their memory in use.
    // The part must lie within the whole.
    TovixPixels::View view = whole.view;
    view.bits              = whole.At(part.left, part.top);
    view.width             = part.Width();
    view.height            = part.Height();
    return {view, part.TopLeft()};
}

void CopyCommonPart(const Plane& to, const Plane& from) {
    // Both planes are addressed in the coordinates of the target, so no offset is needed; they
    // must have the same pixel size.
    const CRect part = Intersection(to.rect, from.rect);
    for (int y = part.top; y < part.bottom; ++y)
        std::memcpy(to.At(part.left, y), from.At(part.left, y), size_t(part.Width()) * to.pixelSize);
}

void LayOver(const Plane& lower, const Plane& upper, Format::Type format, BitmapRenderBlendFormat::Type blend,
             bool inBands) {
    // A renderer of its own, so the clip and attachments of the target's renderers stay as they
    // are.
    RenderTargetRasterizer renderer;
    renderer.AttachBitmap(lower, *GetBlendSpanTable(format, blend, EBackdropMode::Plain));
    renderer.Reset(Fill::Normal, {lower.rect}, inBands);
    renderer.BlendBitmap(upper, 255);
}

// From the opacity of pixels to that within their shape, which takes in what is drawn as marks
void DivideByShape(const Plane& pixels, const Plane& shape, const CRect& part) {
    for (int y = part.top; y < part.bottom; ++y)
        for (int x = part.left; x < part.right; ++x) {
            BYTE &alpha = pixels.At(x, y)[pixels.pixelSize - 1], &cover = *shape.At(x, y);
            // Raised to alpha first, which keeps the quotient within a byte. An alpha of 64 in a
            // cover of 128 becomes (16320 + 64) / 128 = 128, and blending through that cover later
            // brings it back to about 64.
            cover = std::max(cover, alpha);
            if (cover != 0)
                alpha = BYTE((255 * alpha + cover / 2) / cover);
        }
}

void Multiply(const Plane& shape, const Plane& mask, const CRect& part) {
    for (int y = part.top; y < part.bottom; ++y)
        for (int x = part.left; x < part.right; ++x)
            *shape.At(x, y) = BYTE(lanes::Div255(*shape.At(x, y) * *mask.At(x, y)));
}

// The chosen channels of CMYKA pixels as BGRA ones
Plane ShowChannels(const Plane& source, BYTE channels, const CGDIColourTransform* transform) {
    constexpr int      inkCount = 4;
    constexpr COLORREF midGrey  = 0x7F7F7F;

    const Plane shown(source.rect, TovixPixels::Layout::Bgr32);
    if (channels & IBitmapRenderTarget::Inks) {
        const Plane inks(source.rect, TovixPixels::Layout::Cmyk32);
        // Bits 0 to 3 of channels choose the inks: 5 takes inks 0 and 2.
        for (int y = 0; y < source.view.height; ++y)
            for (int x = 0; x < source.view.width; ++x)
                for (int ink = 0; ink < inkCount; ++ink)
                    if (channels >> ink & 1)
                        inks.At(x, y)[ink] = source.At(x, y)[ink];
        ColourChain(transform, COLOR_CMYK, COLOR_RGB).Convert(shown.view, inks.view);
    } else {
        // With no ink chosen, alpha is shown on an even grey.
        Kernel::ClearImage(shown.view, midGrey);
    }

    if (channels & IBitmapRenderTarget::Alpha)
        Kernel::CopyAlpha(shown.view, source.view);
    else
        Kernel::SetAlpha(shown.view, 255);
    return shown;
}

} // namespace

void BitmapRenderTarget::PushTransparencyGroup(const CRect&                                rect,
                                               const RenderTargetTransparencyGroupOptions& options) {
    // First, since it opens or closes groups and so changes effectiveClipRect, which is read next.
    ArrangeSoftClips(options.blendMode);
    const CRect wanted = rect.IsRectEmpty() ? effectiveClipRect : rect;
    // The mask is placed at the corner of the wanted rect, not of the clipped one, so clipping the
    // group doesn't shift it.
    OpenGroup(Intersection(wanted, effectiveClipRect), options,
              options.mask ? Plane(options.mask->GetView(), wanted.TopLeft()) : Plane());
}

void BitmapRenderTarget::PushBlendBackground(const CRect& rect) { PushTransparencyGroup(rect, {}); }

int BitmapRenderTarget::BeginDraw() {
    incomplete  = false;
    // Held for the whole drawing: both forms of EndDraw report NoBitmap if no pixels were attached
    // here.
    lacksBitmap = !mainRenderer.GetPixels();
    warnings.clear();
    hasFaults = false;
    inkPictures.Begin();
    return Success;
}

int BitmapRenderTarget::EndDraw() {
    if (bitmap)
        profile.Note(*bitmap, GetColourTransform());
    // Read before the other EndDraw resets it. Here the texts are dropped, so a fault has to show
    // in the result; the form that hands out the warnings leaves it out.
    const bool   lacksPicture = hasFaults;
    CStringArray given;
    const int    result = EndDraw(given);
    return lacksPicture ? NoBitmap : result;
}

int BitmapRenderTarget::EndDraw(CStringArray& given) {
    given     = std::exchange(warnings, {});
    hasFaults = false;
    // The exchange stands on the left so that it is always carried out: incomplete is reported
    // once, and then forgotten.
    return std::exchange(incomplete, false) || lacksBitmap ? NoBitmap : Success;
}

void BitmapRenderTarget::OutputWarning(const CString& text, bool isFault) {
    // Set before the search for duplicates, so a text already noted as a mere warning can still
    // become a fault.
    hasFaults = hasFaults || isFault;
    if (!std::ranges::count(warnings, text))
        warnings.push_back(text);
}

void BitmapRenderTarget::TakeFaults(BitmapRenderTarget& from) {
    // Read before EndDraw resets it. One fault makes faults of all the warnings taken over, as
    // they aren't marked singly.
    const bool   areFaults = from.hasFaults;
    CStringArray given;
    if (from.EndDraw(given) != Success)
        NoteIncomplete();
    for (const CString& warning : given)
        OutputWarning(warning, areFaults);
}

// False: the group has no pixels, and wants its pop all the same. Without memory, drawing goes on under it.
bool BitmapRenderTarget::OpenGroup(const CRect& rect, const RenderTargetTransparencyGroupOptions& options,
                                   Plane mask) {
    TransparencyGroupStackEntry group{options, CreateCompatiblePlane(rect), {}, std::move(mask)};
    if (group.pixels && options.SeesBackdrop()) {
        group.backdrop = CreateCompatiblePlane(rect);
        // A group that lacks any of its planes gives up its pixels, and is then treated as failed
        // below.
        if (!group.backdrop)
            group.pixels = {};
    }
    // The shape is needed by a knockout group outside, and also by one that passes its own shape
    // further out, so it is kept through all nested levels.
    if (group.pixels && IsDrawingOnTransparencyGroup() &&
        (groups.back().options.knockout || groups.back().shape)) {
        try {
            group.shape = Plane(rect);
        } catch (const std::bad_alloc&) {
            group.pixels = {};
        }
    }
    // An empty rect isn't a failure: such a group is pushed without pixels. A failed one isn't
    // pushed at all, only counted, and CloseGroup takes the count down again.
    if (!group.pixels && !rect.IsRectEmpty() && mainRenderer.GetPixels()) {
        incomplete = true;
        ++GetFailedPushes();
        return false;
    }

    // The renderer is about to be detached from the outer group; its painted box is kept here and
    // given back when that group is attached again.
    if (IsDrawingOnTransparencyGroup())
        groups.back().painted = groupRenderer.GetPaintedBox();
    groups.push_back(std::move(group));
    AttachGroupRenderer();
    return bool(groups.back().pixels);
}

// None: nothing is attached, or there is no memory.
Plane BitmapRenderTarget::CreateCompatiblePlane(const CRect& rect) {
    if (rect.IsRectEmpty() || !mainRenderer.GetPixels())
        return {};
    // A count of 1 means that only this list holds the pixels. The returned part shares the pin,
    // so the same spare isn't handed out twice. An 800 x 600 spare serves 100 x 50 too, with its
    // old pixels still in it.
    for (const Plane& spare : sparePlanes)
        if (spare.view.width >= rect.Width() && spare.view.height >= rect.Height() &&
            spare.view.pin.use_count() == 1) {
            TovixPixels::View part = spare.view;
            part.width             = rect.Width();
            part.height            = rect.Height();
            return {part, rect.TopLeft()};
        }
    Kernel::CPtr<CBitmap> made;
    if (!CreateCompatibleBitmap(rect.Size(), made, pixelFormat))
        return {};
    return {made->GetView(), rect.TopLeft()};
}

// In place of the smaller one. Those that groups are using count as well.
void BitmapRenderTarget::KeepSpare(const Plane& plane) {
    // A group that was itself cut from a spare has that spare's pin, and must not replace it with
    // the smaller part. Empty planes never get in either, as their size of 0 is not larger than
    // any.
    if (std::ranges::any_of(sparePlanes,
                            [&](const Plane& spare) { return spare.view.pin == plane.view.pin; }))
        return;
    const auto size    = [](const Plane& each) { return int64_t(each.view.width) * each.view.height; };
    Plane&     smaller = size(sparePlanes[0]) <= size(sparePlanes[1]) ? sparePlanes[0] : sparePlanes[1];
    if (size(plane) > size(smaller))
        smaller = plane;
}

// Only where something is about to be painted, since most groups are far larger than what is drawn into
// them, and few objects look at what lies under them
void BitmapRenderTarget::PrepareGroup(size_t level, const CRect& rect, bool seesBackdrop) {
    TransparencyGroupStackEntry& group = groups[level];
    const CRect                  part  = Intersection(rect, group.pixels.rect);
    // Only the added parts are cleared, so what has been drawn within the box remains.
    Extend(group.prepared, part,
           [&](const CRect& added) { ClearToTransparent(PartOf(group.pixels, added)); });
    // Tracked apart from prepared: an area may be painted without a look at the backdrop, and be
    // copied only when a later object needs it. That works as long as nothing beneath changes in
    // between.
    if (group.backdrop && seesBackdrop)
        Extend(group.seen, part,
               [&](const CRect& added) { CopyWhatIsSeen(level, PartOf(group.backdrop, added)); });
}

// For what changes the target itself while groups are open: they see it as it was.
void BitmapRenderTarget::PrepareGroups() {
    for (size_t level = 0; level < groups.size(); ++level)
        PrepareGroup(level, groups[level].pixels.rect);
}

// What the first object of the group on that level is blended with
void BitmapRenderTarget::CopyWhatIsSeen(size_t level, const Plane& to) {
    if (level == 0) {
        // A target that isn't blended as Alpha counts as opaque, so its alpha bytes are
        // overwritten in the copy.
        CopyCommonPart(to, mainRenderer.GetPixels());
        if (blendFormat != BitmapRenderBlendFormat::Alpha)
            Kernel::SetAlpha(to.view, 255);
        return;
    }
    // The outer group may itself be unprepared here. This can lead back to CopyWhatIsSeen one
    // level lower, and ends at level 0.
    PrepareGroup(level - 1, to.rect);
    const TransparencyGroupStackEntry& outer = groups[level - 1];
    if (outer.backdrop)
        CopyCommonPart(to, outer.backdrop);
    else
        ClearToTransparent(to);
    // In a knockout group each object is blended with the group's own backdrop, not with the
    // objects before it, so those are left out.
    if (!outer.options.knockout)
        LayOver(to, outer.pixels, pixelFormat, BitmapRenderBlendFormat::Alpha, multithreaded);
}

void BitmapRenderTarget::AttachGroupRenderer() {
    // Comes first in any case: for a group without pixels, the renderer must not go on painting
    // into the previous one.
    groupRenderer.DetachBitmaps();
    if (IsDrawingOnTransparencyGroup() && groups.back().pixels) {
        const TransparencyGroupStackEntry& group = groups.back();
        const BlendSpanTable*              table =
            GetBlendSpanTable(pixelFormat, BitmapRenderBlendFormat::Alpha, group.options.GetBackdropMode());
        groupRenderer.AttachBitmap(group.pixels, *table, group.backdrop, group.shape,
                                   [this](const CRect& part, bool seesBackdrop) {
            // The level is worked out when called. It fits because the renderer is attached anew
            // whenever a group is pushed or popped.
            PrepareGroup(groups.size() - 1, part, seesBackdrop);
        });
        groupRenderer.NotePainted(group.painted);
    }
    UpdateDeviceClipRect();
}

void BitmapRenderTarget::PopTransparencyGroup() {
    PutSoftClipsAside(); // those that the host has pushed since, and keeps
    CloseGroup();
}

// A soft clip is a group of its own, out of which nothing that lies beneath can be erased. So those above the
// innermost group of the host are closed, each through its mask, until something else is drawn.
void BitmapRenderTarget::PutSoftClipsAside() {
    // Stops at a failed push, which lies above the soft clips. CloseGroup would only count it
    // down, and take the pop that belongs to the host.
    while (IsDrawingOnTransparencyGroup() && groups.back().IsSoftClip() && !GetFailedPushes()) {
        // Goes from the innermost outwards, so the front of softClipsAside is the innermost clip
        // and the back the outermost.
        softClipsAside.push_back(PartOf(groups.back().mask, groups.back().pixels.rect));
        CloseGroup();
    }
}

void BitmapRenderTarget::ArrangeSoftClips(Fill::BlendMode toDraw) {
    toDraw == Fill::Erase ? PutSoftClipsAside() : OpenSoftClips();
}

// One that finds no memory stays aside, and each object fades by itself.
void BitmapRenderTarget::OpenSoftClips() {
    while (!softClipsAside.empty()) {
        // The outermost is opened first, which restores the order of nesting.
        const Plane mask = softClipsAside.back();
        // CloseGroup takes back the failed push. This mask and those further in stay in the list
        // for the next attempt.
        if (!OpenGroup(mask.rect, {}, mask))
            return CloseGroup();
        softClipsAside.pop_back();
    }
}

// The clips have had their say while the group was drawn into.
void BitmapRenderTarget::CloseGroup() {
    // Failed pushes are the latest ones, so they are matched before any real group.
    if (int& failed = GetFailedPushes()) {
        --failed;
        return;
    }
    if (!IsDrawingOnTransparencyGroup())
        return;
    const TransparencyGroupStackEntry group   = std::move(groups.back());
    // Read before AttachGroupRenderer, which detaches the renderer from this group and attaches it
    // to the one beneath.
    CRect                             painted = groupRenderer.GetPaintedBox();
    groups.pop_back();
    AttachGroupRenderer();

    // A knockout group loses what lies in the shape of this one, however faint that is.
    Plane mask = group.mask;
    if (group.shape && (mask || !group.options.mask)) {
        // There is a group beneath, since a shape is made only for a group within another.
        const bool gives = groups.back().options.knockout;
        if (gives)
            DivideByShape(group.pixels, group.shape, painted);
        // Narrows the painted box as well, which also bounds the blending below. A shape of 128
        // under a mask of 128 becomes 64.
        if (mask)
            Multiply(group.shape, mask, painted = Intersection(painted, mask.rect));
        if (gives)
            mask = group.shape;
    }

    RenderTargetRasterizer& renderer = GetCurrentRenderer();
    // Only the painted box is blended: beyond it the pixels may never have been cleared.
    renderer.Reset(GetBlendModeThrough(drawMode, group.options.blendMode), {painted}, multithreaded);
    NotePixelsChange();
    // A mask that was asked for but has no pixels still goes this way, so it isn't mistaken for a
    // group without one.
    if (mask || group.options.mask)
        renderer.BlendBitmapMasked(group.pixels, mask, group.options.opacity, group.shape);
    else
        renderer.BlendBitmap(group.pixels, group.options.opacity, group.shape);
    KeepSpare(group.pixels);
    KeepSpare(group.backdrop);
}

BitmapRenderTarget::Nesting BitmapRenderTarget::GetNesting() const {
    // Soft clips are counted as clip areas and left out of the groups, or UnwindTo would pop them
    // twice.
    return {clips.CountAreas(),   clips.GetRects().size(), CountGroupsOfHost(),
            blendTextures.size(), distortions.size(),      savedTransforms.size()};
}

size_t BitmapRenderTarget::CountGroupsOfHost() const {
    return groups.size() - std::ranges::count_if(groups, &TransparencyGroupStackEntry::IsSoftClip);
}

void BitmapRenderTarget::UnwindTo(const Nesting& level) {
    // Areas go first: popping a soft one also closes the groups opened within it, so the next loop
    // sees what is left. Stacks already at or below their level are not touched.
    while (clips.CountAreas() > level.clipAreas)
        PopClipArea();
    while (CountGroupsOfHost() > level.groups)
        PopTransparencyGroup();
    while (clips.GetRects().size() > level.clipRects)
        PopClipRect();
    while (blendTextures.size() > level.blendTextures)
        PopBlendTexture();
    while (distortions.size() > level.distortions)
        PopDistortion();
    while (savedTransforms.size() > level.transformStacks)
        PopTransformStack();
}

bool BitmapRenderTarget::BlendCompatibleBitmap(Kernel::CPtr<CBitmap> source, CPoint at, Fill::BlendMode mode,
                                               BYTE opacity) {
    return BlendCompatibleBitmapMask(std::move(source), nullptr, at, mode, opacity);
}

bool BitmapRenderTarget::BlendCompatibleBitmapMask(Kernel::CPtr<CBitmap>      source,
                                                   const Kernel::CBaseBitmap* mask, CPoint at,
                                                   Fill::BlendMode mode, BYTE opacity) {
    // Goes to the target itself, even while groups are open.
    return BlendWith(mainRenderer, std::move(source), mask, at, mode, opacity);
}

void BitmapRenderTarget::BlendCompatibleDeviceBitmaps(const Kernel::CPtr<CBitmap>& source, const CPoint& at,
                                                      const Kernel::CPtr<Kernel::CBaseBitmap>& mask,
                                                      BYTE opacity, Fill::BlendMode mode) {
    // Before GetCurrentRenderer, as the group it opens becomes the one to draw into.
    OpenSoftClips();
    BlendWith(GetCurrentRenderer(), source, mask.get(), at, mode, opacity);
}

bool BitmapRenderTarget::BlendWith(RenderTargetRasterizer& renderer, Kernel::CPtr<CBitmap> source,
                                   const Kernel::CBaseBitmap* mask, CPoint at, Fill::BlendMode mode,
                                   BYTE opacity) {
    // All of this is checked before anything changes, so false leaves the pixels as they were.
    if (!renderer.GetPixels() || GetPixelFormat(source.get()) != pixelFormat ||
        (mask && mask->GetBitsPerPixel() != 8))
        return false;
    if (source == bitmap)
        source = source->Clone(); // rows would be read after they are written
    if (!source)
        return false;
    const Plane pixels(source->GetView(), at);

    if (&renderer == &mainRenderer)
        PrepareGroups();
    NotePixelsChange();
    // The rects are disjoint so that no pixel is blended twice: at half opacity, two overlapping
    // clips would otherwise give three quarters. The bound is all of the renderer's pixels, not
    // effectiveClipRect.
    renderer.Reset(mode, {renderer.GetPixels().rect, clips.GetDisjointRects()}, multithreaded);
    if (mask)
        renderer.BlendBitmapMasked(pixels, Plane(mask->GetView(), at), opacity);
    else
        renderer.BlendBitmap(pixels, opacity);
    return true;
}

bool BitmapRenderTarget::BlendOnto(Kernel::CPtr<CBitmap> destination, BYTE channels,
                                   const CGDIColourTransform* transform) {
    Plane source = mainRenderer.GetPixels();
    if (!TC_VERIFY(source && GetPixelFormat(destination.get()) == Format::Rgba))
        return false;
    // Set on a local view, so the target goes on treating its alpha as before.
    source.view.alphaCounts = true;

    if (pixelFormat == Format::Cmyka) {
        // Nothing chosen counts as done, with the destination untouched. For other formats,
        // channels has no effect.
        if (!(channels & All))
            return true;
        source = ShowChannels(source, channels, transform);
    } else if (transform && transform->HasRgbTransform()) {
        const Plane managed(source.rect, TovixPixels::Layout::Bgr32);
        ColourChain(transform, COLOR_RGB, COLOR_RGB).Convert(managed.view, source.view);
        source = managed;
    }
    // The destination starts at (0, 0) and the source keeps its place in the target, so only what
    // they share is laid over.
    LayOver(Plane(destination->GetView(), {}), source, Format::Rgba, BitmapRenderBlendFormat::Opaque,
            multithreaded);
    return true;
}

} // namespace TovixGDI
