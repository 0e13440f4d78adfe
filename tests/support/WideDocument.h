#pragma once

#include "src/colour/ColourManager.h"

namespace test {

// The colours of a document whose RGB is far from that of screens, as a host tells them that knows only its
// transforms
struct WideDocument : TovixGDI::IColourManager {
    bool IsCMYKDocument() const override { return false; }

    Kernel::CPtr<const TovixGDI::CGDIColourTransform> GetWorkingTransform(bool inks,
                                                                          const CString&) const override {
        const auto transform = Kernel::MakePtr<TovixGDI::CGDIColourTransform>();
        transform->SetLogColSpaceRgb(u"WideGamutRGB.icc");
        transform->SetLogColSpaceCmyk(u"default_cmyk.icc");
        transform->SetDestinationProfile(inks ? u"default_cmyk.icc" : u"WideGamutRGB.icc", inks);
        return transform;
    }
};

} // namespace test
