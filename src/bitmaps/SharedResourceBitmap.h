#pragma once

#include "src/bitmaps/LtBitmap.h"

#include <map>

namespace TovixGDI {

// Pictures among the resources, each loaded once
class CSharedResourceBitmap {
public:
    static CSharedResourceBitmap& GetInstance();

    Kernel::CPtr<const CLtBitmap> GetBitmap(unsigned id, const CString& type); // null: there is none

private:
    CSharedResourceBitmap() = default;

    std::mutex                                                            lock;
    std::map<std::pair<unsigned, CString>, Kernel::CPtr<const CLtBitmap>> bitmaps;
};

} // namespace TovixGDI
