#include "src/acquire/GSDImporter.h"

#include "platform/objects/File.h"

#include <algorithm>
#include <cstring>

namespace TovixGDI {

using Bytes = std::span<const BYTE>;

namespace {

enum Kind { Line, PolyLine, Arc = 4, Spline, Text, Rectangle, Image, RoundedRectangle, Metafile };

constexpr int fullTurn = 36000;

// The items that are nothing but numbers. An integer n may announce `each` n + `more` further items.
struct Item {
    BYTE tag;
    int  integers = 0, numbers = 0, unusedBytes = 0, each = 0, more = 0;
};

constexpr Item items[] = {{0x08, 1},
                          {0x24, 1},
                          {0x31, 1},
                          {0x34, 1},
                          {0x52, 1},
                          {0x21, 1},
                          {0x26, 2},
                          {0x0A, 0, 2},
                          {0x0E, 0, 2},
                          {0x10, 0, 2},
                          {0x20, 0, 2},
                          {0x30, 0, 2},
                          {0x50, 0, 2},
                          {0x0C, 0, 3},
                          {0x12, 0, 1},
                          {0x14, 0, 1},
                          {0x15, 0, 1},
                          {0x18, 0, 1},
                          {0x19, 0, 1},
                          {0x25, 0, 0, 1},
                          {0x27, 0, 0, 1},
                          {0x0B, 1, 0, 0, 1},
                          {0x0D, 1, 0, 0, 1},
                          {0x11, 1, 0, 0, 1},
                          {0x17, 1, 0, 0, 1, -1},
                          {0x0F, 1, 0, 0, 2, -2}};

enum Tag : BYTE { Variable = 0x16, TextLength = 0x21, LongText, ShortText, Pixels = 0x32, Blob = 0x51 };

template <class T>
T EntryOf(const std::vector<T>& list, size_t index) {
    return index < list.size() ? list[index] : T();
}

template <class T>
const T* FirstOf(const std::vector<T>& list) {
    return list.empty() ? nullptr : &list.front();
}

} // namespace

struct CGSDImporter::Object {
    int                   kind = 0, textLength = 0;
    ObjectAttributes      attributes;
    std::vector<double>   numbers; // four corners, one more, and then the items'
    std::vector<int>      integers;
    std::vector<Bytes>    blobs;
    std::vector<CStringA> longTexts, shortTexts;
};

bool CGSDImporter::Start(const CString& path) {
    CFile             file(path, CFile::modeRead);
    std::vector<BYTE> data(file.GetLength());
    data.resize(file.Read(data.data(), data.size()));
    file.Close();

    struct Forget {
        ByteReader& reader;
        ~Forget() { reader = ByteReader({}); }
    } const forget{in};
    in = ByteReader(data);
    ParseMagicString();
    return ParseDocumentPreamble() && ParseObjects();
}

CString CGSDImporter::GetKindName(int kind) {
    constexpr const char16_t* names[] = {u"Line",  u"PolyLine",         u"",        u"",
                                         u"Arc",   u"Spline",           u"Text",    u"Rectangle",
                                         u"Image", u"RoundedRectangle", u"Metafile"};
    return size_t(kind) < std::size(names) ? names[kind] : u"";
}

void CGSDImporter::ReadBytes(void* to, size_t count) {
    if (const BYTE* const from = in.Take(count))
        std::memcpy(to, from, count);
    else if (count)
        std::memset(to, 0, count);
}

void CGSDImporter::InvertDblBoxForPage(T2DDblRect& box) const {
    box.top    = pageHeight - box.top;
    box.bottom = pageHeight - box.bottom;
}

bool CGSDImporter::ParseMagicString() {
    constexpr char pattern[128] = "GRAPHTEC PRT&CUT\6";
    char           header[sizeof pattern];
    ReadBytes(header, sizeof header);
    return std::memcmp(header, pattern, sizeof pattern) != 0;
}

bool CGSDImporter::ParseDocumentPreamble() {
    double width;
    Discard(78);
    ReadDouble(&width);
    ReadDouble(&pageHeight);
    Discard(40);
    if (!in.IsBad())
        SetPageSize(width, pageHeight);
    return !in.IsBad();
}

bool CGSDImporter::ParseObjects() {
    constexpr WORD recordStart = 0x0400;
    while (!in.IsBad() && ByteReader(in).U16() == recordStart) {
        Object object;
        ReadObject(object);
        if (!in.IsBad())
            Deliver(object);
    }
    return !in.IsBad();
}

void CGSDImporter::ReadNumbers(Object& object, int count) {
    while (count-- > 0)
        ReadDouble(&object.numbers.emplace_back());
}

int CGSDImporter::ReadInteger(Object& object) { return object.integers.emplace_back(in.I32()); }

void CGSDImporter::ReadObject(Object& object) {
    constexpr std::pair<int, int> gapsAndWords[] = {{20, 10}, {19, 9}, {4, 8}, {4, 7}, {4, 6}, {12, 5},
                                                    {4, 4},   {4, 3},  {4, 2}, {4, 0}, {0, 1}};
    Discard(8);
    object.kind = in.I32();
    for (const auto& [gap, word] : gapsAndWords) {
        Discard(gap);
        object.attributes.words[word] = in.U32();
    }
    for (const int count : {2, 2, 2, 2, 1}) {
        Discard(4);
        ReadNumbers(object, count);
    }
    Discard(12);

    // Every item takes bytes, so no count outlasts the file.
    for (int64_t index = 0, count = in.I32(); index < count && !in.IsBad();) {
        BYTE          tag;
        const int64_t places = ReadItem(object, count, tag);
        if (object.kind == RoundedRectangle && index == 7 && tag == Variable)
            return Discard(1500);
        index += places;
    }
}

// Answers the places that it takes of the count. A length below 0 is beyond the end.
int64_t CGSDImporter::ReadItem(Object& object, int64_t& itemCount, BYTE& tag) {
    tag = in.U8();
    Discard(1);
    const int  subType = in.U8(), shortLength = in.U8();
    const auto readText = [&](size_t length) {
        const Bytes text = in.Block(length);
        return CStringA(text.begin(), text.end());
    };

    if (const Item* const item = std::ranges::find(items, tag, &Item::tag); item != std::end(items)) {
        int64_t last = 0;
        for (int i = 0; i < item->integers; ++i)
            last = ReadInteger(object);
        ReadNumbers(object, item->numbers);
        Discard(item->unusedBytes);
        itemCount += item->each * last + item->more;
        if (tag == TextLength)
            object.textLength = int(last);
    } else if (tag == Variable && subType == 1) {
        Discard(1);
    } else if (tag == Variable && subType == 3) {
        ReadInteger(object);
    } else if (tag == LongText) {
        object.longTexts.push_back(readText(object.textLength));
    } else if (tag == ShortText) {
        object.shortTexts.push_back(readText(shortLength));
    } else if (tag == Blob) {
        ReadInteger(object);
        object.blobs.push_back(in.Block(ReadInteger(object)));
    } else if (tag == Pixels) {
        ReadImageItem(object);
    }
    return tag == Blob ? 2 : tag == Pixels ? 4 : 1;
}

void CGSDImporter::ReadImageItem(Object& object) {
    Discard(4);
    const int64_t width = ReadInteger(object), height = ReadInteger(object);
    const int     depth = object.integers.emplace_back(int8_t(in.U8()));
    Discard(1);
    object.blobs.push_back(in.Block(4 * int64_t(ReadInteger(object))));

    const int64_t rowSize = (depth / 8 * width + 3) / 4 * 4;
    const bool    fits    = width >= 0 && height >= 0 && depth >= 0 && in.Room(height, rowSize);
    object.blobs.push_back(in.Block(fits ? height * rowSize : SIZE_MAX));
    object.integers.push_back(Clamp<int>(object.blobs.back().size()));
    Discard(16);
}

void CGSDImporter::Deliver(const Object& object) {
    const auto& [kind, textLength, attributes, numbers, integers, blobs, longTexts, shortTexts] = object;

    T2DDblRect box(numbers[0], numbers[0], numbers[1], numbers[1]);
    for (int i = 2; i < 8; i += 2)
        box |= T2DDblPoint(numbers[i], numbers[i + 1]);
    InvertDblBoxForPage(box);
    box.NormalizeRect();

    const auto getPoints = [&](int64_t first, int64_t end, int step) {
        Points points;
        for (int64_t i = first; i >= 0 && i < end && i + 1 < std::ssize(object.numbers); i += step)
            InvertDblPointForPage(points.emplace_back(object.numbers[i], object.numbers[i + 1]));
        return points;
    };
    const auto countBytes = [&](size_t blob, size_t integer) { // never more than there are
        return std::clamp(EntryOf(object.integers, integer), 0,
                          Clamp<int>(EntryOf(object.blobs, blob).size()));
    };

    switch (const double number = numbers[4]; kind) {
    case Line:
    case PolyLine: {
        const Points points = getPoints(9, INT64_MAX, kind == Line ? 2 : 3);
        return AddPolyLine(attributes, box, number, &points);
    }
    case Arc: {
        TCAngle start = TCAngle::FromRadians(EntryOf(numbers, 14)),
                end   = TCAngle::FromRadians(EntryOf(numbers, 15));
        if (start.Get() != 0 || end.Get() != fullTurn) {
            start.Normalise();
            end.Normalise();
        }
        return AddArc(attributes, box, number, {EntryOf(numbers, 9), pageHeight - EntryOf(numbers, 10)},
                      EntryOf(numbers, 11), &start, &end);
    }
    case Spline: {
        const int64_t count  = EntryOf(integers, 3);
        const Points  points = getPoints(2 * count + 16, 4 * count + 16, 2);
        return AddSpline(attributes, box, number, &points);
    }
    case Text:
        return AddText(attributes, box, numbers[8], FirstOf(longTexts), FirstOf(shortTexts));
    case Rectangle:
        return AddRectangle(attributes, box, number);
    case Image:
        return AddImage(attributes, box, number, EntryOf(integers, 2), EntryOf(integers, 3),
                        EntryOf(integers, 4), EntryOf(blobs, 1).data(), countBytes(1, 6));
    case RoundedRectangle:
        return AddRoundedRectangle(attributes, box, number);
    case Metafile:
        return AddMetafile(attributes, box, number, EntryOf(blobs, 0).data(), countBytes(0, 1));
    }
}

} // namespace TovixGDI
