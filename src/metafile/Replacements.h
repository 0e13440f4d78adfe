// Shared attributes are never changed: these make others in their place. For the sources of this room only.
#pragma once

#include "src/attributes/AttributeBundle.h"
#include "src/colour/Colour.h"

#include <functional>
#include <unordered_map>

namespace TovixGDI {

class CFillBitmap;

// A fill, or the ends of a blend, with the colours that replace(colour) answers; null when it answers none.
Kernel::CPtr<CFill> WithColours(const CFill&,
                                const std::function<std::unique_ptr<CColour>(const CColour&)>& replace);

// The same for picture fills, which may be the ends of a blend
Kernel::CPtr<CFill> WithPictures(const CFill*,
                                 const std::function<Kernel::CPtr<CFill>(const CFillBitmap&)>& replace);

// The pen or brush itself when both fills are null
template <class Bundle>
Kernel::CPtr<const Bundle> WithPaint(const Bundle& bundle, const CFill* fill, const CFill* transparency) {
    if (!fill && !transparency)
        return &bundle;
    const auto copy = Kernel::MakePtr<Bundle>(bundle);
    if (fill)
        copy->SetFill(fill);
    if (transparency)
        copy->SetTransparency(transparency);
    return copy;
}

// Remembers what took the place of each object, so that what was shared stays shared.
template <class Object>
class Replacements {
public:
    template <class Make>
    const Kernel::CPtr<const Object>& Get(const Object& old, Make make) {
        if (const auto known = entries.find(&old); known != entries.end())
            return known->second.second;
        return entries.try_emplace(&old, &old, make(old)).first->second.second;
    }

private:
    // The old one is held, or its address might come to mean another.
    std::unordered_map<const Object*, std::pair<Kernel::CPtr<const Object>, Kernel::CPtr<const Object>>>
        entries;
};

} // namespace TovixGDI
