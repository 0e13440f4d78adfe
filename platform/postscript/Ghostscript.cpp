#include "platform/postscript/Interpreter.h"

#include "platform/base/Text.h"
#include "platform/base/Verify.h"
#include "platform/codecs/Codec.h"
#include "platform/common/ChildFolder.h"
#include "platform/common/CustomColours.h"
#include "platform/objects/ReadRequest.h"
#include "platform/postscript/PageReader.h"

#include <atomic>
#include <charconv>
#include <cstring>
#include <set>

namespace TovixPostScript {
namespace {

using Bytes     = std::span<const BYTE>;
using Arguments = std::vector<std::string>;

std::atomic<int> timeLimit = ChildFolder::Limits().seconds;

// Ghostscript cuts or fits the page to the box by a setting of the page and a transform. A program that sets
// a page of its own, or goes back to the first transform, would undo both, as files for printers do. So the
// transform becomes a part of the page, whose size stays.
constexpr std::string_view startupOfPage = R"(
/Tovix.toBox matrix def
/Tovix.keepPage { matrix currentmatrix matrix defaultmatrix matrix invertmatrix //Tovix.toBox concatmatrix pop
  << /Install [ //Tovix.toBox /concat load ] cvx /Policies << /PageSize 7 >> >> setpagedevice
  userdict /FIXEDMEDIA true put } bind def
userdict /fFfFfF { (Tovix.End ) print count 0 gt { (operand ) print } if
  currentpagedevice /PageCount get 0 gt { (page ) print } if (\n) print } bind put
)";

// Follows a program that does not say where it ends. Data that break off take these digits for more of them,
// and it is not run.
constexpr std::string_view endMark = "\nfFfFfF\n";

// Runs before the program, and marks what a device can keep as text or as a gradient. A program that goes
// round it only loses that. Pictures with a palette need a higher level for a moment, or they become a
// rectangle for each pixel, and those in a spot colour, or Ghostscript crashes. Other pictures, and shadings,
// need the lower one, which makes clipped pictures of them. Inks of the process that are named as separations
// get names of ours, or the first of them would be taken for cyan. Spot colours of gradients, and those that
// are mixed with other inks, are printed for our log, where they become process colours. An upright
// "rectfill" in /None is an error where Ghostscript writes PDF.
constexpr std::string_view startup = R"(
/T 32 dict def T begin
/toPage { matrix currentmatrix matrix defaultmatrix matrix invertmatrix matrix concatmatrix //Tovix.toBox matrix concatmatrix } bind def
/rgb { gsave s /ColorSpace get setcolorspace aload pop setcolor [ currentrgbcolor ] grestore } bind def
/whole { dup 0 get 0 eq exch 1 get 1 eq and } bind def
/shading { /m exch def /s exch def /f s /Function get def /c s /Coords get def
  s /Domain known { s /Domain get whole not { stop } if } if
  s /ColorSpace get dup type /nametype ne { 0 get } if dup /DeviceRGB ne exch /DeviceGray ne and { stop } if
  f /FunctionType get 3 eq { f /Functions get length 1 eq f /Encode get whole and f /Domain get whole and
    { /f f /Functions get 0 get def } if } if
  f /FunctionType get 2 ne f /N get 1 ne or s /Extend get aload pop and not or s /BBox known or { stop } if
  c length 6 eq { c 0 get c 3 get ne c 1 get c 4 get ne or c 2 get 0 ne or { stop } if } if
  << /Coords c /Matrix m /From f /C0 get rgb /To f /C1 get rgb >> } bind def
/noted { //T begin /describe exch def /tag exch def /inside exch def /plain exch def /depth count 1 sub def
  /describe load stopped { count depth sub { pop } repeat $error /newerror false put /plain load end exec }
  { [ tag 3 -1 roll /BDC pdfmark /inside load end exec [ /EMC pdfmark } ifelse } bind def
/filled { currentcolorspace 0 get /Pattern eq { dup [ /gsave load 0 /setgray load 5 -1 roll /exec load /grestore load /newpath load ] cvx
  /Shade { currentcolor dup /Shading get exch /ToPage get shading } //noted exec } { exec } ifelse } bind def
/inks << /Cyan 0 /Magenta 0 /Yellow 0 /Black 0 /All 0 >> def
/renamed { //inks 1 index known { dup length string cvs (Tovix.) exch concatstrings cvn } if } bind def
/based { 2 copy exch 1 get eq { pop } { exch dup length array copy dup 3 -1 roll 1 exch put } ifelse } bind def
/told << /Tovix.Cyan 0 /Tovix.Magenta 0 /Tovix.Yellow 0 /Tovix.Black 0 /Tovix.All 0 >> def
/tell { dup //inks exch known 1 index /None eq or //told 2 index known or { pop } {
  dup //told exch true put (Tovix.Mixed ) print dup length string cvs print (\n) print } ifelse } bind def
/tellMixed { dup type /arraytype eq { dup 0 get /DeviceN eq { dup 1 get //tell forall } if } if pop } bind def
/tellShaded { /ColorSpace get dup type /arraytype eq { dup 0 get /Separation eq { dup 1 get //tell exec } if //tellMixed exec } { pop } ifelse } bind def
/inverse { dup type /arraytype eq { [ exch { inverse } forall ] } { dup length 2 add dict copy begin
  FunctionType 2 eq { /C0 [ currentdict /C0 known { 1 C0 0 get sub } { 1 } ifelse ] def
    /C1 [ currentdict /C1 known { 1 C1 0 get sub } { 0 } ifelse ] def } {
  FunctionType 3 eq { /Functions Functions inverse def } {
  FunctionType 0 eq { /Decode [ currentdict /Decode known { Decode } { Range } ifelse { 1 exch sub } forall ] def } { stop } ifelse } ifelse } ifelse
  currentdict end } ifelse } def
/tint { /s exch def /c s /ColorSpace get def c type /arraytype ne { stop } if c 0 get /Separation ne { stop } if
  inks c 1 get known c 1 get /None eq or c 2 get type /nametype ne or s /ShadingType get 3 gt or { stop } if
  /dicts countdictstack def s /Function get { inverse } stopped { countdictstack dicts sub { end } repeat stop } if
  s dup length dict copy dup /ColorSpace /DeviceGray put dup /Function 4 -1 roll put /tints exch def
  << /Ink c 1 get dup length string cvs
     /Full [ gsave c setcolorspace 1 setcolor c 2 get /DeviceCMYK eq { currentcmykcolor } { currentrgbcolor } ifelse grestore ] >> } bind def
/paintShading /shfill load def
/level { currentdistillerparams /CompatibilityLevel get //T /usual 3 -1 roll put
  << /CompatibilityLevel 3 -1 roll >> setdistillerparams } bind def
/back { << /CompatibilityLevel //T /usual get >> setdistillerparams } bind def
/simple { currentcolorspace 0 get /Pattern eq { mark currentcolor counttomark 1 add 1 roll cleartomark dup type /dicttype eq { /PatternType get 2 eq } { pop false } ifelse } { false } ifelse
  { currentcolor /Shading get //tellShaded exec 1.2 //level exec exec //back exec } { exec } ifelse } bind def
/ownInks { dup type /arraytype eq { dup length 1 gt } { false } ifelse { dup 0 get
  dup /Separation eq { pop dup 1 get //renamed exec //based exec } {
  dup /DeviceN eq { pop currentdistillerparams /CompatibilityLevel get 1.25 lt { dup //tellMixed exec } if false 1 index 1 get { //inks exch known or } forall
    { [ 1 index 1 get //renamed forall ] //based exec } if } {
  dup /Indexed eq exch /Pattern eq or { dup 1 get //T /ownInks get exec //based exec } if } ifelse } ifelse } if } bind def
end
/setcolorspace { //T /ownInks get exec //setcolorspace } bind def
/show { { //show } dup /Text { /text 1 index def
  << /Font currentfont /FontName get /Matrix currentfont /FontMatrix get toPage matrix concatmatrix
     /At [ currentpoint toPage transform ] /Width text stringwidth toPage dtransform pop
     /Names [ text { currentfont /Encoding get exch get } forall ] >> } //T /noted get exec } bind def
/rectfill { currentcolorspace dup 0 get dup /Separation eq { pop 1 get /None eq } {
  /DeviceN eq { true exch 1 get { /None eq and } forall } { pop false } ifelse } ifelse
  { gsave nulldevice //rectfill grestore } { //rectfill } ifelse } bind def
/image { currentcolorspace dup 0 get /Indexed eq { dup 1 get } { dup } ifelse //T /tellMixed get exec 0 get
  dup /Indexed eq exch /Separation eq or 1 index type /dicttype eq { 1 index /ImageType get 1 eq and } { pop false } ifelse
  { 1.3 } { 1.2 } ifelse //T /level get exec //image //T /back get exec } bind def
)";

// Not for inks: the stops of a device's gradients are RGB.
constexpr std::string_view startupOfShadings = R"(
/shfill { dup //T /tellShaded get exec { 1.2 //T /level get exec //shfill //T /back get exec } { pop gsave 0 setgray clippath //fill grestore } /Shade { dup toPage shading } //T /noted get exec } bind def
/makepattern { exch dup length 1 add dict copy dup /ToPage 3 index //T /toPage get exec matrix concatmatrix put exch //makepattern } bind def
/fill { { { //fill } //T /simple get exec } //T /filled get exec } bind def
/eofill { { { //eofill } //T /simple get exec } //T /filled get exec } bind def
)";

constexpr std::string_view startupOfInks = R"(
/shfill { dup //T /tellShaded get exec 1.2 //T /level get exec //shfill //T /back get exec } bind def
/fill { { //fill } //T /simple get exec } bind def
/eofill { { //eofill } //T /simple get exec } bind def
)";

// A gradient between tints of a spot colour: one of greys, with a mark that names the colour
constexpr std::string_view startupOfTints = R"(
/shfill { //shfill { pop //T /tints get 1.2 //T /level get exec //T /paintShading get exec //T /back get exec }
  /Tint { dup tint } //T /noted get exec } bind def
)";

// Programs load an operator and put it into global memory, or into a procedure to be run there. A
// procedure of ours can do neither; an executable name that leads to it can do both. Programs also count on
// `bind` to fix an operator before they give its name another meaning, and ask for its `type`: both take
// those names for operators. Procedures are never packed, since `bind` could not write into them.
constexpr std::string_view endOfStartup = R"(
/Ours << /setcolorspace /Tovix.setcolorspace /show /Tovix.show /image /Tovix.image /shfill /Tovix.shfill /makepattern /Tovix.makepattern
  /rectfill /Tovix.rectfill /fill /Tovix.fill /eofill /Tovix.eofill /bind /Tovix.bind /type /Tovix.type >> def
T begin
/aliases Ours length dict def Ours { exch pop aliases exch true put } forall
/isOurs { dup type /nametype eq { dup xcheck //aliases 3 -1 roll known and } { pop false } ifelse } bind def
/fix { % procedure depth
  1 index wcheck 1 index 0 gt and { 0 1 3 index length 1 sub { 2 index 1 index get dup xcheck {
    dup type /arraytype eq { 2 index 1 sub //T /fix get exec pop } {
    dup type /nametype eq { dup where { exch get dup //isOurs exec } { false } ifelse } { false } ifelse
    { 3 index 3 1 roll put } { pop pop } ifelse } ifelse } { pop pop } ifelse } for } if pop pop } bind def
end
/setpacking /pop load def
/type { dup //T /isOurs get exec { pop /operatortype cvx } { //type } ifelse } bind
/bind { dup //type /arraytype eq { dup 64 //T /fix get exec } if //bind } bind def def
Ours { userdict 2 index known { dup 2 index load def cvx def } { pop pop } ifelse } forall
userdict /T undef userdict /Ours undef
)";

// The start of what a program has printed
std::string MakePrintable(std::string_view text) {
    std::string printable(text.substr(0, 100));
    std::ranges::replace_if(
        printable, [](char c) { return c < ' ' || c > '~'; }, '?');
    return printable;
}

std::string_view AsText(Bytes bytes) { return {reinterpret_cast<const char*>(bytes.data()), bytes.size()}; }

// What a program ended with, as Ghostscript says it: "Error: /undefined in nosuchoperator"
std::string FindError(std::string_view output) {
    constexpr std::string_view mark = "Error: /";
    const size_t               at   = output.rfind(mark);
    if (at == output.npos)
        return "unknown";
    const std::string_view rest = output.substr(at + mark.size());
    return MakePrintable(rest.substr(0, rest.find('\n')));
}

// That Ghostscript heeds. Else the page is as large as the program makes it.
bool HasBox(std::string_view head) {
    constexpr std::string_view keyword = "BoundingBox:";
    const size_t               at      = head.find(keyword);
    if (at == head.npos || head.substr(0, head.find_first_of("\r\n")).find("EPSF") == head.npos)
        return false;
    const size_t box = head.find_first_not_of(" \t", at + keyword.size());
    return box != head.npos && head[box] != '('; // "(atend)"
}

std::string_view WithoutBlanksBehind(std::string_view text) {
    while (!text.empty() && BYTE(text.back()) <= ' ')
        text.remove_suffix(1);
    return text;
}

bool SaysItsEnd(std::string_view program) { return WithoutBlanksBehind(program).ends_with("%%EOF"); }

// The page is cut to its box when the head comments have been read, and "grestoreall", or one "grestore" too
// many, would take that back. Not so beyond a "save". It is fitted to a size only where a comment ends the
// head, which many files do not have.
std::vector<BYTE> WithPageSaved(Bytes program) {
    const std::string_view text(reinterpret_cast<const char*>(program.data()), program.size());
    size_t                 head = 0;
    while (text.starts_with("%!") && head < text.size() && text[head] == '%')
        head = std::min(text.find_first_not_of("\r\n", text.find_first_of("\r\n", head)), text.size());
    std::vector<BYTE> saved(program.begin(), program.begin() + head);
    if (head > 0 && head < text.size()) {
        const std::string_view save = HasBox(text.substr(0, head))
                                          ? "%%EndComments\nTovix.keepPage save pop\n"
                                          : "%%EndComments\nsave pop\n";
        saved.insert(saved.end(), save.begin(), save.end());
    }
    saved.insert(saved.end(), program.begin() + head, program.end());
    if (text.starts_with("%!") && !SaysItsEnd(text))
        saved.insert(saved.end(), endMark.begin(), endMark.end());
    return saved;
}

// Many sound files have neither the last comment nor a "showpage". So this takes data that break off, an
// operand without its operator, or a page or trailer that the comments tell of and that does not come.
bool EndsEarly(std::string_view program, std::string_view output, bool isCut) {
    constexpr std::string_view mark = "Tovix.End ";
    if (SaysItsEnd(program) || output.find("Tovix.Over") == output.npos) // it may "quit"
        return false;
    const size_t at = output.rfind(mark);
    if (at == output.npos)
        return program.find("currentfile closefile") == program.npos;
    const std::string_view state = output.substr(at, output.find('\n', at) - at);
    if (state.find("page") != state.npos)
        return false;
    const std::string_view text = WithoutBlanksBehind(program);
    const std::string_view line = text.substr(text.find_last_of("\r\n") + 1);
    const std::string_view word = line.substr(line.find_last_of(" \t") + 1);
    const bool             isOperand =
        !word.empty() &&
        (std::string_view("0123456789.)]}").find(word.back()) != word.npos || word.starts_with('/'));
    const bool promises = program.find("%%Page:") != program.npos || program.find("(atend)") != program.npos;
    return isCut || (isOperand && state.find("operand") != state.npos && line.find('%') == line.npos) ||
           (promises && program.find("%%Trailer") == program.npos);
}

// What the log is to know of a run
struct Report {
    std::string              failure, error; // to run, and in the program; empty: none
    std::string              output;
    std::vector<std::string> mixedInks;
    std::set<std::string>    spotColours; // that are still named
};

// The spot colours that our startup has told of
std::vector<std::string> FindMixedInks(std::string_view text) {
    constexpr std::string_view mark = "Tovix.Mixed ";
    constexpr size_t           most = 64;
    std::vector<std::string>   inks;
    for (size_t at; inks.size() < most && (at = text.find(mark)) != text.npos;) {
        text.remove_prefix(at + mark.size());
        inks.push_back(MakePrintable(text.substr(0, text.find('\n'))));
    }
    return inks;
}

// A page in a colour model, whose numbers are of these spaces
struct Colours {
    bool       inks = false;
    PSDVSPACES spaces{};
};

// The child sees only names of ours, so no file name ever becomes an option.
Kernel::CPtr<Kernel::RefRawData> RunGhostscript(Bytes program, std::string_view prologue,
                                                const Colours& colours, const Arguments& options,
                                                const Arguments& afterwards = {}, Report* report = nullptr) {
    Arguments arguments{"gs", "-q", "-dSAFER", "-P-", "-dBATCH", "-dNOPAUSE", "-dLastPage=1"};
    for (const Arguments& more : {options, Arguments{"-o", "page", "startup.ps", "in.ps"}, afterwards})
        arguments.insert(arguments.end(), more.begin(), more.end());

    ChildFolder folder;
    bool        hasProfiles = true;
    const auto  use = [&](const HPROFILE& profile, const std::string& file, const char* option, bool isPage) {
        if (!profile)
            return;
        hasProfiles &= folder.Put(file.c_str(), TovixICM::Bytes(profile));
        arguments.insert(arguments.begin() + 1, option + file);
        if (isPage)
            arguments.insert(arguments.begin() + 1, "-sOutputICCProfile=" + file);
    };
    use(colours.spaces.rgb, "rgb.icc", "-sDefaultRGBProfile=", !colours.inks);
    use(colours.spaces.inks, "inks.icc", "-sDefaultCMYKProfile=", colours.inks);
    const bool prepared =
        hasProfiles &&
        folder.Put("startup.ps", {reinterpret_cast<const BYTE*>(prologue.data()), prologue.size()}) &&
        folder.Put("in.ps", WithPageSaved(program));
    const std::optional<int> status = prepared ? folder.Run(arguments, {.seconds = timeLimit}) : std::nullopt;
    if (report) {
        const auto        output = folder.Get("out");
        const std::string text(output ? AsText(output->GetBytes()) : "");
        *report = {status ? "" : folder.GetFailure(),
                   status.value_or(0) != 0 ? FindError(text) : "",
                   text,
                   FindMixedInks(text),
                   {}};
    }
    return status ? folder.Get("page") : nullptr;
}

// In bytes. At the usual size a sharp change of colour is a staircase; but a drawing may have thousands.
size_t GetMostOfShadingPicture(Bytes program) {
    constexpr size_t           usual = 256'000, most = 1 << 23, together = 1 << 27;
    const std::string_view     text(reinterpret_cast<const char*>(program.data()), program.size());
    constexpr std::string_view mark  = "/ShadingType";
    size_t                     count = 1;
    for (size_t at = text.find(mark); at != text.npos && count < together / usual;
         at        = text.find(mark, at + mark.size()))
        ++count;
    return std::clamp(together / count, usual, most);
}

enum class Kept { ProcessInks, SpotColours, Mixtures }; // each with those before it

// At the lower level every colour becomes a process colour or a tint of a spot colour.
Kernel::CPtr<Kernel::RefRawData> MakePlainPdf(Bytes program, const Colours& colours, Kept kept,
                                              Report* report = nullptr) {
    const bool        inks     = colours.inks;
    const std::string prologue = std::string(startupOfPage) + std::string(startup) +
                                 std::string(inks ? startupOfInks : startupOfShadings) +
                                 std::string(startupOfTints) + std::string(endOfStartup) +
                                 std::string(customColourOperators);
    return RunGhostscript(
        program, prologue, colours,
        {"-dEPSCrop", "-sDEVICE=pdfwrite",
         kept == Kept::Mixtures ? "-dCompatibilityLevel=1.3" : "-dCompatibilityLevel=1.2", "-dNoOutputFonts",
         "-dAutoRotatePages=/None", "-sColorConversionStrategy=LeaveColorUnchanged",
         inks ? "-sProcessColorModel=DeviceCMYK" : "-sProcessColorModel=DeviceRGB",
         kept == Kept::ProcessInks ? "-dPreserveSeparation=false" : "-dPreserveSeparation=true",
         kept == Kept::Mixtures ? "-dPreserveDeviceN=true" : "-dPreserveDeviceN=false",
         FormatA("-dMaxShadingBitmapSize=%d", int(GetMostOfShadingPicture(program))),
         "-dTransferFunctionInfo=/Apply", "-dCompressPages=false", "-dCompressStreams=false",
         "-dMaxInlineImageSize=0", "-dEncodeColorImages=false", "-dEncodeGrayImages=false",
         "-dEncodeMonoImages=false", "-dPassThroughJPEGImages=false", "-dPassThroughJPXImages=false"},
        {"-c", "(Tovix.Over\n) print"}, report);
}

// A page in the forms that Ghostscript writes: "P6", or "P7" with four inks
struct Raster {
    Kernel::CPtr<Kernel::RefRawData> file;
    CSize                            size;
    size_t                           rowBytes = 0;
    Bytes                            rows;    // none: it failed
    std::string                      failure; // to run at all
};

Raster RunRasteriser(Bytes program, const Colours& colours, Arguments options) {
    const bool inks = colours.inks;
    options.insert(options.end(), {inks ? "-sDEVICE=pamcmyk32" : "-sDEVICE=ppmraw", "-dTextAlphaBits=4",
                                   "-dGraphicsAlphaBits=4"});
    Report report;
    Raster page{RunGhostscript(program, startupOfPage, colours, options,
                               {"-c", "showpage"}, // many EPS files have none
                               &report)};
    page.failure = report.failure;
    if (!page.file)
        return page;

    const std::string_view head(reinterpret_cast<const char*>(page.file->GetData()),
                                std::min<size_t>(page.file->GetSize(), 512));
    const std::string_view last = inks ? "ENDHDR\n" : "\n255\n";
    const size_t           end  = head.find(last);
    if (end == head.npos)
        return page;
    std::vector<int> numbers;
    for (const CString& line : Tokenize(FromUtf8(head.substr(0, end)), u"\n"))
        for (const CString& word : line.starts_with(u'#') ? CStringArray() : Tokenize(line, u" "))
            if (const int number = TCParseStringList(word).GetNextLong(); number > 0)
                numbers.push_back(number);
    if (numbers.size() < 2 || int64_t(numbers[0]) * numbers[1] > TovixIMG::Codec::GetDrawnPixelLimit())
        return page;

    page.size        = {numbers[0], numbers[1]};
    page.rowBytes    = size_t(page.size.cx) * (inks ? 4 : 3);
    const Bytes rest = page.file->GetBytes().subspan(end + last.size());
    if (rest.size() >= page.rowBytes * page.size.cy)
        page.rows = rest;
    return page;
}

// Answers what kept Ghostscript from it.
std::string SendAsPicture(Bytes program, const T2DDblRect& page, const DeviceLink& device) {
    constexpr double unitsPerInch = 72 * unitsPerPoint, mostPixels = 1 << 26;
    const double     allowed = std::min(mostPixels, 0.9 * double(TovixIMG::Codec::GetDrawnPixelLimit()));
    const double     area    = (page.right - page.left) * (page.bottom - page.top);
    const int        dpi     = std::max(
                   1, ToInt(std::min<double>(device.GetResolution(), unitsPerInch * std::sqrt(allowed / area))));

    const Raster raster =
        RunRasteriser(program, {device.IsInks(), device.GetSpaces()}, {"-dEPSCrop", FormatA("-r%d", dpi)});
    if (raster.rows.empty())
        return raster.failure;
    const CRect box = page.Round();
    PSDVIMGS    image{raster.size.cx,
                   raster.size.cy,
                   {{box.left, box.bottom}, box.BottomRight(), box.TopLeft()},
                   8,
                   device.IsInks() ? 4 : 3};
    device.Send(ImageStart, image);
    for (int y = 0; y < raster.size.cy; ++y)
        device.Send(ImageRow, PSDVIMGR{raster.rows.subspan(y * raster.rowBytes, raster.rowBytes)});
    device.Send(ImageEnd);
    return {};
}

// False: no drawing can be made while so much is kept, so it must be sent with less.
bool SendPage(Bytes program, DeviceLink& device, Kept kept, Report& report) {
    const Colours colours{device.IsInks(), device.GetSpaces()};
    const auto    pdf = MakePlainPdf(program, colours, kept, &report);
    if (!pdf)
        return kept == Kept::ProcessInks;
    const std::string chart = kept == Kept::ProcessInks ? "" : MakeTintChart(pdf->GetBytes());
    SpotColours       spots;
    if (!chart.empty())
        if (const auto plain = MakePlainPdf({reinterpret_cast<const BYTE*>(chart.data()), chart.size()},
                                            colours, Kept::ProcessInks))
            spots = ReadTintChart(pdf->GetBytes(), plain->GetBytes(), colours.inks, colours.spaces);
    for (const auto& [space, inks] : spots)
        for (const InkTints& tints : inks)
            if (tints.colours[0].ink)
                report.spotColours.insert(MakePrintable(tints.ink.name));
    T2DDblRect page;
    if (ReadPage(pdf->GetBytes(), device, page, spots) || page.IsEmpty())
        return true;
    device.StartPage();
    if (!chart.empty() || kept == Kept::Mixtures)
        return false;
    report.failure = SendAsPicture(program, page, device);
    return true;
}

void TellFailure(const std::string& failure) { TCTraceError("A PostScript file is not drawn: " + failure); }

} // namespace

int SetTimeLimit(int seconds) { return timeLimit.exchange(seconds); }

Bytes FindProgram(Bytes bytes) {
    constexpr size_t reach = 128;
    const size_t     start =
        std::string_view(reinterpret_cast<const char*>(bytes.data()), std::min(bytes.size(), reach + 1))
            .find("%!");
    return start == std::string_view::npos ? Bytes() : bytes.subspan(start);
}

void Interpret(Bytes given, stPS_CONFIG& config) {
    const ReadRequest request; // all attempts share a time
    const Bytes       program = FindProgram(given);
    DeviceLink        device(config);
    device.StartPage();
    Report                report;
    std::set<std::string> lost;
    const auto            isSent = [&](Kept kept) {
        const bool sent = SendPage(program, device, kept, report);
        if (!sent)
            lost.merge(report.spotColours);
        else
            std::erase_if(lost, [&](const std::string& ink) { return report.spotColours.contains(ink); });
        return sent;
    };
    const std::string_view text(reinterpret_cast<const char*>(program.data()), program.size());
    const auto             hasAny = [&](std::initializer_list<std::string_view> words) {
        return std::ranges::any_of(words,
                                               [&](std::string_view word) { return text.find(word) != text.npos; });
    };
    // Palettes of inks, their calibrated looks, and the mode of overprinting exist at the higher level only.
    const bool namesInks = hasAny({"Separation", "customcolor", "separationgray", "separationimage"});
    const bool isMixed =
        hasAny({"DeviceN", "setoverprintmode"}) || (namesInks && hasAny({"Indexed", "CIEBased"}));
    if (!program.empty() && !(isMixed && isSent(Kept::Mixtures)) && !(namesInks && isSent(Kept::SpotColours)))
        isSent(Kept::ProcessInks);
    device.Send(Close);
    for (const std::string& ink : lost)
        TCTraceError(FormatA("%s prints in process inks", ink));
    for (const std::string& ink : report.mixedInks)
        TCTraceError(
            FormatA("Some gradients in %s, or what mixes it with other inks, print in process inks", ink));
    if (!report.failure.empty())
        TellFailure(report.failure);
    else if (!report.error.empty() && !config.isCut)
        TCTraceError("A PostScript file is drawn only up to an error in it: " + report.error);
    else if (!report.error.empty() || EndsEarly(text, report.output, config.isCut))
        TCTraceError(ReadRequest::GetSubject("A PostScript file") +
                     " ends before its page does, and is drawn as far as it goes");
}

HBITMAP Rasterise(Bytes given, CSize size, const PSDVSPACES& spaces) {
    const Bytes program = FindProgram(given);
    if (program.empty() || std::min(size.cx, size.cy) < 1 ||
        int64_t(size.cx) * size.cy > TovixIMG::Codec::GetDrawnPixelLimit())
        return nullptr;
    const Raster raster =
        RunRasteriser(program, {false, spaces}, {"-dFitPage", FormatA("-g%dx%d", size.cx, size.cy)});
    if (!raster.failure.empty())
        TellFailure(raster.failure);
    const HBITMAP pixels = raster.rows.empty()
                               ? nullptr
                               : TovixPixels::PixelStore::Make(raster.size.cx, raster.size.cy,
                                                               TovixPixels::Layout::Rgb24, false, {}, 1);
    if (pixels)
        std::memcpy(pixels->bits, raster.rows.data(), raster.rowBytes * raster.size.cy);
    return pixels;
}

} // namespace TovixPostScript
