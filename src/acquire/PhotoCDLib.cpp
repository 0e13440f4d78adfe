/*
 * Finds the overview file on a mounted Photo CD, and writes a photo as a BMP file in bands, so
 * that the pixel buffer stays within the allowance. The export turns the photo upside down and
 * puts its own progress function before the host's, lets WriteBands do the work, and puts both
 * back before it returns. A local Progress links the two: the band loop moves its row counters,
 * and the callback reads them.
 */
#include "src/acquire/PhotoCDLib.h"

#include "platform/base/ByteWriter.h"
#include "platform/base/Freeing.h"
#include "platform/base/Host.h"
#include "platform/base/Resources.h"
#include "platform/base/TextIds.h"
#include "platform/objects/File.h"
#include "src/bitmaps/DibFunctions.h"

#include <mntent.h>

namespace TovixGDI {

// Turns the progress of one band into that of the export, and passes each new per cent on.
struct CPhotoCDLib::Progress {
    static int Report(int16_t numerator, int16_t denominator, void* data) {
        auto& self = *static_cast<Progress*>(data);
        if (denominator == 0)
            return self.percent;
        // With 90 rows the total is 100: if 30 are done and a band of 30 stands at 1 of 2, the
        // value is 30 + 30 * 1 / 2 = 45. Dividing first would cut the fraction to 0.
        const int value = std::min(self.rowsDone + self.bandRows * numerator / denominator, self.total);
        if (value * 100 / self.total <= self.percent)
            return self.percent;
        self.percent = value * 100 / self.total;
        return self.host(int16_t(value), int16_t(self.total), self.hostData);
    }

    PCDprogress host     = nullptr;
    void*       hostData = nullptr;
    // Until WriteBands sets the total, 1 keeps the division valid; percent -1 lets a first report
    // of 0 through.
    int         total = 1, bandRows = 0, rowsDone = 0, percent = -1;
};

namespace {

CString FindDisc(const char* mountTable) {
    const std::unique_ptr<FILE, Freeing<endmntent>> table(setmntent(mountTable, "re"));
    char                                            texts[4096];
    // The strings of a mount lie in the buffer, which the next call overwrites. A table that
    // cannot be opened counts as one without discs.
    for (mntent mount; table && getmntent_r(table.get(), &mount, texts, sizeof texts);)
        if (const std::string_view type = mount.mnt_type; type == "iso9660" || type == "udf")
            return FromUtf8(mount.mnt_dir);
    return {};
}

} // namespace

bool CPhotoCDLib::GetCDdrive(CString* path, const char* mountTable) {
    constexpr int retryCancel = 5, retry = 4;
    const CString root = FindDisc(mountTable);
    if (root.empty() || !path)
        return false;
    // The path is written at each try, so after Cancel it holds the lower-case name, though no
    // such file was found.
    do
        for (const char16_t* name : {u"/PHOTO_CD/OVERVIEW.PCD", u"/photo_cd/overview.pcd"})
            if (TCFileName(*path = root + name).Exists())
                return true;
    while (AfxMessageBox(LoadLocalisedString(TextId::InsertPhotoCd), retryCancel, TextId::InsertPhotoCd) ==
           retry);
    return true;
}

int16_t CPhotoCDLib::PCDIexport(PCDphotoHdl photo, const PCDrect* part, const char*, const char* path) const {
    CFile file;
    if (!path || !file.Open(FromUtf8(path), CFile::modeWrite | CFile::modeCreate))
        return NotCreated;

    // Upside down, so that the bands come in the order of the file
    int      transform = 0;
    Progress progress;
    PCDgetTransform(photo, &transform);
    PCDsetTransform(photo, transform ^ 1);
    PCDgetProgress(photo, &progress.host, &progress.hostData);
    if (progress.host)
        PCDsetProgress(photo, Progress::Report, &progress);

    int16_t result;
    try {
        // Closing stays inside the try, so that a CFileException from it also becomes WriteFailed.
        if (!(result = WriteBands(photo, part, file, progress)))
            file.Close();
    } catch (const CFileException&) {
        result = WriteFailed;
    } catch (const std::bad_alloc&) {
        result = NoMemory;
    }
    file.Abort();

    // Jumps over the steps kept back after the rows, so that the host is told of 100 per cent,
    // after a failure too.
    progress.rowsDone = progress.total;
    if (progress.host)
        Progress::Report(1, 1, &progress);
    // The photo may still point to the local Progress, and must let go of it before this returns.
    PCDsetProgress(photo, progress.host, progress.hostData);
    PCDsetTransform(photo, transform);
    return result;
}

int16_t CPhotoCDLib::WriteBands(PCDphotoHdl photo, const PCDrect* part, CFile& file,
                                Progress& progress) const {
    constexpr int fileHeaderSize = 14, stepsAfterRows = 10;

    PCDrect whole;
    HGLOBAL block = nullptr;
    if (const int16_t status = PCDgetSize(photo, &whole))
        return status;
    if (const PCDrect headerOnly; const int16_t status = PCDloadImage(photo, &headerOnly, &block))
        return status;
    const std::unique_ptr<GlobalBlock, Freeing<GlobalFree>> owned(block);

    const PCDrect area  = part ? *part : whole;
    const int     width = area.right - area.left, height = area.bottom - area.top;
    if (width <= 0 || height <= 0 || area.left < 0 || area.top < 0 || area.right > whole.right ||
        area.bottom > whole.bottom)
        return TovixPCD::BadArgument;
    auto* const header  = static_cast<BITMAPINFOHEADER*>(GlobalLock(block));
    const int   rowSize = GetRasterSize(width, header->biBitCount);
    header->biWidth     = width;
    header->biHeight    = height;
    header->biSizeImage = rowSize * height;

    const size_t infoSize = header->biSize + GetPaletteSize(header), rowsAt = fileHeaderSize + infoSize;
    ByteWriter   start;
    start.U8('B').U8('M').U32(rowsAt + header->biSizeImage).U32(0).U32(rowsAt);
    start.Bytes({reinterpret_cast<const BYTE*>(header), infoSize});
    file.Write(start.bytes.data(), start.bytes.size());

    int32_t allowance = 0;
    PCDgetAllowance(&allowance);
    // An allowance of 100000 bytes and rows of 3000 give bands of 33 rows. Less than one row is
    // answered with NoMemory.
    const int rowsPerBand = std::min(allowance / rowSize, height);
    if (rowsPerBand < 1)
        return NoMemory;
    std::vector<BYTE> band(size_t(rowsPerBand) * rowSize);

    for (progress.total = height + stepsAfterRows; progress.rowsDone < height;
         progress.rowsDone += progress.bandRows) {
        progress.bandRows = std::min(rowsPerBand, height - progress.rowsDone);
        // The area is counted from the other edge, as the photo is upside down. In a photo 512
        // high, an area from 100 to 300 begins at 512 - 300 = 212, which is its lowest row.
        const int     top = whole.bottom - area.bottom + progress.rowsDone;
        const PCDrect rect{int16_t(top), area.left, int16_t(top + progress.bandRows), area.right};
        if (const int16_t status = PCDgetBlock(photo, &rect, band.data(), rowSize))
            return status;
        // The last row in the buffer is the band's top one, which the bottom-up file needs first.
        for (int row = progress.bandRows; row-- > 0;)
            file.Write(&band[size_t(row) * rowSize], rowSize);
    }
    return TovixPCD::Done;
}

} // namespace TovixGDI
