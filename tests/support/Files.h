#pragma once

#include "platform/base/Types.h"

#include <span>
#include <string>

namespace test {

// A folder of its own that goes with the test
class TempFolder {
public:
    TempFolder();
    ~TempFolder();
    TempFolder(const TempFolder&)            = delete;
    TempFolder& operator=(const TempFolder&) = delete;

    std::string Path(const std::string& name = {}) const;
    CString     Name(const std::string& name = {}) const; // the same, as the library takes it

private:
    std::string folder;
};

std::string Fixture(const std::string& pathBelowTests);
std::string PicturePath(const std::string& name); // in pictures/ of the build folder, to be looked at

std::vector<BYTE> ReadFile(const std::string& path);
void              WriteFile(const std::string& path, std::span<const BYTE>);

struct Outcome {
    int         status;
    std::string output; // both streams
};

// A shell command: a tool that nobody here wrote
Outcome Run(const std::string& command);

} // namespace test
