/*
 * Implements the records of single drawing calls: their fields as they are stored in a file, and
 * how they are drawn again. Each record plays either on a render context, which gets no brush or
 * pen here, or on a render target, which is handed both with the call. Text and pictures can be
 * given a substitute beforehand, which later plays use. Where the file session is a
 * CTmfClassPropertySession, its tables let pictures that occur again be saved and read only once.
 */
#include "src/metafile/DrawingRecords.h"

#include "platform/gdi/Metafile.h"
#include "src/bitmaps/CMYKBitmap.h"
#include "src/bitmaps/Copies.h"
#include "src/bitmaps/ImageProperty.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/fills/FillSolid.h"
#include "src/metafile/RecordFields.h"
#include "src/metafile/Replacements.h"
#include "src/metafile/TmfSession.h"
#include "src/pixelops/PictureSampler.h"
#include "src/pixelops/TransparencyAttributes.h"
#include "src/render/BorrowingSessions.h"
#include "src/rendertarget/IRenderTarget.h"
#include "src/text/TextLayout.h"

namespace TovixGDI {
namespace {

// What no drawing record uses of the arguments of Play
using Paint  = const CFill*;
using Mapper = const CColourMapper*;

// The point of a text record is the left end of its baseline, for a substitute as well as for the
// recorded text.
constexpr unsigned fromBaseline = TextAlign::Baseline | TextAlign::Left;

bool SaveCurve(IClassProperty* node, const char* key, const Kernel::CPtr<const T2DPolyCurve>& curve) {
    return curve->GetProperties(node->AddProperty(key));
}

bool LoadCurve(IClassProperty* node, const char* key, Kernel::CPtr<const T2DPolyCurve>& curve) {
    const auto      read  = Kernel::MakePtr<T2DPolyCurve>();
    IClassProperty* child = node->GetChild(key);
    // Set before anything is read, so that curve is not null even where the child is missing or
    // fails to load; Play dereferences it unasked. A missing child counts as an empty curve, not
    // as an error.
    curve                 = read;
    return !child || read->SetProperties(child);
}

bool SaveBitmap(IClassProperty* node, const char* key, const Kernel::CPtr<const CBitmap>& bitmap) {
    if (!bitmap || bitmap->GetView().IsEmpty())
        return true;
    // One that is drawn often is packed once.
    auto* const     session = dynamic_cast<CTmfClassPropertySession*>(node->GetSession());
    // The table goes by pointer, so only records that share one bitmap object share its data.
    // Looking up a new bitmap leaves a null entry, which means that it is not packed yet.
    IClassProperty* saved   = session ? session->savedPictures[bitmap] : nullptr;
    if (saved) {
        IClassProperty* const again = node->AddProperty(key);
        for (const char* const attribute : {"Format", "Image", "bitDepth", "Width", "Height", "Streamed"})
            if (CVariant value; saved->GetAttribute(attribute, value))
                again->AddAttribute(attribute, value);
        return true;
    }
    const auto saveAs = [&](const GUID& format) {
        const bool done =
            format && AddImageProperty(node, key, *bitmap, format, CLtBitmap::DefaultCompression);
        // Remembered only on success, so a failed first format leaves no node behind for later
        // records to copy from.
        if (done && session)
            session->savedPictures[bitmap] = node->GetChild(key);
        return done;
    };
    // The picture's own format is tried first, and fails at once if it has none. The fallback for
    // CMYK is TIFF because PNG cannot hold CMYK.
    return saveAs(bitmap->GetContainerFormat()) ||
           saveAs(bitmap->IsCMYK() ? ContainerFormat::Tiff : ContainerFormat::Png);
}

// A picture that is drawn often is stored once, and read once.
bool LoadBitmap(IClassProperty* node, const char* key, Kernel::CPtr<const CBitmap>& bitmap) {
    auto* const             session = dynamic_cast<CTmfClassPropertySession*>(node->GetSession());
    IClassProperty* const   image   = node->GetChild(key);
    std::pair<CString, int> stored{{}, -1};
    // Without a session or a stored image to go by, the picture is read directly and not shared.
    // True is returned even if that gives no bitmap, which TMRBitmap can still play by its file
    // name.
    if (!session || !image || !CP_LoadType(image, "Image", stored.first)) {
        bitmap = GetImageProperty(node, key);
        return true;
    }
    CP_LoadType(image, "bitDepth", stored.second);
    // The key is the stored image together with its bit depth, or -1 where none is given, so one
    // image at two depths makes two pictures. A failed read leaves the entry null, and the next
    // record tries again.
    auto& known = session->pictures[stored];
    if (!known)
        known = GetImageProperty(node, key);
    bitmap = known;
    return true;
}

template <class Handle>
bool SaveMetafile(IClassProperty* node, const char* key, const Handle& handle) {
    if (handle)
        CP_SaveBlob(node, key, Kernel::MakePtr<Kernel::RefRawData>(TovixDC::Bits(handle)).get(),
                    std::is_same_v<Handle, HMETAFILE> ? "wmf" : "emf");
    return true;
}

template <auto open>
bool LoadMetafile(IClassProperty* node, const char* key, decltype(open({}))& handle) {
    const auto bytes = CP_LoadBlob(node, key);
    // Missing data gives a null handle without complaint. Data that cannot be opened is reported
    // to the node, but still answers true, so that one bad metafile does not stop the reading.
    handle           = bytes ? open({bytes->GetData(), bytes->GetData() + bytes->GetSize()}) : nullptr;
    if (bytes && !handle)
        node->OnReadFailed(key);
    return true;
}

template <class Record>
void PlayEmbedded(const Record& record, CRenderContext* context, Mapper mapper) {
    // The mapper is lent to the context for this call, so mapped has to live until PlayMetaFile
    // returns.
    const BorrowedColourMapper mapped(context, mapper);
    context->PlayMetaFile(MetafileHandle(record.handle), record.bounds, record.filename);
}

// For readers that know no glyphs. The last characters get the remainder.
CDWordArray ShareOut(int total, size_t characters) {
    CDWordArray widths;
    // Dividing what is left by the characters that are left makes the widths add up to exactly the
    // total: 10 over 4 characters gives 2, 2, 3, 3. No characters give no widths.
    for (int64_t left = int64_t(characters); left > 0; --left)
        total -= int(widths.emplace_back(int(total / left)));
    return widths;
}

} // namespace

// ---- Shapes

TOVIX_RECORD_IMPL(TMRPolyCurve, Field(&TMRPolyCurve::curve, "Curve").Stored(SaveCurve, LoadCurve))

void TMRPolyCurve::Play(CRenderContext* context, Paint, Paint, Mapper) const { context->PolyCurve(*curve); }
void TMRPolyCurve::Play(IRenderTarget* target, Paint, Paint, Mapper, const CGDIBrush* filling,
                        const CGDIPen* stroking) const {
    target->DrawPolyCurve(curve.get(), filling, stroking);
}

TOVIX_RECORD_IMPL(TMRCurve, Field(&TMRCurve::curve, "Curve"))

void TMRCurve::Play(CRenderContext* context, Paint, Paint, Mapper) const { context->Curve(curve); }
void TMRCurve::Play(IRenderTarget* target, Paint, Paint, Mapper, const CGDIBrush* filling,
                    const CGDIPen* stroking) const {
    target->DrawCurve(curve, filling, stroking);
}

TOVIX_RECORD_IMPL(TMRPolygon, ArrayField(&TMRPolygon::points, "Points"))

void TMRPolygon::Play(CRenderContext* context, Paint, Paint, Mapper) const { context->Polygon(points); }
void TMRPolygon::Play(IRenderTarget* target, Paint, Paint, Mapper, const CGDIBrush* filling,
                      const CGDIPen* stroking) const {
    target->DrawPolygon(points, filling, stroking);
}

TOVIX_RECORD_IMPL(TMRPolyline, ArrayField(&TMRPolyline::points, "Points"))

void TMRPolyline::Play(CRenderContext* context, Paint, Paint, Mapper) const { context->PolyLine(points); }
void TMRPolyline::Play(IRenderTarget* target, Paint, Paint, Mapper, const CGDIBrush*,
                       const CGDIPen* stroking) const {
    // All the points form one run, hence the single count. The brush is ignored, as an open line
    // has no inside to fill.
    target->DrawPolyPolyline(points, {int(points.size())}, stroking);
}

TOVIX_RECORD_IMPL(TMRPolyPolygon, ArrayField(&TMRPolyPolygon::points, "Points"),
                  ArrayField(&TMRPolyPolygon::counts, "Counts"))

void TMRPolyPolygon::Play(CRenderContext* context, Paint, Paint, Mapper) const {
    context->PolyPolygon(points, counts);
}
void TMRPolyPolygon::Play(IRenderTarget* target, Paint, Paint, Mapper, const CGDIBrush* filling,
                          const CGDIPen* stroking) const {
    // Points and counts are read as separate fields and may disagree in a file; a record whose
    // counts do not fit its points is not drawn.
    if (CountsFit(points, counts))
        target->DrawPolyPolygon(points, counts, true, filling, stroking);
}

// ---- Text

TOVIX_RECORD_IMPL(TMRText, Field(&TMRText::point, "Point").Always(), Field(&TMRText::text, "Text"),
                  Field(&TMRText::glyphs, "Glyphs").Always(), Field(&TMRText::box, "BBox").Always(),
                  Field(&TMRText::ansi, "Ansi"), ChildField(&TMRText::font, "Font"))

TMRText::TMRText(CPoint at, const CString& letters, const CWordArray* givenGlyphs,
                 const CDWordArray* givenWidths, const CRect& covered, bool throughCodePage,
                 const CGDIFont* givenFont)
    : point(at), text(letters), glyphs(givenGlyphs ? *givenGlyphs : CWordArray()),
      widths(givenWidths ? *givenWidths : CDWordArray()), box(covered), ansi(throughCodePage),
      font(givenFont ? Kernel::MakePtr<CGDIFont>(*givenFont) : nullptr) {}

std::unique_ptr<TMetafileRecord> TMRText::CloneRecord() const {
    auto copy = std::make_unique<TMRText>(*this);
    // A clone shows the recorded text again, whatever was substituted in the original.
    copy->substitute.clear();
    return copy;
}

CRect TMRText::GetShownBox() const {
    const CGDIFont& drawn = font ? *font : *CGDIFont::GetNull();
    CRect           shown = box;
    // UnionRect ignores a rectangle whose right lies left of its left, so a box recorded the wrong
    // way round would otherwise drop out of the result.
    shown.NormalizeRect();
    for (const T2DArrayPoint& bar :
         GetTextBars({point, text, &glyphs, widths.empty() ? nullptr : &widths, {}, ansi}, drawn))
        shown.UnionRect(shown, bar.GetBBox());
    shown.UnionRect(shown, drawn.GetBBox(point, text, &glyphs, widths.empty() ? nullptr : &widths, ansi));
    return shown;
}

void TMRText::SubstituteText(const CString& from, const CString& to) {
    // The whole text has to match. The recorded text itself stays, so saving writes it and a later
    // substitution is compared with it, not with the previous substitute.
    if (text == from)
        substitute = to;
}

bool TMRText::GetProperties(IClassProperty* node) const {
    if (!RecordKind::GetProperties(node))
        return false;
    if (!glyphs.empty())
        CP_SaveType(node, "GlyphWidths", widths);
    // With glyphs the real widths belong to glyphs, whose number may differ from that of the
    // characters. One glyph with an advance of 20 for three characters is therefore written here
    // as 6, 7, 7.
    CP_SaveType(node, "Widths", glyphs.empty() ? widths : ShareOut(SumOfAdvances(widths), text.size()));
    return true;
}

bool TMRText::SetProperties(IClassProperty* node) {
    if (!RecordKind::SetProperties(node))
        return false;
    // The base call has to come first: whether it found glyphs decides under which key the widths
    // are read.
    if (glyphs.empty())
        LoadArray(node, "Widths", widths);
    else
        CP_LoadType(node, "GlyphWidths", widths);
    return true;
}

void TMRText::Play(CRenderContext* context, Paint, Paint, Mapper) const {
    const BorrowedFont selected(context, font.get());
    // The glyphs, widths and box were measured for the recorded text, so a substitute is drawn
    // without them.
    if (substitute.empty())
        context->TextOutW(point, text, glyphs.empty() ? nullptr : &glyphs, widths, &box, fromBaseline, ansi);
    else
        context->TextOutW(point, substitute, fromBaseline, ansi);
}

void TMRText::Play(IRenderTarget* target, Paint, Paint, Mapper, const CGDIBrush* filling,
                   const CGDIPen* stroking) const {
    if (!substitute.empty())
        target->DrawTextPos(point, substitute, {}, filling, stroking, font.get(), nullptr, fromBaseline,
                            ansi);
    else if (!text.empty() || !glyphs.empty())
        target->DrawTextPos(point, text, glyphs, filling, stroking, font.get(),
                            widths.empty() ? nullptr : &widths, fromBaseline, ansi);
}

// ---- Pictures

TOVIX_RECORD_IMPL(TMRBitmap, Field(&TMRBitmap::bitmap, "Bitmap").Stored(SaveBitmap, LoadBitmap),
                  Field(&TMRBitmap::filename, "Filename"), Field(&TMRBitmap::rect, "Rect").Always())

TMRBitmap::TMRBitmap(const CRect& place, Kernel::CPtr<const CBitmap> picture, const CString& name)
    : bitmap(std::move(picture)), filename(name), rect(place) {
    TakeReference();
}

void TMRBitmap::TakeReference() {
    // The frame and picture size as recorded. Substitutions are worked out from these and not from
    // the last result, so a row of them does not shrink the picture step by step.
    referenceRect = rect;
    if (bitmap)
        referenceSize = bitmap->Size();
}

bool TMRBitmap::SetProperties(IClassProperty* node) {
    const bool read = RecordKind::SetProperties(node);
    // The constructor's reference does not count for a record that is read from a file, so it is
    // taken again once the fields are in.
    TakeReference();
    return read;
}

void TMRBitmap::SubstituteBitmap(const CLtBitmap* picture) {
    if (!picture)
        return;
    bitmap = MakeFullCopy(*picture);

    // Heights over widths
    const double before = double(referenceSize.cy) / referenceSize.cx,
                 now    = double(picture->Height()) / picture->Width();
    // The new picture is fitted into the recorded frame, keeping any stretch that the frame gave
    // the first one. With a 200 by 100 picture in a 400 by 200 frame, a new one of 100 by 100 has
    // now = 1 against before = 0.5, so the width becomes 400 * 0.5 / 1 = 200.
    CSize size          = referenceRect.Size();
    if (now > before)
        size.cx = ToInt(size.cx * before / now);
    else if (now < before)
        size.cy = ToInt(size.cy * now / before);
    // What the fitting left over is split evenly, so the picture is centred: in that example it
    // starts 100 from the left of the frame.
    rect = CRect(referenceRect.TopLeft() +
                     CSize((referenceRect.Width() - size.cx) / 2, (referenceRect.Height() - size.cy) / 2),
                 size);
}

void TMRBitmap::Play(CRenderContext* context, Paint, Paint, Mapper) const {
    context->DrawBitmap(bitmap.get(), rect, filename);
}

namespace {

// Only of a resource does a render target show and tell the name.
class MissingPicture : public IPictureResource {
public:
    explicit MissingPicture(const CString& name) : name(name) {}

    Kernel::CPtr<const CBitmap> GetBitmap(bool) const override { return nullptr; }
    const TCFileName&           GetFileName() const override { return name; }
    CSize                       GetOriginalSize() const override { return {}; }

private:
    TCFileName name;
};

// Render targets know no key colours. Null: no memory.
Kernel::CPtr<const CBitmap> WithoutKeyed(const CBitmap& picture, const CTransparencyAttributes& keys) {
    const TovixPixels::View source = picture.GetSourceView();
    Kernel::CPtr<CBitmap>   cut;
    // A picture in inks stays in inks, so cutting out the key colour does not convert its other
    // colours.
    if (IsInk(source.layout))
        cut = Kernel::MakePtr<CCMYKBitmap>();
    else
        cut = Kernel::MakePtr<CLtBitmap>(false);
    const auto order = IsInk(source.layout) ? Kernel::ColourOrder::Cmyk : Kernel::ColourOrder::Bgr;
    if (!cut->Create(source.width, source.height, IsInk(source.layout) ? 40 : 32, order,
                     Kernel::BitmapOrigin::Top))
        return nullptr;
    // Keys by colour and by palette index are independent, and both may apply at once.
    SampleOptions options;
    if (keys.IsTransparencyColourBased())
        options.keyColour = keys.GetTransparencyColour();
    if (keys.IsTransparencyIndexBased())
        options.keyIndex = keys.GetTransparencyIndex();
    PictureSampler(source, {}, options).Fill(cut->GetView(), {0, 0, source.width, source.height});
    cut->SetTransparent(true);
    return cut;
}

} // namespace

// A render target colours a picture with the fill that it is given; a render context only recolours.
void TMRBitmap::Play(IRenderTarget* target, Paint colouring, Paint, Mapper, const CGDIBrush* filling,
                     const CGDIPen* stroking) const {
    constexpr auto quality = RenderTargetBitmapQuality::Bilinear;
    if (!bitmap) {
        // Lives only for this one call, on the stack, as the name is all that the target needs
        // from it.
        const MissingPicture missing(filename);
        return target->DrawBitmapResource(&missing, rect, filling, quality);
    }
    Kernel::CPtr<const CGDIBrush> brush(filling);
    // A given colouring takes the place of the brush's own fill. With only a brush, the fill
    // becomes none, so that the brush does not colour the picture, while its transparency and
    // blend mode still count. Without either, the brush goes to the target as it came.
    if (colouring || (filling && !filling->IsNone())) {
        // Cloned because the blend mode is set on it next, and the colouring belongs to the
        // caller.
        const Kernel::CPtr<CFill> fill =
            colouring ? colouring->Clone() : Kernel::CPtr<CFill>(Kernel::MakePtr<CFillNone>());
        if (filling)
            fill->SetBlendMode(filling->GetBlendMode());
        brush = WithPaint(filling ? *filling : CGDIBrush(), fill.get(), nullptr);
    }
    const bool keyed = transparencyAttributes && transparencyAttributes->IsTransparent();
    const auto shown = keyed ? WithoutKeyed(*bitmap, *transparencyAttributes) : nullptr;
    // If there was no memory for the cut copy, the whole picture is drawn with its key colour
    // showing, rather than nothing.
    target->DrawBitmap(shown ? shown.get() : bitmap.get(), rect, brush.get(), stroking, quality);
}

// Defines the fields and both Play methods of an embedded metafile. The render target version has
// an empty body, so such a record draws only on a render context.
#define TOVIX_EMBEDDED_METAFILE_IMPL(Kind, Handle, open)                                                     \
    TOVIX_RECORD_IMPL(                                                                                       \
        Kind, Field<Kind, CRect>(&Kind::bounds, "Bounds").Always(),                                          \
        Field<Kind, CString>(&Kind::filename, "Filename"),                                                   \
        Field<Kind, Handle>(&Kind::handle, "Metafile").Stored(SaveMetafile<Handle>, LoadMetafile<open>))     \
    void Kind::Play(CRenderContext* context, Paint, Paint, Mapper mapper) const {                            \
        PlayEmbedded(*this, context, mapper);                                                                \
    }                                                                                                        \
    void Kind::Play(IRenderTarget*, Paint, Paint, Mapper, const CGDIBrush*, const CGDIPen*) const {}

// The two kinds differ only in their handle and in the function that opens it, and SaveMetafile
// tells the stored type from the handle. A new kind would need its own case there.
TOVIX_EMBEDDED_METAFILE_IMPL(TMRHMETAFILE, HMETAFILE, TovixDC::OpenWmf)
TOVIX_EMBEDDED_METAFILE_IMPL(TMRHENHMETAFILE, HENHMETAFILE, TovixDC::OpenEmf)

} // namespace TovixGDI
