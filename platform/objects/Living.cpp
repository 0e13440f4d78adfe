#include "platform/objects/Living.h"

std::shared_ptr<void*> Kernel::MakePlace(void* object) { return std::make_shared<void*>(object); }
