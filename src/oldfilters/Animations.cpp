/*
 * Exports a list of frames as an animated GIF or an AVI, whichever the filter id names; for other
 * ids the result is 0. Both ways pass the frames through a conversion before they write them. The
 * AVI path gets its file from CreateAVIStream, which may ask for a compressor, and can start again
 * after an error.
 */
#include "platform/base/Host.h"
#include "platform/base/Resources.h"
#include "platform/base/TextIds.h"
#include "src/oldfilters/LeadFileFilter.h"
#include "src/oldfilters/Reduction.h"

#include <algorithm>

namespace TovixGDI {

namespace {

constexpr int aviFrameRate = 10, okCancelExclamation = 0x31;

} // namespace

int CFilterLeadTools::ExportAnimation(const CString& path, LeadBitmapList* frames, TCProgress* progress,
                                      CExportOptions* options) {
    return GetFilterId() == Lead::Gif   ? ExportAsAnimatedGIF(path, frames, progress, options)
           : GetFilterId() == Lead::Avi ? ExportAsAVI(path, frames, progress, options)
                                        : 0;
}

int CFilterLeadTools::ExportAsAnimatedGIF(const CString& path, LeadBitmapList* frames, TCProgress*,
                                          CExportOptions* given) {
    CExportOptions options = given ? *given : CExportOptions();
    // A GIF palette holds at most 256 colours, so a depth of 24 becomes 8, while 4 stays 4.
    options.bitDepth       = std::min(options.bitDepth, 8);
    options.filterId       = Lead::Gif;
    if (!frames || frames->empty() || !ConvertBitmapList(*frames, options))
        return 0;
    // The options were changed in a copy; the caller gets back only the size, read from the last
    // frame after the conversion.
    if (given) {
        given->width  = frames->back().view.width;
        given->height = frames->back().view.height;
    }

    // The file counts the repeats after the first showing, and 0 means for ever.
    std::optional<int> repeats;
    // A count of 3 showings gives 2 repeats.
    if (options.loopCount == CExportOptions::forEver || options.loopCount > 1)
        repeats = std::max(options.loopCount - 1, 0);
    return TovixIMG::SaveFile(TovixIMG::LibGif::EncodeFrames(*frames, repeats, options.interlaced), path);
}

int CFilterLeadTools::ExportAsAVI(const CString& path, LeadBitmapList* frames, TCProgress*,
                                  CExportOptions* options) {
    const Reduction plan{.matte = (options ? *options : CExportOptions()).GetMatte()};
    if (!frames || frames->empty() || !Reduce(*frames, plan))
        return 0;

    // Each round has its own file object, gone before the message box opens. OK starts over with
    // the compressor dialog, Cancel ends with 0. Cancelling the compressor dialog itself gives 1,
    // as success does, and shows no message.
    do {
        std::unique_ptr<Lead::AviFile> file;
        int                            frameSize;
        bool                           cancelled;
        const auto write = [&](const LeadBitmap& frame) { return file->Write(frame.view); };
        if (CreateAVIStream(path, frames->front(), true, aviFrameRate, file, frameSize, cancelled)
                ? std::ranges::all_of(*frames, write) && file->Close()
                : cancelled)
            return 1;
    } while (AfxMessageBox(LoadLocalisedString(TextId::AviFailed), okCancelExclamation, TextId::AviFailed) ==
             IDOK);
    return 0;
}

int CFilterLeadTools::CreateAVIStream(const CString& path, const LeadBitmap& firstFrame,
                                      bool chooseCompressor, int frameRate,
                                      std::unique_ptr<Lead::AviFile>& file, int& frameSize, bool& cancelled) {
    // The selected index is cast to Lead::AviFile::Compressor below, so these texts must keep the
    // order of that enum.
    AviCompressorDialog question{
        {LoadLocalisedString(TextId::UncompressedVideo), LoadLocalisedString(TextId::MotionJpeg)}};
    // A dialog that yields no result counts as accepted, with the selection that question then
    // holds.
    cancelled = chooseCompressor && !RunDialog(&question, question.IDD).value_or(true);

    file = std::make_unique<Lead::AviFile>();
    if (cancelled || question.selected >= question.compressors.size() ||
        !file->Open(path, firstFrame.view, frameRate, Lead::AviFile::Compressor(question.selected),
                    question.quality))
        file = nullptr;
    frameSize = file ? int(file->GetFrameSize()) : 0;
    return file != nullptr;
}

// Only tests whether the frame fits the file; the last argument is ignored.
int CFilterLeadTools::SetAVIFrameFormat(const Lead::AviFile& file, const LeadBitmap& frame, int) {
    return file.Fits(frame.view);
}

} // namespace TovixGDI
