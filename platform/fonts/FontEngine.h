#pragma once

#include "platform/base/Freeing.h"
#include "platform/fonts/FontFace.h"

#include <hb.h>

// For the sources of this folder only

namespace fonts {

// How a face that is coded in Unicode reads the codes of the symbol face it stands in for
enum class Symbols { None, Plain, Greek, Dingbats };

struct FontFace::Engine {
    Symbols                                              symbols = Symbols::None;
    std::unique_ptr<hb_font_t, Freeing<hb_font_destroy>> font; // immutable, in font units
};

// Null: the file holds no such face, or none that can be drawn.
FontFace::Ptr LoadFace(const std::string& path, int index, Symbols);

// The character at a place of the Symbol encoding, or of the common dingbat face; 0: none
char32_t FromSymbolEncoding(BYTE code);
char32_t FromDingbatEncoding(BYTE code);

} // namespace fonts
