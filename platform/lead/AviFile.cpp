#include "platform/lead/AviFile.h"

#include "platform/base/ByteWriter.h"
#include "platform/pixels/PixelStore.h"

#include <algorithm>

namespace Lead {

using Bytes = std::span<const BYTE>;

namespace {

constexpr size_t chunkHeadSize = 8, indexEntrySize = 16;
constexpr DWORD  hasIndex = 0x10, keyFrame = 0x10;

constexpr DWORD Name(const char (&text)[5]) { return text[0] | text[1] << 8 | text[2] << 16 | text[3] << 24; }

constexpr DWORD frameChunk = Name("00db");

ByteWriter& PutChunk(ByteWriter& to, DWORD name, const ByteWriter& content) {
    return to.U32(name).U32(content.bytes.size()).Bytes(content.bytes);
}

} // namespace

AviFile::~AviFile() {
    if (isOpen)
        file.Abort();
}

// All that comes before the frames. Its size does not depend on their number.
std::vector<BYTE> AviFile::MakeHead() const {
    ByteWriter general, stream, streamList, headerList, head;
    general.U32(1000000 / rate).U32(frameSize * rate).U32(0).U32(hasIndex).U32(frameCount).U32(0).U32(1);
    general.U32(frameSize).U32(width).U32(height).Zeros(16);
    stream.U32(Name("vids")).U32(Name("DIB ")).Zeros(12).U32(1).U32(rate).U32(0).U32(frameCount);
    stream.U32(frameSize).U32(-1).U32(0).U32(0).U16(width).U16(height);

    PutChunk(PutChunk(streamList.U32(Name("strl")), Name("strh"), stream), Name("strf"), {format});
    PutChunk(PutChunk(headerList.U32(Name("hdrl")), Name("avih"), general), Name("LIST"), streamList);

    const size_t movieSize = 4 + frameCount * (chunkHeadSize + frameSize);
    head.U32(Name("RIFF"));
    head.U32(4 + 3 * chunkHeadSize + headerList.bytes.size() + movieSize + frameCount * indexEntrySize);
    PutChunk(head.U32(Name("AVI ")), Name("LIST"), headerList);
    return head.U32(Name("LIST")).U32(movieSize).U32(Name("movi")).bytes;
}

bool AviFile::Open(const CString& path, const pixels::View& firstFrame, int framesPerSecond) try {
    format = firstFrame.IsEmpty() || isOpen || framesPerSecond < 1 ? std::vector<BYTE>()
                                                                   : pixels::ToDib(firstFrame);
    if (format.empty())
        return false;
    frameSize = format.size() - pixels::DibRowsOffset(format);
    format.resize(format.size() - frameSize);
    width      = firstFrame.width;
    height     = firstFrame.height;
    rate       = framesPerSecond;
    frameCount = 0;

    isOpen = file.Open(path, CFile::modeCreate | CFile::modeWrite);
    if (const std::vector<BYTE> head = MakeHead(); isOpen)
        file.Write(head.data(), head.size());
    return isOpen;
} catch (const CFileException&) {
    return false;
}

bool AviFile::Fits(const pixels::View& frame) const {
    const std::vector<BYTE> packed = pixels::ToDib(frame);
    return packed.size() == format.size() + frameSize &&
           std::ranges::equal(format, Bytes(packed).first(format.size()));
}

bool AviFile::Write(const pixels::View& frame) try {
    const std::vector<BYTE> packed = isOpen ? pixels::ToDib(frame) : std::vector<BYTE>();
    if (packed.size() != format.size() + frameSize || !isOpen ||
        !std::ranges::equal(format, Bytes(packed).first(format.size())) ||
        file.GetPosition() + 2 * chunkHeadSize + frameSize + (frameCount + 1) * indexEntrySize > INT32_MAX)
        return false;
    file.Write(ByteWriter().U32(frameChunk).U32(frameSize).bytes.data(), chunkHeadSize);
    file.Write(packed.data() + format.size(), frameSize);
    ++frameCount;
    return true;
} catch (const CFileException&) {
    return false;
}

// The index counts from the word "movi".
bool AviFile::Close() try {
    if (!isOpen)
        return false;
    ByteWriter entries, index;
    for (int frame = 0; frame < frameCount; ++frame)
        entries.U32(frameChunk).U32(keyFrame).U32(4 + frame * (chunkHeadSize + frameSize)).U32(frameSize);
    PutChunk(index, Name("idx1"), entries);
    file.Write(index.bytes.data(), index.bytes.size());

    const std::vector<BYTE> head = MakeHead();
    file.Seek(0, SEEK_SET);
    file.Write(head.data(), head.size());
    file.Close();
    isOpen = false;
    return true;
} catch (const CFileException&) {
    return false;
}

} // namespace Lead
