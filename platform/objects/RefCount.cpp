#include "platform/objects/RefCount.h"

void Kernel::CRefCount::Release() const {
    if (count.fetch_sub(1, std::memory_order_acq_rel) == 1)
        delete this;
}
