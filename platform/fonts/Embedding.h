#pragma once

#include "platform/fonts/FontFace.h"

#include <span>

// Faces as they go into other files

namespace TovixFonts {

enum class Program {
    Unfit,    // its maker forbids it, or a subset would not show what we draw
    TrueType, // a whole font file
    NamedCff, // the bare table, whose glyphs have names
    NumberedCff
};

Program  GetProgram(const FontFace::Ptr&); // tries it out, once for a face
uint32_t CountGlyphs(const FontFace&);
size_t   CountBytes(const FontFace&); // of its file
bool     MayBeSubset(const FontFace&);
bool     IsInstance(const FontFace&); // of a variable font: no reader finds it by its name
bool     HasSigns(const FontFace&);   // in the places of letters
bool     HasSerifs(const FontFace&);  // as far as its maker says so

// These glyphs under their old numbers; of none, all. Empty: it failed.
std::vector<BYTE> Subset(const FontFace&, std::span<const uint32_t> glyphs);

// Of an installed Type 1 font, by its PostScript name. The metrics may be missing.
bool FindType1Files(const CString& name, CString& metrics, CString& outlines);

FontFace::Ptr
    LoadFontFile(std::span<const BYTE>); // its first face, for the caller alone; null: there is none

} // namespace TovixFonts
