#pragma once

#include "platform/lead/AviFile.h"
#include "src/oldfilters/FileFilter.h"

namespace TovixGDI {

// Asks which compressor an AVI file is to have. The host shows it: Host().dialog gets a pointer to this
// model, with the number IDD. With nobody to ask, the frames are not compressed.
struct AviCompressorDialog {
    static constexpr int IDD = 20230;

    const CStringArray compressors; // in the order of Lead::AviFile::Compressor
    size_t             selected = 0;
    int                quality  = 85; // from 1 to 100, for one that loses something
};

// Kind "L". Its filter id is a Lead::FormatNumber.
class CFilterLeadTools : public CFileFilter {
public:
    int FileImport(const CString& path, Imported&, TCProgress*,
                   const int*) override; // any format, as 24 bits

    // The handle is emptied, whatever the answer; its pixels are not changed.
    int FileExport(const CString& path, LeadBitmap&, TCProgress*, const CExportOptions*) override;

    // Of a CLtBitmapFile only inks with alpha, to TIFF or JPEG, at a depth of 40
    int FileExport(const CString& path, const CGDIMetafile*, TCProgress*, const CExportOptions*) override;

    void SetCmdId(unsigned) override; // this kind has a number of its own

    // Animations, as the filter id says. The frames are converted in the list. Not 0: done, or the user has
    // cancelled the question for the compressor. A GIF shows each frame for its `delay`; where frames are
    // transparent, give all `disposal = ToBackground`, or the ones before show through. An AVI has ten frames
    // a second whatever the delays say; CreateAVIStream takes another rate.

    int        ExportAnimation(const CString& path, LeadBitmapList*, TCProgress*, CExportOptions*);
    static int ExportAsAnimatedGIF(const CString& path, LeadBitmapList*, TCProgress*, CExportOptions*);
    static int ExportAsAVI(const CString& path, LeadBitmapList*, TCProgress*, CExportOptions*);

    static int CreateAVIStream(const CString& path, const LeadBitmap& firstFrame, bool chooseCompressor,
                               int frameRate, std::unique_ptr<Lead::AviFile>&, int& frameSize,
                               bool& cancelled);
    static int SetAVIFrameFormat(const Lead::AviFile&, const LeadBitmap&,
                                 int index); // 0: not as the first frame

    // To the options' depth, palette, matte and transparency. 1: done.

    static int ConvertBitmap(LeadBitmap&, const CExportOptions&, bool forList = false);
    static int ConvertBitmap(CLtBitmap&, const CExportOptions&);
    static int ConvertBitmapList(LeadBitmapList&, const CExportOptions&); // with one palette

    static bool IsTransparent(const LeadBitmap&, const Lead::FileInfo&);

    // In place. A handle keeps its alpha, and is only blended when it has 32 bits.
    static void BlendMatte(LeadBitmap&, COLORREF);
    static void BlendMatte(CLtBitmap&, COLORREF);
    static bool BlendMatteList(LeadBitmapList&, COLORREF);

    // The alpha bitmap has 8 bits. The mask has one, set where the picture is transparent.
    static int  CreateMaskFromAlpha(LeadBitmap& mask, LeadBitmap& alpha, bool freeAlpha, int dither);
    static bool MakeColourKeyTransparent(LeadBitmap&, LeadBitmap& alpha, COLORREF key, bool freeAlpha,
                                         int dither);
};

} // namespace TovixGDI
