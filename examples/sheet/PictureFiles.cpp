// One picture, saved in each format and loaded again

#include "Landscape.h"
#include "Panels.h"

#include <TovixGDI/Codecs.h>

namespace sheet {
namespace {

// These files stay in memory. Save and Load also take a path.
template <class Library>
void DrawRoundTrip(CRenderContext& page, const CRect& cell, const CBitmap& picture, const CString& format) {
    // Library supplies static Save and Load functions, and format serves only the caption and the
    // error texts.
    const auto& [loaded, bytes] = Once(cell, [&] {
        CPtr<Kernel::RefRawData> file;
        Require(Library::Save(&picture, file), "a picture could not be saved as " + ToUtf8(format));

        const auto read = MakePtr<CLtBitmap>();
        // Load is tested first, so the size is compared only after it succeeds. Pixels are not
        // compared, since a format such as JPEG may change them.
        Require(Library::Load(file->GetData(), file->GetSize(), read.get()) && read->Size() == picture.Size(),
                "a picture could not be loaded from " + ToUtf8(format));
        // Only the length of the file is kept, for the caption; the encoded data is no longer
        // needed.
        return std::pair(read, file->GetSize());
    });
    // Counts 1000 bytes to the kilobyte and rounds: 52'340 bytes read as 52 kB.
    page.DrawBitmap(loaded.get(), DrawCaption(page, cell, Format(u"%s, %.0f kB", format, bytes / 1000.0)));
}

} // namespace

void DrawPictureFiles(CRenderContext& page, const CRect& area) {
    const CRect body  = DrawHeading(page, area, u"Picture files", u"Saved in each format, and loaded again");
    const auto  cells = Split(body, 6, 1, 14 * pixel);
    // Made once, in the pixel size of the first cell's picture area, so all six formats encode the
    // same picture and their file sizes can be compared.
    const auto  picture = MakeLandscape(InPixels(AboveCaption(cells[0])));

    using namespace TovixIMG;
    DrawRoundTrip<LibPNG>(page, cells[0], *picture, u"PNG");
    DrawRoundTrip<LibJPEG>(page, cells[1], *picture, u"JPEG");
    DrawRoundTrip<LibTiff>(page, cells[2], *picture, u"TIFF");
    DrawRoundTrip<LibGif>(page, cells[3], *picture, u"GIF");
    DrawRoundTrip<LibBMP>(page, cells[4], *picture, u"BMP");
    DrawRoundTrip<LibHDP>(page, cells[5], *picture, u"HD Photo");
}

} // namespace sheet
