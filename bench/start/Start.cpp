// How long a host starts before its first line runs: the work of loading the library and all that it stands
// on
#include "bench/support/Programs.h"

#include <TovixGDI/Bitmaps.h>

int main(int count, char**) {
    if (count > 1) // as the host that is started
        return TovixGDI::CLtBitmap().GetSize().cx;

    const std::string self   = std::filesystem::read_symlink("/proc/self/exe");
    const auto        twenty = [](const std::string& host) {
        return "for i in 1 2 3 4 5 6 7 8 9 10 11 12 13 14 15 16 17 18 19 20; do " + host + "; done";
    };
    const bench::Peer cairo{"cairo", twenty("/bin/true")};
    bench::Report("Twenty starts of a host", cairo.Time(twenty(self + " idle")), cairo.name,
                  cairo.Time(twenty(self + "_cairo")));
}
