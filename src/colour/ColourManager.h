#pragma once

#include "src/colour/GDIColourTransform.h"

namespace TovixGDI {

// The host's colour management of a document, as outputs and imports ask for it
class IColourManager {
public:
    virtual ~IColourManager() = default;

    virtual bool IsCMYKDocument() const = 0;

    // Into the document's inks or its RGB, or into the profile of that name. Null: no colour management.
    virtual Kernel::CPtr<const CGDIColourTransform>
    GetWorkingTransform(bool cmyk, const CString& profile = {}) const = 0;

    // For pictures that are imported; null: none
    virtual HPROFILE   GetWorkingRGBProfile() const { return {}; }
    virtual HPROFILE   GetWorkingCMYKProfile() const { return {}; }
    virtual HTRANSFORM GetSpace0Transform() const { return {}; }
    virtual HTRANSFORM GetSpace1Transform() const { return {}; }
};

} // namespace TovixGDI
