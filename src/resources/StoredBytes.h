#pragma once

#include "platform/objects/Cloakroom.h"

#include <mutex>

class IClassProperty;

namespace TovixGDI {

// Bytes that a resource keeps: a block, or a cloakroom's ticket for one. For any thread, since the memory
// manager moves them to the disk while others read them. Copies share the bytes.
class StoredBytes {
public:
    using Block  = Kernel::CPtr<Kernel::RefRawData>;
    using Ticket = Kernel::CPtr<Kernel::ITicket>;

    StoredBytes() = default;
    StoredBytes(const StoredBytes& other) : held(other.Get()) {}
    StoredBytes& operator=(const StoredBytes&);

    explicit operator bool() const { return GetSize() > 0; }

    size_t GetSize() const;
    Block  GetBlock() const; // null: none, or lost
    Ticket GetTicket() const { return Get().ticket; }
    bool   IsDamaged() const { return Get().damaged; } // they are what could be read of a damaged document

    // The block itself stays when no cloakroom takes it. An empty one changes nothing.
    bool Store(const Block&, const CString& name, TCCloakroom*);
    void SetTicket(Ticket ticket) { Set({std::move(ticket), nullptr}); }
    void Clear() { Set({}); }

    // To a cloakroom, or without one out of theirs. False: they stay where they are.
    bool MoveTo(TCCloakroom*, const CString& name);

    size_t GetFlushableSize() const; // of memory that Flush gives back
    void   Flush();

    void Write(IClassProperty*, const char* attribute, const char* extension) const;
    bool Read(IClassProperty*, const char* attribute); // as a ticket when the session has a cloakroom

private:
    struct Held {
        Ticket ticket;
        Block  block;
        bool   damaged = false;
    };

    Held Get() const;
    void Set(Held);

    mutable std::mutex mutex;
    Held               held;
};

} // namespace TovixGDI
