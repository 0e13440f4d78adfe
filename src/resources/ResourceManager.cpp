#include "src/resources/ResourceManager.h"

#include "platform/base/Verify.h"

namespace TovixGDI {

void CGDIResourceManager::SetTMFRemapper(Remapper function, void* user) {
    remapper     = function;
    remapperUser = user;
}

void CGDIResourceManager::GetTMFRemapper(Remapper& function, void*& user) const {
    function = remapper;
    user     = remapperUser;
}

bool CGDIResourceManager::AskFindFile(const CString&) { return TC_VERIFY(false); }
bool CGDIResourceManager::FindLinkedImage(const TCFileName&, TCFileName&) { return TC_VERIFY(false); }

} // namespace TovixGDI
