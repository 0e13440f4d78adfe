#pragma once

#include "src/winmetafile/DiBitmap.h"

namespace TovixGDI {

// A picture of which only some pixels are drawn: those that are at least half white in a second one of the
// same size. It has no stored form. The keep flags change nothing: a bitmap always stays the caller's.
class CTransparentBitmap : public CGDIMetafile {
    TOVIX_CLASS(CTransparentBitmap)
public:
    static std::unique_ptr<CDiBitmap> ToDIB(const CLtBitmap&, bool keep = true);

    CDiBitmap* GetForegroundBitmap() const { return foreground.get(); }
    CDiBitmap* GetTransparentBitmap() const { return mask.get(); }
    void       SetForegroundBitmap(std::unique_ptr<CDiBitmap>); // with its box and units
    void       SetTransparentBitmap(std::unique_ptr<CDiBitmap> picture) { mask = std::move(picture); }

    // Both pictures. False, with only the foreground set, when there is neither a key colour nor alpha.
    bool FromHGlobal(HGLOBAL packedDib, bool copy) override;
    bool FromDIB(const CDiBitmap&);
    bool SetFromLtBitmap(const CLtBitmap&, bool keep = true);

    bool SetForegroundFromLtBitmap(const CLtBitmap&, bool keep = true);
    bool SetTransparentFromLtBitmap(const CLtBitmap&, bool keep = true); // its key colour, or else its alpha
    bool SetTransparentFromAlpha(const CLtBitmap&, bool invert, bool keep = true);
    bool SetTransparentFromLtBitmapColour(const CLtBitmap&, bool keep = true);

    void Draw(CDC*, const CRect& target) const override; // nothing unless it has both pictures

private:
    bool SetMask(const CLtBitmap* levels, bool invert);

    std::unique_ptr<CDiBitmap> foreground, mask;
};

} // namespace TovixGDI
