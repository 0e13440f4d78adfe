#pragma once

#include "platform/objects/RawData.h"

namespace Kernel {

// Stands for bytes that were handed in at a cloakroom. They go with the last holder of their ticket.
struct ITicket : CRefCount {
    virtual CPtr<RefRawData> GetData() const = 0; // null: lost. Shared: not to be changed.
    virtual size_t           GetSize() const = 0; // 0: it holds none
    virtual CString          GetName() const = 0; // the extension, for a container's member
};

} // namespace Kernel

// Keeps large blocks in unnamed files, so that they need not stay in memory. For any thread; tickets may
// outlive it.
class TCCloakroom : public Kernel::CRefCount {
public:
    explicit TCCloakroom(CString folder = {}); // none: among the temporary files

    // Null: no bytes, or no room on the disk.
    virtual Kernel::CPtr<Kernel::ITicket> Store(const Kernel::RefRawData*, const CString& name);
    Kernel::CPtr<Kernel::ITicket>         Copy(const Kernel::ITicket*);

private:
    CString folder;
};
