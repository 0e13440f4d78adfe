#include "platform/gdi/Objects.h"

#include "platform/pixels/PaletteFinder.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace TovixDC {

Pen MarkIfGeometric(Pen pen) {
    if (pen.width != 0 && pen.style & (PS_ENDCAP_MASK | PS_JOIN_MASK))
        pen.style |= PS_GEOMETRIC;
    return pen;
}

std::shared_ptr<const Pen> GetStockPen(int number) {
    static const auto white = std::make_shared<const Pen>(Pen{.colour = 0xFFFFFF}),
                      black = std::make_shared<const Pen>(),
                      none  = std::make_shared<const Pen>(Pen{.style = PS_NULL});
    return number == WHITE_PEN ? white : number == BLACK_PEN ? black : number == NULL_PEN ? none : nullptr;
}

std::shared_ptr<const Brush> GetStockBrush(int number) {
    const auto grey = [](int level) {
        return std::make_shared<const Brush>(Brush{.colour = RGB(level, level, level)});
    };
    static const std::shared_ptr<const Brush> brushes[] = {
        grey(255), grey(192), grey(128),
        grey(64),  grey(0),   std::make_shared<const Brush>(Brush{.style = BS_NULL})};
    return number >= WHITE_BRUSH && number <= NULL_BRUSH ? brushes[number] : nullptr;
}

std::shared_ptr<const LOGFONTW> GetStockFont(int number) {
    static const auto proportional =
                          std::make_shared<const LOGFONTW>(LOGFONTW{.lfHeight = 16, .lfFaceName = u"Arial"}),
                      fixed = std::make_shared<const LOGFONTW>(
                          LOGFONTW{.lfHeight = 16, .lfFaceName = u"Courier New"});
    constexpr int first = 10, last = 17, defaultPalette = 15;
    if (number < first || number > last || number == defaultPalette)
        return nullptr;
    return number == 10 || number == 11 || number == 16 ? fixed : proportional;
}

} // namespace TovixDC

CPen::CPen(int style, int width, COLORREF colour)
    : data(std::make_shared<TovixDC::Pen>(
          TovixDC::MarkIfGeometric({DWORD(style), std::abs(double(width)), colour}))) {}

CPen::CPen(int style, int width, const LOGBRUSH* brush, int dashes, const DWORD* lengths) {
    if (!brush)
        return;
    TovixDC::Pen pen{DWORD(brush->lbStyle == BS_NULL ? PS_NULL : style),
                     style & PS_GEOMETRIC ? std::abs(double(width)) : 0, brush->lbColor};
    if (lengths && dashes > 0)
        pen.dashes.assign(lengths, lengths + dashes);
    data = std::make_shared<TovixDC::Pen>(std::move(pen));
}

bool CPen::CreatePenIndirect(const LOGPEN* pen) {
    if (pen)
        *this = CPen(pen->lopnStyle, pen->lopnWidth.x, pen->lopnColor);
    return pen;
}

bool CPen::GetLogPen(LOGPEN* pen) const {
    if (data && pen)
        *pen = {data->style, {RoundHalfUp(data->width), 0}, data->colour};
    return data && pen;
}

bool CPen::DeleteObject() { return std::exchange(data, {}) != nullptr; }
bool CPen::IsNull() const { return !data; }

CBrush::CBrush(COLORREF colour) { CreateSolidBrush(colour); }

bool CBrush::CreateSolidBrush(COLORREF colour) {
    const LOGBRUSH brush{BS_SOLID, colour};
    return CreateBrushIndirect(&brush);
}

bool CBrush::CreateHatchBrush(int hatch, COLORREF colour) {
    const LOGBRUSH brush{BS_HATCHED, colour, DWORD(hatch)};
    return CreateBrushIndirect(&brush);
}

bool CBrush::CreateBrushIndirect(const LOGBRUSH* brush) {
    if (brush)
        data =
            std::make_shared<TovixDC::Brush>(TovixDC::Brush{brush->lbStyle, brush->lbHatch, brush->lbColor});
    return brush;
}

bool CBrush::GetLogBrush(LOGBRUSH* brush) const {
    if (data && brush)
        *brush = {data->style, data->colour, data->hatch};
    return data && brush;
}

bool CBrush::DeleteObject() { return std::exchange(data, {}) != nullptr; }
bool CBrush::IsNull() const { return !data; }

bool CFont::CreateFontIndirectW(const LOGFONTW* font) {
    if (font)
        data = std::make_shared<LOGFONTW>(*font);
    return font;
}

bool CFont::CreatePointFont(int tenthsOfPoint, const CString& face) {
    LOGFONTW font{.lfHeight = -MulDiv(tenthsOfPoint, 96, 720), .lfCharSet = 1};
    face.copy(font.lfFaceName, std::size(font.lfFaceName) - 1);
    return CreateFontIndirectW(&font);
}

bool CFont::GetLogFont(LOGFONTW* font) const {
    if (data && font)
        *font = *data;
    return data && font;
}

bool CFont::DeleteObject() { return std::exchange(data, {}) != nullptr; }
bool CFont::IsNull() const { return !data; }

bool CPalette::CreatePalette(const LOGPALETTE* palette) {
    if (!palette || palette->palPalEntry.empty())
        return false;
    data = std::make_shared<std::vector<PALETTEENTRY>>(palette->palPalEntry);
    return true;
}

int CPalette::GetEntryCount() const { return data ? int(data->size()) : 0; }

unsigned CPalette::GetPaletteEntries(unsigned first, unsigned count, PALETTEENTRY* entries) const {
    const unsigned all = GetEntryCount();
    if (!entries)
        return all;
    count = std::min(count, all - std::min(first, all));
    if (count)
        std::copy_n(data->begin() + first, count, entries);
    return count;
}

unsigned CPalette::GetNearestPaletteIndex(COLORREF colour) const {
    if (!data)
        return 0;
    std::vector<RGBQUAD> table;
    for (const PALETTEENTRY& entry : *data)
        table.push_back({entry.peBlue, entry.peGreen, entry.peRed});
    return TovixPixels::PaletteFinder(table)(colour & 0xFFFFFF);
}

bool CPalette::DeleteObject() { return std::exchange(data, {}) != nullptr; }
bool CPalette::IsNull() const { return !data; }

bool TovixDC::CBitmap::CreateBitmap(int width, int height, int planes, int bitsPerPixel, const void* bits) {
    const TovixPixels::Layout layout = planes == 1
                                           ? TovixPixels::GetLayout(bitsPerPixel, Kernel::ColourOrder::Bgr)
                                           : TovixPixels::Layout::None;
    const HBITMAP             made   = TovixPixels::PixelStore::Make(width, height, layout);
    if (!made)
        return false;
    if (bits) {
        const size_t givenStride =
            (size_t(width) * bitsPerPixel + 15) / 16 * 2; // these rows come in whole words
        for (int y = 0; y < height; ++y)
            std::memcpy(made->bits + size_t(y) * made->stride,
                        static_cast<const BYTE*>(bits) + y * givenStride, givenStride);
    }
    return Attach(made);
}

bool    TovixDC::CBitmap::Attach(HBITMAP bitmap) { return (data = std::move(bitmap)) != nullptr; }
HBITMAP TovixDC::CBitmap::Detach() { return std::exchange(data, {}); }
bool    TovixDC::CBitmap::DeleteObject() { return Detach() != nullptr; }
bool    TovixDC::CBitmap::IsNull() const { return !data; }
