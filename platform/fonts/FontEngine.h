#pragma once

#include "platform/base/Freeing.h"
#include "platform/fonts/FontFace.h"

#include <hb.h>

// For the sources of this folder only

namespace fonts {

struct FontFace::Engine {
    std::unique_ptr<hb_font_t, Freeing<hb_font_destroy>> font; // immutable, in font units
};

// Null: the file holds no such face, or none that can be drawn. `asSymbols`: see FontFace::Glyph.
FontFace::Ptr LoadFace(const std::string& path, int index, bool asSymbols);

// The character at a place of the Symbol encoding; 0: none
char32_t FromSymbolEncoding(BYTE code);

} // namespace fonts
