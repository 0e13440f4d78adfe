// A brush's textures and their smaller copies
#include "platform/base/Verify.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/bitmaps/PictureCodecs.h"
#include "src/strokes/StrokeBrush.h"
#include "src/strokes/StrokeTextureMipMapVector.h"
#include "src/strokes/StrokeVectorDesc.h"

#include <algorithm>

namespace TovixGDI {
namespace {

constexpr int paletteSize = 256;

// Having 32 bits is not enough to be left alone: a picture whose channels are neither RGB nor BGR
// is reduced to 8-bit grey, as is one of 1 or 16 bits. Bitmaps of other classes stay as they are.
void Normalise(CBitmap& texture) {
    const int   bits    = texture.GetBitsPerPixel();
    auto* const picture = dynamic_cast<CLtBitmap*>(&texture);
    if (!picture || bits == 8 || ((bits == 24 || bits == 32) && (texture.IsRGB() || texture.IsBGR())))
        return;
    picture->SetColourDepth(8);
    picture->MakeSimpleGreyScale(true);
}

} // namespace

int CStroke_Brush::GetTextureCount() const {
    const TCRecursiveLock lock(lazyLock);
    return int(textures.size());
}

CBitmap* CStroke_Brush::GetTexture(int index, int size) const {
    // Fetching comes before the lock is taken, so that a slow file does not hold up other threads.
    if (GetTextureCount() == 0)
        FetchTextures();
    const TCRecursiveLock lock(lazyLock);
    const auto            first = std::ranges::find_if(textures, &Kernel::CPtr<CBitmap>::get);
    if (index < 0 && first == textures.end())
        return nullptr;
    // In a list of null, A and B, an index of -1 leads to 1. GetTextureAt locks again, which the
    // recursive lock allows.
    return GetTextureAt(index < 0 ? int(first - textures.begin()) : index, size);
}

CBitmap* CStroke_Brush::GetTextureAt(int index, int size) const {
    const TCRecursiveLock lock(lazyLock);
    // The cast turns a negative index into a huge one, so this test covers both ends.
    if (!TC_VERIFY(size_t(index) < textures.size()))
        return nullptr;
    // Without a usable smaller copy, the texture itself is returned, which may be null.
    const bool     reduced = size >= 0 && textures[index] && size_t(index) < mipMaps.size() && mipMaps[index];
    CBitmap* const level   = reduced ? mipMaps[index]->GetSmallest(size) : nullptr;
    return level ? level : textures[index].get();
}

// What is dropped here was made from, or belongs to, the former textures. With the proxy name
// gone, missing parts are sought under the file name.
void CStroke_Brush::DropDerived() {
    preview       = nullptr;
    vectorDesc    = nullptr;
    proxyFileName = {};
}

void CStroke_Brush::AppendTexture(CBitmap* texture) {
    // Dropping the preview could otherwise release the last hold on it. A null adds nothing, yet
    // the derived parts are dropped all the same.
    const Kernel::CPtr<CBitmap> held = texture; // it may be the preview
    DropDerived();
    if (!texture)
        return;
    Normalise(*texture);
    textures.push_back(held);
    CreateMipMaps(textures.size() - 1);
}

void CStroke_Brush::ReplaceTexture(int index, CBitmap* texture) {
    if (!TC_VERIFY(texture))
        return RemoveTexture(index);
    if (!TC_VERIFY(size_t(index) < textures.size()))
        return;
    Normalise(*texture);
    // Stored before DropDerived, so that a texture that is also the preview survives.
    textures[index] = texture;
    DropDerived();
    CreateMipMaps(index);
}

void CStroke_Brush::SetTexture(int index, const Kernel::CPtr<CLtBitmap>& texture) {
    if (!TC_VERIFY(size_t(index) < textures.size()))
        return;
    // Neither converts the texture nor drops derived parts. A null is accepted and clears the
    // smaller copies at this index.
    textures[index] = texture;
    CreateMipMaps(index);
}

void CStroke_Brush::RemoveTexture(int index) {
    if (!TC_VERIFY(size_t(index) < textures.size()))
        return;
    DropDerived();
    textures.erase(textures.begin() + index);
    // These entries refer to textures by index, which the removal has just shifted.
    unread.clear();
    if (size_t(index) < mipMaps.size())
        mipMaps.erase(mipMaps.begin() + index);
}

void CStroke_Brush::RemoveAllTextures() { ReplaceTextures({}); }

void CStroke_Brush::ReplaceTextures(Textures given) {
    DropDerived();
    // Clears the mip-maps as well; otherwise CreateMipMaps would find some and do nothing.
    TakeTextures(std::move(given));
    CreateMipMaps();
}

void CStroke_Brush::TakeTextures(Textures given) {
    textures = std::move(given);
    unread.clear();
    mipMaps.clear();
}

void CStroke_Brush::CreateMipMaps() {
    if (mipMaps.empty())
        for (size_t i = 0; i < textures.size(); ++i)
            CreateMipMaps(i);
}

void CStroke_Brush::CreateMipMaps(size_t index) {
    // Grows the list but never shortens it: with 2 entries and index 4 it becomes 5 long, with
    // nulls at 2 and 3.
    mipMaps.resize(std::max(mipMaps.size(), index + 1));
    mipMaps[index] =
        textures[index] ? std::make_unique<CStrokeTextureMipMapVector>(*textures[index]) : nullptr;
}

void CStroke_Brush::ProcessMipMap(const Kernel::CPtr<CBitmap>& level) const {
    if (level)
        CStrokeTextureMipMapVector::FadeEdges(*level);
}

bool CStroke_Brush::EnsureTexturesVisible() {
    if (vectorDesc)
        return true;
    bool sound = true;
    for (const Kernel::CPtr<CBitmap>& texture : textures) {
        auto* const picture = dynamic_cast<CLtBitmap*>(texture.get());
        if (!picture || picture->GetBitsPerPixel() != 8 || picture->GetPaletteSize() != paletteSize)
            continue;
        // Only 8-bit BMP and PNG pictures with a full palette are considered, and the palette is
        // rewritten in place.
        const GUID& format = picture->GetContainerFormat();
        if ((format == ContainerFormat::Bmp || format == ContainerFormat::Png) &&
            IsBrokenPalette(picture->GetPalette())) {
            CBitmap::GetInverseGrayscalePalette(picture->GetPalette(), paletteSize);
            sound = false;
        }
    }
    return sound;
}

// True only for a ramp that falls from 255 at entry 0 to 1 at entry 254 and then jumps back to 255
// at the last, where 0 would continue it. A single other colour, or a null palette, gives false.
bool CStroke_Brush::IsBrokenPalette(const RGBQUAD* palette) const {
    for (int i = 0; palette && i < paletteSize; ++i)
        if (const BYTE level = i == 255 ? 255 : 255 - i;
            TovixPixels::ToColour(palette[i]) != RGB(level, level, level))
            return false;
    return palette != nullptr;
}

bool CStroke_Brush::HandleBlobChange(const Kernel::CPtr<Kernel::RefRawData>& blob) {
    const auto decodeAgain = [&](Kernel::CPtr<CBitmap>& bitmap) {
        // Compares addresses, not contents. If decoding fails, the old bitmap stays.
        if (!blob || !bitmap || bitmap->GetOriginalBlobAddress() != blob.get())
            return false;
        const auto fresh =
            IPictureCodecs::Current().Load({blob->GetData(), blob->GetSize()}, bitmap->GetContainerFormat());
        if (!fresh)
            return false;
        // Without this the new bitmap would not be recognised at the next change of the same
        // bytes.
        fresh->SetOriginalBlobAddress(blob.get());
        bitmap = fresh;
        return true;
    };
    decodeAgain(preview);
    for (size_t i = 0; i < textures.size(); ++i)
        if (decodeAgain(textures[i]) && i < mipMaps.size())
            CreateMipMaps(i);
    return true;
}

} // namespace TovixGDI
