#pragma once

#include "src/colour/GDIArchive.h"

namespace test {

// The bytes that write(archive) stores
template <class Write>
std::vector<BYTE> Archived(Write write) {
    CMemFile              file;
    TovixGDI::CGDIArchive archive(&file, CArchive::store);
    write(archive);
    archive.Close();
    return file.Detach();
}

} // namespace test
