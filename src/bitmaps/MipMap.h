#pragma once

#include "src/bitmaps/LtBitmap.h"

namespace TovixGDI {

// A bitmap (level 0) and a chain of copies, each half the size of the one before
class MipMap : public TCObject, public Kernel::CRefCount {
    TOVIX_CLASS(MipMap)

public:
    using Bitmaps = std::vector<Kernel::CPtr<CBitmap>>;

    // Which level serves a size
    struct Get {
        enum Value : int {
            Nearest, // a level until the size is one and a half times its own
            Largest, // the smallest that covers it
            Smallest // the largest that fits into it
        };
    };

    static const CSize DefaultSmallestSubMapSize;

    MipMap() = default;
    MipMap(Kernel::CPtr<CBitmap>, CSize smallest, ResampleOption::Type);
    MipMap(Kernel::CPtr<CBitmap>, const Bitmaps& ready, CSize smallest, ResampleOption::Type);
    MipMap(const MipMap&); // with bitmaps of its own
    MipMap& operator=(const MipMap&) = delete;

    // Ready bitmaps of a size that is needed are used as they are. Throws without a bitmap.
    void Create(Kernel::CPtr<CBitmap>, CSize smallest, ResampleOption::Type);
    void Create(Kernel::CPtr<CBitmap>, const Bitmaps& ready, CSize smallest, ResampleOption::Type);

    static std::vector<CSize> CalculateRequiredSubMapSizes(CSize size, CSize smallest);

    Kernel::CPtr<MipMap> Clone() const;

    unsigned GetMaxMipMapLevel() const;
    CSize    GetSize(unsigned level) const;

    Kernel::CPtr<CBitmap> GetBitmap(unsigned level) const; // beyond the last: the last
    Kernel::CPtr<CBitmap> GetBitmap(CSize, Get::Value) const;
    Kernel::CPtr<CBitmap> GetOriginalBitmap() const { return GetBitmap(0u); }

    Kernel::CPtr<CLtBitmap> GetLtBitmap(unsigned level) const;
    Kernel::CPtr<CLtBitmap> GetLtBitmap(CSize, Get::Value) const;
    Kernel::CPtr<CLtBitmap> GetOriginalLtBitmap() const { return GetLtBitmap(0u); }

    bool SetBitmap(Kernel::CPtr<CBitmap>, unsigned level); // of that level's size

    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

protected:
    CSize GetAspectSize(CSize) const; // the smallest size of level 0's proportions that covers it

    Kernel::CPtr<CBitmap> GetBitmap_Nearest(CSize aspectSize) const;
    Kernel::CPtr<CBitmap> GetBitmap_Largest(CSize aspectSize) const;
    Kernel::CPtr<CBitmap> GetBitmap_Smallest(CSize aspectSize) const;

private:
    Bitmaps levels; // null where one could not be made or read
};

} // namespace TovixGDI
