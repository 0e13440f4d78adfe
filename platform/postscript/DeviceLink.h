#pragma once

#include "platform/icm/Transform.h"
#include "platform/postscript/Device.h"

#include <algorithm>

namespace TovixPostScript {

// The interpreter's side of a driver: its commands, and its colour model
class DeviceLink {
public:
    explicit DeviceLink(stPS_CONFIG& given) : config(given) {}

    void StartPage(); // opens the device, which forgets what it has been sent

    bool              IsInks() const { return caps.components == 4; }
    int               GetResolution() const { return std::max(caps.xResolution, 1); }
    const PSDVSPACES& GetSpaces() const { return config.spaces; }

    // True: the driver has handled it.
    bool Send(Command command) const { return config.callback(command, nullptr, &config) == 0; }
    template <class Block>
    bool Send(Command command, Block&& block) const {
        return config.callback(command, &block, &config) == 0;
    }

    // Pixels of 1 (grey), 3 or 4 components into the driver's 3 or 4. Greys become black ink alone.
    void Convert(const BYTE* from, int components, int count, BYTE* to) const;

    // Each from 0 to 1. Neutral colours are greys here, but not in a photograph, which they would fill with
    // specks.
    PSDVCOLOUR Convert(std::span<const double> components) const;

private:
    stPS_CONFIG&       config;
    stPSDEVCAP         caps;
    mutable HTRANSFORM fromOtherModel; // made when first needed
};

} // namespace TovixPostScript
