#include "src/tubes/PSPFilter.h"

#include "platform/base/ByteReader.h"
#include "platform/base/TextIds.h"
#include "platform/codecs/Codec.h"
#include "platform/common/Compress.h"
#include "platform/objects/FileHead.h"
#include "platform/objects/FileName.h"
#include "src/filters/FormatIds.h"
#include "src/filters/Registration.h"
#include "src/tubes/PSPLayer.h"

#include <algorithm>
#include <cstring>

// A file is a header and blocks, which may hold blocks. Inside them are chunks, which start with their
// length.

namespace TovixGDI {

using Bytes = Filter::Bytes;
using Kernel::CPtr;

namespace {

constexpr size_t headerSize = 36, blockHeadSize = 10, attributesSize = 46;

enum BlockId { AttributesBlock = 0, LayersBlock = 3, ChannelBlock = 5, TubeBlock = 11 };
enum Compression { Plain, Runs, Zlib };

thread_local PSPTubeInfo lastTube;

bool ReadHeader(ByteReader& in) {
    constexpr std::string_view signature = "Paint Shop Pro Image File";
    const BYTE* const          start     = in.Take(32);
    const int                  major     = in.U16();
    in.U16();
    return !in.IsBad() && std::memcmp(start, signature.data(), signature.size()) == 0 && major >= 4;
}

struct Block {
    explicit Block(ByteReader& in) {
        in.U32();
        id      = in.U16();
        content = ByteReader(in.Block(in.U32()));
    }

    int        id;
    ByteReader content{{}};
};

// Behind its length. A reader that is bad stays so.
ByteReader ReadChunk(ByteReader& in) {
    const DWORD length = in.U32();
    return ByteReader(in.Block(length < 4 ? SIZE_MAX : length - 4));
}

struct Attributes {
    Attributes() = default;
    explicit Attributes(ByteReader in) {
        in.U32();
        width      = in.I32();
        height     = in.I32();
        resolution = in.F64();
        if (in.U8() == 2)
            resolution *= 2.54;
        compression = in.U16();
        depth       = in.U16();
        in.Take(15);
        layerCount = in.U16();
        hasRasters = in.U32() & 1;
    }

    int    width = 0, height = 0, compression = 0, depth = 0, layerCount = 0;
    double resolution = 0; // to the inch
    bool   hasRasters = false;
};

PSPTubeInfo ReadTube(ByteReader in) {
    in.U32();
    const PSPTubeInfo tube{in.U16(), in.I32(), in.I32(), in.I32(), in.I32(), in.I32(), in.I32()};
    return in.IsBad() ? PSPTubeInfo() : tube;
}

struct Place {
    explicit Place(ByteReader& in)
        : left(in.I32()), top(in.I32()), width(in.I32() - left), height(in.I32() - top) {}

    // Beyond any limit when it is inside out
    uint64_t GetArea() const {
        return width < 0 || height < 0 ? UINT64_MAX : uint64_t(width) * uint64_t(height);
    }

    int64_t left, top, width, height;
};

// A count above 128 repeats the next byte; one below is followed by as many.
bool ExpandRuns(std::span<BYTE> plane, Bytes packed) {
    for (ByteReader in(packed); in.Left() > 0;) {
        const size_t code = in.U8(), count = code & 127;
        const BYTE*  from = in.Take(code > 128 ? 1 : count);
        if (in.IsBad() || count > plane.size())
            return false;
        if (code > 128)
            std::fill_n(plane.begin(), count, *from);
        else
            std::copy_n(from, count, plane.begin());
        plane = plane.subspan(count);
    }
    return plane.empty();
}

void SetBlendMode(CPSPLayer& layer, size_t stored) {
    using namespace Fill;
    constexpr size_t    dissolve = 9;
    constexpr BlendMode modes[]  = {Normal,     Darken,     Lighten,    Hue,       Saturation, Color,
                                    Luminosity, Multiply,   Screen,     Normal,    Overlay,    HardLight,
                                    SoftLight,  Difference, ColorDodge, ColorBurn, Exclusion};
    layer.blendMode              = stored < std::size(modes) ? modes[stored] : Normal;
    layer.dissolves              = stored == dissolve;
}

// Each layer is blended as soon as it is read, and dropped.
class Reader {
public:
    CPtr<CBitmap> Read(Bytes file) {
        ByteReader in(file);
        if (!ReadHeader(in))
            return nullptr;
        fileSize = file.size();
        while (in.Left() >= blockHeadSize && !in.IsBad()) {
            Block block(in);
            if (block.id == AttributesBlock && !canvas.GetBitmap(CPSPLayer::pictureKind) &&
                !Start(block.content))
                return nullptr;
            if (block.id == TubeBlock)
                tube = ReadTube(block.content);
            for (int i = 0; block.id == LayersBlock && i < image.layerCount; ++i, hasLayers = true)
                if (!ReadLayer(Block(block.content).content))
                    return nullptr;
        }
        return hasLayers || image.layerCount == 0 ? canvas.DetachBitmap() : nullptr;
    }

    PSPTubeInfo tube;

private:
    static bool IsWithinLimit(uint64_t area) { return area <= uint64_t(TovixIMG::Codec::GetPixelLimit()); }

    // The most bytes that one of the file can become
    uint64_t GetYield() const {
        return image.compression == Plain ? 1 : image.compression == Runs ? 64 : 1032;
    }

    bool Start(ByteReader in) {
        image     = Attributes(in);
        allowance = fileSize * GetYield();
        return image.depth == 24 && image.hasRasters && IsWithinLimit(int64_t(image.width) * image.height) &&
               canvas.CreateBitmap(image.width, image.height, 0);
    }

    bool ReadLayer(ByteReader in) {
        constexpr int raster = 1;

        ByteReader  facts = ReadChunk(in);
        const Bytes name  = facts.Block(facts.U16());
        if (facts.U8() != raster)
            return !facts.IsBad();

        CPSPLayer   layer;
        const Place whole(facts), saved(facts);
        layer.name      = FromCodePage(std::string(name.begin(), name.end()), 1252);
        layer.imageSize = CSize(Clamp<int>(whole.width), Clamp<int>(whole.height));
        layer.rect =
            CRect(CPoint(Clamp<int>(whole.left + saved.left), Clamp<int>(whole.top + saved.top)), CSize());
        layer.opacity = facts.U8() * 100 / 255;
        SetBlendMode(layer, facts.U8());
        layer.flags = facts.U8() & CPSPLayer::Visible;
        layer.flags |= facts.U8() ? CPSPLayer::AlphaProtected : 0;
        facts.Take(1 + 2 * 16 + 3); // its link group, and all about its mask
        if (facts.U16() >= 4)
            for (CBlendRange& range : layer.blendRanges.ranges)
                for (BYTE& level : range.levels)
                    level = facts.U8();

        ByteReader     counts  = ReadChunk(in);
        const int      bitmaps = counts.U16(), channels = counts.U16();
        const uint64_t area = saved.GetArea();
        if (facts.IsBad() || counts.IsBad() || !IsWithinLimit(area) || area > allowance)
            return false;
        if (area == 0)
            return true;
        allowance -= area;
        if (!layer.CreateBitmap(Clamp<int>(saved.width), Clamp<int>(saved.height)))
            return false;
        if (bitmaps == 1 && channels == 3)
            layer.flags &= ~CPSPLayer::HasAlpha;

        for (int i = 0; i < channels; ++i)
            if (const Block block(in); block.id != ChannelBlock ||
                                       !ReadChannel(block.content, *layer.GetBitmap(CPSPLayer::pictureKind)))
                return false;
        layer.BlendInto(0, 0, image.width, image.height, &canvas);
        return true;
    }

    bool ReadChannel(ByteReader in, CBitmap& bitmap) {
        ByteReader   facts      = ReadChunk(in);
        const size_t packedSize = facts.U32();
        facts.U32();
        const int kind = facts.U16(), channel = facts.U16();
        if (facts.IsBad() || image.compression > Zlib)
            return false;
        if (kind > 1) // neither colour nor transparency
            return true;

        const size_t count  = size_t(bitmap.Width()) * bitmap.Height();
        Bytes        levels = in.Block(image.compression == Plain ? count : packedSize);
        if (count > levels.size() * GetYield())
            return false;
        if (image.compression != Plain) {
            plane.resize(count);
            if (!(image.compression == Runs
                      ? ExpandRuns(plane, levels)
                      : TCCompressorZLib::Expand(plane.data(), count, levels.data(), levels.size())))
                return false;
            levels = plane;
        }

        BYTE* const       to   = bitmap.GetBits() + std::max(3 - channel, 0); // alpha, red, green, blue
        const BYTE* const from = levels.data();
        for (size_t i = 0; i < count; ++i)
            to[4 * i] = from[i];
        return true;
    }

    Attributes        image;
    CPSPLayer         canvas;
    std::vector<BYTE> plane;
    uint64_t          fileSize = 0, allowance = 0; // of pixels, for all layers together
    bool              hasLayers = false;
};

// Up to the end of the attributes
std::vector<BYTE> ReadHead(const CString& path) {
    return ReadFileHead(path, headerSize + blockHeadSize + attributesSize);
}

Filter::RawData ReadWhole(const CString& path) {
    const std::vector<BYTE> head = ReadHead(path);
    ByteReader              in(head);
    return ReadHeader(in) ? Kernel::RefRawData::Load(path) : nullptr;
}

} // namespace

FilterPSP::FilterPSP() { guid = FormatId::Psp; }

bool FilterPSP::GetInfo(Bytes file, ImageInfo& image, tagImportInfo*, DefaultImportInfo*) {
    if (image.wantsFileSize)
        image.fileSize = file.size();
    ByteReader in(file);
    if (!ReadHeader(in) || !in.Take(blockHeadSize))
        return false;
    const Attributes found(in);
    if (found.width <= 0 || found.height <= 0)
        return false;
    static_cast<TovixIMG::ImportLib::Info&>(image) = {};
    image.width                                    = found.width;
    image.height                                   = found.height;
    image.bitsPerPixel                             = found.depth;
    image.xResolution = image.yResolution = std::max(ToInt(found.resolution), 0);
    return true;
}

bool FilterPSP::GetInfo(const CString& path, ImageInfo& image, tagImportInfo*, DefaultImportInfo*) {
    const bool known = GetInfo(ReadHead(path), image, nullptr, nullptr);
    if (image.wantsFileSize)
        image.fileSize = TCFileName(path).GetFileLength();
    return known;
}

CPtr<CBitmap> FilterPSP::Load(Bytes file, tagImportInfo*, DefaultImportInfo*) try {
    Reader              reader;
    const CPtr<CBitmap> picture = reader.Read(file);
    if (picture)
        lastTube = reader.tube;
    return picture;
} catch (const std::bad_alloc&) {
    return nullptr;
}

CPtr<CBitmap> FilterPSP::Load(const CString& path, tagImportInfo*, DefaultImportInfo*) {
    const RawData file = ReadWhole(path);
    return file ? Load(file->GetBytes(), nullptr, nullptr) : nullptr;
}

const PSPTubeInfo* FilterPSP::GetTubeInfo() { return lastTube.cellCount == -1 ? nullptr : &lastTube; }

const PSPTubeInfo* FilterPSP::GetTubeInfo(const CString& path) {
    const RawData file = ReadWhole(path);
    ByteReader    in(file ? file->GetBytes() : Bytes());
    for (ReadHeader(in); !in.IsBad();)
        if (const Block block(in); block.id == TubeBlock) {
            const PSPTubeInfo tube = ReadTube(block.content);
            return tube.cellCount == -1 ? nullptr : &(lastTube = tube);
        }
    return nullptr;
}

void PSPRegisterFilters(FilterManager* manager) {
    static constexpr FilterRegistration table[] = {
        {TextId::PaintShopPro, FormatId::Psp, u"psp,tub,rfr,PSPTube,PSPImage", true, -1, 80}};
    RegisterFilterTable(*manager, Filter::ImportFilter, table, MakeFilter<FilterPSP>);
}

} // namespace TovixGDI
