#pragma once

#include "platform/base/Text.h"
#include "platform/objects/Object.h"
#include "platform/objects/RefCount.h"

#include <mutex>

using TCCryptoID = GUID;

// A counted object whose copies know each other, across documents, by a random number. Nothing is encrypted.
class TCCryptoObject : public TCObject, public Kernel::CRefCount {
public:
    TCCryptoObject(); // a new identity
    TCCryptoObject(const TCCryptoObject&) = default;

    virtual TCCryptoObject& operator=(const TCCryptoObject&); // identity and label
    bool                    operator==(const TCCryptoObject& other) const { return id == other.id; }

    const TCCryptoID& GetID() const { return id; }
    const CString&    GetLabel() const { return label; }
    void              SetLabel(const CString& text) { label = text; }

    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override; // without an identity there, it keeps its own

private:
    TCCryptoID id;
    CString    label;
};

// Finds objects by identity, from any thread. It does not hold them, and must outlive them.
class TCCryptoObjectManager {
public:
    void Register(TCCryptoObject*);
    void Unregister(const TCCryptoObject*); // others of its identity stay

    TCCryptoObject* Find(const TCCryptoID&) const; // the last one registered; null: none

private:
    mutable std::mutex                                  mutex;
    std::vector<std::pair<TCCryptoID, TCCryptoObject*>> objects;
};
