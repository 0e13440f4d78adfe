#pragma once

#include "platform/base/Types.h"

#include <memory>
#include <span>

namespace TovixGDI {

// Bytes put aside in a file that only this user can read, under a name that nobody can foresee. The file
// goes with the object.
class SwapFile {
public:
    static std::unique_ptr<SwapFile> Write(const CString& folder, std::span<const BYTE>); // null: failed

    explicit SwapFile(std::string ownFile) : path(std::move(ownFile)) {}
    SwapFile(const SwapFile&) = delete;
    ~SwapFile();

    void Read(std::span<BYTE>) const; // throws unless it gets them all

private:
    std::string path;
};

} // namespace TovixGDI
