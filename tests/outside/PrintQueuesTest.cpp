/*
 * Starts a private cupsd, prints through queues that write to files, and has Ghostscript rasterise
 * what arrived so that single pixels can be checked. The server has to live as long as the test,
 * because the command line tools and the printer search both reach it through the CUPS_SERVER
 * variable that its constructor sets. For each queue the test aborts one job, completes a job of
 * two pages, and then sends one to a queue that does not exist. Everything on disk lies in the
 * server's temporary folder, except the copy handed to Ghostscript, which goes to the job's own
 * path.
 */
#include "TovixGDI/Host.h"
#include "platform/pixels/ColourRows.h"
#include "tests/support/PageMeasure.h"
#include "tests/support/PrintJob.h"

#include <gmock/gmock.h>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <spawn.h>
#include <sys/wait.h>
#include <thread>

namespace {

using namespace test;
using namespace TovixGDI;
namespace fs = std::filesystem;

// Asks every tenth of a second for up to a minute. The last question after the loop still counts a
// condition that came true during the final sleep.
template <class Condition>
bool Soon(Condition holds) {
    for (int tries = 0; tries < 600 && !holds(); ++tries)
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
    return holds();
}

// A cupsd of our own, all within one folder
struct Server {
    Server() {
        // A cupsd started as root runs its filters as a less privileged user, who must be able to
        // enter this folder.
        fs::permissions(folder.Path(), fs::perms(0755));
        std::ofstream files(folder.Path("files.conf"));
        // Without FileDevice, CUPS refuses the file: addresses that the queues below print to.
        files << "FileDevice Yes\nServerRoot " << folder.Path() << '\n';
        for (const char* name : {"RequestRoot", "CacheDir", "StateDir", "TempDir"}) {
            fs::create_directory(folder.Path(name));
            fs::permissions(folder.Path(name), fs::perms(01777));
        }
        for (const char* name : {"RequestRoot", "CacheDir", "StateDir", "TempDir", "Printcap", "AccessLog",
                                 "ErrorLog", "PageLog"})
            files << name << ' ' << folder.Path(name) << '\n';
        // The file must be flushed before the server starts and reads it. The stream for
        // cupsd.conf is a temporary and so closes at the end of its own statement.
        files.close();
        std::ofstream(folder.Path("cupsd.conf"))
            << "Listen " << folder.Path("sock") << "\nBrowsing No\nDefaultAuthType None\n"
            << "<Policy default>\n<Limit All>\nOrder deny,allow\n</Limit>\n</Policy>\n";

        // These strings own the characters that the argument array points to, so they must outlive
        // the spawn.
        const std::string conf = folder.Path("cupsd.conf"), paths = folder.Path("files.conf");
        const char* const arguments[] = {"/usr/sbin/cupsd", "-f",   "-c", conf.c_str(), "-s",
                                         paths.c_str(),     nullptr};
        // With -f the server stays in the foreground, so this process id remains its own and the
        // destructor's signal reaches it.
        EXPECT_EQ(
            posix_spawn(&process, arguments[0], nullptr, nullptr, const_cast<char**>(arguments), environ), 0);
        setenv("CUPS_SERVER", folder.Path("sock").c_str(), 1);
    }
    ~Server() {
        // Waiting here ends the server before the folder, a member, is destroyed after this body.
        if (process > 0 && kill(process, SIGTERM) == 0)
            waitpid(process, nullptr, 0);
    }

    TempFolder folder;
    pid_t      process = 0;
};

TEST(PrintQueues, TwoPagesPassARealServer) {
    const Server server;
    // A started process is not yet a listening one; the socket file shows when clients can
    // connect.
    ASSERT_TRUE(server.process > 0 && Soon([&] { return fs::exists(server.folder.Path("sock")); }));
    EXPECT_FALSE(TovixDC::Printer::Find("unknown"));

    const std::string eps = "%!PS-Adobe-3.0 EPSF-3.0\n%%BoundingBox: 0 0 100 100\n%%Pages: 1\n%%Page: 1 1\n"
                            "0 0 1 setrgbcolor 0 0 100 100 rectfill showpage\n%%Trailer\n%%EOF\n";
    MixedPage         box;
    box.AddBox({100, 200, 300, 260}, 0);
    Drawn page([&](CRenderContext& context) {
        // Units are thousandths of a point: the blue square covers 100 to 200 across and 400 to
        // 500 down, so its centre is the pixel (150, 450) tested below.
        context.PushWorldTransform(T2DLtTranslate(100'000, 400'000));
        context.OutputDataDirect(eps.data(), int(eps.size()), {0, 0, 100'000, 100'000}, {0, 0, 100, 100});
        context.PopWorldTransform();
        box.Render(&context);
    });

    for (const auto& [queue, driver] :
         {std::pair<std::string, std::string>{"ps", "-m drv:///sample.drv/generic.ppd"},
          {"pdf", "-P /usr/share/ppd/cupsfilters/Generic-PDF_Printer-PDF.ppd"}}) {
        SCOPED_TRACE(queue);
        const std::string output = server.folder.Path("TempDir/" + queue);
        const Outcome     added  = test::Run("/usr/sbin/lpadmin -p " + queue + " -E -v file:" + output +
                                             " -o PageSize=A4 " + driver);
        ASSERT_EQ(added.status, 0) << added.output;
        const auto found = TovixDC::Printer::Find(queue);
        ASSERT_TRUE(found);
        EXPECT_EQ(found->media, "iso_a4_210x297mm");
        TCPrinter printer;
        printer.printer = *found;

        PrintJob aborted(printer);
        aborted.Print(page);
        aborted.dc->AbortDoc();
        EXPECT_EQ(test::Run("lpstat -W all -o " + queue).output, "");

        PrintJob job(printer);
        ASSERT_TRUE(job.Print(page) && job.Print(page) && job.context.EndDoc() > 0);
        ASSERT_TRUE(Soon([&] { return !test::Run("lpstat -W completed -o " + queue).output.empty(); }));

        // Without the job control language around it
        const auto        bytes = ReadFile(output);
        const std::string sent(bytes.begin(), bytes.end());
        const size_t      start = sent.find(queue == "ps" ? "%!PS" : "%PDF");
        ASSERT_NE(start, sent.npos);
        // The cut ends after the last %%EOF: five characters and the line break make the 6.
        std::ofstream(job.Path()) << sent.substr(start, sent.rfind("%%EOF") + 6 - start);
        for (const int number : {1, 2}) {
            const auto printed = Ghostscript(job.Path(), 72, number);
            ASSERT_NEAR(printed->Width(), found->paper.cx * 72. / found->dpi.cx, 1);
            // Dark means little green, so the pure blue of the EPS counts as well as the box.
            const auto at = [&](int x, int y) {
                TovixPixels::Colour32 colour;
                TovixPixels::ReadAsSeen(*printed, x, y, 1, &colour);
                return TovixPixels::Channel(colour, 1) < 128;
            };
            // At 72 dpi a pixel is a point. These points lie just within the box and in the
            // square; the next four lie one or two pixels beyond each edge of the box.
            EXPECT_TRUE(at(101, 201) && at(298, 258) && at(150, 450));
            EXPECT_FALSE(at(98, 230) || at(301, 230) || at(200, 198) || at(200, 261));
        }

        printer.printer.queue = "unknown";
        std::string log;
        Host().log = [&](std::string_view text) { log += text; };
        PrintJob lost(printer);
        lost.Print(page);
        EXPECT_LT(lost.context.EndDoc(), 0);
        EXPECT_THAT(log, testing::HasSubstr("There is no printer unknown: "));
        // The handler refers to the local string, which dies at the end of this round.
        Host().log = nullptr;
    }
}

} // namespace
