/*
 * Keeps the choices for publishing a PDF, fits them to the chosen version and passes them to the
 * device. Init gives the defaults, which differ for web and print. For a document, OnPreOpen sends
 * what must be known before the file is opened, namely version and protection, GetOpenOptions
 * gives the options for opening, and OnPostOpen sends document information, compression,
 * subsetting and the first view. Most rules about versions rest on GetAcrobatVersion, which is 0
 * for PDF/X.
 */
#include "src/pdf/PDFSettings.h"

#include "platform/base/Resources.h"
#include "platform/base/TextIds.h"
#include "platform/base/Verify.h"
#include "platform/objects/FileName.h"
#include "src/pdf/PDFDevice.h"
#include "src/winmetafile/SummaryInformation.h"

namespace TovixGDI {

namespace Key = TovixPDF::Key;
TOVIX_CLASS_IMPL(PDFSettings, nullptr, 0)

const PDFSettings::OpenModeDetails PDFSettings::m_OpenModeDetails[] = {{"", TextId::Default},
                                                                       {"none", TextId::NoPanel},
                                                                       {"bookmarks", TextId::Bookmarks},
                                                                       {"thumbnails", TextId::Thumbnails},
                                                                       {"fullscreen", TextId::FullScreen},
                                                                       {"layers", TextId::Layers}};

// The value of the enum is the index, so the rows must keep the order of Transition. Row 0 also
// serves values out of range.
const PDFSettings::TransitionDetails PDFSettings::m_TransitionDetails[] = {
    {"", TextId::Default},        {"replace", TextId::Replace}, {"blinds", TextId::Blinds},
    {"box", TextId::Box},         {"wipe", TextId::Wipe},       {"dissolve", TextId::Dissolve},
    {"glitter", TextId::Glitter}, {"fly", TextId::Fly},         {"push", TextId::Push},
    {"cover", TextId::Cover},     {"uncover", TextId::Uncover}, {"fade", TextId::Fade}};

PDFSettings::PDFSettings(bool forWeb) : PDFSettings({}, {}, 0, forWeb) {}

PDFSettings::PDFSettings(const CString& section, TCUnit::UnitId display, int applicationUnit, bool forWeb)
    : webOutput(forWeb), registrySection(section), appUnit(applicationUnit), displayUnit(display) {
    // Init reads webOutput, which therefore has to be set in the initialiser list.
    PDFSettings::Init();
}

// Passwords, names of profiles, units and the web flag are left as they are; the base parts go
// back to their own defaults first, since the lines after them change single values.
void PDFSettings::Init() {
    constexpr int      screenDpi = 96;
    CompositeSettings::operator=({});
    PDFOptions::       operator=({});
    images[Mono].resolution = 1200;
    fontWarnings            = true;
    imageResWarning         = webOutput ? 72 : 200;
    hostTexts[0].clear();
    hostNumbers = {1, 1, 0, 0, 0};
    if (!webOutput)
        return;
    // This covers Mono too, whose 1200 from above becomes 96.
    for (PDFImageSettings& image : images) {
        image.downsample = true;
        image.resolution = screenDpi;
    }
    resolution    = screenDpi;
    bleedWarnings = false;
}

PDFSettings& PDFSettings::operator=(const PDFSettings& other) {
    // The parameter is auto&, so that the same list gives references to write to for this object
    // and to read from for the other. A new field outside the two base parts must be added here by
    // hand, or copies lose it.
    const auto rest = [](auto& s) {
        return std::tie(s.password, s.masterPassword, s.fontWarnings, s.imageResWarning, s.webOutput,
                        s.registrySection, s.profileName, s.appUnit, s.displayUnit, s.hostTexts,
                        s.hostNumbers, s.hostValues, s.hostPairs, s.slideshowOpenScript,
                        s.slideshowCloseScript, s.sealedPassword, s.sealedMasterPassword);
    };
    CompositeSettings::operator=(other);
    PDFOptions::       operator=(other);
    rest(*this) = rest(other);
    return *this;
}

bool PDFSettings::operator==(const PDFSettings& other) const {
    // A list of its own, shorter than that of the assignment. The sealed passwords are copied but
    // not compared, so settings that differ only in these are equal.
    const auto rest = [](const PDFSettings& s) {
        return std::tie(s.password, s.masterPassword, s.registrySection, s.profileName, s.appUnit,
                        s.displayUnit.kind, s.displayUnit.scale, s.hostTexts[1], s.hostTexts[2],
                        s.slideshowOpenScript, s.slideshowCloseScript);
    };
    return this == &other || (CompositeSettings::operator==(other) && PDFOptions::operator==(other) &&
                              rest(*this) == rest(other));
}

void PDFSettings::ValidateSettings() {
    // Zip suits every type and is the way out: Grey with Ccitt becomes Zip, and so does Mono with
    // Jpeg, while Mono with Ccitt stays.
    for (const ImageType type : {Colour, Grey, Mono})
        if (images[type].compression == (type == Mono ? PDFImageSettings::Jpeg : PDFImageSettings::Ccitt))
            images[type].compression = PDFImageSettings::Zip;
}

CString PDFSettings::PDFVersion(PdfVersion version) {
    // The texts must be numbered in the order of the enum: Pdf15 is 2 and takes the third text
    // from FirstPdfVersion.
    return version >= Pdf13 && version <= PdfX3 ? LoadLocalisedString(TextId::FirstPdfVersion + int(version))
                                                : CString();
}

int PDFSettings::GetAcrobatVersion(int version) {
    constexpr int viewers[] = {4, 5, 6, 9};
    // The cast turns a negative version into a huge one, so a single comparison covers both ends.
    // Pdf17 is 3 and gives 9; PdfX1 is 4, past the end, and gives 0.
    return size_t(version) < std::size(viewers) ? viewers[version] : 0;
}

// Never above 200. Images that are not downsampled do not count: with transAreaDpi at 300, Colour
// downsampled to 150 and the others left alone, the result is 150.
int PDFSettings::GetMinResolution() const {
    int least = std::min(200, transAreaDpi);
    for (const PDFImageSettings& image : images)
        if (image.downsample)
            least = std::min(least, image.resolution);
    return least;
}

auto PDFSettings::AdjustOpenModeForVersion(OpenMode mode) const -> OpenMode {
    return mode == OpenMode::Layers && !SupportsLayers() ? OpenMode::Default : mode;
}

auto PDFSettings::AdjustTransitionForVersion(Transition kind) const -> Transition {
    // Relies on Fly to Fade standing together in the enum. With Pdf14, whose viewer is 5, Fade
    // becomes Default and Wipe stays; PDF/X loses these transitions as well, since 0 is below 6.
    return kind >= Transition::Fly && kind <= Transition::Fade && GetAcrobatVersion() < 6
               ? Transition::Default
               : kind;
}

static const auto& GetDetails(const auto& table, auto value) {
    return table[size_t(value) < std::size(table) ? size_t(value) : 0];
}

CStringA PDFSettings::GetOpenModeAsString(OpenMode mode) const {
    return GetDetails(m_OpenModeDetails, AdjustOpenModeForVersion(mode)).keyword;
}

CString PDFSettings::GetOpenModeAsUserString(OpenMode mode) const {
    return LoadLocalisedString(GetDetails(m_OpenModeDetails, AdjustOpenModeForVersion(mode)).textId);
}

CStringA PDFSettings::GetTransitionAsString(Transition kind) const {
    return GetDetails(m_TransitionDetails, AdjustTransitionForVersion(kind)).keyword;
}

CString PDFSettings::GetTransitionAsUserString(Transition kind) const {
    return LoadLocalisedString(GetDetails(m_TransitionDetails, AdjustTransitionForVersion(kind)).textId);
}

const CString& PDFSettings::GetSlideshowOpenJS() {
    // The text is made anew at each call, from the present value of loop, and kept in a member so
    // that a reference can be returned. The next call changes what that reference shows. As
    // operator== compares the member, a call can also make equal settings differ.
    return slideshowOpenScript = Format(LoadLocalisedString(TextId::SlideshowOpens), loop ? "true" : "false");
}

const CString& PDFSettings::GetSlideshowCloseJS() {
    return slideshowCloseScript = LoadLocalisedString(TextId::SlideshowCloses);
}

void PDFSettings::PreparePrintInfo(CDocPrintInfoBase* info) const {
    if (!TC_VERIFY(info))
        return;
    info->SetBleedOn(bleedOn);
    info->SetBleed(bleed);
    info->SetRegMarks(regMarks);
    info->SetRegMarkStyle(regMarkStyle);
    info->SetRegMarksNeg(regMarksNeg);
    info->SetColourBar(colourBar);
    info->SetShadeBar(shadeBar);
    info->SetJobInformation(jobInformation);
    info->SetCrop(cropMarksStyle);
}

void PDFSettings::SetVersion(CPDFDevice* device) const {
    constexpr const char* versions[] = {"1.3", "1.4", "1.5"};
    constexpr const char* levels[]   = {"PDF/X-1:2001", "PDF/X-1a:2001", "PDF/X-3:2002"};
    device->SetPDFParameter(Key::Compatibility,
                            size_t(pdfVersion) < std::size(versions) ? versions[pdfVersion] : "1.7");
    // The names of the levels start at PdfX1: PdfX3 is 6, less 4 gives 2, the last of them.
    device->SetPDFParameter(Key::PdfX, IsPDFX() ? levels[pdfVersion - PdfX1] : "none");
}

void PDFSettings::OnPreOpen(CPDFDevice* device) const {
    if (!TC_VERIFY(device))
        return;
    SetVersion(device);
    // Warns in both cases where a password is set in vain: it is required but the file is PDF/X,
    // or it is filled in but not required.
    if (requirePassword ? IsPDFX() : !password.empty())
        device->OutputWarning(LoadLocalisedString(TextId::OpenToAll));
    // The same for the master password, on which the four permissions depend: noPrint without a
    // required master password is reported too.
    if (requireMasterPassword ? IsPDFX()
                              : !masterPassword.empty() || noPrint || noModify || noCopy || noAnnotations)
        device->OutputWarning(LoadLocalisedString(TextId::PermitsAll));
    SetPasswords(device);
}

void PDFSettings::SetPasswords(CPDFDevice* device) const {
    if (IsPDFX())
        return;
    // Tested before anything is sent, so that no document gets one password and lacks the other.
    if ((requirePassword && password.empty()) || (requireMasterPassword && masterPassword.empty()))
        device->GetHandle()->Fail(TovixPDF::ValueError, "A password is required, but there is none");
    if (requirePassword)
        device->SetPDFParameter(Key::UserPassword, password);
    if (requireMasterPassword) {
        device->SetPDFParameter(Key::MasterPassword, masterPassword);
        // Blanks separate the words, and one in front does no harm: noAnnotations with noPrint
        // gives "noannots noprint", noCopy alone gives " nocopy".
        device->SetPDFParameter(Key::Permissions,
                                Format(u"%s%s%s%s", noAnnotations ? "noannots" : "", noCopy ? " nocopy" : "",
                                       noPrint ? " noprint" : "", noModify ? " nomodify" : ""));
    }
}

CStringA PDFSettings::GetOpenOptions() const {
    // The braces hold a path with blanks together as one value.
    return optimiseForWeb ? FormatA("linearize=true tempdirname={%s}",
                                    TCSafeAnsiFilenameRead(TCFileName::GetTempPathName(true)))
                          : "";
}

void PDFSettings::OnPostOpen(CPDFDevice* device, const CSummaryInformation* summary) const {
    if (!TC_VERIFY(device))
        return;
    // The pairs point at the texts instead of copying them. Empty ones are skipped, so that the
    // file has no blank entries.
    if (summary)
        for (const auto& [key, text] : {std::pair{"Keywords", &summary->keywords},
                                        {"Subject", &summary->subject},
                                        {"Title", &summary->title},
                                        {"Creator", &summary->appName},
                                        {"Author", &summary->author}})
            if (!text->empty())
                device->SetPDFInfo(key, *text);
    // PDF/X demands a definite answer here, so it is given for every file.
    device->SetPDFInfo("Trapped", "False");
    device->SetPDFValue(Key::Compress, 9);
    device->SetPDFParameter(Key::Warning, "false");
    device->SetPDFParameter(Key::FontWarning, "false");
    device->SetPDFValue(Key::SubsetMinSize, 1);
    // PDF/X goes to the other branch even with subsetFonts off, and so always gets the limit.
    if (!subsetFonts && !IsPDFX())
        device->SetPDFParameter(Key::AutoSubsetting, "false");
    else
        device->SetPDFValue(Key::SubsetLimit, subsetLimit);
    if (openPageFull)
        device->SetPDFParameter(Key::OpenAction, "fitpage");
    // Sent after the full page, so with both flags set this is the later value.
    if (openPageWidth)
        device->SetPDFParameter(Key::OpenAction, "fitwidth");
}

} // namespace TovixGDI
