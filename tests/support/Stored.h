// Objects into their two stored forms, and back
#pragma once

#include "platform/objects/PropertyHelpers.h"
#include "src/colour/GDIArchive.h"
#include "tests/support/Archives.h"

#include <gtest/gtest.h>

namespace test {

using Bytes = std::vector<BYTE>;

template <class Function>
auto Load(const Bytes& bytes, Function read) {
    // The file and the archive end with this call, so what the reader returns must not refer to
    // either of them.
    CMemFile              file(bytes.data(), bytes.size());
    TovixGDI::CGDIArchive archive(&file, CArchive::load);
    return read(archive);
}

inline Bytes AsObject(const CObject& object) {
    return Archived([&](CArchive& archive) { archive.WriteObject(&object); });
}

template <class Class>
std::unique_ptr<Class> FromObject(const Bytes& bytes) {
    // If the archive leaves this pointer null, the result is empty; otherwise the caller owns the
    // object.
    Class* object = nullptr;
    Load(bytes, [&](CArchive& archive) { archive >> object; });
    return std::unique_ptr<Class>(object);
}

inline std::string AsXml(const IPropHandler& object) {
    const auto session = TCClassPropertySession::Create();
    // FromXml looks for the same two names, "test" and "it", so a change here needs one there.
    EXPECT_TRUE(CP_SaveObject(session->CreateProperty("test"), "it", &object));
    return session->WriteProperties("test");
}

template <class Class>
std::unique_ptr<Class> FromXml(std::string_view xml) {
    const auto             session = TCClassPropertySession::Create();
    std::unique_ptr<Class> object;
    // When the XML can't be read, nothing is loaded and the caller gets a null pointer.
    if (session->ReadProperties("test", xml))
        CP_LoadObject(session->GetFork("test", false), "it", object);
    return object;
}

} // namespace test
