#pragma once

#include "src/fills/Fill.h"

namespace TovixGDI {

namespace FillStyle {
enum Style : int {
    NoFill,
    Solid,
    Linear,
    Ellipse,
    Radial,
    Conical,
    Fractal,
    ThreeColour,
    FourColour,
    Bitmap
};
}

// A fill of a chosen kind, for scripts. Copies share it; an empty handle does nothing.
class GDIFill {
public:
    static GDIFill Create(FillStyle::Style); // an unknown style gives a none fill

    GDIFill Clone() const;
    bool    IsValid() const { return body != nullptr; }
    CFill*  GetFill() const { return body ? body->fill.get() : nullptr; }
    void    SetFillStyle(FillStyle::Style); // another style starts with a new fill

private:
    struct GDIFillImpl : Kernel::CRefCount {
        GDIFillImpl(FillStyle::Style style, Kernel::CPtr<CFill> fill) : style(style), fill(std::move(fill)) {}

        FillStyle::Style    style;
        Kernel::CPtr<CFill> fill;
    };

    explicit GDIFill(Kernel::CPtr<GDIFillImpl> body = nullptr) : body(std::move(body)) {}

    Kernel::CPtr<GDIFillImpl> body;
};

} // namespace TovixGDI
