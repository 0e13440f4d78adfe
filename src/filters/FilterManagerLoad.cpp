/*
 * Finds an import filter for a picture in a file, in memory or in a module's resource, and has it
 * load, probe or preview the picture. A filter picked by GUID or by extension goes first; unless
 * the caller confines the search to it, the other import filters follow until one answers. Where
 * the manager searches, the resulting bitmap is marked with the format of the filter that made it,
 * and the loads that return a new bitmap hand it to Dispatch before the caller gets it. Quiet mode
 * is one flag for the whole process, which a load can override on its own thread while it runs.
 */
#include "platform/objects/FileName.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/Copies.h"
#include "src/bitmaps/MonoBitmap.h"
#include "src/bitmaps/PictureCodecs.h"
#include "src/filters/FilterManager.h"
#include "src/filters/QuietLoad.h"
#include "src/filters/Refusal.h"
#include "src/metafile/TMetaFile.h"

namespace TovixGDI {

using Bitmap   = FilterManager::Bitmap;
using LtBitmap = FilterManager::LtBitmap;

namespace {

constexpr const char* noFilter = "no filter has the format that was asked for";

std::atomic<bool>                quietMode = false;
// Empty while no QuietLoad lives on this thread. A value here wins over quietMode even when it is
// false.
thread_local std::optional<bool> quietLoad;

// A file's load has its own flag. The host's own leaves quiet mode off; one that a resource makes, as it was.
struct FileLoad {
    explicit FileLoad(bool quiet) : isHosts(!quietLoad), load(quiet) {}
    ~FileLoad() {
        // The body runs before load is destroyed, so the thread's flag is still set here. The
        // outermost load on a thread clears the process-wide flag, also for one turned on earlier
        // by SetQuietMode; a nested load leaves it alone.
        if (isHosts)
            quietMode = false;
    }

    // Must stay above load: members are initialised in the order of declaration, and load gives
    // quietLoad a value, after which the host's own load would look like a nested one.
    const bool      isHosts;
    const QuietLoad load;
};

// step(filter) for the first filter, if there is one, and then for the others, until one answers
template <class Step>
auto FirstAnswer(const FilterManager& manager, Filter* first, bool firstOnly, Step step) {
    // Without a first filter the answer starts as a null pointer or false, whichever step returns.
    // The loop then skips the first filter, so that it is not asked again.
    auto answer = first ? step(*first) : decltype(step(*first))();
    for (const auto& filter : manager.GetFilters(Filter::ImportFilter))
        if (!answer && !firstOnly && filter.get() != first)
            answer = step(*filter);
    return answer;
}

// Running out of memory counts as no bitmap, so a search can go on to the next filter. Other
// exceptions pass through. A null filter gives null too, which lets callers hand over the result
// of a lookup unchecked.
template <class Source>
Bitmap LoadBy(Filter* filter, const Source& source, tagImportInfo* wanted, DefaultImportInfo* settings) try {
    return filter ? filter->Load(source, wanted, settings) : nullptr;
} catch (const std::bad_alloc&) {
    return nullptr;
}

// The bitmap learns which format it came from.
template <class Source>
Bitmap LoadAs(Filter* filter, const Source& source, tagImportInfo* wanted) {
    const Bitmap bitmap = LoadBy(filter, source, wanted, nullptr);
    // A null filter never gets this far with a bitmap, so GetGuid is not called through null.
    if (bitmap)
        bitmap->SetContainerFormat(filter->GetGuid());
    return bitmap;
}

template <class Source>
bool Probe(const FilterManager& manager, Filter* first, bool firstOnly, const Source& source,
           ImageInfo& image, tagImportInfo* wanted, DefaultImportInfo* settings) {
    // The GUID is written before the question is put, so image is touched even when the filter
    // says no; after a failed search its contents mean nothing.
    return FirstAnswer(manager, first, firstOnly, [&](Filter& filter) {
        image.format = filter.GetGuid();
        return filter.GetInfo(source, image, wanted, settings);
    });
}

Bitmap Announce(const FilterManager& manager, Bitmap bitmap) {
    if (bitmap)
        manager.Dispatch(*bitmap);
    return bitmap;
}

// The index counts halvings of each side, as Filter::NearestSubsampleIndex works it out: 2 asks
// for a quarter of the width and of the height.
tagImportInfo Subsampled(int halvings) {
    tagImportInfo wanted;
    wanted.SetSubsamplingIndex(halvings);
    return wanted;
}

// By the filter of that format, else by any
Bitmap LoadNamed(FilterManager& manager, Filter::Bytes file, const GUID& format, bool formatOnly,
                 tagImportInfo& wanted) {
    if (format && formatOnly)
        return manager.Load(file, format, &wanted); // which tells of a picture over the limit
    // Opened before the loads, so that it spans both attempts. With formatOnly but no format
    // neither is made, and the file is refused at once.
    const PictureRequest request;
    Bitmap               bitmap = format ? manager.Load(file, format, &wanted) : nullptr;
    if (!bitmap && !formatOnly)
        bitmap = manager.Load(file, &wanted);
    return bitmap ? bitmap : request.Refuse(file);
}

// Only the given filter is asked; there is no search through the others. The two refusals keep a
// format without a filter apart from a file that its filter could not read.
template <class Source>
std::unique_ptr<TMetaFile> LoadDrawing(Filter* filter, const Source& source, const CString& name,
                                       tagImportInfo* wanted) {
    const PictureRequest request(name);
    auto                 drawing = filter ? filter->LoadTMF(source, wanted) : nullptr;
    if (!filter)
        request.Refuse(name, noFilter);
    else if (!drawing)
        request.Refuse(source);
    return drawing;
}

// A depth of -1 keeps what the filter gave. A null bitmap passes through, so a failed load needs
// no check before this.
LtBitmap AtDepth(LtBitmap bitmap, int bitsPerPixel) {
    if (bitmap && bitsPerPixel != -1)
        bitmap->SetColourDepth(bitsPerPixel, nullptr, int(DitherMode::FloydSteinberg));
    return bitmap;
}

} // namespace

// The thread's former flag is kept in outer and put back at the end, so these objects nest. They
// have to end in the reverse order of their making, and on the thread that made them.
QuietLoad::QuietLoad(bool quiet) : outer(std::exchange(quietLoad, quiet)) {}
QuietLoad::~QuietLoad() { quietLoad = outer; }

bool FilterManager::IsQuietMode() { return quietLoad.value_or(quietMode); }
void FilterManager::SetQuietMode(bool quiet) { quietMode = quiet; }

// A limit of 0 means none, and a picture of exactly the limit passes. The product is taken in 64
// bits: 70000 by 70000 is 4,900,000,000 pixels, which a 32-bit int cannot hold.
bool FilterManager::IsOverSizeLimit(const ImageInfo& image) {
    const unsigned limit = GetImageSizeLimit();
    return limit && int64_t(image.width) * image.height > limit;
}

// Filter::CreateImage comes here when there is a manager, and goes straight to CreateDefaultImage
// when there is none.
Bitmap FilterManager::CreateImage(const ImageInfo& image, const tagImportInfo& wanted, bool honourOptions) {
    return CreateDefaultImage(image, wanted, honourOptions);
}

// Without honourOptions the picture's own colour order picks the class. With it, inks or greys
// that the caller does not allow get a CLtBitmap, and whoever fills it has to convert the pixels.
// The object has no size yet: Convert, for one, calls CreateNoFill on it next.
Bitmap FilterManager::CreateDefaultImage(const ImageInfo& image, const tagImportInfo& wanted,
                                         bool honourOptions) {
    using namespace Kernel::ColourOrder;
    if (image.colourOrder == Cmyk && (wanted.allowCmyk || !honourOptions))
        return Kernel::MakePtr<CCMYKBitmap>();
    if ((image.colourOrder == Grey || image.colourOrder == GreyAlpha) &&
        (wanted.allowGreyscale || !honourOptions))
        return Kernel::MakePtr<CMonoBitmap>();
    return Kernel::MakePtr<CLtBitmap>(wanted.allowHBitmap);
}

bool FilterManager::CanImport(const CString& path) const {
    return ImportFilterFromExtn(TCFileName(path).GetExt());
}

// With extensionOnly and an extension that no filter knows, nobody is asked and the answer is
// false.
bool FilterManager::GetInfo(const CString& path, ImageInfo& image, tagImportInfo* wanted,
                            DefaultImportInfo* settings, bool extensionOnly) const {
    const TCFileName name(path);
    return name.Exists() &&
           Probe(*this, ImportFilterFromExtn(name.GetExt()), extensionOnly, path, image, wanted, settings);
}

bool FilterManager::GetInfo(Bytes file, ImageInfo& image, const GUID& format, tagImportInfo* wanted,
                            DefaultImportInfo* settings, bool formatOnly) const {
    Filter* const named = ImportFilterFromGuid(format);
    // Here formatOnly counts only if a filter has the format. Otherwise the whole list is asked,
    // unlike the overload for a path.
    return !file.empty() && Probe(*this, named, named && formatOnly, file, image, wanted, settings);
}

void FilterManager::GetPreview(Bytes file, const GUID& format, Previews& previews, CSize box,
                               tagImportInfo* wanted) const {
    if (Filter* const filter = ImportFilterFromGuid(format))
        filter->GetPreview(file, previews, box, wanted);
}

void FilterManager::GetPreview(const CString& path, Previews& previews, CSize box,
                               tagImportInfo* wanted) const {
    // The caller's list may already hold previews, so only its growth shows whether the
    // extension's filter gave one.
    const size_t  before = previews.size();
    Filter* const named  = ImportFilterFromExtn(TCFileName(path).GetExt());
    if (named)
        named->GetPreview(path, previews, box, wanted);
    // The file may have the wrong extension, so GetInfo goes by who can read it. A filter that has
    // just failed to give a preview is not asked again.
    if (ImageInfo image; previews.size() == before && GetInfo(path, image))
        if (Filter* const found = ImportFilterFromGuid(image.format); found && found != named)
            found->GetPreview(path, previews, box, wanted);
}

Bitmap FilterManager::Load(Filter* filter, Bytes file, tagImportInfo* wanted, DefaultImportInfo* settings) {
    if (!filter)
        return PictureRequest().Refuse({}, noFilter);
    // An empty file gives null without a refusal. The container format is left as the filter set
    // it, since LoadBy does not mark the bitmap as LoadAs does.
    return file.empty() ? nullptr : Announce(*this, LoadBy(filter, file, wanted, settings));
}

Bitmap FilterManager::Load(Filter* filter, const CString& path, tagImportInfo* wanted,
                           DefaultImportInfo* settings) {
    if (!filter)
        return PictureRequest().Refuse(path, noFilter);
    return Announce(*this, LoadBy(filter, path, wanted, settings));
}

LtBitmap FilterManager::Load(HINSTANCE module, const ResourceName& name, const char* type, int bitsPerPixel,
                             const GUID& format, int subsampling) {
    GUID hint = format;
    // Without a format, the resource's type is looked up as if it were a file extension; BITMAP is
    // mapped by hand. The result is a hint: formatOnly goes on as false, so the other filters
    // still get their turn if it misleads.
    if (const CString extension = FromUtf8(type ? type : ""); !hint && extension == u"BITMAP")
        hint = FormatId::Bmp;
    else if (const Filter* const filter = ImportFilterFromExtn(extension); !hint && filter)
        hint = filter->GetGuid();
    return Load(FindResource(module, name, type), bitsPerPixel, hint, false, subsampling);
}

LtBitmap FilterManager::Load(HINSTANCE module, int id, const char* type, int bitsPerPixel, const GUID& format,
                             int subsampling) {
    return Load(module, ResourceName(id), type, bitsPerPixel, format, subsampling);
}

LtBitmap FilterManager::Load(const CString& path, int bitsPerPixel, const GUID& format, bool quiet,
                             int subsampling) {
    const Bitmap   loaded = Load(path, format, quiet, subsampling);
    const LtBitmap bitmap = boost::dynamic_pointer_cast<CLtBitmap>(loaded);
    // A null here was refused by the inner load already. Inks and greys are turned away rather
    // than converted, as the caller can only take a CLtBitmap.
    if (loaded && !bitmap)
        return PictureRequest().Refuse(path, "it has inks or greys, where RGB was asked for");
    return AtDepth(bitmap, bitsPerPixel);
}

LtBitmap FilterManager::Load(Bytes file, int bitsPerPixel, const GUID& format, bool formatOnly,
                             int subsampling) {
    tagImportInfo wanted = Subsampled(subsampling);
    // In contrast to the load from a path, RGB is asked for before the filter starts, so that inks
    // and greys need not be refused afterwards.
    wanted.SetRgbOnly(true);
    return AtDepth(AsLtBitmap(LoadNamed(*this, file, format, formatOnly, wanted)), bitsPerPixel);
}

Bitmap FilterManager::Load(Bytes file, const CString& extension, int subsampling) {
    if (file.empty())
        return nullptr;
    const PictureRequest request;
    tagImportInfo        wanted = Subsampled(subsampling);
    Bitmap               bitmap = Announce(*this, LoadAs(ImportFilterFromExtn(extension), file, &wanted));
    // This overload calls Announce itself, so its bitmap must not be announced a second time here.
    if (!bitmap)
        bitmap = Load(file, &wanted);
    return bitmap ? bitmap : request.Refuse(file);
}

// Fills the caller's own bitmap, so nothing is dispatched or refused, and false is the only sign
// of failure. The catch encloses the search: running out of memory ends it, where LoadBy would let
// the next filter try.
bool FilterManager::Load(Bytes file, CBitmap& into, const GUID& format, tagImportInfo* wanted) try {
    return !file.empty() && FirstAnswer(*this, ImportFilterFromGuid(format), false, [&](Filter& filter) {
        const bool loaded = filter.Load(file, into, wanted, nullptr);
        if (loaded)
            into.SetContainerFormat(filter.GetGuid());
        return loaded;
    });
} catch (const std::bad_alloc&) {
    return false;
}

Bitmap FilterManager::Load(Bytes file, tagImportInfo* wanted) {
    const PictureRequest request;
    const auto           load = [&](Filter& filter) { return LoadAs(&filter, file, wanted); };
    const Bitmap bitmap = file.empty() ? nullptr : Announce(*this, FirstAnswer(*this, nullptr, false, load));
    return bitmap ? bitmap : request.Refuse(file);
}

Bitmap FilterManager::Load(Bytes file, const GUID& format, tagImportInfo* wanted) {
    const PictureRequest request;
    Filter* const        filter = ImportFilterFromGuid(format);
    // The picture is measured first only if a limit is set. If GetInfo fails the load is still
    // tried; only a size that is known to be over the limit stops it.
    if (ImageInfo image; filter && !file.empty() && GetImageSizeLimit() &&
                         filter->GetInfo(file, image, wanted, nullptr) && IsOverSizeLimit(image)) {
        ReportImageSizeLimit(image.name);
        return request.Refuse(image.name, PictureRequest::overLimit);
    }
    const Bitmap bitmap = file.empty() ? nullptr : Announce(*this, LoadAs(filter, file, wanted));
    return bitmap ? bitmap : request.Refuse(file);
}

Bitmap FilterManager::Load(Bytes file, const GUID& format, bool formatOnly, int subsampling) {
    tagImportInfo wanted = Subsampled(subsampling);
    return LoadNamed(*this, file, format, formatOnly, wanted);
}

// No filter is asked twice: it may have a question for the user.
Bitmap FilterManager::Load(const CString& path, const GUID& format, bool quiet, tagImportInfo* wanted) {
    const PictureRequest request(path);
    const TCFileName     name(path);
    if (!name.Exists())
        return request.Refuse(path);
    const auto load = [&](Filter* filter) {
        // Lives for one filter's turn, so the thread's flag is back as it was before the next
        // filter starts and before Dispatch runs.
        const FileLoad scope(quiet);
        return LoadAs(filter, path, wanted);
    };

    Filter *const named = ImportFilterFromGuid(format), *const byExtension =
                                                            ImportFilterFromExtn(name.GetExt());
    Bitmap bitmap = load(named);
    if (!bitmap && byExtension != named)
        bitmap = load(byExtension);
    if (bitmap)
        return Announce(*this, bitmap);
    // The first two have had their turn, so the step answers null for them and FirstAnswer moves
    // on.
    bitmap = FirstAnswer(*this, nullptr, false, [&](Filter& filter) {
        return &filter == named || &filter == byExtension ? nullptr : load(&filter);
    });
    return bitmap ? bitmap : request.Refuse(path);
}

Bitmap FilterManager::Load(const CString& path, const GUID& format, tagImportInfo* wanted) {
    return Load(path, format, false, wanted);
}

Bitmap FilterManager::Load(const CString& path, const GUID& format, bool quiet, int subsampling) {
    tagImportInfo wanted = Subsampled(subsampling);
    return Load(path, format, quiet, &wanted);
}

std::unique_ptr<TMetaFile> FilterManager::LoadTMF(Bytes file, const GUID& format, tagImportInfo* wanted) {
    return LoadDrawing(ImportFilterFromGuid(format), file, {}, wanted);
}

std::unique_ptr<TMetaFile> FilterManager::LoadTMF(const CString& path, const GUID& format,
                                                  tagImportInfo* wanted) {
    // The path goes in twice, as the source to read and as the name for a refusal; the overload
    // for memory has no name to give.
    return LoadDrawing(ImportFilterFromGuid(format), path, path, wanted);
}

} // namespace TovixGDI
