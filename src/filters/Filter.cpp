#include "src/filters/Filter.h"

#include "platform/base/Resources.h"
#include "platform/base/Text.h"
#include "platform/base/Verify.h"
#include "platform/objects/PropertyHelpers.h"
#include "src/filters/RasterExportDialog.h"
#include "src/filters/Registration.h"
#include "src/metafile/TMetaFile.h"

#include <algorithm>

namespace TovixGDI {

namespace {

namespace Key {
constexpr const char *format = "Picture Export Format", *dither = "Picture Export Dither",
                     *palette = "Picture Export Palette", *compression = "Picture Export Compression",
                     *isIndex = "Picture Export Compression Index", *resolution = "Picture Export Resolution",
                     *fillBands = "Fill Bands", *interlace = "GIF Export Interlace",
                     *transparent = "Picture Export Trns Bkgnd", *textAsCurves = "Text As Curves";
}

constexpr int usualPalette = int(PaletteType::Optimised), usualFillBands = 256;

bool CanBeTransparent(const tagExportInfo& info, const Filter::ExportCaps& caps) {
    return info.pixelFormat & caps.transparentFormats;
}

template <class Value>
void LoadNumber(const IClassProperty* node, const char* name, Value& value, int fallback = 0) {
    int number = int(value);
    CP_LoadTypeDefault(node, name, number, fallback);
    value = Value(number);
}

bool LoadFlag(const IClassProperty* node, const char* name) {
    bool value = false;
    CP_LoadType(node, name, value);
    return value;
}

} // namespace

CSize             Filter::MaxMetaImportSize(3072, 3072);
std::atomic<bool> Filter::CheckForBrokenHdp = false;

Filter::Filter(CString name, CString extensionList, FilterType list)
    : description(std::move(name)), extensions(std::move(extensionList)), type(list) {}

void Filter::Init(const CString& name, const GUID& format, const CString& extensionList, bool vector,
                  int leadNumber, int exportValueA, int exportValueB, int supportOptions, FilterType list) {
    description = name;
    guid        = format;
    extensions  = extensionList;
    isVector    = vector;
    leadFormat  = leadNumber;
    type        = list;

    exportInfo.format         = format;
    exportInfo.exportValues.a = exportValueA;
    exportInfo.exportValues.b = exportValueB;
    exportInfo.supportOptions = supportOptions;
}

CString Filter::GetExtension(int index) const {
    const CStringArray all = Tokenize(extensions, u",");
    return size_t(index) < all.size() ? all[index] : CString();
}

CString Filter::GetDefaultExtension() const {
    return defaultExtension.empty() ? GetExtension(0) : defaultExtension;
}

bool Filter::SupportsExtension(const CString& wanted) const {
    return std::ranges::any_of(Tokenize(extensions, u","),
                               [&](const CString& own) { return CompareNoCase(own, wanted) == 0; });
}

CString Filter::GetWildcards() const {
    CString list;
    for (const CString& extension : Tokenize(extensions, u","))
        list += (list.empty() ? u"*." : u";*.") + extension;
    return list;
}

CString Filter::GetExtDescription() const {
    CString list = GetWildcards();
    std::ranges::replace(list, u';', u',');
    return description + u" (" + list + u")";
}

std::unique_ptr<TMetaFile> Filter::LoadTMF(Bytes, tagImportInfo*) { return nullptr; }
std::unique_ptr<TMetaFile> Filter::LoadTMF(const CString&, tagImportInfo*) { return nullptr; }

bool Filter::Save(RawData&, const CBitmap*, const tagExportInfo*) { return TC_VERIFY(false); }
bool Filter::Save(const CString&, const CBitmap*, const tagExportInfo*) { return TC_VERIFY(false); }

bool Filter::Supports(const Kernel::CBaseBitmap* bitmap) const {
    return bitmap && Kernel::GetImageType(*bitmap) & GetExportCaps().AllSupportedFormats();
}

tagExportInfo Filter::GetExportInfo() const {
    const TCRecursiveLock lock(exportInfoLock);
    return exportInfo;
}

void Filter::SetExportInfo(const tagExportInfo& info) {
    const TCRecursiveLock lock(exportInfoLock);
    exportInfo = info;
}

void Filter::ValidateExportInfo(tagExportInfo& info) const {
    tagExportInfo valid = GetExportInfo();
    valid.pixelFormat   = info.pixelFormat;
    valid.interlace     = info.interlace;
    valid.dither        = info.dither;
    valid.palette       = info.palette;
    valid.transparent   = info.transparent;
    valid.Validate(GetExportCaps());
    info = valid;
}

bool Filter::ShowSaveOptions(tagExportInfo* info, CGDIResourceManager* resources) {
    tagExportInfo  own    = GetExportInfo();
    tagExportInfo& edited = info ? *info : own;
    if (CRasterExportDialog(this, &edited, resources).DoModal() != IDOK)
        return false;
    SetExportInfo(edited);
    return true;
}

CString Filter::GetExportDialogTitle() const {
    const PictureFormat* const format = PictureFormat::Find(guid);
    return format && format->dialogTitleId ? LoadLocalisedString(format->dialogTitleId) : CString();
}

bool Filter::GetProperties(IClassProperty* node) const {
    const tagExportInfo info = GetExportInfo();
    const ExportCaps    caps = GetExportCaps();
    CP_SaveType(node, Key::format, int(info.pixelFormat));
    CP_SaveTypeDefault(node, Key::dither, int(info.dither));
    CP_SaveTypeDefault(node, Key::palette, int(info.palette), usualPalette);
    CP_SaveType(node, Key::compression, info.compression);
    CP_SaveType(node, Key::isIndex, info.isIndex);
    CP_SaveType(node, Key::resolution, info.resolution);
    CP_SaveTypeDefault(node, Key::fillBands, info.fillBands, usualFillBands);
    if (caps.interlace)
        CP_SaveType(node, Key::interlace, info.interlace);
    if (CanBeTransparent(info, caps))
        CP_SaveType(node, Key::transparent, info.transparent);
    CP_SaveTypeDefault(node, Key::textAsCurves, info.IsTextAsCurves());
    return true;
}

bool Filter::SetProperties(IClassProperty* node) {
    tagExportInfo    info = GetExportInfo();
    const ExportCaps caps = GetExportCaps();
    LoadNumber(node, Key::format, info.pixelFormat);
    LoadNumber(node, Key::dither, info.dither);
    LoadNumber(node, Key::palette, info.palette, usualPalette);
    LoadNumber(node, Key::compression, info.compression);
    CP_LoadTypeDefault(node, Key::isIndex, info.isIndex);
    LoadNumber(node, Key::resolution, info.resolution);
    LoadNumber(node, Key::fillBands, info.fillBands, usualFillBands);
    if (caps.interlace)
        info.interlace = LoadFlag(node, Key::interlace);
    info.Validate(caps);
    info.transparent = CanBeTransparent(info, caps) && LoadFlag(node, Key::transparent);
    info.SetIsTextAsCurves(LoadFlag(node, Key::textAsCurves));
    SetExportInfo(info);
    return true;
}

} // namespace TovixGDI
