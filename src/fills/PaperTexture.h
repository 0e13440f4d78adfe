#pragma once

#include "src/fills/Fill.h"

namespace TovixGDI {

// The shade of a paper texture is its opacity, up to 255. A new fill has none, and hides nothing.
inline BYTE GetTextureOpacity(const CFill& texture) {
    return texture.GetShade() == 0 ? 255 : BYTE(texture.GetShade());
}

} // namespace TovixGDI
