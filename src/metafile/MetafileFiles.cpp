/*
 * Writes, reads and draws metafiles, which are stored as archives with a document, optional
 * metadata and a PNG thumbnail. The export functions end in the one that takes a file; the full
 * imports share Read, while the head, the thumbnail and new metadata are handled without reading
 * all the records. Bitmaps are made by Draw, which plays the document on a render context, or on a
 * render target where layers have to be blended. Failures come back as null, false or an empty
 * optional.
 */
#include "src/metafile/MetafileFiles.h"

#include "platform/gdi/Clipboard.h"
#include "platform/objects/CompressionArchive.h"
#include "platform/objects/ReadRequest.h"
#include "platform/pixels/PixelServices.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/Copies.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/bitmaps/PictureCodecs.h"
#include "src/colour/CMYKColour.h"
#include "src/colour/RGBColour.h"
#include "src/devices/AlphaBitmapRC.h"
#include "src/metafile/StateRecords.h"
#include "src/metafile/TmfSession.h"
#include "src/render/BorrowingSessions.h"
#include "src/rendertarget/BitmapRenderTarget.h"

#include <algorithm>

namespace TovixGDI {
namespace {

// The names of the parts inside the archive. Writing and reading share them, so a changed name
// would hide that part of files already stored.
constexpr const char *documentFork = "document", *metadataFork = "Metadata", *thumbnailName = "thumb.png";

constexpr const char* noMetafile = "it is no Tovix metafile, or it is damaged";

constexpr CSize thumbnailBox(240, 320);
constexpr int   unitsPerInch = 72000;

// The trees are filled first, and the last call writes them to the archive. The metadata are
// optional, but if they are there and fail, so does the whole. A save that wrote no fork counts as
// a failure too.
bool AddForks(const TMetaFile& document, TCCompressionArchive& archive) {
    const auto session = Kernel::MakePtr<CTmfClassPropertySession>();
    session->SetMarshall(&archive);
    const ImageMetaData::XmpMetaData* metadata = document.GetMetadata();
    return document.GetProperties(session->GetFork(documentFork, true)) &&
           (!metadata || metadata->GetProperties(session->GetFork(metadataFork, true))) &&
           session->XMLSaveAllUsedForksToArchive() > 0;
}

// The thumbnail is drawn from the records at export. If that fails, this is false and the export
// fails with it.
bool AddThumbnail(const TMetaFile& document, TCCompressionArchive& archive) {
    const auto bitmap =
        PlayTMetaFileToBitmap(&document, thumbnailBox, Kernel::ColourOrder::Bgr, false, false);
    const auto file =
        bitmap ? IPictureCodecs::Current().Save(*bitmap, ContainerFormat::Png, CLtBitmap::DefaultCompression)
               : nullptr;
    return file && archive.AddFile(thumbnailName, file->GetData(), file->GetSize());
}

// Returns null for anything that cannot be read, including what throws a CException; the callers
// turn that into a refusal.
std::unique_ptr<TMetaFile> Read(CFile* file) try {
    TCCompressionArchive archive;
    if (!file || !archive.OpenIfArchive(file))
        return nullptr;
    const auto session = Kernel::MakePtr<CTmfClassPropertySession>();
    session->SetMarshall(&archive);

    // A document that is there and cannot be read must not pass for an empty one.
    if (!session->XMLLoadAllForksFromArchive() && std::ranges::count(archive.GetFileNames(), documentFork))
        return nullptr;
    IClassProperty* tree     = session->GetFork(documentFork, true);
    auto            document = std::make_unique<TMetaFile>(true);
    if (!document->SetProperties(tree))
        return nullptr;
    // The fork is asked for without being created, so a file that has none leaves the document
    // without metadata. Metadata that cannot be read do not stop the document from loading.
    if (IClassProperty* fork = session->GetFork(metadataFork, false)) {
        ImageMetaData::XmpMetaData metadata;
        metadata.SetProperties(fork);
        document->SetMetadata(&metadata);
    }
    document->SetDataSize(DWORD(file->GetLength()));
    // An archive may be damaged and still yield a document, which then carries the mark.
    document->SetDamage(archive.HasDamage());
    return document;
} catch (const CException&) {
    return nullptr;
}

// What both ways of drawing return, with colours and opacities apart. Draw looks at the opacities
// only if alpha was asked for.
struct Drawn {
    Kernel::CPtr<CBitmap>   colours; // null: an error
    Kernel::CPtr<CLtBitmap> opacities;
};

Drawn DrawOnContext(const TMetaFile& document, CSize size, bool inks, bool withAlpha,
                    const CColourMapper* mapper, const CGDIColourTransform* transform) {
    const RC_ColourOrder             model = inks ? RC_ColourOrder::Cmyk : RC_ColourOrder::Bgr;
    const std::unique_ptr<CBitmapRC> context =
        withAlpha ? std::make_unique<CAlphaBitmapRC>(model) : std::make_unique<CBitmapRC>(model);
    if (!context->Create(size, CBitmapRC::Depth32))
        return {};
    context->SetResampleFilter(FilterType::Box);
    context->SetColourTransform(transform);
    {
        // The mapper is lent for the playing alone and is back before the bitmap is detached.
        const BorrowedColourMapper mapped(context.get(), mapper);
        document.Play(context.get(), CRect(CPoint(), size));
    }
    if (context->HadError())
        return {};
    // Null for a plain CBitmapRC, and the opacities then stay null as well.
    const auto* const alpha = dynamic_cast<const CAlphaBitmapRC*>(context.get());
    return {context->DetachBitmap(), alpha ? alpha->GetAlphaBitmap() : nullptr};
}

// Takes no colour mapper, which is why Draw comes here only without one.
Drawn DrawOnTarget(const TMetaFile& document, CSize size, bool inks, bool withAlpha,
                   const CGDIColourTransform* transform) {
    BitmapRenderTarget target;
    if (target.Create(size, inks ? BitmapRenderPixelFormat::Cmyka : BitmapRenderPixelFormat::Rgba,
                      withAlpha ? BitmapRenderBlendFormat::Alpha : BitmapRenderBlendFormat::Opaque) !=
        BitmapRenderTarget::Success)
        return {};
    target.SetColourTransform(transform);
    // Without alpha the page must start as paper: white, or the default CMYK colour. With alpha
    // nothing is cleared here.
    if (!withAlpha)
        inks ? target.Clear(CCMYKColour()) : target.Clear(CRGBColour(RGB(255, 255, 255)));
    document.Play(&target, CRect(CPoint(), size));
    // The page is detached only after EndDraw has reported success; otherwise it stays null, and
    // the chain below returns an empty Drawn.
    const auto page = target.EndDraw() == BitmapRenderTarget::Success ? target.Detach(nullptr) : nullptr;

    Drawn drawn{Kernel::MakePtr<CLtBitmap>(), Kernel::MakePtr<CLtBitmap>(size, 8)};
    if (inks)
        drawn.colours = Kernel::MakePtr<CCMYKBitmap>();
    // The target keeps colours and alpha in one bitmap, which is split here into a colour bitmap
    // and one of 8 bits for the opacities. A failure in any step gives up both.
    return page &&
                   drawn.colours->Create(size.cx, size.cy, 32,
                                         inks ? Kernel::ColourOrder::Cmyk : Kernel::ColourOrder::Bgr,
                                         Kernel::BitmapOrigin::Top) &&
                   Kernel::CopyPixels(*drawn.colours, *page) && Kernel::StripAlpha(*drawn.opacities, *page)
               ? drawn
               : Drawn();
}

// Render contexts only keep the state of a layer, which is blended with what lies beneath it as a whole.
bool HasLayersToBlend(const TMetaFile& document) {
    bool found = false;
    document.GetRecords().ForEachConstRecord([&](const TMetafileRecord& record) {
        const auto* const layer = dynamic_cast<const TMRPushLayer*>(&record);
        // A layer at full opacity with normal blending looks the same as its content drawn
        // directly, so it does not call for a render target.
        found |= layer && (layer->opacity != 255 || layer->blendMode != Fill::Normal);
    });
    return found;
}

Kernel::CPtr<CBitmap> Draw(const TMetaFile& document, CSize size, Kernel::ColourOrder::Type order,
                           bool withAlpha, const CColourMapper* mapper,
                           const CGDIColourTransform* transform) {
    const bool  inks  = order == Kernel::ColourOrder::Cmyk;
    // A mapper takes precedence: with one, the context is used even if there are layers to blend.
    // Grey is drawn as BGR and converted below, as only CMYK counts as inks.
    const Drawn drawn = !mapper && HasLayersToBlend(document)
                            ? DrawOnTarget(document, size, inks, withAlpha, transform)
                            : DrawOnContext(document, size, inks, withAlpha, mapper, transform);

    const Kernel::CPtr<CBitmap>& bitmap = drawn.colours;
    if (!bitmap)
        return nullptr;
    bitmap->SetResolution(document.GetXDPI(), document.GetYDPI());
    bitmap->SetTransparent(false);
    // The profile describes RGB colours, so a CMYK bitmap gets none.
    if (transform && !inks)
        bitmap->SetProfile(transform->For(false).GetRGBProfile());
    if (order == Kernel::ColourOrder::Grey) {
        Kernel::MakeGreyscale(*bitmap, *bitmap); // as light as the colours look
        RGBQUAD greys[256];
        CBitmap::GetGrayscalePalette(greys, 256);
        // The palette comes after the conversion, when each pixel is already a grey that the 256
        // entries hold.
        bitmap->SetColourDepth(8, greys);
    }
    if (!withAlpha)
        return bitmap;
    // A palette would make way for colours.
    const Kernel::CPtr<CBitmap> shown = order == Kernel::ColourOrder::Grey ? CopyWithAlpha(*bitmap) : bitmap;
    // The copy for grey can fail, and null is then returned in place of a bitmap without its
    // alpha.
    if (shown)
        shown->SetAlpha(drawn.opacities.get());
    return shown;
}

Kernel::CPtr<CBitmap> AsBitmap(const std::unique_ptr<TMetaFile>& document,
                               const CGDIColourTransform*        transform) {
    const std::optional<CSize> size = document ? GetPixelSize(*document) : std::nullopt;
    return size ? Draw(*document, *size, Kernel::ColourOrder::Bgr, true, nullptr, transform) : nullptr;
}

} // namespace

// ---- Writing

bool ExportMetafile(const TMetaFile* document, CFile* file) {
    // The steps stop at the first that fails, and the archive is closed only once both the forks
    // and the thumbnail are in it.
    TCCompressionArchive archive;
    return document && file && archive.NewArchive(file) && AddForks(*document, archive) &&
           AddThumbnail(*document, archive) && archive.CloseArchive();
}

bool ExportMetafile(const TMetaFile* document, Kernel::CPtr<Kernel::RefRawData>& bytes) {
    CMemFile file;
    // The caller's pointer is set only on success.
    if (!ExportMetafile(document, &file))
        return false;
    bytes = Kernel::MakePtr<Kernel::RefRawData>(file.Detach());
    return true;
}

bool ExportMetafile(const TMetaFile* document, const CString& path) {
    Kernel::CPtr<Kernel::RefRawData> bytes;
    // The archive is built in memory first, so a failed export does not touch a file that is
    // already at the path.
    return ExportMetafile(document, bytes) && TCFileName(path).Save(bytes->GetData(), bytes->GetSize());
}

bool ExportMetafile(const TMetaFile* document, STGMEDIUM* medium) {
    Kernel::CPtr<Kernel::RefRawData> bytes;
    const HGLOBAL                    block =
        medium && ExportMetafile(document, bytes) ? GlobalAllocCopy(bytes->GetBytes()) : nullptr;
    // The medium is filled only if the block was allocated. From then on the block belongs to the
    // medium, whose receiver frees it.
    if (block)
        *medium = {.tymed = TYMED_HGLOBAL, .hGlobal = block};
    return block != nullptr;
}

const char16_t* GetTMetafileClipboardName() { return u"Tovix Metafile"; }

// ---- Reading

std::unique_ptr<TMetaFile> ImportMetafile(CFile* file) {
    const ReadRequest request;
    auto              document = Read(file);
    return document ? std::move(document)
                    : request.Refuse(file ? file->GetFilePath() : CString(), noMetafile);
}

std::unique_ptr<TMetaFile> ImportMetafile(const CString& path) {
    const ReadRequest request;
    CFile             file;
    // While the file is being read, others may open it for reading but not for writing. A file
    // that cannot be opened and one that cannot be understood are refused alike.
    auto document = file.Open(path, CFile::modeRead | CFile::shareDenyWrite) ? Read(&file) : nullptr;
    return document ? std::move(document) : request.RefuseFile(path, noMetafile);
}

// Unpacks at most 64 KiB of the document and reads only its root, so the result must not be taken
// for the whole document. A root without bounds is turned down.
std::unique_ptr<TMetaFile> ImportMetafileHead(const CString& path) {
    constexpr size_t     most = 64 << 10;
    TCCompressionArchive archive;
    const auto head    = archive.OpenIfArchive(path) ? archive.ExtractHead(documentFork, most) : nullptr;
    const auto session = TCClassPropertySession::Create();
    if (!head ||
        !session->ReadRoot(documentFork, {reinterpret_cast<const char*>(head->GetData()), head->GetSize()}))
        return nullptr;
    IClassProperty* const tree     = session->GetFork(documentFork, false);
    auto                  document = std::make_unique<TMetaFile>(true);
    return tree->ContainsAttribute("Bounds") && document->SetProperties(tree) ? std::move(document) : nullptr;
}

std::unique_ptr<TMetaFile> ImportMetafile(std::span<const BYTE> bytes) {
    CMemFile file(bytes.data(), bytes.size());
    return ImportMetafile(&file);
}

std::unique_ptr<TMetaFile> ImportMetafile(HINSTANCE module, const ResourceName& name, const CString& type) {
    return ImportMetafile(FindResource(module, name, ToUtf8(type).c_str()));
}

std::unique_ptr<ImageMetaData::XmpMetaData> TMFGetMetaData(const CString& path) {
    const ReadRequest probe;
    const auto        document = ImportMetafile(path);
    // The metadata are cloned because the document that owns them ends with this function.
    return document && document->GetMetadata() ? document->GetMetadata()->Clone() : nullptr;
}

// The session holds the metadata fork alone, so the records are neither parsed in full nor written
// anew. Null metadata are stored as an empty set. Reading the head first makes sure that the path
// names a metafile before its archive is changed.
bool TMFSetMetaData(const CString& path, const ImageMetaData::XmpMetaData* metadata) {
    const ImageMetaData::XmpMetaData none;
    TCCompressionArchive             archive;
    const auto                       session = TCClassPropertySession::Create();
    session->SetMarshall(&archive);
    return ImportMetafileHead(path) && archive.OpenIfArchive(path) &&
           (metadata ? *metadata : none).GetProperties(session->GetFork(metadataFork, true)) &&
           session->XMLSaveAllUsedForksToArchive() > 0 && archive.SaveArchive(path);
}

// ---- Bitmaps

std::optional<CSize> GetPixelSize(const TMetaFile& document) {
    const auto [least, most] = std::minmax({document.GetXDPI(), document.GetYDPI()});
    // These limits keep the divisors below from being zero: 72000 / dpi is at least 1 up to 72000
    // dpi, and 0 dpi never gets that far.
    if (least < 1 || most > unitsPerInch)
        return {};
    const CRect box = document.GetBBox();
    // At 96 dpi a pixel is 72000 / 96 = 750 units, so a box 75000 wide gives 100 pixels. A flat
    // box still gets one pixel.
    return CSize(std::max(box.Width() / (unitsPerInch / document.GetXDPI()), 1),
                 std::max(box.Height() / (unitsPerInch / document.GetYDPI()), 1));
}

Kernel::CPtr<CBitmap> ImportMetafileAsBitmap(const CString& path, const CGDIColourTransform* transform) {
    return AsBitmap(ImportMetafile(path), transform);
}
Kernel::CPtr<CBitmap> ImportMetafileAsBitmap(std::span<const BYTE>      bytes,
                                             const CGDIColourTransform* transform) {
    return AsBitmap(ImportMetafile(bytes), transform);
}

Kernel::CPtr<CBitmap> GetThumbnailFromMetafile(const CString& path) {
    constexpr size_t     most = 16 << 20; // no thumbnail is that large
    TCCompressionArchive archive;
    // Only the thumbnail is unpacked, not the document. Without one the result is null.
    const auto file = archive.OpenIfArchive(path) ? archive.ExtractHead(thumbnailName, most) : nullptr;
    return file ? IPictureCodecs::Current().Load(file->GetBytes(), ContainerFormat::Png) : nullptr;
}

// Keeps the proportions, and without enlarge leaves a size that already fits as it is. A size of
// 1000 by 500 in a box of 240 by 320 has the scales 0.24 and 0.64, so the width limits and the
// result is 240 by 120.
void ScaleSizeToFit(CSize& size, const CSize& box, bool enlarge) {
    // The side that limits gets the box's length exactly, which a product with the scale may fall short of.
    const bool    byHeight = double(box.cy) / size.cy <= double(box.cx) / size.cx;
    // As 64-bit numbers these widen the products below, which could overflow an int.
    const int64_t to = byHeight ? box.cy : box.cx, from = byHeight ? size.cy : size.cx;
    // If both sides are zero, so is the limiting one, and the size stays. If only one is zero, the
    // other limits and the zero side becomes 1: 1000 by 0 gives 240 by 1 in that box.
    if (from != 0 && (enlarge || to <= from))
        size = {std::max(1, Clamp<int>(size.cx * to / from)), std::max(1, Clamp<int>(size.cy * to / from))};
}

Kernel::CPtr<CBitmap> PlayTMetaFileToBitmap(const TMetaFile* document, const CSize& box,
                                            Kernel::ColourOrder::Type order, bool, bool withAlpha,
                                            const CColourMapper*       mapper,
                                            const CGDIColourTransform* transform) {
    if (!document)
        return nullptr;
    // The size is in metafile units, but only its proportions matter, since it is scaled to the
    // box in pixels, up or down. The unnamed flag has no effect.
    CSize size = document->GetBBox().Size();
    ScaleSizeToFit(size, box, true);

    return Draw(*document, size, order, withAlpha, mapper, transform);
}

} // namespace TovixGDI
