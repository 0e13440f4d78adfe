#include "src/movies/SWFExporter.h"

#include "platform/base/ByteWriter.h"
#include "platform/codecs/Libraries.h"
#include "platform/objects/FileName.h"
#include "platform/swf/Pixels.h"
#include "src/bitmaps/Bitmap.h"
#include "src/render/DrawingSessions.h"

namespace TovixGDI {

int CSWFExporter::AddImage(const CBitmap& bitmap, DWORD checksum, int setting) {
    TovixSWF::Pixels read = TovixSWF::ReadPixels(TovixIMG::PictureOf(bitmap));
    TovixSWF::Premultiply(read);

    // Our BMP codec would lay the alpha over white. The height is negative: the top row comes first.
    constexpr int headBytes = 54;
    ByteWriter    bmp;
    bmp.U8('B').U8('M').U32(headBytes + std::ssize(read.bgra)).U32(0).U32(headBytes);
    bmp.U32(40).U32(read.size.cx).U32(-read.size.cy).U16(1).U16(32).Zeros(24).Bytes(read.bgra);

    const TCFileName file(TCFileName::GetTempPathName(false) + Format(u"%d.bmp", intptr_t(&bitmap)));
    if (!file.Save(bmp.bytes.data(), bmp.bytes.size()))
        return -1;
    const AtScopeEnd remove([&] { file.DeleteFile(); });
    return AddImageFromFilename(file, checksum, setting);
}

} // namespace TovixGDI
