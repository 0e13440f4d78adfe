#include "src/movies/SWFExporter.h"

#include "platform/codecs/Libraries.h"
#include "platform/objects/FileName.h"
#include "platform/swf/Pixels.h"
#include "src/bitmaps/Bitmap.h"
#include "src/render/DrawingSessions.h"

namespace TovixGDI {

int CSWFExporter::AddImage(const CBitmap& bitmap, DWORD checksum, int setting) {
    swf::Pixels read = swf::ReadPixels(TovixIMG::PictureOf(bitmap));
    swf::Premultiply(read);
    TovixIMG::Picture picture;
    picture.view.layout = pixels::Layout::Bgr32;
    picture.view.width  = read.size.cx;
    picture.view.height = read.size.cy;
    picture.view.bits   = read.bgra.data();
    picture.view.pitch  = ptrdiff_t(4) * read.size.cx;

    const TCFileName file(TCFileName::GetTempPathName(false) + Format(u"%d.bmp", intptr_t(&bitmap)));
    if (!TovixIMG::SaveFile(TovixIMG::LibBMP::GetCodec().Encode(picture), file))
        return -1;
    const AtScopeEnd remove([&] { file.DeleteFile(); });
    return AddImageFromFilename(file, checksum, setting);
}

} // namespace TovixGDI
