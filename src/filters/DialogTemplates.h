// The library opens no windows. These are what the host's windows for its dialog models are to show; those of
// TovixGDI/Dialogs.h are made from them.
#pragma once

#include "platform/base/Types.h"

#include <vector>

namespace TovixGDI {

struct DialogControl {
    // A group holds what follows it, up to the next group or the buttons; its radio buttons count from 0.
    // In a combo box the user may also type what is not in its list.
    enum Kind { Group, Label, Radio, Check, Number, Combo, ReadOnly, Button, List, Title };

    int     id; // 0: it has none
    Kind    kind;
    CString caption; // in the user's language, with & before the key that reaches it
};

// The numbers of those that a window speaks of. In the small dialogs they are counted.
namespace ControlId {
enum : int {
    First            = 2000,
    Second           = 2001,
    Third            = 2002,
    Fourth           = 2003,
    FormatRadio      = 24143, // the first of its group, as are the other two
    PaletteRadio     = 26313,
    DitherRadio      = 25148,
    Width            = 25766,
    Height           = 25768,
    Resolution       = 24453,
    Memory           = 25770,
    CompressionGroup = 24374,
    CompressionLabel = 24375,
    Compression      = 24373,
    Transparent      = 26036,
    Interlace        = 24867,
    IccProfile       = 26037
};
}

// In reading order, for the IDD of any model that Host().dialog gets; empty for another number. What the
// model has as a text of its own takes the place of a caption.
std::vector<DialogControl> GetDialogTemplate(int dialog);

} // namespace TovixGDI
