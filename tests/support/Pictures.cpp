#include "tests/support/Pictures.h"

#include "platform/pixels/PixelRows.h"
#include "tests/support/Files.h"

#include <png.h>

namespace test {

void Show(const pixels::View& view, const std::string& name) {
    const bool alpha =
        view.alphaCounts && (pixels::Describe(view.layout).alpha || view.transparentIndex >= 0);
    std::vector<pixels::Colour32> colours(size_t(view.width) * view.height);
    for (int y = 0; y < view.height; ++y)
        pixels::GetColourRows<pixels::Colour32>(view.layout)
            .read(view, 0, y, view.width, colours.data() + size_t(y) * view.width);
    if (!alpha)
        for (pixels::Colour32& colour : colours)
            colour |= 0xFF000000;

    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    image.width   = view.width;
    image.height  = view.height;
    image.format  = PNG_FORMAT_RGBA;
    png_image_write_to_file(&image, PicturePath(name + ".png").c_str(), 0, colours.data(), 0, nullptr);
}

} // namespace test
