/*
 * Gives the print settings their defaults, guards some changes, works out what follows from them
 * and stores them in three forms. Fields lists the members once, and resetting, the keyed
 * properties and the copy from document to job go by that list. Serialize instead writes a
 * sequence by position, with a schema number in front. A job record is shorter still:
 * _LoadForPrinting first takes the document's share from another object and then reads the few
 * values that _SaveForPrinting wrote, in the same order. SetFromDocPrintInfo hands the flattening
 * choices to the render tree.
 */
#include "src/print/DocPrintInfoBase.h"

#include "platform/base/Numbers.h"
#include "platform/base/Resources.h"
#include "platform/base/Text.h"
#include "platform/common/Values.h"
#include "platform/objects/Archive.h"
#include "platform/objects/Fields.h"
#include "src/colour/ColourManager.h"
#include "src/rendertree/output/RenderTreeDeviceSettings.h"

#include <clocale>
#include <ctime>
#include <cwchar>

namespace TovixGDI {
namespace {

constexpr int      archiveSchema   = 7;
constexpr DWORD    jobVersion      = 10; // older records start with the override, which was less
// The least length that the three trap setters accept; smaller ones leave the old value.
constexpr int      leastTrap       = 73;
constexpr unsigned invalidTimeText = 55296;
constexpr DWORD    ofDocument      = 1; // marks what a job takes from its document

// An inch has 720 tenths of a point: at 72000 units an inch, 3 tenths are 300 units. The product
// is formed in 64 bits so that it cannot overflow before the division; a fraction is dropped.
int TenthsOfAPoint(int tenths) { return int(int64_t(TCUnit::GetAppUpi()) * tenths / 720); }

// In the user's locale, whatever the program's is
CString FormatTime(const std::tm& time, const wchar_t* form) {
    // The empty name asks for the locale that the user's environment sets. It may not be
    // installed, and then the C locale serves.
    locale_t users = newlocale(LC_ALL_MASK, "", nullptr);
    if (!users)
        users = newlocale(LC_ALL_MASK, "C", nullptr);
    if (!users)
        throw std::bad_alloc();
    wchar_t      text[128];
    // The length is 0 when the text does not fit the buffer, and the result is then an empty
    // string. The locale is freed before that string is built, so an exception there would not
    // leak it.
    const size_t length = wcsftime_l(text, std::size(text), form, &time, users);
    freelocale(users);
    return CString(text, text + length);
}

} // namespace

TOVIX_CLASS_IMPL(CDocPrintInfoBase, nullptr, 0)

// Every option once, with the value of a new object where an absent key stands for another. Those without a
// key are a job's own. The list is not kept: some defaults follow the host's units.
TovixFields::List<CDocPrintInfoBase> CDocPrintInfoBase::Fields() {
    using TovixFields::Field;
    using Info               = CDocPrintInfoBase;
    // 2 mm divided by the 25.4 mm of an inch, times the units of an inch; the fraction is dropped.
    const int twoMillimetres = int(TCUnit::GetAppUpi() * 0.07874015748031496);
    // Mask marks what a job takes from its document and names the setter for it.
    // GraphicTrapPercentage has none, for its setter takes per cents while the field holds
    // thousandths, so that 10000 means 10 per cent. StripSize shows both kinds of start value: a
    // new object gets 50 tenths of a point, while a missing key stands for 5000.
    return {
        Field(&Info::printMode, "PrintMode"),
        Field(&Info::printOverride, "PrintOver"),
        Field(&Info::thumbnails, "NumThumbnails").Default(2).Mask<&Info::SetNumThumbnails>(ofDocument),
        Field(&Info::gapX, "GapX"),
        Field(&Info::gapY, "GapY"),
        Field(&Info::autoMargin, "AutoMargin").Default(true),
        Field(&Info::marginLeft, "LeftMargin").Default(-1),
        Field(&Info::marginTop, "TopMargin").Default(-1),
        Field(&Info::marginRight, "RightMargin"),
        Field(&Info::marginBottom, "BottomMargin"),
        Field(&Info::tileOverlap, "TileOverlap").Mask<&Info::SetTileOverlap>(ofDocument),
        Field(&Info::bleedDistance, "BleedDistance")
            .Initially(twoMillimetres)
            .Mask<&Info::SetBleed>(ofDocument),
        Field(&Info::bleedOn, "BleedOn").Mask<&Info::SetBleedOn>(ofDocument),
        Field(&Info::scale, "Scale").Default(1).Mask<&Info::SetScale>(ofDocument),
        Field(&Info::opiImages, "OPIImages").Mask<&Info::SetOPIImages>(ofDocument),
        Field(&Info::jobInformation, "JobInformation").Mask<&Info::SetJobInformation>(ofDocument),
        Field(&Info::crop, "Crop").Mask<&Info::SetCrop>(ofDocument),
        Field(&Info::regMarks, "RegMarks").Mask<&Info::SetRegMarks>(ofDocument),
        Field(&Info::cutterRegMarks, "CutterRegMarks"),
        Field(&Info::regMarkStyle, "RegMarkStyle").Default(4).Mask<&Info::SetRegMarkStyle>(ofDocument),
        Field(&Info::trappingOn, "TrappingOn").Default(true).Mask<&Info::SetTrappingOn>(ofDocument),
        Field(&Info::graphicTrapPercentage, "GraphicTrapPercentage").Default(10000),
        Field(&Info::graphicTrapMax, "GraphicTrapMax")
            .Default(TenthsOfAPoint(3))
            .Mask<&Info::SetGraphicTrapMax>(ofDocument),
        Field(&Info::textTrapValue, "TextTrapValue")
            .Default(TenthsOfAPoint(3))
            .Mask<&Info::SetTextTrapValue>(ofDocument),
        Field(&Info::textThreshold, "TextThreshold")
            .Default(TenthsOfAPoint(160))
            .Mask<&Info::SetTextThreshold>(ofDocument),
        Field(&Info::paperType, "PaperType").Mask<&Info::SetPaperType>(ofDocument),
        Field(&Info::allAsBitmap, "AllAsBitmap").Mask<&Info::SetAllAsBitmap>(ofDocument),
        Field(&Info::polyClipTrans, "PolyClipTrans").Default(true).Mask<&Info::SetPolyClipTrans>(ofDocument),
        Field(&Info::expandCurves, "ExpandCurves").Mask<&Info::SetExpandCurves>(ofDocument),
        Field(&Info::noExtLineStyles, "NoExtLineStyles").Mask<&Info::SetNoExtLineStyles>(ofDocument),
        Field(&Info::enableSeps, "EnableSeps").Mask<&Info::SetEnableSeps>(ofDocument),
        Field(&Info::separationType, "ColourSeparationType").Mask<&Info::SetColourSeparationType>(ofDocument),
        Field(&Info::convertPantone, "ConvertPantone").Mask<&Info::SetConvertPantone>(ofDocument),
        Field(&Info::printMulti, "PrintMulti").Initially(PI_MultiRepeatToFill),
        Field(&Info::transparentRes, "TransparentRes")
            .Default(300)
            .Mask<&Info::SetTransparentRes>(ofDocument),
        Field(&Info::stripSize, "StripSize").Default(5000).Initially(TenthsOfAPoint(50)),
        Field(&Info::tileToPrintableOnly, "TileToPrintableOnly"),
        Field(&Info::suppressImages, "SuppressImages").Mask<&Info::SetSuppressImages>(ofDocument),
        Field(&Info::colourBar, "ColourBar").Mask<&Info::SetColourBar>(ofDocument),
        Field(&Info::shadeBar, "ShadeBar").Mask<&Info::SetShadeBar>(ofDocument),
        Field(&Info::regMarksNeg, "RegMarksNeg").Mask<&Info::SetRegMarksNeg>(ofDocument),
        Field(&Info::outputImage, "OutputImage")
            .Initially(PI_ImageStripped)
            .Mask<&Info::SetOutputImage>(ofDocument),
        Field(&Info::autoRasterise, "AutoRasterise").Default(true).Mask<&Info::SetAutoRasterise>(ofDocument),
        Field(&Info::nUpAcross, "NupAcross").Default(1),
        Field(&Info::nUpDown, "NupDown").Default(1),
        Field(&Info::printAllLayers, "PrintAllLayers"),

        Field(&Info::insertedBlanks),
        Field(&Info::copies).Default(1),
        Field(&Info::bestFit).Default(true).Mask<&Info::SetBestFit>(ofDocument),
        Field(&Info::askedBestFit),
        Field(&Info::fillPage),
        Field(&Info::workAndTurn),
        Field(&Info::cutterLength),
        Field(&Info::cutterWidth),
        Field(&Info::cutterRect),
        Field(&Info::printDate),
        Field(&Info::printTime),
        Field(&Info::appName),
        Field(&Info::title),
        Field(&Info::dbaseEntries).Default({-1})};
}

void CDocPrintInfoBase::Init() { Fields().Reset(*this); }

// Copies as this very class. A derived class that does not override it gets back only its base
// part.
std::unique_ptr<CDocPrintInfoBase> CDocPrintInfoBase::Clone() const {
    return std::make_unique<CDocPrintInfoBase>(*this);
}

int CDocPrintInfoBase::GetUPI() const { return TCUnit::GetAppUpi(); }

// ---- Setters with rules

void CDocPrintInfoBase::SetPrintMode(PI_PrintMode mode) {
    // The override has to go too, or GetPrintOverMode would still answer PI_ModeOverridden and
    // hide the new mode.
    printMode     = mode;
    printOverride = PI_OverNone;
}

void CDocPrintInfoBase::SetMargins(bool automatic, int left, int top, int right, int bottom) {
    // With 100, -1, 50, -1 only the left and right margins change. A margin that has been set
    // cannot be put back to -1 here, though left and top start out with it.
    const auto take = [](int& margin, int value) { margin = value == -1 ? margin : value; };
    autoMargin      = automatic;
    take(marginLeft, left);
    take(marginTop, top);
    take(marginRight, right);
    take(marginBottom, bottom);
}

void CDocPrintInfoBase::Set_nUpPrint(int across, int down) {
    // Goes through the virtual setter, so a derived class notices the change of override; the two
    // counts are stored directly.
    SetPrintOverride(PI_OverOldNUp);
    nUpAcross = across;
    nUpDown   = down;
}

void CDocPrintInfoBase::SetNumThumbnails(int count) { thumbnails = count >= 1 ? count : thumbnails; }
// The test is written so that a NaN, which compares false, also leaves the scale alone.
void CDocPrintInfoBase::SetScale(double value) { scale = value > 0.001 ? value : scale; }

void CDocPrintInfoBase::SetGraphicTrapPercentage(double percent) {
    // Stored as whole thousandths, rounded: 12.3456 becomes 12346. Clamp keeps a huge value within
    // an int, and a NaN fails the test.
    if (percent > 0.001)
        graphicTrapPercentage = Clamp<int>(std::trunc(percent * 1000 + 0.5));
}

void CDocPrintInfoBase::SetGraphicTrapMax(int value) {
    graphicTrapMax = value >= leastTrap ? value : graphicTrapMax;
}
void CDocPrintInfoBase::SetTextTrapValue(int value) {
    textTrapValue = value >= leastTrap ? value : textTrapValue;
}
void CDocPrintInfoBase::SetTextThreshold(int value) {
    textThreshold = value >= leastTrap ? value : textThreshold;
}

void CDocPrintInfoBase::SetDbaseEntries(const CArray<int>& entries) {
    // The list is never left empty, so a loop over the entries runs at least once, with the record
    // -1 when there is no merge.
    dbaseEntries = entries.empty() ? CArray<int>{-1} : entries;
}

// ---- What follows from the settings

bool CDocPrintInfoBase::SharesSheets() const {
    // Any override turns the mode into PI_ModeOverridden and so makes this false, whatever print
    // mode lies beneath. The blanks and copies stay stored but then count as 0 and 1.
    const PI_PrintMode mode = GetPrintOverMode();
    return (mode == PI_ModeFixed || mode == PI_ModeMultiple) && printMulti != PI_MultiFullPage;
}

CRect CDocPrintInfoBase::GetMargin() const {
    // Crop and registration marks need room on all four sides. At 72000 units an inch the default
    // sizes give 18000 + 9000 = 27000.
    const int all = CropOn() || regMarks ? GetCropExtra() : 0;
    // A bar needs its width and the gap, by default 27000 as well; the two differ only where a
    // derived class changes a size.
    const int bar = std::max(all, GetBarWidth() + GetCropGap());
    // The sides are left, top, right and bottom: shade bars take the left and right, the job text
    // the top and the colour bar the bottom. The text needs the gap and six lines, 9000 + 6 * 8000
    // = 57000 at 72000 units an inch.
    return CRect(shadeBar ? bar : all,
                 jobInformation ? std::max(all, GetCropGap() + 6 * GetTextHeight()) : all,
                 shadeBar ? bar : all, colourBar ? bar : all);
}

void CDocPrintInfoBase::InitForPrint(const CString& newTitle, const CString& newAppName) {
    title   = newTitle;
    appName = newAppName;

    // One reading of the clock serves both texts, so date and time belong together even around
    // midnight.
    const std::time_t now = std::time(nullptr);
    if (std::tm local; localtime_r(&now, &local)) {
        printDate = FormatTime(local, L"%x");
        printTime = FormatTime(local, L"%X");
    } else {
        // Reached when the time cannot be broken down into local parts. Both texts then carry the
        // same message, in English if no translation is found.
        const CString translated = LoadLocalisedString(invalidTimeText);
        printDate = printTime = translated.empty() ? u"Invalid DateTime" : translated;
    }
}

void RenderTreeDeviceSettings::SetFromDocPrintInfo(const CDocPrintInfoBase* info,
                                                   const IColourManager*    manager) {
    // Set even without print settings, in which case the other members keep their values. Without
    // a manager the colour space is RGB.
    colourSpace = manager && manager->IsCMYKDocument() ? ColourSpace::Cmyk : ColourSpace::Rgb;
    if (!info)
        return;
    transparency      = info->GetStripImage()  ? Transparency::Strip
                        : info->GetMaskImage() ? Transparency::Mask
                                               : Transparency::None;
    transAreaDpi      = info->GetTransparentRes();
    maskStripSize     = info->GetStripSize();
    pageAsBitmap      = info->GetAllAsBitmap();
    noExtLineStyles   = info->GetNoExtLineStyles();
    expandCurves      = info->GetExpandCurves();
    // The two flags have opposite senses: clipping to polygons is allowed by the setting but
    // forbidden by the render tree's flag.
    noPolygonClipping = !info->GetPolyClipTrans();
}

// ---- Stored forms

bool CDocPrintInfoBase::GetProperties(IClassProperty* node) const { return Fields().Save(node, *this); }
bool CDocPrintInfoBase::SetProperties(IClassProperty* node) { return Fields().Load(node, *this); }

void CDocPrintInfoBase::Serialize(CArchive& archive) {
    // These take references, so one sequence serves for writing and for reading. The position
    // alone tells what a value is; neither order nor width may change.
    const auto dwords = [&](auto&... values) { (TCFF::SerializeAsDWord(archive, values), ...); };
    const auto words  = [&](auto&... values) { (TCFF::SerializeAsWord(archive, values), ...); };
    const auto bools  = [&](auto&... values) { (TCFF::SerializeAsBool(archive, values), ...); };

    // Each block below belongs to the schema that added it. From an archive of schema 3, reading
    // stops after regMarksNeg, and outputImage and what follows keep the values they had. A
    // further value needs a new block at the end and a higher archiveSchema.
    const int schema = TCFF::SerializeSchema(archive, 0, archiveSchema);
    dwords(printMode, thumbnails, gapX, gapY);
    bools(autoMargin);
    dwords(marginLeft, marginTop, tileOverlap, bleedDistance);
    TCFF::Serialize(archive, scale);
    if (schema > 0) {
        bools(bleedOn, opiImages, jobInformation);
        words(crop);
        bools(regMarks);
        words(regMarkStyle);
        bools(trappingOn);
        dwords(graphicTrapPercentage, graphicTrapMax, textTrapValue, textThreshold);
        TCFF::Serialize(archive, paperType);
        bools(allAsBitmap, enableSeps);
        words(separationType);
        bools(convertPantone);
    }
    if (schema > 1) {
        words(printMulti, transparentRes);
        bools(tileToPrintableOnly, suppressImages);
    }
    if (schema > 2)
        bools(colourBar, shadeBar, regMarksNeg);
    if (schema > 3)
        words(outputImage);
    if (schema > 4)
        dwords(marginRight, marginBottom);
    if (schema > 5)
        bools(autoRasterise);
    if (schema > 6) {
        bools(polyClipTrans, expandCurves, noExtLineStyles);
        dwords(stripSize);
    }
}

void CDocPrintInfoBase::_SaveForPrinting(CArchive& archive) {
    // Writes the members themselves, since Get_InsertedBlanks, Get_MM_Copies and GetFillPage hide
    // values that the current mode does not use. Enums and flags go out as numbers;
    // _LoadForPrinting has to read in this order.
    for (const int value : {int(jobVersion), int(printOverride), int(printMulti), nUpAcross, nUpDown,
                            insertedBlanks, copies, int(fillPage), int(workAndTurn)})
        archive << DWORD(value);
}

void CDocPrintInfoBase::_LoadForPrinting(const CDocPrintInfoBase& source, CArchive& archive) {
    // What has neither the mask nor a place in the record, such as the print mode, the gaps and
    // the margins, stays as it is in this object.
    Fields().CopyMasked(*this, source, ofDocument);
    SetGraphicTrapPercentage(source.GetGraphicTrapPercentage()); // which are not in the field's unit

    const auto next = [&] {
        DWORD value;
        archive >> value;
        return int(value);
    };
    const int first = next();
    // A first value of 4 is itself the override PI_OverOldNUp of an old record. A first value of
    // 10 is the version, and the override comes next.
    SetPrintOverride(PI_PrintOverride(DWORD(first) < jobVersion ? first : next()));
    SetPrintMulti(PI_PrintMultiStyles(next()));
    nUpAcross = next();
    nUpDown   = next();
    Set_InsertedBlanks(next());
    Set_MM_Copies(next());
    SetFillPage(next() != 0);
    SetWorkAndTurn(next() != 0);
}

} // namespace TovixGDI
