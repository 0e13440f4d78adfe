/*
 * Encodes a view as PNG and saves it where PicturePath says; a failed save fails the test but lets
 * it continue.
 */
#include "tests/support/Pictures.h"

#include "platform/base/Text.h"
#include "platform/codecs/Libraries.h"
#include "tests/support/Files.h"

#include <gtest/gtest.h>

namespace test {

void Show(const TovixPixels::View& view, const std::string& name) {
    const auto file = TovixIMG::Codec::FindByExtension(u"png")->Encode({view});
    EXPECT_TRUE(TovixIMG::SaveFile(file, FromUtf8(PicturePath(name + ".png")))) << name;
}

} // namespace test
