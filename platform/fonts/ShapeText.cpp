#include "platform/fonts/ShapeText.h"

#include "platform/base/Text.h"
#include "platform/base/Verify.h"
#include "platform/fonts/FontEngine.h"

#include <fribidi.h>

#include <algorithm>

namespace TovixFonts {
namespace {

// Until they are placed, x and y of glyphs are offsets from the pen.
using Glyphs = std::vector<GlyphPlace>;

struct Character {
    char32_t code;
    int      unit;
};

// A surrogate without its partner becomes the replacement character.
std::vector<Character> Decode(std::u16string_view text) {
    std::vector<Character> characters;
    characters.reserve(text.size());
    for (size_t i = 0; i < text.size(); ++i) {
        const bool pair =
            (text[i] & 0xFC00) == 0xD800 && i + 1 < text.size() && (text[i + 1] & 0xFC00) == 0xDC00;
        if (pair)
            characters.push_back(
                {char32_t(0x10000 + ((text[i] & 0x3FF) << 10 | (text[i + 1] & 0x3FF))), int(i)});
        else
            characters.push_back({(text[i] & 0xF800) == 0xD800 ? U'\uFFFD' : text[i], int(i)});
        i += pair;
    }
    return characters;
}

// Units of one direction and one script
struct Run {
    int          first, end;
    FriBidiLevel level;
    hb_script_t  script;
};

// In drawing order. The line as a whole runs from left to right.
std::vector<Run> FindRuns(std::u16string_view text) {
    const std::vector<Character>    characters = Decode(text);
    const int                       count      = int(characters.size());
    std::vector<FriBidiCharType>    types(count);
    std::vector<FriBidiBracketType> brackets(count);
    std::vector<FriBidiLevel>       levels(count);
    for (int i = 0; i < count; ++i) {
        types[i] = fribidi_get_bidi_type(characters[i].code);
        types[i] = types[i] == FRIBIDI_TYPE_BS ? FRIBIDI_TYPE_SS : types[i]; // a line break ends nothing here
        brackets[i] =
            types[i] == FRIBIDI_TYPE_ON ? fribidi_get_bracket(characters[i].code) : FRIBIDI_NO_BRACKET;
    }
    FriBidiParType direction = FRIBIDI_PAR_LTR;
    if (!fribidi_get_par_embedding_levels_ex(types.data(), brackets.data(), count, &direction, levels.data()))
        std::ranges::fill(levels, 0);

    // Blanks, digits and marks join the script beside them.
    const auto isShared = [](hb_script_t script) {
        return script == HB_SCRIPT_COMMON || script == HB_SCRIPT_INHERITED || script == HB_SCRIPT_UNKNOWN;
    };
    std::vector<Run> runs;
    for (int i = 0; i < count; ++i) {
        const hb_script_t script = hb_unicode_script(hb_unicode_funcs_get_default(), characters[i].code);
        if (runs.empty() || runs.back().level != levels[i] ||
            (script != runs.back().script && !isShared(script) && !isShared(runs.back().script)))
            runs.push_back({characters[i].unit, 0, levels[i], HB_SCRIPT_COMMON});
        if (!isShared(script))
            runs.back().script = script;
        runs.back().end = i + 1 < count ? characters[i + 1].unit : int(text.size());
    }

    // From the highest level down, each row of runs at that level or above is reversed.
    for (int level = std::ranges::max(levels); level > 0; --level) {
        const auto within = [&](const Run& run) { return run.level >= level; };
        for (auto first = runs.begin(); (first = std::find_if(first, runs.end(), within)) != runs.end();) {
            const auto end = std::find_if_not(first, runs.end(), within);
            std::reverse(first, end);
            first = end;
        }
    }
    return runs;
}

void ShapeRun(const FontSize& size, std::u16string_view text, const Run& run, hb_buffer_t* buffer,
              Glyphs& out) {
    // The host gives one width a character, so only what a script needs may join or move them.
    constexpr auto off = [](hb_tag_t tag) {
        return hb_feature_t{tag, 0, HB_FEATURE_GLOBAL_START, HB_FEATURE_GLOBAL_END};
    };
    constexpr hb_feature_t features[] = {off(HB_TAG('k', 'e', 'r', 'n')), off(HB_TAG('l', 'i', 'g', 'a')),
                                         off(HB_TAG('c', 'l', 'i', 'g')), off(HB_TAG('c', 'a', 'l', 't')),
                                         off(HB_TAG('d', 'l', 'i', 'g'))};
    hb_buffer_clear_contents(buffer);
    hb_buffer_add_utf16(buffer, reinterpret_cast<const uint16_t*>(text.data()), int(text.size()), run.first,
                        run.end - run.first);
    hb_buffer_set_direction(buffer, run.level % 2 ? HB_DIRECTION_RTL : HB_DIRECTION_LTR);
    hb_buffer_set_script(buffer, run.script);
    hb_shape(size.face->engine->font.get(), buffer, features, std::size(features));

    unsigned                         count     = 0;
    const hb_glyph_info_t* const     glyphs    = hb_buffer_get_glyph_infos(buffer, &count);
    const hb_glyph_position_t* const positions = hb_buffer_get_glyph_positions(buffer, nullptr);
    for (unsigned i = 0; i < count; ++i) {
        const hb_glyph_position_t& at = positions[i];
        out.push_back({glyphs[i].codepoint, int(glyphs[i].cluster), at.x_offset * size.x,
                       -at.y_offset * size.y, at.x_advance != 0 ? (at.x_advance + size.bolden) * size.x : 0});
    }
}

// Latin letters without marks have one glyph each and nothing to shape.
bool IsPlain(const FontFace& face, std::u16string_view text) {
    constexpr char16_t softHyphen = 0xAD, firstMark = 0x300;
    return std::ranges::all_of(text, [&](char16_t unit) {
        return unit < 0x7F || (unit < firstMark && unit != softHyphen && face.Glyph(unit) != 0);
    });
}

// In drawing order, those of one cluster side by side: what readers take for one letter, or what cannot be
// divided
Glyphs Choose(const FontSize& size, std::u16string_view text, std::span<const WORD> given,
              hb_buffer_cluster_level_t clusters = HB_BUFFER_CLUSTER_LEVEL_MONOTONE_GRAPHEMES) {
    Glyphs     glyphs;
    const auto add = [&](uint32_t glyph, int unit) {
        glyphs.push_back({glyph, unit, 0, 0, size.Advance(glyph)});
    };
    glyphs.reserve(given.empty() ? text.size() : given.size());
    if (!given.empty()) {
        for (const WORD glyph : given)
            add(glyph, int(glyphs.size()));
    } else if (size.face->symbol || !size.face->engine || IsPlain(*size.face, text)) {
        for (const Character& character : Decode(text))
            add(size.face->Glyph(character.code), character.unit);
    } else {
        const std::unique_ptr<hb_buffer_t, Freeing<hb_buffer_destroy>> buffer(hb_buffer_create());
        hb_buffer_set_cluster_level(buffer.get(), clusters);
        for (const Run& run : FindRuns(text))
            ShapeRun(size, text, run, buffer.get(), glyphs);
    }
    return glyphs;
}

bool IsOfKind(char32_t character, std::initializer_list<hb_unicode_general_category_t> kinds) {
    return std::ranges::count(kinds, hb_unicode_general_category(hb_unicode_funcs_get_default(), character)) >
           0;
}

bool NeverShows(char32_t character) {
    return IsOfKind(character,
                    {HB_UNICODE_GENERAL_CATEGORY_CONTROL, HB_UNICODE_GENERAL_CATEGORY_FORMAT,
                     HB_UNICODE_GENERAL_CATEGORY_SPACE_SEPARATOR, HB_UNICODE_GENERAL_CATEGORY_LINE_SEPARATOR,
                     HB_UNICODE_GENERAL_CATEGORY_PARAGRAPH_SEPARATOR});
}

// Marks, and the parts of Korean syllables
bool JoinsOthers(char32_t character) {
    return (character >= 0x1100 && character < 0x1200) ||
           IsOfKind(character,
                    {HB_UNICODE_GENERAL_CATEGORY_NON_SPACING_MARK, HB_UNICODE_GENERAL_CATEGORY_SPACING_MARK});
}

char32_t FindBox(const FontSize& size, std::u16string_view text) {
    for (const GlyphPlace& place : Choose(size, text, {}, HB_BUFFER_CLUSTER_LEVEL_MONOTONE_CHARACTERS))
        if (place.glyph == 0)
            if (const char32_t letter = Decode(text.substr(place.unit, 2))[0].code; !NeverShows(letter))
                return letter;
    return 0;
}

Shown TryAlone(const FontSize& size, std::u16string_view character, char32_t code) {
    if (NeverShows(code) || size.face->Glyph(code) != 0 || FindBox(size, character) == 0)
        return Shown::Well;
    return JoinsOthers(code) ? Shown::AsBoxAlone : Shown::AsBox;
}

} // namespace

char32_t FindMissing(const FontSize& size, std::u16string_view text) {
    using Units                          = FontFace::Engine::ShownUnits;
    const FontFace::Engine* const engine = size.face->engine.get();
    if (!engine)
        return 0;
    Units* known = engine->shown;
    if (!known)
        if (auto made = std::make_unique<Units>(); engine->shown.compare_exchange_strong(known, made.get()))
            known = made.release();
    Units& shown = *known;
    if (std::ranges::all_of(text, [&](char16_t unit) { return shown[unit] == Shown::Well; }))
        return 0;

    for (const auto& [code, unit] : Decode(text)) {
        const bool isUnit = code < shown.size();
        Shown      way    = isUnit ? shown[code].load() : Shown::Unknown;
        if (way == Shown::Unknown)
            way = TryAlone(size, text.substr(unit, isUnit ? 1 : 2), code);
        if (isUnit)
            shown[code] = way;
        if (way != Shown::Well)
            return way == Shown::AsBox ? code : FindBox(size, text);
    }
    return 0;
}

void TellOfMissing(const FontFace& face, char32_t letter) {
    if (face.engine && !face.engine->toldOfBoxes.test_and_set())
        TCTraceError(FormatA("The font %s lacks U+%04X, and a box stands for it", face.fullName, letter));
}

std::vector<GlyphPlace> ShapeText(const FontSize& size, std::u16string_view text, std::span<const WORD> given,
                                  std::span<const DWORD> widths) {
    Glyphs       glyphs = Choose(size, text, given);
    const size_t units  = given.empty() ? text.size() : given.size();
    widths              = widths.first(std::min(widths.size(), units));

    std::vector<bool> startsCluster(widths.empty() ? 0 : units);
    if (!widths.empty())
        for (const GlyphPlace& glyph : glyphs)
            startsCluster[glyph.unit] = true;

    double pen = 0;
    for (auto first = glyphs.begin(); first != glyphs.end();) {
        const int  unit = first->unit;
        const auto end =
            std::find_if(first, glyphs.end(), [&](const GlyphPlace& glyph) { return glyph.unit != unit; });
        const double start = pen;
        auto         base  = first; // the last of the cluster that moves the pen
        for (auto glyph = first; glyph != end; ++glyph) {
            glyph->x += pen;
            pen += glyph->advance;
            base = glyph->advance != 0 ? glyph : base;
        }
        if (size_t(unit) < widths.size()) {
            double width = int32_t(widths[unit]);
            for (size_t next = unit + 1; next < widths.size() && !startsCluster[next]; ++next)
                width += int32_t(widths[next]);
            base->advance += width - (pen - start);
            pen = start + width;
        }
        first = end;
    }
    return glyphs;
}

bool EndsRightToLeft(std::u16string_view text) {
    const std::vector<Character> characters = Decode(text);
    for (auto last = characters.rbegin(); last != characters.rend(); ++last)
        if (const FriBidiCharType type = fribidi_get_bidi_type(last->code); FRIBIDI_IS_STRONG(type))
            return FRIBIDI_IS_RTL(type);
    return false;
}

double WidthOf(std::span<const GlyphPlace> places) {
    double width = 0;
    for (const GlyphPlace& place : places)
        width += place.advance;
    return width;
}

// The running sum is rounded, not each width, so that a long line does not drift. A vowel sign that takes
// room has a width of its own: programs that read metafiles place it by that.
CDWordArray NaturalWidths(const FontSize& size, std::u16string_view text, std::span<const WORD> given) {
    std::vector<double> exact(given.empty() ? text.size() : given.size());
    for (const GlyphPlace& glyph : Choose(size, text, given, HB_BUFFER_CLUSTER_LEVEL_MONOTONE_CHARACTERS))
        exact[glyph.unit] += glyph.advance;

    CDWordArray widths;
    widths.reserve(exact.size());
    double sum = 0, rounded = 0;
    for (const double width : exact) {
        sum += width;
        const double next = std::floor(sum + 0.5);
        widths.push_back(DWORD(ToInt(next - rounded)));
        rounded = next;
    }
    return widths;
}

} // namespace TovixFonts
