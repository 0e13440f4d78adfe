#pragma once

#include "platform/codecs/Codec.h"

namespace Lead {

// The photographs in a Macintosh picture that are files of a known kind, as cameras and movie programs store
// them. Other programs skip them, and show the words that stand behind them.
struct PictPhotos {
    explicit PictPhotos(TovixIMG::Bytes file);

    bool                             any = false;
    std::optional<TovixIMG::Picture> picture; // null: one of them cannot be read
};

} // namespace Lead
