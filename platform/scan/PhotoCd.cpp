#include "platform/scan/PhotoCd.h"

#include "platform/base/Text.h"
#include "platform/codecs/Codec.h"
#include "platform/common/ChildFolder.h"
#include "platform/pixels/PixelStore.h"

#include <atomic>
#include <cstring>

struct PCDphotoRec {
    Kernel::CPtr<Kernel::RefRawData> file;
    int                              resolution = 3, transform = 0;
    PCDprogress                      progress     = nullptr;
    void*                            progressData = nullptr;
    std::optional<pixels::View>      decoded; // empty: it has been tried

    const pixels::View& GetPixels();
};

namespace {

constexpr int    baseResolution = 3, pixelSize = 3;
constexpr size_t baseFileSize = 788480;

std::atomic<int32_t> allowance = 500000;

pixels::View Decode(std::span<const BYTE> file, int resolution) {
    ChildFolder       folder;
    const std::string command[] = {
        "convert",     FormatA("pcd:in[%d]", resolution), "-colorspace", "sRGB", "-type", "TrueColor",
        "bmp3:picture"};
    const auto made =
        folder.Put("in", file) && folder.Run(command, {}) == 0 ? folder.Get("picture") : nullptr;
    const auto picture =
        made ? TovixIMG::Codec::Find(TovixIMG::ContainerFormat::Bmp)->Decode(made->GetBytes()) : std::nullopt;
    return picture && picture->view.layout == pixels::Layout::Bgr24 ? picture->view : pixels::View();
}

template <class T>
int16_t Give(T* out, T value) {
    if (out)
        *out = value;
    return out ? pcd::Done : pcd::BadArgument;
}

} // namespace

const pixels::View& PCDphotoRec::GetPixels() {
    if (!decoded) {
        int tried = file->GetSize() > baseFileSize ? resolution : std::min(resolution, baseResolution);
        do
            decoded = Decode(file->GetBytes(), tried);
        while (decoded->IsEmpty() && --tried >= baseResolution);
    }
    return *decoded;
}

namespace pcd {

int16_t Open(const char* path, PCDphotoHdl* photo) {
    constexpr std::string_view signature = "PCD_IPI";
    constexpr size_t           place     = 2048;
    if (!path || !photo)
        return BadArgument;
    const auto file = Kernel::RefRawData::Load(FromUtf8(path));
    if (!file || file->GetSize() < place + signature.size() ||
        std::memcmp(file->GetData() + place, signature.data(), signature.size()) != 0)
        return NoPhoto;
    return Give(photo, new PCDphotoRec{file});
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

int16_t SetFormat(PCDphotoHdl photo, int format) {
    return photo && format == blueGreenRed ? Done : BadArgument;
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
    const pixels::View& picture = photo->GetPixels();
    const int16_t       width = int16_t(picture.width), height = int16_t(picture.height);
    return picture.IsEmpty() ? int16_t(Undecodable)
                             : Give(size, photo->transform & 4 ? PCDrect{0, 0, width, height}
                                                               : PCDrect{0, 0, height, width});
}

int16_t LoadImage(PCDphotoHdl photo, const void*, HGLOBAL* header) {
    PCDrect size;
    if (const int16_t status = header ? GetSize(photo, &size) : int16_t(BadArgument))
        return status;
    BITMAPINFOHEADER facts{};
    facts.biSize     = sizeof facts;
    facts.biWidth    = size.right;
    facts.biHeight   = size.bottom;
    facts.biPlanes   = 1;
    facts.biBitCount = 8 * pixelSize;
    if ((*header = GlobalAlloc(sizeof facts)))
        std::memcpy(GlobalLock(*header), &facts, sizeof facts);
    return *header ? Done : Undecodable;
}

int16_t GetBlock(PCDphotoHdl photo, const PCDrect* block, BYTE* rows, int32_t rowSize) {
    PCDrect size;
    if (const int16_t status = GetSize(photo, &size))
        return status;
    if (!block || !rows || block->left < 0 || block->top < 0 || block->left >= block->right ||
        block->top >= block->bottom || block->right > size.right || block->bottom > size.bottom ||
        rowSize < (block->right - block->left) * pixelSize)
        return BadArgument;

    const pixels::View& picture = photo->GetPixels();
    const int           turn    = photo->transform;
    for (int row = block->bottom; row-- > block->top; rows += rowSize)
        for (int column = block->left; column < block->right; ++column) {
            const int x = turn & 2 ? size.right - 1 - column : column,
                      y = turn & 1 ? size.bottom - 1 - row : row;
            std::memcpy(rows + (column - block->left) * pixelSize,
                        turn & 4 ? picture.Row(x) + y * pixelSize : picture.Row(y) + x * pixelSize,
                        pixelSize);
        }
    if (photo->progress)
        photo->progress(1, 1, photo->progressData);
    return Done;
}

} // namespace pcd
