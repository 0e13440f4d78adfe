#pragma once

#include "platform/codecs/InstalledCodecs.h"
#include "src/filters/CodecFilter.h"

class TCRegistry;

namespace TovixGDI {

class BitmapResource;
class FilterManager;

// The filter of an installed codec. Its compression is an index into its list of types.
class CWICFilter : public CodecFilter {
public:
    CWICFilter(const TovixIMG::LibWIC::Description&, FilterType);

    const GUID& GetCodecGuid() const { return installed.id; }

    using CodecFilter::GetPreview;
    void GetPreview(const CString& path, Previews&, const CSize& box, tagImportInfo*) override;

    // Embedded, and of no document. Null: no picture. Its body stands with the resources.
    virtual Kernel::CPtr<BitmapResource> CreateResource(Bytes) const;

private:
    void BeforeEncoding(TovixIMG::Picture&, ExportOptions&, const tagExportInfo&) const override;

    TovixIMG::LibWIC::Description installed;
};

// Keeps out the codecs for which the user's settings hold "{codec}|{container}" = false under "WIC
// Exclusions"
class WICValidator : public TovixIMG::LibWIC::Validator {
public:
    WICValidator();

    bool IsValid(const GUID& container, const GUID& codec, bool mayBeExcluded) const override;

private:
    const TCRegistry& settings;
};

void WICRegisterFilters(FilterManager*);
bool WICIsWICFilter(const Filter*);

// HD Photo has a second filter for each way, in no list: that of the installed codec, which a host may have
// replaced, for callers that the format's own filter has failed. They last as long as the library. Null: not
// made, or excluded.
void    WICCreateStandardFilters();
Filter* WICGetStandardFilter(bool forExport);

} // namespace TovixGDI
