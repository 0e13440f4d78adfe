#pragma once

#include "platform/base/Rect.h"
#include "platform/objects/FileName.h"
#include "platform/objects/RefCount.h"

#include <memory>
#include <variant>

class CDC;

namespace TovixDC {
struct Wmf;
struct Emf;
} // namespace TovixDC

using HMETAFILE    = std::shared_ptr<const TovixDC::Wmf>;
using HENHMETAFILE = std::shared_ptr<const TovixDC::Emf>;

// What render contexts need of the rooms that stand on them

namespace TovixGDI {

class CBitmap;
class CRenderContext;

// A picture of a document, which may have to be loaded first
class IPictureResource {
public:
    virtual ~IPictureResource() = default;

    // Null: it cannot be had. Unless the full picture is asked for, a small copy will do.
    virtual Kernel::CPtr<const CBitmap> GetBitmap(bool full) const = 0;

    // For output that lasts: at its own size, even if memory has left it smaller. Let go of it soon.
    virtual Kernel::CPtr<const CBitmap> GetFullBitmap() const;

    virtual const TCFileName& GetFileName() const     = 0;
    virtual CSize             GetOriginalSize() const = 0; // in pixels
};

// A picture that is cut into tiles of one size, counted in reading order
class IPictureTube {
public:
    virtual ~IPictureTube() = default;

    virtual unsigned       GetNumberOfTiles() const             = 0; // may load it
    virtual const CBitmap* GetBitmapTileAtIndex(unsigned) const = 0; // null: none
    virtual CSize          GetOriginalSize() const              = 0; // of the whole picture, in pixels
};

// How a border is made of the 3 by 3 tiles of a tube. A corner is drawn where both of its sides are.
namespace BorderFlags {
enum : DWORD {
    Left         = 0x1,
    Right        = 0x2,
    Top          = 0x4,
    Bottom       = 0x8,
    AllSides     = 0xF,
    LayoutMask   = 0x300,
    SinglePieces = 0x100,  // bands as thick as the size says, and one stretched piece along each
    Stretched    = 0x200,  // the whole picture stretched over the rectangle
    SidesOnly    = 0x2000, // the inner box is inset from the left and right only
    Centre       = 0x8000,
    AsMask       = 0x10000 // a bitmap that is made for it has 8 bits
};
}

using RC_BorderFlags = DWORD;

using MetafileHandle = std::variant<HMETAFILE, HENHMETAFILE>;

// Plays a metafile into a logical rectangle: as drawing calls of the render context or, when a device context
// is given, straight onto that. False: it cannot be played, and a picture box stands for it.
using MetafilePlayer = bool (*)(CRenderContext&, const MetafileHandle&, const CRect&, int options,
                                CDC* direct);

MetafilePlayer SetMetafilePlayer(MetafilePlayer); // answers the previous one; at first there is none

} // namespace TovixGDI
