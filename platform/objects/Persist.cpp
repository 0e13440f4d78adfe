#include "platform/objects/Persist.h"

#include "platform/base/Text.h"
#include "platform/objects/SavedClass.h"

namespace Dynamic {

CFactoryMap& CFactoryMap::Instance() {
    static CFactoryMap map;
    return map;
}

void CFactoryMap::AddFactory(std::string typeName, const CRuntimeClass* record) {
    classes[std::move(typeName)] = record;
}

std::string_view CFactoryMap::GetTypeName(const CRuntimeClass* record) const {
    for (const auto& [name, known] : classes)
        if (known == record)
            return name;
    return record->m_lpszClassName;
}

std::unique_ptr<CObject> CFactoryMap::CreateObject(std::string_view typeName) const {
    const auto           found  = classes.find(typeName);
    const CRuntimeClass* record = found != classes.end() ? found->second : CRuntimeClass::Find(typeName);
    return std::unique_ptr<CObject>(record ? record->CreateObject() : nullptr);
}

} // namespace Dynamic

namespace Persist {
namespace {

constexpr WORD    pointerTag = 0x8000, oldPointerTag = 0x7FFE;
constexpr int32_t nullPointer = 0, newObject = -1;

void Require(bool condition, int cause) {
    if (!condition)
        AfxThrowArchiveException(cause);
}

} // namespace

void WritePointer(CArchive& archive, const CObject* object) {
    archive << pointerTag;
    if (!object) {
        archive << nullPointer;
        return;
    }
    const CRuntimeClass* const record = object->GetRuntimeClass();
    Require(record, CArchiveException::badClass);

    CPtrMap&         map = archive.GetPtrMap();
    CPtrMap::Stored  forgotten;
    const auto*      counted = dynamic_cast<const Kernel::CRefCount*>(object);
    CPtrMap::Stored& entry   = counted && counted->GetRefCount() > 0 ? map.stored[counted] : forgotten;
    Require(map.nesting.Refer(entry.height), CArchiveException::genericException); // it could not be read
    if (entry.number) {
        archive << entry.number;
        return;
    }
    archive << newObject;
    const std::string_view typeName = Dynamic::CFactoryMap::Instance().GetTypeName(record);
    if (typeName == record->m_lpszClassName)
        NoteSaved(*record);
    archive.WriteNarrow(typeName);
    archive << (entry.number = ++map.lastNumber);
    const Nesting::Level level(map.nesting);
    const_cast<CObject*>(object)->Serialize(archive);
    entry.height = level.GetHeight();
}

// The old tag is also the number of an ordinary object, in an archive that has come so far.
bool detail::IsPointerRecordNext(CArchive& archive) {
    const WORD tag = archive.PeekWord();
    return tag == pointerTag || (tag == oldPointerTag && archive.GetLoadedCount() <= oldPointerTag);
}

detail::ReadResult detail::ReadPointer(CArchive& archive, bool (*fits)(const CObject*), bool counted) {
    WORD    tag;
    int32_t number;
    archive >> tag >> number;
    if (number == nullPointer)
        return {};

    CPtrMap& map = archive.GetPtrMap();
    if (number > 0) {
        const auto known = map.loaded.find(number);
        Require(known != map.loaded.end(), CArchiveException::genericException);
        const auto& [object, height] = known->second;
        Require(counted && fits(dynamic_cast<CObject*>(object.get())), CArchiveException::badClass);
        Require(map.nesting.Refer(height), CArchiveException::genericException);
        return {.shared = object};
    }

    CString typeName;
    archive >> typeName >> number;
    ReadResult     result{.owned = Dynamic::CFactoryMap::Instance().CreateObject(ToUtf8(typeName))};
    CObject* const object    = result.owned.get();
    auto* const    withCount = dynamic_cast<Kernel::CRefCount*>(object);
    Require(object, CArchiveException::genericException);
    Require(fits(object) && counted == bool(withCount), CArchiveException::badClass);
    if (counted) {
        result.shared = withCount;
        result.owned.release();
    }

    Require(map.nesting.Admits(1), CArchiveException::genericException);
    const Nesting::Level level(map.nesting);
    object->Serialize(archive);
    if (counted) // only now, so that nothing can come to hold itself
        map.loaded[number] = {result.shared, level.GetHeight()};
    return result;
}

} // namespace Persist
