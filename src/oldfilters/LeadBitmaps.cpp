/*
 * Moves pictures between files, archives, LeadBitmap handles and the library's bitmaps. Loading
 * decodes into a handle, brings it to the wanted depth and copies it into a new bitmap; saving
 * reduces a copy of the handle, encodes it in memory and then writes it. Changes of depth go
 * through FixedColorResBitmap. The archive functions instead pass the stored bytes to the
 * FilterManager, and fail without one.
 */
#include "src/oldfilters/LeadBitmaps.h"

#include "platform/base/Verify.h"
#include "platform/codecs/Conversion.h"
#include "platform/objects/Archive.h"
#include "platform/objects/FileName.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/PictureCodecs.h"
#include "src/filters/FilterManager.h"
#include "src/oldfilters/LtBitmapFile.h"
#include "src/oldfilters/Reduction.h"

namespace TovixGDI {

using Kernel::CPtr;
using TovixPixels::Layout;

namespace {

// Rounds up to a depth that bitmaps have: 2 becomes 4, 5 becomes 8 and 16 becomes 24. Above 32 it
// falls back to 24.
int UsualDepth(int bits) {
    return bits == 1 ? 1 : bits <= 4 ? 4 : bits <= 8 ? 8 : bits > 24 && bits <= 32 ? 32 : 24;
}

// A stored picture without a format number is taken to be PNG.
GUID FormatOf(const ArchivedPicture& stored) {
    return stored.formatNumber ? GetGUIDFromLTType(*stored.formatNumber) : FormatId::Png;
}

} // namespace

CPtr<CBitmap> LTLoadImage(const CString& path, int bitsPerPixel, const GUID& format, tagImportInfo* wanted) {
    return LTLoadImageMemory(TovixIMG::Source(path), bitsPerPixel, format, wanted);
}

// The format is compared before anything is decoded, so a file of another format costs no
// decoding. A null GUID skips the comparison.
CPtr<CBitmap> LTLoadImageMemory(Lead::Bytes file, int bitsPerPixel, const GUID& format, tagImportInfo*) {
    LeadBitmap handle;
    if ((format && GetGUIDFromLTType(Lead::Identify(file)) != format) ||
        Lead::Load(file, handle) != Lead::Done)
        return nullptr;
    const TovixPixels::LayoutInfo& own = Describe(handle.view.layout);
    if (bitsPerPixel == -1)
        bitsPerPixel = own.alpha ? 32 : IsInk(handle.view.layout) ? 24 : UsualDepth(own.bitsPerPixel);
    // Inks are converted even when the number of bits agrees, because the bitmap is to hold
    // colours and not inks.
    if (bitsPerPixel != own.bitsPerPixel || IsInk(handle.view.layout))
        if (FixedColorResBitmap(handle, nullptr, bitsPerPixel, ColourResFlag::OptimisedPalette) != Lead::Done)
            return nullptr;
    return LTCreateBitmapFromHandle(handle);
}

// The folder is made only once encoding has succeeded. Progress goes from 0 straight to 100, and
// stays at 0 on failure.
bool LTSaveImage(const LeadBitmap& bitmap, const CString& path, int format, int bitsPerPixel,
                 int qualityFactor, const std::function<void(int)>& progress) {
    if (progress)
        progress(0);
    Lead::RawData file;
    if (!LTSaveImage(bitmap, file, format, bitsPerPixel, qualityFactor))
        return false;
    TCFileName(TCFileName(path).GetPath()).CreateFolder();
    const bool saved = TovixIMG::SaveFile(file, path);
    if (saved && progress)
        progress(100);
    return saved;
}

bool LTSaveImage(const LeadBitmap& bitmap, Lead::RawData& file, int format, int bitsPerPixel,
                 int qualityFactor) {
    const int  own  = Describe(bitmap.view.layout).bitsPerPixel;
    const int  bits = bitsPerPixel == -1 ? own : bitsPerPixel;
    LeadBitmap copy = bitmap;
    // Only a reduction to 8 bits or fewer is done here: 8 asked of a 24-bit picture builds a
    // palette, while 24 asked of a 32-bit one goes to the encoder as it is.
    const bool fits = bits > 8 || bits >= own ||
                      FixedColorResBitmap(copy, nullptr, bits, ColourResFlag::OptimisedPalette) == Lead::Done;
    file = fits ? Lead::Save(copy, format, bits, qualityFactor) : nullptr;
    return file != nullptr;
}

int FixedColorResBitmap(LeadBitmap& source, LeadBitmap* destination, int bitsPerPixel, unsigned flags,
                        std::span<RGBQUAD> palette, int colours) {
    Reduction plan{.bitsPerPixel = bitsPerPixel, .colours = colours > 0 ? colours : 256};
    // Ordered (0x70000) contains the bit of ErrorDiffusion (0x10000), so all its bits are compared
    // first. The other way round, ordered dithering would be taken for error diffusion.
    plan.dither          = (flags & ColourResFlag::Ordered) == ColourResFlag::Ordered ? DitherMode::Ordered
                           : flags & ColourResFlag::ErrorDiffusion ? DitherMode::FloydSteinberg
                                                                   : DitherMode::None;
    const bool optimised = flags & ColourResFlag::OptimisedPalette;
    // What counts is that OptimisedPalette is absent; GivenPalette is not looked at. An empty
    // palette then means the fixed one for the depth.
    if (!optimised)
        plan.palette =
            palette.empty() ? GetFixedPalette(bitsPerPixel) : std::vector(palette.begin(), palette.end());

    LeadBitmap result = source;
    if (!Reduce({&result, 1}, plan))
        return 0;
    // The shorter of the two sets the limit: 16 colours left in a span of 256 fill its first 16
    // entries, and the rest keep their values.
    if (optimised)
        std::copy_n(result.view.palette.begin(), std::min(result.view.palette.size(), palette.size()),
                    palette.begin());
    (destination ? *destination : source) = result;
    return Lead::Done;
}

bool LTCreateBitmapFromHandle(const LeadBitmap& handle, CLtBitmap& bitmap) {
    // The picture is built in a new bitmap first, so a failed conversion leaves the old one alone.
    // It also lets the handle lie over the pixels of the target itself, as in
    // CFilterLeadTools::ConvertBitmap.
    if (bitmap.IsValid()) { // nothing of its old transparency may stay
        CLtBitmap fresh;
        return LTCreateBitmapFromHandle(handle, fresh) && bitmap.CreateFromLtBitmap(&fresh);
    }
    const TovixPixels::View& from    = handle.view;
    // Grey8 has no palette of its own and is given a grey one, so it stays at 8 bits instead of
    // growing to 24.
    const bool               indexed = IsPalette(from.layout) || from.layout == Layout::Grey8;
    const auto palette = IsPalette(from.layout) ? from.UsablePalette() : TovixPixels::GreyPalette(8);
    // A 24-bit picture with a key colour becomes 32 bits, as its transparency then needs an alpha
    // channel.
    const int  depth   = indexed ? Describe(from.layout).bitsPerPixel
                         : handle.HasTransparency() || Describe(from.layout).alpha ? 32
                                                                                   : 24;
    if (from.IsEmpty() ||
        !bitmap.CreateNoFill(from.width, from.height, depth, indexed ? palette.data() : nullptr,
                             indexed ? int(palette.size()) : 0, Kernel::ColourOrder::Bgr, {}))
        return false;
    TovixIMG::CopyAsSeen(bitmap, handle);
    // A palette picture keeps its transparent entry by index. At 32 bits a key colour is enough to
    // mark the bitmap transparent, but alpha has to pass IsAlphaTransparent too.
    if (indexed && from.transparentIndex >= 0)
        bitmap.SetTransparentColour(PALETTEINDEX(from.transparentIndex));
    else if (depth == 32)
        bitmap.SetTransparent(handle.keyColour ||
                              (handle.HasTransparency() && Kernel::IsAlphaTransparent(from)));
    bitmap.SetResolution(handle.xResolution, handle.yResolution);
    return true;
}

CPtr<CLtBitmap> LTCreateBitmapFromHandle(const LeadBitmap& handle) {
    CPtr<CLtBitmap> bitmap = Kernel::MakePtr<CLtBitmap>();
    // A 32 by 32 picture at left 10, top 0 gets the placement (10, 0, 42, 32). Negative offsets
    // alone make no frame, and the position is lost.
    if (handle.left > 0 || handle.top > 0) {
        const auto frame = Kernel::MakePtr<CAnimFrame>();
        frame->SetPlacement(
            CRect(CPoint(handle.left, handle.top), CSize(handle.view.width, handle.view.height)));
        bitmap = frame;
    }
    return LTCreateBitmapFromHandle(handle, *bitmap) ? bitmap : nullptr;
}

// The handle lies over the bitmap's pixels, so the bitmap must outlive it. Only a CAnimFrame
// brings a position; for others left and top keep their defaults.
bool LTCreateHandleFromBitmap(LeadBitmap& handle, const CLtBitmap& bitmap) {
    handle = {TovixIMG::PictureOf(bitmap)};
    if (const auto* const frame = dynamic_cast<const CAnimFrame*>(&bitmap)) {
        handle.left = frame->GetPlacement().left;
        handle.top  = frame->GetPlacement().top;
    }
    return !handle.view.IsEmpty();
}

bool SerializeGetInfoLTBitmap(CArchive& archive, ImageInfo& image) {
    if (!TC_VERIFY(!archive.IsStoring()))
        return false;
    // Read before the manager is asked for, so the archive has moved past the picture even if
    // there is no manager.
    const ArchivedPicture      stored  = ReadArchivedPicture(archive);
    const FilterManager* const manager = FilterManager::GetInstance();
    return manager && manager->GetInfo(stored.file, image, FormatOf(stored));
}

CPtr<CBitmap> SerializeLoadLTBitmap(CArchive& archive) {
    if (!TC_VERIFY(!archive.IsStoring()))
        return nullptr;
    // As above, the picture is taken out of the archive in either case.
    const ArchivedPicture stored  = ReadArchivedPicture(archive);
    FilterManager* const  manager = FilterManager::GetInstance();
    return manager ? manager->Load(stored.file, FormatOf(stored), false, 0) : nullptr;
}

} // namespace TovixGDI
