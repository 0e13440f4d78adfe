/*
 * Connects one codec to the filter interface: describing, loading, saving and previewing pictures.
 * The Load functions that return a bitmap meet in the private one, which gets the description,
 * creates a bitmap to suit, decodes into it and finishes the import. Saving runs the other way,
 * from bitmap to codec picture to encoded bytes. Derived filters step in through AfterDecoding and
 * BeforeEncoding, while a row of traits settles the smaller differences.
 */
#include "src/filters/CodecFilter.h"

#include "platform/base/Verify.h"
#include "platform/codecs/Libraries.h"
#include "platform/objects/File.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/colour/ColourProfile.h"
#include "src/filters/Refusal.h"
#include "src/filters/Registration.h"

namespace TovixGDI {

using Kernel::CPtr;
using TovixIMG::Source;

namespace {

bool TakeInfo(ImageInfo& image, const std::optional<TovixIMG::ImportLib::Info>& found) {
    // Assigns just the base part that a codec fills in; what ImageInfo adds to it keeps its value.
    if (found)
        static_cast<TovixIMG::ImportLib::Info&>(image) = *found;
    if (!image.wantsProfile)
        image.profile = nullptr;
    return found.has_value();
}

// Lets the codec ask for the stretches it needs instead of reading the whole file. A file that
// cannot be opened or read counts as one frame.
int CountFrames(const TovixIMG::Codec& codec, const CString& path) try {
    CFile file;
    if (!file.Open(path, CFile::modeRead | CFile::shareDenyNone))
        return 1;
    return codec.CountFrames([&](uint64_t offset, size_t count) {
        std::vector<BYTE> bytes(count);
        file.Seek(int64_t(offset), SEEK_SET);
        // Near the end of the file fewer bytes may arrive than were asked for, and the codec must
        // see the true number.
        bytes.resize(file.Read(bytes.data(), count));
        return bytes;
    });
} catch (const CException&) {
    return 1;
}

CodecFilter::Traits TraitsOf(const TovixIMG::Codec& codec) {
    const PictureFormat* const format = PictureFormat::Find(codec.GetFormat().id);
    // A format without a row gets the defaults: no subsampling, no loading into a given bitmap, an
    // empty MIME type.
    return format ? format->traits : CodecFilter::Traits();
}

} // namespace

CodecFilter::CodecFilter(const TovixIMG::Codec& served) : CodecFilter(served, TraitsOf(served)) {}

// The codec is held by reference and has to outlive the filter.
CodecFilter::CodecFilter(const TovixIMG::Codec& served, const Traits& row) : codec(served), traits(row) {
    guid       = codec.GetFormat().id;
    mimeType   = traits.mimeType;
    exportCaps = codec.GetFormat().caps;
}

bool CodecFilter::GetInfo(Bytes file, ImageInfo& image, tagImportInfo*, DefaultImportInfo*) {
    if (image.wantsFileSize)
        image.fileSize = file.size();
    if (image.fullInfo)
        image.frameCount = codec.CountFrames([&](uint64_t offset, size_t count) {
            // Offset and count are both cut to the data. Of 100 bytes, 20 from offset 90 give the
            // last 10, and offset 200 gives none.
            const Bytes rest = file.subspan(std::min<uint64_t>(offset, file.size()));
            const Bytes part = rest.first(std::min(count, rest.size()));
            return std::vector(part.begin(), part.end());
        });
    return TakeInfo(image, codec.Probe(file));
}

bool CodecFilter::GetInfo(const CString& path, ImageInfo& image, tagImportInfo*, DefaultImportInfo*) {
    if (image.wantsFileSize)
        image.fileSize = TCFileName(path).GetFileLength();
    if (image.fullInfo)
        image.frameCount = CountFrames(codec, path);
    return TakeInfo(image, codec.ProbeFile(path));
}

bool CodecFilter::Decode(Bytes file, CBitmap& bitmap, const ImageInfo& image, tagImportInfo* wanted) const {
    // Built from the caller's options, and read again below to tell whether the pixels were
    // halved.
    const tagImportInfo options(wanted);
    TovixIMG::Picture   told;
    if (!TovixIMG::LoadBitmap(codec, file, &bitmap, options, &told))
        return false;
    // The profile is tried only when the codec reported no loss, so its message does not replace
    // an earlier one.
    if (told.loss.empty() && image.profile && !CColourProfile::OpenProfile(image.profile))
        told.loss = "its ICC profile is damaged";
    if (!told.loss.empty())
        PictureRequest::TellLoss(image.name, told.loss);
    if (told.lacksPixels)
        bitmap.SetDamagedFile(PictureRequest::FindName(image.name));
    bitmap.SetSubSampled(options.GetHalvings() != 0);
    // The hook runs last, on a bitmap that has its pixels and flags, and its answer decides
    // whether decoding succeeded.
    return AfterDecoding(bitmap, file, image, wanted);
}

bool CodecFilter::Load(Bytes file, CBitmap& into, tagImportInfo* wanted, DefaultImportInfo*) {
    // The empty description means that a loss is reported without a name. Filters without the
    // trait refuse before they touch the bitmap.
    return traits.loadsIntoBitmap && Decode(file, into, {}, wanted);
}

CPtr<CBitmap> CodecFilter::Load(Bytes file, tagImportInfo* wanted, DefaultImportInfo* settings) {
    return Load({}, file, wanted, settings);
}

CPtr<CBitmap> CodecFilter::Load(const CString& path, tagImportInfo* wanted, DefaultImportInfo* settings) {
    // The temporary Source lives until the call has returned, so the bytes stay valid throughout
    // the import. They must not be kept beyond it.
    return Load(path, Bytes(Source(path)), wanted, settings);
}

CPtr<CBitmap> CodecFilter::Load(const CString& name, Bytes file, tagImportInfo* wanted,
                                DefaultImportInfo* settings) try {
    ImageInfo image;
    image.name = name;
    if (!GetInfo(file, image, wanted, settings))
        return nullptr;
    // The bitmap is made from the description, which is why GetInfo has to succeed first.
    const CPtr<CBitmap> bitmap = CreateImage(image, tagImportInfo(wanted), false);
    if (!bitmap || !Decode(file, *bitmap, image, wanted))
        return nullptr;
    if (traits.namesContainer)
        bitmap->SetContainerFormat(codec.GetFormat().id);
    return FinaliseImport(bitmap.get(), image, wanted);
} catch (const std::bad_alloc&) {
    // Running out of memory counts as a failed load; other exceptions pass on to the caller.
    return nullptr;
}

bool CodecFilter::Save(RawData& file, const CBitmap* bitmap, const tagExportInfo* settings) {
    if (!bitmap || !settings)
        return SaveRequest::Refuse("there is no bitmap, or there are no settings");
    TovixIMG::Picture picture = TovixIMG::PictureOf(*bitmap);
    picture.xResolution       = bitmap->GetSafeXResolution();
    picture.yResolution       = bitmap->GetSafeYResolution();
    ExportOptions options     = *settings;
    // The last chance to alter the picture or the options; the caller's settings stay as they are.
    BeforeEncoding(picture, options, *settings);
    file = codec.Encode(picture, options);
    if (file)
        return true;
    return SaveRequest::Refuse(
        picture.view.IsEmpty() ? SaveRequest::noPixels
        : codec.GetFormat().layouts.empty()
            ? "its format is only read"
            : FormatA(
                  "its format has no room for %d x %d pixels, or not this compression, or memory is short",
                  picture.view.width, picture.view.height));
}

bool CodecFilter::Save(const CString& path, const CBitmap* bitmap, const tagExportInfo* settings) {
    RawData file;
    // The picture is encoded in memory first, so a refusal leaves a file that is already at the
    // path untouched.
    return Save(file, bitmap, settings) && TovixIMG::SaveFile(file, path);
}

// Its description and its pixels, from one reading
void CodecFilter::GetPreview(const CString& path, Previews& previews, const CSize& box,
                             tagImportInfo* wanted) {
    // Nothing below refers to it, but it exists until the preview is finished.
    const PictureRequest request(path);
    GetPreview(Bytes(Source(path)), previews, box, wanted);
}

void CodecFilter::PreviewFrames(const CString& path, Previews& previews, CSize box,
                                const tagImportInfo* given) {
    const Source file(path);
    ImageInfo    image;
    if (!GetInfo(Bytes(file), image, nullptr, nullptr))
        return;
    // A copy, since the subsampling and preview settings below are not meant for the caller's
    // options.
    tagImportInfo wanted(given);
    wanted.SetSubsamplingIndex(NearestSubsampleIndex(CSize(image.width, image.height), box));
    wanted.SetPreview();

    // The list starts with one bitmap of the class that the loop casts to. Frames added by the
    // loader must be of that class too.
    TovixIMG::Bitmaps frames{Kernel::MakePtr<CLtBitmap>()};
    std::string       loss;
    if (!TovixIMG::LoadFrames(codec, file, frames, wanted, &loss))
        return;
    // A loss is merely traced here, and the frames that were read still get their previews.
    if (!loss.empty())
        TCTraceError(FormatA("%s is not previewed whole: %s", ToUtf8(path), loss));
    for (const auto& frame : frames) {
        auto& bitmap = static_cast<CLtBitmap&>(*frame);
        bitmap.SetProfile(CColourProfile::OpenProfile(wanted.GetICCProfileData(&image)));
        NormalizeColours(&bitmap, image, &wanted);
        // Turned before it is reduced, because a quarter turn swaps the sides: 400 x 300 has to
        // fit the box as 300 x 400.
        bitmap.ExifRotate(image.rotation);
        // A frame without a thumbnail is left out, so there may be fewer previews than frames.
        if (const CPtr<CBitmap> thumbnail = bitmap.GenerateThumbnail(box, false))
            previews.push_back(thumbnail);
    }
}

} // namespace TovixGDI
