// The four stored forms of the PDF settings. Their keys, misspelt or not, and their defaults stand in files.

#include "src/pdf/PDFSettings.h"

#include "platform/common/Registry.h"
#include "platform/objects/Archive.h"
#include "platform/objects/CompressionArchive.h"
#include "platform/objects/PropertyHelpers.h"

#include <cmath>
#include <optional>

namespace TovixGDI {
namespace {

using Transparency = CompositeSettings::Transparency;

constexpr const char*         forkName   = "document";
constexpr std::u16string_view customMark = u"#custom#";
constexpr auto                kept       = std::nullopt;

// What is stored otherwise than it is held
struct Converted {
    PDFSettings::PdfVersion version;
    CString                 password, masterPassword, profile;
};

// visit(key, field, default, always written), in the order of the tree
void ForEachProperty(auto& s, Converted& stored, auto visit) {
    const auto field = [&]<class T>(const std::string& key, T& value, std::remove_const_t<T> fallback = {},
                                    bool always = false) { visit(key.c_str(), value, fallback, always); };
    field("EmbedFonts", s.embedFonts, true);
    field("ExcludeCommonFonts", s.excludeCommonFonts);
    field("SubsetFonts", s.subsetFonts, true);
    field("SubsetLimit", s.subsetLimit, 100);
    field("ConvertTextToOutlines", s.convertTextToOutlines);
    field("OverprintBlack", s.overprintBlack, true);
    field("OverprintBlackText", s.overprintBlackText, true);
    field("IncludeBookmarks", s.includeBookmarks, true);
    field("IncludeHyperlinks", s.includeHyperlinks, true);
    field("IncludePagehints", s.includePageHints, true);
    field("PreviewInAcrobat", s.previewInViewer, true);
    field("OpenPageFull", s.openPageFull);
    field("OpenPageWidth", s.openPageWidth);
    field("ImposePages", s.imposePages, true);
    field("RenderFillsAsBitmap", s.renderAsBitmap);
    field("IncludeNonPrintingLayers", s.includeNonPrintingLayers);
    field("HiddenLayersVisible", s.hiddenLayersVisible, true);
    field("ColourSpace", s.colourSpace);
    field("RetainSpotColour", s.retainSpotColour);
    for (const auto type : {PDFSettings::Colour, PDFSettings::Grey, PDFSettings::Mono}) {
        const std::string name = Kernel::EnumTraits<PDFSettings::ImageType>::c_names[type];
        field(name + "DownSample", s.images[type].downsample);
        field(name + "CompressionType", s.images[type].compression);
        field(name + "CompressQuality", s.images[type].quality, 9);
        field(name + "DownSampleDPI", s.images[type].resolution, type == PDFSettings::Mono ? 1200 : 300);
    }
    field("MaskStripSize", s.maskStripSize, 5000);
    field("TransAreaDPI", s.transAreaDpi, 300);
    field("Transparency", s.transparency, Transparency::Alpha);
    field("BleedOn", s.bleedOn);
    field("Bleed", s.bleed);
    field("JobInfo", s.jobInformation);
    field("ShadeBar", s.shadeBar);
    field("ColBar", s.colourBar);
    field("RegMarks", s.regMarks);
    field("RegMarksNeg", s.regMarksNeg);
    field("RegMarkStyle", s.regMarkStyle, 4);
    field("CropMarksStyle", s.cropMarksStyle);
    field("RequirePassword", s.requirePassword);
    field("RequireMasterPassword", s.requireMasterPassword);
    field("Password", stored.password);
    field("MasterPassword", stored.masterPassword);
    field("NoPrint", s.noPrint);
    field("NoModify", s.noModify);
    field("NoCopy", s.noCopy);
    field("NoAnnots", s.noAnnotations);
    field("PDFVersion", stored.version, PDFSettings::PdfX1a);
    field("OptimiseForWeb", s.optimiseForWeb);
    field("OutputType", s.outputType);
    field("Resolution", s.resolution, 0, true);
    field("Impose", s.impose, true);
    field("BleedWarnings", s.bleedWarnings, true);
    field("AspectRatioWarnings", s.aspectRatioWarnings);
    field("BlackBack", s.blackBack);
    field("FontWarnings", s.fontWarnings, true);
    field("ImageResWarning", s.imageResWarning, 200);
    field("PageAsBitmap", s.pageAsBitmap);
    field("NoExtLineStyles", s.noExtLineStyles);
    field("ExpandCurves", s.expandCurves);
    field("NoPolygonClipping", s.noPolygonClipping);
    field("OpenMode", s.openMode);
    field("Transition", s.transition);
    field("Duration", s.duration);
    field("ScalePercent", s.scalePercent, 100, true);
    field("ShowWarnings", s.showWarnings, true);
    field("Loop", s.loop);
    field("ExitSlideshow", s.exitSlideshow);
    field("Profile", stored.profile);
    field("OutputIntent", s.outputIntent);
    field("IsTranformToOutputIntent", s.transformToOutputIntent, false, true);
    field("IsIncludeColourProfiles", s.includeColourProfiles, false, true);
}

// visit(name, field, what an absent value stands for), in the order of writing
void ForEachStoredValue(auto& s, auto visit) {
    const auto value = [&]<class T>(const std::string& name, T& field,
                                    std::optional<std::remove_const_t<T>> absent = T()) {
        visit(name.c_str(), field, absent);
    };
    value("PdfVersion", s.pdfVersion, kept);
    for (int type = 0; type < 3; ++type) {
        value(FormatA("CompressionType %d", type), s.images[type].compression, kept);
        value(FormatA("Compress Quality %d", type), s.images[type].quality, kept);
        value(FormatA("DownSample %d", type), s.images[type].downsample);
        value(FormatA("DownSample Dpi %d", type), s.images[type].resolution, kept);
    }
    value("EmbedFonts", s.embedFonts, true);
    value("ExcludeCommonFonts", s.excludeCommonFonts);
    value("SubsetFonts", s.subsetFonts, true);
    value("SubsetLimit", s.subsetLimit, 100);
    value("ConvertTextToOutlines", s.convertTextToOutlines);
    value("OverprintBlack", s.overprintBlack, true);
    value("OverprintBlackText", s.overprintBlackText, true);
    value("RetainSpotColour", s.retainSpotColour);
    value("IncludeBookmarks", s.includeBookmarks, true);
    value("IncludeHyperlinks", s.includeHyperlinks, true);
    value("IncludePagehints", s.includePageHints, true);
    value("OptimiseForWeb", s.optimiseForWeb, true);
    value("PreviewInAcrobat", s.previewInViewer, true);
    value("ShowWarnings", s.showWarnings, true);
    value("OpenPageFull", s.openPageFull);
    value("OpenPageWidth", s.openPageWidth);
    value("PageAsBitmap", s.pageAsBitmap);
    value("NoExtLineStyles", s.noExtLineStyles);
    value("ExpandCurves", s.expandCurves);
    value("NoPolygonClipping", s.noPolygonClipping);
    value("ImposePages", s.imposePages);
    value("RenderAsBitmap", s.renderAsBitmap);
    value("IncludeNonprintingLayers", s.includeNonPrintingLayers);
    value("HiddenLayersVisible", s.hiddenLayersVisible, true);
    value("OpenMode", s.openMode);
    value("Transition", s.transition);
    value("Loop", s.loop);
    value("ExitSlideshow", s.exitSlideshow, true);
    value("szScalePercent", s.scalePercent, kept);
    value("Duration", s.duration, 5.0f);
    value("ColourSpace", s.colourSpace);
    value("MaskStripSize", s.maskStripSize, kept);
    value("TransAreaDPI", s.transAreaDpi, kept);
    value("TransparencyCapability", s.transparency, Transparency(-1)); // then as suits the version
    value("BleedOn", s.bleedOn);
    value("Bleed", s.bleed, kept);
    value("JobInfo", s.jobInformation);
    value("ShadeBar", s.shadeBar);
    value("ColourBar", s.colourBar);
    value("RegMarks", s.regMarks);
    value("RegMarksNeg", s.regMarksNeg);
    value("RegMArksStyle", s.regMarkStyle, kept);
    value("CropMarksStyle", s.cropMarksStyle);
    value("OutputType", s.outputType);
    value("Resolution", s.resolution, s.webOutput ? 96 : 300);
    value("Impose", s.impose);
    value("BleedWarnings", s.bleedWarnings, !s.webOutput);
    value("AspectRatioWarnings", s.aspectRatioWarnings);
    value("BlackBack", s.blackBack);
    value("OutputIntent", s.outputIntent, kept);
    value("TranformToOutputIntent", s.transformToOutputIntent);
    value("IncludeColourProfiles", s.includeColourProfiles);
    value("LastUsed", s.profileName, s.defaultProfileName);
}

template <class Enum>
void KeepInTable(Enum& value, Enum fallback = {}) {
    if (size_t(value) >= std::size(Kernel::EnumTraits<Enum>::c_names) - 1)
        value = fallback;
}

Transparency GetUsualTransparency(const PDFSettings& settings) {
    return settings.IsAlphaTransparencyAllowed() ? Transparency::Alpha : Transparency::Mask;
}

bool IsPlainName(const CString& name) {
    return name.find_first_of(u"/\\:") == name.npos && name.find(u'\0') == name.npos;
}

} // namespace

// What no table has, and resolutions that nothing can be drawn at
void PDFSettings::MendStoredValues() {
    const PDFSettings usual(webOutput);
    if (pdfVersion < Pdf13 || pdfVersion > PdfX3)
        pdfVersion = usual.pdfVersion;
    KeepInTable(transparency, GetUsualTransparency(*this));
    KeepInTable(colourSpace);
    KeepInTable(openMode);
    KeepInTable(transition);
    KeepInTable(cropMarksStyle);
    KeepInTable(outputType);
    for (size_t type = 0; type < images.size(); ++type) {
        KeepInTable(images[type].compression);
        if (images[type].resolution < 1)
            images[type].resolution = usual.images[type].resolution;
    }
    transAreaDpi = GetRasterDpi();
    if (resolution < 1)
        resolution = usual.resolution;
    if (!std::isfinite(duration))
        duration = usual.duration;
}

// ---- Property trees

bool PDFSettings::GetProperties(IClassProperty* node) const {
    Converted stored{PdfVersion(pdfVersion), ProtectForUser(password), ProtectForUser(masterPassword),
                     profileName == customProfileName ? CString(customMark) : profileName};
    ForEachProperty(
        *this, stored, [&](const char* key, const auto& value, const auto& fallback, bool always) {
            always ? CP_SaveType(node, key, value) : CP_SaveTypeDefault(node, key, value, fallback);
        });
    return true;
}

bool PDFSettings::SetProperties(IClassProperty* node) {
    Converted stored{PdfVersion(pdfVersion)};
    ForEachProperty(*this, stored, [&](const char* key, auto& value, const auto& fallback, bool) {
        CP_LoadTypeDefault(node, key, value, fallback);
    });
    pdfVersion = stored.version;
    if (node->ContainsAttribute("Password") || node->GetLoadDefaults())
        password = UnprotectForUser(stored.password);
    if (node->ContainsAttribute("MasterPassword") || node->GetLoadDefaults())
        masterPassword = UnprotectForUser(stored.masterPassword);
    if (node->ContainsAttribute("Profile"))
        profileName = stored.profile == customMark ? customProfileName : stored.profile;

    const bool noResolution = !node->ContainsAttribute("Resolution") && resolution == 0; // tells the host so
    MendStoredValues();
    ValidateSettings();
    resolution = noResolution ? 0 : resolution;
    return true;
}

// ---- The user's settings

void PDFSettings::SaveSettings() const {
    TCRegistry&             registry = TCAppRegistry::Instance().GetRegistry(0);
    const TCRegistry::Batch batch(registry);
    const std::string       section = ToUtf8(registrySection);
    ForEachStoredValue(*this, [&]<class T>(const char* name, const T& value, const auto&) {
        if constexpr (std::is_same_v<T, CString>)
            registry.Set(section.c_str(), name, value);
        else if constexpr (std::is_floating_point_v<T>)
            registry.Set(section.c_str(), name, Format(u"%g", value));
        else
            registry.Set(section.c_str(), name, int(value));
    });
}

void PDFSettings::LoadSettings() {
    const TCRegistry& registry = TCAppRegistry::Instance().GetRegistry(0);
    const std::string section  = ToUtf8(registrySection);
    ForEachStoredValue(*this, [&]<class T>(const char* name, T& value, const std::optional<T>& absent) {
        value = absent.value_or(value);
        if constexpr (std::is_same_v<T, CString>) {
            registry.Get(section.c_str(), name, value);
        } else if constexpr (std::is_floating_point_v<T>) {
            CString text;
            registry.Get(section.c_str(), name, text);
            const std::string narrow = ToUtf8(text);
            std::string_view  digits = narrow;
            GetValue(digits, value);
        } else {
            value = T(registry.GetInt(section.c_str(), name, int(value)));
        }
    });
    MendStoredValues();

    if (profileName != customProfileName && IsPlainName(profileName)) {
        CString folder;
        registry.Get("Directories", "PublishPDFProfilesDir", folder);
        TCFileName path;
        path.Set(folder, profileName, profileExtension);
        LoadSettings(path);
    }
    ValidateSettings();
}

// ---- Profile files

bool PDFSettings::SaveSettings(const CString& path) const {
    TCCompressionArchive archive;
    if (!archive.NewArchive())
        return false;
    const auto session = TCClassPropertySession::Create();
    session->SetMarshall(&archive);
    return session->GetFork(forkName, true)->WriteObject(GetRuntimeClassName(), this) &&
           session->XMLSaveAllUsedForksToArchive() > 0 && archive.SaveArchive(path);
}

bool PDFSettings::LoadSettings(const CString& path) {
    if (!TCCompressionArchive::IsArchiveFile(path)) {
        const bool read = TCFileName::LoadLegacyClass(path, *this);
        MendStoredValues(); // also of a file that ends too soon
        return read;
    }
    TCCompressionArchive archive;
    if (!archive.OpenArchive(path))
        return false;
    const auto session = TCClassPropertySession::Create();
    session->SetMarshall(&archive);
    session->XMLLoadAllForksFromArchive();
    IClassProperty* const fork = session->GetFork(forkName, false);
    return fork && SetProperties(fork); // a damaged profile must not pass for one of all defaults
}

// ---- Archives

void PDFSettings::Serialize(CArchive& archive) {
    constexpr DWORD magic      = 987654323;
    const int       schema     = TCFF::SerializeSchema(archive, 0, 11);
    const auto      bools      = [&](auto&... fields) { (TCFF::SerializeAsBool(archive, fields), ...); };
    const auto      dwords     = [&](auto&... fields) { (TCFF::SerializeAsDWord(archive, fields), ...); };
    const auto      dropBoolIf = [&](bool present) {
        if (bool dropped = false; present)
            bools(dropped);
    };
    DWORD mark = magic;
    dwords(mark);
    if (mark != magic)
        return;

    auto& [colour, grey, mono] = images;
    dropBoolIf(schema < 7);
    bools(colour.downsample, embedFonts, excludeCommonFonts, subsetFonts, convertTextToOutlines,
          overprintBlack, overprintBlackText, includeBookmarks, includeHyperlinks, includePageHints);
    dropBoolIf(schema < 6);
    dropBoolIf(schema < 6);
    bools(previewInViewer, openPageFull, openPageWidth, imposePages, renderAsBitmap);
    if (schema >= 11)
        bools(includeNonPrintingLayers, hiddenLayersVisible);

    CString unused;
    dwords(colourSpace);
    bools(retainSpotColour);
    TCFF::Serialize(archive, unused);
    dwords(colour.compression);
    if (schema < 7)
        colour.compression = PDFImageSettings::Compression(DWORD(colour.compression) - 1);
    dwords(colour.quality, colour.resolution, maskStripSize, transAreaDpi);
    if (BYTE stored = BYTE(transparency); schema >= 6) {
        TCFF::Serialize(archive, stored);
        transparency = Transparency(stored);
    }
    dropBoolIf(schema == 5);

    bools(bleedOn);
    dwords(bleed);
    bools(jobInformation, shadeBar, colourBar, regMarks, regMarksNeg);
    dwords(regMarkStyle, cropMarksStyle);
    bools(requirePassword, requireMasterPassword);
    for (CString* secret : {&password, &masterPassword}) {
        CString stored = archive.IsStoring() ? ProtectForUser(*secret) : CString();
        TCFF::Serialize(archive, stored);
        if (archive.IsLoading())
            *secret = UnprotectForUser(stored);
    }
    bools(noPrint, noModify, noCopy, noAnnotations);
    dwords(pdfVersion);
    if (schema < 6)
        transparency = GetUsualTransparency(*this);

    if (schema > 0) {
        dropBoolIf(schema < 7);
        dwords(grey.compression);
        bools(grey.downsample);
        dwords(grey.quality, grey.resolution);
        dropBoolIf(schema < 7);
        dwords(mono.compression);
        bools(mono.downsample);
        dwords(mono.resolution);
    }
    if (schema > 1)
        bools(optimiseForWeb);
    if (schema > 2) {
        dwords(outputType, resolution);
        bools(impose, bleedWarnings, aspectRatioWarnings, blackBack, fontWarnings);
        dwords(imageResWarning);
    }
    if (schema > 3)
        bools(pageAsBitmap);
    if (schema >= 8) {
        dwords(openMode, transition);
        TCFF::Serialize(archive, duration);
    }
    if (schema >= 9)
        bools(showWarnings);
    if (schema >= 10)
        bools(loop, exitSlideshow);
    if (archive.IsLoading())
        MendStoredValues();
}

} // namespace TovixGDI
