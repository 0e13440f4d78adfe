#pragma once

#include "platform/fonts/FontFace.h"

#include <span>

// A font that a document has brought with it: a TrueType, OpenType or Type 1 file. While this lives, every
// output finds it by its family's name: before the installed fonts for a description with CLIP_EMBEDDED in
// its clip precision, and otherwise where none of that name is installed. Of several with that name, those
// that the asking thread has made come first, then the latest. Where that could take another customer's font,
// give each job a process of its own.
class TCEmbeddedFont {
public:
    explicit TCEmbeddedFont(std::span<const BYTE> file); // copied
    TCEmbeddedFont(const TCEmbeddedFont&)            = delete;
    TCEmbeddedFont& operator=(const TCEmbeddedFont&) = delete;
    ~TCEmbeddedFont();

    const TovixFonts::FontFace::Ptr& GetFace() const { return face; } // null: the bytes are no font

private:
    TovixFonts::FontFace::Ptr face;
};

constexpr BYTE CLIP_EMBEDDED = 0x80;

namespace TovixFonts {

// Another number than before: on this thread descriptions may have come to mean other faces.
uint64_t GetEmbeddings();

bool IsMissing(const LOGFONTW&); // no font is installed: its text cannot be seen

} // namespace TovixFonts
