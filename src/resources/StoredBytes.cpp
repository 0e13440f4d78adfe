#include "src/resources/StoredBytes.h"

#include "platform/common/Memory.h"
#include "platform/objects/PropertyHelpers.h"

namespace TovixGDI {

StoredBytes::Held StoredBytes::Get() const {
    const std::lock_guard lock(mutex);
    return held;
}

void StoredBytes::Set(Held other) {
    const std::lock_guard lock(mutex);
    std::swap(held, other);
}

StoredBytes& StoredBytes::operator=(const StoredBytes& other) {
    Set(other.Get());
    return *this;
}

size_t StoredBytes::GetSize() const {
    const auto [ticket, block, damaged] = Get();
    return ticket ? ticket->GetSize() : block ? block->GetSize() : 0;
}

StoredBytes::Block StoredBytes::GetBlock() const {
    const auto [ticket, block, damaged] = Get();
    return ticket ? ticket->GetData() : block;
}

bool StoredBytes::Store(const Block& block, const CString& name, TCCloakroom* cloakroom) {
    if (!block || !block->GetSize())
        return false;
    const Ticket ticket = cloakroom ? cloakroom->Store(block.get(), name) : nullptr;
    Set({ticket, ticket ? nullptr : block});
    return true;
}

bool StoredBytes::MoveTo(TCCloakroom* cloakroom, const CString& name) {
    const Held old = Get();
    if (!old.ticket && !*this)
        return true;
    if (!Store(GetBlock(), old.ticket ? old.ticket->GetName() : name, cloakroom))
        return false;
    const std::lock_guard lock(mutex);
    held.damaged = old.damaged;
    return !cloakroom || held.ticket;
}

size_t StoredBytes::GetFlushableSize() const {
    const Block block = Get().block;
    return block && block->CanDispose() ? block->GetMaxSize() : 0;
}

// Others may be reading the block, so a copy takes its place.
void StoredBytes::Flush() {
    const Block           block = Get().block;
    const Block           copy  = block && block->CanDispose()
                                      ? block->CopyToDisk(MemoryManager::GetInstance().GetDisposalPath())
                                      : nullptr;
    const std::lock_guard lock(mutex);
    if (copy && held.block == block)
        held.block = copy;
}

void StoredBytes::Write(IClassProperty* node, const char* attribute, const char* extension) const {
    CP_SaveBlob(node, attribute, GetBlock().get(), extension);
}

bool StoredBytes::Read(IClassProperty* node, const char* attribute) {
    CVariant value;
    if (!node->GetAttribute(attribute, value))
        return false;
    bool         damaged = false;
    const Ticket ticket  = node->GetSession()->ReadTicket(value.text, &damaged);
    const Block  block   = ticket ? nullptr : node->GetSession()->ReadBlob(value.text, &damaged);
    if (!ticket && (!block || !block->GetSize()))
        return false;
    Set({ticket, block, damaged});
    return true;
}

} // namespace TovixGDI
