#include "platform/common/RectList.h"

namespace Kernel {

void CRectList::AddUnion(const CRect& added) {
    if (added.IsRectEmpty())
        return;
    CRectList result;
    for (const CRect& old : *this) {
        CRect common;
        if (!common.IntersectRect(old, added)) {
            result.push_back(old);
            continue;
        }
        if (common == added)
            return;
        for (const CRect& rest : {CRect(old.left, old.top, old.right, common.top),
                                  CRect(old.left, common.top, common.left, common.bottom),
                                  CRect(common.right, common.top, old.right, common.bottom),
                                  CRect(old.left, common.bottom, old.right, old.bottom)})
            if (!rest.IsRectEmpty())
                result.push_back(rest);
    }
    result.push_back(added);
    swap(result);
}

CRect CRectList::GetBBox() const {
    CRect box;
    for (const CRect& rect : *this)
        box.UnionRect(box, rect);
    return box;
}

} // namespace Kernel
