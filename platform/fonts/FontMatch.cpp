// Finding the installed face that serves a description

#include "platform/fonts/FontEngine.h"

#include "platform/base/ByteReader.h"
#include "platform/base/Text.h"
#include "platform/base/Verify.h"
#include "platform/common/AskingThread.h"
#include "platform/fonts/EmbeddedFont.h"
#include "platform/fonts/SymbolFont.h"

#include <fontconfig/fontconfig.h>

#include <algorithm>
#include <atomic>
#include <map>
#include <mutex>
#include <ranges>
#include <set>
#include <utility>

namespace TovixFonts {
namespace {

using Pattern = std::unique_ptr<FcPattern, Freeing<FcPatternDestroy>>;
using FontSet = std::unique_ptr<FcFontSet, Freeing<FcFontSetDestroy>>;

constexpr BYTE symbolCharSet = 2;

struct Request {
    CString          family;
    int              weight;
    bool             italic, symbols, embedded;
    std::string_view kind, language; // of what stands in for a family that is not installed
    unsigned         asking = 0;     // the thread, where documents have brought such a family

    auto operator<=>(const Request&) const = default;
};

const char* KindOf(BYTE pitchAndFamily) {
    constexpr const char* byFamily[] = {"sans-serif", "serif",   "sans-serif",
                                        "monospace",  "cursive", "fantasy"};
    const size_t          family     = pitchAndFamily >> 4;
    const bool            fixedPitch = (pitchAndFamily & 3) == 1;
    return fixedPitch ? "monospace" : byFamily[family < std::size(byFamily) ? family : 0];
}

// For text that few faces have; empty: any will do
const char* LanguageOf(BYTE charSet) {
    constexpr std::pair<BYTE, const char*> languages[] = {
        {128, "ja"}, {129, "ko"}, {134, "zh-cn"}, {136, "zh-tw"}};
    const auto found = std::ranges::find(languages, charSet, &std::pair<BYTE, const char*>::first);
    return found == std::end(languages) ? "" : found->second;
}

// None: it is not known for signs.
Symbols FindKnownSymbols(const CString& family) {
    constexpr std::pair<std::u16string_view, Symbols> known[] = {
        {u"Symbol", Symbols::Greek},      {u"Wingdings", Symbols::Dingbats},
        {u"Webdings", Symbols::Web},      {u"Wingdings 2", Symbols::MoreDingbats},
        {u"MT Extra", Symbols::Formulas}, {u"Wingdings 3", Symbols::Arrows}};
    for (const auto& [name, symbols] : known)
        if (!CompareNoCase(family, name))
            return symbols;
    return Symbols::None;
}

CString FamilyOf(const LOGFONTW& font) {
    return {font.lfFaceName, std::ranges::find(font.lfFaceName, u'\0')};
}

const FcChar8* Chars(const char* text) { return reinterpret_cast<const FcChar8*>(text); }

std::string TextOf(const FcPattern* font, const char* property) {
    FcChar8* value = nullptr;
    FcPatternGetString(font, property, 0, &value);
    return value ? reinterpret_cast<const char*>(value) : "";
}

bool IsType1(const FcPattern* font) { return TextOf(font, FC_FONTFORMAT) == "Type 1"; }

Pattern PatternFor(const FcChar8* family) {
    Pattern pattern(FcPatternCreate());
    if (!pattern)
        throw std::bad_alloc();
    if (*family)
        FcPatternAddString(pattern.get(), FC_FAMILY, family);
    return pattern;
}

FontFace::Ptr MakeEmptyFace() {
    const auto face  = std::make_shared<FontFace>();
    face->weight     = FW_NORMAL;
    face->unitsPerEm = 1000;
    face->ascent = face->lineAscent = 800;
    face->descent = face->lineDescent = 200;
    face->average = face->widest = 500;
    return face;
}

// Short of memory it would find too few fonts for as long as the process lives, and write caches without
// them, which then hold for all programs of the user. So the room for them is tried first.
FcConfig* LoadFonts() {
    constexpr size_t enough = 32 << 20;
                     operator delete(operator new(enough)); // so written, it is not optimised away
    if (FcConfig* const fonts = FcInitLoadConfigAndFonts())
        return fonts;
    throw std::bad_alloc();
}

struct Embedded {
    FontFace::Ptr face;
    unsigned      maker; // as AskingThread counts them
};

class Catalogue {
public:
    static Catalogue& Instance() {
        static Catalogue catalogue;
        return catalogue;
    }

    FontFace::Ptr Match(Request request) {
        constexpr size_t      mostRemembered = 4096; // names come from documents
        const std::lock_guard lock(mutex);
        if (!ListEmbedded(request.family).empty())
            request.asking = AskingThread::Get();
        if (const auto known = matches.find(request); known != matches.end())
            return known->second;
        if (matches.size() >= mostRemembered)
            matches.clear();
        return matches.emplace(request, Search(request)).first->second;
    }

    std::vector<FontFace::Ptr> Family(const std::string& name) {
        const std::lock_guard lock(mutex);
        return ListInstalled(name);
    }

    void Embed(const FontFace::Ptr& face, bool present) {
        const std::lock_guard lock(mutex);
        if (present)
            embedded.push_back({face, AskingThread::Get()});
        else
            std::erase_if(embedded, [&](const Embedded& each) { return each.face == face; });
        matches.clear();
        ++embeddings;
        areEmbedded = !embedded.empty();
    }

    static inline std::atomic<uint32_t> embeddings  = 0; // and their ends
    static inline std::atomic<bool>     areEmbedded = false;

    std::string FindType1(const std::string& name) const {
        const auto found = type1Files.find(name);
        return found != type1Files.end() ? found->second : "";
    }

private:
    Catalogue() {
        const FcFontSet* const all = FcConfigGetFonts(config.get(), FcSetSystem);
        for (int i = 0; all && i < all->nfont; ++i) {
            const std::string name = TextOf(all->fonts[i], FC_POSTSCRIPT_NAME);
            if (!name.empty() && IsType1(all->fonts[i]))
                type1Files.emplace(name, TextOf(all->fonts[i], FC_FILE));
            else if (!name.empty())
                newerFonts.insert(name);
        }
    }

    // The latest first. Where the asking thread has brought some, only those
    std::vector<FontFace::Ptr> ListEmbedded(const CString& family) const {
        std::vector<FontFace::Ptr> own, others;
        for (const auto& [face, maker] : embedded | std::views::reverse)
            if (CompareNoCase(face->family, family) == 0)
                (maker == AskingThread::Get() ? own : others).push_back(face);
        return own.empty() ? others : own;
    }

    // The family itself, else the first with its metrics: those are bound as strongly as the name asked for.
    std::vector<FontFace::Ptr> ListInstalled(const std::string& name) {
        const Pattern pattern = PatternFor(Chars(name.c_str()));
        std::vector   found   = List(Chars(name.c_str()));
        FcConfigSubstitute(config.get(), pattern.get(), FcMatchPattern);
        FcValue        alias;
        FcValueBinding binding;
        for (int i = 0; found.empty() && FcPatternGetWithBinding(pattern.get(), FC_FAMILY, i, &alias,
                                                                 &binding) == FcResultMatch;
             ++i)
            if (alias.type == FcTypeString && binding == FcValueBindingStrong)
                found = List(alias.u.s);
        return found.empty() ? ListEmbedded(FromUtf8(name)) : found;
    }

    Symbols FindSymbols(const Request& request) {
        if (const Symbols known = FindKnownSymbols(request.family);
            known != Symbols::None || !request.symbols)
            return known;
        return request.family.empty() || !ListInstalled(ToUtf8(request.family)).empty() ? Symbols::Plain
                                                                                        : Symbols::Unknown;
    }

    FontFace::Ptr Search(const Request& request) {
        if (const std::vector own = ListEmbedded(request.family);
            !own.empty() && (request.embedded || List(Chars(ToUtf8(request.family).c_str())).empty()))
            return std::ranges::min(own, {}, [&](const FontFace::Ptr& face) {
                return std::pair(face->italic != request.italic, std::abs(face->weight - request.weight));
            });

        const Pattern pattern = PatternFor(Chars(ToUtf8(request.family).c_str()));
        const Symbols symbols = FindSymbols(request);
        if (symbols >= Symbols::Dingbats) // when it is missing, a face that has such signs
            FcPatternAddString(pattern.get(), FC_FAMILY, Chars("DejaVu Sans"));
        FcPatternAddWeak(pattern.get(), FC_FAMILY, {FcTypeString, {.s = Chars(request.kind.data())}}, FcTrue);
        if (!request.language.empty())
            FcPatternAddString(pattern.get(), FC_LANG, Chars(request.language.data()));
        FcPatternAddInteger(pattern.get(), FC_WEIGHT, FcWeightFromOpenType(request.weight));
        FcPatternAddInteger(pattern.get(), FC_SLANT, request.italic ? FC_SLANT_ITALIC : FC_SLANT_ROMAN);
        FcConfigSubstitute(config.get(), pattern.get(), FcMatchPattern);
        FcDefaultSubstitute(pattern.get());

        FcResult      result;
        const FontSet sorted(FcFontSort(config.get(), pattern.get(), FcFalse, nullptr, &result));
        for (int i = 0; sorted && i < sorted->nfont; ++i)
            if (FontFace::Ptr face = Open(sorted->fonts[i], symbols))
                return face;
        if (!std::exchange(toldOfNone, true))
            TCTraceError("No font is installed, and text is missing");
        return empty;
    }

    // Upright before italic, light before heavy. Of a face that several files hold, the newest counts alone.
    std::vector<FontFace::Ptr> List(const FcChar8* family) {
        const std::unique_ptr<FcObjectSet, Freeing<FcObjectSetDestroy>> wanted(
            FcObjectSetBuild(FC_FILE, FC_INDEX, FC_FONTFORMAT, FC_FONTVERSION, FC_POSTSCRIPT_NAME, nullptr));
        const FontSet              set(FcFontList(config.get(), PatternFor(family).get(), wanted.get()));
        const std::span            fonts(set ? set->fonts : nullptr, set ? set->nfont : 0);
        std::vector<FontFace::Ptr> found;
        std::ranges::sort(fonts, {}, [](const FcPattern* font) {
            int version = 0;
            FcPatternGetInteger(font, FC_FONTVERSION, 0, &version);
            return std::pair(-version, TextOf(font, FC_FILE));
        });
        for (FcPattern* const font : fonts)
            if (FontFace::Ptr face = Open(font, Symbols::None))
                found.push_back(std::move(face));

        const auto style = [](const FontFace::Ptr& face) {
            return std::tie(face->italic, face->weight, face->fullName, face->index);
        };
        std::ranges::stable_sort(found, {}, style);
        const auto older = std::ranges::unique(found, {}, style);
        found.erase(older.begin(), older.end());
        return found;
    }

    // Null for what cannot be drawn, such as bitmap fonts, and for a Type 1 font that another file holds too
    FontFace::Ptr Open(FcPattern* font, Symbols symbols) {
        const std::string file = TextOf(font, FC_FILE), name = TextOf(font, FC_POSTSCRIPT_NAME);
        if (IsType1(font) && !name.empty() && (newerFonts.contains(name) || FindType1(name) != file))
            return nullptr;
        int index = 0;
        FcPatternGetInteger(font, FC_INDEX, 0, &index);

        const std::tuple key(file, index, symbols);
        const auto       known = faces.find(key);
        return known != faces.end() ? known->second
                                    : faces.emplace(key, LoadFace(file, index, symbols)).first->second;
    }

    std::mutex                                                     mutex;
    const std::unique_ptr<FcConfig, Freeing<FcConfigDestroy>>      config{LoadFonts()};
    const FontFace::Ptr                                            empty = MakeEmptyFace();
    std::map<Request, FontFace::Ptr>                               matches;
    std::map<std::tuple<std::string, int, Symbols>, FontFace::Ptr> faces;
    std::vector<Embedded>                                          embedded;
    bool                                                           toldOfNone = false;

    // By PostScript name; they never change.
    std::map<std::string, std::string> type1Files;
    std::set<std::string>              newerFonts;
};

// Of a file that is cut short the letters beyond its end would be missing without a word. No letter needs its
// signature, its time stamp, the names of its glyphs, or what tells of some sizes.
bool IsCutShort(std::span<const BYTE> file) {
    constexpr std::string_view spare = "DSIG FFTM gasp hdmx LTSH meta post VDMX";
    constexpr DWORD  collection = 0x74746366, plain[] = {0x00010000, 0x4F54544F, 0x74727565}; // OTTO, true
    const ByteReader whole(file);
    ByteReader       directory = whole;
    DWORD            kind      = directory.BigU32();
    if (kind == collection) {
        directory.Take(8);
        const DWORD first = directory.BigU32();
        directory         = whole;
        directory.Take(first);
        kind = directory.BigU32();
    }
    if (std::ranges::find(plain, kind) == std::end(plain))
        return false; // of another format
    const int tables = directory.BigU16();
    directory.Take(6);
    for (int i = 0; i < tables && !directory.IsBad(); ++i) {
        const std::span<const BYTE> tag = directory.Block(4);
        directory.Take(4);
        const DWORD offset = directory.BigU32(), length = directory.BigU32();
        if (whole.Part(offset, length).IsBad() &&
            spare.find({reinterpret_cast<const char*>(tag.data()), tag.size()}) == spare.npos)
            return true;
    }
    return directory.IsBad();
}

} // namespace

FontFace::Ptr FontFace::Match(const LOGFONTW& font) {
    return Catalogue::Instance().Match(
        {FamilyOf(font), font.lfWeight > 0 ? std::min(font.lfWeight, 1000) : FW_NORMAL, font.lfItalic != 0,
         font.lfCharSet == symbolCharSet, (font.lfClipPrecision & CLIP_EMBEDDED) != 0,
         KindOf(font.lfPitchAndFamily), LanguageOf(font.lfCharSet)});
}

bool IsSymbolFont(const LOGFONTW& font) {
    return font.lfCharSet == symbolCharSet || FindKnownSymbols(FamilyOf(font)) != Symbols::None;
}

std::vector<FontFace::Ptr> FontFace::Family(std::u16string_view name) {
    if (name.empty() || name[0] == 0)
        return {};
    return Catalogue::Instance().Family(ToUtf8(name));
}

bool FindType1Files(const CString& name, CString& metrics, CString& outlines) {
    const std::string file = Catalogue::Instance().FindType1(ToUtf8(name));
    if (file.empty())
        return false;
    outlines = FromUtf8(file);
    metrics  = FindType1Metrics(outlines);
    return true;
}

uint64_t GetEmbeddings() {
    return uint64_t(Catalogue::embeddings) << 32 | (Catalogue::areEmbedded ? AskingThread::Get() : 0);
}

bool IsMissing(const LOGFONTW& font) {
    static const bool anyInstalled = bool(FontFace::Match({})->engine);
    return !anyInstalled && !FontFace::Match(font)->engine;
}

FontFace::Ptr LoadFontFile(std::span<const BYTE> file) {
    if (IsCutShort(file)) {
        TCTraceError("A font file is not used: it is cut short");
        return nullptr;
    }
    return LoadFace(CopyIntoBlob({reinterpret_cast<const char*>(file.data()), file.size()}), {}, 0,
                    Symbols::None);
}

} // namespace TovixFonts

TCEmbeddedFont::TCEmbeddedFont(std::span<const BYTE> file) : face(TovixFonts::LoadFontFile(file)) {
    if (face)
        TovixFonts::Catalogue::Instance().Embed(face, true);
}

TCEmbeddedFont::~TCEmbeddedFont() {
    if (face)
        TovixFonts::Catalogue::Instance().Embed(face, false);
}
