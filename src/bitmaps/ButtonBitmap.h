#pragma once

#include "src/bitmaps/LtBitmap.h"

namespace TovixGDI {

// A strip of square pictures side by side, one for each state of a button. Copies share the strip.
class CButtonBitmap {
public:
    struct State {
        enum Value : int {}; // the picture's place in the strip; the host names them
    };

    explicit CButtonBitmap(unsigned resourceId = 0, const CString& type = {});

    bool Load(unsigned resourceId, const CString& type);
    bool IsLoaded() const { return strip != nullptr; }
    void SetBitmap(Kernel::CPtr<const CLtBitmap> bitmap) { strip = std::move(bitmap); }

    CSize                   GetBitmapSize() const;
    Kernel::CPtr<CLtBitmap> GetBitmap(State::Value) const; // a new one each time; null beyond the strip

private:
    Kernel::CPtr<const CLtBitmap> strip;
};

} // namespace TovixGDI
