// The insides of the page reader, for the sources of this room only
#pragma once

#include "platform/geometry/Curve.h"
#include "platform/geometry/Transform.h"
#include "platform/postscript/PageReader.h"

#include <qpdf/QPDFObjectHandle.hh>

#include <deque>
#include <map>
#include <optional>

namespace TovixPostScript {

using Object = QPDFObjectHandle;

// The page cannot be sent as commands.
struct Refused : std::exception {};

inline void Require(bool condition) {
    if (!condition)
        throw Refused();
}

void   Read(QPDF&, std::span<const BYTE> pdf);
Object GetMember(Object dictionary, const std::string& key); // null for anything but a dictionary
double ToNumber(Object);
std::vector<double> ToNumbers(Object array, size_t count); // 0: any number of them
T2DLtGeneral        ToTransform(std::span<const double> six);
std::string         ReadStream(Object, size_t mostBytes);

constexpr size_t streamSlack = 1024; // more bytes than a stream should have

bool IsIndexed(Object colourSpace);
int  CountComponents(Object colourSpace); // 0: it is none of the process

// In the device's units
struct Path {
    std::vector<CPoint> points;
    std::vector<BYTE>   operators;
    size_t              figureStart = 0;

    void Add(PathOperator, CPoint);
    void AddBox(const T2DDblRect&, const T2DLtGeneral&);
    void CloseFigure();
    void CloseAll();
    void Clear();

    CRect    GetBox() const;
    PSDVPATH Lend(size_t first = 0, size_t count = std::dynamic_extent) const;
};

T2DPolyDblCurve ToCurves(const Path&, const T2DLtGeneral&);

struct ClipPath {
    std::shared_ptr<const ClipPath> outer;
    Path                            path;
    bool                            evenOdd = false;
    CRect                           common; // of its box and those of all outer ones
    int                             depth = 1;
    bool                            isBox = false; // and so are all outer ones
};

// Of 256 colours
struct Palette {
    explicit Palette(Object indexed, int components);

    std::string levels;
    int         components;
};

struct Paint {
    PSDVCOLOUR                     colour{};
    std::vector<PSDVCOLOUR>        others{};       // of a mixture: the inks that overprint it
    std::shared_ptr<const Object>  pattern{};      // the colour is for a pattern that has none of its own
    const std::vector<InkTints>*   inks = nullptr; // whose tints the stream's numbers are
    std::shared_ptr<const Palette> palette{};      // through which they count
    bool                           isFour            = false; // an amount for each ink of the process
    bool                           overprintsProcess = false; // else only spot colours stay beneath it
    bool                           isSettled         = false; // whether it overprints, whatever lies beneath
};

struct GraphicsState {
    T2DLtGeneral                    toDevice;
    std::shared_ptr<const ClipPath> clip;
    Paint                           fill, stroke;
    double                          width = 1, miterLimit = 10, dashPhase = 0;
    std::vector<double>             dashes;
    int                             cap = 0, join = 0;
    bool                            overprints = false;
    bool keepsZeros = false; // then of four inks only those that are more than 0 print
};

// As our startup of Ghostscript names them
constexpr std::string_view processInks[] = {"Tovix.Cyan", "Tovix.Magenta", "Tovix.Yellow", "Tovix.Black"};

// Turns what a page paints into those commands that a driver draws rightly.
class Painter {
public:
    Painter(const DeviceLink& link, const CRect& pageBox, const SpotColours& spots, bool hasOverprint)
        : device(link), spotColours(spots), page(pageBox), keepsLaid(hasOverprint) {}

    // A page's or a pattern cell's stream. A cell without colours of its own keeps those of the state.
    void Run(std::string_view content, Object resources, GraphicsState, bool keepsColours = false);

    void Clip(GraphicsState&, Path, bool evenOdd);
    void Fill(const GraphicsState&, Path&, bool evenOdd);
    void Stroke(const GraphicsState&, const Path&);
    void DrawImage(const GraphicsState&, Object image);

    void BeginMark(std::string_view tag, Object description);
    void EndMark();

    const std::vector<InkTints>* FindInks(Object colourSpace) const; // null: it names none

    bool HidesInks() const { return hidesInks; } // by a picture that should overprint them

    const DeviceLink& device;

private:
    struct Mark {
        enum Kind { Other, Text, SentText, Shade, Tint } kind = Other;
        Object     description;
        PSDVCOLOUR sentAs{}; // a text
    };

    // Cells that lie edge to edge, of which one is being run
    struct Tiling {
        const GraphicsState& whole;        // clipped to the filled path
        T2DDblSize           step;         // to those that come later
        Path                 area    = {}; // around that path
        Path                 frame   = {}; // of the cell
        bool                 isBlank = true, hasBackdrop = false, isFirst = true;
    };

    void Spend(int64_t& left, double amount) {
        Require(amount <= double(left) && (left -= int64_t(amount), true));
    }
    bool Prepare(const GraphicsState&, const CRect& inked); // sends the clip; false: nothing would show
    bool IsMarked(Mark::Kind kind) const { return !marks.empty() && marks.back().kind == kind; }

    Path           WithRowsJoined(Path) const;
    void           StrokeAsArea(const GraphicsState&, const Path&);
    void           FillWithPattern(const GraphicsState&, const Path&, bool evenOdd);
    bool           FillAsBackdrop(const GraphicsState&, const Path&);
    bool           FillThroughCells(const GraphicsState&, const Path&);
    bool           IsCutByFrameOnly(const GraphicsState&) const;
    void           SendArea(const Path&, bool evenOdd, const Paint&);
    bool           SendText(Object description, const Paint&);
    bool           SendShade(Object description, const Path&, bool evenOdd);
    const PSDVINK* GetInkOfGradient(Object description);
    void           DrawStencil(const GraphicsState&, CSize, std::vector<BYTE> inked);

    // A shape, line or picture in one colour as the driver was sent it
    struct Laid {
        CRect      box;            // that shows
        bool       covers = false; // all of its box
        PSDVCOLOUR colour{};
        Path       path{};
        bool       evenOdd = false, isFlat = true; // else the path is the edge of a picture or a gradient

        std::shared_ptr<const GraphicsState> line{}; // whose path it is
        std::shared_ptr<const ClipPath>      clip{};
    };
    using Ground = std::vector<const Laid*>; // from the bottom

    // What the inks of a colour do to those beneath it: some colours hide a part and leave another.
    enum class Effect { Hides, Adds, Both };

    CRect               CutToClip(CRect) const;
    Ground              FindGround(const CRect&);
    PSDVCOLOUR          GetRest(PSDVCOLOUR beneath, const Paint& over) const;
    bool                IsBlank(const PSDVCOLOUR&) const;
    Effect              GetEffect(const Paint&, const Ground&) const;
    std::optional<bool> LayRestAgain(const Path&, bool evenOdd, const Paint& over, const Ground&);
    std::optional<bool> Settle(const Path&, bool evenOdd, const Paint&);
    bool                LayPicture(const GraphicsState&, const PSDVINK*); // true: it is to be multiplied
    void                Keep(Laid, const std::vector<PSDVCOLOUR>& others = {});
    void                KeepLetter(const Path&, bool evenOdd); // of a text that has been sent

    const SpotColours& spotColours;
    const CRect        page;
    const bool         keepsLaid; // only a page that overprints needs it
    const PSDVCOLOUR   blank       = device.Convert(std::array{1.});
    bool               clipsToPage = false; // from the first paint that sticks out

    std::shared_ptr<const ClipPath> sentClip;
    std::vector<T2DLtGeneral>       patternSpaces; // of the streams that are running
    Tiling*                         tiling = nullptr;
    std::vector<Mark>               marks;
    std::map<std::string, int>      fontNumbers; // 0: the driver has no such font
    std::map<std::string, PSDVINK>  gradientInks;

    std::deque<Laid> laid;
    bool             hidesInks = false;

    int64_t marksLeft = 1'000'000;   // each is some hundred bytes in a recording
    int64_t looksLeft = 200'000'000; // at what lies beneath
    int64_t againLeft = 5'000'000;   // points of what is laid again
    int64_t cellsLeft = 100'000, pointsLeft = 20'000'000, bytesLeft = int64_t(1) << 30, pixelsSent = 0;
};

std::optional<char16_t> GetCharacter(std::string_view glyphName); // of code page 1252

} // namespace TovixPostScript
