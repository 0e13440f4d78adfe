/*
 * Turns pixel views into bitmaps and bitmaps back into values that the filter tests can compare. A
 * test usually makes a picture with `BitmapOf` or `Fading`, saves it through the fixture's
 * `filters`, passes the data on with `BytesOf` and checks single pixels with `Seen` or all
 * channels with `Levels`. `User` answers dialogs through the global `Host().dialog`, so it acts on
 * the whole process.
 */
#pragma once

#include "TovixGDI/Bitmaps.h"
#include "TovixGDI/Codecs.h"
#include "TovixGDI/Filters.h"
#include "TovixGDI/Host.h"
#include "platform/pixels/PixelServices.h"
#include "tests/support/Filters.h"
#include "tests/support/Pixels.h"
#include "tests/support/Workshop.h"

#include <gmock/gmock.h>

namespace TovixGDI {

using namespace test;
using Kernel::CPtr;
using Kernel::MakePtr;
using testing::HasSubstr;
using TovixIMG::PictureOf;
using TovixPixels::Layout;
using TovixPixels::View;

namespace Formats = Kernel::SupportedFormat;

inline CPtr<CLtBitmap> BitmapOf(const View& view, int bitsPerPixel) {
    const auto bitmap = MakePtr<CLtBitmap>(CSize(view.width, view.height), bitsPerPixel);
    Kernel::CopyPixels(*bitmap, view);
    return bitmap;
}

// Columns that are opaque, half transparent and clear, in thirds
inline CPtr<CLtBitmap> Fading(int width = 45, int height = 37) {
    const auto  bitmap = BitmapOf(Photograph(width, height), 32);
    const CRect half(width / 3, 0, width, height), clear(2 * width / 3, 0, width, height);
    // The order matters: `half` reaches to the right edge and `clear` then overwrites its last
    // part. At width 45, columns 0 to 14 stay opaque, 15 to 29 get 128 and 30 to 44 get 0.
    Kernel::SetAlpha(*bitmap, 128, &half);
    Kernel::SetAlpha(*bitmap, 0, &clear);
    return bitmap;
}

inline DWORD Seen(const CBitmap& bitmap, int x, int y) {
    // Colours are indexed row by row without gaps: in a bitmap 45 wide, (2, 1) is entry 47. The
    // coordinates are not checked.
    return ColoursOf(bitmap.GetSourceView())[y * bitmap.Width() + x];
}

// In the order of their names
inline std::vector<BYTE> Levels(const CBitmap& bitmap) {
    const View view = In(bitmap.IsCMYK() ? Layout::Cmyk32 : Layout::Rgb24, bitmap);
    return {view.bits, view.bits + view.pitch * view.height};
}

inline Filter::Bytes BytesOf(const Filter::RawData& file) { return {file->GetData(), file->GetSize()}; }

class WithFilters : public testing::Test {
protected:
    Filter::RawData Saved(const CBitmap& bitmap, const GUID& format) {
        Filter::RawData file;
        EXPECT_TRUE(filters.Save(&bitmap, file, format, -1, CompressionPreset::Default, false));
        // A failed save is reported above but does not stop the test, so callers get empty data in
        // place of null and can still use `BytesOf`.
        return file ? file : MakePtr<Kernel::RefRawData>(0);
    }

    Filters               filters;
    const Workshop        shop;
    const CPtr<CLtBitmap> photo = BitmapOf(Photograph(45, 37), 24);
};

// Host().dialog while it lives
template <class Model>
struct User {
    explicit User(std::function<bool(Model&)> act) {
        Host().dialog = [act](std::any& model, int number) {
            // A dialog other than the expected one fails here, and a model of another type makes
            // `any_cast` throw.
            EXPECT_EQ(number, Model::IDD);
            return act(*std::any_cast<Model*>(model));
        };
    }
    // Resets to null, not to an earlier handler, so two of these must not be nested.
    ~User() { Host().dialog = nullptr; }
};

} // namespace TovixGDI
