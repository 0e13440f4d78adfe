// The PDF device: pictures

#include "src/pdf/PDFDevice.h"

#include "platform/base/Resources.h"
#include "platform/base/TextIds.h"
#include "platform/base/Verify.h"
#include "platform/codecs/Libraries.h"
#include "platform/pixels/PixelRows.h"
#include "platform/pixels/PixelServices.h"
#include "src/attributes/Pen.h"
#include "src/attributes/Pictures.h"
#include "src/bitmaps/BitmapStripper.h"
#include "src/bitmaps/Copies.h"
#include "src/bitmaps/LtBitmap.h"
#include "src/bitmaps/MonoBitmap.h"
#include "src/fills/pictures/PictureInks.h"
#include "src/print/DrawModeSep.h"
#include "src/rendertarget/BitmapRenderTarget.h"
#include "src/rendertree/output/OutputColours.h"
#include "src/resources/BitmapResource.h"

namespace TovixGDI {
namespace {

using Transparency = CompositeSettings::Transparency;

constexpr double unitsPerInch = 72000;

// Pictures have the process inks, also where a spot colour is black.
class PlateMode : public CDrawModeSepSpot {
public:
    PlateMode(const CColour& spot, const IOverprint& overprint)
        : CDrawModeSepSpot(spot), overprint(overprint) {}

    bool IsBlackSpot() const override { return false; }

    using CDrawModeSepSpot::CanDrawColour;
    bool CanDrawColour(const CColour& colour) const override { return CanDraw(colour, false); }
    bool CanDrawText(const CColour& colour) const override { return CanDraw(colour, true); }

private:
    bool CanDraw(const CColour& colour, bool text) const {
        return IsPlateOf(colour) || !(overprint.GetInksBeneath(colour, text) & IOverprint::Spots);
    }

    const IOverprint& overprint;
};

// A part of its pixels
TovixPixels::View Cut(TovixPixels::View view, const CRect& part) {
    view.alpha  = view.alpha ? view.AlphaRow(part.top) + part.left : nullptr;
    view.bits   = view.Row(part.top) + RowBytes(view.layout, part.left);
    view.width  = part.Width();
    view.height = part.Height();
    return view;
}

// What a plate holds of a picture, for its ink alone
Kernel::CPtr<CBitmap> MakeGreys(const SpotPlate& plate, const CBitmap& picture) {
    const bool alpha = picture.IsTransparent();
    const auto greys =
        Kernel::MakePtr<CMonoBitmap>(plate.ink->Width(), plate.ink->Height(), alpha ? 16 : 8,
                                     alpha ? Kernel::ColourOrder::GreyAlpha : Kernel::ColourOrder::Grey);
    if (!Kernel::CopyPixels(*greys, *plate.ink) || !Kernel::InvertPixels(*greys) ||
        (alpha && !Kernel::CopyAlpha(*greys, picture.GetView())))
        return nullptr;
    return greys;
}

// What was drawn for a page that is a plate. In inks it has the same on all four channels.
Kernel::CPtr<CBitmap> MakeGreysOfPlate(const CBitmap& drawn) {
    if (!drawn.IsCMYK())
        return MakeGreyCopy(drawn);
    const auto greys = MakePlate(CDrawModeSepCMYK(), drawn);
    return greys && greys->IsTransparent() ? MakeGreyCopy(*greys) : greys;
}

T2DDblSize GetInches(const CRect& rect, const T2DLtGeneral& transform) {
    const T2DLtScale scale = transform.GetScale();
    return {std::abs(rect.Width() * scale.GetX()) / unitsPerInch,
            std::abs(rect.Height() * scale.GetY()) / unitsPerInch};
}

// From the square that PDF draws an image in, whose top row lies at y = 1
T2DLtGeneral FromUnitSquare(const CRect& rect) {
    return {double(rect.right) - rect.left,
            0,
            double(rect.left),
            0,
            double(rect.top) - rect.bottom,
            double(rect.bottom)};
}

TovixPDF::ImageOptions ToOptions(const PDFImageSettings& settings) {
    TC_VERIFY(settings.compression >= PDFImageSettings::Zip &&
              settings.compression <= PDFImageSettings::Ccitt);
    return {settings.compression == PDFImageSettings::Jpeg    ? TovixPDF::ImageOptions::Jpeg
            : settings.compression == PDFImageSettings::Ccitt ? TovixPDF::ImageOptions::Fax
                                                              : TovixPDF::ImageOptions::Zip,
            101 - std::clamp(settings.quality, 1, 100)}; // the settings count how much may be lost
}

// The file that the bitmap was decoded from, where that shows just the same; else null
Kernel::CPtr<Kernel::RefRawData> GetOriginal(const CBitmap& bitmap, const IPictureResource* picture,
                                             bool pdfX) {
    const auto* const resource = dynamic_cast<const BitmapResource*>(picture);
    const GUID&       format   = bitmap.GetContainerFormat();
    ImageInfo         info;
    const bool        usable = resource && resource->HasOriginal() && !bitmap.IsTransparent() &&
                        (format == TovixIMG::LibPNG::GetCodec().GetFormat().id ||
                         (format == TovixIMG::LibJPEG::GetCodec().GetFormat().id && !pdfX)) &&
                        !resource->IsNormalized() && !resource->HasICCProfile() &&
                        resource->ShowsFileUnchanged() && resource->GetBitmap(true) == &bitmap &&
                        resource->GetImageInfo(info) && info.bitsPerPixel == bitmap.GetBitsPerPixel() &&
                        info.bitsPerChannel == Describe(bitmap.GetView().layout).bitsPerChannel;
    return usable ? resource->GetResourceData() : nullptr;
}

// Key colours and planes become alpha in the pixel, which the stripper reads.
Kernel::CPtr<const CBitmap> WithAlphaInPixels(const CBitmap& bitmap) {
    const TovixIMG::Picture picture = TovixIMG::PictureOf(bitmap);
    if (Describe(picture.view.layout).alpha || IsInk(picture.view.layout))
        return ShareOrCopy(bitmap);
    const auto copy = Kernel::MakePtr<CLtBitmap>();
    if (!copy->CreateNoFill(bitmap.Width(), bitmap.Height(), 32, Kernel::ColourOrder::Bgr,
                            Kernel::BitmapOrigin::Top))
        return nullptr;
    const TovixPixels::View to = copy->GetView();
    TovixPixels::ColourPass<TovixPixels::Colour32>(
        to, picture.view, CommonArea(to, picture.view),
        [&](TovixPixels::Colour32* colours, int count, int, int) {
        for (TovixPixels::Colour32& colour : std::span(colours, count))
            colour = picture.keyColour == (colour & 0xFFFFFF) ? *picture.keyColour : colour;
        },
        TovixPixels::ReadAsSeen<TovixPixels::Colour32>);
    copy->SetTransparent(true);
    return copy;
}

// Null when there is no memory
Kernel::CPtr<CBitmap> DrawSmaller(const CBitmap& bitmap, CSize size) {
    BitmapRenderTarget target;
    target.SetBackdropMode(EBackdropMode::Copy);
    if (!TC_VERIFY(target.Create(
                       size, bitmap.IsCMYK() ? BitmapRenderPixelFormat::Cmyka : BitmapRenderPixelFormat::Rgba,
                       BitmapRenderBlendFormat::Alpha) == BitmapRenderTarget::Success))
        return nullptr;
    const CRect whole({}, bitmap.Size());
    target.SetViewTransform(T2DLtGeneral(CRect({}, size), whole));
    target.DrawBitmap(&bitmap, whole, CGDIBrush::GetNull(), CGDIPen::GetNull(),
                      RenderTargetBitmapQuality::Lanczos);
    return target.Detach(nullptr);
}

// A grey picture in those inks that its blend mode needs: see InkGrey
Kernel::CPtr<CBitmap> MakeNeutralCopy(const CBitmap& grey, Fill::BlendMode mode) {
    const auto     copy = MakeBlackInkCopy(grey);
    const GreyInks inks = GetInksOfGreyPicture(mode, BurntPaper::TurnsBlack);
    if (copy)
        TovixPixels::ChangeStored(*copy, nullptr, [&](uint64_t pixel) {
            return pixel >> 32 << 32 | inks[255 - BYTE(pixel >> 24)];
        });
    return copy;
}

} // namespace

// A picture on its way
struct CPDFDevice::Image {
    T2DLtGeneral                 place; // from the unit square to the device
    TovixPDF::ImageOptions       options;
    const IPictureResource*      resource;
    std::vector<TovixPDF::Plate> plates{};
};

DeviceBitmapAction::Type CPDFDevice::GetBitmapAction(const CBitmap*   bitmap, const CRect&,
                                                     const CGDIBrush* given) const {
    using namespace DeviceBitmapAction;
    const CompositeSettings& settings = GetSettingsInForce();
    const CGDIBrush&         paint    = given ? *given : *CGDIBrush::GetNull();
    const CFill&             fill     = *paint.GetFill();
    if (!bitmap || !IsSupportedBlendMode(fill.GetBlendMode()) || paint.HasEdge() ||
        GetTransparencyAction(*paint.GetTransparency()) & DevicePenBrushAction::Raster ||
        (fill.IsNone() ? fill.GetShade() != 0 : !fill.IsSolid() || fill.HasAlphaChannel()))
        return Raster;
    if (const BT_Type alpha = GetTransparencyType(bitmap);
        alpha != BT_None && settings.GetTransparency() != Transparency::Alpha &&
        (alpha == BT_Graded || settings.GetTransparency() != Transparency::Mask))
        return Raster;
    if (fill.IsSolid()) // a spot colour's greys, whatever it was
        return CanRecolourBitmap(bitmap, fill.GetLastColour()) ? Native : Recolour;
    const bool otherInks = settings.colourSpace == CompositeSettings::ColourSpace::Spot && bitmap->IsCMYK() &&
                           !Kernel::IsKOnly(*bitmap);
    const bool fits = FitsColourSpace(*bitmap, settings.colourSpace) && !otherInks &&
                      GetDrawMode() == GetModeForColourSpace(settings.colourSpace);
    return fits && !NeedsProfile(*bitmap, settings.colourSpace, GetColourTransform()) ? Native : Convert;
}

bool CPDFDevice::CanRecolourBitmap(const CBitmap* bitmap, const CColour* colour) const {
    return KeepsSpotColours() && (colour ? colour->IsSpotColour() : bitmap && bitmap->IsMono());
}

void CPDFDevice::CheckBitmapWarnings(const CBitmap* bitmap, const CString& name, const CRect& rect,
                                     const T2DLtGeneral& transform) {
    const T2DDblSize inches = GetInches(rect, transform);
    if (!bitmap || name.empty() || inches.cx == 0 || inches.cy == 0)
        return;
    const int least = GetSettings().imageResWarning;
    if (const int dpi = RoundHalfUp(std::min(bitmap->Width() / inches.cx, bitmap->Height() / inches.cy));
        dpi < least)
        OutputWarning(
            Format(LoadLocalisedString(TextId::CoarsePicture), TCFileName(name).GetTitle(), dpi, least));
}

CSize CPDFDevice::ResampleSize(const CBitmap* bitmap, const CRect& rect, const T2DLtGeneral& transform,
                               const PDFImageSettings* settings) const {
    const CSize own = bitmap ? bitmap->Size() : CSize();
    if (!settings || !settings->downsample || settings->resolution < 1)
        return own;
    const auto pixels = [&](double inches) {
        return std::max(ToInt(std::ceil(inches * settings->resolution - 1e-9)), 1);
    };
    const T2DDblSize inches = GetInches(rect, transform);
    const CSize      wanted(pixels(inches.cx), pixels(inches.cy));
    return wanted.cx <= own.cx && wanted.cy <= own.cy ? wanted : own;
}

Kernel::CPtr<CBitmap> CPDFDevice::ResizeBitmap(const CBitmap& bitmap, CSize size) const {
    if (size == bitmap.Size())
        return nullptr;
    Kernel::CPtr<CBitmap> resized;
    if (bitmap.IsMono() && (!bitmap.IsTransparent() || bitmap.GetBitsPerPixel() > 8))
        resized = bitmap.CreateResizedClone(size.cx, size.cy, ResampleOption::Smooth);
    else
        resized = DrawSmaller(bitmap, size);
    if (!resized)
        return nullptr;
    resized->SetTransparent(bitmap.IsTransparent());

    // Strips would show the faint pixels around the picture as opaque ones.
    const uint64_t alpha = TovixPixels::GetStoredRows(resized->GetView().layout).alpha;
    if (bitmap.IsTransparent() && GetSettingsInForce().GetTransparency() == Transparency::Strip)
        TovixPixels::ChangeStored(*resized, nullptr, [=](uint64_t pixel) {
            return (pixel & alpha) > alpha / 2 ? pixel | alpha : pixel & ~alpha;
        });
    return resized;
}

TovixPDF::ImageOptions::Mask CPDFDevice::GetMaskOfPictures() const {
    const Transparency method = GetSettingsInForce().GetTransparency();
    return method == Transparency::Alpha  ? TovixPDF::ImageOptions::Fitting
           : method == Transparency::Mask ? TovixPDF::ImageOptions::OneBit
                                          : TovixPDF::ImageOptions::NoMask;
}

// Of a picture that is made smaller
TovixIMG::Picture CPDFDevice::GetOutline(const CBitmap& whole) const {
    const bool keeps = whole.IsTransparent() && GetSettingsInForce().GetTransparency() == Transparency::Mask;
    return keeps ? TovixIMG::PictureOf(whole) : TovixIMG::Picture();
}

// Black and white becomes greys, which often take more bytes though they are fewer. Strips have no greys that
// fade, and so lose thin strokes.
bool CPDFDevice::IsWorthResizing(const CBitmap& bitmap, const CBitmap& resized, const CGDIBrush& paint,
                                 const PDFImageSettings& settings) {
    if (&settings != &GetSettingsInForce().images[PDFSettings::Mono])
        return true;
    if (bitmap.IsTransparent() && GetSettingsInForce().GetTransparency() == Transparency::Strip)
        return false;
    TovixPDF::ImageOptions options = ToOptions(settings);
    options.mask                   = GetMaskOfPictures();
    options.outline                = GetOutline(bitmap);
    if (paint.GetFill()->IsSolid())
        options.spot = MakeSpotColour(paint.GetFill()->GetLastColour());
    return GetDocument().IsSmaller(TovixIMG::PictureOf(resized), TovixIMG::PictureOf(bitmap), options);
}

bool CPDFDevice::DrawBitmap(const CBitmap* bitmap, const CRect& rect, const T2DLtGeneral& transform,
                            const CColour* recolour, const IPictureResource* resource) {
    if (!recolour)
        return DrawBitmap(bitmap, rect, transform, CGDIBrush::GetNull(), resource);
    const CGDIBrush ink(recolour, 255);
    return DrawBitmap(bitmap, rect, transform, &ink, resource);
}

bool CPDFDevice::DrawBitmap(const CBitmap* given, const CRect& rect, const T2DLtGeneral& transform,
                            const CGDIBrush* paint, const IPictureResource* resource) {
    if (!given || given->GetView().IsEmpty())
        return false;
    if (IsPlate(GetDrawMode()) && !given->IsMono() && !given->IsGrayscalePalette()) {
        const auto greys = MakeGreysOfPlate(*given);
        return greys && DrawBitmap(greys.get(), rect, transform, paint, nullptr);
    }
    paint           = paint ? paint : CGDIBrush::GetNull();
    const auto mode = paint->GetBlendMode() == Fill::Normal ? pictureMode : paint->GetBlendMode();
    if (IsCMYK() && !IsPlate(GetDrawMode()) && paint->IsNone() && IsGreyPicture(given->GetView()) &&
        GetGreyRule(mode, 255, BurntPaper::TurnsBlack) != GreyRule::BlackInk) {
        const auto inks = MakeNeutralCopy(*given, mode);
        return inks && DrawBitmap(inks.get(), rect, transform, paint, nullptr);
    }
    const PDFImageSettings* const settings = GetPDFImageSettings(given);
    auto resized = ResizeBitmap(*given, ResampleSize(given, rect, transform, settings));
    if (resized && !IsWorthResizing(*given, *resized, *paint, *settings))
        resized = nullptr;
    const CBitmap& bitmap = resized ? *resized : *given;
    Image          image{FromUnitSquare(rect) + transform, ToOptions(*settings), resource};
    if (resized)
        image.options.outline = GetOutline(*given);

    StartPaint(paint->GetBlendMode());
    if (const CFill& even = *paint->GetTransparency(); even.IsSolid())
        GetContent().GetEffects().fillOpacity = BYTE(even.GetLastColour()->GetIntensity());
    if (paint->GetFill()->IsSolid())
        return DrawRecolouredBitmap(bitmap, image, paint->GetFill()->GetLastColour());
    return DrawMadeBitmap(bitmap, image, rect, transform);
}

bool CPDFDevice::DrawMadeBitmap(const CBitmap& bitmap, const Image& image, const CRect& rect,
                                const T2DLtGeneral& transform) {
    return GetSettingsInForce().GetTransparency() == Transparency::Strip && bitmap.IsTransparent() &&
                   !transform.IsRotateOrShear()
               ? DrawStrippedBitmap(bitmap, image, transform.ApplyTo(rect, false))
               : DrawPlainBitmap(bitmap, image);
}

bool CPDFDevice::SetPictureBlendMode(Fill::BlendMode mode) {
    const bool known = IsSupportedBlendMode(mode);
    pictureMode      = known ? mode : Fill::Normal;
    return known;
}

// For a picture, which has a mode of its own or that of the shape that it stands for
void CPDFDevice::StartPaint(Fill::BlendMode own) {
    GetContent().GetEffects() = {};
    ApplyBlendMode(own == Fill::Normal ? pictureMode : own);
}

size_t CPDFDevice::GetMostPlates() const { return document ? document->GetMostPlates() : 0; }

std::unique_ptr<CDrawMode> CPDFDevice::MakePlateMode(const CColour& spot) const {
    return std::make_unique<PlateMode>(spot, *this);
}

std::vector<TovixPDF::Plate> CPDFDevice::ToPlates(const PlatedPicture& picture) {
    std::vector<TovixPDF::Plate> plates;
    for (const SpotPlate& plate : picture.plates)
        plates.push_back(
            {MakeSpotColour(plate.spot.get()), GetLook(*plate.spot, true), plate.ink->GetView()});
    return plates;
}

bool CPDFDevice::DrawPicture(const PlatedPicture& given, const CRect& rect, const T2DLtGeneral& transform) {
    PlatedPicture picture = given;
    const CSize   size =
        ResampleSize(given.bitmap.get(), rect, transform, GetPDFImageSettings(given.bitmap.get()));
    const auto resize = [&](Kernel::CPtr<CBitmap>& bitmap) {
        if (size != bitmap->Size())
            bitmap = ResizeBitmap(*bitmap, size);
        return bitmap != nullptr;
    };
    if (!resize(picture.bitmap) || !std::ranges::all_of(picture.plates, resize, &SpotPlate::ink))
        return false;

    const CBitmap&     bitmap = *picture.bitmap;
    const T2DLtGeneral place  = FromUnitSquare(rect) + transform;
    const auto outline = size != given.bitmap->Size() ? GetOutline(*given.bitmap) : TovixIMG::Picture();
    const auto draw    = [&](const CBitmap& drawn, const Image& image) {
        return DrawMadeBitmap(drawn, image, rect, transform);
    };
    const auto drawInk = [&](const SpotPlate& plate) {
        const auto greys = MakeGreys(plate, bitmap);
        return greys &&
               draw(*greys, {place, {.spot = MakeSpotColour(plate.spot.get()), .outline = outline}, nullptr});
    };
    StartPaint();
    if (const SpotPlate* const alone = picture.FindOnlyInk())
        return drawInk(*alone);

    // The plates that no picture can name take what is registered from beneath it.
    const auto everywhere = std::ranges::find_if(
        picture.plates, [](const SpotPlate& plate) { return plate.spot->IsRegistration(); });
    if (everywhere != picture.plates.end()) {
        const SpotPlate registered = std::move(*everywhere);
        picture.plates.erase(everywhere);
        if (GetTransparencyType(&bitmap) == BT_Graded) // through which it would show
            WarnOfSpot(registered.spot.get());
        else if (!drawInk(registered))
            return false;
        else
            GetContent().GetEffects().overprint = true;
    }
    return draw(bitmap, {place, {.outline = outline}, nullptr, ToPlates(picture)});
}

bool CPDFDevice::DrawOver(const PlatedPicture& picture, const CRect& rect, const T2DLtGeneral& transform) {
    return std::ranges::all_of(picture.over, [&](const SpotPlate& plate) {
        const PDFImageSettings* const settings = GetPDFImageSettings(plate.ink.get());
        const auto                    resized =
            ResizeBitmap(*plate.ink, ResampleSize(plate.ink.get(), rect, transform, settings));
        const Image image{FromUnitSquare(rect) + transform,
                          {.spot    = MakeSpotColour(plate.spot.get()),
                           .outline = resized ? GetOutline(*plate.ink) : TovixIMG::Picture()},
                          nullptr};
        StartPaint();
        GetContent().GetEffects().overprint = true;
        return DrawMadeBitmap(resized ? *resized : *plate.ink, image, rect, transform);
    });
}

bool CPDFDevice::DrawRecolouredBitmap(const CBitmap& bitmap, Image image, const CColour* colour) {
    const Kernel::CPtr<CBitmap> grey = bitmap.IsMono() ? nullptr : MakeGreyCopy(bitmap);
    if (!Check(grey || bitmap.IsMono(), TextId::PictureFailed))
        return false;
    GetContent().GetEffects().overprint = WantOverprint(colour, false);
    image.options.spot                  = MakeSpotColour(colour);
    if (colour)
        image.options.spotStrength = (100 - std::clamp<int>(colour->GetTint(), 0, 100)) / 100.0;
    return DrawPlainBitmap(grey ? *grey : bitmap, image);
}

bool CPDFDevice::DrawStrippedBitmap(const CBitmap& bitmap, Image image, const CRect& onDevice) {
    const int64_t height = std::abs(int64_t(onDevice.Height())), inch = int64_t(unitsPerInch);
    if (height == 0)
        return true;
    const int     stripSize = GetSettingsInForce().maskStripSize;
    const int64_t rows =
        stripSize > 0 ? bitmap.Height() * inch / height / std::max<int64_t>(inch / stripSize, 1) : 1;

    CBitmapStripper stripper;
    stripper.SetStripSize(int(std::clamp<int64_t>(rows, 1, std::max(bitmap.Width(), bitmap.Height()))));
    stripper.SetTransparencyThreshold(1);
    Kernel::CRectList strips;
    const auto        source = WithAlphaInPixels(bitmap);
    if (!source || !stripper.GetStrips(strips, source))
        return false;

    const T2DLtGeneral      fromPixels = FromUnitSquare(CRect({}, bitmap.Size())).GetInverse() + image.place;
    const TovixPixels::View whole      = source->GetView();
    const auto              plates     = image.plates;
    return std::ranges::all_of(strips, [&](const CRect& strip) {
        image.place = FromUnitSquare(strip) + fromPixels;
        for (size_t i = 0; i < plates.size(); ++i)
            image.plates[i].ink = Cut(plates[i].ink, strip);
        return PlaceImage({Cut(whole, strip)}, image);
    });
}

bool CPDFDevice::DrawPlainBitmap(const CBitmap& bitmap, Image image) {
    const Transparency method  = GetSettingsInForce().GetTransparency();
    const bool         masks   = method == Transparency::Alpha || method == Transparency::Mask;
    const int          opacity = masks ? GetFlatOpacity(&bitmap) : -1;
    if (opacity == 0)
        return true;
    if (opacity == 255 || (opacity > 0 && method == Transparency::Alpha))
        GetContent().GetEffects().fillOpacity =
            BYTE(MulDiv(GetContent().GetEffects().fillOpacity, opacity, 255));
    else if (masks && bitmap.IsTransparent())
        image.options.mask = method == Transparency::Alpha && GetTransparencyType(&bitmap) == BT_Graded
                                 ? TovixPDF::ImageOptions::Soft
                                 : TovixPDF::ImageOptions::OneBit;

    // Finer ones keep their pixels for the press: no squares can be seen there.
    constexpr double coarse = 100; // pixels an inch
    const T2DLtScale extent = image.place.GetScale();
    const double     perUnit =
        std::min(bitmap.Width() / std::abs(extent.GetX()), bitmap.Height() / std::abs(extent.GetY()));
    image.options.smooth = smoothPictures && perUnit * unitsPerInch < coarse;

    const auto original = GetOriginal(bitmap, image.resource, GetSettingsInForce().IsPDFX());
    if (original)
        image.options.original = {original->GetData(), original->GetSize()};
    return PlaceImage(TovixIMG::PictureOf(bitmap), image);
}

// The number of colours chooses a picture's settings, and is not known before it is made.
int CPDFDevice::GetMostDpi() const {
    const CompositeSettings& settings = GetSettingsInForce();
    const PDFImageSettings&  greys    = settings.images[PDFSettings::Grey];
    const bool               onlyGrey = settings.colourSpace == CompositeSettings::ColourSpace::Grayscale;
    const PDFImageSettings&  colours  = onlyGrey ? greys : settings.images[PDFSettings::Colour];
    return greys.downsample && colours.downsample ? std::max(greys.resolution, colours.resolution) : 0;
}

class CPDFDevice::PictureInBands : public BandedPicture {
public:
    PictureInBands(CPDFDevice& device, CSize size, const CRect& rect)
        : device(device), size(size), rect(rect), place(FromUnitSquare(rect)) {}

    bool Add(const PlatedPicture& picture) override {
        const CBitmap&           band     = *picture.bitmap;
        const CompositeSettings& settings = device.GetSettingsInForce();
        const bool               ofOneInk = !picture.plates.empty() && !band.IsCMYK();
        const bool               ofPlate  = IsPlate(device.GetDrawMode());
        const bool               grey =
            ofOneInk || ofPlate ||
            (settings.colourSpace == CompositeSettings::ColourSpace::Grayscale && !band.IsMono());
        const Kernel::CPtr<const CBitmap> greys = ofOneInk  ? MakeGreys(picture.plates[0], band)
                                                  : ofPlate ? MakeGreysOfPlate(band)
                                                  : grey    ? MakeGreyCopy(band)
                                                            : nullptr;
        if (grey && !greys)
            return false;
        if (!image) {
            TovixPDF::ImageOptions options = ToOptions(settings.images[0]); // as for many colours
            options.mask = !band.IsTransparent() || settings.GetTransparency() == Transparency::None
                               ? TovixPDF::ImageOptions::NoMask
                           : settings.GetTransparency() == Transparency::Alpha
                               ? TovixPDF::ImageOptions::Soft
                               : TovixPDF::ImageOptions::OneBit;
            if (ofOneInk)
                options.spot = device.MakeSpotColour(picture.plates[0].spot.get());
            image = Start(options);
        }
        image->Add(TovixIMG::PictureOf(greys ? *greys : band),
                   ofOneInk ? std::vector<TovixPDF::Plate>() : device.ToPlates(picture));
        for (const SpotPlate& plate : picture.over)
            AddAbove(plate);
        rows += band.Height();
        return true;
    }

    bool Place() override {
        device.StartPaint();
        device.GetContent().Draw(image->Finish(), place + device.GetLtToPdf());
        for (auto& [ink, picture] : above) {
            LeaveClear(picture, size.cy);
            device.StartPaint();
            device.GetContent().GetEffects().overprint = true;
            device.GetContent().Draw(picture.image->Finish(), place + device.GetLtToPdf());
        }
        return true;
    }

private:
    // The colours are downsampled as the settings say. A mask of one bit keeps its pixels, for small letters.
    std::unique_ptr<TovixPDF::BandedImage> Start(TovixPDF::ImageOptions options, bool waits = false) const {
        const int        most   = device.GetMostDpi();
        const T2DDblSize inches = GetInches(rect, {});
        if (options.mask == TovixPDF::ImageOptions::OneBit && most > 0)
            options.reduction =
                std::max(int(std::min(size.cx / inches.cx, size.cy / inches.cy) / most + 0.01), 1);
        return device.GetDocument().StartImage(size, options, waits);
    }

    struct InkAbove {
        std::unique_ptr<TovixPDF::BandedImage> image;
        int                                    rows = 0;
    };

    // In the order of PlatedPicture::over, of which a band may lack some
    void AddAbove(const SpotPlate& plate) {
        TovixPDF::ImageOptions options = ToOptions(device.GetSettingsInForce().images[0]);
        options.mask                   = device.GetSettingsInForce().GetTransparency() == Transparency::Alpha
                                             ? TovixPDF::ImageOptions::Soft
                                             : TovixPDF::ImageOptions::OneBit;
        options.spot                   = device.MakeSpotColour(plate.spot.get());
        const DWORD place              = plate.spot->IsSpotColour() ? 0 : ~plate.spot->GetKYMC();
        InkAbove&   ink                = above[{place, options.spot}];
        if (!ink.image)
            ink.image = Start(options, true);
        LeaveClear(ink, rows);
        ink.image->Add(TovixIMG::PictureOf(*plate.ink));
        ink.rows += plate.ink->Height();
    }

    void LeaveClear(InkAbove& ink, int end) const {
        constexpr int mostRows = 256;
        for (int count; ink.rows < end; ink.rows += count) {
            count = std::min(end - ink.rows, mostRows);
            const auto clear =
                Kernel::MakePtr<CMonoBitmap>(size.cx, count, 16, Kernel::ColourOrder::GreyAlpha);
            clear->SetTransparent(true);
            ink.image->Add(TovixIMG::PictureOf(*clear));
        }
    }

    CPDFDevice&                            device;
    const CSize                            size;
    const CRect                            rect;
    const T2DLtGeneral                     place;
    std::unique_ptr<TovixPDF::BandedImage> image;
    int                                    rows = 0;

    std::map<std::pair<DWORD, TovixPDF::Ref>, InkAbove> above;
};

std::unique_ptr<BandedPicture> CPDFDevice::StartPicture(CSize size, const CRect& rect) {
    constexpr int longestSide = 65'535; // beyond it some readers show nothing
    if (std::max(size.cx, size.cy) > longestSide ||
        GetSettingsInForce().GetTransparency() == Transparency::Strip) // which are pictures of their own
        return nullptr;
    return std::make_unique<PictureInBands>(*this, size, rect);
}

bool CPDFDevice::PlaceImage(const TovixIMG::Picture& picture, const Image& image) {
    const std::optional<TovixPDF::Picture> written =
        GetDocument().AddImage(picture, image.options, image.plates);
    if (written)
        GetContent().Draw(*written, image.place + GetLtToPdf());
    return written.has_value();
}

} // namespace TovixGDI
