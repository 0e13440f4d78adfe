/*
 * Turns EPS and PostScript files into sizes, bitmaps, drawings and previews. Work on a path, but
 * for the profile alone, starts with a test of the handshake, then loads the file and goes on with
 * its bytes; GetInfo, bitmap loading and previews test bytes in memory with IsEPS instead.
 * Describe finds the size, from the bounding box where there is one and otherwise by running the
 * program. Resolution and colour order come from the caller or, when a path is loaded, from a
 * dialog, and are merged into a copy of the caller's tagImportInfo for the importer. The last
 * confirmed answer stays in two atomic members.
 */
#include "src/eps/FilterEPS.h"

#include "platform/base/Host.h"
#include "platform/base/TextIds.h"
#include "platform/objects/Archive.h"
#include "platform/objects/PropertyHelpers.h"
#include "platform/postscript/Interpreter.h"
#include "src/colour/ColourProfile.h"
#include "src/eps/EPSData.h"
#include "src/eps/EPSImport.h"
#include "src/eps/EpsStructure.h"
#include "src/filters/FilterManager.h"
#include "src/filters/Refusal.h"
#include "src/filters/Registration.h"
#include "src/metafile/MetafileFiles.h"

#include <algorithm>
#include <charconv>
#include <cstring>

namespace TovixGDI {
namespace {

using Kernel::ColourOrder::Bgr;

// Used when no settings are given. A default-made EPSImportInfo has 96 instead, so null and a
// default object give different sizes: a box 72 points wide becomes 100 pixels with null and 96
// with the object.
constexpr int usualResolution = 100, pointsPerInch = 72;

// The handshake is tested before the load, so a foreign file is not read whole. Callers take null
// as a refusal.
Filter::RawData ReadIfPostScript(const CString& path) {
    return IsPostScriptFile(path) ? Kernel::RefRawData::Load(path) : nullptr;
}

// Null and settings of another class give 100 and Bgr. An EPSImportInfo whose resolution is 0 or
// less loses that resolution but keeps its colour order, so the result has a positive resolution
// in each case.
EPSImportInfo GetSettings(const DefaultImportInfo* given) {
    const auto* const own = dynamic_cast<const EPSImportInfo*>(given);
    return EPSImportInfo(own && own->resolution > 0 ? own->resolution : usualResolution,
                         own ? own->colourOrder : Bgr);
}

// Works on a copy, so the caller's own import info keeps its dpi and colour order.
tagImportInfo WithSettings(const tagImportInfo* given, const EPSImportInfo& settings) {
    tagImportInfo wanted(given);
    wanted.SetDpi({settings.resolution, settings.resolution});
    wanted.SetColourOrder(settings.colourOrder);
    return wanted;
}

// For a value that is not in the list, find returns the end, whose distance is size, and the
// remainder makes that 0: in the six resolutions, 96 gives 1 and 120 gives 6 % 6 = 0.
template <class Value, size_t size>
int IndexOf(const Value (&list)[size], Value value) {
    return int((std::ranges::find(list, value) - list) % size);
}

// The cast turns a negative index into a huge one, so a single comparison catches both ends; an
// index outside the list gives the first value.
template <class Value, size_t size>
Value ValueAt(const Value (&list)[size], int index) {
    return list[size_t(index) < size ? index : 0];
}

} // namespace

// ---- Settings

TOVIX_CLASS_IMPL(EPSImportInfo, DefaultImportInfo::GetThisClass(), 10)
TOVIX_CLASS_IMPL(CEPSImportOptions, nullptr, 0)

bool EPSImportInfo::GetProperties(IClassProperty* node) const {
    // Keys and defaults are the same as in SetProperties. Change them together, or a setting may
    // come back as another.
    CP_SaveTypeDefault(node, "Resolution", resolution, 96);
    CP_SaveTypeDefault(node, "ColourOrder", int(colourOrder), Bgr);
    return true;
}

bool EPSImportInfo::SetProperties(IClassProperty* node) {
    // The node holds the colour order as a plain number, so it is read into an int and converted
    // afterwards.
    int order = colourOrder;
    CP_LoadTypeDefault(node, "Resolution", resolution, 96);
    CP_LoadTypeDefault(node, "ColourOrder", order, Bgr);
    colourOrder = Kernel::ColourOrder::Type(order);
    return true;
}

CArchive& operator>>(CArchive& archive, EPSImportInfo*& info) {
    info = archive.ReadOwned<EPSImportInfo>().release();
    return archive;
}

void CEPSImportOptions::SetResolution(int dpi) { resolutionIndex = IndexOf(resolutions, dpi); }
int  CEPSImportOptions::GetResolution() const { return ValueAt(resolutions, resolutionIndex); }
// The index counts in colourOrders and in the names of colourSpaces alike, so the two lists must
// keep the same order.
void CEPSImportOptions::SetColourOrder(Kernel::ColourOrder::Type order) {
    colourSpaceIndex = IndexOf(colourOrders, order);
}
Kernel::ColourOrder::Type CEPSImportOptions::GetColourOrder() const {
    return ValueAt(colourOrders, colourSpaceIndex);
}

// An empty result of RunDialog means that no dialog was shown, which is not the same as a
// cancelled one: AskForSettings goes on after -1 but stops at IDCANCEL.
int CEPSImportOptions::DoModal() {
    const std::optional<bool> confirmed = RunDialog(this, IDD);
    return !confirmed ? -1 : *confirmed ? IDOK : IDCANCEL;
}

std::unique_ptr<DefaultImportInfo> FilterEPS::GetImportInfo() const {
    return std::make_unique<EPSImportInfo>(resolution, colourOrder);
}

// The dialog starts from the last confirmed answer, not from the settings passed in. Those stay
// untouched when there is nobody to ask; otherwise they are replaced by the members, which a
// confirmed dialog has just updated.
bool FilterEPS::AskForSettings(EPSImportInfo& settings) {
    CEPSImportOptions dialog;
    dialog.SetResolution(resolution);
    dialog.SetColourOrder(colourOrder);
    const int answer = dialog.DoModal();
    if (answer == -1) // there is nobody to ask
        return true;
    if (answer == IDOK) {
        resolution  = dialog.GetResolution();
        colourOrder = dialog.GetColourOrder();
    }
    settings = GetSettings(GetImportInfo().get());
    return answer != IDCANCEL;
}

bool FilterEPS::GetProperties(IClassProperty* node) const {
    if (!Filter::GetProperties(node))
        return false;
    CP_SaveTypeDefault(node, "Resolution", resolution.load());
    CP_SaveEnum(node, "Order", colourOrder.load(), Bgr);
    return true;
}

bool FilterEPS::SetProperties(IClassProperty* node) {
    if (!Filter::SetProperties(node))
        return false;
    // The members are atomics, so the values are read into a plain object first and stored from
    // there.
    EPSImportInfo read(resolution, colourOrder);
    CP_LoadTypeDefault(node, "Resolution", read.resolution);
    CP_LoadEnum(node, "Order", read.colourOrder, Bgr);
    resolution  = read.resolution;
    colourOrder = read.colourOrder;
    return true;
}

// ---- Probing

bool FilterEPS::IsEPS(Bytes file) {
    return file.size() >= 128 && !TovixPostScript::FindProgram(EpsStructure(file).postscript).empty();
}

// Takes one character at a time and fills the high half of a byte first: "4A 6F" gives 0x4A and
// 0x6F, and the blank leaves the state of half as it is.
Filter::RawData FilterEPS::AsHex(std::string_view text) {
    std::vector<BYTE> bytes;
    bool              half = false;
    for (const char& character : text)
        if (BYTE digit; std::from_chars(&character, &character + 1, digit, 16).ec == std::errc())
            (half = !half) ? bytes.push_back(BYTE(digit << 4)) : void(bytes.back() |= digit);
    // After an odd number of digits the last byte has only its high half and is dropped: "4A6"
    // gives just 0x4A.
    bytes.resize(bytes.size() - half);
    return Kernel::MakePtr<Kernel::RefRawData>(std::move(bytes));
}

Filter::RawData FilterEPS::GetICCProfile(Bytes file) {
    constexpr std::string_view begin = "%%BeginICCProfile:";
    const char* const          found =
        file.empty() ? nullptr
                              : static_cast<const char*>(memmem(file.data(), file.size(), begin.data(), begin.size()));
    if (!found)
        return nullptr;
    const std::string_view rest(found, reinterpret_cast<const char*>(file.data() + file.size()));
    // The search starts at 2 to pass the "%%" of the opening comment, so data is the next percent
    // sign, where the first line of digits begins. What lies before it must contain "Hex". If
    // there is no such sign, data is npos, the search for the end fails too, and the result is
    // null. The percent signs that lead the lines of digits are passed over by AsHex.
    const size_t           data = rest.find('%', 2), end = rest.find("%%EndICCProfile", data);
    if (end == rest.npos || rest.substr(0, data).find("Hex") == rest.npos)
        return nullptr;
    const RawData profile = AsHex(rest.substr(data, end - data));
    return CColourProfile::OpenProfile(profile) ? profile : nullptr;
}

Filter::RawData FilterEPS::GetICCProfile(const CString& path) {
    const RawData file = Kernel::RefRawData::Load(path);
    return file ? GetICCProfile(file->GetBytes()) : nullptr;
}

// Does not test whether the bytes are PostScript; callers do that first. With a box the program is
// not run, and the resolution and colour order reported are those of GetSettings.
bool FilterEPS::Describe(Bytes file, ImageInfo& info, const tagImportInfo* wanted,
                         const DefaultImportInfo* given) const {
    const EPSImportInfo settings = GetSettings(given);
    info.profile                 = info.wantsProfile ? GetICCProfile(file) : nullptr;
    if (info.wantsFileSize)
        info.fileSize = file.size();

    if (const std::optional<CRect> box =
            EpsStructure(file).FindBoundingBox(EpsStructure::Search::WholeFile)) {
        // A point is 1/72 inch: a box 144 points wide at 100 dpi gives 144 * 100 / 72 = 200
        // pixels. The product is formed in double, so large boxes do not overflow an int.
        info.width  = ToInt(double(box->Width()) * settings.resolution / pointsPerInch);
        info.height = ToInt(double(box->Height()) * settings.resolution / pointsPerInch);
    } else {
        const bool           told  = dynamic_cast<const EPSImportInfo*>(given);
        const tagImportInfo  asked = told ? WithSettings(wanted, settings) : tagImportInfo(wanted);
        const PictureRequest question; // which needs no word in the log
        const auto           document = ImportEPS(file, &asked, nullptr);
        // A failed run ends the probe. Without an EPSImportInfo the figures taken from the drawing
        // stand; with one, the lines below replace its resolution, colour order and depth.
        if (const bool known = document && GetInfoFromMetafile(document.get(), info); !known || !told)
            return known;
    }
    info.xResolution = info.yResolution = settings.resolution;
    info.colourOrder                    = settings.colourOrder;
    info.bitsPerPixel                   = settings.colourOrder == Bgr ? 24 : 32;
    return true;
}

bool FilterEPS::GetInfo(Bytes file, ImageInfo& info, tagImportInfo* wanted, DefaultImportInfo* settings) {
    return IsEPS(file) && Describe(file, info, wanted, settings);
}

bool FilterEPS::GetInfo(const CString& path, ImageInfo& info, tagImportInfo* wanted,
                        DefaultImportInfo* settings) {
    const RawData file = ReadIfPostScript(path);
    return file && Describe(file->GetBytes(), info, wanted, settings);
}

// ---- Loading

Kernel::CPtr<CBitmap> FilterEPS::Load(Bytes file, tagImportInfo* given, DefaultImportInfo* settings) {
    // Nobody is asked here: without settings the bitmap is made at 100 dpi in Bgr, whatever dpi
    // the caller's import info holds.
    const tagImportInfo wanted = WithSettings(given, GetSettings(settings));
    return IsEPS(file) ? ImportEPSAsBitmap(file, &wanted,
                                           wanted.GetIgnoreICCProfile() ? nullptr : GetICCProfile(file))
                       : nullptr;
}

Kernel::CPtr<CBitmap> FilterEPS::Load(const CString& path, tagImportInfo* given, DefaultImportInfo* told) {
    const RawData file = ReadIfPostScript(path);
    ImageInfo     info;
    // Probed before the dialog opens, so the user is not asked about a file that has no usable
    // size.
    if (!file || !Describe(file->GetBytes(), info, given, nullptr) || info.height == 0)
        return nullptr;

    // The caller's dpi and colour order hold in quiet mode or when there is nobody to ask. An
    // EPSImportInfo replaces both, and no dialog is shown.
    const tagImportInfo callers(given);
    EPSImportInfo       settings(callers.GetDpi().cx, callers.GetColourOrder());
    if (const auto* own = dynamic_cast<const EPSImportInfo*>(told))
        settings = *own;
    else if (!FilterManager::IsQuietMode() && !AskForSettings(settings)) {
        PictureRequest::Cancel();
        return nullptr;
    }

    const tagImportInfo wanted = WithSettings(given, GetSettings(&settings));
    const auto          bitmap = ImportEPSAsSrgbBitmap(file->GetBytes(), &wanted);
    if (!bitmap)
        return nullptr;
    // The probe measured the file at 100 dpi, but the bitmap was made with the chosen settings, so
    // size and resolution are taken from the bitmap before the import is finished.
    info.width       = bitmap->Width();
    info.height      = bitmap->Height();
    info.xResolution = info.yResolution = bitmap->GetXResolution();
    return FinaliseImport(bitmap.get(), info, given);
}

Kernel::CPtr<CBitmap> FilterEPS::Load(Bytes file, const CSize& size, tagImportInfo* wanted) {
    if (!IsEPS(file))
        return nullptr;

    // The interpreter would turn the page where it fits better so. It gets a size of the page's own shape.
    const EpsStructure structure(file);
    CSize              drawn = size;
    if (const auto box = structure.FindBoundingBox(EpsStructure::Search::WholeFile);
        box && !box->IsRectEmpty()) {
        // The page's shape is fitted into a square of the longer side. For a size of 100 x 200 and
        // a box of 400 x 200, the page is drawn at 200 x 100 and then resized to 100 x 200.
        // Without a usable box it is drawn at the size asked for.
        const int longer = std::max(size.cx, size.cy);
        ScaleSizeToFit(drawn = box->Size(), {longer, longer}, true);
    }
    // GetProgram may return a span of this buffer, so it has to live until Rasterise is done.
    std::vector<BYTE> storage;
    const auto        bitmap = Kernel::MakePtr<CLtBitmap>();
    return bitmap->CreateFromHBITMAP(
               TovixPostScript::Rasterise(structure.GetProgram(storage), drawn,
                                          GetSrgbAndWorkingInks(tagImportInfo(wanted).GetColourManager()))) &&
                   (drawn == size || bitmap->Resize(size.cx, size.cy, ResampleOption::Smooth))
               ? bitmap
               : nullptr;
}

Kernel::CPtr<CBitmap> FilterEPS::Load(const CString& path, const CSize& size, tagImportInfo* wanted) {
    const RawData file = ReadIfPostScript(path);
    ImageInfo     info;
    if (!file || !Describe(file->GetBytes(), info, wanted, nullptr))
        return nullptr;
    // A page is drawn directly at the target only if neither side shrinks. Otherwise it is drawn
    // at its probed size and smoothly resized: for a probed 200 x 200, a target of 400 x 300 is
    // drawn at once, while 50 x 50 or 400 x 50 is resized from 200 x 200.
    const bool enlarges = size.cx >= info.width && size.cy >= info.height;
    const auto bitmap   = Load(file->GetBytes(), enlarges ? size : CSize(info.width, info.height), wanted);
    return bitmap && (bitmap->Size() == size || bitmap->Resize(size.cx, size.cy, ResampleOption::Smooth))
               ? bitmap
               : nullptr;
}

// Without import info the embedded profile is used; it is left out only on request.
std::unique_ptr<TMetaFile> FilterEPS::LoadTMF(Bytes file, tagImportInfo* wanted) {
    return ImportEPS(file, wanted, wanted && wanted->GetIgnoreICCProfile() ? nullptr : GetICCProfile(file));
}

std::unique_ptr<TMetaFile> FilterEPS::LoadTMF(const CString& path, tagImportInfo* wanted) {
    const RawData file = ReadIfPostScript(path);
    return file ? LoadTMF(file->GetBytes(), wanted) : nullptr;
}

// A stored metafile comes first, then a stored bitmap, and the interpreter draws the page only if
// the file has neither. Nothing is added to the list when no preview comes about.
void FilterEPS::GetPreview(Bytes file, Previews& previews, const CSize& box, tagImportInfo* given) {
    ImageInfo info;
    if (!GetInfo(file, info, nullptr, nullptr))
        return;
    EPSData stored;
    EPSGetData(stored, file);

    Kernel::CPtr<CLtBitmap> preview = stored.bitmap;
    if (stored.metafile) {
        // The corners may be stored in reverse, which would give negative sizes, hence the
        // normalising. A metafile without a valid box takes its shape from the probed size.
        CRect bounds = stored.metafile->GetBBox();
        bounds.NormalizeRect();
        CSize size = stored.metafile->IsBBoxValid() ? bounds.Size() : CSize(info.width, info.height);
        ScaleSizeToFit(size, box, true);
        preview = PlayMetaFileToBitmap(stored.metafile.get(), size);
    } else if (!preview) {
        tagImportInfo wanted(given);
        wanted.SetPreview();
        if (const auto page =
                FinaliseImport(Load(file, CSize(info.width, info.height), given).get(), info, &wanted)) {
            preview = Kernel::MakePtr<CLtBitmap>(*page, true);
            preview = preview->Size() == box ? preview : preview->GenerateThumbnail(box, false);
        }
    }
    if (preview)
        previews.push_back(preview);
}

void FilterEPS::GetPreview(const CString& path, Previews& previews, const CSize& box, tagImportInfo* wanted) {
    if (const RawData file = ReadIfPostScript(path))
        GetPreview(file->GetBytes(), previews, box, wanted);
}

// One row serves both extensions, and MakeFilter supplies the FilterEPS objects for it.
void EPSRegisterFilters(FilterManager* manager) {
    static constexpr FilterRegistration table[] = {{TextId::Eps, FormatId::Eps, u"eps,ps", false}};
    RegisterFilterTable(*manager, Filter::ImportFilter, table, MakeFilter<FilterEPS>);
}

} // namespace TovixGDI
