// The bitmap, the transforms, the blend textures and the distortions
#include "src/rendertarget/BitmapRenderTarget.h"

#include "platform/pixels/ColourRows.h"
#include "platform/pixels/PixelServices.h"
#include "platform/raster/Texture.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/colour/Colour.h"
#include "src/colour/GDIColourTransform.h"

#include <algorithm>
#include <cstring>

namespace TovixGDI {
namespace {

namespace Format = BitmapRenderPixelFormat;
namespace Order  = Kernel::ColourOrder;

// Builds the first row pixel by pixel and copies it to the others. The rectangle is cut to the
// plane first, so it may reach beyond it.
void FillPixels(const Plane& pixels, const CRect& rect, SpanColour colour) {
    const CRect part = Intersection(rect, pixels.rect);
    if (part.IsRectEmpty())
        return;
    BYTE* const first = pixels.At(part.left, part.top);
    const DWORD word = TovixPixels::IsInk(pixels.view.layout) ? colour.colour : SwapRedAndBlue(colour.colour);
    for (int x = 0; x < part.Width(); ++x) {
        std::memcpy(first + ptrdiff_t(x) * pixels.pixelSize, &word, sizeof word);
        // Must follow the colour: in a pixel of 4 bytes, alpha lies on the word's last byte. With
        // 5 bytes, pixel 2 has its colour in bytes 10 to 13 and its alpha in 14.
        first[ptrdiff_t(x + 1) * pixels.pixelSize - 1] = colour.alpha;
    }
    for (int y = part.top + 1; y < part.bottom; ++y)
        std::memcpy(pixels.At(part.left, y), first, size_t(part.Width()) * pixels.pixelSize);
}

// The loops run over the source's size, so the target plane must be at least as large;
// SetAlphaChannel checks that the sizes are equal. A layout without a reader changes nothing.
void SetAlphaToLowestBytes(const Plane& to, const TovixPixels::View& from) {
    const auto read = TovixPixels::GetStoredRows(from.layout).read;
    if (!read)
        return;
    std::vector<uint64_t> stored(from.width);
    for (int y = 0; y < from.height; ++y) {
        read(from, 0, y, from.width, stored.data());
        for (int x = 0; x < from.width; ++x)
            to.At(x, y)[to.pixelSize - 1] = BYTE(stored[x]);
    }
}

// A bitmap that has been found opaque must look again, and one of which nothing shows covers nothing.
void NoteAlphaChange(CBitmap* bitmap) {
    if (auto* const remembering = dynamic_cast<CLtBitmap*>(bitmap))
        remembering->NoteAlphaChange();
}

} // namespace

// Both are defined here because the header only declares CTextureBase, and the unique_ptr to it
// needs the whole type to delete it.
BitmapRenderTarget::BitmapRenderTarget()  = default;
BitmapRenderTarget::~BitmapRenderTarget() = default;

// ---- The bitmap

Format::Type BitmapRenderTarget::GetPixelFormat(const CBitmap* bitmap) {
    if (!bitmap)
        return Format::Unknown;
    const int depth = bitmap->GetBitsPerPixel();
    switch (bitmap->GetColourOrder()) {
    case Order::Bgr:
        return depth == 32 ? Format::Rgba : depth == 8 ? Format::Indexed : Format::Unknown;
    case Order::Cmyk:
        // Inks count only with their alpha byte; CMYK in another layout is Unknown, as is BGR of
        // 24 bits.
        return bitmap->GetIteratorType() == TovixPixels::Layout::Cmyka40 ? Format::Cmyka : Format::Unknown;
    case Order::Grey:
    case Order::GreyAlpha:
        return Format::Grey;
    default:
        return Format::Unknown;
    }
}

// Only Rgba and Cmyka can be made; other formats give null. The pixels are left unset, so the
// caller must fill them. Inks take no notice of withDeviceContext.
Kernel::CPtr<CBitmap> BitmapRenderTarget::MakeBitmap(CSize size, Format::Type format,
                                                     bool withDeviceContext) {
    const bool            inks = format == Format::Cmyka;
    Kernel::CPtr<CBitmap> made;
    if (inks)
        made = Kernel::MakePtr<CCMYKBitmap>();
    else if (format == Format::Rgba)
        made = Kernel::MakePtr<CLtBitmap>(withDeviceContext);

    const bool created =
        made && made->CreateNoFill(size.cx, size.cy, inks ? 40 : 32, inks ? Order::Cmyk : Order::Bgr,
                                   Kernel::BitmapOrigin::Top);
    return created ? made : nullptr;
}

bool BitmapRenderTarget::CreateCompatibleBitmap(CSize size, Kernel::CPtr<CBitmap>& made,
                                                Format::Type format) const {
    made = MakeBitmap(size, format, false);
    return made != nullptr;
}

int BitmapRenderTarget::Create(CSize size, Format::Type format, BitmapRenderBlendFormat::Type blend) {
    Kernel::CPtr<CBitmap> made;
    // A failure here comes before Attach, so the target keeps the bitmap it had.
    if (size.cx <= 0 || size.cy <= 0 || !CreateCompatibleBitmap(size, made, format))
        return NoBitmap;
    // Where nobody keeps the alpha bytes in order, colours can ignore them. Inks cannot: they begin opaque.
    const bool inks = format == Format::Cmyka, withAlpha = blend == BitmapRenderBlendFormat::Alpha;
    FillPixels({made->GetView(), {}}, {{}, size}, {inks ? 0u : 0xFFFFFF, BYTE(inks && !withAlpha ? 255 : 0)});
    if (withAlpha)
        NoteAlphaChange(made.get());
    else if (!inks)
        made->SetTransparent(false);
    // Named with its class so that an override is passed by: the device target's Attach refuses
    // Alpha, yet its Create allows it.
    return BitmapRenderTarget::Attach(made, blend);
}

// Makes a new, cleared bitmap: what was drawn is not carried over, and the device clip rectangle
// becomes the whole bitmap again.
int BitmapRenderTarget::Resize(CSize size) { return Create(size, pixelFormat, blendFormat); }

int BitmapRenderTarget::Attach(Kernel::CPtr<CBitmap> attached, BitmapRenderBlendFormat::Type blend) {
    if (!attached)
        return NoBitmap;
    // Comes before the bitmap is replaced, as the renderers and groups still refer to the old one.
    DetachRenderers();
    bitmap      = std::move(attached);
    pixelFormat = GetPixelFormat(bitmap.get());
    blendFormat = blend;
    SetDeviceClipRect(CRect(CPoint(), bitmap->Size()));

    // The backdrop mode is read here, so a later SetBackdropMode does not change the table of the
    // main renderer until the next Attach.
    const BlendSpanTable* table = GetBlendSpanTable(pixelFormat, blendFormat, backdropMode);
    lacksBitmap                 = !table;
    // A refused bitmap is still held and returned by GetBitmap, but the main renderer has no
    // pixels to draw on.
    if (!table)
        return UnsupportedBitmap;
    mainRenderer.AttachBitmap(Plane(bitmap->GetView(), {}), *table);
    return Success;
}

// Open groups are dropped, not blended onto the bitmap, so they must be popped before if their
// content is to show. The clip is worked out anew at the end because an open group narrows it.
void BitmapRenderTarget::DetachRenderers() {
    groups.clear();
    softClipsAside.clear();
    std::ranges::fill(sparePlanes, Plane());
    failedOnTarget = 0;
    groupRenderer.DetachBitmaps();
    mainRenderer.DetachBitmaps();
    UpdateDeviceClipRect();
}

// Hands over the bitmap itself, converted in place if need be. Only when the transform leads from
// inks to RGB or the reverse is a second bitmap made.
Kernel::CPtr<CBitmap> BitmapRenderTarget::Detach(const CGDIColourTransform* transform) {
    Kernel::CPtr<CBitmap> result = bitmap;
    if (transform && bitmap) {
        const bool     inks   = pixelFormat == Format::Cmyka;
        const BMFORMAT layout = inks ? BM_KYMCQUADS : BM_xRGBQUADS;
        if (inks != transform->DestIsCMYK())
            result = MakeBitmap(bitmap->Size(), inks ? Format::Rgba : Format::Cmyka, true);
        // Without memory for the second bitmap the target stays as it was, with its bitmap
        // attached.
        if (!result)
            return nullptr;
        if (result != bitmap || transform->HasTransform(layout, layout))
            result->Convert(transform, bitmap.get());
    }
    if (result)
        profile.Note(*result, transform ? transform : GetColourTransform());
    if (result != bitmap && blendFormat == BitmapRenderBlendFormat::Alpha)
        NoteAlphaChange(result.get());
    DetachRenderers();
    bitmap = nullptr;
    return result;
}

Kernel::CPtr<const CBitmap> BitmapRenderTarget::GetBitmap() const { return bitmap; }

CDC* BitmapRenderTarget::GetBitmapDC() const {
    auto* const withContext = dynamic_cast<CLtBitmap*>(bitmap.get());
    return withContext ? withContext->GetBitmapDC() : nullptr;
}

void BitmapRenderTarget::NotePixelsChange() {
    if (blendFormat == BitmapRenderBlendFormat::Alpha)
        NoteAlphaChange(bitmap.get());
}

// The whole area is that of the attached pixels, whatever clips are set.
void BitmapRenderTarget::Clear(const CColour& colour) { Clear(colour, mainRenderer.GetPixels().rect); }

void BitmapRenderTarget::Clear(const CColour& colour, const CRect& rect) {
    // The fill goes to the target's own bitmap even while groups are open, so they are prepared
    // before the pixels under them change.
    PrepareGroups();
    NotePixelsChange();
    // Takes the colour through the same format and colour transform as a fill, so that a cleared
    // area matches a drawn one.
    const FillSpanRequest request = GetFillRequest(rect);
    FillPixels(mainRenderer.GetPixels(), rect,
               GetSpanColour(colour, request.format, request.colourTransform));
}

// ---- The alpha channel

bool BitmapRenderTarget::GetCopyOfAlphaChannel(Kernel::CPtr<CBitmap>& copy) const {
    const auto alpha = Kernel::MakePtr<CLtBitmap>(false);
    if (!bitmap ||
        !alpha->Create(bitmap->Width(), bitmap->Height(), 8, Order::Grey, Kernel::BitmapOrigin::Top))
        return false;
    // Alpha is the last byte of a pixel: byte 3 in RGBA, byte 4 in CMYKA.
    if (const Plane& pixels = mainRenderer.GetPixels())
        Kernel::StripChannel(alpha->GetView(), pixels.view, pixels.pixelSize - 1);
    copy = alpha;
    return true;
}

bool BitmapRenderTarget::SetAlphaChannel(const Kernel::CPtr<CBitmap>& alpha) {
    if (!bitmap || !alpha || alpha->GetColourOrder() != Order::Grey || alpha->Size() != bitmap->Size())
        return false;
    const Plane& pixels = mainRenderer.GetPixels();
    if (!pixels)
        return true;

    PrepareGroups();
    // Called directly, not through NotePixelsChange, which would skip an opaque target; here the
    // alpha bytes change in either case.
    NoteAlphaChange(bitmap.get());
    if (pixelFormat == Format::Rgba)
        SetAlphaToLowestBytes(pixels, alpha->GetView());
    else
        Kernel::SetAlphaBits(pixels.view, alpha->GetView());
    return true;
}

// ---- Transforms

void BitmapRenderTarget::PushWorldTransform(const T2DLtGeneral& transform) {
    transforms.Push(transform);
    UpdateTopDistortionTransformIndex(false);
}

void BitmapRenderTarget::PopWorldTransform() {
    transforms.Pop();
    UpdateTopDistortionTransformIndex(true);
}

// The exchange leaves an empty stack behind, so the view transform is put aside as well.
void BitmapRenderTarget::PushTransformStack() { savedTransforms.push_back(std::exchange(transforms, {})); }

void BitmapRenderTarget::PopTransformStack() {
    // With nothing saved, a pop still clears the current transforms. Otherwise the cleared stack
    // is swapped into the saved entry and goes with it.
    transforms.Clear();
    if (savedTransforms.empty())
        return;
    transforms.Swap(savedTransforms.back());
    savedTransforms.pop_back();
}

// ---- Blend textures

void BitmapRenderTarget::AddBlendTexture(SpanPaint& paint, const T2DLtGeneral& transform,
                                         const CRect& area) const {
    if (!InBlendTexture() || paint.IsEmpty())
        return;
    const RenderTargetBlendTextureOptions& texture = GetCurrentBlendTexture();
    const CFill* const                     fill    = texture.fill.get();
    // Only a bitmap fill brings its shade as strength; other fills, and none at all, count as 255.
    const BYTE strength = fill && fill->GetFillType() == Fill::Bitmap ? BYTE(fill->GetShade()) : 255;
    // Strength 0 means no texture: the paint stays as it was and does not vanish.
    if (strength == 0)
        return;
    if (fill && !fill->IsNone())
        paint.AddOpacity(CreateFillSpanConverter(fill, {SpanFormat::Opacity, transform, area}));
    paint.AddOpacity(strength);
    if (texture.matteToWhite == 1)
        paint.AddMatte();
}

// ---- Distortions

void BitmapRenderTarget::PushDistortion(Kernel::CPtr<const RenderTargetDistortion> distortion) {
    // A null distortion is stored too, so that pushes and pops stay paired; DistortPolyPolygon
    // passes over it.
    distortions.push_back({std::move(distortion)});
}

void BitmapRenderTarget::PopDistortion() {
    if (HasDistortions())
        distortions.pop_back();
}

// Only the innermost distortion counts. Its number falls below zero if a transform pushed before
// it is popped while it is open.
void BitmapRenderTarget::UpdateTopDistortionTransformIndex(bool popped) {
    if (HasDistortions())
        distortions.back().transformsPushed += popped ? -1 : 1;
}

// A distortion works in the space of the first world transform that was pushed after it.
T2DLtGeneral BitmapRenderTarget::GetWorldToDistortion(size_t index) const {
    int since = 0;
    // Transforms pushed after inner distortions also lie between this one and the shape, so their
    // counts are added.
    for (const DistortionEntry& entry : std::span(distortions).subspan(index))
        since += entry.transformsPushed;
    const auto&  pushed = transforms.GetWorldTransformStack();
    T2DLtGeneral toItsSpace;
    // Takes the newest transforms first and leaves out the oldest one since the distortion. If B,
    // C and D were pushed after it, since is 3, and D and C are joined but not B. A sum of 1 or
    // less gives the identity.
    for (int taken = 0; taken + 1 < std::min<int>(since, pushed.size()); ++taken)
        toItsSpace += pushed.rbegin()[taken];
    return toItsSpace;
}

void BitmapRenderTarget::DistortPolyPolygon(T2DPolyPolygon& polygons, double pixels) const {
    // Turns a tolerance in pixels into world units: at half a pixel per unit, 1/32 pixel becomes
    // 1/16 unit.
    const double accuracy = GetCurrentInverseTransform().ApplyTo(pixels);
    // Runs from the innermost distortion outwards, so each outer one bends what the inner ones
    // have already bent.
    for (size_t index = distortions.size(); index-- > 0;) {
        if (!distortions[index].distortion)
            continue;
        const T2DLtGeneral toItsSpace = GetWorldToDistortion(index);
        // The finer tolerance wins. If the way to its space shrinks by 4, 1/16 becomes 1/64; if it
        // enlarges by 4, 1/16 stays.
        distortions[index].distortion->DistortFrom(toItsSpace, polygons,
                                                   std::min(accuracy, toItsSpace.ApplyTo(accuracy)));
    }
}

} // namespace TovixGDI
