#pragma once

#include "platform/gdi/DeviceContext.h"
#include "src/text/Font.h"

namespace TovixGDI {

// A device context that measures in a font. A very tall one is held smaller: multiply by the scale.
class CGDIFontDC : public CDC {
public:
    explicit CGDIFontDC(const CGDIFont&);

    double GetScale() const { return scale; }

private:
    double scale;
};

} // namespace TovixGDI
