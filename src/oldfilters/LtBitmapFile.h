#pragma once

#include "platform/lead/Lead.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/winmetafile/GDIMetafile.h"

namespace TovixGDI {

// Carries a bitmap to the older filters' exports. It neither draws nor converts.
class CLtBitmapFile : public CGDIMetafile {
    TOVIX_CLASS(CLtBitmapFile)

public:
    void                         SetBitmap(CBitmap* counted) { bitmap = counted; }
    const Kernel::CPtr<CBitmap>& GetBitmap() const { return bitmap; }
    Kernel::CPtr<CLtBitmap>      GetLtBitmap() const; // itself, or a copy of one of another class

    // Not supported: null, and an empty one
    virtual LeadBitmap* GetBitmapHandle() const;
    virtual LeadBitmap  DetachBitmapHandle();

private:
    Kernel::CPtr<CBitmap> bitmap;
};

// A bitmap that knows its place in an animation
class CAnimFrame : public CLtBitmap {
    TOVIX_CLASS(CAnimFrame)

public:
    void  SetPlacement(const CRect& place) { placement = place; }
    CRect GetPlacement() const { return placement; }

private:
    CRect placement;
};

} // namespace TovixGDI
