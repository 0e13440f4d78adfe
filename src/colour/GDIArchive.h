#pragma once

#include "platform/objects/Archive.h"

#include <map>
#include <type_traits>

namespace TovixGDI {

class CRenderContext;

// A stream of drawing objects. A record is a 32-bit id and what the object's SerializeMetaFile writes; nested
// objects are records of their own. Records carry no length, so a reader cannot pass one that it does not
// know.
//
// A class joins in its own source file:
//     const CGDIArchive::Record<CFillSolid> record(400);
class CGDIArchive : public CArchive {
public:
    using CArchive::CArchive;

    template <class Class>
    struct Record {
        explicit Record(int recordId) : id(recordId) {
            Register(id, []() -> std::unique_ptr<CObject> { return std::make_unique<Class>(); });
        }

        const int id;
    };

    // Writes the id, unless the archive is loading or a base class is being written.
    void SerializeRecordID(int id);
    void SerializingBaseClass() { inBaseClass = true; }
    void SerializingParentClass() { inBaseClass = false; }

    // An empty object, which is then to read its fields; null for an unknown id
    static std::unique_ptr<CObject> CreateObjectFromRecordID(int id);
    std::unique_ptr<CObject>        GenerateNextObject(); // reads the id
    void                            SkipID();

    // Reads one drawing object and draws it; throws for any other record. Its body stands in src/winmetafile.
    void ReadAndExecuteObject(CRenderContext*);

    // A whole record, also from within a base class's part
    template <class Class>
    void WriteRecord(const Class& object) {
        const bool outer = std::exchange(inBaseClass, false);
        const_cast<Class&>(object).SerializeMetaFile(this); // storing changes nothing
        inBaseClass = outer;
    }

    // Answers a CPtr for counted classes, else a unique_ptr. Throws when the record is of another class.
    template <class Class>
    auto ReadRecord() {
        using Pointer = std::conditional_t<std::is_base_of_v<Kernel::CRefCount, Class>, Kernel::CPtr<Class>,
                                           std::unique_ptr<Class>>;
        std::unique_ptr<CObject> object = GenerateNextObject();
        if (!dynamic_cast<Class*>(object.get()))
            AfxThrowArchiveException(CArchiveException::badClass);
        Pointer result(dynamic_cast<Class*>(object.release()));
        result->SerializeMetaFile(this);
        return result;
    }

    // One or the other, in the archive's direction. There is no record for null.
    template <class Pointer>
    void SerializeRecord(Pointer& pointer) {
        if (IsLoading())
            pointer = ReadRecord<std::remove_const_t<typename Pointer::element_type>>();
        else if (pointer)
            WriteRecord(*pointer);
        else
            AfxThrowArchiveException(CArchiveException::badClass);
    }

private:
    using Factory = std::unique_ptr<CObject> (*)();

    static std::map<int, Factory>& Factories();
    static void                    Register(int id, Factory);

    bool inBaseClass = false;
};

} // namespace TovixGDI
