#include "platform/lead/AviFile.h"

#include "platform/base/ByteWriter.h"
#include "platform/codecs/Libraries.h"
#include "platform/pixels/PixelStore.h"

#include <algorithm>

namespace Lead {

using Bytes = std::span<const BYTE>;

namespace {

constexpr size_t chunkHeadSize = 8, indexEntrySize = 16;
constexpr DWORD  hasIndex = 0x10, keyFrame = 0x10;

constexpr DWORD Name(const char (&text)[5]) { return text[0] | text[1] << 8 | text[2] << 16 | text[3] << 24; }

size_t GetChunkSize(size_t length) { return chunkHeadSize + length + length % 2; }

bool Refuse(const char* cause) { return TellUnsaved(std::runtime_error(cause)); }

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
    const size_t frameCount = lengths.size();
    const bool   isJpeg     = compressor == MotionJpeg;

    ByteWriter general, stream, frame, streamList, headerList, head;
    general.U32(1000000 / rate).U32(frameSize * rate).U32(0).U32(hasIndex).U32(frameCount).U32(0).U32(1);
    general.U32(frameSize).U32(width).U32(height).Zeros(16);
    stream.U32(Name("vids"))
        .U32(isJpeg ? Name("MJPG") : Name("DIB "))
        .Zeros(12)
        .U32(1)
        .U32(rate)
        .U32(0)
        .U32(frameCount);
    stream.U32(frameSize).U32(-1).U32(0).U32(0).U16(width).U16(height);
    if (isJpeg)
        frame.U32(sizeof(BITMAPINFOHEADER))
            .U32(width)
            .U32(height)
            .U16(1)
            .U16(24)
            .U32(Name("MJPG"))
            .U32(frameSize)
            .Zeros(16);
    else
        frame.Bytes(format);

    PutChunk(PutChunk(streamList.U32(Name("strl")), Name("strh"), stream), Name("strf"), frame);
    PutChunk(PutChunk(headerList.U32(Name("hdrl")), Name("avih"), general), Name("LIST"), streamList);

    head.U32(Name("RIFF"));
    head.U32(4 + 3 * chunkHeadSize + headerList.bytes.size() + movieSize + frameCount * indexEntrySize);
    PutChunk(head.U32(Name("AVI ")), Name("LIST"), headerList);
    return head.U32(Name("LIST")).U32(movieSize).U32(Name("movi")).bytes;
}

bool AviFile::Open(const CString& path, const TovixPixels::View& firstFrame, int framesPerSecond,
                   Compressor chosen, int jpegQuality) try {
    format = firstFrame.IsEmpty() || isOpen || framesPerSecond < 1 ? std::vector<BYTE>()
                                                                   : TovixPixels::ToDib(firstFrame);
    if (format.empty())
        return false;
    frameSize = format.size() - TovixPixels::DibRowsOffset(format);
    format.resize(format.size() - frameSize);
    width      = firstFrame.width;
    height     = firstFrame.height;
    rate       = framesPerSecond;
    compressor = chosen;
    quality    = std::clamp(jpegQuality, 1, 100);
    movieSize  = 4; // its name
    lengths.clear();

    CFileException error;
    isOpen = file.Open(path, CFile::modeCreate | CFile::modeWrite, &error);
    if (!isOpen)
        return TellUnsaved(error);
    const std::vector<BYTE> head = MakeHead();
    file.Write(head.data(), head.size());
    return true;
} catch (const CFileException& error) {
    return TellUnsaved(error);
}

DWORD AviFile::GetChunkName() const { return compressor == Uncompressed ? Name("00db") : Name("00dc"); }

bool AviFile::HasFormat(Bytes packed) const {
    return packed.size() == format.size() + frameSize &&
           std::ranges::equal(format, packed.first(format.size()));
}

bool AviFile::Fits(const TovixPixels::View& frame) const { return HasFormat(TovixPixels::ToDib(frame)); }

bool AviFile::Write(const TovixPixels::View& frame) try {
    const std::vector<BYTE> packed = TovixPixels::ToDib(frame);
    if (!isOpen)
        return false;
    if (!HasFormat(packed))
        return Refuse("the frames of a film differ in size, depth or palette");

    Bytes             content = Bytes(packed).last(frameSize);
    TovixIMG::RawData picture;
    if (compressor == MotionJpeg) {
        picture = TovixIMG::LibJPEG::GetCodec().Encode({frame}, {.compression = quality});
        content = picture ? picture->GetBytes() : Bytes();
    }
    const size_t size = GetChunkSize(content.size());
    if (content.empty())
        return false;
    if (file.GetPosition() + size + chunkHeadSize + (lengths.size() + 1) * indexEntrySize > INT32_MAX)
        return Refuse("an AVI film holds no more than 2 GB");

    file.Write(ByteWriter().U32(GetChunkName()).U32(content.size()).bytes.data(), chunkHeadSize);
    file.Write(content.data(), content.size());
    file.Write("", content.size() % 2);
    lengths.push_back(DWORD(content.size()));
    movieSize += size;
    return true;
} catch (const CFileException& error) {
    return TellUnsaved(error);
}

// The index counts from the word "movi".
bool AviFile::Close() try {
    if (!isOpen)
        return false;
    ByteWriter entries, index;
    for (size_t place = 4; const DWORD length : lengths) {
        entries.U32(GetChunkName()).U32(keyFrame).U32(place).U32(length);
        place += GetChunkSize(length);
    }
    PutChunk(index, Name("idx1"), entries);
    file.Write(index.bytes.data(), index.bytes.size());

    const std::vector<BYTE> head = MakeHead();
    file.Seek(0, SEEK_SET);
    file.Write(head.data(), head.size());
    file.Close();
    isOpen = false;
    return true;
} catch (const CFileException& error) {
    return TellUnsaved(error);
}

} // namespace Lead
