#pragma once

#include "platform/common/Values.h"
#include "src/composite/CompositeSettings.h"
#include "src/print/DocPrintInfoBase.h"

namespace TovixGDI {

class CPDFDevice;
class CSummaryInformation;

// The choices of PDFSettings that Init resets, with their defaults for print. Those under "for the host" the
// library only keeps.
struct PDFOptions {
    enum class OpenMode : int { Default, None, Bookmarks, Thumbnails, FullScreen, Layers };
    enum class Transition : int {
        Default,
        Replace,
        Blinds,
        Box,
        Wipe,
        Dissolve,
        Glitter,
        Fly,
        Push,
        Cover,
        Uncover,
        Fade
    };
    enum class OutputType : int { Pdf, Jpeg, Png, RgbTiff, CmykTiff };

    // Text by glyphs, text beyond the Western code page, text in a document's own fonts or in the instances
    // of variable ones, and all text of PDF/X is embedded whatever these say.
    bool embedFonts         = false;
    bool excludeCommonFonts = true; // those named in the settings section "PDF Settings\ExcludedFonts"
    bool subsetFonts        = true;
    int  subsetLimit        = 100; // per cent of the glyphs, above which a font is embedded whole

    // Black is what has all of the black ink, a rich black too: the inks that it has none of, and spot
    // colours, stay beneath it. The first is for all but text. Where black blends with another mode than
    // Normal, that decides for all inks, except in versions that flatten it.
    bool overprintBlack = false, overprintBlackText = false;

    // Only PDF 1.7 protects well: readers of the older versions know only ciphers that are broken today, and
    // some only Western letters. Each password counts only if it is required, permissions only with a master
    // password, and none of them for PDF/X. What is set in vain, or not for all readers, gives an output
    // warning of the device. Fields can be filled in until both changes and notes are forbidden; PDF 1.3
    // knows no such difference, and there noAnnotations is enough.
    bool requirePassword = false, requireMasterPassword = false;
    bool noPrint = false, noModify = false, noCopy = false, noAnnotations = false;

    bool optimiseForWeb = false;
    bool openPageFull = false, openPageWidth = false; // the page that a host's GoTo opens, or the first

    CString outputIntent; // a profile, for PDF/X; empty: that of the document's inks
    bool    transformToOutputIntent = false, includeColourProfiles = false;

    // For PreparePrintInfo
    bool bleedOn        = false;
    int  bleed          = 0; // application units
    bool jobInformation = false, shadeBar = false, colourBar = false, regMarks = false, regMarksNeg = false;
    int  regMarkStyle           = 4;
    PI_CropStyle cropMarksStyle = PI_CropNone;

    // For the host
    bool       includeNonPrintingLayers = false, hiddenLayersVisible = false;
    bool       includeHyperlinks = true, includeBookmarks = true, includePageHints = true;
    bool       previewInViewer = true, showWarnings = true, bleedWarnings = true, aspectRatioWarnings = false;
    bool       imposePages = true, impose = false, blackBack = false;
    OpenMode   openMode   = OpenMode::Default;
    Transition transition = Transition::Replace;
    float      duration   = 1;
    bool       loop = false, exitSlideshow = true;
    double     scalePercent = 100;
    OutputType outputType   = OutputType::Pdf;
    int        resolution   = 300; // of the output types that are pictures

    bool operator==(const PDFOptions&) const = default;
};

// How a document is published. Render contexts and devices borrow it, so it must outlive them.
class PDFSettings : public TCObject, public CompositeSettings, public PDFOptions {
    TOVIX_CLASS(PDFSettings)
public:
    enum PdfVersion : int { Pdf13, Pdf14, Pdf15, Pdf17, PdfX1, PdfX1a, PdfX3 }; // of pdfVersion
    enum ImageType : int { Colour, Grey, Mono };                                // of images

    // A keyword of option lists, and the number of the text for users
    struct OpenModeDetails {
        const char* keyword;
        unsigned    textId;
    };
    using TransitionDetails = OpenModeDetails;

    static const OpenModeDetails   m_OpenModeDetails[6];
    static const TransitionDetails m_TransitionDetails[12];

    explicit PDFSettings(bool forWeb = false);
    PDFSettings(const CString& section, TCUnit::UnitId display, int applicationUnit, bool forWeb);
    PDFSettings(const PDFSettings& other) : PDFSettings() { *this = other; }
    PDFSettings& operator=(const PDFSettings&); // all but the host's three names for profiles

    // Leaves out the web flag, the two warnings, the host's three names, its first text, its numbers and
    // lists
    bool operator==(const PDFSettings&) const;

    // Plain here; stored only as ProtectForUser gives them, so another user finds them empty. While one that
    // is required is empty, OnPreOpen throws a CPDFException, and nothing is published.
    CString password, masterPassword;

    bool fontWarnings;
    int  imageResWarning; // dots per inch, below which a named picture is a warning; 0: never

    bool           webOutput; // chooses the defaults
    CString        registrySection;
    CString        profileName;                                             // the one in use
    CString        defaultProfileName, customProfileName, profileExtension; // the custom one has no file
    int            appUnit = 0;
    TCUnit::UnitId displayUnit;

    // Kept for the host, and never stored
    std::array<CString, 3>               hostTexts;
    std::array<int, 5>                   hostNumbers;
    std::vector<DWORD>                   hostValues;
    std::vector<std::pair<DWORD, DWORD>> hostPairs;

    void Reset() { hostValues.clear(); }

    // ---- Versions

    using CompositeSettings::IsPDFX;
    static bool    IsPDFX(PdfVersion version) { return version >= PdfX1 && version <= PdfX3; }
    static CString PDFVersion(PdfVersion); // for users
    static int     GetAcrobatVersion(int version);

    int GetAcrobatVersion() const { return GetAcrobatVersion(pdfVersion); } // 0 for PDF/X
    using CompositeSettings::IsAlphaTransparencyAllowed;
    bool SupportsLayers() const { return GetAcrobatVersion() >= 6; }
    bool AreLayersSupported() const { return SupportsLayers(); }

    int GetAppUnit() const { return appUnit; }
    int GetMinResolution() const;

    // ---- For the host's option lists and dialogs. What the version lacks, or no table has, is Default. Its
    // keyword is empty: leave the key out of the list then, or write braces round it, as in "openmode={}".

    OpenMode   AdjustOpenModeForVersion(OpenMode) const;
    Transition AdjustTransitionForVersion(Transition) const;

    CStringA GetOpenModeAsString(OpenMode) const;
    CString  GetOpenModeAsUserString(OpenMode) const;
    CStringA GetTransitionAsString(Transition) const;
    CString  GetTransitionAsUserString(Transition) const;
    CStringA GetOpenModeAsString() const { return GetOpenModeAsString(openMode); }
    CString  GetOpenModeAsUserString() const { return GetOpenModeAsUserString(openMode); }
    CStringA GetTransitionAsString() const { return GetTransitionAsString(transition); }
    CString  GetTransitionAsUserString() const { return GetTransitionAsUserString(transition); }

    const CString& GetSlideshowOpenJS();
    const CString& GetSlideshowCloseJS();

    void PreparePrintInfo(CDocPrintInfoBase*) const;

    // ---- Once for each document, in this order; the options are for opening it.

    void     OnPreOpen(CPDFDevice*) const;
    CStringA GetOpenOptions() const;
    void     OnPostOpen(CPDFDevice*, const CSummaryInformation*) const; // the summary may be null

    // ---- Stored forms, each with values and defaults of its own

    void SaveSettings() const; // in the user's settings, without passwords and permissions
    void LoadSettings();       // from there, and then the profile that was used last
    bool SaveSettings(const CString& profilePath) const; // false also when a required password cannot be kept
    bool LoadSettings(const CString& profilePath);

    void Serialize(CArchive&) override;
    bool GetProperties(IClassProperty*) const override;
    bool SetProperties(IClassProperty*) override;
    bool IsValidClassName(std::string_view name) const override {
        return name.empty() || IPropHandler::IsValidClassName(name);
    }

protected:
    void ValidateSettings(); // no fax for colours and greys, no JPEG for two colours

private:
    friend class CPDFDevice;

    void Init() override;
    void SetVersion(CPDFDevice*) const;
    void SetPasswords(CPDFDevice*) const; // throws while one that is required is empty
    void MendStoredValues();

    CString slideshowOpenScript, slideshowCloseScript;
    CString sealedPassword, sealedMasterPassword; // another user's, which go back into the tree as they are
};

} // namespace TovixGDI

template <>
struct Kernel::EnumTraits<TovixGDI::PDFSettings::PdfVersion> {
    static constexpr const char* c_names[] = {"PDF 1.3", "PDF 1.4",  "PDF 1.5", "PDF 1.7",
                                              "PDF/X-1", "PDF/X-1a", "PDF/X-3", ""};
};

template <>
struct Kernel::EnumTraits<TovixGDI::PDFSettings::ImageType> {
    static constexpr const char* c_names[] = {"Colour", "Grey", "Mono", ""};
};

template <>
struct Kernel::EnumTraits<TovixGDI::PDFOptions::OpenMode> {
    static constexpr const char* c_names[] = {"Default",    "None",   "Bookmarks", "Thumbnails",
                                              "FullScreen", "Layers", ""};
};

template <>
struct Kernel::EnumTraits<TovixGDI::PDFOptions::Transition> {
    static constexpr const char* c_names[] = {"Default",  "Replace", "Blinds", "Box",  "Wipe",
                                              "Dissolve", "Glitter", "Fly",    "Push", "Cover",
                                              "Uncover",  "Fade",    ""};
};

template <>
struct Kernel::EnumTraits<TovixGDI::PDFOptions::OutputType> {
    static constexpr const char* c_names[] = {"Pdf", "Jpeg", "Png", "Rgb Tiff", "Cmyk Tiff", ""};
};
