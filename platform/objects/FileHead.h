#pragma once

#include "platform/base/Types.h"

#include <vector>

// The first bytes of a file, or those that it has. Empty: it cannot be read.
std::vector<BYTE> ReadFileHead(const CString& path, size_t most);
