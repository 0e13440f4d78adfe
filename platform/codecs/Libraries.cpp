#include "platform/codecs/Libraries.h"

#include "platform/base/LargePages.h"
#include "platform/codecs/Conversion.h"
#include "platform/objects/File.h"
#include "platform/pixels/ColourRows.h"
#include "platform/pixels/PixelServices.h"

#include <cstdio>
#include <new>
#include <vector>

namespace TovixIMG {

using Kernel::CBaseBitmap;
using TovixPixels::View;

namespace {

View CreateLike(CBaseBitmap& bitmap, const View& shape) {
    constexpr auto origin  = Kernel::BitmapOrigin::Top;
    const auto     palette = shape.UsablePalette();
    const auto     order   = GetColourOrder(shape.layout);
    const int      depth   = Describe(shape.layout).bitsPerPixel;
    const bool     created = bitmap.CreateWithPalette(shape.width, shape.height, depth, palette.data(),
                                                      int(palette.size()), order, origin) ||
                         bitmap.Create(shape.width, shape.height, depth, order, origin);
    return created ? bitmap.GetView() : View();
}

// Bitmaps take alpha that is 0 everywhere for none. In a file it means what it says.
bool ShowsThrough(const View& view) {
    TovixPixels::Colour32 first;
    ReadAsSeen(view, 0, 0, 1, &first);
    return TovixPixels::Channel(first, 3) < 255 || Kernel::IsAlphaTransparent(view);
}

void TakeDescription(CBaseBitmap& bitmap, const Picture& picture) {
    const View& view = picture.view;
    if (picture.xResolution && picture.yResolution)
        bitmap.SetResolution(picture.xResolution, picture.yResolution);

    if (const int index = view.transparentIndex; index >= 0)
        bitmap.SetTransparentColour(IsPalette(view.layout) ? PALETTEINDEX(index) : RGB(index, index, index));
    else if (picture.keyColour)
        bitmap.SetTransparentColour(*picture.keyColour);
    else if (Describe(view.layout).alpha && !PictureOf(bitmap).view.alphaCounts && ShowsThrough(view))
        bitmap.SetTransparent(true);
}

} // namespace

// Read, not mapped: another program may shorten it meanwhile, and a mapping would answer that with a signal.
Source::Source(const CString& path) {
    try {
        CFile        file(path, CFile::modeRead);
        const size_t size = file.GetLength();
        read              = std::make_unique_for_overwrite<BYTE[]>(size);
        AskForLargePages(read.get(), size);
        if (file.Read(read.get(), size) == size)
            bytes = {read.get(), size};
    } catch (const CFileException&) {
    } catch (const std::bad_alloc&) { // too large to be a picture of ours
    }
}

std::optional<ImportLib::Info> Codec::ProbeFile(const CString& path) const try {
    constexpr size_t piece = 64 << 10;
    if (CFile file(path, CFile::modeRead); file.GetLength() > 2 * piece) {
        std::vector<BYTE> head(piece), tail(piece);
        const size_t      headBytes = file.Read(head.data(), piece);
        file.Seek(-int64_t(piece), SEEK_END);
        if (headBytes != piece || file.Read(tail.data(), piece) != piece)
            return {};
        if (const Codec* other = Recognise(head); other && other != this)
            return {};
        if (!HasSignature(head)) // every codec is asked about a file that is no picture, however large
            return Probe(head);
        if (HeadTellsAll(head, tail))
            if (auto info = Probe(head))
                return info;
    }
    const Source whole(path);
    return Bytes(whole).empty() ? std::nullopt : Probe(whole);
} catch (const CFileException&) {
    return {};
}

Picture PictureOf(const CBaseBitmap& bitmap) {
    const bool transparent = bitmap.IsTransparent(); // first: it settles whether the view's alpha counts
    Picture    picture{bitmap.GetView(), {}, bitmap.GetXResolution(), bitmap.GetYResolution()};
    if (COLORREF key; transparent && !picture.view.HasTransparency() && bitmap.GetTransparencyColour(key))
        picture.keyColour = key & RGB(255, 255, 255);

    // Entries that are not in use stay behind, unless pixels name them.
    if (const auto whole = picture.view.UsablePalette();
        bitmap.GetPaletteSize() < std::ssize(whole) && bitmap.GetPalette()) {
        picture.view.palette = whole.first(bitmap.GetPaletteSize());
        picture.view.palette = whole.first(std::min<size_t>(CountEntries(picture.view), whole.size()));
    }
    return picture;
}

bool LoadBitmap(const Codec& codec, Bytes file, CBaseBitmap* bitmap, const ImportLib::ImportOptions& options,
                Picture* loss) {
    if (!bitmap)
        return false;
    bool       created = false;
    const auto picture = codec.Decode(file, options, [&](const View& shape) {
        created = true;
        return CreateLike(*bitmap, shape);
    });
    if (picture)
        TakeDescription(*bitmap, *picture);
    else if (created)
        CreateLike(*bitmap, {TovixPixels::Layout::Bgr24});
    if (picture && loss)
        *loss = {.loss = picture->loss, .lacksPixels = picture->lacksPixels};
    return picture.has_value();
}

bool ReduceBitmap(const CBaseBitmap& from, int halvings, CBaseBitmap* to) {
    const Picture full = PictureOf(from);
    Picture       plan = PlanImport(full, {}, halvings);
    const View    view = CreateLike(*to, plan.view);
    if (view.IsEmpty() || view.layout != plan.view.layout)
        return false;
    plan.view             = view;
    plan.view.alphaCounts = true;
    Import(plan.view, full, halvings, {});
    TakeDescription(*to, plan);
    return true;
}

bool SaveFile(const RawData& file, const CString& path) {
    return file && TCFileName(path).Save(file->GetData(), file->GetSize());
}

bool LoadFrames(const Codec& codec, Bytes file, Bitmaps& frames, const ImportLib::ImportOptions& options,
                std::string* loss) {
    if (frames.empty() || !frames.front())
        return false;
    Bitmaps loaded;
    for (Picture& picture : codec.DecodeFrames(file, options)) {
        const auto bitmap = frames.front()->Clone();
        const View view   = bitmap ? CreateLike(*bitmap, picture.view) : View();
        if (!Kernel::CopyPixels(view, picture.view))
            return false;
        if (loss)
            *loss = picture.loss;
        TakeDescription(*bitmap, std::exchange(picture, {}));
        loaded.push_back(bitmap);
    }
    if (loaded.empty())
        return false;
    frames = std::move(loaded);
    return true;
}

} // namespace TovixIMG
