// Finding the installed face that serves a description

#include "platform/fonts/FontEngine.h"

#include "platform/base/Text.h"

#include <fontconfig/fontconfig.h>

#include <algorithm>
#include <map>
#include <mutex>

namespace fonts {
namespace {

using Pattern = std::unique_ptr<FcPattern, Freeing<FcPatternDestroy>>;
using FontSet = std::unique_ptr<FcFontSet, Freeing<FcFontSetDestroy>>;

constexpr BYTE symbolCharSet = 2;

struct Request {
    CString          family;
    int              weight;
    bool             italic, symbols;
    std::string_view kind; // what stands in for a family that is not installed

    auto operator<=>(const Request&) const = default;
};

const char* KindOf(BYTE pitchAndFamily) {
    constexpr const char* byFamily[] = {"sans-serif", "serif",   "sans-serif",
                                        "monospace",  "cursive", "fantasy"};
    const size_t          family     = pitchAndFamily >> 4;
    const bool            fixedPitch = (pitchAndFamily & 3) == 1;
    return fixedPitch ? "monospace" : byFamily[family < std::size(byFamily) ? family : 0];
}

const FcChar8* Chars(const char* text) { return reinterpret_cast<const FcChar8*>(text); }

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

class Catalogue {
public:
    static Catalogue& Instance() {
        static Catalogue catalogue;
        return catalogue;
    }

    FontFace::Ptr Match(const Request& request) {
        constexpr size_t      mostRemembered = 4096; // names come from documents
        const std::lock_guard lock(mutex);
        if (const auto known = matches.find(request); known != matches.end())
            return known->second;
        if (matches.size() >= mostRemembered)
            matches.clear();
        return matches.emplace(request, Search(request)).first->second;
    }

    // The family itself, else the first with its metrics: those are bound as strongly as the name asked for.
    std::vector<FontFace::Ptr> Family(const std::string& name) {
        const std::lock_guard lock(mutex);
        const Pattern         pattern = PatternFor(Chars(name.c_str()));
        std::vector           found   = List(Chars(name.c_str()));
        FcConfigSubstitute(config.get(), pattern.get(), FcMatchPattern);
        FcValue        alias;
        FcValueBinding binding;
        for (int i = 0; found.empty() && FcPatternGetWithBinding(pattern.get(), FC_FAMILY, i, &alias,
                                                                 &binding) == FcResultMatch;
             ++i)
            if (alias.type == FcTypeString && binding == FcValueBindingStrong)
                found = List(alias.u.s);
        return found;
    }

private:
    FontFace::Ptr Search(const Request& request) {
        const Pattern pattern = PatternFor(Chars(ToUtf8(request.family).c_str()));
        const Symbols symbols = !request.symbols                               ? Symbols::None
                                : !CompareNoCase(request.family, u"Symbol")    ? Symbols::Greek
                                : !CompareNoCase(request.family, u"Wingdings") ? Symbols::Dingbats
                                                                               : Symbols::Plain;
        if (symbols == Symbols::Dingbats) // when it is missing, a face that has such signs
            FcPatternAddString(pattern.get(), FC_FAMILY, Chars("DejaVu Sans"));
        FcPatternAddWeak(pattern.get(), FC_FAMILY, {FcTypeString, {.s = Chars(request.kind.data())}}, FcTrue);
        FcPatternAddInteger(pattern.get(), FC_WEIGHT, FcWeightFromOpenType(request.weight));
        FcPatternAddInteger(pattern.get(), FC_SLANT, request.italic ? FC_SLANT_ITALIC : FC_SLANT_ROMAN);
        FcConfigSubstitute(config.get(), pattern.get(), FcMatchPattern);
        FcDefaultSubstitute(pattern.get());

        FcResult      result;
        const FontSet sorted(FcFontSort(config.get(), pattern.get(), FcFalse, nullptr, &result));
        for (int i = 0; sorted && i < sorted->nfont; ++i)
            if (FontFace::Ptr face = Open(sorted->fonts[i], symbols))
                return face;
        return empty;
    }

    // Upright before italic, light before heavy
    std::vector<FontFace::Ptr> List(const FcChar8* family) {
        const std::unique_ptr<FcObjectSet, Freeing<FcObjectSetDestroy>> wanted(
            FcObjectSetBuild(FC_FILE, FC_INDEX, nullptr));
        const FontSet              fonts(FcFontList(config.get(), PatternFor(family).get(), wanted.get()));
        std::vector<FontFace::Ptr> found;
        for (int i = 0; fonts && i < fonts->nfont; ++i)
            if (FontFace::Ptr face = Open(fonts->fonts[i], Symbols::None))
                found.push_back(std::move(face));
        std::ranges::sort(found, {}, [](const FontFace::Ptr& face) {
            return std::tie(face->italic, face->weight, face->file, face->index);
        });
        return found;
    }

    // Null for what cannot be drawn, such as Type 1 and bitmap fonts
    FontFace::Ptr Open(FcPattern* font, Symbols symbols) {
        FcChar8* file  = nullptr;
        int      index = 0;
        if (FcPatternGetString(font, FC_FILE, 0, &file) != FcResultMatch)
            return nullptr;
        FcPatternGetInteger(font, FC_INDEX, 0, &index);
        const std::tuple key(std::string(reinterpret_cast<const char*>(file)), index, symbols);
        const auto       known = faces.find(key);
        return known != faces.end() ? known->second
                                    : faces.emplace(key, std::apply(LoadFace, key)).first->second;
    }

    std::mutex                                                     mutex;
    const std::unique_ptr<FcConfig, Freeing<FcConfigDestroy>>      config{FcInitLoadConfigAndFonts()};
    const FontFace::Ptr                                            empty = MakeEmptyFace();
    std::map<Request, FontFace::Ptr>                               matches;
    std::map<std::tuple<std::string, int, Symbols>, FontFace::Ptr> faces;
};

} // namespace

FontFace::Ptr FontFace::Match(const LOGFONTW& font) {
    return Catalogue::Instance().Match({CString(font.lfFaceName, std::ranges::find(font.lfFaceName, u'\0')),
                                        font.lfWeight > 0 ? std::min(font.lfWeight, 1000) : FW_NORMAL,
                                        font.lfItalic != 0, font.lfCharSet == symbolCharSet,
                                        KindOf(font.lfPitchAndFamily)});
}

std::vector<FontFace::Ptr> FontFace::Family(std::u16string_view name) {
    if (name.empty() || name[0] == 0)
        return {};
    return Catalogue::Instance().Family(ToUtf8(name));
}

} // namespace fonts
