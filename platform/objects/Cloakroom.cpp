#include "platform/objects/Cloakroom.h"

#include "platform/objects/FileName.h"

using Kernel::CPtr;
using Kernel::ITicket;
using Kernel::RefRawData;

namespace {

class Ticket : public ITicket {
public:
    Ticket(CPtr<RefRawData> kept, CString extension) : block(std::move(kept)), name(std::move(extension)) {}

    CPtr<RefRawData> GetData() const override { return block; }
    size_t           GetSize() const override { return block->GetSize(); }
    CString          GetName() const override { return name; }

private:
    CPtr<RefRawData> block;
    CString          name;
};

} // namespace

TCCloakroom::TCCloakroom(CString place)
    : folder(place.empty() ? TCFileName::GetTempPathName(true) : std::move(place)) {}

CPtr<ITicket> TCCloakroom::Store(const RefRawData* block, const CString& name) {
    if (!block || !block->GetSize())
        return nullptr;
    CPtr<RefRawData> kept;
    if (block->IsFlushed() && block->GetRefCount() > 0)
        kept = const_cast<RefRawData*>(block);
    else
        kept = block->CanDispose() ? block->CopyToDisk(folder) : Kernel::MakePtr<RefRawData>(*block);
    return kept ? new Ticket(std::move(kept), name) : nullptr;
}

CPtr<ITicket> TCCloakroom::Copy(const ITicket* ticket) {
    return ticket ? Store(ticket->GetData().get(), ticket->GetName()) : nullptr;
}
