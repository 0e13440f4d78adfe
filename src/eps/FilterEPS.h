#pragma once

#include "src/filters/Filter.h"

namespace TovixGDI {

class FilterManager;

// The resolution and the colour order (Bgr, Cmyk or Grey) in which an EPS picture becomes a bitmap
class EPSImportInfo : public DefaultImportInfo {
    TOVIX_CLASS(EPSImportInfo)
public:
    explicit EPSImportInfo(int dpi = 96, Kernel::ColourOrder::Type order = Kernel::ColourOrder::Bgr)
        : resolution(dpi), colourOrder(order) {}

    bool GetProperties(IClassProperty*) const override; // an archive keeps neither setting
    bool SetProperties(IClassProperty*) override;

    int                       resolution;
    Kernel::ColourOrder::Type colourOrder;
};

// The caller owns what is read.
CArchive& operator>>(CArchive&, EPSImportInfo*&);

// The model of the dialog that asks for those two. The host's dialog is given a pointer to it, and sets the
// indices of its two lists.
class CEPSImportOptions : public CObject {
    TOVIX_CLASS(CEPSImportOptions)
public:
    static constexpr int IDD = 2060;

    static constexpr int                       resolutions[]  = {72, 96, 100, 150, 200, 300};
    static constexpr std::u16string_view       colourSpaces[] = {u"RGB", u"CMYK", u"Grey"};
    static constexpr Kernel::ColourOrder::Type colourOrders[] = {
        Kernel::ColourOrder::Bgr, Kernel::ColourOrder::Cmyk, Kernel::ColourOrder::Grey};

    // A value that is not in its list selects the first.
    void                      SetResolution(int);
    int                       GetResolution() const;
    void                      SetColourOrder(Kernel::ColourOrder::Type);
    Kernel::ColourOrder::Type GetColourOrder() const;

    int DoModal(); // IDOK or IDCANCEL; -1: there is nobody to ask

    int resolutionIndex = 0, colourSpaceIndex = 0;
};

// Imports EPS and PostScript files as drawings or as bitmaps. A file that has a box is probed, and its stored
// preview shown, without running it.
class FilterEPS : public Filter {
public:
    FilterEPS() { importsAsMetafile = true; }

    static bool IsEPS(Bytes); // fewer than 128 bytes never are

    // The profile in the comments, if it is in hexadecimal and sound
    static RawData GetICCProfile(Bytes);
    static RawData GetICCProfile(const CString& path);
    static RawData AsHex(std::string_view); // passes over all but digits

    bool CanConvertToRaster() const override { return true; }
    bool ForceShowOnOpenBitmap() const override { return true; }
    void GetCompressionTypes(CString&) const override {}

    std::unique_ptr<DefaultImportInfo> GetImportInfo() const override; // what the user last chose

    // The size at the resolution of an EPSImportInfo, else at 100
    bool GetInfo(Bytes, ImageInfo&, tagImportInfo*, DefaultImportInfo*) override;
    bool GetInfo(const CString& path, ImageInfo&, tagImportInfo*, DefaultImportInfo*) override;

    // For a file without an EPSImportInfo the user is asked, unless the manager is quiet.
    bool                  Load(Bytes, CBitmap&, tagImportInfo*, DefaultImportInfo*) override { return false; }
    Kernel::CPtr<CBitmap> Load(Bytes, tagImportInfo*, DefaultImportInfo*) override;
    Kernel::CPtr<CBitmap> Load(const CString& path, tagImportInfo*, DefaultImportInfo*) override;

    // Of exactly that size, as the interpreter itself draws the page
    Kernel::CPtr<CBitmap> Load(Bytes, const CSize&, tagImportInfo*);
    Kernel::CPtr<CBitmap> Load(const CString& path, const CSize&, tagImportInfo*);

    std::unique_ptr<TMetaFile> LoadTMF(Bytes, tagImportInfo*) override;
    std::unique_ptr<TMetaFile> LoadTMF(const CString& path, tagImportInfo*) override;

    // A stored TIFF preview comes in its own size.
    void GetPreview(Bytes, Previews&, const CSize& box, tagImportInfo*) override;
    void GetPreview(const CString& path, Previews&, const CSize& box, tagImportInfo*) override;

    bool         Save(RawData&, const CBitmap*, const tagExportInfo*) override { return false; }
    bool         Save(const CString&, const CBitmap*, const tagExportInfo*) override { return false; }
    virtual bool Save(const CString&, const CBitmap*) { return false; }

    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;

private:
    bool Describe(Bytes, ImageInfo&, const tagImportInfo*, const DefaultImportInfo*) const;
    bool AskForSettings(EPSImportInfo&); // false: cancelled

    std::atomic<int>                       resolution  = 96;
    std::atomic<Kernel::ColourOrder::Type> colourOrder = Kernel::ColourOrder::Bgr;
};

void EPSRegisterFilters(FilterManager*);

} // namespace TovixGDI
