// The four stored forms of the PDF settings. Their keys, misspelt or not, and their defaults stand in files.

#include "src/pdf/PDFSettings.h"

#include "platform/common/ProtectedText.h"
#include "platform/common/Registry.h"
#include "platform/objects/Archive.h"
#include "platform/objects/CompressionArchive.h"
#include "platform/objects/Fields.h"

#include <cmath>
#include <functional>
#include <optional>
#include <vector>

namespace TovixGDI {
namespace {

using Transparency = CompositeSettings::Transparency;

constexpr const char*         forkName    = "document";
constexpr const char *        passwordKey = "Password", *masterPasswordKey = "MasterPassword";
// In property trees the custom profile goes by this mark instead of customProfileName.
// GetProperties puts it in and SetProperties turns it back.
constexpr std::u16string_view customMark = u"#custom#";
// Given to Absent, it leaves a row without a fallback, so a load from the user's settings starts
// from what the member already holds.
constexpr auto                kept       = std::nullopt;

// A setting in property trees and in the user's settings. Unless it is told otherwise, it has the same name
// and the same default in both. The owner is the base that declares it.
template <class Class, class T, class Owner = Class>
struct Setting {
    using Property = TovixFields::Field<Class, T>;

    // T is deduced from the member pointer alone, because type_identity_t keeps the fallback out
    // of the deduction; a plain 300 thus converts to the member's own type. The one fallback
    // serves as the default in trees and, until Absent changes it, as the value for the user's
    // settings.
    Setting(T Class::*field, const char* key, std::type_identity_t<T> fallback = {})
        : property(Property(field, key).Default(fallback)), member(field), name(key), absent(fallback) {}

    // The call before the comma changes the property in place and its result is dropped. What is
    // passed on is the row itself, so that such calls can be chained on a temporary.
    Setting&& Always() && { return std::move(property).Always(), std::move(*this); }
    Setting&& KeptIfAbsent() && { return std::move(property).KeptIfAbsent(), std::move(*this); }
    Setting&& Stored(typename Property::Saver save, typename Property::Loader load) && {
        return std::move(property).Stored(save, load), std::move(*this);
    }

    // In the user's settings
    Setting&& OnlyInTrees() && { return std::move(*this).Named(nullptr); }
    // A null name keeps the row out of Table::Save and Table::Load, while trees go on using the
    // key held in the property.
    Setting&& Named(const char* other) && { return name = other, std::move(*this); }
    Setting&& Absent(std::optional<T> value) && { return absent = value, std::move(*this); }

    // Bools and enums go in as integers, floating-point values as text of six significant digits:
    // 1234567.0 becomes 1.23457e+06. A type that fits no branch, such as the images, writes
    // nothing, yet its row still compiles.
    void Save(TCRegistry& registry, const char* section, const char* under, const T& value) const {
        if constexpr (std::is_same_v<T, CString>)
            registry.Set(section, under, value);
        else if constexpr (std::is_floating_point_v<T>)
            registry.Set(section, under, Format(u"%g", value));
        else if constexpr (std::is_scalar_v<T>)
            registry.Set(section, under, int(value));
    }

    void Load(const TCRegistry& registry, const char* section, const char* under, T& value) const {
        // The fallback has to be in place before the read, because the branches below start from
        // the member; GetInt, for one, is handed it as its last argument.
        value = absent.value_or(value);
        if constexpr (std::is_same_v<T, CString>) {
            registry.Get(section, under, value);
        } else if constexpr (std::is_floating_point_v<T>) {
            CString text;
            registry.Get(section, under, text);
            const std::string narrow = ToUtf8(text);
            // This view only looks into narrow, which therefore has to live until GetValue is
            // done.
            std::string_view  digits = narrow;
            GetValue(digits, value);
        } else if constexpr (std::is_scalar_v<T>) {
            // The number is cast to T unchecked, so an enum can come out beyond its names.
            // MendStoredValues has to run afterwards, as it does in LoadSettings.
            value = T(registry.GetInt(section, under, int(value)));
        }
    }

    Property property;
    T Class::*       member;
    const char*      name;
    std::optional<T> absent; // none: the member stays as it is
};

// Stands in for a value of whatever type a member has. The conversion needs no body, since it is
// named only inside a requires expression, which is not evaluated.
struct Anything {
    template <class T>
    operator T() const;
};

// Of a struct without a constructor
template <class Struct, class... Found>
constexpr int CountMembers() {
    // Adds one initialiser at a time until the braces take no more. For a struct of three members,
    // lists of one, two and three compile and a list of four does not, so the recursion stops with
    // three in Found.
    if constexpr (requires { Struct{Found()..., Anything()}; })
        return CountMembers<Struct, Found..., Anything>();
    else
        return sizeof...(Found);
}

template <class Class>
class Table {
public:
    // Splits each row in two: a Field for the trees and a Value for the user's settings. Both
    // lists keep the order of the arguments, so moving a row in the call moves it in the tree.
    template <class... Types, class... Owners>
    Table(Setting<Class, Types, Owners>&&... settings)
        : properties(TovixFields::Field<Class, Types>(settings.property)...), values{Value(settings)...} {
        // Owners is the class that declares each member, so this compares the rows for members of
        // PDFOptions with the number of members it has. Adding a member there without a row in
        // GetTable stops the build. The image tables hold no options and are exempt.
        static_assert(std::is_same_v<Class, PDFImageSettings> ||
                          (std::is_same_v<Owners, PDFOptions> + ...) == CountMembers<PDFOptions>(),
                      "An option that has no row is lost");
    }

    // In the user's settings
    void Save(TCRegistry& registry, const std::string& section, const Class& object,
              const std::string& suffix = {}) const {
        // The suffix is joined to the name for this call only: "Compress Quality" with the suffix
        // " 1" is stored under "Compress Quality 1". The text made by c_str() lasts until the call
        // returns.
        for (const Value& value : values)
            if (value.name)
                value.save(registry, section.c_str(), (value.name + suffix).c_str(), object);
    }

    void Load(const TCRegistry& registry, const std::string& section, Class& object,
              const std::string& suffix = {}) const {
        for (const Value& value : values)
            if (value.name)
                value.load(registry, section.c_str(), (value.name + suffix).c_str(), object);
    }

    const TovixFields::List<Class> properties;

private:
    // Hides the type T of a row behind two functions, so that rows for bools, numbers and strings
    // fit into one vector.
    struct Value {
        template <class T, class Owner>
        explicit Value(const Setting<Class, T, Owner>& setting) : name(setting.name) {
            // The capture copies the whole row, although the parameter is a reference. It must,
            // because the rows are temporaries that are gone once the table has been built, while
            // these functions live as long as the table.
            save = [=](TCRegistry& registry, const char* section, const char* under, const Class& object) {
                setting.Save(registry, section, under, object.*setting.member);
            };
            load = [=](const TCRegistry& registry, const char* section, const char* under, Class& object) {
                setting.Load(registry, section, under, object.*setting.member);
            };
        }

        const char*                                                              name;
        std::function<void(TCRegistry&, const char*, const char*, const Class&)> save;
        std::function<void(const TCRegistry&, const char*, const char*, Class&)> load;
    };

    const std::vector<Value> values;
};

// In the user's settings the names are followed by the number of the type.
const Table<PDFImageSettings>& GetImageTable(size_t type) {
    // The tree names differ from type to type, because all three types share one node. The names
    // for the user's settings are the same for each and rely on the suffix to tell them apart.
    // Quality 9 and the dpi are defaults for trees only; Absent(kept) leaves the member alone in
    // the other form.
    const auto make = [](const char* reduce, const char* compression, const char* quality,
                         const char* resolution, int dpi) {
        using S = PDFImageSettings;
        return Table<S>(Setting(&S::downsample, reduce).Named("DownSample"),
                        Setting(&S::compression, compression).Named("CompressionType").Absent(kept),
                        Setting(&S::quality, quality, 9).Named("Compress Quality").Absent(kept),
                        Setting(&S::resolution, resolution, dpi).Named("DownSample Dpi").Absent(kept));
    };
    // The order is that of PDFSettings::images: colour, grey, mono. Serialize unpacks the array in
    // the same order. The index is not checked, so type has to be below three.
    static const Table<PDFImageSettings> tables[] = {
        make("ColourDownSample", "ColourCompressionType", "ColourCompressQuality", "ColourDownSampleDPI",
             300),
        make("GreyDownSample", "GreyCompressionType", "GreyCompressQuality", "GreyDownSampleDPI", 300),
        make("MonoDownSample", "MonoCompressionType", "MonoCompressQuality", "MonoDownSampleDPI", 1200)};
    return tables[type];
}

// ---- What is stored otherwise than it is held

using Images = decltype(PDFSettings::images);

// The key is ignored: the rows of each type go straight onto the node of the other settings. Their
// names must therefore differ from every key in GetTable.
bool SaveImages(IClassProperty* node, const char*, const Images& images) {
    for (size_t type = 0; type < images.size(); ++type)
        GetImageTable(type).properties.Save(node, images[type]);
    return true;
}

bool LoadImages(IClassProperty* node, const char*, Images& images) {
    for (size_t type = 0; type < images.size(); ++type)
        GetImageTable(type).properties.Load(node, images[type]);
    return true;
}

// The tree receives what ProtectForUser makes of the password, not the password as it is held.
bool SaveSecret(IClassProperty* node, const char* key, const CString& secret) {
    CP_SaveTypeDefault(node, key, ProtectForUser(secret));
    return true;
}

// If the key is missing, the password stays as it was, unless the node asks for defaults. The
// result is true either way, so a tree without a password does not count as a failed load.
bool LoadSecret(IClassProperty* node, const char* key, CString& secret) {
    if (CString stored; CP_LoadType(node, key, stored) || node->GetLoadDefaults())
        secret = UnprotectForUser(stored);
    return true;
}

// The member is an int, but it passes through the tree as a PdfVersion. Saving and loading have to
// name the same default, or a version left out for being the default would come back as another.
bool SaveVersion(IClassProperty* node, const char* key, const int& version) {
    CP_SaveTypeDefault(node, key, PDFSettings::PdfVersion(version), PDFSettings::PdfX1a);
    return true;
}

bool LoadVersion(IClassProperty* node, const char* key, int& version) {
    auto stored = PDFSettings::PdfVersion(version);
    CP_LoadTypeDefault(node, key, stored, PDFSettings::PdfX1a);
    version = stored;
    return true;
}

// ---- All settings, in the order of the tree

template <class Base, class T>
Setting<PDFSettings, T, Base> Own(T Base::*member, const char* key, std::type_identity_t<T> fallback = {}) {
    // For &S::embedFonts the language gives a pointer to a member of the base that declares it, so
    // Base is found by deduction. The pointer then converts to one of PDFSettings, and Base lives
    // on only as the Owner that Table counts.
    return {member, key, fallback};
}

const Table<PDFSettings>& GetTable() {
    using S = PDFSettings;
    // Built on the first call and shared afterwards. Where a row has Absent, the two forms differ
    // on a missing value: ImposePages becomes true from a tree but false from the user's settings,
    // and Duration becomes 0 or 5.
    static const Table<S> table{
        Own(&S::embedFonts, "EmbedFonts", true),
        Own(&S::excludeCommonFonts, "ExcludeCommonFonts"),
        Own(&S::subsetFonts, "SubsetFonts", true),
        Own(&S::subsetLimit, "SubsetLimit", 100),
        Own(&S::convertTextToOutlines, "ConvertTextToOutlines"),
        Own(&S::overprintBlack, "OverprintBlack", true),
        Own(&S::overprintBlackText, "OverprintBlackText", true),
        Own(&S::includeBookmarks, "IncludeBookmarks", true),
        Own(&S::includeHyperlinks, "IncludeHyperlinks", true),
        Own(&S::includePageHints, "IncludePagehints", true),
        Own(&S::previewInViewer, "PreviewInAcrobat", true),
        Own(&S::openPageFull, "OpenPageFull"),
        Own(&S::openPageWidth, "OpenPageWidth"),
        Own(&S::imposePages, "ImposePages", true).Absent(false),
        Own(&S::renderAsBitmap, "RenderFillsAsBitmap").Named("RenderAsBitmap"),
        Own(&S::includeNonPrintingLayers, "IncludeNonPrintingLayers").Named("IncludeNonprintingLayers"),
        Own(&S::hiddenLayersVisible, "HiddenLayersVisible", true),
        Own(&S::colourSpace, "ColourSpace"),
        Own(&S::retainSpotColour, "RetainSpotColour"),
        Own(&S::images, "Images").Stored(SaveImages, LoadImages).OnlyInTrees(),
        Own(&S::maskStripSize, "MaskStripSize", 5000).Absent(kept),
        Own(&S::transAreaDpi, "TransAreaDPI", 300).Absent(kept),
        Own(&S::transparency, "Transparency", Transparency::Alpha)
            .Named("TransparencyCapability")
            .Absent(Transparency(-1)),
        Own(&S::bleedOn, "BleedOn"),
        Own(&S::bleed, "Bleed").Absent(kept),
        Own(&S::jobInformation, "JobInfo"),
        Own(&S::shadeBar, "ShadeBar"),
        Own(&S::colourBar, "ColBar").Named("ColourBar"),
        Own(&S::regMarks, "RegMarks"),
        Own(&S::regMarksNeg, "RegMarksNeg"),
        Own(&S::regMarkStyle, "RegMarkStyle", 4).Named("RegMArksStyle").Absent(kept),
        Own(&S::cropMarksStyle, "CropMarksStyle"),
        Own(&S::requirePassword, "RequirePassword").OnlyInTrees(),
        Own(&S::requireMasterPassword, "RequireMasterPassword").OnlyInTrees(),
        Own(&S::password, passwordKey).Stored(SaveSecret, LoadSecret).OnlyInTrees(),
        Own(&S::masterPassword, masterPasswordKey).Stored(SaveSecret, LoadSecret).OnlyInTrees(),
        Own(&S::noPrint, "NoPrint").OnlyInTrees(),
        Own(&S::noModify, "NoModify").OnlyInTrees(),
        Own(&S::noCopy, "NoCopy").OnlyInTrees(),
        Own(&S::noAnnotations, "NoAnnots").OnlyInTrees(),
        Own(&S::pdfVersion, "PDFVersion", PDFSettings::PdfX1a)
            .Stored(SaveVersion, LoadVersion)
            .Named("PdfVersion")
            .Absent(kept),
        Own(&S::optimiseForWeb, "OptimiseForWeb").Absent(true),
        Own(&S::outputType, "OutputType"),
        Own(&S::resolution, "Resolution").Always().Absent(kept),
        Own(&S::impose, "Impose", true).Absent(false),
        Own(&S::bleedWarnings, "BleedWarnings", true).Absent(kept),
        Own(&S::aspectRatioWarnings, "AspectRatioWarnings"),
        Own(&S::blackBack, "BlackBack"),
        Own(&S::fontWarnings, "FontWarnings", true).OnlyInTrees(),
        Own(&S::imageResWarning, "ImageResWarning", 200).OnlyInTrees(),
        Own(&S::pageAsBitmap, "PageAsBitmap"),
        Own(&S::noExtLineStyles, "NoExtLineStyles"),
        Own(&S::expandCurves, "ExpandCurves"),
        Own(&S::noPolygonClipping, "NoPolygonClipping"),
        Own(&S::openMode, "OpenMode"),
        Own(&S::transition, "Transition"),
        Own(&S::duration, "Duration").Absent(5.0f),
        Own(&S::scalePercent, "ScalePercent", 100).Always().Named("szScalePercent").Absent(kept),
        Own(&S::showWarnings, "ShowWarnings", true),
        Own(&S::loop, "Loop"),
        Own(&S::exitSlideshow, "ExitSlideshow").Absent(true),
        Own(&S::profileName, "Profile").KeptIfAbsent().Named("LastUsed").Absent(kept),
        Own(&S::outputIntent, "OutputIntent").Absent(kept),
        Own(&S::transformToOutputIntent, "IsTranformToOutputIntent").Always().Named("TranformToOutputIntent"),
        Own(&S::includeColourProfiles, "IsIncludeColourProfiles").Always().Named("IncludeColourProfiles")};
    return table;
}

// The last entry of c_names does not count as a value: with five entries, 0 to 3 are kept and 4 is
// replaced by the fallback.
template <class Enum>
void KeepInTable(Enum& value, Enum fallback = {}) {
    // The cast to size_t lets one comparison catch both ends, since a negative value turns into a
    // huge one.
    if (size_t(value) >= std::size(Kernel::EnumTraits<Enum>::c_names) - 1)
        value = fallback;
}

// Serves two cases: a stored transparency out of range, and archives of a schema below 6, which
// hold none.
Transparency GetUsualTransparency(const PDFSettings& settings) {
    return settings.IsAlphaTransparencyAllowed() ? Transparency::Alpha : Transparency::Mask;
}

// The name becomes part of a path in LoadSettings. Separators and colons are refused so that it
// names a file and not another folder: "Print" passes, "a/b" and "c:x" do not. A null character
// could cut the name short.
bool IsPlainName(const CString& name) {
    return name.find_first_of(u"/\\:") == name.npos && name.find(u'\0') == name.npos;
}

} // namespace

// What no table has, and resolutions that nothing can be drawn at
void PDFSettings::MendStoredValues() {
    // A new object of the same webOutput supplies the replacements, so web and print settings can
    // each fall back to their own.
    const PDFSettings usual(webOutput);
    if (pdfVersion < Pdf13 || pdfVersion > PdfX3)
        pdfVersion = usual.pdfVersion;
    // The version is mended before this, so that the settings are asked about transparency with a
    // version in range. The user's settings rely on this line: a missing transparency is loaded as
    // -1, which is out of range and so gives way to the usual one.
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
    // This also replaces 0, which SetProperties has to put back where it means that no resolution
    // was given.
    if (resolution < 1)
        resolution = usual.resolution;
    // Text from the user's settings can hold a duration that is infinite or not a number. A finite
    // one is kept, even if negative.
    if (!std::isfinite(duration))
        duration = usual.duration;
}

// ---- Property trees

bool PDFSettings::GetProperties(IClassProperty* node) const {
    // A copy is saved because the mark for the custom profile belongs in the tree only; this
    // object has to keep its name.
    PDFSettings stored(*this);
    if (profileName == customProfileName)
        stored.profileName = customMark;
    const auto keep = [&](bool required, const CString& secret, const CString& sealed, const char* key) {
        // A sealed text is one that SetProperties found in the tree but could not turn into a
        // password. Writing it back unchanged keeps it from being lost when the settings are saved
        // again.
        if (required && secret.empty() && !sealed.empty())
            CP_SaveType(node, key, sealed);
        CString written;
        // Reads the key back: a required password that is held but has left nothing in the tree
        // makes the whole save fail. Without a password in hand there is nothing to compare, and
        // the result is true.
        return !required || secret.empty() || (CP_LoadType(node, key, written) && !written.empty());
    };
    // The table has to be saved first, because keep writes over or reads back the keys that it has
    // written.
    return GetTable().properties.Save(node, stored) &&
           keep(requirePassword, password, sealedPassword, passwordKey) &&
           keep(requireMasterPassword, masterPassword, sealedMasterPassword, masterPasswordKey);
}

bool PDFSettings::SetProperties(IClassProperty* node) {
    GetTable().properties.Load(node, *this);
    // Runs after the table has been loaded, since only then is it known whether a password came
    // out empty. In that case the stored text is kept as it stands, for GetProperties.
    for (const auto& [key, secret, sealed] : {std::tuple(passwordKey, &password, &sealedPassword),
                                              {masterPasswordKey, &masterPassword, &sealedMasterPassword}}) {
        // Cleared in any case, so that a text from a tree loaded earlier is not written into the
        // next one.
        sealed->clear();
        if (secret->empty())
            CP_LoadType(node, key, *sealed);
    }
    if (profileName == customMark)
        profileName = customProfileName;

    // Has to be worked out before mending, which turns 0 into the usual resolution. A tree without
    // the attribute thus ends with 0 again, while a 0 that was stored stays mended.
    const bool noResolution = !node->ContainsAttribute("Resolution") && resolution == 0; // tells the host so
    MendStoredValues();
    ValidateSettings();
    resolution = noResolution ? 0 : resolution;
    return true;
}

// ---- The user's settings

void PDFSettings::SaveSettings() const {
    TCRegistry&             registry = TCAppRegistry::Instance().GetRegistry(0);
    // Needs a name, although nothing uses it: an unnamed object would be gone at the end of the
    // line, before the first value is written.
    const TCRegistry::Batch batch(registry);
    const std::string       section = ToUtf8(registrySection);
    GetTable().Save(registry, section, *this);
    for (size_t type = 0; type < images.size(); ++type)
        GetImageTable(type).Save(registry, section, images[type], FormatA(" %d", type));
}

void PDFSettings::LoadSettings() {
    const TCRegistry& registry = TCAppRegistry::Instance().GetRegistry(0);
    const std::string section  = ToUtf8(registrySection);

    // These defaults depend on the object.
    resolution    = webOutput ? 96 : 300;
    bleedWarnings = !webOutput;
    profileName   = defaultProfileName;
    // The rows for these three members have Absent(kept), so the values set above survive where
    // nothing is stored.
    GetTable().Load(registry, section, *this);
    for (size_t type = 0; type < images.size(); ++type)
        GetImageTable(type).Load(registry, section, images[type], FormatA(" %d", type));
    // Comes before the profile is read, because the values from the registry are what remains if
    // that fails.
    MendStoredValues();

    // The custom profile is not looked up as a file; its settings are those just read from the
    // registry.
    if (profileName != customProfileName && IsPlainName(profileName)) {
        CString folder;
        registry.Get("Directories", "PublishPDFProfilesDir", folder);
        TCFileName path;
        path.Set(folder, profileName, profileExtension);
        // The result is not used: if the profile cannot be opened, the settings from the registry
        // stand.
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
    // The session holds a pointer to the archive. The archive is declared first and so is
    // destroyed last.
    session->SetMarshall(&archive);
    // Each step needs the one before: the object goes into the fork, the forks into the archive,
    // the archive into the file. The first failure ends the chain, and SaveArchive is not reached
    // if no fork was written.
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
    // The fold runs from left to right, so the order of the arguments is the order in the archive.
    // The same lines store and load; changing their order makes existing files unreadable.
    const auto      bools      = [&](auto&... fields) { (TCFF::SerializeAsBool(archive, fields), ...); };
    const auto      dwords     = [&](auto&... fields) { (TCFF::SerializeAsDWord(archive, fields), ...); };
    // Passes over a bool that only older schemas have, so that the fields after it are read from
    // the right place. At schema 11 none of the conditions given to it holds.
    const auto      dropBoolIf = [&](bool present) {
        if (bool dropped = false; present)
            bools(dropped);
    };
    DWORD mark = magic;
    dwords(mark);
    // On loading, a wrong mark ends the read before any member has been changed.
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
    // Below schema 7 the colour compression was stored one higher, so 1 becomes 0. A stored 0
    // wraps round to the largest DWORD, which MendStoredValues then replaces as out of range.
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
    // Can only be settled here, after pdfVersion has been read; the place for transparency further
    // up is empty in these schemas.
    if (schema < 6)
        transparency = GetUsualTransparency(*this);

    // From here on each block belongs to the schemas that have it, and members of a later one stay
    // as they are: schema 2 brings optimiseForWeb but leaves outputType alone. The mono quality
    // has no place in any schema.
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
