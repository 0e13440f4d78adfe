#pragma once

#include "platform/objects/Archive.h"
#include "platform/objects/Nesting.h"

#include <map>
#include <string>

namespace Dynamic {

// Classes by the type names that pointer records hold. Complete before main, like the table of classes.
class CFactoryMap {
public:
    static CFactoryMap& Instance();

    void AddFactory(std::string typeName, const CRuntimeClass*);

    // A class that was not added goes by its own name.
    std::string_view         GetTypeName(const CRuntimeClass*) const;
    std::unique_ptr<CObject> CreateObject(std::string_view typeName) const; // null: unknown

private:
    std::map<std::string, const CRuntimeClass*, std::less<>> classes;
};

} // namespace Dynamic

// A second way for objects to lie in an archive, with a numbering of its own:
//     u16 0x8000, i32 0 (null), above 0 (met before) or -1 (new: type name, i32 number, body)
// Where reading finds another tag it takes an ordinary object of the archive.
namespace Persist {

// The counted objects met so far in one archive. One without a count has one owner and is never met again.
struct CPtrMap {
    using Held = Kernel::CPtr<const Kernel::CRefCount>;

    struct Stored {
        int32_t number = 0;
        int     height = 1;
    };

    struct Loaded {
        Kernel::CPtr<Kernel::CRefCount> object;
        int                             height;
    };

    Nesting&                  nesting; // shared with the archive's ordinary objects
    std::map<Held, Stored>    stored;
    std::map<int32_t, Loaded> loaded;
    int32_t                   lastNumber = 0;
};

void WritePointer(CArchive&, const CObject*);

namespace detail {

struct ReadResult {
    std::unique_ptr<CObject>        owned;
    Kernel::CPtr<Kernel::CRefCount> shared;
};

bool       IsPointerRecordNext(CArchive&);
ReadResult ReadPointer(CArchive&, bool (*fits)(const CObject*), bool counted);

template <class T>
bool IsA(const CObject* object) {
    return dynamic_cast<const T*>(object);
}

} // namespace detail

// As the archive's members of these names; they throw for an object of another class.
template <class T>
std::unique_ptr<T> ReadOwned(CArchive& archive) {
    if (!detail::IsPointerRecordNext(archive))
        return archive.ReadOwned<T>();
    return std::unique_ptr<T>(
        static_cast<T*>(detail::ReadPointer(archive, detail::IsA<T>, false).owned.release()));
}

template <class T>
Kernel::CPtr<T> ReadShared(CArchive& archive) {
    if (!detail::IsPointerRecordNext(archive))
        return archive.ReadShared<T>();
    return static_cast<T*>(detail::ReadPointer(archive, detail::IsA<T>, true).shared.get());
}

} // namespace Persist
