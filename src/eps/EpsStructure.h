// The structure of an EPS file, read without running it
#pragma once

#include "platform/base/Rect.h"

#include <optional>
#include <span>
#include <vector>

namespace TovixGDI {

// Its parts are spans of the file. Without a binary header all of it is PostScript; a preview that does not
// lie inside the file is none, and PostScript that reaches beyond it is cut.
struct EpsStructure {
    using Bytes = std::span<const BYTE>;

    enum class Search {
        HeadComments, // up to the first line that is no comment; "(atend)" is no box
        WholeFile
    };

    explicit EpsStructure(Bytes file);

    // Of "%%BoundingBox:", in points and in its order: left, bottom, right, top. None also when the first
    // printable bytes are not "%!".
    std::optional<CRect> FindBoundingBox(Search) const;

    // The PostScript to be run. The interpreter takes its page from the box only where the first line says
    // "EPSF" and the head has the numbers; any other program with a box gets such a head, in the storage.
    Bytes GetProgram(std::vector<BYTE>& storage) const;

    Bytes postscript, metafile, tiff;
    DWORD postscriptOffset = 0;
    bool  isCut            = false; // the PostScript
};

// By the handshake, for which it reads no more than it must
bool IsPostScriptFile(const CString& path);

// Where the PostScript stands in a file: behind its binary header, if it has one. A length of -1 is the rest.
struct PostScriptStretch {
    int32_t offset = 0, length = -1;
};
PostScriptStretch FindPostScript(const CString& path);

} // namespace TovixGDI
