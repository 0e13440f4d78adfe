/*
 * Builds a Flash movie in memory from single calls and writes it to disk. Init creates the Work
 * that holds the movie, and Open() hands it out until Finish has run; outside that span most calls
 * do nothing or return -1. AddShape, AddSprite and AddButton return an ID and make the new object
 * current, and the calls with a SHAPE_, SPRITE_ or BUTTON_ prefix then change that object. Placing
 * an ID on a timeline makes that placement current for the PLACE_ calls. SaveToFile ends the movie
 * through EndMovie and Finish, which turn the drafts into characters and the characters into
 * bytes.
 */
#include "src/movies/SWFScoutExporter.h"

#include "platform/base/Verify.h"
#include "platform/codecs/Libraries.h"
#include "platform/common/Bands.h"
#include "platform/objects/File.h"
#include "platform/swf/Compiler.h"
#include "platform/swf/Drafts.h"
#include "platform/swf/Import.h"
#include "platform/swf/Pixels.h"
#include "platform/swf/Reader.h"
#include "platform/swf/Sound.h"
#include "platform/swf/Video.h"
#include "platform/swf/Writer.h"
#include "src/bitmaps/Bitmap.h"
#include "src/lines/LineStyle.h"
#include "src/pixelops/BlendMode.h"

#include <deque>

namespace TovixGDI {

namespace {

// A script's ID is this number plus its index in Work::compiled, so the first is 1 << 30 and
// UseScript can tell scripts from characters by size alone.
constexpr int    FirstScript = 1 << 30; // scripts take no character numbers
constexpr double UsualRate   = 12;

// Values outside 0 to 255 are clamped. Without hasAlpha the alpha argument is ignored and the
// colour is opaque.
TovixSWF::Colour MakeColour(int red, int green, int blue, bool hasAlpha = false, int alpha = 0) {
    return {Clamp<BYTE>(red), Clamp<BYTE>(green), Clamp<BYTE>(blue), Clamp<BYTE>(hasAlpha ? alpha : 255)};
}

// Gives the lowest movie version that an event needs. It compares enum values, so it depends on
// their order: those from ClipDragOver on need 6, except ClipData, which needs 5, and
// ClipConstruct, which needs 7.
int GetVersionOfEvent(int event) {
    return event == TovixSWF::ClipConstruct                                 ? 7
           : event >= TovixSWF::ClipDragOver && event != TovixSWF::ClipData ? 6
                                                                            : 5;
}

// None: movies lack it.
std::optional<TovixSWF::Blend> ToMovieBlend(int mode) {
    using enum TovixSWF::Blend;
    constexpr std::pair<Fill::BlendMode, TovixSWF::Blend> known[] = {
        {Fill::Normal, Plain},    {Fill::Multiply, Multiply},  {Fill::Screen, Screen},
        {Fill::Lighten, Lighten}, {Fill::Darken, Darken},      {Fill::Difference, Difference},
        {Fill::Overlay, Overlay}, {Fill::HardLight, HardLight}};
    const auto found = std::ranges::find(known, mode, &std::pair<Fill::BlendMode, TovixSWF::Blend>::first);
    return found == std::end(known) ? std::nullopt : std::optional(found->second);
}

// read(bytes) of the file; a failure is logged.
template <class Read>
auto ReadLogged(const CString& file, const char* kind, Read read) {
    // read must return an optional. A file that cannot be loaded and one that cannot be understood
    // both end as an empty result with the same message.
    const std::optional<TovixSWF::Bytes> bytes  = TovixSWF::LoadBytes(file);
    auto                                 result = bytes ? read(*bytes) : std::nullopt;
    if (!result)
        TCTraceError(FormatA("%s cannot be put into a movie as %s", ToUtf8(file), kind));
    return result;
}

} // namespace

// Kept as drafts until the movie ends, for callers add images, sounds and scripts while a shape or a
// placement is still current.
struct CSWFScoutExporter::Work {
    // A placement is found again through its timeline and position, so that PLACE_ calls can still
    // change it after others have been added. The parts of the matrix are kept apart because
    // scale, skew, rotation and translation arrive in separate calls.
    struct Placement {
        TovixSWF::TimelineDraft*          timeline;
        TovixSWF::TimelineDraft::Position position;
        TovixSWF::MatrixParts             matrix;
    };

    struct Picture {
        TovixSWF::Pixels pixels;
        int              quality;
    };

    struct VideoFacts {
        CSize  size;
        int    frames = 0;
        double rate   = UsualRate;
    };

    // Characters, shapes, sprites and pictures draw on this one counter, so their IDs cannot clash
    // when Finish gathers them in movie.characters.
    int  NewId() { return lastObject = nextId++; }
    // The version only goes up, so Need(0) changes nothing.
    void Need(int version) { leastVersion = std::max(leastVersion, version); }

    template <class Kind>
    int Add(Kind character) {
        movie.characters.emplace(NewId(), std::move(character));
        return lastObject;
    }

    // Returns the index that PLACE_Index takes, or -1.
    int                    Put(TovixSWF::TimelineDraft*, int id, int depth);
    const TovixSWF::Bytes* UseScript(int id); // null: none, or an empty one
    void                   AddButtonScript(int event, int key, int script);
    void                   Finish();

    TovixSWF::Movie                        movie;
    TovixSWF::TimelineDraft                main;
    std::map<int, TovixSWF::ShapeDraft>    shapes;
    std::map<int, TovixSWF::TimelineDraft> sprites;
    std::map<int, Picture>                 pictures;
    // A deque, because adding at its end leaves the address of the current placement valid. A
    // vector could move its elements and leave the pointer dangling.
    std::deque<Placement>                  placements;
    std::vector<TovixSWF::CompiledScript>  compiled;
    std::unordered_map<CString, int>       sounds; // by path

    // The current ones
    TovixSWF::ShapeDraft*    shape     = nullptr;
    TovixSWF::TimelineDraft* sprite    = nullptr;
    TovixSWF::Button*        button    = nullptr;
    Placement*               placement = nullptr;
    VideoFacts               video;

    // nextId is the first number not yet given out, so an ID is valid as a character from 1 up to
    // nextId - 1. lastObject may also be the ID of a script.
    int              nextId = 1, lastObject = -1, leastVersion = 4;
    TovixSWF::Colour background{255, 255, 255};
    bool             transparent = false, gradientAlpha = true, ended = false;
    CString          log;

    // Filled by Finish. If it is still empty after that, the movie could not be written, and
    // EndMovie throws.
    std::optional<TovixSWF::Bytes> file;
};

int CSWFScoutExporter::Work::Put(TovixSWF::TimelineDraft* timeline, int id, int depth) {
    // Cleared before the checks, so that after a refused placement the PLACE_ calls do nothing and
    // do not alter the previous object.
    placement = nullptr;
    if (!timeline || id < 1 || id >= nextId || depth < 0)
        return -1;
    // Callers count depths from 0 and the timeline from 1, so depth 0 is stored as 1. The
    // saturated sum keeps the largest int from overflowing.
    placement = &placements.emplace_back(Placement{timeline, timeline->Put(id, SaturatedSum(depth, 1)), {}});
    return int(placements.size()) - 1;
}

const TovixSWF::Bytes* CSWFScoutExporter::Work::UseScript(int id) {
    // The first test must come before the subtraction, which would give a negative index for the
    // ID of a character or for -1.
    if (id < FirstScript || id - FirstScript >= std::ssize(compiled) ||
        compiled[id - FirstScript].code.empty())
        return nullptr;
    // The version goes up only when a script is used, so one that is compiled but attached to
    // nothing does not raise it.
    Need(compiled[id - FirstScript].version);
    return &compiled[id - FirstScript].code;
}

void CSWFScoutExporter::Work::AddButtonScript(int event, int key, int script) {
    // An event becomes one bit, so event 2 gives 4. One out of range gives no bits, and the script
    // is then added only if a key is given.
    const uint32_t events = event >= 0 && event < TovixSWF::ButtonEventCount ? 1u << event : 0;
    // The button and the trigger are tested before UseScript, so a script that is not attached
    // does not raise the version.
    if (const TovixSWF::Bytes* code = button && (events || key) ? UseScript(script) : nullptr)
        button->scripts.push_back({events, key & 127, *code});
}

void CSWFScoutExporter::Work::Finish() {
    // Set first: from here on Open() returns null, and later calls cannot change the drafts that
    // are moved away below.
    ended = true;
    std::vector<std::pair<TovixSWF::Character*, Picture*>> packing;
    // The entries in movie.characters are made here, on one thread. The parallel loop then only
    // assigns to its own entry and inserts nothing into a shared container.
    for (auto& [id, picture] : pictures)
        packing.emplace_back(&movie.characters[id], &picture);
    ParallelFor(int(packing.size()), [&](int i) {
        Picture& picture  = *packing[i].second;
        *packing[i].first = TovixSWF::Pack(std::move(picture.pixels), picture.quality);
    });

    for (auto& [id, draft] : shapes)
        movie.characters.emplace(id, std::move(draft).Finish());
    for (auto& [id, draft] : sprites)
        movie.characters.emplace(id, std::move(draft).Finish(true));
    movie.timeline = std::move(main).Finish(false);
    // The version asked for is a lower bound. A movie begun as version 4 that uses a feature
    // needing 6 is written as 6.
    movie.version  = std::max(movie.version, leastVersion);
    if (!transparent)
        movie.background = background;
    // The exchange hands the movie over and leaves an empty one, so its characters are not held
    // beside the finished bytes.
    file = TovixSWF::Write(std::exchange(movie, {}));
}

// Null before Init and after Finish. Methods that go through it need no other check of the movie's
// state.
CSWFScoutExporter::Work* CSWFScoutExporter::Open() const {
    return work && !work->ended ? work.get() : nullptr;
}

void CSWFScoutExporter::OnShape(auto change) {
    if (Open() && work->shape)
        change(*work->shape);
}

// The matrix is created at its first change, so a fill whose matrix is never set keeps none.
void CSWFScoutExporter::OnFillMatrix(auto change) {
    OnShape([&](TovixSWF::ShapeDraft& shape) {
        change(shape.fillMatrix ? *shape.fillMatrix : shape.fillMatrix.emplace());
    });
}

void CSWFScoutExporter::OnPlacement(auto change) {
    if (!Open() || !work->placement)
        return;
    // The place is looked up again at each call, and the matrix is joined from all its parts after
    // the change. So the parts can be set in any order, and setting one leaves the others as they
    // were.
    TovixSWF::Place& place = work->placement->timeline->At(work->placement->position);
    change(place, work->placement->matrix);
    place.matrix = work->placement->matrix.Join();
}

// ---- Without a movie

int CSWFScoutExporter::GetFLVDuration(const CString& file) {
    // A file whose name ends in swf is not opened and counts as lasting 0.
    if (MakeLower(file).ends_with(u"swf"))
        return 0;
    const auto video = ReadLogged(file, "a video", TovixSWF::ReadVideo);
    // The result is in milliseconds, with one packet to a frame: 36 packets at 12 frames per
    // second give 3000. A file that cannot be read gives 0.
    return video ? ToInt(double(video->packets.size()) / video->rate * 1000) : 0;
}

CSize CSWFScoutExporter::GetFLVSize(const CString& file) {
    const auto video = ReadLogged(file, "a video", TovixSWF::ReadVideo);
    // Callers get a usable size even when the video cannot be read.
    return video ? video->size : CSize(640, 480);
}

CString CSWFScoutExporter::TestActionScript(const CString& source) {
    return TovixSWF::Compile(source).messages;
}

void CSWFScoutExporter::ConvertSWF2SCR(const CString&, const CString&, const CString&, const CString&,
                                       const CString&) {
    TCTraceError("Movies cannot be made into screen savers on this system");
}

int CSWFScoutExporter::SpriteEventFromAppEvent(int event) {
    using namespace TovixSWF;
    // The index is the application's event number, so the order matters: 0 gives ClipPress and 10
    // gives ClipEnterFrame. Other numbers give -1, which the methods that attach scripts refuse.
    constexpr ClipEvent events[ClipEventCount] = {
        ClipPress,      ClipRelease,    ClipReleaseOutside, ClipRollOut,   ClipRollOver,
        ClipDragOver,   ClipDragOut,    ClipKeyPress,       ClipKeyUp,     ClipKeyDown,
        ClipEnterFrame, ClipMouseUp,    ClipMouseDown,      ClipMouseMove, ClipLoad,
        ClipUnload,     ClipInitialize, ClipConstruct,      ClipData};
    return TC_VERIFY(event >= 0 && event < ClipEventCount) ? events[event] : -1;
}

int CSWFScoutExporter::ButtonEventFromSpriteEvent(int event) {
    using namespace TovixSWF;
    // The position is the button event, which AddButtonScript turns into a bit: ClipPress stands
    // at 2. Events missing here have no counterpart on a button and give -1.
    constexpr int ofButton[ButtonEventCount] = {ClipRollOver, ClipRollOut, ClipPress,         ClipRelease,
                                                ClipDragOver, ClipDragOut, ClipReleaseOutside};
    const int*    found                      = std::ranges::find(ofButton, event);
    return found == std::end(ofButton) ? -1 : int(found - ofButton);
}

// ---- The movie

bool CSWFScoutExporter::Init() {
    // A second call keeps the movie that has been begun, and also one that has ended.
    if (!work)
        work = std::make_shared<Work>();
    return true;
}

CSWFExporter* CSWFScoutExporter::CreateSubExporter() { return new CSWFScoutExporter; }

void CSWFScoutExporter::BeginMovie(int left, int top, int right, int bottom, int, float rate,
                                   SWFVersion version) {
    if (!Open())
        return;
    work->movie.stage   = {left, top, right, bottom};
    work->movie.rate    = rate;
    // Version 4 is kept, and anything else below 6 becomes 6. SHAPE_KeepPixels and HasBlendMode
    // read this value, so BeginMovie has to come before them.
    work->movie.version = version == SWFVersion4 ? 4 : std::max(version, 6);
}

void CSWFScoutExporter::BackgroundMode(bool transparent) {
    if (Open())
        work->transparent = transparent;
}

void CSWFScoutExporter::SetBackgroundColor(int red, int green, int blue) {
    if (Open())
        work->background = MakeColour(red, green, blue);
}

void CSWFScoutExporter::Compressed(bool compressed) {
    if (Open())
        work->movie.compressed = compressed;
}

void CSWFScoutExporter::EndMovie() {
    // Finish runs once. A later call only checks the result, and throws again if there is none.
    if (Open())
        work->Finish();
    if (work && !work->file) {
        TCTraceError("The movie has more characters, frames or depths than its format can count");
        throw CFileException(CFileException::genericException);
    }
}

void CSWFScoutExporter::SaveToFile(const CString& path) {
    if (!work) {
        TCTraceError("A movie is not written: its writer was not initialised");
        throw CFileException(CFileException::genericException);
    }
    // The movie is finished before the file is opened, so a failure here does not empty an
    // existing file of that name. The bytes are kept, and the movie can be saved again under
    // another name.
    EndMovie();
    CFile file(path, CFile::modeCreate | CFile::modeWrite);
    file.Write(work->file->data(), work->file->size());
    file.Close();
}

// These two read the Work directly and not through Open(), so they still answer after the movie
// has ended.
int CSWFScoutExporter::MinVersionSupported() { return work ? work->leastVersion : -1; }
int CSWFScoutExporter::CurrentObjectID() { return work ? work->lastObject : -1; }

void CSWFScoutExporter::ExportAssets(const CString& name, int id) {
    if (!Open() || id < 1 || id >= work->nextId)
        return;
    // A name that is exported twice refers to the later ID.
    work->movie.exports[ToUtf8(name)] = id;
    work->Need(5);
}

// ---- Shapes

int CSWFScoutExporter::AddShape() {
    if (!Open())
        return -1;
    // IDs only rise, so the end of the map is the right hint. Map nodes do not move, which keeps
    // the pointer valid while more shapes are added.
    work->shape = &work->shapes.try_emplace(work->shapes.end(), work->NewId())->second;
    return work->lastObject;
}

void CSWFScoutExporter::SHAPE_MoveTo(int x, int y) {
    OnShape([&](auto& shape) { shape.MoveTo({x, y}); });
}

void CSWFScoutExporter::SHAPE_LineTo(int x, int y) {
    OnShape([&](auto& shape) { shape.LineTo({x, y}); });
}

void CSWFScoutExporter::SHAPE_CubicBesier(int x0, int y0, int x1, int y1, int x2, int y2, int x3, int y3) {
    OnShape([&](TovixSWF::ShapeDraft& shape) { shape.CubicTo({{x0, y0}, {x1, y1}, {x2, y2}, {x3, y3}}); });
}

void CSWFScoutExporter::SHAPE_Rectangle(int left, int top, int right, int bottom) {
    SHAPE_MoveTo(left, top);
    // The last corner is the first again, which closes the outline.
    for (const CPoint corner :
         {CPoint(right, top), CPoint(right, bottom), CPoint(left, bottom), CPoint(left, top)})
        SHAPE_LineTo(corner.x, corner.y);
}

void CSWFScoutExporter::SHAPE_SetBounds(int left, int top, int right, int bottom) {
    OnShape([&](auto& shape) { shape.bounds = CRect(left, top, right, bottom); });
}

void CSWFScoutExporter::SHAPE_SetSolidColor(int red, int green, int blue, bool hasAlpha, int alpha) {
    OnShape(
        [&](auto& shape) { shape.fill.emplace().colour = MakeColour(red, green, blue, hasAlpha, alpha); });
}

void CSWFScoutExporter::SHAPE_SetImageFill(int image, int mode) {
    OnShape([&](TovixSWF::ShapeDraft& shape) {
        const auto picture = work->pictures.find(image);
        // An unknown picture leaves the former fill in place.
        if (picture == work->pictures.end())
            return;
        TovixSWF::Fill& fill = shape.fill.emplace();
        fill.kind            = TovixSWF::Fill::Picture;
        fill.bitmap          = image;
        // Mode 1 shows the picture once and any other mode repeats it. Only a picture shown once
        // passes its size on to the shape.
        fill.tiled           = mode != 1;
        shape.pictureSize    = fill.tiled ? CSize() : picture->second.pixels.size;
    });
}

void CSWFScoutExporter::SHAPE_KeepPixels() {
    OnShape([&](TovixSWF::ShapeDraft& shape) {
        // Smoothing is turned off only when version 8 or later was asked for. Call this after the
        // fill is set, because setting a fill starts a new one.
        if (shape.fill)
            shape.fill->smooth = work->movie.version < 8;
    });
}

void CSWFScoutExporter::SHAPE_BeginLinearGradient(bool hasAlpha) {
    OnShape([&](auto& shape) {
        shape.fill.emplace().kind = TovixSWF::Fill::Linear;
        // Remembered for the stops that follow: without it their alpha is ignored.
        work->gradientAlpha       = hasAlpha;
    });
}

void CSWFScoutExporter::SHAPE_AddLinearGradientColor(int red, int green, int blue, int alpha, int ratio) {
    OnShape([&](TovixSWF::ShapeDraft& shape) {
        // A stop is dropped when the current fill is not a linear gradient or already has 15
        // stops.
        if (!shape.fill || shape.fill->kind != TovixSWF::Fill::Linear ||
            !TC_VERIFY(shape.fill->stops.size() < 15))
            return;
        std::vector<TovixSWF::Stop>& stops = shape.fill->stops;
        const TovixSWF::Stop         stop{Clamp<BYTE>(ratio),
                                  MakeColour(red, green, blue, work->gradientAlpha, alpha)};
        // Stops are kept in order of ratio, whatever order they come in. An equal ratio goes
        // behind those already there: with 0, 128 and 255 present, another 128 becomes the third,
        // so two colours can meet at a sharp edge.
        stops.insert(std::ranges::upper_bound(stops, stop.ratio, {}, &TovixSWF::Stop::ratio), stop);
        // The ninth stop is the first to need version 8.
        work->Need(stops.size() > 8 ? 8 : 0);
    });
}

void CSWFScoutExporter::SHAPE_EndLinearGradient(float degrees) {
    OnShape([&](auto& shape) { shape.gradientTurn = degrees; });
}

void CSWFScoutExporter::SHAPE_AddLineStyle(int red, int green, int blue, bool hasAlpha, int alpha,
                                           int width) {
    OnShape([&](auto& shape) {
        // A new line style replaces the whole line, including its caps and joins, so
        // SHAPE_SetLineForm has to come after this. Widths stop at 65535.
        shape.line = TovixSWF::Line{Clamp<uint16_t>(width), MakeColour(red, green, blue, hasAlpha, alpha)};
    });
}

void CSWFScoutExporter::SHAPE_SetLineForm(int cap, int join, float miterLimit) {
    OnShape([&](TovixSWF::ShapeDraft& shape) {
        if (!shape.line)
            return;
        // Any other cap or join becomes round.
        shape.line->cap   = cap == CLineStyle::Flat       ? TovixSWF::Line::NoCap
                            : cap == CLineStyle::Extended ? TovixSWF::Line::SquareCap
                                                          : TovixSWF::Line::RoundCap;
        shape.line->join  = join == CLineStyle::Join_Direct    ? TovixSWF::Line::MitreJoin
                            : join == CLineStyle::Join_Beveled ? TovixSWF::Line::BevelJoin
                                                               : TovixSWF::Line::RoundJoin;
        shape.line->mitre = miterLimit;
    });
}

void CSWFScoutExporter::MATRIX_SetScale(float x, float y) {
    OnFillMatrix([&](auto& matrix) { matrix.scaleX = x, matrix.scaleY = y; });
}

void CSWFScoutExporter::MATRIX_SetSkew(float x, float y) {
    OnFillMatrix([&](auto& matrix) { matrix.skewX = x, matrix.skewY = y; });
}

void CSWFScoutExporter::MATRIX_SetRotate(float degrees) {
    OnFillMatrix([&](auto& matrix) { matrix.degrees = degrees; });
}

void CSWFScoutExporter::MATRIX_SetTranslate(int x, int y) {
    OnFillMatrix([&](auto& matrix) { matrix.move = {x, y}; });
}

// ---- Files

template <class Read>
int CSWFScoutExporter::AddImage(DWORD checksum, int quality, Read read) {
    // The checksum alone decides whether a picture is known. A known one is returned without being
    // read again, and it keeps the quality of its first call.
    if (const auto known = images.find(checksum); known != images.end())
        return known->second;
    std::optional<TovixSWF::Pixels> pixels = Open() ? read() : std::nullopt;
    // Failures are not remembered, so a later call with the same checksum tries again.
    if (!pixels || pixels->bgra.empty() || !TC_VERIFY(std::max(pixels->size.cx, pixels->size.cy) <= 65535))
        return -1;
    work->pictures[work->NewId()] = {std::move(*pixels), quality};
    return images[checksum]       = work->lastObject;
}

int CSWFScoutExporter::AddImage(const CBitmap& bitmap, DWORD checksum, int setting) {
    return AddImage(checksum, setting,
                    [&] { return std::optional(TovixSWF::ReadPixels(TovixIMG::PictureOf(bitmap))); });
}

int CSWFScoutExporter::AddImageFromFilename(const CString& file, DWORD checksum, int setting) {
    const auto decode = [](const TovixSWF::Bytes& bytes) -> std::optional<TovixSWF::Pixels> {
        const TovixIMG::Codec* const codec   = TovixIMG::Codec::Recognise(bytes);
        const auto                   picture = codec ? codec->Decode(bytes) : std::nullopt;
        if (!picture)
            return {};
        TovixSWF::Pixels pixels = TovixSWF::ReadPixels(*picture);
        // Done only for pictures decoded from files; the pixels of a CBitmap are stored as
        // ReadPixels gives them.
        TovixSWF::Unpremultiply(pixels);
        return pixels;
    };
    return AddImage(checksum, setting, [&] { return ReadLogged(file, "an image", decode); });
}

int CSWFScoutExporter::AddExternalSWF(const CString& file) {
    // The lambda uses work only when it is called, which happens after Open() has found a movie.
    const auto import = [&](const TovixSWF::Bytes& bytes) { return TovixSWF::Import(bytes, work->nextId); };
    auto       movie  = Open() ? ReadLogged(file, "a movie", import) : std::nullopt;
    if (!movie)
        return -1;
    // The version of the imported movie becomes a lower bound for this one.
    work->Need(movie->version);
    return work->Add(std::move(*movie));
}

int CSWFScoutExporter::AddSoundFromFileName(const CString& file) {
    if (!Open())
        return -1;
    // A file is read once per path. Its ID becomes the last object again, so CurrentObjectID
    // answers the same as after the first call.
    if (const auto known = work->sounds.find(file); known != work->sounds.end())
        return work->lastObject = known->second;
    auto sound = ReadLogged(file, "a sound", TovixSWF::ReadSound);
    return sound ? work->sounds[file] = work->Add(std::move(*sound)) : -1;
}

int CSWFScoutExporter::AddVideoFromFileName(const CString& file) {
    if (!Open())
        return -1;
    auto video = ReadLogged(file, "a video", TovixSWF::ReadVideo);
    // The facts are copied before the video is moved into the movie below. After a failure they
    // return to no frames at the usual rate, so the VIDEO_ methods do not describe an earlier
    // file.
    work->video =
        video ? Work::VideoFacts{video->size, int(video->packets.size()), video->rate} : Work::VideoFacts();
    if (!video)
        return -1;
    if (video->isCut)
        TCTraceError(FormatA("%s is cut off, and the movie gets only its first %d frames", ToUtf8(file),
                             int(video->packets.size())));
    // Codecs from 4 on need version 8, codec 3 needs 7 and the others 6.
    work->Need(video->codec >= 4 ? 8 : video->codec == 3 ? 7 : 6);
    return work->Add(std::move(*video));
}

int    CSWFScoutExporter::VIDEO_FrameCount() { return work ? work->video.frames : -1; }
double CSWFScoutExporter::VIDEO_FramesPerSecond() { return work ? work->video.rate : UsualRate; }
int    CSWFScoutExporter::VIDEO_Width() { return work ? work->video.size.cx : -1; }
int    CSWFScoutExporter::VIDEO_Height() { return work ? work->video.size.cy : -1; }

// ---- Timelines

int CSWFScoutExporter::PlaceShape(int id, int depth) {
    return Open() ? work->Put(&work->main, id, depth) : -1;
}
// The qualified name calls this class's own PlaceShape directly, even if a derived class overrides
// it.
int CSWFScoutExporter::PlaceSprite(int id, int depth) { return CSWFScoutExporter::PlaceShape(id, depth); }
int CSWFScoutExporter::PlaceButton(int id, int depth) { return CSWFScoutExporter::PlaceShape(id, depth); }
int CSWFScoutExporter::PlaceVideo(int id, int depth) { return CSWFScoutExporter::PlaceShape(id, depth); }
// Takes off the 1 that Put adds, so the answer counts depths as callers do.
int CSWFScoutExporter::CurrentMaxDepth() { return Open() ? work->main.GetMostDepth() - 1 : -1; }

void CSWFScoutExporter::RemoveObject(int depth) {
    if (Open())
        work->main.Take(SaturatedSum(depth, 1));
}

void CSWFScoutExporter::StartSound(int sound) {
    // An ID that is not a sound of this movie is ignored.
    if (Open() && work->movie.Find<TovixSWF::Sound>(sound))
        work->main.GetOpenFrame().sounds.push_back(sound);
}

void CSWFScoutExporter::SetFrameActions(int script) {
    // Scripts add up: a second one for the same frame runs beside the first and does not replace
    // it.
    if (const TovixSWF::Bytes* code = Open() ? work->UseScript(script) : nullptr)
        work->main.GetOpenFrame().scripts.push_back(*code);
}

void CSWFScoutExporter::ShowFrame(int count) {
    if (Open())
        work->main.ShowFrames(count);
}

int CSWFScoutExporter::AddSprite() {
    if (!Open())
        return -1;
    work->sprite = &work->sprites[work->NewId()];
    return work->lastObject;
}

void CSWFScoutExporter::SPRITE_Index(int id) {
    // An unknown ID leaves no current sprite, and the SPRITE_ calls then do nothing or return -1.
    // The lookup with contains keeps the brackets from creating an empty sprite.
    if (Open())
        work->sprite = work->sprites.contains(id) ? &work->sprites[id] : nullptr;
}

int CSWFScoutExporter::SPRITE_PlaceShape(int id, int depth) {
    return Open() ? work->Put(work->sprite, id, depth) : -1;
}
int CSWFScoutExporter::SPRITE_PlaceSprite(int id, int depth) {
    return CSWFScoutExporter::SPRITE_PlaceShape(id, depth);
}
int CSWFScoutExporter::SPRITE_PlaceButton(int id, int depth) {
    return CSWFScoutExporter::SPRITE_PlaceShape(id, depth);
}
int CSWFScoutExporter::SPRITE_PlaceVideo(int id, int depth) {
    return CSWFScoutExporter::SPRITE_PlaceShape(id, depth);
}
int CSWFScoutExporter::SPRITE_CurrentMaxDepth() {
    return Open() && work->sprite ? work->sprite->GetMostDepth() - 1 : -1;
}

void CSWFScoutExporter::SPRITE_ShowFrame(int count) {
    if (Open() && work->sprite)
        work->sprite->ShowFrames(count);
}

// ---- The current placement

void CSWFScoutExporter::PLACE_Index(int index) {
    // The cast turns a negative index into a huge one, so the -1 of a failed placement selects
    // nothing.
    if (Open())
        work->placement = size_t(index) < work->placements.size() ? &work->placements[index] : nullptr;
}

void CSWFScoutExporter::PLACE_Name(const CString& name) {
    if (!name.empty())
        OnPlacement([&](auto& place, auto&) { place.name = ToUtf8(name); });
}

void CSWFScoutExporter::PLACE_ClipDepth(int depth) {
    // Shifted by 1 as in Put, so that both depths count alike.
    OnPlacement([&](auto& place, auto&) { place.clipDepth = SaturatedSum(depth, 1); });
}

bool CSWFScoutExporter::PLACE_SetBlendMode(int mode) {
    // False means that the movie cannot hold the mode, and the caller has to draw the effect in
    // another way. True does not tell whether a placement was current.
    if (!HasBlendMode(mode))
        return false;
    OnPlacement([&](auto& place, auto&) { place.blend = ToMovieBlend(mode); });
    return true;
}

bool CSWFScoutExporter::HasBlendMode(int mode) {
    // Here the version asked for decides. Unlike other features, a blend mode does not raise it.
    return Open() && work->movie.version >= 8 && ToMovieBlend(mode);
}

// A used depth is always cleared first, since players ignore a placement onto one.
void CSWFScoutExporter::PLACE_AutoRemoveDepth(bool) {}

// The alpha is an offset to that of something opaque. What is half transparent goes half as far, so that all
// of an object fades out at the same time.
void CSWFScoutExporter::PLACE_TransformColor(int, int red, int green, int blue, bool hasAlpha, int alpha) {
    OnPlacement([&](TovixSWF::Place& place, auto&) {
        TovixSWF::ColourTransform& colours = place.colours.emplace();
        colours.add                        = {red, green, blue, 0};
        // An alpha of 0 gives 256, which leaves the object as it is, and -255 gives 0, which hides
        // it. An alpha of -51 leaves 204 of 255, or about 205 of 256.
        colours.multiply[3]                = MulDiv(256, 255 + (hasAlpha ? alpha : 0), 255);
    });
}

void CSWFScoutExporter::PLACE_SetScale(float x, float y) {
    OnPlacement([&](auto&, auto& matrix) { matrix.scaleX = x, matrix.scaleY = y; });
}

void CSWFScoutExporter::PLACE_SetSkew(float x, float y) {
    OnPlacement([&](auto&, auto& matrix) { matrix.skewX = x, matrix.skewY = y; });
}

void CSWFScoutExporter::PLACE_SetRotate(float degrees) {
    OnPlacement([&](auto&, auto& matrix) { matrix.degrees = degrees; });
}

void CSWFScoutExporter::PLACE_SetTranslate(int x, int y) {
    OnPlacement([&](auto&, auto& matrix) { matrix.move = {x, y}; });
}

void CSWFScoutExporter::PLACE_SetScriptForEvent(int script, int event, int key) {
    OnPlacement([&](TovixSWF::Place& place, auto&) {
        if (const TovixSWF::Bytes* code =
                event >= 0 && event < TovixSWF::ClipEventCount ? work->UseScript(script) : nullptr) {
            place.scripts.push_back({1u << event, key, *code});
            // UseScript has asked for the version that the code needs; the event may need a higher
            // one.
            work->Need(GetVersionOfEvent(event));
        }
    });
}

void CSWFScoutExporter::PLACE_CompileEvent(const CString& source, int event, int key) {
    // Source that compiles to nothing adds no handler, because UseScript returns null for empty
    // code.
    PLACE_SetScriptForEvent(SCRIPT_AddAndCompile(source), event, key);
}

// ---- Buttons

int CSWFScoutExporter::AddButton() {
    if (!Open())
        return -1;
    // The button is looked up after it is added, so that the pointer refers to the one stored in
    // the movie and not to the temporary.
    work->button = work->movie.Find<TovixSWF::Button>(work->Add(TovixSWF::Button()));
    return work->lastObject;
}

void CSWFScoutExporter::BUTTON_AddShape(int id, int state) {
    // The state becomes a bit, so state 2 gives 4, and parts are numbered from 1 in the order in
    // which they are added. An object shown in two states is added twice.
    if (Open() && work->button && id >= 1 && id < work->nextId && state >= 0 && state <= 3)
        work->button->parts.push_back({1 << state, id, int(work->button->parts.size()) + 1, {}, {}});
}

void CSWFScoutExporter::BUTTON_AddSprite(int id, int state) { CSWFScoutExporter::BUTTON_AddShape(id, state); }

void CSWFScoutExporter::BUTTON_SetScriptOnEvent(int event, int script) {
    // With key 0 the event must be a valid button event, or nothing is added.
    if (Open())
        work->AddButtonScript(event, 0, script);
}

void CSWFScoutExporter::BUTTON_CompileEvent(const CString& source, int event, int key) {
    if (Open())
        work->AddButtonScript(event, key, SCRIPT_AddAndCompile(source));
}

// ---- Scripts

int CSWFScoutExporter::AddScript() {
    if (!Open())
        return -1;
    work->compiled.emplace_back();
    // Scripts do not go through NewId, so they use up no character number, but they do become the
    // last object.
    return work->lastObject = FirstScript + int(work->compiled.size()) - 1;
}

void CSWFScoutExporter::SCRIPT_Compile(const CString& source) {
    if (!Open() || work->compiled.empty())
        return;
    // This compiles into the script added last, whatever ID the caller has in mind. A second call
    // replaces the code of the first.
    work->compiled.back() = TovixSWF::Compile(source);
    work->log             = work->compiled.back().messages;
    if (!work->log.empty())
        TCTraceError("A script was left out of the movie: " + ToUtf8(work->log));
}

int CSWFScoutExporter::SCRIPT_AddAndCompile(const CString& source) {
    if (const auto known = scripts.find(source); known != scripts.end()) {
        // The log is set to the messages of this source, as if it had just been compiled. Source
        // that failed is remembered too, so its error is traced only once.
        work->log = work->compiled[known->second - FirstScript].messages;
        return known->second;
    }
    if (!Open())
        return -1;
    // AddScript must come directly before SCRIPT_Compile, which fills the newest entry.
    const int id = scripts[source] = AddScript();
    SCRIPT_Compile(source);
    return id;
}

CString CSWFScoutExporter::ASCompilerLog() { return work ? work->log : CString(); }

} // namespace TovixGDI
