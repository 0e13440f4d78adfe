// Windows for all that the library asks its user: export options, profiles, EPS and AVI settings, scanners,
// and messages. They use Qt 5 and stand in a library of their own, TovixGDI::Dialogs:
//
//     find_package(TovixGDI REQUIRED COMPONENTS Dialogs)
#pragma once

namespace TovixGDI {

// Fills Host().dialog and Host().ask, from the main thread. A host that is no Qt program gets a QApplication
// here, for as long as it runs. False: there is no display, or none that can be reached, and nothing has
// changed. Some of the texts name the program: set Host().productName too.
//
// A window keeps its caller until the user answers. Meanwhile a host that is no Qt program has its
// Host().pump called twenty times a second, to paint its own windows and to drop what is typed into them.
//
// Above the page they stay only if such a host names its own window here, by its number on an X server.
//
// A host that fills Host().ask itself gets the buttons in the lowest four bits: 0 for OK, 1 for OK and
// Cancel, 3 for Yes, No and Cancel, 4 for Yes and No. It answers IDOK, IDCANCEL, IDYES or IDNO.
bool UseQtDialogs(unsigned long window = 0);

} // namespace TovixGDI
