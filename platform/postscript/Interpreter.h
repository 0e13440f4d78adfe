// PostScript is a program from outside. Ghostscript runs it in a child, within limits of time, memory and
// file size, where it reaches no file but its own. Without Ghostscript nothing is drawn.
#pragma once

#include "platform/pixels/PixelStore.h"
#include "platform/postscript/Device.h"

namespace TovixPostScript {

// From its "%!", which must start within the first 128 bytes. None: it is not PostScript, and is never run.
std::span<const BYTE> FindProgram(std::span<const BYTE>);

// Opens the device, draws the first page on it and closes it. After an error in the program, what was drawn
// stays. A page with something that devices have no command for arrives as one picture.
void Interpret(std::span<const BYTE> program, stPS_CONFIG&);

// The first page fitted into a size, upright, in 24 bits. Null: it failed.
HBITMAP Rasterise(std::span<const BYTE> program, CSize, const PSDVSPACES& = {});

int SetTimeLimit(int seconds); // of all children for one file from now on; answers the previous one

} // namespace TovixPostScript
