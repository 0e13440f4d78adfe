/*
 * Makes filters from their text descriptors and implements the plain GDI one. NewFilter picks a
 * class by the descriptor's letter, and Init then splits the same text into the filter's fields,
 * so a filter made in another way has no name or extensions until Init is called. The GDI filter
 * reads metafiles and bitmaps directly; to write, it redraws a picture whose kind does not fit the
 * wanted format, and it passes PNG on to CFileFilterPNG. Progress numbers go to the host under one
 * command number shared by all filters.
 */
#include "src/oldfilters/FileFilter.h"

#include "platform/base/Host.h"
#include "platform/base/Text.h"
#include "platform/base/Verify.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/oldfilters/BridgeFilters.h"
#include "src/oldfilters/LeadFileFilter.h"
#include "src/oldfilters/LtBitmapFile.h"
#include "src/oldfilters/LumvexFileFilter.h"
#include "src/winmetafile/DiBitmap.h"
#include "src/winmetafile/EnhMetafile.h"
#include "src/winmetafile/Metafile.h"

#include <algorithm>
#include <atomic>

namespace TovixGDI {

using namespace FileFilterResult;

namespace {

std::atomic<unsigned> sharedCommand = 0;

// These are the format codes of descriptors, so their values must not change. Their order counts
// too: the import tests for codes up to Enhanced, the export for codes up to LastWritten.
enum FormatCode { Placeable, PlainMetafile, Enhanced, Dib, LastWritten, Png };

// Always seven. Empty ones count, and blanks part nothing: the options key may hold them.
CStringArray SplitFields(const CString& descriptor) {
    CStringArray fields(1);
    for (const char16_t letter : descriptor)
        if (letter == u',')
            fields.emplace_back();
        else
            fields.back() += letter;
    // Init reads fields 0 to 6 without a check, which relies on this. "J,,jpg" gives three fields
    // and four empty ones are added; an eighth would be cut off.
    fields.resize(7);
    std::ranges::transform(fields, fields.begin(), Trim);
    return fields;
}

template <class Kind>
std::unique_ptr<CFileFilter> Make() {
    return std::make_unique<Kind>();
}

// One letter for each entry, and the first match wins. Two letters may lead to the same class, and
// the filter still remembers which one it was made with.
constexpr std::pair<char16_t, std::unique_ptr<CFileFilter> (*)()> kinds[] = {
    {u'-', Make<CFileFilterGdi>},     {u'I', Make<CFileFilterInso>},    {u'D', Make<CFileFilterCAD>},
    {u'+', Make<CFileFilterHDPhoto>}, {u'H', Make<CFileFilterHDPhoto>}, {u'J', Make<CFileFilterJPEG>},
    {u'P', Make<CFileFilterPNG>},     {u'B', Make<CFileFilterPSP>},     {u'2', Make<CFileFilterJ2K>},
    {u'L', Make<CFilterLeadTools>},   {u'S', Make<CFileFilterLumvex>}};

int Unsupported() {
    TC_VERIFY(false);
    return NotStarted;
}

using Picture = std::unique_ptr<CGDIMetafile>;

// Plays the picture into a new one of the wanted kind, using the same box for the context and the
// drawing so that nothing shifts. The result is valid only once CloseDC has taken the context
// back, so a failure there yields null.
template <class Kind>
Picture Redraw(const CGDIMetafile& picture) {
    auto drawn = std::make_unique<Kind>();
    auto dc    = drawn->CreateDCW(picture.GetBBox(), picture.GetUpi(), {}, {}, true);
    if (!dc)
        return nullptr;
    picture.Draw(dc.get(), picture.GetBBox());
    return drawn->CloseDC(std::move(dc)) ? std::move(drawn) : nullptr;
}

// Null: it draws nothing. A packed bitmap keeps its own pixels.
Kernel::CPtr<CLtBitmap> ToPixels(const CGDIMetafile& picture) {
    constexpr int dpi    = 96;
    const auto*   packed = dynamic_cast<const CDiBitmap*>(&picture);
    if (!picture.HasContent())
        return nullptr;
    // A packed bitmap is filled from its own pixels and keeps its resolution. Other pictures have
    // no pixels yet, so they are played into a bitmap sized for 96 dpi and marked with that same
    // value, which keeps their physical size.
    auto bitmap =
        packed ? Kernel::MakePtr<CLtBitmap>() : PlayMetaFileToBitmap(&picture, picture.GetBBox(dpi).Size());
    if (!bitmap || (packed && !bitmap->CreateFromHBITMAP(packed->GetPixels())))
        return nullptr;
    const int resolution = packed ? packed->GetUpi() : dpi;
    bitmap->SetResolution(resolution, resolution);
    return bitmap;
}

Picture RedrawAsDib(const CGDIMetafile& picture) {
    const auto bitmap = ToPixels(picture);
    auto       drawn  = std::make_unique<CDiBitmap>();
    if (!bitmap || !drawn->FromMemory(TovixPixels::ToDib(*bitmap), true))
        return nullptr;
    drawn->SetUpi(bitmap->GetXResolution());
    return drawn;
}

// Each kind of picture writes only its own kind of file.
bool SaveAs(int format, const CGDIMetafile& picture, const CString& path) {
    const int own    = dynamic_cast<const CDiBitmap*>(&picture)      ? Dib
                       : dynamic_cast<const CEnhMetafile*>(&picture) ? Enhanced
                                                                     : PlainMetafile;
    const int option = format == Placeable ? CMetafile::WithPlaceableHeader : 0;
    // The max folds Placeable (0) into PlainMetafile (1): both are the same kind of picture and
    // differ only in the header option. A picture that fits is written as it is, and so is an
    // empty one, since there is nothing to redraw.
    if (!picture.HasContent() || format == LastWritten || std::max<int>(format, PlainMetafile) == own)
        return picture.ToDisk(path, option);
    const Picture drawn = format == Dib        ? RedrawAsDib(picture)
                          : format == Enhanced ? Redraw<CEnhMetafile>(picture)
                                               : Redraw<CMetafile>(picture);
    return drawn && drawn->ToDisk(path, option);
}

} // namespace

std::unique_ptr<CFileFilter> CFileFilter::NewFilter(const CString& name, const CString& descriptor) {
    for (const char16_t wanted = Trim(descriptor)[0]; const auto& [letter, make] : kinds)
        if (letter == wanted) {
            std::unique_ptr<CFileFilter> filter = make();
            filter->Init(name, descriptor);
            return filter;
        }
    return nullptr;
}

void CFileFilter::Init(const CString& shownName, const CString& descriptor) {
    const CStringArray fields = SplitFields(descriptor);
    name                      = shownName;
    kind                      = fields[0][0];
    module                    = fields[1];
    extensions                = Tokenize(fields[2], u"; ");
    // Numbers outside the range are pulled to its ends: an id of 20000 becomes 10000, and a format
    // code of -5 becomes 0, which is Placeable.
    filterId                  = std::clamp(TCParseStringList(fields[3]).GetNextLong(), 0, 10000);
    formatCode                = std::clamp(TCParseStringList(fields[4]).GetNextLong(), 0, 100);
    type                      = fields[5][0];
    optionsKey                = fields[6];
}

int CFileFilter::FileImport(const CString&, Imported&, TCProgress*, const int*) { return Unsupported(); }
int CFileFilter::FileExport(const CString&, LeadBitmap&, TCProgress*, const CExportOptions*) {
    return Unsupported();
}

int CFileFilter::FileExport(const CString&, const CGDIMetafile*, TCProgress*, const CExportOptions*) {
    return Unsupported();
}

void CFileFilter::SetCmdId(unsigned id) { sharedCommand = id; }

void CFileFilter::SetCallback(std::function<void(int)> function, int from, int to) {
    callback     = std::move(function);
    callbackFrom = from;
    callbackTo   = to;
}

void CFileFilter::SendCommand(unsigned id, int position, int range) {
    if (id && Host().command)
        Host().command(id, position, range);
}

void CFileFilter::SendProgress(int position, int range) { SendCommand(sharedCommand, position, range); }

int CFileFilterGdi::FileImport(const CString& path, Imported& picture, TCProgress*, const int*) {
    // The result is read into a local first, so a failed import does not touch the caller's
    // picture. For the three metafile codes the code does not decide the reader: the plain one is
    // tried first, then the enhanced one.
    Imported read;
    if (GetFormatCode() == Dib)
        read = CGDIMetafile::ImportDIBitmap(path);
    else if (GetFormatCode() <= Enhanced && !(read = CGDIMetafile::ImportMetafile(path)))
        read = CGDIMetafile::ImportEnhMetafile(path);
    if (!read)
        return Failed;
    picture = std::move(read);
    return Done;
}

int CFileFilterGdi::FileExport(const CString& path, const CGDIMetafile* picture, TCProgress* progress,
                               const CExportOptions* options) {
    if (picture && GetFormatCode() == Png) {
        CLtBitmapFile carrier;
        carrier.SetBitmap(ToPixels(*picture).get());
        const bool carries = dynamic_cast<const CLtBitmapFile*>(picture);
        // This filter never went through Init, which does no harm here: its export works from the
        // row that its constructor sets. A picture that already is a CLtBitmapFile is handed over
        // itself, not its redrawn pixels.
        return CFileFilterPNG().FileExport(path, carries ? picture : &carrier, progress, options);
    }
    return picture && GetFormatCode() <= LastWritten && SaveAs(GetFormatCode(), *picture, path) ? Done
                                                                                                : Failed;
}

} // namespace TovixGDI
