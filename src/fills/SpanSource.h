// What gives colours to runs of pixels. Making a source is its preparation: tables, pictures and constants
// are worked out once. From then on it does not change, so any thread may ask for any span in any order, and
// a pixel is the same however the row was cut.
#pragma once

#include "platform/base/Types.h"

namespace TovixGDI {

// Named by the bytes in memory. Alpha is straight.
enum class SpanFormat : BYTE {
    Bgra,   // colours; alpha in the fourth byte
    Rgba,   // likewise
    Cmyk,   // colours hold the inks; alpha comes beside them, when asked for
    Opacity // a byte a pixel and no colours; 255 is opaque
};

class SpanSource {
public:
    virtual ~SpanSource() = default;

    // The pixels (x, y) to (x + count - 1, y), which lie in the area that the source was prepared for.
    // Bgra, Rgba: alpha is null. Cmyk: alpha may be null. Opacity: colours is null, alpha takes the levels.
    virtual void Generate(DWORD* colours, BYTE* alpha, int x, int y, int count) const = 0;

    // There is nothing to draw (control points on one line, say). Generate gives zeros.
    virtual bool IsBlank() const { return false; }
};

} // namespace TovixGDI
