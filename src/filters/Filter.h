#pragma once

#include "platform/common/Locks.h"
#include "platform/icm/Transform.h"
#include "platform/objects/Living.h"
#include "src/bitmaps/Bitmap.h"
#include "src/filters/ExportInfo.h"
#include "src/filters/ImportInfo.h"

#include <atomic>

namespace TovixGDI {

class CGDIResourceManager;
class TMetaFile;
struct PSPTubeInfo;

// One format of picture files: what it is called, what it can write, and how it is probed, loaded and saved.
// All threads share a filter. Failures are answered, never thrown or shown. Import infos may be null.
class Filter : public Kernel::Mortal<Filter> {
public:
    enum FilterType : int { NoFilter, ImportFilter, ExportFilter, ConvertFilter };

    using tagImportInfo = TovixGDI::tagImportInfo;
    using tagExportInfo = TovixGDI::tagExportInfo;
    using ExportCaps    = TovixIMG::ImportLib::ExportCaps;
    using Bytes         = std::span<const BYTE>;
    using RawData       = Kernel::CPtr<Kernel::RefRawData>;
    using Previews      = std::vector<Kernel::CPtr<CBitmap>>;

    static CSize             MaxMetaImportSize; // for hosts
    static std::atomic<bool> CheckForBrokenHdp; // HD Photo files that are clear all over count as opaque

    Filter() = default;
    Filter(CString description, CString extensions, FilterType);
    virtual ~Filter() = default;

    virtual void Init(const CString& description, const GUID&, const CString& extensions, bool isVector,
                      int leadFormat, int exportValueA, int exportValueB, int supportOptions, FilterType);

    // What it is

    const GUID&    GetGuid() const { return guid; }
    FilterType     GetFilterType() const { return type; }
    const CString& GetDescription() const { return description; }
    void           SetDescription(CString text) { description = std::move(text); }
    const CString& GetMimeType() const { return mimeType; }
    bool           IsExcludeFromDialogs() const { return excludeFromDialogs; }
    void           SetExcludeFromDialogs(bool value) { excludeFromDialogs = value; }

    const CString& GetExtensions() const { return extensions; } // jpg,jpeg
    CString        GetExtension(int index) const;               // empty: there are fewer
    CString        GetDefaultExtension() const;
    void           SetDefaultExtension(CString extension) { defaultExtension = std::move(extension); }
    bool           SupportsExtension(const CString&) const;
    CString        GetWildcards() const;      // *.jpg;*.jpeg
    CString        GetExtDescription() const; // JPEG (*.jpg,*.jpeg)

    virtual int  IsFilterLeadTools() const { return 0; }
    virtual bool IsMetafile() const { return false; }
    virtual bool IsVector() const { return isVector; }
    virtual bool CanImportAsTMetaFile() const { return importsAsMetafile; }
    virtual bool CanConvertToRaster() const { return false; }
    virtual bool ForceShowOnOpenBitmap() const { return false; }
    virtual bool CanSubsample() const { return false; }
    virtual bool SupportsSink() const { return false; }

    // Importing

    virtual std::unique_ptr<DefaultImportInfo> GetImportInfo() const { return nullptr; }

    virtual bool GetInfo(Bytes, ImageInfo&, tagImportInfo*, DefaultImportInfo*)               = 0;
    virtual bool GetInfo(const CString& path, ImageInfo&, tagImportInfo*, DefaultImportInfo*) = 0;

    virtual bool Load(Bytes, CBitmap& into, tagImportInfo*, DefaultImportInfo*)   = 0; // and not finished
    virtual Kernel::CPtr<CBitmap> Load(Bytes, tagImportInfo*, DefaultImportInfo*) = 0;
    virtual Kernel::CPtr<CBitmap> Load(const CString& path, tagImportInfo*, DefaultImportInfo*) = 0;

    virtual std::unique_ptr<TMetaFile> LoadTMF(Bytes, tagImportInfo*);
    virtual std::unique_ptr<TMetaFile> LoadTMF(const CString& path, tagImportInfo*);

    // Appends a bitmap of the box's size with the picture in its middle; of an animation one for each frame.
    virtual void GetPreview(Bytes, Previews&, const CSize& box, tagImportInfo*);
    virtual void GetPreview(const CString& path, Previews&, const CSize& box, tagImportInfo*);

    // They stay the filter's.
    virtual const PSPTubeInfo* GetTubeInfo(const CString& /*path*/) { return nullptr; }
    virtual const PSPTubeInfo* GetTubeInfo() { return nullptr; }

    virtual bool ProcessSink(const CString& /*path*/, FilterSink*) { return false; }

    static CSize GetThumbnailSize(CSize picture, CSize box);
    static int   NearestSubsampleIndex(CSize picture, CSize wanted);      // the most that leave it larger
    static void  ResizeForPreview(Previews&, CBitmap*, CSize box);        // may resize the bitmap itself
    static void  DescribeColourProfile(const ImageInfo&, tagImportInfo*); // sets its profile name
    static bool  ApplyTransform(CBitmap*, const HTRANSFORM&);             // a palette's colours too

    // Exporting

    virtual bool Save(RawData& file, const CBitmap*, const tagExportInfo*);
    virtual bool Save(const CString& path, const CBitmap*, const tagExportInfo*);

    virtual ExportCaps GetExportCaps() const { return exportCaps; }
    void               SetExportCaps(const ExportCaps& caps) { exportCaps = caps; }
    bool               Supports(const Kernel::CBaseBitmap*) const; // its pixel format, as it is

    tagExportInfo GetExportInfo() const;
    void          SetExportInfo(const tagExportInfo&);

    // All becomes the filter's own but pixel format (the nearest it has), interlace, dither, palette and
    // transparency.
    void ValidateExportInfo(tagExportInfo&) const;

    // Has the user edit the settings (null: the filter's own), which on OK become the filter's.
    virtual bool    ShowSaveOptions(tagExportInfo*, CGDIResourceManager*);
    virtual CString GetExportDialogTitle() const;
    virtual CString GetCompressionDescription() const { return {}; }
    virtual void    GetCompressionTypes(CString& list) const { list += compressionTypes; } // between commas
    void            SetCompressionTypes(CString list) { compressionTypes = std::move(list); }

    // Whether and how the compression rises until a file has its target size
    virtual bool StepCompression() const { return false; }
    virtual int  StepCompressionStart() const { return 0; }
    virtual int  StepCompressionStep() const { return 0; }
    virtual int  StepCompressionEnd() const { return 0; }

    // The export settings
    virtual bool GetProperties(IClassProperty*) const;
    virtual bool SetProperties(IClassProperty*);

    // The empty bitmap for such a picture, as the published manager makes it
    static Kernel::CPtr<CBitmap> CreateImage(const ImageInfo&, const tagImportInfo&, bool honourOptions);

protected:
    // Makes a loaded bitmap what the caller asked for: in size, colours, pixel format and rotation. The
    // answer is that bitmap or a new one.
    Kernel::CPtr<CBitmap> FinaliseImport(CBitmap*, const ImageInfo&, tagImportInfo*) const;

    void        NormalizeColours(CBitmap*, const ImageInfo&, const tagImportInfo*) const;
    static bool InitColSpaces(); // false: the system has no profile for inks

    // For constructors: no lock guards them.
    GUID          guid;
    CString       mimeType;
    ExportCaps    exportCaps;
    tagExportInfo exportInfo;
    int           leadFormat = -1;
    bool          isVector = false, importsAsMetafile = false;

private:
    CString    description, extensions, defaultExtension, compressionTypes;
    FilterType type               = NoFilter;
    bool       excludeFromDialogs = false;

    mutable TCCriticalSection exportInfoLock;
};

} // namespace TovixGDI
