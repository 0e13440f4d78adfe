#pragma once

#include "platform/base/Types.h"
#include "platform/geometry/Transform.h"

#include <functional>
#include <optional>
#include <span>

// The syntax of a PDF file, and the way of its objects to the disk

namespace TovixPDF {

class Document;

using Bytes = std::span<const BYTE>;

// The number of an object; 0: none
struct Ref {
    int number = 0;

    explicit operator bool() const { return number != 0; }
    auto     operator<=>(const Ref&) const = default;
};

// In points, y up
struct Box {
    double left = 0, bottom = 0, right = 0, top = 0;

    double Width() const { return right - left; }
    double Height() const { return top - bottom; }
    Box    Normalized() const;
};

// What needs escaping on its way into the file
struct Name {
    std::string_view utf8;
};
struct Text {
    std::u16string_view units; // for people to read
};
struct Literal {
    std::string_view bytes;
};
struct Hex {
    std::u16string_view units;
};

// Tokens, parted where they would run together. Bare texts go in as they stand; all that comes from outside
// goes through one of the four above. A number that is not finite fails the document.
class Syntax {
public:
    explicit Syntax(Document& owner) : document(&owner) {}

    Syntax& operator<<(std::string_view);
    Syntax& operator<<(const Syntax& more) { return *this << more.text; }
    Syntax& operator<<(int number) { return Fixed(number, 0); }
    Syntax& operator<<(double number) { return Real(number, 4); }
    Syntax& operator<<(Ref);
    Syntax& operator<<(Name);
    Syntax& operator<<(Text);
    Syntax& operator<<(Literal);
    Syntax& operator<<(Hex);
    Syntax& operator<<(const Box&);          // an array
    Syntax& operator<<(const T2DLtGeneral&); // six numbers

    template <class T>
    Syntax& operator<<(const std::vector<T>& items) {
        *this << "[";
        for (const T& item : items)
            *this << item;
        return *this << "]";
    }

    Syntax& Real(double, int decimals);
    Syntax& Fixed(int64_t, int decimals); // a whole number with the point put in

    Bytes GetBytes() const { return {reinterpret_cast<const BYTE*>(text.data()), text.size()}; }

    std::string text;

private:
    Document* document;
};

// Bytes, and the entries of the dictionary that describes them
struct Stream {
    std::string       entries;
    std::vector<BYTE> bytes;
};

// Numbers the objects and writes them in the order in which they are put. Streams wait until there are enough
// to compress on all processors.
class ObjectFile {
public:
    int level = 6; // of Deflate; 0: streams stay as they are

    // Makes the stream that is written, on any thread, and may leave the other's memory for the next.
    using Packer = std::function<Stream(Stream& raw, int level)>;

    void Open(std::function<void(Bytes)> output, std::string_view version);
    void Close(std::string_view trailerEntries, std::string_view identity); // the second tells it from others
    bool IsEmpty() const { return offsets.size() == 1; }

    Ref Reserve();
    Ref Put(const Syntax&, Ref reserved = {});
    Ref PutAsItIs(Stream, Ref reserved = {});
    Ref Pack(Stream, Packer = Deflated, Ref reserved = {});
    Ref Pack(const Syntax& entries, Bytes bytes) {
        return Pack({entries.text, {bytes.begin(), bytes.end()}});
    }

    // A stream that is too large to hold: it is written as it comes, and all other objects wait for its end.
    Ref  BeginStream(const std::string& entries);
    void Continue(Bytes);
    void EndStream();

    // The memory of streams that have been compressed, for the next pictures to use again: fresh memory takes
    // longer. It may be none.
    std::vector<BYTE> TakeSpare();
    void              ReturnSpare(std::vector<BYTE>);

private:
    struct Waiting {
        Ref    ref;
        Stream body;
        bool   isStream = false;
        int    level    = 0;
        Packer pack     = {};
    };

    static Stream Deflated(Stream& raw, int level);

    Ref  Queue(Waiting);
    void Flush();
    void Write(std::string_view);

    std::function<void(Bytes)>     sink;
    std::string                    buffer;
    uint64_t                       position = 0;
    std::vector<uint64_t>          offsets{0}; // by number; 0: not written
    std::vector<Waiting>           queue;
    size_t                         queuedBytes    = 0;
    int                            queuedPictures = 0; // whose memory the next ones take
    Ref                            openLength;         // of the stream that is being written
    uint64_t                       openStart = 0;
    std::vector<std::vector<BYTE>> spares;
    size_t                         spareBytes = 0;
};

} // namespace TovixPDF
