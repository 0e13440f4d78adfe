/*
 * Keeps the factories that classes register under record ids, writes those ids, and turns an id
 * read from the stream into an empty object.
 */
#include "src/colour/GDIArchive.h"

#include "platform/base/Verify.h"

namespace TovixGDI {

// Complete before main, and only read from then on
std::map<int, CGDIArchive::Factory>& CGDIArchive::Factories() {
    // Made on first use, so that records registering from other source files during start-up find
    // it whatever their order.
    static std::map<int, Factory> factories;
    return factories;
}

void CGDIArchive::Register(int id, Factory factory) {
    // A second factory for an id is not stored; the first stays.
    const bool idWasFree = Factories().emplace(id, factory).second;
    TC_VERIFY(idWasFree);
}

void CGDIArchive::SerializeRecordID(int id) {
    if (IsStoring() && !inBaseClass)
        *this << int32_t(id);
}

std::unique_ptr<CObject> CGDIArchive::CreateObjectFromRecordID(int id) {
    const auto found = Factories().find(id);
    return found == Factories().end() ? nullptr : found->second();
}

std::unique_ptr<CObject> CGDIArchive::GenerateNextObject() {
    int32_t id;
    *this >> id;
    return CreateObjectFromRecordID(id);
}

void CGDIArchive::SkipID() {
    int32_t id;
    *this >> id;
}

} // namespace TovixGDI
