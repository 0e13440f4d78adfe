// The library opens no windows. These are what the host's windows for its dialog models are to show.
#pragma once

#include "platform/base/Types.h"

#include <vector>

namespace TovixGDI {

struct DialogControl {
    // A group holds what follows it, up to the next group or the buttons; its radio buttons count from 0.
    enum Kind { Group, Label, Radio, Check, Number, Combo, ReadOnly, Button };

    int     id; // 0: it has none
    Kind    kind;
    CString caption; // in the user's language, with & before the key that reaches it
};

// In reading order, for the IDD of CRasterExportDialog or CProfileMismatchDlg; empty for another. What the
// model has as a text of its own, such as the title, takes the place of a caption.
std::vector<DialogControl> GetDialogTemplate(int dialog);

} // namespace TovixGDI
