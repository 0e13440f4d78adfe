#pragma once

#include "platform/base/Text.h"
#include "tests/support/Files.h"
#include "tests/support/Variable.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <optional>
#include <sstream>

namespace test {

// Profiles that Debian ships, below the folder of the system
inline const std::string profileFolder = "/usr/share/color/icc/";
inline const std::string screenProfile = profileFolder + "sRGB.icc";
inline const std::string wideProfile   = profileFolder + "colord/WideGamutRGB.icc";
inline const std::string pressProfile  = profileFolder + "ghostscript/default_cmyk.icc";
inline const std::string otherPress    = profileFolder + "ghostscript/ps_cmyk.icc";

// What lcms2's own calculator makes of colours of three or four channels. Levels run from 0 to 255, inks too.
inline std::vector<double> Transicc(const std::string& options, std::span<const BYTE> levels, int channelsIn,
                                    int channelsOut) {
    const TempFolder folder;
    std::ofstream    input(folder.Path("in"));
    for (size_t i = 0; i < levels.size(); ++i)
        input << levels[i] / (channelsIn == 4 ? 2.55 : 1) << ((i + 1) % channelsIn ? ' ' : '\n');
    input.close();

    std::istringstream output(
        Run("(transicc -n " + options + " <" + folder.Path("in") + " 2>/dev/null)").output);
    std::vector<double> results;
    for (double value; output >> value;)
        results.push_back(std::clamp(value * (channelsOut == 4 ? 2.55 : 1), 0.0, 255.0));
    return results;
}

// While it lives, these two are the only profile folders.
class OwnProfileFolders {
public:
    OwnProfileFolders() { std::filesystem::create_directories(Shared()); }

    std::string User(const std::string& name = {}) const { return folder.Path("user/color/icc/" + name); }
    std::string Shared(const std::string& name = {}) const { return folder.Path("shared/color/icc/" + name); }
    std::string Elsewhere(const std::string& name) const { return folder.Path(name); }

private:
    TempFolder folder;
    Variable   user{"XDG_DATA_HOME", folder.Path("user")};
    Variable   shared{"XDG_DATA_DIRS", folder.Path("shared")};
};

} // namespace test
