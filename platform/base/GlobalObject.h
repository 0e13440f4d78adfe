#pragma once

#include "platform/base/GlobalMemory.h"
#include "platform/base/Types.h"

#include <any>
#include <span>

HGLOBAL               GlobalAllocCopy(std::span<const BYTE>);
std::span<const BYTE> GlobalBytes(HGLOBAL); // none for a handle that is not ours

// A block without bytes that owns an object until GlobalFree. What holds pointers travels this way, so that
// bytes from outside can never be taken for one. The object must not hold blocks itself.
HGLOBAL   GlobalAllocObject(std::any);
std::any* GlobalLockObject(HGLOBAL); // null for every other block
