/*
 * Notes each drawing request that reaches the render context, with the state of pen and brush at
 * that moment, and passes fills on to the recording device. Other requests stop at the note,
 * except metafiles, which go to the registered player. The rest helps tests to count reported
 * mistakes, measure polygons and read archives back.
 */
#include "tests/support/Recorder.h"

#include "platform/base/Host.h"
#include "src/colour/GDIArchive.h"

namespace test {

Recorder::Recorder(RC_ColourOrder order) : CRenderContext(order) { Open(); }

// The calls noted so far stay, but the shapes are kept by the device and so start afresh with the
// new one.
void Recorder::Open() {
    Create(std::make_unique<RecordingDevice>());
    SetDeviceClipRect({0, 0, 1000, 1000});
    Init();
}

std::vector<std::string> Recorder::Kinds() const {
    std::vector<std::string> kinds;
    for (const Call& call : calls)
        kinds.push_back(call.what);
    return kinds;
}

std::vector<CString> Recorder::Texts() const {
    std::vector<CString> texts;
    for (const Call& call : calls)
        texts.push_back(call.text);
    return texts;
}

// The state is read now, because the caller may select another pen or brush before the test looks.
// The reference points into calls, so fill in the rest before the next note can move the elements.
Call& Recorder::Note(const char* what, T2DPolyPolygon shape) {
    return calls.emplace_back(Call{.what        = what,
                                   .shape       = std::move(shape),
                                   .pen         = IsValidPen(),
                                   .brush       = IsValidBrush(),
                                   .transparent = CurrentBrush()->IsTransparent(),
                                   .fillMode    = GetPolyFillMode()});
}

void Recorder::DoPolygon(const T2DArrayPoint& points) { DoPolyPolygon(points, {int(points.size())}); }

// The fill is noted before the brush is checked. With an invalid brush there is thus a call, with
// brush false, but no shape on the device.
void Recorder::DoPolyPolygon(const T2DArrayPoint& points, const CArray<int>& counts) {
    Note("fill", {points, counts});
    if (!IsValidBrush())
        return;
    Device().SetTransparency(CurrentBrush()->GetTransparency());
    Device().SetFill(CurrentBrush()->GetFill());
    ProcessPolyPolygon(points, counts);
    // Both are taken back, so that the next thing drawn on the device does not inherit this brush.
    Device().SetFill(nullptr);
    Device().SetTransparency(nullptr);
}

void Recorder::DoPolyLine(const T2DArrayPoint& points) { Note("line", points); }

void Recorder::DoDrawBitmap(const CBitmap* bitmap, const CRect& rect, const CString& name) {
    Call& call  = Note("bitmap");
    call.bitmap = bitmap;
    call.rect   = rect;
    call.text   = name;
}

// The counts are dropped: the shape is made of the points alone, even if they belong to several
// rings.
void Recorder::DoDrawBitmapInPath(const CBitmap& bitmap, const CRect& rect, const T2DArrayPoint& path,
                                  const CArray<int>*) {
    Call& call  = Note("path bitmap", path);
    call.bitmap = &bitmap;
    call.rect   = rect;
}

void Recorder::ProcessTextOut(CPoint origin, const CString& text, const CWordArray*, const CDWordArray*,
                              const CRect& rect, bool ansi) {
    Call& call  = Note("text");
    call.origin = origin;
    call.text   = text;
    call.rect   = rect;
    call.ansi   = ansi;
}

void Recorder::PlayMetaFileFromHandle(const MetafileHandle& metafile, const CRect& rect, const CString& name,
                                      int options) {
    PlayWithRegisteredPlayer(metafile, rect, name, options, nullptr);
}

// The hook holds this object's address, so the object must stay where it is until the destructor
// clears the hook.
Mistakes::Mistakes() {
    Host().log      = [](std::string_view) {};
    Host().onVerify = [this](const char*) {
        ++count;
        return false;
    };
}

// The hooks are emptied, not put back, so use one of these at a time.
Mistakes::~Mistakes() {
    Host().log      = nullptr;
    Host().onVerify = nullptr;
}

T2DArrayPoint Points(std::initializer_list<CPoint> points) { return {points.begin(), int(points.size())}; }

double Area(const T2DPolyPolygon& polygons) {
    double twice = 0;
    polygons.ForEachPolygon([&](std::span<const CPoint> ring) {
        for (size_t i = 0; i < ring.size(); ++i) {
            const CPoint next = ring[(i + 1) % ring.size()];
            // Twice the signed area, by the shoelace formula. A ring (0,0) (4,0) (4,3) (0,3) adds
            // 24; a unit hole that runs the other way takes 2 off, which leaves 22 and an area of
            // 11. The products are doubles because large coordinates could overflow an int.
            twice += double(ring[i].x) * next.y - double(next.x) * ring[i].y;
        }
    });
    return std::abs(twice) / 2;
}

void Loaded(const std::vector<BYTE>& bytes, const std::function<void(CGDIArchive&)>& read) {
    CMemFile    file(bytes.data(), bytes.size());
    // Declared after the file, so that the archive is destroyed while its file still exists.
    CGDIArchive archive(&file, CArchive::load);
    read(archive);
}

} // namespace test
