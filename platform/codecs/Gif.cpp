#include "platform/base/Numbers.h"
#include "platform/codecs/Conversion.h"
#include "platform/codecs/FrameCounts.h"
#include "platform/codecs/Libraries.h"
#include "platform/codecs/Reader.h"
#include "platform/codecs/Streams.h"
#include "platform/pixels/PixelServices.h"

#include <gif_lib.h>

#include <bit>

namespace TovixIMG {

using ImportLib::ImportOptions;
using TovixPixels::Layout;
using TovixPixels::View;

namespace {

constexpr Layout layouts[] = {Layout::Pal8};

// step(y) for the rows in the order in which the file has them, while it answers true
template <class Step>
bool ForStoredRows(int height, bool interlaced, Step step) {
    struct Pass {
        int first, distance;
    };
    static constexpr Pass woven[] = {{0, 8}, {4, 8}, {2, 4}, {1, 2}}, plain[] = {{0, 1}};
    for (const Pass& pass : interlaced ? std::span<const Pass>(woven) : plain)
        for (int y = pass.first; y < height; y += pass.distance)
            if (!step(y))
                return false;
    return true;
}

// Goes from frame to frame. As a Reader it gives the first, in its place on the screen.
class GifReader : public Reader {
public:
    enum class Found { Frame, End, Damage };

    static constexpr const char* damagedFrame = "a frame is damaged or cut off, and it ends before that";

    explicit GifReader(Bytes file) : input{file} {}
    ~GifReader() override { DGifCloseFile(gif, nullptr); }

    // The screen grows when the first frame does not fit it.
    bool ReadHeader(Header& header) override {
        if (!gif || NextFrame() != Found::Frame)
            return false;
        header.width  = std::max(gif->SWidth, Place().right);
        header.height = std::max(gif->SHeight, Place().bottom);
        if (LeavesHoles()) {
            header.layout = Layout::Bgr32;
            return true;
        }
        header.layout           = Layout::Pal8;
        header.palette          = palette;
        header.transparentIndex = control.TransparentColor;
        return true;
    }

    bool ReadPixels(const View& view) override {
        const CRect place = Place();
        if (LeavesHoles()) {
            const View screen = NewPixels({Layout::Rgb32, view.width, view.height});
            return !screen.IsEmpty() && Paint(screen) && Kernel::CopyPixels(view, screen);
        }
        for (int y = 0; y < view.height && place != CRect(0, 0, view.width, view.height); ++y)
            std::memset(view.Row(y), control.TransparentColor, view.width);
        return ForStoredRows(place.Height(), gif->Image.Interlace, [&](int y) {
            return DGifGetLine(gif, view.Row(place.top + y) + place.left, place.Width()) == GIF_OK;
        });
    }

    // Paints the frame over a screen of Rgb32. What lies outside is dropped.
    bool Paint(const View& screen) {
        const CRect       place = Place();
        std::vector<BYTE> indices(place.Width());
        const int         visible = std::min(place.Width(), screen.width - place.left);
        return ForStoredRows(place.Height(), gif->Image.Interlace, [&](int y) {
            if (DGifGetLine(gif, indices.data(), place.Width()) != GIF_OK)
                return false;
            for (int x = 0; x < visible && place.top + y < screen.height; ++x)
                if (const size_t index = indices[x]; int(index) != control.TransparentColor) {
                    const RGBQUAD entry   = index < palette.size() ? palette[index] : RGBQUAD();
                    const BYTE    pixel[] = {entry.rgbRed, entry.rgbGreen, entry.rgbBlue, 255};
                    std::ranges::copy(pixel, screen.Row(place.top + y) + sizeof pixel * (place.left + x));
                }
            return true;
        });
    }

    // Many files lack their trailer, or have rubbish in its place.
    Found NextFrame() {
        control = {DISPOSAL_UNSPECIFIED, false, 0, NO_TRANSPARENT_COLOR};
        for (GifRecordType type; DGifGetRecordType(gif, &type) == GIF_OK && type != TERMINATE_RECORD_TYPE;) {
            if (type == IMAGE_DESC_RECORD_TYPE)
                return ReadFrameHeader() ? Found::Frame : Found::Damage;
            if (!ReadExtension())
                return Found::Damage;
        }
        return Found::End;
    }

    CRect Place() const {
        const GifImageDesc& frame = gif->Image;
        return CRect(frame.Left, frame.Top, frame.Left + frame.Width, frame.Top + frame.Height);
    }

    int Disposal() const { return control.DisposalMode; }
    int Delay() const { return control.DelayTime * 10; }

private:
    // The screen is clear where nothing is painted, as browsers have it, and no entry of the palette says so.
    bool LeavesHoles() const {
        return control.TransparentColor < 0 &&
               !(Place().left == 0 && Place().top == 0 && Place().right >= gif->SWidth &&
                 Place().bottom >= gif->SHeight);
    }

    static int Read(GifFileType* gif, GifByteType* to, int count) {
        return int(static_cast<Input*>(gif->UserData)->Read(to, count));
    }

    bool ReadExtension() {
        int          code;
        GifByteType* block; // its length, then its bytes
        if (DGifGetExtension(gif, &code, &block) != GIF_OK)
            return false;
        if (code == GRAPHICS_EXT_FUNC_CODE && block)
            DGifExtensionToGCB(block[0], block + 1, &control);
        while (block)
            if (DGifGetExtensionNext(gif, &block) != GIF_OK)
                return false;
        return true;
    }

    bool ReadFrameHeader() {
        if (DGifGetImageDesc(gif) != GIF_OK || Place().IsRectEmpty())
            return false;
        const auto greys = TovixPixels::GreyPalette(8);
        palette.assign(greys.begin(), greys.end());
        if (const ColorMapObject* map = gif->Image.ColorMap ? gif->Image.ColorMap : gif->SColorMap) {
            palette.assign(std::max(map->ColorCount, control.TransparentColor + 1), {});
            std::transform(map->Colors, map->Colors + map->ColorCount, palette.begin(),
                           [](GifColorType colour) {
                return RGBQUAD{colour.Blue, colour.Green, colour.Red};
            });
        }
        return true;
    }

    Input                input;
    GifFileType*         gif = DGifOpen(&input, Read, nullptr);
    GraphicsControlBlock control{};
    std::vector<RGBQUAD> palette;
};

bool HasHoles(const View& screen) {
    for (int y = 0; y < screen.height; ++y)
        for (const BYTE *pixel = screen.Row(y), *end = pixel + 4 * screen.width; pixel < end; pixel += 4)
            if (pixel[3] == 0)
                return true;
    return false;
}

// Frames paint over what the earlier ones left, each with its own palette, so the results have none. Where
// one is cut off or damaged they end.
std::vector<Frame> PlayFrames(GifReader& reader, const Header& header, const ImportOptions& options) {
    const int     halvings   = options.GetHalvings();
    const int64_t screenArea = int64_t(header.width) * header.height;
    if (screenArea > Codec::GetPixelLimit())
        return {};
    const View screen = NewPixels({Layout::Rgb32, header.width, header.height}), saved = NewPixels(screen);
    if (saved.IsEmpty())
        return {};

    // A frame costs a whole screen and may take twenty bytes, so all together are held to the limit.
    // Previews take less memory, and may have more frames.
    int64_t            spent = 0;
    std::vector<Frame> frames;
    const auto         end = [&] {
        if (!frames.empty())
            frames.back().loss = GifReader::damagedFrame;
        return std::move(frames);
    };
    for (auto found = GifReader::Found::Frame; found != GifReader::Found::End; found = reader.NextFrame()) {
        if (found == GifReader::Found::Damage)
            return end();
        const CRect place = reader.Place();
        spent += std::max(screenArea, int64_t(place.Width()) * place.Height());
        if (spent >> 2 * std::min(halvings, 2) > Codec::GetPixelLimit())
            return {};

        if (reader.Disposal() == DISPOSE_PREVIOUS)
            Kernel::CopyPixels(saved, screen, &place, &place);
        const View frame = NewPixels(PlanImport({screen}, options, halvings).view);
        if (frame.IsEmpty())
            return {};
        if (!reader.Paint(screen))
            return end();
        Import(frame, {screen}, halvings, options);
        frames.push_back({{frame}, 0, 0, reader.Delay(), Frame::Stays});
        if (frames.size() > 1 && HasHoles(screen)) // through which the one before would show
            frames.end()[-2].disposal = Frame::ToBackground;

        if (reader.Disposal() == DISPOSE_PREVIOUS)
            Kernel::CopyPixels(screen, saved, &place, &place);
        else if (reader.Disposal() == DISPOSE_BACKGROUND)
            Kernel::ClearImage(screen, 0, &place);
    }
    return frames;
}

int Append(GifFileType* gif, const GifByteType* bytes, int count) {
    return static_cast<Output*>(gif->UserData)->Write(bytes, count) ? count : 0;
}

// As many entries as the next power of two
struct ColourMap {
    explicit ColourMap(const View& view)
        : bits(std::max(int(std::bit_width(unsigned(CountEntries(view) - 1))), 1)), colours(1 << bits) {
        std::ranges::transform(view.palette, colours.begin(), [](RGBQUAD entry) {
            return GifColorType{entry.rgbRed, entry.rgbGreen, entry.rgbBlue};
        });
    }

    bool operator==(const ColourMap& other) const {
        return bits == other.bits &&
               !std::memcmp(colours.data(), other.colours.data(), sizeof(GifColorType) << bits);
    }

    int                       bits;
    std::vector<GifColorType> colours;
    const ColorMapObject      map{1 << bits, bits, false, colours.data()};
};

bool WriteRepeats(GifFileType* gif, int repeats) {
    constexpr std::string_view application = "NETSCAPE2.0";
    const WORD                 count       = Clamp<WORD>(repeats);
    const GifByteType          block[]     = {1, BYTE(count), BYTE(count >> 8)};
    return EGifPutExtensionLeader(gif, APPLICATION_EXT_FUNC_CODE) &&
           EGifPutExtensionBlock(gif, application.size(), application.data()) &&
           EGifPutExtensionBlock(gif, sizeof block, block) && EGifPutExtensionTrailer(gif);
}

// What lies just as the frame before, and stays as that does, need not say again what the screen shows. One
// pixel is left of a frame without a change, for its time.
Frame TakeChanges(const Frame& frame, const Frame& before) {
    const View &view = frame.view, &old = before.view;
    const auto  describe = [](const Frame& one) {
        return std::tuple(one.left, one.top, one.view.width, one.view.height, one.view.transparentIndex);
    };
    if (describe(frame) != describe(before) || std::max(frame.disposal, before.disposal) > Frame::Stays ||
        !(ColourMap(view) == ColourMap(old)))
        return frame;

    CRect changed(view.width, view.height, 0, 0);
    for (int y = 0; y < view.height; ++y) {
        const std::span now(view.Row(y), view.width), then(old.Row(y), old.width);
        const auto      first = std::ranges::mismatch(now, then).in1 - now.begin();
        if (first == view.width)
            continue;
        const auto last = std::mismatch(now.rbegin(), now.rend(), then.rbegin()).first - now.rbegin();
        changed         = {std::min(changed.left, int(first)), std::min(changed.top, y),
                           std::max(changed.right, int(view.width - last)), y + 1};
    }
    if (changed.IsRectEmpty())
        changed = {0, 0, 1, 1};
    Frame part = frame;
    part.left += changed.left;
    part.top += changed.top;
    part.view.bits   = view.Row(changed.top) + changed.left;
    part.view.width  = changed.Width();
    part.view.height = changed.Height();
    return part;
}

// Delays count in hundredths, and what one loses or gains by that the next makes good, so that the whole
// keeps its time. But browsers show less than two of them as ten.
std::vector<int> RoundDelays(std::span<const Frame> frames) {
    constexpr int64_t leastSmooth = 2;
    std::vector<int>  delays;
    int64_t           asked = 0, given = 0; // milliseconds; hundredths
    for (const Frame& frame : frames) {
        const int64_t own = (std::max(frame.delay, 0) + 5) / 10;
        asked += std::max(frame.delay, 0);
        const int64_t delay = std::max((asked + 5) / 10 - given, std::min(own, leastSmooth));
        given += delay;
        delays.push_back(Clamp<WORD>(delay));
    }
    return delays;
}

bool WriteFrame(GifFileType* gif, const Frame& frame, int delay, const ColourMap& global, bool interlace) {
    const View&                view = frame.view;
    const ColourMap            own(view);
    const GraphicsControlBlock control{frame.disposal & 3, false, delay, view.transparentIndex};
    GifByteType                block[4];
    EGifGCBToExtension(&control, block);
    const bool needsControl = view.transparentIndex >= 0 || control.DelayTime || control.DisposalMode;

    std::vector<BYTE> row(view.width); // giflib writes into what it is given
    return (!needsControl || EGifPutExtension(gif, GRAPHICS_EXT_FUNC_CODE, sizeof block, block)) &&
           EGifPutImageDesc(gif, frame.left, frame.top, view.width, view.height, interlace,
                            own == global ? nullptr : &own.map) &&
           ForStoredRows(view.height, interlace, [&](int y) {
               std::copy_n(view.Row(y), view.width, row.begin());
               return EGifPutLine(gif, row.data(), view.width) == GIF_OK;
           });
}

// There is a frame, and all have 8 bits.
std::vector<BYTE> WriteFrames(std::span<const Frame> frames, std::optional<int> repeats, bool interlace) {
    CSize screen;
    for (const Frame& frame : frames) {
        if (std::min(frame.left, frame.top) < 0 || frame.left > 0xFFFF - frame.view.width ||
            frame.top > 0xFFFF - frame.view.height)
            return {};
        screen = CSize(std::max(screen.cx, frame.left + frame.view.width),
                       std::max(screen.cy, frame.top + frame.view.height));
    }
    Output     output;
    const auto close = [](GifFileType* gif) { EGifCloseFile(gif, nullptr); };
    std::unique_ptr<GifFileType, decltype(close)> gif(EGifOpen(&output, Append, nullptr), close);
    if (!gif)
        return {};
    EGifSetGifVersion(gif.get(), true);

    const View&            first = frames.front().view;
    const ColourMap        global(first);
    const std::vector<int> delays = RoundDelays(frames);
    bool written = EGifPutScreenDesc(gif.get(), screen.cx, screen.cy, 8, std::max(first.transparentIndex, 0),
                                     &global.map) &&
                   (!repeats || WriteRepeats(gif.get(), *repeats));
    for (size_t i = 0; i < frames.size(); ++i)
        written = written && WriteFrame(gif.get(), i ? TakeChanges(frames[i], frames[i - 1]) : frames[i],
                                        delays[i], global, interlace);
    gif.reset(); // writes the trailer
    return written && !output.failed ? std::move(output.bytes) : std::vector<BYTE>();
}

class GifCodec : public Codec {
public:
    GifCodec() : Codec({ContainerFormat::Gif, u"gif", LibGif::s_ExportCaps, layouts}) {}

    int CountFrames(const ReadAt& read) const override { return CountGifFrames(read); }

    std::vector<Frame> DecodeFrames(Bytes file, const ImportOptions& options) const override try {
        GifReader reader(file);
        Header    header;
        return reader.ReadHeader(header) ? PlayFrames(reader, header, options) : std::vector<Frame>();
    } catch (const std::bad_alloc&) {
        return {};
    }

private:
    bool HasSignature(Bytes file) const override { return StartsWith(file, "GIF8"); }

    std::unique_ptr<Reader> Open(Bytes file, const ImportOptions&) const override {
        return std::make_unique<GifReader>(file);
    }

    std::vector<BYTE> Write(const Picture& picture, const ImportLib::ExportOptions& options) const override {
        return WriteFrames(std::array{Frame{picture}}, {}, options.interlace);
    }
};

} // namespace

const Codec& LibGif::GetCodec() {
    static const GifCodec codec;
    return codec;
}

RawData LibGif::EncodeFrames(std::span<const Frame> given, std::optional<int> repeats, bool interlace) try {
    std::vector<Frame> frames(given.begin(), given.end());
    for (Picture& picture : frames)
        if (picture.view.IsEmpty() || (picture = Export(picture, GetCodec().GetFormat(), {})).view.IsEmpty())
            return nullptr;
    std::vector<BYTE> file = frames.empty() ? std::vector<BYTE>() : WriteFrames(frames, repeats, interlace);
    return file.empty() ? nullptr : Kernel::MakePtr<Kernel::RefRawData>(std::move(file));
} catch (const std::bad_alloc&) {
    return nullptr;
}

} // namespace TovixIMG
