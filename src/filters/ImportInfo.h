#pragma once

#include "platform/codecs/ImportLib.h"
#include "platform/geometry/Curve.h"

#include <optional>

// The records that travel with every import

struct T2DLtGeneral;

namespace TovixGDI {

class FilterSink;
class IColourManager;

// What a filter finds out about a picture without loading it. The flags are set by the one who asks.
struct ImageInfo : TovixIMG::ImportLib::Info {
    GUID    format; // the manager sets it to that of the filter it asks, which may correct it
    CString name;
    bool    isLink = false;

    bool fullInfo = true, wantsProfile = true, wantsFileSize = true;

    uint64_t fileSize = 0;
    int frameCount    = 1; // of an animation or a fax, of which imports take the first; counted with fullInfo
};

// What the caller wants of an import, and what the import tells him. Hosts know it as Filter::tagImportInfo.
class tagImportInfo : public TovixIMG::ImportLib::ImportOptions {
public:
    using Rotation = ImageInfo::Rotation;
    using Profile  = Kernel::CPtr<Kernel::RefRawData>;

    tagImportInfo(); // allows inks, greys and 16 bits a channel as the FilterManager does at the time
    explicit tagImportInfo(const tagImportInfo*); // as by assignment; null: the defaults
    tagImportInfo(const tagImportInfo&) = default;
    virtual ~tagImportInfo()            = default;

    virtual tagImportInfo& operator=(const tagImportInfo&); // all but the profile's name

    // Wishes

    int  GetSubsamplingIndex() const { return subsampling; }
    void SetSubsamplingIndex(int halvings) { subsampling = halvings; }
    bool IsInvertCmykJpegs() const { return invertCmykJpegs; }
    void SetIsInvertCmykJpegs(bool value) { invertCmykJpegs = value; }
    bool GetRgbOnly() const { return !allowCmyk; }
    void SetRgbOnly(bool value) { allowCmyk = !value; }
    void SetPreview(); // RGB of 8 bits a channel, whatever the file has
    bool GetAllowTransparentPreview() const { return own.transparentPreview; }
    void SetAllowTransparentPreview(bool value) { own.transparentPreview = value; }

    // Not owned. Without one, colours stay as they are in the file. Greys always do: they are amounts of
    // black ink, and the bitmap names their profile.
    IColourManager* GetColourManager() const { return own.colourManager; }
    void            SetColourManager(IColourManager* manager) { own.colourManager = manager; }
    bool            GetIgnoreICCProfile() const { return own.ignoreProfile; }
    void            SetIgnoreICCProfile(bool value) { own.ignoreProfile = value; }
    Profile         GetICCProfileData(const ImageInfo*) const; // the one that was set, else the picture's
    void            SetICCProfileData(Profile profile) { own.profile = std::move(profile); }

    bool GetIgnoreExifRotate() const { return own.ignoreRotation; }
    void SetIgnoreExifRotate(bool value) { own.ignoreRotation = value; }
    bool GetOverrideExifRotate(Rotation&) const; // false: none was set
    void SetOverrideExifRotate(Rotation rotation) { own.rotation = rotation; }

    // For EPS files that become bitmaps. Where the user can be asked, he has the last word. Own metafiles
    // come at the resolution of their document, drawings of other programs as fine as print needs.
    CSize                     GetDpi() const { return own.dpi; }
    void                      SetDpi(CSize dpi) { own.dpi = dpi; }
    Kernel::ColourOrder::Type GetColourOrder() const { return own.colourOrder; }
    void                      SetColourOrder(Kernel::ColourOrder::Type order) { own.colourOrder = order; }

    // Answers. Size and resolution are the file's, before sub-sampling but after turning.

    CSize          GetOriginalSize() const { return own.size; }
    void           SetOriginalSize(CSize size) { own.size = size; }
    CSize          GetOriginalRes() const { return own.resolution; }
    void           SetOriginalRes(CSize resolution) { own.resolution = resolution; }
    const CString& GetICCProfileName() const { return profileName; }
    void           SetICCProfileName(CString name) { profileName = std::move(name); }

    // In pixels of the full picture, turned as it is. It keeps a copy; null: none.
    const T2DPolyDblCurve* GetClipArea() const { return own.clipArea ? &*own.clipArea : nullptr; }
    void                   SetClipArea(const T2DPolyDblCurve*);

    GUID format; // of the picture, where the caller knows it

private:
    struct {
        CSize                          size, resolution, dpi{96, 96};
        std::optional<T2DPolyDblCurve> clipArea;
        IColourManager*                colourManager = nullptr;
        bool                      ignoreProfile = false, ignoreRotation = false, transparentPreview = true;
        std::optional<Rotation>   rotation;
        Profile                   profile;
        Kernel::ColourOrder::Type colourOrder = Kernel::ColourOrder::Bgr;
    } own;
    CString profileName;
};

// The base of the settings that only one filter has
class DefaultImportInfo : public TCObject {
    TOVIX_CLASS(DefaultImportInfo)
};

// From the pixels of a stored picture of that size to those of the upright one
T2DLtGeneral GetTurn(ImageInfo::Rotation, CSize stored);

namespace ProfileHandling {
enum Type : int { Ignore, Transform, Ask };
}

// For imports into a document's resources. The pointers are not owned. A resource is decoded again and again,
// and so gets its working colours from the CGDIResourceManager's colour manager; without one it keeps the
// file's.
struct FilterManagerImportOptions {
    FilterManagerImportOptions() = default;
    explicit FilterManagerImportOptions(const FilterManagerImportOptions*); // null: the defaults

    bool CheckProfile() const { return profileHandling != ProfileHandling::Ignore; }

    bool                  invertCmykJpegs  = true;
    int                   subsamplingIndex = 0;
    IColourManager*       colourManager    = nullptr; // only tells Ask which profile is the working one
    ProfileHandling::Type profileHandling  = ProfileHandling::Transform;
    FilterSink*           sink             = nullptr;
    Kernel::CPtr<Kernel::RefRawData> profile; // to assume in place of the picture's own
};

} // namespace TovixGDI

template <>
struct Kernel::EnumTraits<TovixGDI::ProfileHandling::Type> {
    static constexpr const char* c_names[] = {"Ignore", "Transform", "Ask", ""};
};
