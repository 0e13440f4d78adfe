// For the recorder only
#pragma once

#include "src/metafile/Replacements.h"
#include "src/metafile/TMetaFile.h"

#include <array>
#include <unordered_map>

namespace TovixGDI {

class CStroke_Brush;

// The copies of a host's pens and brushes that go into a document. One that is equal to a recent one is that
// one, so a file holds it once; each picture and each stroke brush is copied once.
class AttributeCopies {
public:
    explicit AttributeCopies(TMetaFile& into);
    ~AttributeCopies();

    Kernel::CPtr<const CGDIPen>                    Get(const CGDIPen&);
    Kernel::CPtr<const CGDIBrush>                  Get(const CGDIBrush&);
    std::shared_ptr<const CTransparencyAttributes> Get(const CTransparencyAttributes*);

    // Of a picture that is drawn: the host may change it before it draws it again. Null for null.
    Kernel::CPtr<const CBitmap> GetPicture(const CBitmap*);

private:
    // Rows by hash, each with the most recently used first
    template <class Bundle>
    using Recent = std::array<std::array<Kernel::CPtr<const Bundle>, 4>, 256>;

    template <class Bundle>
    Kernel::CPtr<const Bundle> Get(const Bundle&, Recent<Bundle>&);

    Kernel::CPtr<const CBitmap> GetCopy(const CBitmap&);
    Kernel::CPtr<CFill>         WithOwnPictures(const CFill*); // null: it has none
    void                        GiveOwnBrush(CAttributeBundle& copy);

    TMetaFile&                                     document;
    Recent<CGDIPen>                                pens;
    Recent<CGDIBrush>                              brushes;
    std::shared_ptr<const CTransparencyAttributes> keys;
    Replacements<CBitmap>                          bitmaps;
    Replacements<CStroke_Brush>                    strokeBrushes;

    std::unordered_multimap<DWORD, Kernel::CPtr<const CBitmap>> pictures; // by checksum
};

} // namespace TovixGDI
