/*
 * Carries a picture from what a filter has decoded to what the caller asked for, and makes
 * previews. FinaliseImport does this in a fixed order: mend, subsample, settle the colours,
 * convert to a layout the options allow, turn, and record the original size and resolution.
 * Colours come before layout so that a palette can be transformed by its entries, and the turn
 * comes last because it exchanges sides that the earlier steps use. Previews go the other way
 * round: they first ask a filter for the size, then load with as many halvings as the box permits.
 */
#include "platform/base/Text.h"
#include "platform/base/TextIds.h"
#include "platform/codecs/Conversion.h"
#include "platform/codecs/Libraries.h"
#include "platform/icm/AdobeRgb.h"
#include "platform/pixels/PixelRows.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/Copies.h"
#include "src/bitmaps/PictureCodecs.h"
#include "src/colour/ChangeColours.h"
#include "src/colour/ColourChain.h"
#include "src/colour/ColourManager.h"
#include "src/colour/ColourProfile.h"
#include "src/colour/ColourSpaceTransform.h"
#include "src/filters/FilterManager.h"

namespace TovixGDI {

using Kernel::CPtr;
using TovixPixels::Layout;
using TovixPixels::View;

namespace {

// Some programs left the alpha of their HD Photo files 0 and meant nothing by it.
void MendClearHdPhoto(CBitmap& bitmap) {
    // Acts only on a bitmap that already carries its container format, and only on a layout whose
    // top byte is alpha.
    if (bitmap.GetContainerFormat() != FormatId::HdPhoto || bitmap.GetIteratorType() != Layout::Bgr32)
        return;
    const auto isClear = [](uint64_t word) { return word >> 24 == 0; };
    // One pixel with any alpha is enough to leave the picture alone. If there is none, 00C08040
    // becomes FFC08040 and the bitmap counts as opaque.
    if (ScanStored(bitmap.GetView(), [&](auto words) { return std::ranges::all_of(words, isClear); })) {
        Kernel::SetAlpha(bitmap, 255);
        bitmap.SetTransparent(false);
    }
}

// Returns the bitmap's own layout when the options allow it, which tells FinaliseImport that no
// conversion is needed. A palette, greys or inks that are not allowed end as 24-bit colour, or
// 32-bit if alpha is forced or the picture is transparent.
Layout ChooseLayout(const CBitmap& bitmap, const tagImportInfo& wanted) {
    Layout     layout = bitmap.GetIteratorType();
    const bool isGrey = Describe(layout).model == TovixPixels::Model::Grey;
    if ((IsPalette(layout) && !wanted.keepPalette) || (isGrey && !wanted.allowGreyscale) ||
        (IsInk(layout) && !wanted.allowCmyk))
        return wanted.forceAlpha || bitmap.IsTransparent() ? Layout::Bgr32 : Layout::Bgr24;

    if (wanted.forceAlpha && !IsInk(layout))
        layout = TovixIMG::WithAlpha(layout);
    // These layouts of 16 bits a pixel are widened to 24 in the same colour order, whatever the
    // options say.
    if (layout == Layout::Rgb16 || layout == Layout::Bgr16)
        return TovixPixels::GetLayout(24, GetColourOrder(layout));
    // Halving the bits of a pixel halves those of its channels: 48 becomes 24, and 64 becomes 32
    // with its alpha kept. This has to follow WithAlpha, which may have changed the layout.
    if (IsWide(layout) && !wanted.allow16Bits)
        return TovixPixels::GetLayout(Describe(layout).bitsPerPixel / 2, GetColourOrder(layout));
    return layout;
}

// Takes image by value, as it is rewritten to describe the new layout while the caller still needs
// the file's own figures.
CPtr<CBitmap> Convert(const CBitmap& from, Layout layout, ImageInfo image, const tagImportInfo& wanted) {
    image.bitsPerPixel   = Describe(layout).bitsPerPixel;
    image.bitsPerChannel = Describe(layout).bitsPerChannel;
    image.colourOrder    = GetColourOrder(layout);

    const CPtr<CBitmap> to = Filter::CreateImage(image, wanted, true);
    // The memory is not cleared, so whichever branch runs below has to write the whole picture.
    if (!to || !to->CreateNoFill(from.Width(), from.Height(), image.bitsPerPixel, image.colourOrder,
                                 Kernel::BitmapOrigin::Top))
        return nullptr;
    const IColourManager* const manager = wanted.GetColourManager();
    // Set before the pixels are converted, because the ColourChain below reads the target's
    // profile. From inks it is the working RGB profile, or none without a manager; other pictures
    // keep their own.
    to->SetProfile(from.IsCMYK() ? manager ? manager->GetWorkingRGBProfile() : nullptr : from.GetProfile());
    // The manager's transform is preferred if it can take CMYK. Otherwise a chain is built from
    // the two profiles.
    if (const auto working = manager && from.IsCMYK() ? manager->GetWorkingTransform(false) : nullptr;
        working && working->For(false).HasCmykTransform())
        to->Convert(&working->For(false), &from);
    else if (from.IsCMYK())
        ColourChain(from.GetProfile(), COLOR_CMYK, to->GetProfile(), COLOR_RGB)
            .Convert(*to, from.GetSourceView());
    else
        TovixIMG::CopyAsSeen(*to, TovixIMG::PictureOf(from));
    // Alpha in the layout does not by itself make a bitmap transparent, so the mark is carried
    // over by hand, as are the facts about the file below.
    if (Describe(layout).alpha && from.IsTransparent() && dynamic_cast<CLtBitmap*>(to.get()))
        to->SetTransparent(true);
    to->SetSubSampled(from.IsSubSampled());
    to->SetDamagedFile(from.GetDamagedFile());
    to->SetContainerFormat(from.GetContainerFormat());
    return to;
}

HPROFILE GetWorkingProfile(const IColourManager* manager, const CBitmap& bitmap) {
    return !manager          ? nullptr
           : bitmap.IsCMYK() ? manager->GetWorkingCMYKProfile()
                             : manager->GetWorkingRGBProfile();
}

// The space of a picture that has no profile of its own
HPROFILE OpenNamedSpace(const CString& description) {
    // An empty description means that the space is unknown, and gives no profile. A name other
    // than Adobe RGB is taken for sRGB.
    if (description.empty())
        return nullptr;
    return ImageInfo::GetColourSpace(description) == ImageInfo::AdobeRgb ? TovixICM::AdobeRgb()
                                                                         : TovixICM::Srgb();
}

// Of a camera's picture too, which may only name it
HPROFILE OpenOwnSpace(const CBitmap& bitmap, const ImageInfo& image, const tagImportInfo& wanted) {
    const HPROFILE own = CColourProfile::OpenProfile(wanted.GetICCProfileData(&image));
    // The file's own profile comes first. Without one, only an RGB picture that names Adobe RGB
    // gets a profile here; NormalizeColours deals with the rest.
    return own || !bitmap.IsBGR() || image.colourSpace != ImageInfo::AdobeRgb
               ? own
               : OpenNamedSpace(ImageInfo::GetColourSpaceName(image.colourSpace));
}

template <class Source>
void AppendPreview(Filter& filter, const Source& source, Filter::Previews& previews, CSize box,
                   const tagImportInfo* given) try {
    ImageInfo image;
    // The size is needed before the load, to choose the halvings. A file that cannot be read adds
    // nothing to the list, and neither does a lack of memory, so callers tell success by the
    // list's length.
    if (!filter.GetInfo(source, image, nullptr, nullptr))
        return;
    // A copy, so that the halvings and the preview mark do not stay in the caller's options.
    tagImportInfo wanted(given);
    wanted.SetSubsamplingIndex(Filter::NearestSubsampleIndex(CSize(image.width, image.height), box));
    wanted.SetPreview();

    CPtr<CLtBitmap> preview = AsLtBitmap(filter.Load(source, &wanted, nullptr));
    if (preview && preview->Size() != box)
        preview = preview->GenerateThumbnail(box, wanted.GetAllowTransparentPreview());
    if (preview)
        previews.push_back(preview);
} catch (const std::bad_alloc&) {
}

} // namespace

CPtr<CBitmap> Filter::CreateImage(const ImageInfo& image, const tagImportInfo& wanted, bool honourOptions) {
    FilterManager* const manager = FilterManager::GetInstance();
    return manager ? manager->CreateImage(image, wanted, honourOptions)
                   : FilterManager::CreateDefaultImage(image, wanted, honourOptions);
}

// The result may be another bitmap than loaded, since halving a palette picture or changing the
// layout makes a new one. Callers have to go on with what is returned, and null means that a step
// failed.
CPtr<CBitmap> Filter::FinaliseImport(CBitmap* loaded, const ImageInfo& image, tagImportInfo* wanted) const {
    CPtr<CBitmap> bitmap = loaded;
    if (!bitmap)
        return nullptr;
    if (CheckForBrokenHdp)
        MendClearHdPhoto(*bitmap);

    // The file's full size, not that of the pixels, which the filter may have subsampled already.
    CSize size(image.width, image.height), resolution(image.xResolution, image.yResolution);
    if (!wanted)
        bitmap->SetProfile(OpenOwnSpace(*bitmap, image, {}));
    if (wanted) {
        // Only if the filter did not do it while decoding; otherwise the picture would be halved
        // twice.
        if (const int halvings = wanted->GetHalvings(); halvings && !bitmap->IsSubSampled()) {
            if (IsPalette(bitmap->GetIteratorType())) {
                const GUID container = bitmap->GetContainerFormat();
                if (!(bitmap = HalvePicture(*bitmap, halvings)))
                    return nullptr;
                // The new bitmap does not get this from HalvePicture, and Convert later copies it
                // on from here.
                bitmap->SetContainerFormat(container);
            } else if (!bitmap->Resize(std::max(size.cx >> halvings, 1), std::max(size.cy >> halvings, 1),
                                       ResampleOption::Smooth)) {
                return nullptr;
            }
            bitmap->SetSubSampled(true);
        }
        if (wanted->GetIgnoreICCProfile()) {
            // The pixels keep their values and are merely declared to be in the working space.
            bitmap->SetProfile(GetWorkingProfile(wanted->GetColourManager(), *bitmap));
        } else {
            // Set first as the fallback: if NormalizeColours cannot bring the pixels to the
            // working space, the bitmap still says which space they are in.
            bitmap->SetProfile(OpenOwnSpace(*bitmap, image, *wanted));
            NormalizeColours(bitmap.get(), image, wanted);
        }
        DescribeColourProfile(image, wanted);

        if (const Layout layout = ChooseLayout(*bitmap, *wanted); layout != bitmap->GetIteratorType())
            bitmap = Convert(*bitmap, layout, image, *wanted);
        else if (wanted->makeOpaque && Describe(layout).bitsPerPixel == 32)
            Kernel::SetAlpha(*bitmap, 255);
        if (!bitmap)
            return nullptr;

        ImageInfo::Rotation rotation = image.rotation;
        wanted->GetOverrideExifRotate(rotation);
        if (!wanted->GetIgnoreExifRotate()) {
            // The area was given for the picture as stored, so it turns along with it. GetTurn
            // needs the sides from before the turn, hence this comes ahead of the swap below.
            if (const T2DPolyDblCurve* const area = wanted->GetClipArea()) {
                T2DPolyDblCurve turned = *area;
                turned.Transform(GetTurn(rotation, size));
                wanted->SetClipArea(&turned);
            }
            const CSize before = bitmap->Size();
            bitmap->ExifRotate(rotation);
            // These rotations exchange width and height. ExifRotate's result is not looked at, so
            // the new width is compared with the old height: 4000 by 3000 has to come out 3000
            // wide.
            if (rotation >= ImageInfo::Rotation::Transpose && rotation <= ImageInfo::Rotation::TurnLeft) {
                if (bitmap->Width() != before.cy) // no memory for the turn
                    return nullptr;
                std::swap(size.cx, size.cy);
                std::swap(resolution.cx, resolution.cy);
            }
        }
        // Full size of the file even if the pixels are subsampled, but with the sides as they are
        // after the turn.
        wanted->SetOriginalSize(size);
        wanted->SetOriginalRes(resolution);
    }
    bitmap->SetResolution(resolution.cx, resolution.cy);
    return bitmap;
}

void Filter::NormalizeColours(CBitmap* bitmap, const ImageInfo& image, const tagImportInfo* wanted) const {
    const IColourManager* const manager = wanted ? wanted->GetColourManager() : nullptr;
    // Greys are left alone, and so is a bitmap whose colour order is no longer the file's, as the
    // file's profile would not describe its pixels.
    if (!manager || !bitmap || bitmap->GetColourOrder() != image.colourOrder ||
        !(bitmap->IsBGR() || bitmap->IsCMYK()))
        return;

    const HPROFILE own         = CColourProfile::OpenProfile(wanted->GetICCProfileData(&image));
    CString        description = CColourProfile::GetDescription(own);
    // RGB without a profile is taken for sRGB unless the file names Adobe RGB, so for RGB there is
    // a space to start from.
    if (!own && bitmap->IsBGR())
        description = ImageInfo::GetColourSpaceName(
            image.colourSpace == ImageInfo::AdobeRgb ? ImageInfo::AdobeRgb : ImageInfo::Srgb);

    const HPROFILE working = GetWorkingProfile(manager, *bitmap);
    HTRANSFORM     transform;
    if (bitmap->IsBGR() && !description.empty()) {
        const ImageInfo::ColourSpace space = ImageInfo::GetColourSpace(description);
        // For the two well-known spaces the manager has transforms ready. Another profile, or a
        // null from the manager, leads to the steps below.
        if (space != ImageInfo::FromProfile)
            transform =
                space == ImageInfo::Srgb ? manager->GetSpace0Transform() : manager->GetSpace1Transform();
    }
    if (!transform) {
        if (!working)
            return;
        // Source and working space have the same description, so the pixels can stay as they are.
        if (!description.empty() && CompareNoCase(description, CColourProfile::GetDescription(working)) == 0)
            return bitmap->SetProfile(working);
        transform = TovixICM::Make(own ? own : OpenNamedSpace(description), working, nullptr, LCS_GM_IMAGES,
                                   NORMAL_MODE | USE_RELATIVE_COLORIMETRIC);
    }
    // With a profile of its own, a picture whose transform failed keeps that profile, which still
    // fits its pixels. Without one there is nothing better to fall back on, and it is taken to be
    // in the working space.
    if (ApplyTransform(bitmap, transform) || !own)
        bitmap->SetProfile(working);
}

// Changes the bitmap in place. False means that it could not be transformed; the profile is left
// to the caller in either case.
bool Filter::ApplyTransform(CBitmap* bitmap, const HTRANSFORM& transform) {
    if (!bitmap || !transform)
        return false;
    if (RGBQUAD* const palette = bitmap->GetPalette(); palette && bitmap->IsBGR()) {
        // Called while the entries still have their old colours. The palette is then transformed
        // like a picture one row high, so the pixels, which are indices, need no change.
        PinTransparentIndex(*bitmap);
        return TovixICM::Bitmap(transform, palette, BM_xRGBQUADS, bitmap->GetPaletteSize(), 1, 0, palette,
                                BM_xRGBQUADS, 0);
    }
    // The colour system has no name for this pixel format, so there is nothing to hand it.
    if (Kernel::GetBitmapFormat(Kernel::GetImageType(*bitmap)) == BM_NONE)
        return false;
    const View view = *bitmap;
    return CColourSpaceTransform::TransformPixels(transform, view, view);
}

bool Filter::InitColSpaces() { return TovixICM::DefaultCmyk() != nullptr; }

void Filter::DescribeColourProfile(const ImageInfo& image, tagImportInfo* wanted) {
    if (!wanted)
        return;
    const RawData profile = wanted->GetICCProfileData(&image);
    // The name is meant for display: it falls back to a localised text if there is no profile, and
    // is wrapped in another if the profile is being ignored.
    CString name = profile ? CColourProfile::GetDescription(profile) : LoadLocalisedString(TextId::NoProfile);
    if (profile && wanted->GetIgnoreICCProfile())
        name = Format(LoadLocalisedString(TextId::IgnoredProfile), name);
    wanted->SetICCProfileName(std::move(name));
}

void Filter::GetPreview(Bytes file, Previews& previews, const CSize& box, tagImportInfo* wanted) {
    AppendPreview(*this, file, previews, box, wanted);
}

void Filter::GetPreview(const CString& path, Previews& previews, const CSize& box, tagImportInfo* wanted) {
    AppendPreview(*this, path, previews, box, wanted);
}

// In whole numbers, so that the side that limits is exactly the box's
CSize Filter::GetThumbnailSize(CSize picture, CSize box) {
    // Returned as it is, which also keeps the divisions below from dividing by zero.
    if (picture.cx == 0 || picture.cy == 0)
        return picture;
    // Compares box to picture by cross-multiplying, in 64 bits, without fractions. For 4000 by
    // 3000 in a box of 200 by 200, 600000 is at most 800000, so the width limits and the result is
    // 200 by 150. A smaller picture is enlarged to the box, and a thin one keeps at least 1 pixel.
    const bool wide   = int64_t(box.cx) * picture.cy <= int64_t(box.cy) * picture.cx;
    const auto scaled = [&](int64_t side) {
        return std::max(Clamp<int>(wide ? side * box.cx / picture.cx : side * box.cy / picture.cy), 1);
    };
    return {scaled(picture.cx), scaled(picture.cy)};
}

// The most halvings, up to 5, that leave both sides larger than wanted, so that the rest is done
// by shrinking. For 4000 by 3000 and a box of 200 by 200, 4 would give 250 by 187, which is too
// low, so the answer is 3, with 500 by 375. A side that just equals the box counts as too small.
int Filter::NearestSubsampleIndex(CSize picture, CSize wanted) {
    int halvings = 5;
    while (halvings > 0 && (picture.cx >> halvings <= wanted.cx || picture.cy >> halvings <= wanted.cy))
        --halvings;
    return halvings;
}

void Filter::ResizeForPreview(Previews& previews, CBitmap* bitmap, CSize box) {
    if (!bitmap)
        return;
    const CSize   size = GetThumbnailSize(bitmap->Size(), box);
    CPtr<CBitmap> colours;
    // Inks are copied to RGB only if they have to be resized; at the right size they go into the
    // list as they are.
    if (size != bitmap->Size() && bitmap->IsCMYK() && !(colours = CopyInRGB(*bitmap)))
        return;
    // Without the RGB copy it is the caller's own bitmap that is resized, and the list gets a
    // clone of it. The caller must expect its bitmap to have changed size.
    if ((colours ? *colours : *bitmap).Resize(size.cx, size.cy, ResampleOption::Smooth))
        if (const CPtr<CBitmap> preview = colours ? colours : bitmap->Clone())
            previews.push_back(preview);
}

} // namespace TovixGDI
