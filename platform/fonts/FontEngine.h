#pragma once

#include "platform/base/Freeing.h"
#include "platform/fonts/Embedding.h"

#include <hb.h>

#include <array>
#include <atomic>
#include <mutex>
#include <string_view>

// For the sources of this folder only

namespace TovixFonts {

// How a face that is coded in Unicode reads the codes of the symbol face it stands in for: as letters, by the
// table of a known face, or not at all, since a wrong letter misleads.
enum class Symbols { None, Plain, Greek, Dingbats, MoreDingbats, Arrows, Web, Formulas, Unknown };

using HbFont = std::unique_ptr<hb_font_t, Freeing<hb_font_destroy>>;

// What shows of a character: a box, where the face lacks it, unless it makes one letter with its neighbours
enum class Shown : BYTE { Unknown, Well, AsBox, AsBoxAlone };

struct FontFace::Engine {
    using ShownUnits = std::array<std::atomic<Shown>, 1 << 16>; // by character, as far as they are known

    Symbols symbols = Symbols::None;
    HbFont  font; // immutable, in font units
    bool    signs = false;

    mutable std::once_flag tried;
    mutable Program        program = Program::Unfit; // once it has been tried out

    mutable std::atomic<ShownUnits*> shown = nullptr; // once text has been asked about
    mutable std::atomic_flag         toldOfBoxes;

    Engine() = default;
    ~Engine() { delete shown; }
};

using Blob = std::unique_ptr<hb_blob_t, Freeing<hb_blob_destroy>>;

Blob             CopyIntoBlob(std::string_view);
std::string_view BytesOf(const Blob&);

// Null: the file holds no such face, or none that can be drawn.
FontFace::Ptr LoadFace(const std::string& path, int index, Symbols);
FontFace::Ptr LoadFace(Blob file, const CString& path, int index, Symbols); // the path may be empty

// The same font as an OpenType file, without hints; null: it is no Type 1 font. Its kerning is taken from the
// metrics that lie beside the path.
Blob    RewriteType1(std::string_view file, const CString& path);
CString FindType1Metrics(const CString& outlines); // empty: there are none

char32_t FromSymbolCode(Symbols, BYTE code); // 0: none

bool   HasSigns(hb_font_t*);
HbFont AddNamedGlyphs(HbFont); // the font itself, unless it is one of signs

} // namespace TovixFonts
