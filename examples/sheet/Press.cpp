#include "Press.h"

namespace sheet {
namespace {

CPtr<CGDIColourTransform> Link(Destination destination) {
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

} // namespace

CPtr<CGDIColourTransform> MakeColourTransform(Destination destination) {
    static const auto screen = Link(Destination::Screen), press = Link(Destination::Press);
    return destination == Destination::Press ? press : screen;
}

CCMYKColour MakeSpotColour() {
    CCMYKColour spot(MakeKymc(220, 0, 110, 0), u"Lagoon");
    spot.SetIsSpotColour(true);
    return spot;
}

} // namespace sheet
