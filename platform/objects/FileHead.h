#pragma once

#include "platform/base/Types.h"

#include <string>
#include <vector>

// The first bytes of a file, or those that it has. Empty: it cannot be read.
std::vector<BYTE> ReadFileHead(const CString& path, size_t most);

// For the log: why a file has no bytes for us. Empty: it has some.
std::string WhyUnreadable(const CString& path);

// There too: "page.png is not saved: it has no pixels". What has no name is "A picture", or whatever it is.
void LogFailure(const CString& name, const char* unnamed, const char* failure, const std::string& cause);
