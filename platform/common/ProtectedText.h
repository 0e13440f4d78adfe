#pragma once

#include "platform/base/Types.h"

// A text in a form that only this user can turn back: the key is a file beside the settings that nobody else
// may read. Empty stays empty, and so it does when no key can be had.
CString ProtectForUser(const CString&);

// A text that is not in that form is answered as it stands; one that cannot be opened reads as empty.
CString UnprotectForUser(const CString&);
