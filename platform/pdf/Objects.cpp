#include "platform/pdf/Objects.h"

#include "platform/base/Text.h"
#include "platform/common/Bands.h"
#include "platform/common/Compress.h"
#include "platform/pdf/Document.h"

#include <algorithm>

namespace TovixPDF {
namespace {

constexpr size_t mostQueued = 48 << 20, leastSpare = 1 << 18; // bytes
constexpr char   hexDigits[] = "0123456789ABCDEF";

bool IsDelimiter(char letter) {
    return std::string_view(" \n()<>[]{}/%").find(letter) != std::string_view::npos;
}

} // namespace

Box Box::Normalized() const {
    return {std::min(left, right), std::min(bottom, top), std::max(left, right), std::max(bottom, top)};
}

Syntax& Syntax::operator<<(std::string_view tokens) {
    const auto parts = [](char letter) { return (letter < '0' || letter > '9') && IsDelimiter(letter); };
    if (!text.empty() && !tokens.empty() && !parts(text.back()) && !parts(tokens[0]))
        text += ' ';
    text += tokens;
    return *this;
}

Syntax& Syntax::Fixed(int64_t number, int decimals) {
    char        digits[32];
    char* const end   = std::end(digits);
    char*       first = end;
    uint64_t    rest  = number < 0 ? -uint64_t(number) : number;
    for (int i = 0; i < decimals; ++i, rest /= 10)
        if (rest % 10 || first != end)
            *--first = char('0' + rest % 10);
    if (first != end)
        *--first = '.';
    do
        *--first = char('0' + rest % 10);
    while (rest /= 10);
    if (number < 0)
        *--first = '-';
    return *this << std::string_view(first, end);
}

Syntax& Syntax::Real(double number, int decimals) {
    constexpr double powers[] = {1, 1e1, 1e2, 1e3, 1e4, 1e5, 1e6, 1e7, 1e8};
    if (!(std::abs(number) <= INT32_MAX))
        document->Fail(ValueError, "A number is not finite, or too large");
    return Fixed(std::llround(number * powers[decimals]), decimals);
}

Syntax& Syntax::operator<<(Ref object) { return *this << object.number << "0 R"; }

Syntax& Syntax::operator<<(Name name) {
    constexpr size_t longest =
        127; // that readers take; a longer one keeps its start, and stays apart from others
    std::string letters(name.utf8);
    std::erase(letters, '\0');
    if (letters.size() > longest) {
        size_t kept = longest - 8;
        while (kept > 0 && (letters[kept] & 0xC0) == 0x80)
            --kept;
        letters =
            letters.substr(0, kept) + FormatA("%08X", TCCRC32::DataCRC32(letters.data(), letters.size()));
    }
    text += '/';
    for (const BYTE letter : letters)
        if (letter > ' ' && letter < 0x7F && letter != '#' && !IsDelimiter(letter))
            text += char(letter);
        else
            text += {'#', hexDigits[letter >> 4], hexDigits[letter & 15]};
    return *this << " ";
}

Syntax& Syntax::operator<<(Text words) {
    const auto isPlain = [](char16_t unit) {
        return (unit >= ' ' && unit < 0x7F) || unit == '\n' || unit == '\r';
    };
    if (std::ranges::all_of(words.units, isPlain))
        return *this << Literal{ToUtf8(words.units)};
    return *this << Hex{u"\uFEFF" + CString(words.units)};
}

Syntax& Syntax::operator<<(Literal literal) {
    text += '(';
    for (const char letter : literal.bytes) {
        // Ghostscript reads several bare line feeds as one.
        if (letter == '(' || letter == ')' || letter == '\\' || letter == '\r' || letter == '\n')
            text += '\\';
        text += letter == '\r' ? 'r' : letter == '\n' ? 'n' : letter;
    }
    text += ')';
    return *this;
}

Syntax& Syntax::operator<<(Hex hex) {
    text += '<';
    for (const char16_t unit : hex.units)
        for (const int shift : {12, 8, 4, 0})
            text += hexDigits[unit >> shift & 15];
    text += '>';
    return *this;
}

Syntax& Syntax::operator<<(const Box& box) {
    return *this << "[" << box.left << box.bottom << box.right << box.top << "]";
}

Syntax& Syntax::operator<<(const T2DLtGeneral& map) {
    for (const double factor : {map.m11, map.m21, map.m12, map.m22})
        Real(factor, std::abs(factor) < 1 ? 8 : 6);
    return *this << map.m13 << map.m23;
}

void ObjectFile::Open(std::function<void(Bytes)> output, std::string_view version) {
    sink = std::move(output);
    Write(FormatA("%%PDF-%s\n%%", version) +
          "\xE2\xE3\xCF\xD3\n"); // high bytes tell programs that it is no text
}

Ref ObjectFile::Reserve() {
    offsets.push_back(0);
    return {int(offsets.size()) - 1};
}

Ref ObjectFile::Put(const Syntax& body, Ref reserved) { return Queue({reserved, {body.text}}); }

Ref ObjectFile::PutAsItIs(Stream stream, Ref reserved) {
    return Pack(
        std::move(stream), [](Stream& raw, int) { return std::move(raw); }, reserved);
}

Ref ObjectFile::Pack(Stream stream, Packer pack, Ref reserved) {
    return Queue({reserved, std::move(stream), true, level, std::move(pack)});
}

Stream ObjectFile::Deflated(Stream& raw, int level) {
    return level == 0 ? std::move(raw)
                      : Stream{raw.entries + "/Filter/FlateDecode", Deflate(raw.bytes, level)};
}

Ref ObjectFile::Queue(Waiting object) {
    constexpr size_t worthwhile = 8 << 20; // bytes, which take longer than waiting for each other
    const Ref        ref = object.ref = object.ref ? object.ref : Reserve();
    queuedBytes += sizeof object + object.body.entries.size() + object.body.bytes.size();
    queuedPictures += object.body.bytes.size() >= leastSpare;
    queue.push_back(std::move(object));
    const int threads = queue.back().isStream ? bands::GetMostThreads() : 0;
    if (sink && !openLength &&
        (queuedBytes >= mostQueued || threads == 1 ||
         (threads > 0 && queuedPictures >= threads && queuedBytes >= worthwhile)))
        Flush();
    return ref;
}

std::vector<BYTE> ObjectFile::TakeSpare() {
    std::vector<BYTE> memory;
    if (!spares.empty()) {
        memory = std::move(spares.back());
        spares.pop_back();
        spareBytes -= memory.capacity();
    }
    return memory;
}

void ObjectFile::ReturnSpare(std::vector<BYTE> memory) {
    if (memory.capacity() < leastSpare || spareBytes + memory.capacity() > mostQueued)
        return;
    spareBytes += memory.capacity();
    spares.push_back(std::move(memory));
}

void ObjectFile::Flush() {
    std::vector<Waiting> objects = std::exchange(queue, {});
    queuedBytes                  = 0;
    queuedPictures               = 0;

    std::vector<Waiting*> streams;
    for (Waiting& object : objects)
        if (object.isStream)
            streams.push_back(&object);
    std::vector<std::vector<BYTE>> left(streams.size());
    ParallelFor(int(streams.size()), [&](int i) {
        Stream raw       = std::move(streams[i]->body);
        streams[i]->body = streams[i]->pack(raw, streams[i]->level);
        if (raw.bytes.capacity() >= leastSpare && raw.bytes.capacity() < mostQueued)
            left[i] = std::move(raw.bytes);
    });
    for (std::vector<BYTE>& memory : left)
        ReturnSpare(std::move(memory));

    for (const Waiting& object : objects) {
        const auto& [entries, bytes] = object.body;
        offsets[object.ref.number]   = position;
        Write(std::to_string(object.ref.number) + " 0 obj\n");
        if (object.isStream) {
            Write("<<" + entries + "/Length " + std::to_string(bytes.size()) + ">>\nstream\n");
            Write({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
            Write("\nendstream");
        } else {
            Write(entries);
        }
        Write("\nendobj\n");
    }
}

Ref ObjectFile::BeginStream(const std::string& entries) {
    Flush();
    const Ref ref       = Reserve();
    openLength          = Reserve();
    offsets[ref.number] = position;
    Write(FormatA("%d 0 obj\n<<%s/Length %d 0 R>>\nstream\n", ref.number, entries, openLength.number));
    openStart = position;
    return ref;
}

void ObjectFile::Continue(Bytes bytes) {
    if (!bytes.empty())
        Write({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
}

void ObjectFile::EndStream() {
    const uint64_t length = position - openStart;
    Write("\nendstream\nendobj\n");
    Queue({std::exchange(openLength, {}), {std::to_string(length)}});
}

// Nothing: empties the buffer.
void ObjectFile::Write(std::string_view bytes) {
    constexpr size_t bufferSize = 64 << 10;
    const auto       send       = [&](std::string_view all) {
        sink({reinterpret_cast<const BYTE*>(all.data()), all.size()});
    };
    position += bytes.size();
    if (bytes.empty() || buffer.size() + bytes.size() > bufferSize)
        send(std::exchange(buffer, {}));
    if (bytes.size() > bufferSize)
        send(bytes);
    else
        buffer += bytes;
}

void ObjectFile::Close(std::string_view trailerEntries, std::string_view identity) {
    constexpr uint64_t mostInTable = 9'999'999'999;
    Flush();
    for (size_t number = 1; number < offsets.size(); ++number)
        if (offsets[number] == 0) // reserved for something that was left out
            Queue({{int(number)}, {"null"}});
    Flush();
    const uint64_t start = position;
    if (start > mostInTable)
        throw CFileException(CFileException::diskFull);

    std::string table = FormatA("xref\n0 %d\n0000000000 65535 f \n", offsets.size());
    for (size_t number = 1; number < offsets.size(); ++number)
        table += FormatA("%010d 00000 n \n", offsets[number]);
    Write(table);

    const std::hash<std::string_view> hash;
    const std::string                 id = FormatA("<%016X%016X>", hash(table), hash(identity));
    Write(FormatA("trailer\n<</Size %d%s/ID[%s%s]>>\nstartxref\n%d\n%%%%EOF\n", offsets.size(),
                  trailerEntries, id, id, start));
    Write({});
}

} // namespace TovixPDF
