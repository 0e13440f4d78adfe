// PostScript files, and what they become
#pragma once

#include "TovixGDI/Devices.h"
#include "TovixGDI/Eps.h"
#include "TovixGDI/Metafiles.h"
#include "tests/support/Files.h"
#include "tests/support/Metafiles.h"

#include <gmock/gmock.h>

namespace test {

using namespace TovixGDI;
using Kernel::CPtr, Kernel::MakePtr;
using File = std::vector<BYTE>;

constexpr COLORREF white = RGB(255, 255, 255), red = RGB(255, 0, 0);

inline File AsFile(std::string_view text) { return File(text.begin(), text.end()); }

// A page of 72 x 36 points, long enough to be taken for EPS
inline File Program(const std::string& body, const std::string& comments = "%%BoundingBox: 0 0 72 36\n") {
    return AsFile("%!PS-Adobe-3.0 EPSF-3.0\n" + comments + "%%EndComments\n%" + std::string(100, '-') + "\n" +
                  body + "\n");
}

inline const std::string redPage = "1 0 0 setrgbcolor 0 0 72 36 rectfill ";

// With the page for its box
inline std::unique_ptr<TMetaFile> Imported(const File&               file,
                                           Kernel::ColourOrder::Type order = Kernel::ColourOrder::Bgr) {
    tagImportInfo wishes;
    wishes.SetDpi({144, 144});
    wishes.SetColourOrder(order);
    auto drawing = ImportEPS(file, &wishes, nullptr);
    if (drawing)
        FitPage(*drawing, file);
    return drawing;
}

template <class Kind>
std::vector<const Kind*> RecordsOf(const TMetaFile& document) {
    std::vector<const Kind*> found;
    document.GetRecords().ForEachConstRecord([&](const TMetafileRecord& record) {
        if (const auto* const wanted = dynamic_cast<const Kind*>(&record))
            found.push_back(wanted);
    });
    return found;
}

// What lies in a box of the page, in points from its lower left corner
inline CPtr<CBitmap> Played(const TMetaFile& document, const CRect& box, int pixelsPerPoint = 2) {
    CBitmapRC page;
    page.Create({box.Width() * pixelsPerPoint, box.Height() * pixelsPerPoint}, CBitmapRC::Depth32,
                CRect(box.left * 1000, -box.bottom * 1000, box.right * 1000, -box.top * 1000));
    page.Clear(0xFFFFFFFF);
    document.Play(&page, document.GetBBox());
    return page.DetachBitmap();
}

} // namespace test
