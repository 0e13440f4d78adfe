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

    // For pictures that are imported and exported; null: none. By themselves they are the working
    // transforms'.
    virtual HPROFILE   GetWorkingRGBProfile() const;
    virtual HPROFILE   GetWorkingCMYKProfile() const;
    virtual HTRANSFORM GetSpace0Transform() const { return {}; }
    virtual HTRANSFORM GetSpace1Transform() const { return {}; }
};

inline HPROFILE IColourManager::GetWorkingRGBProfile() const {
    const auto transform = GetWorkingTransform(false);
    return transform ? transform->GetRGBProfile() : nullptr;
}

inline HPROFILE IColourManager::GetWorkingCMYKProfile() const {
    const auto transform = GetWorkingTransform(true);
    return transform ? transform->GetCMYKProfile() : nullptr;
}

} // namespace TovixGDI
