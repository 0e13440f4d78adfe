#include "src/pixelops/ErrorDiffusion.h"

#include "platform/pixels/PixelRows.h"

#include <atomic>
#include <chrono>
#include <mutex>
#include <thread>

// A pixel takes 1/16 of the error above left, 5/16 of that above, 3/16 of that above right and 7/16 of that
// on its left, in this order, each share cut toward zero and the sum clamped after each.
//
// So a row may start as soon as the row above is a little ahead. Workers take the rows in order and follow
// each other through one row of errors, each replacing those of the row above with its own.

namespace TovixGDI {

using namespace TovixPixels;

namespace {

constexpr int shortestRun = 32;

template <class Colour>
int AddShare(int level, int error, int sixteenths) {
    return std::clamp(level + error * sixteenths / 16, 0, int(fullChannel<Colour>));
}

// The order of the rows. A worker only ever waits for an earlier row, which another is already working on.
// On a busy machine all wait for whichever has no processor, so after each such stall one of them leaves.
class Wavefront {
public:
    enum class Wait { Short, Long, InVain };

    Wavefront(int rowWidth, int workers) : width(rowWidth), progress(workers + 1), staying(workers) {}

    int64_t TakeRow() { return nextRow++; }
    void    Abandon() { abandoned = true; }

    void Report(int64_t y, int columns) { Slot(y).store(y * width + columns, std::memory_order_release); }

    Wait WaitForColumns(int64_t y, int columns) {
        using Clock       = std::chrono::steady_clock;
        const auto isDone = [&] {
            return y < 0 || Slot(y).load(std::memory_order_acquire) >= y * width + columns;
        };
        for (int tries = 0; tries < 1000; ++tries)
            if (isDone())
                return Wait::Short;

        const Clock::time_point start = Clock::now();
        while (!isDone()) {
            if (abandoned)
                return Wait::InVain;
            std::this_thread::yield();
        }
        return Clock::now() - start > std::chrono::milliseconds(1) ? Wait::Long : Wait::Short;
    }

    // For a worker that has waited long in row y. The rows that were under way with it met the same stall.
    bool MayLeave(int64_t y) {
        const std::lock_guard lock(leaving);
        if (staying == 1 || y < firstRowAfterStall)
            return false;
        firstRowAfterStall = y + staying--;
        return true;
    }

private:
    struct alignas(64) Progress {
        std::atomic<int64_t> pixels = 0; // done up to there, counted from the first of the picture
    };

    std::atomic<int64_t>& Slot(int64_t y) { return progress[y % progress.size()].pixels; }

    int                   width;
    std::vector<Progress> progress;
    std::atomic<int64_t>  nextRow   = 0;
    std::atomic<bool>     abandoned = false;

    std::mutex leaving;
    int        staying;
    int64_t    firstRowAfterStall = 0;
};

// For each channel; column x is at x + 1, with 0 beyond both ends
using ErrorRow = std::array<std::vector<int>, 3>;

template <class Colour>
class Diffuser {
public:
    Diffuser(const View& target, const View& source, ErrorRow& shared, bool aroundHoles)
        : to(target), from(source), palette(to.UsablePalette()), errors(shared),
          hasHoles(aroundHoles && Describe(source.layout).alpha) {}

    void StartRow() { left = aboveLeft = {}; }

    void DoRun(int x, int y, int count) {
        GetColourRows<Colour>(from.layout).read(from, x, y, count, colours);
        TakeFromAbove(x, count);
        if (palette.empty())
            WriteGreys(x, y, count);
        else
            WriteIndices(x, y, count);
    }

private:
    using Levels = std::array<int, 3>;

    void TakeFromAbove(int x, int count) {
        for (int channel = 0; channel < 3; ++channel) {
            int above[runLength + 2];
            above[0] = aboveLeft[channel]; // the last run has replaced it
            std::copy_n(&errors[channel][x + 1], count + 1, above + 1);
            aboveLeft[channel] = above[count];
            for (int i = 0; i < count; ++i) {
                const int level = AddShare<Colour>(Channel(colours[i], channel), above[i], 1);
                wanted[channel][i] =
                    AddShare<Colour>(AddShare<Colour>(level, above[i + 1], 5), above[i + 2], 3);
            }
        }
    }

    // choose(i, wanted levels) answers the levels that the pixel will show.
    template <class Choose>
    void Quantise(int x, int count, Choose choose) {
        int *const red = &errors[0][x + 1], *const green = &errors[1][x + 1], *const blue = &errors[2][x + 1];
        Levels error = left;
        for (int i = 0; i < count; ++i) {
            const Levels level = {AddShare<Colour>(wanted[0][i], error[0], 7),
                                  AddShare<Colour>(wanted[1][i], error[1], 7),
                                  AddShare<Colour>(wanted[2][i], error[2], 7)};
            const Levels shown = choose(i, level);
            red[i] = error[0] = level[0] - shown[0];
            green[i] = error[1] = level[1] - shown[1];
            blue[i] = error[2] = level[2] - shown[2];
        }
        left = error;
    }

    void WriteGreys(int x, int y, int count) {
        Quantise(x, count, [&](int i, Levels level) {
            const int grey = (level[0] + level[1] + level[2]) / 3;
            colours[i]     = Pack<Colour>(grey, grey, grey, Channel(colours[i], 3));
            return Levels{grey, grey, grey};
        });
        GetColourRows<Colour>(to.layout).write(to, x, y, count, colours);
    }

    void WriteIndices(int x, int y, int count) {
        uint64_t indices[runLength];
        Quantise(x, count, [&](int i, Levels level) {
            if (hasHoles && Channel(colours[i], 3) == 0) {
                indices[i] = 0;
                return level;
            }
            indices[i]           = to.finder->Find(level[0], level[1], level[2]);
            const RGBQUAD& entry = palette[indices[i]];
            return Levels{entry.rgbRed, entry.rgbGreen, entry.rgbBlue};
        });
        GetStoredRows(to.layout).write(to, x, y, count, indices);
    }

    const WritableView             to;
    const View&                    from;
    const std::span<const RGBQUAD> palette;
    ErrorRow&                      errors;
    const bool                     hasHoles;

    Levels left{}, aboveLeft{};
    Colour colours[runLength];
    int    wanted[3][runLength];
};

template <class Colour>
void Diffuse(const View& to, const View& from, const Area& area, bool aroundHoles) {
    // A row stays two runs behind the one above, and all workers should fit into the width.
    const int64_t useful =
        std::min<int64_t>(int64_t(area.width) * area.height / 65536, area.width / (3 * shortestRun));
    const int workers = int(std::clamp<int64_t>(useful, 1, bands::GetMostThreads()));
    const int run     = workers > 1 ? std::min(area.width / (3 * workers), runLength) : runLength;

    ErrorRow errors;
    errors.fill(std::vector<int>(size_t(area.width) + 2));
    Wavefront front(area.width, workers);

    const auto work = [&] {
        Diffuser<Colour> diffuser(to, from, errors, aroundHoles);
        for (int64_t y; (y = front.TakeRow()) < area.height;) {
            bool stalled = false;
            diffuser.StartRow();
            for (int x = 0, count; x < area.width; x += count) {
                count           = std::min(run, area.width - x);
                const auto wait = front.WaitForColumns(y - 1, std::min(x + count, area.width - 1) + 1);
                if (wait == Wavefront::Wait::InVain)
                    return;
                stalled |= wait == Wavefront::Wait::Long;
                diffuser.DoRun(x, int(y), count);
                front.Report(y, x + count);
            }
            if (stalled && front.MayLeave(y))
                return;
        }
    };
    ParallelFor(workers, [&](int) {
        try {
            work();
        } catch (...) {
            front.Abandon();
            throw;
        }
    });
}

} // namespace

bool DiffuseErrors(const View& to, const View& from, bool aroundHoles) {
    const Area area = CommonArea(to, from);
    if (area.IsEmpty())
        return false;
    WithWorkingColour(to, from, [&]<class Colour>(Colour) { Diffuse<Colour>(to, from, area, aroundHoles); });
    return true;
}

} // namespace TovixGDI
