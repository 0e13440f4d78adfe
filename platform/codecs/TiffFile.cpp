#include "platform/codecs/TiffFile.h"

#include <climits>

namespace TovixIMG {

namespace {

template <class Stream>
Stream& StreamOf(thandle_t handle) {
    return *static_cast<Stream*>(handle);
}

template <class Stream>
toff_t Size(thandle_t handle) {
    return StreamOf<Stream>(handle).bytes.size();
}

template <class Stream>
toff_t Seek(thandle_t handle, toff_t offset, int whence) {
    uint64_t& position = StreamOf<Stream>(handle).position;
    position = offset + (whence == SEEK_CUR ? position : whence == SEEK_END ? Size<Stream>(handle) : 0);
    return position;
}

tmsize_t Read(thandle_t handle, void* to, tmsize_t count) { return StreamOf<Input>(handle).Read(to, count); }

tmsize_t Write(thandle_t handle, void* from, tmsize_t count) {
    return StreamOf<Output>(handle).Write(from, count) ? count : -1;
}

// Spares libtiff a copy of each strip. It only reads there.
int Map(thandle_t handle, void** base, toff_t* size) {
    *base = const_cast<BYTE*>(StreamOf<Input>(handle).bytes.data());
    *size = Size<Input>(handle);
    return true;
}

tmsize_t Refuse(thandle_t, void*, tmsize_t) { return 0; }
int      Silence(TIFF*, void*, const char*, const char*, va_list) { return true; }

template <class Stream>
TiffFile Open(Stream& stream, const char* mode, TIFFReadWriteProc read, TIFFReadWriteProc write,
              TIFFMapFileProc map) {
    const std::unique_ptr<TIFFOpenOptions, Freeing<TIFFOpenOptionsFree>> options(TIFFOpenOptionsAlloc());
    if (!options)
        return nullptr;
    TIFFOpenOptionsSetErrorHandlerExtR(options.get(), Silence, nullptr);
    TIFFOpenOptionsSetWarningHandlerExtR(options.get(), Silence, nullptr);
    TIFFOpenOptionsSetMaxSingleMemAlloc(options.get(), INT_MAX);
    return TiffFile(TIFFClientOpenExt(
        "picture", mode, &stream, read, write, Seek<Stream>, [](thandle_t) { return 0; }, Size<Stream>, map,
        nullptr, options.get()));
}

} // namespace

TiffFile OpenTiff(Input& input) { return Open(input, "r", Read, Refuse, Map); }
TiffFile OpenTiff(Output& output) { return Open(output, "w", Refuse, Write, nullptr); }

} // namespace TovixIMG
