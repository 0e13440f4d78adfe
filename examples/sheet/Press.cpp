#include "Press.h"

namespace sheet {

CPtr<CGDIColourTransform> MakeColourTransform(Destination destination) {
    // Profiles are found by name among those that are installed.
    const CString screen = u"sRGB.icc", press = u"default_cmyk.icc";
    const bool    toInks = destination == Destination::Press;

    const auto transform = MakePtr<CGDIColourTransform>();
    transform->SetLogColSpaceRgb(screen);
    transform->SetLogColSpaceCmyk(press);
    transform->SetDestinationProfile(toInks ? press : screen, toInks);
    Require(toInks ? transform->HasRgbTransform() : transform->HasCmykTransform(),
            "a colour profile is missing");
    return transform;
}

} // namespace sheet
