// From the objects and streams of the PDF to calls of the painter
#include "platform/postscript/PageReader.h"

#include "platform/base/Verify.h"
#include "platform/postscript/Painter.h"

#include <qpdf/Pipeline.hh>
#include <qpdf/QPDF.hh>
#include <qpdf/QPDFPageDocumentHelper.hh>

#include <charconv>
#include <utility>

namespace TovixPostScript {
namespace {

constexpr size_t longestContent = size_t(1) << 29, deepestSave = 256, deepestPattern = 8, mostOperands = 256;

class Collector : public Pipeline {
public:
    Collector(std::string& into, size_t most) : Pipeline("collector", nullptr), bytes(into), limit(most) {}

    void write(const unsigned char* more, size_t count) override {
        Require(count <= limit - bytes.size());
        bytes.append(reinterpret_cast<const char*>(more), count);
    }
    void finish() override {}

private:
    std::string& bytes;
    size_t       limit;
};

constexpr bool IsBlank(char c) {
    return c == ' ' || c == '\n' || c == '\r' || c == '\t' || c == '\f' || c == 0;
}
constexpr bool EndsWord(char c) {
    return IsBlank(c) || c == '/' || c == '[' || c == ']' || c == '<' || c == '(' || c == '%';
}

// An operator of up to three letters as one number
constexpr DWORD Code(std::string_view word) {
    DWORD code = 0;
    for (const char letter : word.substr(0, 4))
        code = code << 8 | BYTE(letter);
    return code;
}

// Numbers, names, brackets and operators are all that the streams hold, and the library's own reader of
// tokens would take several times as long as everything else.
class StreamReader {
public:
    StreamReader(Painter& on, Object named, GraphicsState start, bool fixedColours)
        : painter(on), resources(named), state(std::move(start)), keepsColours(fixedColours) {}

    void Read(std::string_view content) {
        for (const char *at = content.begin(), *const end = content.end(); at < end;) {
            const char first = *at;
            if (IsBlank(first) || first == '[' || first == ']') {
                ++at;
            } else if (first == '%') {
                at = std::find(at, end, '\n');
            } else if ((first >= '0' && first <= '9') || first == '-' || first == '.') {
                const auto [next, error] =
                    std::from_chars(at, end, numbers.emplace_back(), std::chars_format::fixed);
                Require(error == std::errc() && std::isfinite(numbers.back()) &&
                        numbers.size() <= mostOperands);
                at = next;
            } else {
                const std::string_view word(at, std::find_if(at + 1, end, EndsWord));
                at = word.end();
                if (first == '/') {
                    tag = std::exchange(name, word);
                } else {
                    Do(word);
                    numbers.clear();
                    tag = name = {};
                }
            }
        }
    }

private:
    std::span<const double> Take(size_t count) const {
        Require(numbers.size() == count);
        return numbers;
    }

    Object Find(const char* kind) const { return GetMember(GetMember(resources, kind), std::string(name)); }
    CPoint At(size_t index) const {
        return state.toDevice.ApplyTo(T2DDblPoint(numbers[index], numbers[index + 1])).Round();
    }

    void AddCurve(CPoint first, CPoint second, CPoint end) {
        for (const CPoint point : {first, second, end})
            path.Add(CurveTo, point);
    }

    void SetColour(Paint& paint) {
        Require(!numbers.empty() || !name.empty());
        if (paint.palette && !numbers.empty()) {
            const int  parts = paint.palette->components;
            const auto entry = paint.palette->levels.begin() + Clamp<BYTE>(Take(1)[0]) * parts;
            numbers.resize(parts);
            std::transform(entry, entry + parts, numbers.begin(),
                           [](char level) { return BYTE(level) / 255.; });
        }
        Require(numbers.empty() || (paint.inks ? numbers.size() == paint.inks->size()
                                               : numbers.size() <= 4 && numbers.size() != 2));
        if (keepsColours)
            return;
        if (!numbers.empty()) {
            paint.others.clear();
            paint.inks ? Mix(paint) : void(paint.colour = painter.device.Convert(numbers));
        }
        paint.pattern = name.empty() ? nullptr : std::make_shared<const Object>(Find("/Pattern"));
        SetOverprint(paint);
    }

    // The inks of the process are one colour, which the spot colours overprint.
    void Mix(Paint& paint) const {
        std::array<double, 4> process{};
        bool                  isProcess = false;
        for (size_t i = 0; i < numbers.size(); ++i) {
            const int         level = Clamp<BYTE>(numbers[i] * 255 + 0.5);
            const PSDVCOLOUR& tint  = (*paint.inks)[i].colours[level];
            if (numbers.size() == 1) {
                paint.colour = tint;
                return;
            }
            if (level > 0 && tint.ink) {
                paint.others.push_back(tint);
            } else if (const auto ink = std::ranges::find(processInks, (*paint.inks)[i].ink.name);
                       level > 0 && ink != std::end(processInks)) {
                process[ink - processInks] = numbers[i];
                isProcess                  = true;
            }
        }
        for (PSDVCOLOUR& colour : paint.others)
            colour.overprints = true;
        paint.colour = isProcess ? painter.device.Convert(process) : painter.device.Convert(std::array{1.});
        if (!isProcess && !paint.others.empty()) {
            paint.colour = paint.others.front();
            paint.others.erase(paint.others.begin());
        }
    }

    void SetOverprint(Paint& paint) const {
        paint.colour.overprints = state.overprints;
        paint.overprintsProcess = paint.inks || (paint.isFour && state.keepsZeros);
    }

    void EndPath(bool fill, bool evenOdd, bool stroke) {
        std::optional<Path> open = stroke && fill ? std::optional(path) : std::nullopt;
        if (fill)
            painter.Fill(state, path, evenOdd);
        if (stroke)
            painter.Stroke(state, open ? *open : path);
        if (const std::optional<bool> rule = std::exchange(clipsEvenOdd, {}))
            painter.Clip(state, path, *rule);
        path.Clear();
    }

    void Do(std::string_view word) {
        switch (Code(word)) {
        case Code("m"):
            return Take(2), path.Add(MoveTo, At(0));
        case Code("l"):
            return Take(2), path.Add(LineTo, At(0));
        case Code("c"):
            return Take(6), AddCurve(At(0), At(2), At(4));
        case Code("v"):
            return Take(4), Require(!path.points.empty()), AddCurve(path.points.back(), At(0), At(2));
        case Code("y"):
            return Take(4), AddCurve(At(0), At(2), At(2));
        case Code("h"):
            return path.CloseFigure();
        case Code("re"):
            return Take(4),
                   path.AddBox({numbers[0], numbers[0] + numbers[2], numbers[1], numbers[1] + numbers[3]},
                               state.toDevice);

        case Code("s"):
        case Code("b"):
        case Code("b*"):
            path.CloseFigure();
            [[fallthrough]];
        case Code("S"):
        case Code("B"):
        case Code("B*"):
            return EndPath(word[0] == 'b' || word[0] == 'B', word.size() > 1, true);
        case Code("f"):
        case Code("f*"):
        case Code("n"):
            return EndPath(word[0] == 'f', word.size() > 1, false);
        case Code("W"):
        case Code("W*"):
            clipsEvenOdd = word.size() > 1;
            return;
        case Code("Do"):
            return painter.DrawImage(state, Find("/XObject"));

        case Code("g"):
        case Code("rg"):
        case Code("k"):
            UseProcess(state.fill);
            [[fallthrough]];
        case Code("scn"):
            return SetColour(state.fill);
        case Code("G"):
        case Code("RG"):
        case Code("K"):
            UseProcess(state.stroke);
            [[fallthrough]];
        case Code("SCN"):
            return SetColour(state.stroke);
        case Code("cs"):
            return SetSpace(state.fill);
        case Code("CS"):
            return SetSpace(state.stroke);

        case Code("BMC"):
            return painter.BeginMark({}, {});
        case Code("BDC"):
            return painter.BeginMark(tag, Find("/Properties"));
        case Code("EMC"):
            return painter.EndMark();
        default:
            return SetState(word);
        }
    }

    void UseProcess(Paint& paint) const {
        paint.inks    = nullptr;
        paint.palette = nullptr;
        paint.isFour  = numbers.size() == 4;
    }

    // Inks that are named, palettes, or patterns, which may be painted with them
    void SetSpace(Paint& paint) const {
        Object     space     = name == "/Pattern" ? Object::newName("/Pattern") : Find("/ColorSpace");
        const bool ofPattern = (space.isArray() ? space.getArrayItem(0) : space).isNameAndEquals("/Pattern");
        if (ofPattern)
            space = space.isArray() && space.getArrayNItems() > 1 ? space.getArrayItem(1) : Object::newNull();
        Object indexed = IsIndexed(space) ? std::exchange(space, space.getArrayItem(1)) : Object::newNull();
        paint.inks     = painter.FindInks(space);
        paint.isFour   = false;
        paint.palette  = indexed.isNull()
                             ? nullptr
                             : std::make_shared<const Palette>(indexed, paint.inks ? int(paint.inks->size())
                                                                                   : CountComponents(space));
        Require(ofPattern || paint.inks || paint.palette);
    }

    void SetState(std::string_view word) {
        switch (Code(word)) {
        case Code("q"):
            Require(saved.size() < deepestSave);
            saved.push_back(state);
            break;
        case Code("Q"):
            Require(!saved.empty());
            state = std::move(saved.back());
            saved.pop_back();
            break;
        case Code("cm"):
            state.toDevice.AddRight(ToTransform(Take(6)));
            break;
        case Code("w"):
            state.width = std::abs(Take(1)[0]);
            break;
        case Code("J"):
            state.cap = ToInt(Take(1)[0]);
            break;
        case Code("j"):
            state.join = ToInt(Take(1)[0]);
            break;
        case Code("M"):
            state.miterLimit = std::clamp(Take(1)[0], 1., 1000.);
            break;
        case Code("d"):
            Require(!numbers.empty());
            state.dashPhase = numbers.back();
            state.dashes.assign(numbers.begin(), numbers.end() - 1);
            break;
        case Code("gs"):
            for (const char* const key : {"/OP", "/op"}) // by the version of the file
                if (Object overprint = GetMember(Find("/ExtGState"), key); overprint.isBool())
                    state.overprints = overprint.getBoolValue();
            if (Object mode = GetMember(Find("/ExtGState"), "/OPM"); mode.isInteger())
                state.keepsZeros = mode.getIntValue() == 1;
            SetOverprint(state.fill);
            SetOverprint(state.stroke);
            break;
        case Code("i"): // flatness and intents mean nothing to a drawing
        case Code("ri"):
            break;
        default:
            throw Refused();
        }
    }

    Painter&                   painter;
    Object                     resources;
    GraphicsState              state;
    std::vector<GraphicsState> saved;
    const bool                 keepsColours;

    std::vector<double> numbers;
    std::string_view    tag, name; // the last two names
    Path                path;
    std::optional<bool> clipsEvenOdd;
};

std::string ReadContent(QPDFPageObjectHelper& page) {
    std::string content;
    for (const Object& stream : page.getPageContents()) {
        std::string part = ReadStream(stream, longestContent - std::min(content.size(), longestContent));
        content          = content.empty() ? std::move(part) : content + '\n' + part;
    }
    return content;
}

} // namespace

Object GetMember(Object dictionary, const std::string& key) {
    if (dictionary.isStream())
        dictionary = dictionary.getDict();
    return dictionary.isDictionary() ? dictionary.getKey(key) : Object::newNull();
}

double ToNumber(Object object) {
    Require(object.isNumber());
    if (object.isInteger())
        return double(object.getIntValue());
    const std::string text   = object.getRealValue(); // the library's own conversion follows the locale
    double            number = 0;
    Require(std::from_chars(text.data() + text.starts_with('+'), text.data() + text.size(), number).ec ==
            std::errc());
    return number;
}

std::vector<double> ToNumbers(Object array, size_t count) {
    Require(array.isArray() && (count == 0 || size_t(array.getArrayNItems()) == count));
    std::vector<double> numbers;
    for (const Object& item : array.getArrayAsVector())
        numbers.push_back(ToNumber(item));
    return numbers;
}

T2DLtGeneral ToTransform(std::span<const double> m) { return {m[0], m[2], m[4], m[1], m[3], m[5]}; }

bool IsIndexed(Object space) { return space.isArray() && space.getArrayItem(0).isNameAndEquals("/Indexed"); }

int CountComponents(Object space) {
    if (space.isArray() && space.getArrayItem(0).isNameAndEquals("/ICCBased"))
        return ToInt(ToNumber(GetMember(space.getArrayItem(1), "/N")));
    return space.isNameAndEquals("/DeviceGray")   ? 1
           : space.isNameAndEquals("/DeviceRGB")  ? 3
           : space.isNameAndEquals("/DeviceCMYK") ? 4
                                                  : 0;
}

Palette::Palette(Object indexed, int count) : components(count) {
    Object table = indexed.getArrayItem(3);
    Require(components > 0 && components <= 32);
    levels = table.isString() ? table.getStringValue() : ReadStream(table, 256 * components + streamSlack);
    levels.resize(256 * components);
}

std::string ReadStream(Object stream, size_t mostBytes) {
    std::string bytes;
    Collector   collector(bytes, mostBytes);
    bool        decoded = false;
    Require(stream.isStream() && stream.pipeStreamData(&collector, &decoded, 0, qpdf_dl_specialized, true) &&
            decoded);
    return bytes;
}

void Read(QPDF& document, std::span<const BYTE> pdf) {
    document.setSuppressWarnings(true);
    document.setAttemptRecovery(false);
    document.processMemoryFile("page", reinterpret_cast<const char*>(pdf.data()), pdf.size());
}

void Painter::Run(std::string_view content, Object resources, GraphicsState state, bool keepsColours) {
    Require(patternSpaces.size() <= deepestPattern);
    Spend(bytesLeft, double(content.size()));
    patternSpaces.push_back(state.toDevice);
    std::vector<Mark> outer = std::exchange(marks, {});
    StreamReader(*this, resources, std::move(state), keepsColours).Read(content);
    marks = std::move(outer);
    patternSpaces.pop_back();
}

const std::vector<InkTints>* Painter::FindInks(Object colourSpace) const {
    const auto found = spotColours.find(colourSpace.getObjectID());
    return found == spotColours.end() ? nullptr : &found->second;
}

bool ReadPage(std::span<const BYTE> pdf, const DeviceLink& device, T2DDblRect& pageBox,
              const SpotColours& spots) try {
    QPDF document;
    Read(document, pdf);
    std::vector<QPDFPageObjectHelper> pages = QPDFPageDocumentHelper(document).getAllPages();
    if (pages.empty())
        return true;
    QPDFPageObjectHelper& page = pages.front();

    const GraphicsState       start{.toDevice = T2DLtScale(unitsPerPoint),
                                    .fill     = {device.Convert(std::array{0.})},
                                    .stroke   = {device.Convert(std::array{0.})}};
    const std::vector<double> box = ToNumbers(page.getAttribute("/MediaBox", false), 4);
    pageBox                       = start.toDevice.ApplyToDRect({box[0], box[2], box[1], box[3]});

    std::string content = ReadContent(page);
    if (content.find("BI\n") != content.npos) { // bitmap glyphs stand in the stream itself
        page.externalizeInlineImages(0);
        content = ReadContent(page);
    }
    const std::string_view text(reinterpret_cast<const char*>(pdf.data()), pdf.size());
    const bool overprints = text.find("/OP true") != text.npos || text.find("/op true") != text.npos;
    Painter    painter(device, pageBox.Round(), spots, overprints);
    painter.Run(content, page.getAttribute("/Resources", false), start);
    if (painter.HidesInks())
        TCTraceError("A picture of a PostScript file hides what it should overprint");
    return true;
} catch (const std::bad_alloc&) {
    throw;
} catch (const std::exception&) {
    return false;
}

} // namespace TovixPostScript
