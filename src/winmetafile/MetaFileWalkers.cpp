/*
 * Answers questions about a metafile from its records. PlayMetaFile lends EnumProc one record at a
 * time with the state after it, and CheckRecord of the kind at hand decides whether colours or a
 * font go into the caller's mapper or list. The compatibility checkers and OnlyCovers walk by
 * themselves and gather one answer that, once false, stays false to the end of the walk.
 */
#include "src/winmetafile/MetaFileWalkers.h"

#include "platform/gdi/Records.h"
#include "src/colour/ColourMapper.h"
#include "src/colour/RGBColour.h"

#include <algorithm>

namespace TovixGDI {

namespace emf = TovixDC::emf;
namespace wmf = TovixDC::wmf;

void MetaFileWalker::PlayMetaFile() {
    const TovixDC::Walker see = [this](const TovixDC::Op& op, const TovixDC::State& after) {
        EnumProc(op, after);
    };
    std::visit([&](const auto& file) { TovixDC::Walk(file, see); }, metafile);
}

int MetaFileWalker::EnumProc(const TovixDC::Op& op, const TovixDC::State& after) {
    // Both pointers are borrowed for the length of this call. IsRecord and the Add methods use
    // them untested, so they may be called only from within CheckRecord.
    record = &op;
    state  = &after;
    CheckRecord();
    record = nullptr;
    state  = nullptr;
    return 1;
}

bool MetaFileWalker::IsRecord(std::initializer_list<DWORD> types) const {
    return std::ranges::count(types, record->record);
}

bool MetaFileWalker::IsTextRecord() const {
    // Windows and enhanced metafiles number their records separately, so the kind of file picks
    // the list.
    return std::holds_alternative<HMETAFILE>(metafile) ? IsRecord({wmf::TextOut, wmf::ExtTextOut})
                                                       : IsRecord({emf::ExtTextOutA, emf::ExtTextOutW});
}

// ---- Colours

void CWindowsMetaFileColourMapper::CheckRecord() {
    CheckForDrawingRecords();
    CheckForTextRecords();
}

void CWindowsMetaFileColourMapper::CheckForTextRecords() {
    if (IsTextRecord())
        AddTextColour();
}

void CWindowsMetaFileColourMapper::AddColour(COLORREF value) {
    const CRGBColour colour(value);
    if (mapper)
        mapper->PushBack(value, &colour);
}

void CWindowsMetaFileColourMapper::AddBrushAndPenColour() {
    if (state->brush->style != BS_NULL)
        AddColour(state->brush->colour);
    // The style word holds cap, join and type bits as well: PS_GEOMETRIC with PS_NULL is 0x10005,
    // and equals PS_NULL, which is 5, only once masked.
    if ((state->pen->style & PS_STYLE_MASK) != PS_NULL)
        AddColour(state->pen->colour);
}

void CWindowsMetaFileColourMapper::AddTextColour() { AddColour(state->textColour); }

CMFColourMapper::CMFColourMapper(CColourMapper* target, const HMETAFILE& file, const CRect&)
    : CWindowsMetaFileColourMapper(target, file) {
    // The walk starts in this constructor because CheckForDrawingRecords is still pure virtual in
    // the base's. For a like reason, overrides in a class derived from this one are not reached by
    // it.
    PlayMetaFile();
}

void CMFColourMapper::CheckForDrawingRecords() {
    using namespace wmf;
    if (IsRecord({LineTo, Polygon, Polyline, Ellipse, Rectangle, PolyPolygon, RoundRect}))
        AddBrushAndPenColour();
}

CEMFColourMapper::CEMFColourMapper(CColourMapper* target, const HENHMETAFILE& file, const CRect&)
    : CWindowsMetaFileColourMapper(target, file) {
    PlayMetaFile();
}

void CEMFColourMapper::CheckForDrawingRecords() {
    using namespace emf;
    if (IsRecord({Polygon, Polyline, PolylineTo, PolyPolyline, PolyPolygon, Rectangle, LineTo, Polygon16,
                  Polyline16, PolylineTo16, PolyPolyline16, PolyPolygon16}))
        AddBrushAndPenColour();
}

// ---- Fonts

void CWindowsMetaFileTextEnumerator::CheckForTextRecords() {
    if (IsTextRecord())
        AddFont();
}

void CWindowsMetaFileTextEnumerator::AddFont() {
    // Fonts already in the caller's list count as seen, so one list can gather several files
    // without repeats.
    if (fonts && std::ranges::find(*fonts, *state->font) == fonts->end())
        fonts->push_back(*state->font);
}

CMFTextEnumerator::CMFTextEnumerator(std::vector<LOGFONTW>* list, const HMETAFILE& file, const CRect&)
    : CWindowsMetaFileTextEnumerator(list, file) {
    PlayMetaFile();
}

CEMFTextEnumerator::CEMFTextEnumerator(std::vector<LOGFONTW>* list, const HENHMETAFILE& file, const CRect&)
    : CWindowsMetaFileTextEnumerator(list, file) {
    PlayMetaFile();
}

// ---- Compatibility

bool CWindowsMetaFileCompatibilityChecker::CheckMetaFile(const HMETAFILE& file) {
    // EnumProc only narrows the answer with &=, so an object that checks a second file needs it
    // set back first.
    Initialise();
    TovixDC::Walk(file, [this](const TovixDC::Op& op, const TovixDC::State&) { EnumProc(op); });
    return compatible;
}

int CWindowsMetaFileCompatibilityChecker::EnumProc(const TovixDC::Op& op) {
    if (op.record == wmf::SetRop2)
        compatible &= op.b == R2_COPYPEN;
    else if (op.record == wmf::DibBitBlt || op.record == wmf::DibStretchBlt)
        compatible &= op.kind != TovixDC::Op::Block && op.image.rop == SRCCOPY;
    return 1;
}

bool CEnhMetaFileCompatibilityChecker::CheckMetaFile(const HENHMETAFILE& file, const RECT*) {
    bool compatible = true;
    TovixDC::Walk(file, [&](const TovixDC::Op& op, const TovixDC::State&) {
        compatible &= op.record != emf::SetWorldTransform || !op.world.IsRotateOrShear();
    });
    return compatible;
}

bool OnlyCovers(const MetafileHandle& metafile) {
    bool                  covers = true;
    const TovixDC::Walker see    = [&](const TovixDC::Op& op, const TovixDC::State& after) {
        // Unlike CWindowsMetaFileCompatibilityChecker, this looks at the mode when a shape is
        // drawn and not when it is set, so a mode that no shape uses does no harm. R2_NOP passes
        // because it leaves the page as it was.
        if (op.kind == TovixDC::Op::Picture)
            covers = covers && op.image.rop == SRCCOPY && !op.image.alpha && op.image.opacity == 255;
        else if (op.kind == TovixDC::Op::Shape || op.kind == TovixDC::Op::ShapeTo)
            covers = covers && (after.rop2 == R2_COPYPEN || after.rop2 == R2_NOP);
    };
    std::visit([&](const auto& file) { TovixDC::Walk(file, see); }, metafile);
    return covers;
}

} // namespace TovixGDI
