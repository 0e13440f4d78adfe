#include "platform/lead/Converters.h"

#include "platform/base/ByteReader.h"
#include "platform/base/Text.h"
#include "platform/base/Verify.h"
#include "platform/codecs/Conversion.h"
#include "platform/codecs/Streams.h"
#include "platform/common/ChildFolder.h"
#include "platform/lead/PictPhotos.h"
#include "platform/lead/PictRecords.h"
#include "platform/objects/ReadRequest.h"
#include "platform/pixels/ColourRows.h"
#include "platform/pixels/PixelRows.h"
#include "platform/pixels/PixelServices.h"

#include <cstdio>
#include <mutex>

namespace Lead {

using namespace std::string_view_literals;
using namespace TovixIMG;
using TovixPixels::View;

namespace {

using Command = std::vector<std::string>;
using Drawing = std::optional<Picture>;

// What a program draws without being asked, and what print needs of a drawing of up to 16 inches
constexpr int dotsPerInch = 96, finestDpi = 300, longestSide = 16 * finestDpi;

constexpr char drawDwg[] =
#include "DrawDwg.cjs.inc"
    ;
constexpr char drawDxf[] =
#include "DrawDxf.py.inc"
    ;
constexpr char drawDrw[] =
#include "DrawDrw.py.inc"
    ;

std::string_view TextOf(Bytes bytes) { return {reinterpret_cast<const char*>(bytes.data()), bytes.size()}; }

Bytes BytesOf(std::string_view text) { return {reinterpret_cast<const BYTE*>(text.data()), text.size()}; }

bool HasAt(Bytes bytes, size_t offset, std::string_view mark) {
    return bytes.size() > offset && StartsWith(bytes.subspan(offset), mark);
}

std::string_view After(std::string_view text, std::string_view skipped) {
    return text.substr(std::min(text.find_first_not_of(skipped), text.size()));
}

// Two letters, where a known command starts
bool IsHpglCommand(std::string_view text) {
    constexpr std::string_view commands = "AA AC AD AF AH AP AR AS AT BP BL BR BZ CA CC CF CI CM CO CP CR CS "
                                          "CT CV DC DF DI DL DP DR DS DT DV EA EC "
                                          "ED EP ER ES EW FI FN FP FR FS FT GC GM IM IN IP IR IV IW KY LA LB "
                                          "LM LO LT MC MG MT NP NR OA OC OD OE OF "
                                          "OG OH OI OK OL OO OP OS OT OW PA PB PC PD PE PG PM PP PR PS PT PU "
                                          "PW QL RA RF RO RP RR RT SA SB SC SD SI "
                                          "SL SM SP SR SS ST SV TD TL TR UC UF UL VS WD WG WU XT YT";
    return text.size() >= 2 && text[0] != ' ' && text[1] != ' ' &&
           commands.find(text.substr(0, 2)) != commands.npos;
}

// It has no signature: a text that starts with an escape or a command, and moves the pen to somewhere.
// Nothing need stand between two commands.
bool IsHpgl(Bytes head) {
    constexpr std::string_view numbers = "+-.0123456789", separators = " ;:,\t\r\n\"";
    const std::string_view     text    = After(TextOf(head), " \t\r\n;\x03");
    const std::string_view     rest    = text.substr(std::min<size_t>(text.size(), 2));
    const auto                 isOneOf = [](std::string_view list, std::string_view from) {
        return !from.empty() && list.find(from[0]) != list.npos;
    };
    if (text.find('\0') != text.npos ||
        !(text.starts_with('\x1B') ||
          (IsHpglCommand(text) &&
           (isOneOf(numbers, rest) || isOneOf(separators, rest) || IsHpglCommand(rest)))))
        return false;
    for (size_t at = text.find('P'); at < text.size(); at = text.find('P', at + 1))
        if (isOneOf("ADUR", text.substr(at + 1)) && isOneOf(numbers, After(text.substr(at + 2), " ")))
            return true;
    return false;
}

// After 512 bytes that belong to the program that wrote it: a size, a box, and the version
bool IsPict(Bytes head) {
    return HasAt(head, 522, "\0\x11\x02\xFF"sv) || (HasAt(head, 522, "\x11\x01") && head[0] == 0);
}

bool IsWpg(Bytes head) { return StartsWith(head, "\xFFWPC") && HasAt(head, 9, "\x16"); }

// Lines in pairs: a code, and its value. Comments have the code 999.
bool IsDxf(Bytes head) {
    constexpr std::string_view blanks = " \t\r\n";
    const std::string_view     text   = After(TextOf(head), blanks);
    return text.starts_with("AutoCAD Binary DXF") ||
           (text.starts_with('0') && After(text.substr(1), blanks).starts_with("SECTION")) ||
           (text.starts_with("999") && text.find("SECTION") != text.npos);
}

// From AC1.2 of 1983 to AC1032
bool IsDwg(Bytes head) {
    return StartsWith(head, "AC1.") || StartsWith(head, "AC2.") || StartsWith(head, "AC10");
}

// The first two records: the version, and what the file is
bool IsDrw(Bytes head) { return StartsWith(head, "\x01\xFF\x02\x04\x03"); }

// The element that begins a metafile, with its name, and then the one with the version
bool IsCgm(Bytes head) {
    constexpr int begin = 0x0020, lengthBits = 0x1F, version = 0x1022;
    ByteReader    reader(head);
    const int     first  = reader.BigU16();
    const int     length = (first & lengthBits) == lengthBits ? reader.BigU16() : first & lengthBits;
    reader.Take(length + length % 2);
    return (first & ~lengthBits) == begin && reader.BigU16() == version;
}

// To what is drawn on it, for an office suite gives a whole page
View TrimWhite(const View& page) {
    CRect                              drawn;
    std::vector<TovixPixels::Colour32> row(page.width);
    const auto isInk = [](TovixPixels::Colour32 colour) { return colour != 0xFFFFFFFF; };
    for (int y = 0; y < page.height; ++y) {
        ReadAsSeen(page, 0, y, page.width, row.data());
        const int left  = int(std::ranges::find_if(row, isInk) - row.begin());
        const int right = int(row.rend() - std::find_if(row.rbegin(), row.rend(), isInk));
        if (left < right)
            drawn = drawn.IsRectEmpty()
                        ? CRect(left, y, right, y + 1)
                        : CRect(std::min(left, drawn.left), drawn.top, std::max(right, drawn.right), y + 1);
    }
    const View trimmed = NewPixels({TovixPixels::Layout::Bgr24, drawn.Width(), drawn.Height()});
    return Kernel::CopyPixels(trimmed, page, &drawn) ? trimmed : View();
}

// A program may end well and leave no picture.
Drawing Draw(ChildFolder& folder, std::initializer_list<Command> commands, bool trim = false) {
    for (const Command& command : commands)
        if (folder.Run(command, {}) != 0)
            return {};
    const RawData made = folder.Get("in.png");
    Drawing       picture =
        made ? LibPNG::GetCodec().Decode(made->GetBytes(), {.allow16Bits = false}) : std::nullopt;
    if (picture && trim)
        picture->view = TrimWhite(picture->view);
    if (!picture || picture->view.IsEmpty())
        return {};
    if (!picture->xResolution || !picture->yResolution)
        picture->xResolution = picture->yResolution = dotsPerInch;
    return picture;
}

// As fine as print needs. Only a first drawing tells its size: draw(dpi).
template <class Draws>
Drawing DrawFine(Draws draw) {
    Drawing   coarse = draw(dotsPerInch);
    const int longer = coarse ? std::max(coarse->view.width, coarse->view.height) : longestSide;
    const int dpi    = std::min(int(int64_t(dotsPerInch) * longestSide / longer), finestDpi);
    Drawing   fine   = dpi > dotsPerInch ? draw(dpi) : std::nullopt;
    if (fine)
        fine->xResolution = fine->yResolution = dpi;
    return fine ? fine : coarse;
}

// The filter and the coder are always named, so that no program goes by what else the file may look like. By
// itself the suite draws for screens.
Drawing DrawWithOffice(ChildFolder& folder, const std::string& filter) {
    const auto convertTo = [&](const char* format) {
        return Command{"soffice", "--headless", "--infilter=" + filter, "--convert-to", format, "in"};
    };
    if (folder.Run(convertTo("pdf"), {}) != 0)
        return {};
    const Drawing fine = DrawFine([&](int dpi) {
        return Draw(
            folder,
            {{"gs", "-q", "-dSAFER", "-P-", "-dBATCH", "-dNOPAUSE", "-dLastPage=1", "-sDEVICE=png16m",
              "-dTextAlphaBits=4", "-dGraphicsAlphaBits=4", FormatA("-r%d", dpi), "-o", "in.png", "in.pdf"}},
            true);
    });
    return fine ? fine : Draw(folder, {convertTo("png")}, true);
}

// In the size of the plot. A drawing that fits a sheet comes first: it tells where the pens went, in units of
// which 1016 are an inch, and is what a plot gets that no plotter could hold.
Drawing DrawHpgl(ChildFolder& folder) {
    const auto draw = [&](const char* size, int dpi) {
        return Draw(folder, {{"hp2xx", size, "-l", "log", "-m", "png", "-d", std::to_string(dpi), "-c",
                              "1234567", "-f", "in.png", "in"}});
    };
    constexpr double  unitsPerInch = 1016, largest = 200;
    const Drawing     fitted = DrawFine([&](int dpi) { return draw("-w200", dpi); });
    const RawData     log    = fitted ? folder.Get("log") : nullptr;
    const std::string text(log ? TextOf(log->GetBytes()) : "");
    const size_t      range = text.find("Coordinate range");
    double            left, top, right, bottom;
    if (range == text.npos ||
        std::sscanf(&text[range], "%*[^(](%lf, %lf) ... (%lf, %lf", &left, &top, &right, &bottom) != 4)
        return fitted;
    const double inches = std::max(right - left, bottom - top) / unitsPerInch;
    if (!(inches > 0 && inches <= largest))
        return fitted;
    const int dpi   = int(std::min<double>(longestSide / inches, 4 * finestDpi));
    Drawing   exact = draw("-t", dpi);
    if (exact)
        exact->xResolution = exact->yResolution = dpi;
    return exact ? exact : fitted;
}

bool IsBlack(const Picture& picture) {
    const auto isBlack = [](uint64_t word) { return (word & 0xFFFFFF) == 0; };
    const View colours = NewPixels({TovixPixels::Layout::Rgb24, picture.view.width, picture.view.height});
    return Kernel::CopyPixels(colours, picture.view) &&
           ScanStored(colours, [&](auto words) { return std::ranges::all_of(words, isBlack); });
}

// The first program shows only pixels, what else there is as black. The office suite draws all but
// photographs.
Drawing DrawPict(ChildFolder& folder) {
    const Drawing exact     = Draw(folder, {{"convert", "pict:in", "png:in.png"}});
    const RawData stored    = folder.Get("in");
    const Bytes   file      = stored ? stored->GetBytes() : Bytes();
    const CSize   frame     = GetPictSize(file);
    bool          hasPhotos = false, hasPixels = false, hasDrawings = false, pixelsFill = false;
    const bool    isSound = ForEachPictRecord(file, [&](int opcode, Bytes data) {
        hasPhotos   = hasPhotos || opcode == Photo;
        hasDrawings = hasDrawings || IsPictDrawing(opcode);
        if (IsPictPixels(opcode)) {
            const CSize size = GetSizeOfPixels(opcode, data);
            hasPixels        = true;
            pixelsFill       = pixelsFill || (size.cx >= frame.cx && size.cy >= frame.cy);
        }
        return true;
    });
    if (!isSound && !hasPhotos && !hasPixels && !hasDrawings)
        return exact;
    if (exact && (hasPhotos || (!hasDrawings && (pixelsFill || !isSound))) && !IsBlack(*exact))
        return exact;
    if (const PictPhotos photos(file); photos.any)
        return photos.picture ? photos.picture : exact;
    const Drawing drawn = DrawWithOffice(folder, "PCT - Mac Pict");
    return drawn ? drawn : exact;
}

Drawing DrawSvg(ChildFolder& folder, bool trim = false) {
    return DrawFine([&](int dpi) {
        return Draw(folder,
                    {{"rsvg-convert", "--unlimited", "-z", FormatA("%f", double(dpi) / dotsPerInch), "-b",
                      "white", "-o", "in.png", "in.svg"}},
                    trim);
    });
}

Drawing DrawWpg(ChildFolder& folder) {
    const RawData drawing = folder.Run(Command{"wpg2svg", "in"}, {}) == 0 ? folder.Get("out") : nullptr;
    return drawing && folder.Put("in.svg", drawing->GetBytes()) ? DrawSvg(folder) : std::nullopt;
}

Drawing DrawDwg(ChildFolder& folder) {
    // The host's own, and those into which npm installs for everybody
    const char* const own = std::getenv("NODE_PATH");
    const std::string packages =
        std::string("NODE_PATH=") + (own ? own : "") + ":/usr/local/lib/node_modules:/usr/lib/node_modules";
    const Command command{"node", "--liftoff-only", "draw.cjs", "in", "in.svg"}; // fast to start
    return folder.Put("draw.cjs", BytesOf(drawDwg)) && folder.Run(command, {}, {&packages, 1}) == 0
               ? DrawSvg(folder, true)
               : std::nullopt;
}

// An office suite draws no paragraphs of text, and goes by the size that the file claims to have. So it is
// asked only where the other program is missing or gives up.
Drawing DrawDxf(ChildFolder& folder) {
    const Drawing exact = Draw(folder, {{"/usr/bin/python3", "-c", drawDxf}}, true);
    if (exact && folder.Get("lost"))
        TCTraceError("A DXF drawing is shown without the pictures and documents that are placed in it");
    return exact ? exact : DrawWithOffice(folder, "DXF - AutoCAD Interchange");
}

// Scribus asks for each font that is missing, and waits for ever: it is not told of fonts. A record is its
// length (255: two more bytes have it), its kind, and its data, in some kinds with runs: 255, how many, the
// byte.
std::vector<BYTE> WithoutFonts(Bytes file) {
    constexpr int     fonts = 21, firstPlain = 96, lastPlain = 160, mark = 255;
    std::vector<BYTE> kept;
    for (ByteReader reader(file); reader.Left() > 0 && !reader.IsBad();) {
        const Bytes record = file.last(reader.Left());
        int         length = reader.U8();
        if (length == mark)
            length = reader.U16();
        const int  kind    = reader.U8();
        const bool hasRuns = kind < firstPlain || kind > lastPlain;
        while (length > 0 && reader.Left() > 0 && !reader.IsBad())
            if (reader.U8() == mark && hasRuns) {
                length -= reader.U8();
                reader.U8();
            } else
                --length;
        if (kind != fonts)
            kept.insert(kept.end(), record.begin(), record.end() - reader.Left());
    }
    return kept;
}

Drawing DrawDrw(ChildFolder& folder) {
    const RawData file = folder.Get("in");
    const Command command{"scribus", "-platform", "offscreen", "-g", "-ns", "-py", "draw.py"};
    return file && folder.Put("in.drw", WithoutFonts(file->GetBytes())) &&
                   folder.Put("draw.py", BytesOf(drawDrw)) && folder.Run(command, {})
               ? Draw(folder, {}, true)
               : std::nullopt;
}

struct Converter {
    FormatNumber format;
    bool (*fits)(Bytes head);
    Drawing (*draw)(ChildFolder&); // the file "in"
};

constexpr Converter converters[] = {
    {Wpg, IsWpg, DrawWpg},
    {Pict, IsPict, DrawPict},
    {Cgm, IsCgm,
     [](ChildFolder& folder) { return DrawWithOffice(folder, "CGM - Computer Graphics Metafile"); }},
    {Dxf, IsDxf, DrawDxf},
    {Dwg, IsDwg, DrawDwg},
    {Drw, IsDrw, DrawDrw},
    {Hpgl, IsHpgl, DrawHpgl}};

// Information and load follow one another, and every filter of these formats asks. A failure holds for the
// request that met it: by the next one, a missing program may be installed.
struct LastConversion {
    std::mutex        mutex;
    std::vector<BYTE> file;
    std::string       searchPath;
    unsigned          request = 0;
    Drawing           picture;
};

} // namespace

FormatNumber IdentifyConverted(Bytes head) {
    const auto found = std::ranges::find_if(converters, [&](const Converter& row) { return row.fits(head); });
    return found == std::end(converters) ? Unknown : found->format;
}

Drawing Convert(FormatNumber format, Bytes file) {
    const auto converter = std::ranges::find(converters, format, &Converter::format);
    if (converter == std::end(converters))
        return {};

    const ReadRequest     request; // all its programs share a time
    const unsigned        number = ReadRequest::GetHelpers()->request;
    static LastConversion last;
    const char* const     variable   = std::getenv("PATH");
    const std::string     searchPath = variable ? variable : "";
    if (const std::lock_guard lock(last.mutex); searchPath == last.searchPath &&
                                                std::ranges::equal(file, last.file) &&
                                                (last.picture || last.request == number))
        return last.picture;

    ChildFolder   folder;
    const Drawing picture = folder.Put("in", file) ? converter->draw(folder) : std::nullopt;

    const std::lock_guard lock(last.mutex);
    last.file.assign(file.begin(), file.end());
    last.searchPath = searchPath;
    last.request    = number;
    last.picture    = picture;
    return picture;
}

} // namespace Lead
