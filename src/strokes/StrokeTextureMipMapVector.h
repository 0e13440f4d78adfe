#pragma once

#include "src/bitmaps/Bitmap.h"

namespace TovixGDI {

// Smaller copies of one texture, the largest first. A null ends them.
class CStrokeTextureMipMapVector : public TCObject {
    TOVIX_CLASS(CStrokeTextureMipMapVector)
public:
    CStrokeTextureMipMapVector() = default;
    explicit CStrokeTextureMipMapVector(const CBitmap& texture);

    // Lowers the ink, or the alpha, of the first and the last row: strokes have no soft edges of their own.
    static void FadeEdges(CBitmap&);

    CBitmap* GetSmallest(int leastHeight) const; // null: none is that high

    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

    std::vector<Kernel::CPtr<CBitmap>> levels;
};

} // namespace TovixGDI
