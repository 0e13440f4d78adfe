#pragma once

#include "platform/objects/ClassProperty.h"
#include "src/bitmaps/Bitmap.h"

namespace TovixGDI {

// The session through which own metafiles are written and read. A host may have written colours as places in
// its colour scheme; where the host's classes are not there, they arrive as plain colours.
class CTmfClassPropertySession : public TCClassPropertySession {
public:
    class Scheme;

    IPropHandler* CreateObject(const char* className, IClassProperty*) override;

    // Of drawing records: where each stands in the tree, and those that were read, by where they are stored
    // and at which depth
    std::map<Kernel::CPtr<const CBitmap>, IClassProperty*>         savedPictures;
    std::map<std::pair<CString, int>, Kernel::CPtr<const CBitmap>> pictures;

protected:
    bool CreatesComplete(std::string_view className) const override;
};

} // namespace TovixGDI
