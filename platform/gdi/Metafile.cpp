#include "platform/gdi/Metafile.h"

#include "platform/base/ByteReader.h"
#include "platform/base/ByteWriter.h"
#include "platform/gdi/Records.h"

#include <algorithm>

namespace TovixDC {

namespace {

CRect ReadRect(ByteReader& in) { return {in.I32(), in.I32(), in.I32(), in.I32()}; }

bool IsDrawing(DWORD record) {
    return (record >= emf::PolyBezier && record <= emf::PolyPolygon) || record == emf::SetPixel ||
           (record >= emf::AngleArc && record <= emf::Pie) ||
           (record >= emf::LineTo && record <= emf::PolyDraw) ||
           (record >= emf::FillRgn && record <= emf::PolyDraw16 && record != emf::ExtSelectClipRgn &&
            record != emf::CreateFont) ||
           record == emf::AlphaBlend;
}

// Comments may hold records for a newer player. Either they draw the whole picture once more, or ordinary
// ones draw only what the newer kind has handed over to them.
class ExtendedRecords {
public:
    explicit ExtendedRecords(const Emf& file) {
        constexpr DWORD mark = 0x2B464D45; // "EMF+"
        for (const Metafile::Record& record : file.records) {
            if (IsDrawing(record.type)) {
                hasOrdinary = true;
                drawnAlone  = false;
            } else if (record.type == emf::Comment) {
                ByteReader   comment = ByteReader(file.bytes).Part(record.offset + 8, record.size - 8);
                const size_t size    = comment.U32();
                if (comment.U32() == mark) {
                    any = true;
                    Read(ByteReader(comment.Block(std::min(size - 4, comment.Left()))));
                }
            }
        }
    }

    bool any = false, hasOrdinary = false;
    bool isNeeded = false; // ordinary players lack part of the picture

private:
    void Read(ByteReader in) {
        enum Type { Header = 0x4001, HandOver = 0x4004, FirstDrawing = 0x400A, LastDrawing = 0x401C };
        constexpr size_t headSize = 12;
        while (in.Left() >= headSize) {
            const int    type = in.U16(), flags = in.U16();
            const size_t size = in.U32();
            in.U32();
            if (type == Header)
                drawsTwice = flags & 1;
            else if (type >= FirstDrawing && type <= LastDrawing)
                drawnAlone = true;
            isNeeded = isNeeded || (drawnAlone && (!drawsTwice || type == HandOver));
            if (size < headSize || !in.Take(size - headSize))
                return;
        }
    }

    bool drawsTwice = false;
    bool drawnAlone = false; // no ordinary record has followed yet
};

} // namespace

HMETAFILE OpenWmf(std::vector<BYTE> bytes) {
    auto file = std::make_shared<Wmf>();
    if (ByteReader placeable(bytes); placeable.U32() == wmf::placeableKey) {
        placeable.U16();
        file->box          = {placeable.I16(), placeable.I16(), placeable.I16(), placeable.I16()};
        file->unitsPerInch = placeable.U16();
        bytes.erase(bytes.begin(), bytes.begin() + std::min(bytes.size(), wmf::placeableSize));
    }
    file->bytes = std::move(bytes);

    ByteReader in(file->bytes);
    const int  place = in.U16(), headerWords = in.U16();
    in.Take(wmf::headerSize - 4);
    if (in.IsBad() || place > 2 || headerWords != wmf::headerSize / 2 || file->bytes.size() > UINT32_MAX)
        return nullptr;
    while (in.Left()) {
        const size_t offset = file->bytes.size() - in.Left(), size = size_t(2) * in.U32();
        const DWORD  type = in.U16();
        if (!in.IsBad() && type == wmf::EndOfFile)
            return file;
        if (size < wmf::recordHeadSize || (in.Take(size - wmf::recordHeadSize), in.IsBad()))
            return nullptr;
        file->records.push_back({type, DWORD(offset), DWORD(size)});
    }
    return file->records.empty() ? nullptr : file;
}

HENHMETAFILE OpenEmf(std::vector<BYTE> bytes) {
    auto file   = std::make_shared<Emf>();
    file->bytes = std::move(bytes);

    ByteReader  header(file->bytes);
    const DWORD first = header.U32();
    header.U32();
    file->bounds     = ReadRect(header);
    file->frame      = ReadRect(header);
    const DWORD mark = header.U32();
    header.Take(28);
    file->device      = {header.I32(), header.I32()};
    file->millimetres = {header.I32(), header.I32()};
    if (header.IsBad() || first != emf::Header || mark != emf::signature || file->bytes.size() > UINT32_MAX)
        return nullptr;

    if (std::min({file->device.cx, file->device.cy, file->millimetres.cx, file->millimetres.cy}) <= 0) {
        file->device      = Caps().pixels;
        file->millimetres = Caps().millimetres;
    }
    if (file->frame.IsRectEmpty()) {
        const T2DLtScale toFrame(100. * file->millimetres.cx / file->device.cx,
                                 100. * file->millimetres.cy / file->device.cy);
        file->frame = toFrame.ApplyTo(file->bounds, false);
    }

    for (ByteReader in(file->bytes); in.Left();) {
        const size_t offset = file->bytes.size() - in.Left();
        const DWORD  type = in.U32(), size = in.U32();
        if (size < emf::recordHeadSize || (in.Take(size - emf::recordHeadSize), in.IsBad()))
            return nullptr;
        file->records.push_back({type, DWORD(offset), size});
        if (type == emf::EndOfFile)
            break;
    }
    const ExtendedRecords extended(*file);
    file->isPartial = extended.isNeeded;
    return file->frame.IsRectEmpty() || (extended.any && !extended.hasOrdinary) ? nullptr : file;
}

std::vector<BYTE> Bits(const HMETAFILE& file, bool placeable, const CRect* box, int unitsPerInch) {
    if (!file || !placeable)
        return file ? file->bytes : std::vector<BYTE>();
    constexpr int usualUnitsPerInch = 1440;
    const CRect   corners           = box ? *box : file->box;
    int           values[]          = {corners.left, corners.top, corners.right, corners.bottom,
                    unitsPerInch > 0     ? unitsPerInch
                                       : file->unitsPerInch ? file->unitsPerInch
                                                            : usualUnitsPerInch};
    while (std::ranges::any_of(values, [](int value) { return value != int16_t(value); }))
        for (int& value : values)
            value /= 2;
    values[4] = std::max(values[4], 1);

    ByteWriter out;
    WORD       checksum = WORD(wmf::placeableKey) ^ WORD(wmf::placeableKey >> 16);
    out.U32(wmf::placeableKey).U16(0);
    for (const int value : values) {
        out.U16(value);
        checksum ^= value;
    }
    out.U32(0).U16(checksum).Bytes(file->bytes);
    return std::move(out.bytes);
}

std::vector<BYTE> Bits(const HENHMETAFILE& file) { return file ? file->bytes : std::vector<BYTE>(); }

} // namespace TovixDC
