#pragma once

#include "platform/codecs/Codec.h"
#include "src/filters/Filter.h"

namespace TovixGDI {

// A filter over one codec. Its kinds differ in a row of traits, and some in one step.
class CodecFilter : public Filter {
public:
    struct Traits {
        bool            subsamples = false, shownOnOpen = false, loadsIntoBitmap = false;
        bool            namesContainer = false; // also when it is called without the manager
        const char16_t* mimeType       = u"";
    };

    using Filter::GetPreview;
    void GetPreview(const CString& path, Previews&, const CSize& box, tagImportInfo*) override;

    bool CanSubsample() const override { return traits.subsamples; }
    bool ForceShowOnOpenBitmap() const override { return traits.shownOnOpen; }

    bool GetInfo(Bytes, ImageInfo&, tagImportInfo*, DefaultImportInfo*) override;
    bool GetInfo(const CString& path, ImageInfo&, tagImportInfo*, DefaultImportInfo*) override;

    bool                  Load(Bytes, CBitmap& into, tagImportInfo*, DefaultImportInfo*) override;
    Kernel::CPtr<CBitmap> Load(Bytes, tagImportInfo*, DefaultImportInfo*) override;
    Kernel::CPtr<CBitmap> Load(const CString& path, tagImportInfo*, DefaultImportInfo*) override;

    bool Save(RawData& file, const CBitmap*, const tagExportInfo*) override;
    bool Save(const CString& path, const CBitmap*, const tagExportInfo*) override;

protected:
    using ExportOptions = TovixIMG::ImportLib::ExportOptions;

    explicit CodecFilter(const TovixIMG::Codec&); // with the traits of its PictureFormat
    CodecFilter(const TovixIMG::Codec&, const Traits&);

    virtual bool AfterDecoding(CBitmap&, Bytes /*file*/, const ImageInfo&, tagImportInfo*) const {
        return true;
    }

    // From the filter's scale to the codec's. The options start as the settings have them.
    virtual void BeforeEncoding(TovixIMG::Picture&, ExportOptions&, const tagExportInfo&) const {}

    void PreviewFrames(const CString& path, Previews&, CSize box, const tagImportInfo*); // on white

private:
    Kernel::CPtr<CBitmap> Load(const CString& name, Bytes, tagImportInfo*, DefaultImportInfo*);

    bool Decode(Bytes, CBitmap&, const ImageInfo&, tagImportInfo*) const;

    const TovixIMG::Codec& codec;
    const Traits           traits;
};

} // namespace TovixGDI
