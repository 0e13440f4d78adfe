#include "platform/gdi/DeviceContext.h"

#include "platform/gdi/PixelSink.h"
#include "platform/gdi/Shapes.h"

#include <map>
#include <utility>

namespace {

// Selects the object, and answers the one it replaces in a wrapper that lives as long as the context. Equal
// objects share a wrapper, so selecting back and forth piles nothing up.
template <class Wrapper, class Object>
Wrapper* Exchange(std::multimap<DWORD, Wrapper>& wrappers, DWORD key, std::shared_ptr<const Object>& selected,
                  const std::shared_ptr<const Object> chosen) {
    if (!chosen)
        return nullptr;
    const auto old = std::exchange(selected, chosen);
    for (auto [known, end] = wrappers.equal_range(key); known != end; ++known)
        if (known->second.data && *known->second.data == *old)
            return &known->second;
    Wrapper& wrapper = wrappers.emplace(key, Wrapper())->second;
    wrapper.data     = old;
    return &wrapper;
}

// A value outside its range changes nothing, and 0 is answered.
int ExchangeWithin(int& setting, int value, int least, int most) {
    return value >= least && value <= most ? std::exchange(setting, value) : 0;
}

} // namespace

struct CDC::Answers {
    std::multimap<DWORD, CPen>   pens;
    std::multimap<DWORD, CBrush> brushes;
    std::multimap<DWORD, CFont>  fonts;
    CPalette                     stockPalette;
    CPalette*                    palette = &stockPalette;
    std::vector<CPalette*>       savedPalettes;
};

CDC::CDC() : CDC(nullptr, TovixDC::Caps()) {}
CDC::CDC(HBITMAP bitmap) : CDC() { SelectBitmap(std::move(bitmap)); }
CDC::~CDC() = default;

CDC::CDC(std::unique_ptr<TovixDC::Sink> output, const TovixDC::Caps& device)
    : m_bPrinting(device.printer), sink(std::move(output)), caps(device),
      answers(std::make_unique<Answers>()) {}

const TovixDC::State& CDC::State() const { return state; }
TovixDC::State&       CDC::State() { return state; }
TovixDC::Sink*        CDC::Sink() { return sink.get(); }
HBITMAP               CDC::Pixels() const { return pixels; }
bool                  CDC::Failed() const { return failed; }

HBITMAP CDC::SelectBitmap(HBITMAP bitmap) {
    sink = bitmap ? std::make_unique<TovixDC::PixelSink>(bitmap) : nullptr;
    return std::exchange(pixels, std::move(bitmap));
}

int CDC::GetDeviceCaps(int question) const {
    constexpr int             blitsAndStretches = 0x2009, toBoxes = 1, toShapes = 2;
    const std::pair<int, int> all[] = {
        {HORZSIZE, caps.millimetres.cx},
        {VERTSIZE, caps.millimetres.cy},
        {HORZRES, caps.pixels.cx},
        {VERTRES, caps.pixels.cy},
        {LOGPIXELSX, caps.dpi.cx},
        {LOGPIXELSY, caps.dpi.cy},
        {PHYSICALWIDTH, caps.paper.cx},
        {PHYSICALHEIGHT, caps.paper.cy},
        {PHYSICALOFFSETX, caps.offset.x},
        {PHYSICALOFFSETY, caps.offset.y},
        {CLIPCAPS, caps.fixedViewport ? toBoxes : toShapes}, // a WMF knows no others
        {RASTERCAPS, blitsAndStretches},
        {BITSPIXEL, pixels ? TovixPixels::Describe(pixels->layout).bitsPerPixel : 32}};
    for (const auto& [asked, answer] : all)
        if (asked == question)
            return answer;
    return 0;
}

int CDC::SaveDC() {
    saved.push_back(state);
    answers->savedPalettes.push_back(answers->palette);
    return int(saved.size());
}

bool CDC::RestoreDC(int level) {
    const int64_t index = level < 0 ? int64_t(saved.size()) + level : int64_t(level) - 1;
    if (index < 0 || index >= int64_t(saved.size()))
        return false;
    state = std::move(saved[index]);
    saved.resize(index);
    answers->palette = answers->savedPalettes[index];
    answers->savedPalettes.resize(index);
    return true;
}

// Objects

CPen* CDC::SelectObject(CPen* pen) {
    return Exchange(answers->pens, state.pen->colour, state.pen, pen ? pen->data : nullptr);
}

CBrush* CDC::SelectObject(CBrush* brush) {
    return Exchange(answers->brushes, state.brush->colour, state.brush, brush ? brush->data : nullptr);
}

CFont* CDC::SelectObject(CFont* font) {
    return Exchange(answers->fonts, state.font->lfHeight, state.font, font ? font->data : nullptr);
}

CGdiObject* CDC::SelectObject(CGdiObject* object) {
    if (auto* pen = dynamic_cast<CPen*>(object))
        return SelectObject(pen);
    if (auto* brush = dynamic_cast<CBrush*>(object))
        return SelectObject(brush);
    return SelectObject(dynamic_cast<CFont*>(object));
}

CGdiObject* CDC::SelectStockObject(int number) {
    if (CPen pen; (pen.data = TovixDC::GetStockPen(number)))
        return SelectObject(&pen);
    if (CBrush brush; (brush.data = TovixDC::GetStockBrush(number)))
        return SelectObject(&brush);
    CFont font;
    font.data = TovixDC::GetStockFont(number);
    return SelectObject(&font);
}

// No device here has a palette of its own to fill, so one is only remembered.
CPalette* CDC::SelectPalette(CPalette* palette, bool) {
    return palette ? std::exchange(answers->palette, palette) : nullptr;
}
unsigned CDC::RealizePalette() { return 0; }

// Modes

int CDC::SetROP2(int code) { return ExchangeWithin(state.rop2, code, R2_BLACK, R2_WHITE); }
int CDC::GetROP2() const { return state.rop2; }
int CDC::SetBkMode(int mode) { return ExchangeWithin(state.backMode, mode, TRANSPARENT, OPAQUE); }
int CDC::SetStretchBltMode(int mode) { return std::exchange(state.stretchMode, mode); }
int CDC::SetGraphicsMode(int mode) {
    return ExchangeWithin(state.graphicsMode, mode, GM_COMPATIBLE, GM_ADVANCED);
}
int CDC::SetTextAlign(int align) { return std::exchange(state.textAlign, align); }
int CDC::SetTextCharacterExtra(int extra) { return std::exchange(state.charExtra, extra); }

int CDC::SetPolyFillMode(int mode) {
    return mode == ALTERNATE || mode == WINDING ? int(std::exchange(state.fillMode, T2DFill(mode))) : 0;
}

int CDC::SetTextJustification(int extra, int breaks) {
    state.breakCount = breaks;
    return std::exchange(state.breakExtra, extra);
}

COLORREF CDC::SetTextColor(COLORREF colour) { return std::exchange(state.textColour, colour); }
COLORREF CDC::GetTextColor() const { return state.textColour; }
COLORREF CDC::SetBkColor(COLORREF colour) { return std::exchange(state.backColour, colour); }
float    CDC::GetMiterLimit() const { return state.miterLimit; }

bool CDC::SetMiterLimit(float limit) {
    if (limit >= 1)
        state.miterLimit = limit;
    return limit >= 1;
}

// Mapping

int CDC::SetMapMode(int mode) {
    if (mode < MM_TEXT || mode > MM_ANISOTROPIC)
        return 0;
    if (caps.fixedViewport)
        return state.mapMode;
    if (mode == MM_TEXT) {
        state.windowExt = state.viewportExt = {1, 1};
    } else if (mode != MM_ANISOTROPIC && (mode != MM_ISOTROPIC || state.mapMode != MM_ISOTROPIC)) {
        constexpr int unitsPerInch[] = {254, 2540, 100, 1000, 1440, 254};
        const auto    units          = [&](int millimetres) {
            return RoundHalfUp(millimetres / 25.4 * unitsPerInch[mode - MM_LOMETRIC]);
        };
        state.windowExt   = {units(caps.millimetres.cx), units(caps.millimetres.cy)};
        state.viewportExt = {caps.pixels.cx, -caps.pixels.cy};
    }
    return std::exchange(state.mapMode, mode);
}

bool CDC::SetWorldTransform(const XFORM* transform) {
    if (!transform || !T2DLtGeneral(*transform).HasInverse())
        return false;
    state.world = T2DLtGeneral(*transform);
    return true;
}

CPoint CDC::SetWindowOrg(CPoint origin) { return std::exchange(state.windowOrg, origin); }

CPoint CDC::SetViewportOrg(CPoint origin) {
    return caps.fixedViewport ? state.viewportOrg : std::exchange(state.viewportOrg, origin);
}

CSize CDC::SetWindowExt(CSize extent) {
    const bool allowed = state.mapMode >= MM_ISOTROPIC && extent.cx && extent.cy;
    return allowed ? std::exchange(state.windowExt, extent) : state.windowExt;
}

CSize CDC::SetViewportExt(CSize extent) {
    const bool allowed = state.mapMode >= MM_ISOTROPIC && extent.cx && extent.cy && !caps.fixedViewport;
    return allowed ? std::exchange(state.viewportExt, extent) : state.viewportExt;
}

// Clips

int CDC::ChangeClip(TovixDC::Region region, int mode) {
    if (mode < RGN_AND || mode > RGN_COPY)
        return ERROR_REGION;
    const std::optional<TovixDC::Clip> combined = TovixDC::CombineClip(state.clip, std::move(region), mode);
    if (!Keep(combined.has_value()))
        return ERROR_REGION;
    state.clip = *combined;
    CRect box;
    return GetClipBox(box);
}

int CDC::SelectClipRgn(const TovixDC::Region* region, int mode) {
    if (region)
        return ChangeClip(*region, mode);
    if (mode != RGN_COPY)
        return ERROR_REGION;
    state.clip = nullptr;
    return SIMPLEREGION;
}

int CDC::IntersectClipRect(const CRect& box) {
    TovixDC::Region region{TovixDC::MakeBox(box)};
    region.path.Transform(state.ToDevice());
    return ChangeClip(std::move(region), RGN_AND);
}

int CDC::ExcludeClipRect(const CRect& box) {
    TovixDC::Region region{TovixDC::MakeBox(box)};
    region.path.Transform(state.ToDevice());
    return ChangeClip(std::move(region), RGN_DIFF);
}

int CDC::OffsetClipRgn(CSize by) {
    state.clip = TovixDC::MoveClip(state.clip, state.ToDevice().ApplyTo(T2DDblSize(by)));
    CRect box;
    return GetClipBox(box);
}

bool CDC::SelectClipPath(int mode) {
    return !gatheringPath &&
           ChangeClip({std::exchange(path, {}), pathIsWidened ? T2DFill::Winding : state.fillMode}, mode) !=
               ERROR_REGION;
}

int CDC::GetClipBox(CRect& box) const {
    CRect visible(CPoint(), pixels ? CSize(pixels->width, pixels->height) : caps.pixels);
    bool  simple = true;
    if (state.clip)
        for (const TovixDC::Region& region : *state.clip) {
            T2DDblRect around;
            simple = TovixDC::GetBox(region, around) && simple;
            visible.IntersectRect(visible, around.Round());
        }
    box = visible.IsRectEmpty() ? CRect() : state.ToDevice().GetInverse().ApplyToMaxRect(visible);
    return visible.IsRectEmpty() ? NULLREGION : simple ? SIMPLEREGION : COMPLEXREGION;
}
