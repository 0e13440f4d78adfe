#include "src/render/Sessions.h"

#include "platform/base/Verify.h"

namespace TovixGDI {

CMeshSession::CMeshSession(CRenderContextStack* given, const T2DMesh_Net* mesh) {
    if (!TC_VERIFY(given && mesh))
        return;
    context = given;
    context->PushMesh(mesh);
}

CMeshSession::~CMeshSession() {
    if (context)
        context->PopMesh();
}

} // namespace TovixGDI
