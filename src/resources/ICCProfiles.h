#pragma once

#include "platform/objects/Object.h"
#include "platform/objects/RawData.h"

#include <mutex>

namespace TovixGDI {

// A colour profile that pictures share, so that a document holds it once
class ICCProfileResource : public TCObject, public Kernel::CRefCount {
    TOVIX_CLASS(ICCProfileResource)

public:
    using Data = Kernel::CPtr<Kernel::RefRawData>;

    ICCProfileResource() = default;
    explicit ICCProfileResource(Data, CString name = {}); // no name: the profile's description

    const Data&    GetData() const { return data; }
    const CString& GetName() const { return name; }
    bool           Match(const CString& name, const Data&) const;

    Kernel::CPtr<ICCProfileResource> GetShared();

    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

private:
    Data    data, damaged; // the second is of no use but to be written back
    CString name;
};

// One resource for each profile, for as long as the library is loaded. For any thread.
class ICCProfileLibrary {
public:
    using Profile = Kernel::CPtr<ICCProfileResource>;

    static ICCProfileLibrary& GetInstance();
    virtual ~ICCProfileLibrary() = default;

    Profile Make(const ICCProfileResource::Data&); // null for null
    Profile MakeByFilename(const CString& path);   // null: it is no profile
    Profile GetShared(const Profile&);             // an equal one that came before, else this one

private:
    std::mutex           mutex;
    std::vector<Profile> profiles;
};

} // namespace TovixGDI
