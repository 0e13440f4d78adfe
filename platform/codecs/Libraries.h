#pragma once

#include "platform/codecs/Codec.h"
#include "platform/pixels/BaseBitmap.h"

// The codecs as filters call them: between bitmaps and files, named or in memory. True means done.

namespace TovixIMG {

using Bitmaps = std::vector<Kernel::CPtr<Kernel::CBaseBitmap>>;
using RawData = Kernel::CPtr<Kernel::RefRawData>;

// The bytes of a file to be read: a block, or a named file. None when that is no regular file, or
// cannot be read to its end.
class Source {
public:
    Source(Bytes block) : bytes(block) {}
    Source(const void* block, size_t size) : bytes(static_cast<const BYTE*>(block), block ? size : 0) {}
    explicit Source(const CString& path);

    operator Bytes() const { return bytes; }

private:
    Bytes                   bytes;
    std::unique_ptr<BYTE[]> read;
};

Picture PictureOf(const Kernel::CBaseBitmap&); // its own pixels, as they are drawn

// The bitmap arrives empty, and is so again after a failure. It gets size, pixels, palette, transparency and
// resolution, as far as its class has a place for them. The last answers what it has not got, without a view.
bool LoadBitmap(const Codec&, Bytes file, Kernel::CBaseBitmap*, const ImportLib::ImportOptions&,
                Picture* loss = nullptr);

// Likewise out of another bitmap, as a file with its pixels would be loaded with that much sub-sampling
bool ReduceBitmap(const Kernel::CBaseBitmap& from, int halvings, Kernel::CBaseBitmap* to);

// The list arrives with one empty bitmap, and leaves with one of that class for each frame. With a loss, an
// animation ends before its damage.
bool LoadFrames(const Codec&, Bytes file, Bitmaps& frames, const ImportLib::ImportOptions&,
                std::string* loss = nullptr);

bool SaveFile(const RawData&, const CString& path); // complete or not at all; null is not saved

template <class Library>
class Front {
public:
    using Info          = ImportLib::Info;
    using ImportOptions = ImportLib::ImportOptions;
    using ExportOptions = ImportLib::ExportOptions;
    using Bitmap        = Kernel::CBaseBitmap;

    static bool GetInfo(const void* block, size_t size, Info& info) {
        return Take(Library::GetCodec().Probe(Source(block, size)), info);
    }
    static bool GetInfo(const CString& path, Info& info) {
        return Take(Library::GetCodec().ProbeFile(path), info);
    }

    static bool Load(const void* block, size_t size, Bitmap* bitmap, const ImportOptions& options = {}) {
        return LoadBitmap(Library::GetCodec(), Source(block, size), bitmap, options);
    }

    static bool Load(const CString& path, Bitmap* bitmap, const ImportOptions& options = {}) {
        return LoadBitmap(Library::GetCodec(), Source(path), bitmap, options);
    }

    static bool Save(const Bitmap* bitmap, RawData& file, const ExportOptions& options = {}) {
        file = Encode(bitmap, options);
        return file != nullptr;
    }

    static bool Save(const Bitmap* bitmap, const CString& path, const ExportOptions& options = {}) {
        return SaveFile(Encode(bitmap, options), path);
    }

private:
    static bool Take(const std::optional<Info>& found, Info& info) {
        if (found)
            info = *found;
        return found.has_value();
    }

    static RawData Encode(const Bitmap* bitmap, const ExportOptions& options) {
        return bitmap ? Library::GetCodec().Encode(PictureOf(*bitmap), options) : nullptr;
    }
};

// Short names for the tables below
namespace Formats = Kernel::SupportedFormat;

// The steps between 1 and 100 that users are offered for a lossy format
inline constexpr int compressionSteps[] = {1, 5, 10, 15, 20, 25, 30, 40, 50, 60, 70, 80, 90, 100};

struct LibPNG : Front<LibPNG> {
    static constexpr ImportLib::ExportCaps s_ExportCaps{Formats::Pal8 | Formats::Bgr32 | Formats::Bgr64,
                                                        Formats::Grey8 | Formats::Grey16 | Formats::Pal4 |
                                                            Formats::Pal8 | Formats::Bgr24 | Formats::Bgr48,
                                                        true, true};

    static const Codec& GetCodec();
};

struct LibJPEG : Front<LibJPEG> {
    static constexpr ImportLib::ExportCaps s_ExportCaps{
        Formats::None, Formats::Grey8 | Formats::Bgr24 | Formats::Cmyk32, false, true};

    static const Codec& GetCodec();
};

// Of several pages, the first
struct LibTiff : Front<LibTiff> {
    enum Compression : int { Uncompressed = 1, Group3 = 3, Group4, Lzw, Deflate = 8, PackBits = 32773 };

    static constexpr ImportLib::ExportCaps s_ExportCaps{Formats::Bgr32 | Formats::Bgr64 | Formats::Cmyka40,
                                                        Formats::Grey8 | Formats::Grey16 | Formats::Pal4 |
                                                            Formats::Pal8 | Formats::Bgr24 | Formats::Bgr48 |
                                                            Formats::Cmyk32,
                                                        false, true};

    static const Codec& GetCodec();

    // Any picture as a fax: black where it is darker than middle grey. To a path or into RawData.
    template <class Target>
    static bool SaveCCITT(const Bitmap* bitmap, Target&& target, ExportOptions options = {}) {
        options.compression = Group4;
        options.transparent = false;
        return Save(bitmap, target, options);
    }
};

// Save clears what is less than half opaque. FilterManager::Save clears only what shows nothing, and lays the
// rest onto the matte: text and shadows stay whole, on a ground of that colour.
struct LibGif : Front<LibGif> {
    static constexpr ImportLib::ExportCaps s_ExportCaps{Formats::Pal1 | Formats::Pal8,
                                                        Formats::Pal4 | Formats::Pal8, true, false};

    static const Codec& GetCodec();

    // All frames of an animation or, where one is damaged, none
    static bool Load(const CString& path, Bitmaps& frames, const ImportOptions& options = {}) {
        Bitmaps     loaded = frames;
        std::string loss;
        if (!LoadFrames(GetCodec(), Source(path), loaded, options, &loss) || !loss.empty())
            return false;
        frames = std::move(loaded);
        return true;
    }
    using Front::Load;

    // The first frame's palette is the file's. Each frame in true colours gets its own, so that a still
    // ground may shimmer: ExportAsAnimatedGIF shares one. Repeats after the first showing: 0 means for ever.
    // Null: no frames, or one lies beyond 65535.
    static RawData EncodeFrames(std::span<const Frame>, std::optional<int> repeats, bool interlace);
};

// Also reads packed bitmaps, which lack the file's header.
struct LibBMP : Front<LibBMP> {
    static constexpr ImportLib::ExportCaps s_ExportCaps{
        Formats::None, Formats::Pal4 | Formats::Pal8 | Formats::Bgr24, false, false};

    static const Codec& GetCodec();
};

// HD Photo, or JPEG XR. Its pixels are decoded in a child process: see Quarantine.h.
struct LibHDP : Front<LibHDP> {
    static constexpr ImportLib::ExportCaps s_ExportCaps{
        Formats::Bgr32 | Formats::Cmyka40, Formats::Grey8 | Formats::Bgr24 | Formats::Cmyk32, false, true};

    static const Codec& GetCodec();
};

// JPEG 2000, in its boxes or bare; written in boxes. Compression: an index into the steps, where 0 loses
// nothing.
struct LibJ2K : Front<LibJ2K> {
    static constexpr ImportLib::ExportCaps s_ExportCaps{Formats::Bgr32, Formats::Grey8 | Formats::Bgr24,
                                                        false, true};

    static const Codec& GetCodec();
};

// These four are only read.

struct LibPCX : Front<LibPCX> {
    static const Codec& GetCodec();
};

struct LibRAS : Front<LibRAS> {
    static const Codec& GetCodec();
};

struct LibTGA : Front<LibTGA> {
    static const Codec& GetCodec();
};

// Of a Photoshop file, the merged picture. For its paths see PhotoshopResources.h.
struct LibPsd : Front<LibPsd> {
    static const Codec& GetCodec();
};

} // namespace TovixIMG
