/*
 * Edits how a filter is to write a bitmap, on a copy of the caller's settings that goes back only
 * when the user confirms. DoModal fills the values from the filter's capabilities and that copy,
 * lets the host show the model and call its operations, and then folds the values in again. Width,
 * height and resolution hang together through inchesWide and aspect, which stay fixed after the
 * start, so a change to one recalculates the others. A new colour format refreshes palette,
 * options, memory text and profile in that order, because the later steps read what the earlier
 * ones settle.
 */
#include "src/filters/RasterExportDialog.h"

#include "platform/base/Numbers.h"
#include "platform/base/Text.h"
#include "platform/base/TextIds.h"
#include "platform/base/Verify.h"
#include "platform/pixels/FormatKinds.h"
#include "src/colour/ColourManager.h"
#include "src/colour/ColourProfile.h"
#include "src/filters/FilterManager.h"
#include "src/filters/FormatIds.h"

#include <algorithm>

namespace TovixGDI {

namespace Formats = Kernel::SupportedFormat;

namespace {

// Indexed by ColourFormat, so the order must follow that enum. An entry with two formats leaves
// the choice to GetChosen, which takes it from the palette or from transparent.
constexpr Formats::Type masks[] = {Formats::Pal1,  Formats::Pal4,  Formats::Grey8 | Formats::Pal8,
                                   Formats::Bgr24, Formats::Bgr32, Formats::Cmyk32 | Formats::Cmyka40};

constexpr int inches = 1, mostResolution = 3000, greyOnly = int(PaletteType::GreyOnly);

// NoFormat is -1, which becomes a huge size_t and so gives None, like an index past the end.
Formats::Type MaskOf(int index) { return size_t(index) < std::size(masks) ? masks[index] : Formats::None; }

// At least one pixel: 0.3 gives 1, not 0.
int     ToSide(double pixels) { return std::max(RoundHalfUp(pixels), 1); }
CString ToText(int number) { return Format(u"%d", number); }

// The first in the text, but none below 0
std::optional<int> FindNumber(const CString& text) {
    const size_t at = text.find_first_of(u"0123456789");
    if (at == text.npos)
        return {};
    const int number = TCParseStringList(text.substr(at)).GetNextLong();
    // The number is read from its first digit on, so a minus has to be looked for here: "-20"
    // gives 0, but "- 20" gives 20.
    return at > 0 && text[at - 1] == '-' ? 0 : number < 0 ? INT32_MAX : number; // too large to be read
}

} // namespace

CRasterExportDialog::CRasterExportDialog(Filter* given, tagExportInfo* edited, CGDIResourceManager* document)
    : filter(given), target(edited), resources(document) {
    // Without a manager the filter stays null, and DoModal then answers IDCANCEL.
    if (const FilterManager* const manager = FilterManager::GetInstance(); !filter && manager)
        filter = manager->GetActvExportFilter();
}

int CRasterExportDialog::DoModal() {
    if (!filter || !target)
        return IDCANCEL;
    OnInitDialog();
    // No answer from the host counts as Cancel. The target is still untouched then, since OnOK
    // alone writes to it.
    if (!RunDialog(this, IDD).value_or(false))
        return IDCANCEL;
    OnOK();
    return IDOK;
}

void CRasterExportDialog::OnInitDialog() {
    const auto either = [](CString own, unsigned usual) {
        return own.empty() ? LoadLocalisedString(usual) : own;
    };
    title            = either(filter->GetExportDialogTitle(), TextId::ExportTitle);
    compressionLabel = either(filter->GetCompressionDescription(), TextId::ExportCompression);

    caps     = filter->GetExportCaps();
    settings = *target;
    if (filter->GetGuid() == FormatId::FaxG4) { // ink and paper, whatever its TIFF filter can write
        caps.opaqueFormats      = Formats::Pal1;
        caps.transparentFormats = Formats::None;
    }
    // Has to follow the narrowing for fax, so that the settings are checked against the reduced
    // capabilities.
    settings.Validate(caps);
    colourFormat = NoFormat;
    // Runs downwards, so if the pixel format meets several masks, the lowest index wins. If it
    // meets none, colourFormat stays NoFormat.
    for (int index = FormatCount; index-- > 0;) {
        enabled.colourFormat[index] = masks[index] & caps.AllSupportedFormats();
        if (settings.pixelFormat & masks[index])
            colourFormat = index;
    }

    resolution         = std::clamp(settings.resolution, 1, mostResolution);
    resolutionText     = ToText(resolution);
    // A side without length counts as one pixel at this resolution, which keeps zero out of
    // inchesWide and aspect, by which other methods divide.
    const auto measure = [&](const TCUnit& side) {
        const double length = side.Get(inches, resolution);
        return length > 0 ? length : 1.0 / resolution;
    };
    // A picture of 4 by 2 inches at 150 gives an aspect of 2 and 600 x 300 pixels.
    inchesWide = measure(settings.width);
    aspect     = inchesWide / measure(settings.height);
    width      = ToSide(inchesWide * resolution);
    height     = ToSide(measure(settings.height) * resolution);

    CString types;
    filter->GetCompressionTypes(types);
    compressionTypes    = Tokenize(types, u",");
    enabled.compression = !compressionTypes.empty();
    compressionIndex    = settings.GetCompressionIndex();
    // An index outside the list, -1 included, shows the bare compression value instead.
    compressionText = size_t(compressionIndex) < compressionTypes.size() ? compressionTypes[compressionIndex]
                                                                         : ToText(settings.compression);

    // The cast turns negative values into large ones, so a single comparison rejects both ends and
    // falls back to 0.
    paletteIndex = unsigned(settings.palette) <= greyOnly ? int(settings.palette) : 0;
    ditherIndex =
        unsigned(settings.dither) <= unsigned(DitherMode::FloydSteinberg) ? int(settings.dither) : 0;
    interlace   = caps.interlace && settings.interlace;
    transparent = settings.transparent;
    // Starts off, so the call below also leaves settings.profile null until the user asks for a
    // profile.
    iccProfile  = false;
    OnColourFormat();
}

// What the filter writes of the chosen colour format
CRasterExportDialog::Format CRasterExportDialog::GetOffered() const {
    return MaskOf(colourFormat) & caps.AllSupportedFormats();
}

CRasterExportDialog::Format CRasterExportDialog::GetChosen() const {
    // Both answers have the same button; only the fourth palette turns it into Grey8.
    if (colourFormat == Bits8)
        return paletteIndex == greyOnly ? Formats::Grey8 : Formats::Pal8;
    if (colourFormat == Cmyk)
        return transparent ? Formats::Cmyka40 : Formats::Cmyk32;
    return MaskOf(colourFormat);
}

void CRasterExportDialog::OnColourFormat() {
    UpdatePaletteControls();
    UpdateOptionControls();
    UpdateMemoryText();
    ApplyProfile();
}

void CRasterExportDialog::OnPalette() { UpdateOptionControls(); }

void CRasterExportDialog::UpdatePaletteControls() {
    const bool isGrey = Kernel::IsMONO(GetOffered());
    enabled.dither = enabled.palette = Kernel::HasPalette(GetOffered());
    enabled.greyOnly                 = isGrey && enabled.palette;
    // Where grey is offered without a palette, greyOnly is the one choice left. Where no grey is
    // offered, greyOnly has to go, or GetChosen would return a Grey8 that the filter lacks.
    if (isGrey && !enabled.palette)
        paletteIndex = greyOnly;
    else if (!isGrey && paletteIndex == greyOnly)
        paletteIndex = int(PaletteType::Grey);
}

void CRasterExportDialog::UpdateOptionControls() {
    const bool mayBeTransparent = GetOffered() & caps.transparentFormats;
    // The user may choose only if the offered formats include both opaque and transparent ones.
    // Otherwise the value is forced to the one that is possible, and GetChosen relies on that for
    // CMYK.
    enabled.transparent         = mayBeTransparent && GetOffered() & caps.opaqueFormats;
    if (!enabled.transparent)
        transparent = mayBeTransparent;
    enabled.interlace  = caps.interlace;
    enabled.iccProfile = caps.profile && GetWorkingProfile();
    // A tick can only be lost here, for example on a change to CMYK when there is no working CMYK
    // profile.
    iccProfile         = iccProfile && enabled.iccProfile;
}

// The bitmap that the host draws into, and the one that is written
void CRasterExportDialog::UpdateMemoryText() {
    constexpr double kilo = 1024, mega = kilo * kilo, large = 200 * mega;
    const auto       bytes = [&](int depth) {
        return double(Kernel::CBaseBitmap::GetBytesNeeded(std::max(width, 1), std::max(height, 1), depth, 4));
    };
    // Added up as doubles, so that the sum cannot wrap before it is capped. 1000 x 1000 pixels at
    // 24 bits need 4,000,000 bytes for the host and 3,000,000 for the file's bitmap, shown as 6.7
    // MB.
    const double total = std::min<double>(bytes(GetChosen() == Formats::Cmyka40 ? 40 : 32) +
                                              bytes(Kernel::BitsPerPixel(GetChosen())),
                                          UINT32_MAX);
    memoryText         = total < kilo   ? ::Format(u"%u B", unsigned(total))
                         : total < mega ? ::Format(u"%.1f KB", total / kilo)
                                        : ::Format(u"%.1f MB", total / mega);
    if (total >= large)
        memoryText += LoadLocalisedString(TextId::Large);
}

void CRasterExportDialog::OnWidthTyped() {
    height = ToSide(width / aspect);
    FollowWidth();
}

void CRasterExportDialog::OnHeightTyped() {
    width = ToSide(height * aspect);
    FollowWidth();
}

void CRasterExportDialog::FollowWidth() {
    // The typed width stays although the resolution is rounded: with 4 inches, 601 pixels give
    // 150, and the width remains 601.
    resolution = RoundHalfUp(width / inchesWide);
    // Out of range, the resolution is clamped and the pixels follow it instead: 20000 pixels over
    // 4 inches would need 5000, so the width becomes 12000 at 3000.
    if (resolution < 1 || resolution > mostResolution)
        return FollowResolution(resolution);
    resolutionText = ToText(resolution);
    UpdateMemoryText();
}

void CRasterExportDialog::FollowResolution(int wanted) {
    resolution     = std::clamp(wanted, 1, mostResolution);
    resolutionText = ToText(resolution);
    width          = ToSide(inchesWide * resolution);
    // Taken from the rounded width rather than from inches, as in OnWidthTyped, so both ways give
    // the same height for the same width.
    height         = ToSide(width / aspect);
    UpdateMemoryText();
}

bool CRasterExportDialog::OnResolutionTyped(const CString& text) {
    const std::optional<int> number = FindNumber(text);
    if (number)
        FollowResolution(*number);
    return number.has_value();
}

void CRasterExportDialog::OnResolutionPicked(int index) {
    if (TC_VERIFY(size_t(index) < std::size(resolutions)))
        FollowResolution(resolutions[index]);
}

bool CRasterExportDialog::OnCompressionTyped(const CString& text) {
    // Both sides are compared in lower case, and a match takes over the list's spelling. A text
    // that is neither listed nor holds a digit changes nothing.
    const auto listed   = std::ranges::find(compressionTypes, MakeLower(text), MakeLower);
    const bool isListed = listed != compressionTypes.end();
    if (!isListed && !FindNumber(text))
        return false;
    compressionIndex = isListed ? int(listed - compressionTypes.begin()) : -1;
    compressionText  = isListed ? *listed : text;
    ApplyCompression();
    return true;
}

void CRasterExportDialog::ApplyCompression() {
    const bool isIndex = compressionIndex != -1;
    settings.SetCompression(isIndex ? compressionIndex : FindNumber(compressionText).value_or(0), isIndex);
    // Shows the value now held in the settings, so words typed around the number disappear.
    if (!isIndex)
        compressionText = ToText(settings.compression);
}

HPROFILE CRasterExportDialog::GetWorkingProfile() const {
    const IColourManager* const colours = GetColourManager();
    if (!colours)
        return nullptr;
    return colourFormat == Cmyk ? colours->GetWorkingCMYKProfile() : colours->GetWorkingRGBProfile();
}

void CRasterExportDialog::ApplyProfile() {
    settings.profile = caps.profile && iccProfile ? CColourProfile::GetProfile(GetWorkingProfile()) : nullptr;
    // Follows the outcome, so the box cannot stay ticked when no profile was obtained.
    iccProfile       = settings.profile != nullptr;
}

// A format for which there is no button stays, and one that the filter lacks becomes the nearest that it has.
void CRasterExportDialog::OnOK() {
    // Repeated here because the host sets the values directly, and a change may not have gone
    // through an operation.
    ApplyCompression();
    ApplyProfile();
    if (GetChosen())
        settings.pixelFormat = GetChosen();
    settings.Validate(caps);

    settings.resolution = resolution;
    // Calculated from the pixels, not from inchesWide, so that the size matches the width and
    // height shown: 601 pixels at 150 are stored as about 4.007 inches.
    settings.SetSize({double(std::max(width, 1)) / resolution, {inches}},
                     {double(std::max(height, 1)) / resolution, {inches}});
    // With 8 bits, greyOnly is already expressed by the pixel format Grey8, so the palette is
    // stored as plain Grey.
    if (unsigned(paletteIndex) <= greyOnly)
        settings.palette =
            paletteIndex == greyOnly && colourFormat == Bits8 ? PaletteType::Grey : PaletteType(paletteIndex);
    // Palettes numbered after Optimised get no dithering, whatever ditherIndex holds.
    settings.dither = paletteIndex > int(PaletteType::Optimised) ? DitherMode::None : DitherMode(ditherIndex);
    settings.transparent = transparent;
    settings.interlace   = interlace;
    *target              = settings;
}

} // namespace TovixGDI
