/*
 * Wraps ICC profiles as resources and shares equal ones. Make and MakeByFilename turn bytes or a
 * path into a resource, and the library's GetShared returns an equal one from its list or appends
 * the new one, which then stays there.
 */
#include "src/resources/ICCProfiles.h"

#include "platform/objects/PropertyHelpers.h"
#include "src/colour/ColourProfile.h"

namespace TovixGDI {

TOVIX_CLASS_IMPL(ICCProfileResource, nullptr, 1)

ICCProfileResource::ICCProfileResource(Data bytes, CString given)
    : data(std::move(bytes)), name(given.empty() ? CColourProfile::GetDescription(data) : std::move(given)) {}

// The same data object matches whatever the names are. Otherwise both name and bytes must agree,
// so equal bytes under two names remain two profiles.
bool ICCProfileResource::Match(const CString& otherName, const Data& other) const {
    return data == other || (data && other && name == otherName && *data == *other);
}

// One that nobody counts must not come into the library's hands.
Kernel::CPtr<ICCProfileResource> ICCProfileResource::GetShared() {
    // A counted pointer to an object with no other count would delete it on release, so such an
    // object is copied first.
    const Kernel::CPtr<ICCProfileResource> counted = GetRefCount() > 0 ? this : new ICCProfileResource(*this);
    return data ? ICCProfileLibrary::GetInstance().GetShared(counted) : counted;
}

bool ICCProfileResource::GetProperties(IClassProperty* node) const {
    CP_SaveBlob(node, "Data", (data ? data : damaged).get(), "icc");
    CP_SaveTypeDefault(node, "Name", name);
    return true;
}

bool ICCProfileResource::SetProperties(IClassProperty* node) {
    bool isDamaged = false;
    data           = CP_LoadBlob(node, "Data", &isDamaged);
    // Damaged bytes move out of data, so GetData gives null and they are not shared, yet
    // GetProperties can still write them back.
    damaged        = isDamaged ? std::exchange(data, nullptr) : nullptr;
    CP_LoadTypeDefault(node, "Name", name);
    // The result is dropped; the call serves to enter the loaded profile in the library.
    GetShared();
    return true;
}

ICCProfileLibrary& ICCProfileLibrary::GetInstance() {
    static ICCProfileLibrary library;
    return library;
}

ICCProfileLibrary::Profile ICCProfileLibrary::Make(const ICCProfileResource::Data& data) {
    return data ? GetShared(Kernel::MakePtr<ICCProfileResource>(data)) : nullptr;
}

// The host names this file, so it may lie outside the profile folders.
ICCProfileLibrary::Profile ICCProfileLibrary::MakeByFilename(const CString& path) {
    const ICCProfileResource::Data file = Kernel::RefRawData::Load(path);
    const HPROFILE profile = file ? CColourProfile::OpenProfile(file) : CColourProfile::OpenProfile(path);
    return profile ? Make(CColourProfile::GetProfile(profile)) : nullptr;
}

ICCProfileLibrary::Profile ICCProfileLibrary::GetShared(const Profile& wanted) {
    if (!wanted)
        return nullptr;
    // One lock spans search and append, so two threads with equal profiles can't both add theirs.
    const std::lock_guard lock(mutex);
    for (const Profile& known : profiles)
        if (known->Match(wanted->GetName(), wanted->GetData()))
            return known;
    return profiles.emplace_back(wanted);
}

} // namespace TovixGDI
