#pragma once

#include "platform/objects/ClassProperty.h"

namespace TovixGDI {

// The session through which own metafiles are read. A host may have written colours as places in its colour
// scheme; where the host's classes are not there, they arrive as plain colours.
class CTmfClassPropertySession : public TCClassPropertySession {
public:
    class Scheme;

    IPropHandler* CreateObject(const char* className, IClassProperty*) override;

protected:
    bool CreatesComplete(std::string_view className) const override;
};

} // namespace TovixGDI
