// Shows a text of the library.
#include <TovixGDI/Host.h>

#include <cstdio>

int main() { return std::puts(ToUtf8(LoadLocalisedString(3)).c_str()) < 0; }
