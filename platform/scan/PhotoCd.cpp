#include "platform/scan/PhotoCd.h"

#include "platform/base/ByteReader.h"
#include "platform/base/Text.h"
#include "platform/codecs/Codec.h"
#include "platform/common/ChildFolder.h"
#include "platform/objects/ReadRequest.h"
#include "platform/pixels/PixelServices.h"
#include "platform/pixels/PixelStore.h"
#include "platform/pixels/Quantizer.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <new>
#include <numeric>
#include <optional>

struct PCDphotoRec {
    Kernel::CPtr<Kernel::RefRawData> file;
    int                              resolution = 3, transform = 0, format = TovixPCD::blueGreenRed;
    PCDprogress                      progress     = nullptr;
    void*                            progressData = nullptr;
    std::optional<TovixPixels::View> decoded; // empty: it has been tried

    std::vector<RGBQUAD> palette;

    int                      GetLargest() const;
    const TovixPixels::View& GetPixels();
};

struct PCDoverviewRec {
    Kernel::CPtr<Kernel::RefRawData> file;
    int                              count, selected = 1, format = TovixPCD::blueGreenRed;
};

namespace {

constexpr int    baseResolution = 3, pixelSize = 3;
constexpr size_t baseFileSize = 788480;

// A picture's file: its signature, a byte with its turn and its largest resolution, and resolution 1
constexpr std::string_view photoSignature = "PCD_IPI";
constexpr size_t sector = 2048, attributesAt = 3586, smallestAt = 4 * sector, smallestSize = 18 * sector;

// An overview: its signature, the count of pictures, a byte with the turn of each, and the pictures
constexpr std::string_view overviewSignature = "PCD_OPA";
constexpr size_t           countAt = 10, turnsAt = 12, picturesAt = 5 * sector;

std::atomic<int32_t> allowance = 500000;

TovixPixels::View Decode(std::span<const BYTE> file, int resolution) {
    ChildFolder       folder;
    const std::string command[] = {
        "convert",     FormatA("pcd:in[%d]", resolution), "-colorspace", "sRGB", "-type", "TrueColor",
        "bmp3:picture"};
    const auto made =
        folder.Put("in", file) && folder.Run(command, {}) == 0 ? folder.Get("picture") : nullptr;
    const auto picture =
        made ? TovixIMG::Codec::Find(TovixIMG::ContainerFormat::Bmp)->Decode(made->GetBytes()) : std::nullopt;
    return picture && picture->view.layout == TovixPixels::Layout::Bgr24 ? picture->view
                                                                         : TovixPixels::View();
}

template <class T>
int16_t Give(T* out, T value) {
    if (out)
        *out = value;
    return out ? TovixPCD::Done : TovixPCD::BadArgument;
}

// Null: it lacks the signature, or has less than one picture.
Kernel::CPtr<Kernel::RefRawData> Load(const char* path, size_t place, std::string_view signature) {
    const auto file = Kernel::RefRawData::Load(FromUtf8(path));
    return file && file->GetSize() >= smallestAt + smallestSize &&
                   std::equal(signature.begin(), signature.end(), file->GetData() + place)
               ? file
               : nullptr;
}

bool IsFormat(int format) {
    return format == TovixPCD::grey || format == TovixPCD::indexed || format == TovixPCD::blueGreenRed;
}

bool IsWithin(const PCDrect& part, const PCDrect& whole) {
    return part.left >= 0 && part.top >= 0 && part.left < part.right && part.top < part.bottom &&
           part.right <= whole.right && part.bottom <= whole.bottom;
}

// In the photo's format, without pixels
TovixPixels::View GetShape(PCDphotoRec& photo, const PCDrect& part) {
    using enum TovixPixels::Layout;
    TovixPixels::View shape{photo.format == TovixPCD::grey      ? Grey8
                            : photo.format == TovixPCD::indexed ? Pal8
                                                                : Bgr24,
                            part.right - part.left, part.bottom - part.top};
    if (shape.layout == Pal8 && photo.palette.empty())
        TovixPCD::CreatePalette(&photo, photo.palette = std::vector<RGBQUAD>(256));
    if (shape.layout == Pal8)
        shape.palette = photo.palette;
    return shape;
}

void CopyBlock(PCDphotoRec& photo, const PCDrect& whole, const PCDrect& part, const TovixPixels::View& to) {
    const TovixPixels::View& picture = photo.GetPixels();
    const TovixPixels::View  turned  = TovixIMG::NewPixels({picture.layout, to.width, to.height});
    if (turned.IsEmpty())
        throw std::bad_alloc();
    const int turn = photo.transform;
    for (int row = part.top; row < part.bottom; ++row)
        for (int column = part.left; column < part.right; ++column) {
            const int x = turn & 2 ? whole.right - 1 - column : column,
                      y = turn & 1 ? whole.bottom - 1 - row : row;
            std::memcpy(turned.Row(row - part.top) + (column - part.left) * pixelSize,
                        turn & 4 ? picture.Row(x) + y * pixelSize : picture.Row(y) + x * pixelSize,
                        pixelSize);
        }
    Kernel::CopyPixels(to, turned);
    if (photo.progress)
        photo.progress(1, 1, photo.progressData);
}

} // namespace

int PCDphotoRec::GetLargest() const {
    return baseResolution +
           (file->GetSize() > baseFileSize ? std::min(file->GetData()[attributesAt] >> 2 & 3, 2) : 0);
}

const TovixPixels::View& PCDphotoRec::GetPixels() {
    if (!decoded) {
        const ReadRequest request; // all attempts share a time
        int               tried = std::min(resolution, GetLargest());
        do
            decoded = Decode(file->GetBytes(), tried);
        while (decoded->IsEmpty() && --tried >= baseResolution);
    }
    return *decoded;
}

namespace TovixPCD {

int16_t Open(const char* path, PCDphotoHdl* photo) {
    if (!path || !photo)
        return BadArgument;
    const auto file = Load(path, sector, photoSignature);
    return file ? Give(photo, new PCDphotoRec{file}) : int16_t(NoPhoto);
}

int16_t Close(PCDphotoHdl photo) {
    delete photo;
    return Done;
}

int16_t SetResolution(PCDphotoHdl photo, int resolution) {
    if (!photo || resolution < 1 || resolution > 5)
        return BadArgument;
    if (std::exchange(photo->resolution, resolution) != resolution)
        photo->decoded.reset();
    return Done;
}

int16_t GetResolution(PCDphotoHdl photo, int* out) {
    return photo ? Give(out, std::min(photo->resolution, photo->GetLargest())) : int16_t(BadArgument);
}

int16_t ListResolution(PCDphotoHdl photo, std::vector<int>* out) {
    std::vector<int> all(photo ? photo->GetLargest() : 0);
    std::iota(all.begin(), all.end(), 1);
    return Give(photo ? out : nullptr, all);
}

int16_t GetCount(PCDphotoHdl photo, int* out) {
    return photo ? Give(out, photo->GetLargest()) : int16_t(BadArgument);
}

int16_t SetFormat(PCDphotoHdl photo, int format) {
    return Give(photo && IsFormat(format) ? &photo->format : nullptr, format);
}

int16_t GetFormat(PCDphotoHdl photo, int* out) {
    return photo ? Give(out, photo->format) : int16_t(BadArgument);
}

int16_t SetPalette(PCDphotoHdl photo, std::span<const RGBQUAD> colours) {
    return Give(photo && !colours.empty() && colours.size() <= 256 ? &photo->palette : nullptr,
                std::vector(colours.begin(), colours.end()));
}

int16_t CreatePalette(PCDphotoHdl photo, std::span<RGBQUAD> colours) {
    if (!photo || colours.empty() || colours.size() > 256)
        return BadArgument;
    const TovixPixels::View& picture = photo->GetPixels();
    if (picture.IsEmpty())
        return Undecodable;
    Kernel::CQuantizer quantizer(unsigned(colours.size()), 8);
    for (int y = 0; y < picture.height; ++y)
        for (const BYTE *pixel = picture.Row(y), *const end = pixel + picture.width * pixelSize; pixel < end;
             pixel += pixelSize)
            quantizer.AddColour(RGB(pixel[2], pixel[1], pixel[0]), 1);
    quantizer.SetColourTable(colours.data());
    return Done;
}

int16_t GetTransform(PCDphotoHdl photo, int* out) {
    return photo ? Give(out, photo->transform) : int16_t(BadArgument);
}

int16_t SetTransform(PCDphotoHdl photo, int transform) {
    return Give(photo && transform >= 0 && transform < 8 ? &photo->transform : nullptr, transform);
}

int16_t GetProgress(PCDphotoHdl photo, PCDprogress* function, void** data) {
    return photo && data ? (*data = photo->progressData, Give(function, photo->progress))
                         : int16_t(BadArgument);
}

int16_t SetProgress(PCDphotoHdl photo, PCDprogress function, void* data) {
    return photo ? (photo->progressData = data, Give(&photo->progress, function)) : int16_t(BadArgument);
}

int16_t GetAllowance(int32_t* bytes) { return Give(bytes, allowance.load()); }

int16_t SetAllowance(int32_t bytes) {
    allowance = bytes;
    return Done;
}

int16_t GetSize(PCDphotoHdl photo, PCDrect* size) {
    if (!photo)
        return BadArgument;
    const TovixPixels::View& picture = photo->GetPixels();
    const int16_t            width = int16_t(picture.width), height = int16_t(picture.height);
    return picture.IsEmpty() ? int16_t(Undecodable)
                             : Give(size, photo->transform & 4 ? PCDrect{0, 0, width, height}
                                                               : PCDrect{0, 0, height, width});
}

int16_t GetBlock(PCDphotoHdl photo, const PCDrect* block, BYTE* rows, int32_t rowSize) try {
    PCDrect whole;
    if (const int16_t status = GetSize(photo, &whole))
        return status;
    if (!block || !rows || !IsWithin(*block, whole))
        return BadArgument;
    TovixPixels::View to = GetShape(*photo, *block);
    if (rowSize < RowBytes(to.layout, to.width))
        return BadArgument;
    to.bits  = rows + int64_t(to.height - 1) * rowSize;
    to.pitch = -rowSize;
    CopyBlock(*photo, whole, *block, to);
    return Done;
} catch (const std::bad_alloc&) {
    return NoMemory;
}

int16_t LoadImage(PCDphotoHdl photo, const PCDrect* given, HGLOBAL* bitmap) try {
    PCDrect whole;
    if (const int16_t status = bitmap ? GetSize(photo, &whole) : int16_t(BadArgument))
        return status;
    const bool    isBare = given && !(given->top | given->left | given->bottom | given->right);
    const PCDrect part   = given && !isBare ? *given : whole;
    if (!IsWithin(part, whole))
        return BadArgument;

    const TovixPixels::View shape   = GetShape(*photo, part);
    TovixPixels::View       picture = TovixIMG::NewPixels(shape);
    picture.palette                 = shape.palette;
    if (!isBare && !picture.IsEmpty())
        CopyBlock(*photo, whole, part, picture);
    std::vector<BYTE> packed = TovixPixels::ToDib(picture);
    if (isBare && !packed.empty())
        packed.resize(TovixPixels::DibRowsOffset(packed));
    *bitmap = packed.empty() ? nullptr : GlobalAlloc(packed.size());
    if (!*bitmap)
        return NoMemory;
    std::memcpy(GlobalLock(*bitmap), packed.data(), packed.size());
    return Done;
} catch (const std::bad_alloc&) {
    return NoMemory;
}

int16_t FreeBitmap(HGLOBAL bitmap) {
    GlobalFree(bitmap);
    return Done;
}

namespace overview {

int16_t Open(const char* path, PCDoverviewHdl* overview) {
    if (!path || !overview)
        return BadArgument;
    const auto file = Load(path, 0, overviewSignature);
    if (!file)
        return NoPhoto;
    const size_t count = std::min({size_t(ByteReader(file->GetBytes()).Part(countAt, 2).BigU16()),
                                   (file->GetSize() - picturesAt) / smallestSize, picturesAt - turnsAt});
    return count ? Give(overview, new PCDoverviewRec{file, int(count)}) : int16_t(NoPhoto);
}

int16_t Close(PCDoverviewHdl overview) {
    delete overview;
    return Done;
}

int16_t GetCount(PCDoverviewHdl overview, int* out) {
    return overview ? Give(out, overview->count) : int16_t(BadArgument);
}

int16_t SetSelect(PCDoverviewHdl overview, int number) {
    return Give(overview && number >= 1 && number <= overview->count ? &overview->selected : nullptr, number);
}

int16_t SetResolution(PCDoverviewHdl overview, int resolution) {
    return overview && resolution == 1 ? Done : BadArgument;
}

int16_t SetFormat(PCDoverviewHdl overview, int format) {
    return Give(overview && IsFormat(format) ? &overview->format : nullptr, format);
}

// As the start of a picture's own file, it is decoded as that would be.
int16_t LoadImage(PCDoverviewHdl overview, const PCDrect* part, HGLOBAL* bitmap) {
    if (!overview)
        return BadArgument;
    const BYTE* const all   = overview->file->GetData();
    const size_t      index = overview->selected - 1;

    std::vector<BYTE> file(smallestAt + smallestSize);
    std::ranges::copy(photoSignature, &file[sector]);
    file[attributesAt] = all[turnsAt + index] & 3;
    std::copy_n(all + picturesAt + index * smallestSize, smallestSize, &file[smallestAt]);
    PCDphotoRec photo{.file       = Kernel::MakePtr<Kernel::RefRawData>(std::move(file)),
                      .resolution = 1,
                      .format     = overview->format};
    return TovixPCD::LoadImage(&photo, part, bitmap);
}

int16_t GetFriend(PCDoverviewHdl overview, CString* name) {
    return overview ? Give(name, Format(u"IMG%04d.PCD", overview->selected)) : int16_t(BadArgument);
}

} // namespace overview

} // namespace TovixPCD
