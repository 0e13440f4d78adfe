#pragma once

#include "platform/codecs/Libraries.h"
#include "src/filters/CodecFilter.h"

// The filters of the library's own codecs

namespace TovixGDI {

// All that a format needs whose row in Registration.cpp says everything
template <class Front>
class FormatFilter : public CodecFilter {
public:
    using Library = Front;

    FormatFilter() : CodecFilter(Library::GetCodec()) {}
};

using FilterBMP = FormatFilter<TovixIMG::LibBMP>;
using FilterPCX = FormatFilter<TovixIMG::LibPCX>;
using FilterRAS = FormatFilter<TovixIMG::LibRAS>;
using FilterTGA = FormatFilter<TovixIMG::LibTGA>;

class FilterGIF : public FormatFilter<TovixIMG::LibGif> {
public:
    using CodecFilter::GetPreview;
    void GetPreview(const CString& path, Previews&, const CSize& box, tagImportInfo*) override;
};

// Compression: 0 to 9. A transparent colour among 24 bits arrives as alpha.
class FilterPNG : public FormatFilter<TovixIMG::LibPNG> {
public:
    FilterPNG();

    CString GetCompressionDescription() const override;
    void    GetCompressionTypes(CString&) const override;

private:
    bool AfterDecoding(CBitmap&, Bytes, const ImageInfo&, tagImportInfo*) const override;
};

// Compression, as an index: none, LZW, PackBits. The most of all is LZW too. Under the GUID of faxes it
// writes group 4.
class FilterTIFF : public FormatFilter<TovixIMG::LibTiff> {
public:
    FilterTIFF();

    CString GetCompressionDescription() const override;
    void    GetCompressionTypes(CString&) const override;

private:
    void BeforeEncoding(TovixIMG::Picture&, ExportOptions&, const tagExportInfo&) const override;
};

// Compression: 1 is the best and 100 the smallest. 0 is 1, but inks are not saved to a file so.
class FilterJPEG : public FormatFilter<TovixIMG::LibJPEG> {
public:
    FilterJPEG();

    CString GetCompressionDescription() const override;
    void    GetCompressionTypes(CString&) const override;

    using CodecFilter::Save;
    bool Save(const CString& path, const CBitmap*, const tagExportInfo*) override;

private:
    void BeforeEncoding(TovixIMG::Picture&, ExportOptions&, const tagExportInfo&) const override;
};

// Compression: 0 loses nothing, 30 little, 100 much.
class FilterHDPhoto : public FormatFilter<TovixIMG::LibHDP> {
public:
    FilterHDPhoto();

    bool StepCompression() const override { return true; }
    int  StepCompressionStart() const override { return 30; }
    int  StepCompressionStep() const override { return 5; }
    int  StepCompressionEnd() const override { return 80; }
};

// Compression: a place in the list of JPEG, where the first loses nothing, or a value near one of the list's.
// It gives no previews of files.
class FilterJ2K : public FormatFilter<TovixIMG::LibJ2K> {
public:
    CString GetCompressionDescription() const override;
    void    GetCompressionTypes(CString&) const override;

    using CodecFilter::GetPreview;
    void GetPreview(const CString&, Previews&, const CSize&, tagImportInfo*) override {}

private:
    void BeforeEncoding(TovixIMG::Picture&, ExportOptions&, const tagExportInfo&) const override;
};

// The file's clipping path becomes the clip area of the import info.
class FilterPSD : public FormatFilter<TovixIMG::LibPsd> {
private:
    bool AfterDecoding(CBitmap&, Bytes, const ImageInfo&, tagImportInfo*) const override;
};

} // namespace TovixGDI
