// Five layers of 6 megapixels, multiplied, from their files to one picture

#include "bench/support/Programs.h"
#include "platform/objects/FileName.h"
#include "platform/pixels/PixelServices.h"
#include "tests/support/Filters.h"
#include "tests/support/PspFile.h"

using namespace TovixGDI;

// Times the loading of a five-layer PSP file against ImageMagick, which multiplies five TIFF files
// of the same picture. The picture is saved once as photo.tif before the loop, since each round
// converts it to a.tif. Each round then overwrites layers.psp and a.tif with its own compression,
// so both sides of a comparison read data packed in a like manner.
int main() {
    const bench::WorkingFolder folder;
    test::Filters              filters;
    const TovixPixels::View    photo = test::Photograph(3000, 2000);
    CLtBitmap                  bitmap(CSize(3000, 2000), 32);
    Kernel::CopyPixels(bitmap, photo);

    // The position in this list is also the number given to PspFile, so the order matters.
    const char* const compressions[] = {"none", "RLE", "Zip"};
    filters.Save(&bitmap, u"photo.tif");
    for (int compression = 0; compression < 3; ++compression) {
        const test::PspFile file{
            .size = bitmap.Size(), .layers = {5, {.picture = photo, .mode = 7}}, .compression = compression};
        const std::vector<BYTE> bytes = file.Write();
        TCFileName(u"layers.psp").Save(bytes.data(), bytes.size());
        bench::Run(FormatA("convert photo.tif -alpha set -compress %s a.tif", compressions[compression]));
        Compare(
            FormatA("Five layers, compression %s", compressions[compression]),
            [&] { return filters.Load(u"layers.psp") != nullptr; },
            bench::Peer{"ImageMagick", "convert xc: null:"},
            "convert a.tif a.tif a.tif a.tif a.tif -compose multiply -flatten null:");
    }
}
