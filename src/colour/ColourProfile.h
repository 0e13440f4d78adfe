#pragma once

#include "platform/icm/Profile.h"
#include "platform/objects/RawData.h"

namespace TovixGDI {

// ICC profiles. A name is bare, or a path inside the profile folders: names come from documents, so nothing
// else is opened. A profile that lies elsewhere is installed, or opened from its bytes. Whatever fails
// answers false, null or an empty text.
class CColourProfile {
public:
    using Data = Kernel::CPtr<Kernel::RefRawData>;

    CColourProfile() = delete;

    // In the user's own folder
    static bool InstallProfile(const CString& path);
    static bool UninstallProfile(const CString& name);

    static bool     ProfileExists(const CString& name);
    static HPROFILE OpenProfile(const CString& name);
    static HPROFILE OpenProfile(const Data&);

    static Data GetProfile(const HPROFILE&); // a copy of its bytes
    static bool IsMatchingProfile(const HPROFILE&, const HPROFILE&);

    // In English, if it is there in several languages
    static CString GetDescription(const HPROFILE&);
    static CString GetDescription(const CString& name);
    static CString GetDescription(const Data&, bool* valid = nullptr);
    static CString GetCompany(const HPROFILE&);
    static CString GetCompany(const CString& name);
    static CString GetModel(const HPROFILE&);
    static CString GetModel(const CString& name);

    // For lists, and documents name working spaces so: the name, when there is nothing better. Profiles of
    // version 4 have always gone by their names.
    static CString GetSomeDescription(const CString& name);
};

} // namespace TovixGDI
