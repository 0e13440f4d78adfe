#pragma once

#include "platform/objects/Object.h"
#include "platform/objects/RefCount.h"

#include <memory>

namespace TovixGDI {

// The bytes of an embedded file as older archives hold them
class ResourceData : public CObject, public Kernel::CRefCount {
    TOVIX_CLASS(ResourceData)

public:
    ResourceData() = default;
    explicit ResourceData(int size); // not cleared
    ResourceData(char* bytes, int size, bool copy) { Set(bytes, size, copy); }
    ResourceData(const ResourceData& other) : ResourceData(other.buffer.get(), other.size, true) {}

    // Bytes that are not copied become its own, and those that are detached the caller's: by new[].
    void  Set(char* bytes, int size, bool copy);
    char* Detach();

    char*       GetData() { return buffer.get(); }
    const char* GetData() const { return buffer.get(); }
    int         GetSize() const { return size; }
    DWORD       GetChecksum() const;
    size_t      Measure() const override { return size; }

    virtual bool operator==(const ResourceData&) const;
    bool         operator!=(const ResourceData& other) const { return !(*this == other); }

    void Serialize(CArchive&) override;

private:
    std::unique_ptr<char[]> buffer;
    int                     size = 0;
};

} // namespace TovixGDI
