/*
 * Converts pixels between RGB and inks by interpolating in tables read from a file, or by plain
 * formulas where there is no table. Both row conversions begin with LoadOnce, which reads the file
 * when first needed, and the single-pixel calls are rows of one. The threads share the tables and
 * the flag that tells of a tried load: both are written under the lock, and conversions read the
 * tables without it once the flag is set.
 */
#include "src/pixelops/CMYK_Mapper.h"

#include "platform/objects/File.h"
#include "src/pixelops/BlackInk.h"

#include <algorithm>
#include <array>

namespace TovixGDI {

namespace {

// The file: four inks for every third level of red, green and blue; then, if it has exactly that length,
// red, green and blue for inks 7.5 levels apart.
constexpr size_t rgbLevels = 86, inkLevels = 35;
constexpr size_t inkTableBytes   = rgbLevels * rgbLevels * rgbLevels * 4;
// 2,544,224 bytes for the inks alone, 7,046,099 with the colours. A longer file of another length
// serves only the way to inks.
constexpr size_t bothTablesBytes = inkTableBytes + inkLevels * inkLevels * inkLevels * inkLevels * 3;

// The grid point at or below some levels, the one at or above them, and the way between the two
template <size_t count>
struct GridCell {
    size_t                 lower = 0, upper = 0;
    std::array<int, count> rest{};

    GridCell(const std::array<int, count>& levels, int spacing, size_t points) {
        for (size_t i = 0; i < count; ++i) {
            rest[i] = levels[i] % spacing;
            lower   = lower * points + levels[i] / spacing;
            // Only a level between two points moves the upper corner, so the last point is never
            // passed: at spacing 3, level 100 gives points 33 and 34 with rest 1, and 255 gives 85
            // twice.
            upper   = upper * points + levels[i] / spacing + (rest[i] != 0);
        }
    }
};

// Each ink follows its own channel only, and black the least of the three.
DWORD LookUpInks(const BYTE* table, DWORD rgb) {
    const GridCell<3> cell({int(rgb & 255), int(rgb >> 8 & 255), int(rgb >> 16 & 255)}, 3, rgbLevels);
    const BYTE *      lower = table + 4 * cell.lower, *upper = table + 4 * cell.upper;
    const auto        ink = [&](int i, int thirds) { return lower[i] + (upper[i] - lower[i]) * thirds / 3; };
    return Kernel::PackKymc(ink(0, cell.rest[0]), ink(1, cell.rest[1]), ink(2, cell.rest[2]),
                            ink(3, std::ranges::min(cell.rest)));
}

// Each channel goes half the linear way, along its own ink.
DWORD LookUpColour(const BYTE* table, DWORD kymc) {
    // Doubling makes the spacing of 7.5 whole: ink 10 becomes 20, which is point 1 with rest 5,
    // and 5 / 30 is a sixth of the way.
    const auto        twice = [&](int shift) { return int(kymc >> shift & 255) * 2; };
    const GridCell<4> cell({twice(24), twice(16), twice(8), twice(0)}, 15, inkLevels);
    const BYTE *      lower = table + 3 * cell.lower, *upper = table + 3 * cell.upper;
    const auto        light = [&](int i) { return lower[i] + (upper[i] - lower[i]) * cell.rest[i] / 30; };
    return RGB(light(0), light(1), light(2));
}

// The pixel rows find the mapper from the time the library is loaded until it is unloaded.
struct RegisteredMapper {
    RegisteredMapper() { Kernel::CMYKMapper::Register(&mapper); }
    // This runs before the member is destroyed, so the registration never outlives the mapper.
    ~RegisteredMapper() { Kernel::CMYKMapper::Register(nullptr); }

    static CCMYK_Mapper& Get() {
        static RegisteredMapper single;
        return single.mapper;
    }

    CCMYK_Mapper mapper;
};

[[maybe_unused]] const CCMYK_Mapper& registeredAtStart = RegisteredMapper::Get();

} // namespace

CCMYK_Mapper* CCMYK_Mapper::Instance(const CString* fileName) {
    static CCMYK_Mapper* const instance = [fileName] {
        CCMYK_Mapper& mapper = RegisteredMapper::Get();
        if (fileName)
            mapper.SetFile(*fileName);
        return &mapper;
    }();
    return instance;
}

void CCMYK_Mapper::RgbToKymc(const DWORD* rgb, DWORD* kymc, int count) const {
    LoadOnce();
    if (tables.empty())
        return Kernel::PlainRgbToKymc(rgb, kymc, count);
    for (int i = 0; i < count; ++i)
        kymc[i] = LookUpInks(tables.data(), rgb[i]);
}

void CCMYK_Mapper::KymcToRgb(const DWORD* kymc, DWORD* rgb, int count) const {
    LoadOnce();
    const bool hasTable = tables.size() == bothTablesBytes;
    // Read once, so that a change from another thread cannot split a row.
    const bool accurate = accurateBlack;
    if (!hasTable && accurate)
        return Kernel::PlainKymcToRgb(kymc, rgb, count);
    for (int i = 0; i < count; ++i) {
        const DWORD inks = kymc[i];
        const DWORD colour =
            hasTable ? LookUpColour(&tables[inkTableBytes], inks) : Kernel::PlainKymcToRgb(inks);
        rgb[i] = accurate ? colour : ScaleRGBForBlackInk(BlackInkPercent(BYTE(inks)), colour);
    }
}

DWORD CCMYK_Mapper::RgbToKymc(DWORD rgb) const {
    // One variable is both source and target, so a row loop must read each pixel before it writes
    // it.
    RgbToKymc(&rgb, &rgb, 1);
    return rgb;
}

DWORD CCMYK_Mapper::KymcToRgb(DWORD kymc) const {
    KymcToRgb(&kymc, &kymc, 1);
    return kymc;
}

DWORD CCMYK_Mapper::CMYKToRgb(BYTE c, BYTE m, BYTE y, BYTE k) const {
    return KymcToRgb(Kernel::PackKymc(c, m, y, k));
}

void CCMYK_Mapper::LoadOnce() const {
    if (tried.load(std::memory_order_acquire))
        return;
    const std::lock_guard lock(loading);
    // Asked again under the lock, as another thread may have loaded meanwhile. The flag is set
    // last, so whoever sees it also sees the tables, and after a failure too, so that a bad file
    // is not opened for every row.
    if (!tried)
        Load(tableFile);
    tried = true;
}

bool CCMYK_Mapper::Load(const CString& fileName) const {
    try {
        CFile file;
        if (fileName.empty() || !file.Open(fileName, CFile::modeRead) || file.GetLength() < inkTableBytes)
            return false;
        std::vector<BYTE> bytes(file.GetLength());
        if (file.Read(bytes.data(), bytes.size()) != bytes.size())
            return false;
        // Replaced only after a complete read; a failure before this leaves the old tables. The
        // caller holds the lock.
        tables = std::move(bytes);
        return true;
    } catch (const std::exception&) {
        return false;
    }
}

bool CCMYK_Mapper::Create(const CString& fileName) {
    const std::lock_guard lock(loading);
    const bool            loaded = Load(fileName);
    if (loaded)
        tableFile = fileName;
    // Set after a failure too: no conversion then loads by itself until FreeUp.
    tried = true;
    return loaded;
}

void CCMYK_Mapper::SetFile(const CString& fileName) {
    tableFile = fileName;
    FreeUp();
}

void CCMYK_Mapper::FreeUp() {
    const std::lock_guard lock(loading);
    // A new vector gives the memory back, which clear() would not. The file name stays, so the
    // next conversion loads again.
    tables = std::vector<BYTE>();
    tried  = false;
}

bool CCMYK_Mapper::Save(const CString& fileName) const {
    // Starts no load itself, so it answers false until a conversion or Create has loaded a table.
    return tried && !tables.empty() && TCFileName(fileName).Save(tables.data(), tables.size());
}

bool CCMYK_Mapper::CreatedOK() const { return !tried || tableFile.empty() || !tables.empty(); }

} // namespace TovixGDI
