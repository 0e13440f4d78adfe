#pragma once

#include "platform/base/Rect.h"
#include "platform/objects/RefCount.h"

#include <memory>
#include <variant>

class CDC;

namespace gdi {
struct Wmf;
struct Emf;
} // namespace gdi

using HMETAFILE    = std::shared_ptr<const gdi::Wmf>;
using HENHMETAFILE = std::shared_ptr<const gdi::Emf>;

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
    virtual CString                     GetFileName() const        = 0;
    virtual CSize                       GetOriginalSize() const    = 0; // in pixels
};

// A bitmap that nobody counts would be deleted by its first holder. Throws when there is no memory to copy
// it.
Kernel::CPtr<const CBitmap> ShareOrCopy(const CBitmap&);

using MetafileHandle = std::variant<HMETAFILE, HENHMETAFILE>;

// Plays a metafile into a logical rectangle: as drawing calls of the render context or, when a device context
// is given, straight onto that. False: it cannot be played, and a picture box stands for it.
using MetafilePlayer = bool (*)(CRenderContext&, const MetafileHandle&, const CRect&, int options,
                                CDC* direct);

MetafilePlayer SetMetafilePlayer(MetafilePlayer); // answers the previous one; at first there is none

} // namespace TovixGDI
