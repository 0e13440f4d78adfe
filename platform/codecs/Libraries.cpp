#include "platform/codecs/Libraries.h"

#include "platform/codecs/Conversion.h"
#include "platform/objects/FileName.h"
#include "platform/pixels/ColourRows.h"
#include "platform/pixels/PixelServices.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace TovixIMG {

using Kernel::CBaseBitmap;
using pixels::View;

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
    pixels::Colour32 first;
    ReadAsSeen(view, 0, 0, 1, &first);
    return pixels::Channel(first, 3) < 255 || Kernel::IsAlphaTransparent(view);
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

// Read, not mapped: another program may shorten it meanwhile, and a mapping would answer that with a signal.
class RegularFile {
public:
    // Without waiting: a pipe of that name would hold us for ever.
    explicit RegularFile(const CString& path)
        : file(open(TCSafeAnsiFilenameRead(path).c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK)) {
        if (struct stat status; fstat(file, &status) == 0 && S_ISREG(status.st_mode))
            size = status.st_size;
    }
    RegularFile(const RegularFile&) = delete;
    ~RegularFile() {
        if (file >= 0)
            close(file);
    }

    // Null: short, or no memory
    std::shared_ptr<BYTE[]> Read(size_t from, size_t count) const {
        std::shared_ptr<BYTE[]> block(count ? new (std::nothrow) BYTE[count] : nullptr);
        for (size_t done = 0; block && done < count;)
            if (const ssize_t got = pread(file, block.get() + done, count - done, off_t(from + done));
                got > 0)
                done += got;
            else if (got == 0 || errno != EINTR)
                return nullptr;
        return block;
    }

    size_t size = 0;

private:
    int file;
};

} // namespace

Source::Source(const CString& path) {
    const RegularFile file(path);
    read  = file.Read(0, file.size);
    bytes = Bytes(read.get(), read ? file.size : 0);
}

std::optional<ImportLib::Info> Codec::ProbeFile(const CString& path) const {
    constexpr size_t  piece = 64 << 10;
    const RegularFile file(path);
    if (file.size > 2 * piece) {
        const auto head = file.Read(0, piece), tail = file.Read(file.size - piece, piece);
        if (!head || !tail)
            return {};
        if (const Codec* other = Recognise({head.get(), piece}); other && other != this)
            return {};
        if (HeadTellsAll({head.get(), piece}, {tail.get(), piece}))
            if (auto info = Probe({head.get(), piece}))
                return info;
    }
    const auto whole = file.Read(0, file.size);
    return whole ? Probe({whole.get(), file.size}) : std::nullopt;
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

bool LoadBitmap(const Codec& codec, Bytes file, CBaseBitmap* bitmap,
                const ImportLib::ImportOptions& options) {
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
        CreateLike(*bitmap, {pixels::Layout::Bgr24});
    return picture.has_value();
}

bool SaveFile(const RawData& file, const CString& path) {
    return file && TCFileName(path).Save(file->GetData(), file->GetSize());
}

bool LoadFrames(const Codec& codec, Bytes file, Bitmaps& frames, const ImportLib::ImportOptions& options) {
    if (frames.empty() || !frames.front())
        return false;
    Bitmaps loaded;
    for (Picture& picture : codec.DecodeFrames(file, options)) {
        const auto bitmap = frames.front()->Clone();
        const View view   = bitmap ? CreateLike(*bitmap, picture.view) : View();
        if (!Kernel::CopyPixels(view, picture.view))
            return false;
        TakeDescription(*bitmap, std::exchange(picture, {}));
        loaded.push_back(bitmap);
    }
    if (loaded.empty())
        return false;
    frames = std::move(loaded);
    return true;
}

} // namespace TovixIMG
