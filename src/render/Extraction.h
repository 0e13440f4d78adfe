#pragma once

#include "platform/objects/Archive.h"
#include "src/attributes/AttributeBundle.h"
#include "src/attributes/Clip.h"
#include "src/attributes/Path.h"
#include "src/text/Text.h"

#include <concepts>

namespace TovixGDI {

template <class T, class... Bases>
concept KindOfOneOf = (std::derived_from<T, Bases> || ...);

// Reads a drawing attribute of that class, and throws for another. The caller owns a clip or a text; the
// others are counted, and last as long as the archive unless the caller holds them.
template <KindOfOneOf<CAttributeBundle, CGDIFont, CPath, CClip, CText> T>
CArchive& operator>>(CArchive& archive, T*& object) {
    object = static_cast<T*>(archive.ReadObject(T::GetThisClass()));
    return archive;
}

} // namespace TovixGDI
