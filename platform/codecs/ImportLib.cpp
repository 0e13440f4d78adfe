#include "platform/codecs/ImportLib.h"

#include "platform/base/Text.h"

#include <algorithm>

namespace TovixIMG::ImportLib {

CString Info::GetColourSpaceName(ColourSpace space) {
    return space == Srgb ? u"sRGB IEC61966-2.1" : space == AdobeRgb ? u"Adobe RGB (1998)" : u"";
}

// A picture without a profile has an empty description, and is taken for sRGB.
Info::ColourSpace Info::GetColourSpace(const CString& description) {
    for (const ColourSpace space : {Srgb, AdobeRgb})
        if (CompareNoCase(description, GetColourSpaceName(space)) == 0)
            return space;
    return description.empty() ? Srgb : FromProfile;
}

int ImportOptions::GetHalvings() const { return std::clamp(subsampling, 0, 5); }

} // namespace TovixIMG::ImportLib
