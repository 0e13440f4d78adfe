// The job, its pages, clips and shapes

#include "platform/print/PostScriptSink.h"

#include "platform/base/Text.h"
#include "platform/common/CustomColours.h"
#include "platform/gdi/Pens.h"
#include "platform/print/Prolog.h"

#include <algorithm>
#include <charconv>

namespace TovixDC {
namespace {

constexpr double farthest     = 8e6; // interpreters keep paths in fixed point
constexpr size_t longestTitle = 100;
constexpr size_t mostDashes   = 10; // that every interpreter takes
constexpr int    largestTile  = 128;

bool SameClip(const Clip& a, const Clip& b) {
    return a == b || (a && b && std::ranges::equal(*a, *b, [](const Region& x, const Region& y) {
                          return x.rule == y.rule && x.path == y.path;
                      }));
}

std::string AsString(std::string_view text) {
    std::string quoted = "(";
    for (const BYTE byte : text)
        if (byte > 126 || byte == '(' || byte == ')' || byte == '\\')
            quoted += {'\\', char('0' + (byte >> 6)), char('0' + (byte >> 3 & 7)), char('0' + (byte & 7))};
        else
            quoted += char(byte);
    return quoted + ")";
}

} // namespace

CString WithoutControls(CString text) {
    std::erase_if(text, [](char16_t unit) { return unit < ' ' || (unit >= 0x7F && unit < 0xA0); });
    return text;
}

// ---- The job

bool PostScriptSink::StartDoc(const DOCINFOW& given) {
    if (spool || (given.lpszOutput.empty() && !Spool::HasQueue(printer.queue)))
        return false;
    document = {WithoutControls(given.lpszDocName).substr(0, longestTitle), given.lpszOutput};
    spool.emplace();
    pages = 0;

    const double width  = printer.paper.cx * 72.0 / printer.dpi.cx,
                 height = printer.paper.cy * 72.0 / printer.dpi.cy;
    out                 = "%!PS-Adobe-3.0\n%%Creator: TovixGDI\n%%Title: " +
          AsString(ToUtf8(document.lpszDocName).substr(0, 60)) + // so that the line keeps below 255 bytes
          FormatA("\n%%%%BoundingBox: 0 0 %d %d\n", RoundHalfUp(width), RoundHalfUp(height)) +
          "%%LanguageLevel: 3\n%%Pages: (atend)\n%%EndComments\n%%BeginProlog\n";
    out += prolog;
    out += "tovixdict begin";
    out += customColourOperators;
    out += "end\n";
    out += "%%EndProlog\n%%BeginSetup\n";
    out += FormatA("mark {<< /PageSize [%.2f %.2f] >> setpagedevice} stopped cleartomark\n", width, height);
    if (!document.lpszDocName.empty()) { // for those who make a PDF of it, in Unicode
        std::vector<BYTE> title{0xFE, 0xFF};
        for (const char16_t unit : document.lpszDocName)
            title.insert(title.end(), {BYTE(unit >> 8), BYTE(unit)});
        out += "/pdfmark where {pop} {userdict /pdfmark /cleartomark load put} ifelse\n[/Title ";
        PutHex(title);
        out += " /DOCINFO pdfmark\n";
    }
    out += "%%EndSetup\n";
    return Flush(0);
}

void PostScriptSink::AbortDoc() {
    spool.reset();
    out.clear();
    place       = Place::BetweenPages;
    pageStarted = false;
}

bool PostScriptSink::Flush(size_t beyond) {
    if (out.size() > beyond) {
        if (spool && !spool->Write(out))
            AbortDoc();
        out.clear();
    }
    return spool.has_value();
}

bool PostScriptSink::EndDoc() {
    if (!spool || (place != Place::BetweenPages && !EndPage()))
        return false;
    out += FormatA("%%%%Trailer\n%%%%Pages: %d\n%%%%EOF\n", pages);
    const bool done =
        Flush(0) && (document.lpszOutput.empty() ? spool->SendTo(printer, ToUtf8(document.lpszDocName))
                                                 : spool->CopyTo(document.lpszOutput));
    AbortDoc();
    return done;
}

// ---- Pages and raw text

void PostScriptSink::OpenPage() {
    if (place != Place::BetweenPages)
        return;
    ++pages;
    const double x = 72.0 / printer.dpi.cx, y = 72.0 / printer.dpi.cy;
    out += FormatA("%%%%Page: %d %d\n%%%%BeginPageSetup\nuserdict /tovixpage save put\n", pages, pages);
    PutMatrix({x, 0, printer.margins.left * x, 0, -y, (double(printer.paper.cy) - printer.margins.top) * y});
    const CSize printable = printer.GetCaps().pixels;
    out += FormatA("concat 0 0 %d %d rectclip\n", printable.cx, printable.cy);
    // Else the same line is one or two dots wider, depending on where it lies.
    out += "userdict /tovixmatrix matrix currentmatrix put true setstrokeadjust\n";
    out += "%%EndPageSetup\ntovixsink begin gsave\n";
    place   = Place::Drawing;
    written = {};
    styles.clear();
    fonts = 0;
}

bool PostScriptSink::StartPage() {
    if (!spool || pageStarted)
        return false;
    OpenPage();
    pageStarted = true;
    return Flush();
}

bool PostScriptSink::EndPage() {
    if (!spool || place == Place::BetweenPages)
        return false;
    LeaveRawText();
    out += "grestore end showpage tovixpage restore\n%%PageTrailer\n";
    place       = Place::BetweenPages;
    pageStarted = false;
    return Flush(0);
}

// The comments keep spoolers from taking a placed file's own for those of the job.
bool PostScriptSink::Raw(std::span<const BYTE> text) {
    if (!spool || !TakesRaw())
        return false;
    OpenPage();
    if (std::exchange(place, Place::InRawText) == Place::Drawing)
        out += "grestore end\n%%BeginDocument: raw\n";
    out.append(text.begin(), text.end());
    return Flush();
}

void PostScriptSink::LeaveRawText() {
    if (std::exchange(place, Place::Drawing) != Place::InRawText)
        return;
    out += "\n%%EndDocument\ntovixmatrix setmatrix newpath tovixsink begin gsave\n";
    written = {};
}

bool PostScriptSink::Begin(const State& state) {
    if (!spool)
        return false;
    OpenPage();
    LeaveRawText();
    if (!SameClip(state.clip, written.clip)) {
        if (written.clip) {
            out += "grestore gsave\n";
            written = {};
        }
        for (const Region& region : state.clip ? std::span(*state.clip) : std::span<const Region>()) {
            out += "0 0 m ";
            PutPath(region.path, {});
            out += region.rule == T2DFill::Winding ? "W\n" : "W*\n";
        }
    }
    written.clip = state.clip;
    return true;
}

// ---- Numbers and paths

void PostScriptSink::PutNumber(double value) {
    int64_t hundredths = std::isnan(value) ? 0 : std::llrint(std::clamp(value, -farthest, farthest) * 100);
    char    digits[16], *end = digits;
    if (hundredths < 0) {
        *end++     = '-';
        hundredths = -hundredths;
    }
    end = std::to_chars(end, digits + 10, int(hundredths / 100)).ptr;
    if (const int fraction = int(hundredths % 100)) {
        *end++ = '.';
        *end++ = char('0' + fraction / 10);
        if (fraction % 10)
            *end++ = char('0' + fraction % 10);
    }
    *end++ = ' ';
    out.append(digits, end);
}

void PostScriptSink::PutMatrix(const T2DLtGeneral& map) {
    out += '[';
    for (const double value : {map.m11, map.m21, map.m12, map.m22, map.m13, map.m23}) {
        char        digits[32];
        const float tame = std::abs(value) > 1e-20 ? float(std::clamp(value, -1e20, 1e20)) : 0;
        out.append(digits, std::to_chars(digits, std::end(digits), tame).ptr) += ' ';
    }
    out.back() = ']';
}

void PostScriptSink::PutPath(const T2DPolyDblCurve& shape, const T2DLtGeneral& toDevice) {
    size_t lineStart = out.size();
    for (const T2DDblCurve& figure : shape.curves) {
        const auto& points = figure.points;
        for (size_t i = 0; i < points.size();) {
            const bool first = i == 0,
                       cubic = !first && T2DNodeKind::StartsCubic(figure.kinds, i, points.size());
            if (!first && !cubic && figure.closed && i + 1 == points.size() && points[i] == points[0])
                break;
            for (const size_t end = i + (cubic ? 3 : 1); i < end; ++i) {
                const T2DDblPoint point = toDevice.ApplyTo(points[i]);
                PutNumber(point.x);
                PutNumber(point.y);
            }
            out += first ? 'm' : cubic ? 'c' : 'l';
            const bool full = out.size() - lineStart > 120;
            out += full ? '\n' : ' ';
            if (full)
                lineStart = out.size();
        }
        if (figure.closed && !points.empty())
            out += "h ";
    }
}

// ---- Paint

// Greys go as such, so that black text and plates use one ink.
void PostScriptSink::SetColour(COLORREF colour) {
    colour &= 0xFFFFFF;
    if (std::exchange(written.colour, colour) == colour)
        return;
    const bool grey = colour == (colour & 255) * 0x010101;
    for (int shift = 0; shift < (grey ? 8 : 24); shift += 8) {
        const int  level    = ((colour >> shift & 255) * 1000 + 127) / 255;
        const char digits[] = {'.', char('0' + level / 100), char('0' + level / 10 % 10),
                               char('0' + level % 10), ' '};
        out += level == 0 ? "0 " : level == 1000 ? "1 " : std::string_view(digits, sizeof digits);
    }
    out += grey ? "g\n" : "rgb\n";
}

// Of about the size that it has on a screen
void PostScriptSink::SetPattern(const State& state) {
    const Brush&            brush   = *state.brush;
    const TovixPixels::View picture = brush.pattern ? brush.pattern->GetView() : TovixPixels::View();
    const bool              hatched = brush.style == BS_HATCHED;
    if (!hatched && (picture.IsEmpty() || std::max(picture.width, picture.height) > largestTile)) {
        SetColour(brush.colour);
        return;
    }

    const CSize tile = hatched ? CSize(8, 8) : CSize(picture.width, picture.height);
    out += FormatA("<< /PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 %d %d] /XStep %d /YStep %d\n"
                   "/PaintProc {pop tovixsink begin\n",
                   tile.cx, tile.cy, tile.cx, tile.cy);
    written.colour = CLR_NONE;
    if (hatched) {
        if (state.backMode == OPAQUE && state.backColour != CLR_NONE) {
            SetColour(state.backColour);
            out += "0 0 8 8 rectfill\n";
        }
        SetColour(brush.colour);
        const auto line = [&](DWORD alone, DWORD crossed, const char* path) {
            out += brush.hatch == alone || brush.hatch == crossed ? path : "";
        };
        line(HS_HORIZONTAL, HS_CROSS, "0 3.5 m 8 3.5 l ");
        line(HS_VERTICAL, HS_CROSS, "4.5 0 m 4.5 8 l ");
        line(HS_FDIAGONAL, HS_DIAGCROSS, "-1 -1 m 9 9 l 7 -1 m 9 1 l -1 7 m 1 9 l ");
        line(HS_BDIAGONAL, HS_DIAGCROSS, "-1 9 m 9 -1 l -1 1 m 1 -1 l 7 9 m 9 7 l ");
        out += "1 0 0 10 [] pen s\n";
    } else {
        TovixPixels::View opaque = picture;
        opaque.alphaCounts       = false;
        PutImage(opaque, CRect(CPoint(), tile), {}, false);
    }
    out += "end} >> ";
    PutMatrix(T2DLtScale(std::max(printer.dpi.cx / 96, 1), std::max(printer.dpi.cy / 96, 1)));
    out += "makepattern setpattern\n";
    written.colour = CLR_NONE;
}

// Along the current path
void PostScriptSink::Stroke(const State& state) {
    const Pen&         pen      = *state.pen;
    const T2DLtGeneral toDevice = state.ToDevice();
    const double       scale    = toDevice.ApplyTo(1.0);
    const bool         thin     = IsThin(pen, toDevice) || !toDevice.HasInverse();
    const DWORD        cap = pen.style & PS_ENDCAP_MASK, join = pen.style & PS_JOIN_MASK;

    std::vector<double> dashes  = GetDashes(pen);
    const bool          hasDots = std::ranges::count(dashes, 0) > 0; // which are nothing but their caps

    const size_t start = out.size();
    PutNumber(thin ? 1 : pen.width * scale);
    out += (thin && !hasDots) || cap == PS_ENDCAP_FLAT ? "0 " : cap == PS_ENDCAP_SQUARE ? "2 " : "1 ";
    out += join == PS_JOIN_MITER ? "0 " : join == PS_JOIN_BEVEL ? "2 " : "1 ";
    PutNumber(std::max(state.miterLimit, 1.f));
    out += '[';
    dashes.resize(std::min(dashes.size(), mostDashes));
    const double unit =
        pen.style & PS_GEOMETRIC ? scale : std::max(printer.dpi.cx / 96., 1.); // as on screens
    if (std::ranges::any_of(dashes, [&](double length) { return length * unit >= 0.5; }))
        for (const double length : dashes)
            PutNumber(length * unit);
    out += "] pen ";
    if (const std::string_view wanted = std::string_view(out).substr(start); wanted == written.pen)
        out.resize(start);
    else
        written.pen = wanted;
    SetColour(pen.colour);

    if (thin || IsRound(toDevice, 0.002)) {
        out += "s\n";
    } else {
        const T2DLtGeneral nib(toDevice.m11, toDevice.m12, 0, toDevice.m21, toDevice.m22, 0);
        out += "matrix currentmatrix ";
        PutMatrix(nib + T2DLtScale(1 / scale));
        out += "concat s setmatrix\n";
    }
}

bool PostScriptSink::Shape(const State& state, const T2DPolyDblCurve& shape, bool fill, bool stroke) {
    const Brush& brush = *state.brush;
    fill               = fill && brush.style != BS_NULL;
    stroke             = stroke && !IsNull(*state.pen);
    if (state.rop2 == R2_NOP || (!fill && !stroke))
        return spool.has_value();
    if (!Begin(state))
        return false;

    if (fill)
        brush.style == BS_SOLID ? SetColour(brush.colour) : SetPattern(state);
    PutPath(shape, state.ToDevice());
    if (fill) {
        out += stroke ? "gsave " : "";
        out += state.fillMode == T2DFill::Winding ? "f" : "f*";
        out += stroke ? " grestore\n" : "\n";
    }
    if (stroke)
        Stroke(state);
    return Flush();
}

} // namespace TovixDC
