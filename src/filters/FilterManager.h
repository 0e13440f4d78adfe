#pragma once

#include "platform/common/EventDispatcher.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/filters/Filter.h"
#include "src/filters/FormatIds.h"

namespace TovixGDI {

class DocResource;

// For those who know only the kernel's bitmaps
class IFilterManager {
public:
    virtual ~IFilterManager() = default;

    virtual bool Save(const Kernel::CBaseBitmap*, Filter::RawData& file, const GUID& format, int bitsPerPixel,
                      int compression, bool isIndex) = 0;
};

namespace VectorImport {
enum Type : int { AsDrawing = 0, AsBitmap = 2 };
}

// All filters, and the loading and saving of pictures through them. A host derives one manager, publishes it
// with SetInstance, and changes its lists before other threads use it; after that any thread may load and
// save. Listeners are told of loaded bitmaps on the loading thread. Failures answer null or false, and the
// log tells why.
//
// A depth of -1 is the picture's own. A compression is a value or an index on the filter's scale, or a
// CompressionPreset. JPEG files have the best quality by default, and are large: for the web, give a
// compression from 10 to 30, which is a quality from 91 to 71. Sub-sampling halves each side so many times.
class FilterManager : public TCEventDispatcher<CBitmap&>, public IFilterManager {
public:
    using Bytes      = Filter::Bytes;
    using RawData    = Filter::RawData;
    using Previews   = Filter::Previews;
    using Bitmap     = Kernel::CPtr<CBitmap>;
    using LtBitmap   = Kernel::CPtr<CLtBitmap>;
    using FilterList = std::vector<std::unique_ptr<Filter>>;

    ~FilterManager() override; // the published one withdraws itself

    static FilterManager* GetInstance(); // null: none is published
    static void           SetInstance(FilterManager*);

    // Settings of the process. The setters with an answer give the value they replace.

    static bool     IsQuietMode(); // filters ask nothing; during a file's load, that load's own flag
    static void     SetQuietMode(bool);
    static unsigned GetImageSizeLimit();         // pixels; 0: none
    static void     SetImageSizeLimit(unsigned); // for Import, and for Load of bytes whose format is given
    static bool     IsAllowCMYK();
    static bool     SetAllowCMYK(bool);
    static bool     IsAllow16bps();
    static bool     SetAllow16bps(bool);
    static bool     IsAllowGrayscale();
    static bool     SetAllowGrayscale(bool);

    VectorImport::Type GetVectorImport() const { return vectorImport; }
    VectorImport::Type SetVectorImport(VectorImport::Type mode) { return vectorImport.exchange(mode); }
    bool               SetImportRaster(bool);

    // The three lists. The first filter of a GUID stays, and a removed one is deleted. Of several with one
    // extension the first is found.

    const FilterList& GetFilters(Filter::FilterType) const;
    void              AddFilter(Filter::FilterType, std::unique_ptr<Filter>);
    void              RemoveFilter(Filter::FilterType, const Filter*);
    Filter*           FilterFromIndex(Filter::FilterType, int) const;
    Filter*           FilterFromGuid(Filter::FilterType, const GUID&) const;
    Filter*           FilterFromExtn(Filter::FilterType, const CString&) const;

#define TOVIX_FILTER_LIST(Kind)                                                                              \
    void    Add##Kind(std::unique_ptr<Filter> filter) { AddFilter(Filter::Kind, std::move(filter)); }        \
    void    Remove##Kind(const Filter* filter) { RemoveFilter(Filter::Kind, filter); }                       \
    void    Remove##Kind(const GUID& format) { Remove##Kind(Kind##FromGuid(format)); }                       \
    int     GetNum##Kind##s() const { return int(GetFilters(Filter::Kind).size()); }                         \
    bool    Has##Kind(const GUID& format) const { return Kind##FromGuid(format); }                           \
    Filter* Kind##FromIndex(int index) const { return FilterFromIndex(Filter::Kind, index); }                \
    Filter* Kind##FromGuid(const GUID& format) const { return FilterFromGuid(Filter::Kind, format); }        \
    Filter* Kind##FromExtn(const CString& extension) const { return FilterFromExtn(Filter::Kind, extension); }

    TOVIX_FILTER_LIST(ImportFilter)  // AddImportFilter, GetNumImportFilters, ImportFilterFromGuid ...
    TOVIX_FILTER_LIST(ExportFilter)  // AddExportFilter ...
    TOVIX_FILTER_LIST(ConvertFilter) // AddConvertFilter ...
#undef TOVIX_FILTER_LIST

    Filter* GetActvExportFilter() const { return activeExport; }
    void    SetActvExportFilter(Filter* filter) { activeExport = filter; }
    Filter* GetActvConvertFilter() const { return activeConvert; }
    void    SetActvConvertExt(const CString& extension) { activeConvert = ConvertFilterFromExtn(extension); }
    void    SetActvConvertGuid(const GUID& format) { activeConvert = ConvertFilterFromGuid(format); }

    // Of the export filters; empty, null or false without one
    CString GetExtensionFromGuid(const GUID&) const;
    GUID    GetGuidFromExtn(const CString&) const;
    CString GetMimeTypeFromGuid(const GUID&) const;
    CString GetMimeTypeFromExtn(const CString&) const;
    bool    IsRasterFormat(const GUID&) const;
    bool    GetExportCaps(const GUID&, Filter::ExportCaps&) const;
    bool    GetExportInfo(const GUID&, tagExportInfo&) const;

    static GUID GetGuidFromResType(const CString& type);
    static bool IsSubsamplingFormat(const GUID&);
    static bool PersistOriginalFormat(const GUID&, bool checkVector); // may a document keep the file itself?

    virtual GUID CalculateBestSaveFormat(const CBitmap*) const;

    // The export settings of all filters
    virtual bool GetProperties(IClassProperty*) const;
    virtual bool SetProperties(IClassProperty*);

    // For file dialogs: "description|wildcards|" for each filter, sorted by extension, and a last "|"

    CString GetImportFilterString() const;
    CString GetImportFilterString(std::span<const GUID>, bool withAllPictures) const; // in that order
    CString GetRasterImportFilterString(bool leadToolsOnly = false) const;
    CString GetExportFilterString(bool leadToolsOnly = false) const;
    void    GetImportFilter(CString& entry, const CString& extension) const;
    void    GetImportExtensionList(CStringArray&, bool skipVector = false) const;
    void    GetExportExtensionList(CStringArray&, bool skipVector = false) const;
    void    PopulateExportCombo(std::vector<std::pair<CString, Filter*>>&) const;

    static void RemoveFilterString(CString& filters, const CString& extension);

    // Loading. Unless "only" is said, all filters are tried when the one that is named fails.

    bool CanImport(const CString& path) const; // by its extension

    bool GetInfo(const CString& path, ImageInfo&, tagImportInfo* = nullptr, DefaultImportInfo* = nullptr,
                 bool           extensionOnly = false) const;
    bool GetInfo(Bytes, ImageInfo&, const GUID& format = {}, tagImportInfo* = nullptr,
                 DefaultImportInfo* = nullptr, bool formatOnly = false) const;

    // Bitmaps of the box's size with the picture in their middle. A GIF file gives one for each frame, on
    // white; its bytes give the first frame with its transparency.
    void        GetPreview(Bytes, const GUID& format, Previews&, CSize box, tagImportInfo* = nullptr) const;
    void        GetPreview(const CString& path, Previews&, CSize box, tagImportInfo* = nullptr) const;
    static void DeletePreviewList(Previews& previews) { previews.clear(); }

    virtual Bitmap Load(Filter*, Bytes, tagImportInfo*, DefaultImportInfo*);
    virtual Bitmap Load(Filter*, const CString& path, tagImportInfo*, DefaultImportInfo*);

    // A type is "BITMAP" for a packed bitmap, or an extension.
    virtual LtBitmap Load(HINSTANCE, const ResourceName&, const char* type, int bitsPerPixel,
                          const GUID& format, int subsampling = 0);
    virtual LtBitmap Load(HINSTANCE, int id, const char* type, int bitsPerPixel, const GUID& format,
                          int subsampling = 0);

    // The first refuses pictures that load as inks or greys; the second copies them.
    virtual LtBitmap Load(const CString& path, int bitsPerPixel, const GUID& format, bool quiet,
                          int subsampling);
    virtual LtBitmap Load(Bytes, int bitsPerPixel, const GUID& format, bool formatOnly, int subsampling);

    virtual Bitmap Load(Bytes, const CString& extension, int subsampling);
    virtual bool   Load(Bytes, CBitmap& into, const GUID& format, tagImportInfo*);
    virtual Bitmap Load(Bytes, tagImportInfo*);
    virtual Bitmap Load(Bytes, const GUID& formatOnly, tagImportInfo*); // keeps to the size limit
    virtual Bitmap Load(Bytes, const GUID& format, bool formatOnly, int subsampling);
    virtual Bitmap Load(const CString& path, const GUID& format, bool quiet, tagImportInfo*);
    virtual Bitmap Load(const CString& path, const GUID& format = {}, bool quiet = false,
                        int subsampling = 0);
    Bitmap         Load(const CString& path, const GUID& format, tagImportInfo* wanted); // not "quiet"

    // Drawings. The format has to be named: Eps or Tmf.
    virtual std::unique_ptr<TMetaFile> LoadTMF(Bytes, const GUID& formatOnly, tagImportInfo*);
    virtual std::unique_ptr<TMetaFile> LoadTMF(const CString& path, const GUID& formatOnly, tagImportInfo*);

    // The empty bitmap that such a picture is loaded into
    virtual Bitmap CreateImage(const ImageInfo&, const tagImportInfo&, bool honourOptions);
    static Bitmap  CreateDefaultImage(const ImageInfo&, const tagImportInfo&, bool honourOptions);

    static bool  IsOverSizeLimit(const ImageInfo&);
    virtual void ReportImageSizeLimit(const CString& /*name*/) {} // for the host to tell its user

    // Importing into a document; the bodies stand with the resources. The manager of the resources may be
    // null, and is told of each new one. Options may be null. With a sink that takes the file there is no
    // resource.

    using Resource = Kernel::CPtr<DocResource>;

    // An embedded picture may be given another name than its file's.
    Resource Import(CGDIResourceManager*, const CString& path, bool embed, const CString& displayName = {},
                    const FilterManagerImportOptions* = nullptr);
    Resource Import(CGDIResourceManager*, Bytes, const GUID& format,
                    const FilterManagerImportOptions* = nullptr);
    Resource Import(CGDIResourceManager*, Bytes, const CString& extension,
                    const FilterManagerImportOptions* = nullptr);
    Resource Import(CGDIResourceManager*, HINSTANCE, const ResourceName&, const char* type,
                    const FilterManagerImportOptions* = nullptr);
    static Resource ImportImageProperty(CGDIResourceManager*, const IClassProperty*, const char* name,
                                        const FilterManagerImportOptions* = nullptr);

    virtual Resource     CreateDocResource(const ImageInfo&); // empty, of the fitting kind; in src/catalogue
    const CRuntimeClass* GetResourceClass(const CString& path, const CString& extension = {});

    // Turns "Ask" into an answer. In a session, which is for one thread, that may be given once for all.
    void CheckNormalizeProfile(const ImageInfo&, FilterManagerImportOptions&);
    void StartLoadSession(ProfileHandling::Type handling) { loadSession = handling; }
    void EndLoadSession() { loadSession.reset(); }

    // Saving. A file is written completely or not at all.

    virtual bool Save(const CBitmap*, const CString& path, const GUID& format, const tagExportInfo*);
    virtual bool Save(const CBitmap*, RawData& file, const GUID& format, const tagExportInfo*);

    // With the settings that suit the bitmap. The file's folder is created. At one bit a pixel, transparency
    // stays only around a single colour with hard edges; all else is laid onto white and gets two colours,
    // those that most pixels have: black text on white paper stays black and white.
    virtual bool Save(const CBitmap*, const CString& path, const GUID& format, int bitsPerPixel,
                      int compression, bool isIndex);
    virtual bool Save(const CBitmap*, RawData& file, const GUID& format, int bitsPerPixel, int compression,
                      bool isIndex);
    // By extension. The bits a pixel are no quality: that is the compression.
    virtual bool Save(const CBitmap*, const CString& path, int bitsPerPixel = -1,
                      int compression = CompressionPreset::Default, bool isIndex = false);
    bool         Save(const Kernel::CBaseBitmap*, RawData& file, const GUID& format, int bitsPerPixel,
                      int compression, bool isIndex) override;

    // The bitmap as it is, and again while the file misses its target size, if the filter steps its
    // compression: HD Photo does
    virtual bool Save(Filter*, RawData& file, const CBitmap*, const tagExportInfo*);
    virtual bool Save(Filter*, const CString& path, const CBitmap*, const tagExportInfo*);

    static bool DefaultExportSettings(tagExportInfo*, const Filter*, const CBitmap*, int bitsPerPixel,
                                      int compression, bool isIndex);
    bool        DefaultExportSettings(tagExportInfo&, const GUID& format, const CBitmap*, int bitsPerPixel,
                                      int compression, bool isIndex) const;

    // In the settings' pixel format, with their palette and matte: the bitmap itself when it has that format
    static Kernel::CPtr<const CBitmap> CreateExportBitmap(const CBitmap*, const tagExportInfo*,
                                                          const Filter*);

    // Asks the user for another size and other settings of the bitmap's container format. Null: cancelled, or
    // neither size nor pixel format is to change, whatever the compression.
    Bitmap ConvertBitmap(const CBitmap*, RawData& file);

    static Bitmap ResizeBitmap(const CBitmap*, CSize, bool exact); // not exact: to fit into it

    // Pictures inside documents

    static bool AddImageProperty(IClassProperty*, const char* name, const CBitmap*, const GUID& format,
                                 int bitsPerPixel, int compression);
    static bool GetImageProperty(const IClassProperty*, const char* name, Bitmap&,
                                 const tagImportInfo* = nullptr);
    static void SerializeImage(CArchive&, Bitmap&, const GUID& format, int bitsPerPixel, int compression);
    static void SerializeImage(CArchive&, LtBitmap&, const GUID& format, int bitsPerPixel, int compression);

protected:
    FilterManager(); // with every filter of the library; its body stands in src/catalogue

    void OrderImportFilters(); // those of installed codecs last

private:
    FilterList lists[3];

    std::optional<ProfileHandling::Type> loadSession;

    std::atomic<Filter*>            activeExport = nullptr, activeConvert = nullptr;
    std::atomic<VectorImport::Type> vectorImport = VectorImport::AsDrawing;
};

// Writes a picture file to look at: a channel from 0 on, or a CBitmap::DebugPart
bool DebugSaveBitmap(const CBitmap*, const CString& path, int channel);

} // namespace TovixGDI
