#include "platform/fonts/Embedding.h"

#include "platform/fonts/FontEngine.h"

#include <hb-ot.h>
#include <hb-subset.h>

#include <mutex>
#include <utility>

namespace TovixFonts {
namespace {

constexpr hb_tag_t cffTag = HB_TAG('C', 'F', 'F', ' ');

// Bits of FontFace::embedding
constexpr int usageBits = 0xF, restricted = 2, noSubsets = 0x100, bitmapsOnly = 0x200;

hb_face_t* SourceOf(const FontFace& face) { return hb_font_get_face(face.engine->font.get()); }

// Takes an index of a compact font off the front, and answers one of its entries; empty: there is none.
std::string_view TakeIndex(std::string_view& rest, size_t wanted) {
    const std::string_view index  = std::exchange(rest, {});
    const auto             number = [&](size_t at, size_t width) {
        size_t value = 0;
        for (size_t i = at; i < at + width; ++i)
            value = value << 8 | (i < index.size() ? BYTE(index[i]) : 0);
        return value;
    };
    const size_t count = number(0, 2), width = std::min<size_t>(number(2, 1), 4);
    const auto   start = [&](size_t entry) {
        return std::min(index.size(), 2 + (count + 1) * width + number(3 + entry * width, width));
    };
    rest = index.substr(count ? start(count) : std::min<size_t>(2, index.size()));
    return wanted < count ? index.substr(start(wanted), start(wanted + 1) - start(wanted))
                          : std::string_view();
}

// A font of numbered glyphs starts its dictionary with registry, ordering and supplement. Only in the
// ordering "Identity" are those numbers the glyphs' own.
Program ClassifyCff(std::string_view cff) {
    constexpr int standardStrings = 391;
    cff.remove_prefix(cff.size() > 2 ? std::min<size_t>(BYTE(cff[2]), cff.size()) : cff.size());
    TakeIndex(cff, 0);
    const std::string_view dictionary = TakeIndex(cff, 0);

    size_t           at   = 0;
    const auto       next = [&] { return at < dictionary.size() ? int(BYTE(dictionary[at++])) : 0; };
    std::vector<int> operands;
    int              first = next();
    for (; first == 28 || first == 29 || first >= 32; first = next()) {
        uint32_t value = 0;
        for (int i = first == 28 ? 2 : first == 29 ? 4 : first > 246 ? 1 : 0; i > 0; --i)
            value = value << 8 | next();
        operands.push_back(first < 32    ? int(value)
                           : first < 247 ? first - 139
                                         : (first - 247) * 256 + 108 + value);
    }
    if (first != 12 || next() != 30)
        return Program::NamedCff;
    return operands.size() == 3 && operands[1] >= standardStrings &&
                   TakeIndex(cff, operands[1] - standardStrings) == "Identity"
               ? Program::NumberedCff
               : Program::Unfit;
}

// An instance of a variable font goes out as a font of its own. False: the library cannot make it.
bool PinAxes(const FontFace& face, hb_subset_input_t* input) {
    unsigned           count  = 0;
    const float* const places = hb_font_get_var_coords_design(face.engine->font.get(), &count);
    for (unsigned i = 0; i < count; ++i) {
        hb_ot_var_axis_info_t axis;
        unsigned              one = 1;
        hb_ot_var_get_axis_infos(SourceOf(face), i, &one, &axis);
        if (one == 0 || !hb_subset_input_pin_axis_location(input, SourceOf(face), axis.tag, places[i]))
            return false;
    }
    if (count > 0) // its hints are for the stems of the default instance
        hb_subset_input_set_flags(input, hb_subset_input_get_flags(input) | HB_SUBSET_FLAGS_NO_HINTING);
    return true;
}

Program Classify(const FontFace& face) {
    if ((face.embedding & usageBits) == restricted || (face.embedding & bitmapsOnly))
        return Program::Unfit;
    const Blob cff(hb_face_reference_table(SourceOf(face), cffTag));
    const Blob quadratic(hb_face_reference_table(SourceOf(face), HB_TAG('g', 'l', 'y', 'f')));

    const uint32_t trial[] = {face.Glyph('a')};
    if ((BytesOf(cff).empty() && BytesOf(quadratic).empty()) || Subset(face, trial).empty())
        return Program::Unfit;
    return BytesOf(cff).empty() ? Program::TrueType : ClassifyCff(BytesOf(cff));
}

} // namespace

Program GetProgram(const FontFace::Ptr& face) {
    if (!face->engine)
        return Program::Unfit;
    std::call_once(face->engine->tried, [&] { face->engine->program = Classify(*face); });
    return face->engine->program;
}

size_t CountBytes(const FontFace& face) {
    return face.engine ? BytesOf(Blob(hb_face_reference_blob(SourceOf(face)))).size() : 0;
}

uint32_t CountGlyphs(const FontFace& face) {
    return face.engine ? hb_face_get_glyph_count(SourceOf(face)) : 0;
}
bool MayBeSubset(const FontFace& face) { return !(face.embedding & noSubsets); }

bool HasSigns(const FontFace& face) { return face.engine && face.engine->signs; }

bool HasSerifs(const FontFace& face) {
    constexpr size_t panose    = 32; // in the table: the family's kind, and its serifs
    constexpr BYTE   latinText = 2, cove = 2, triangle = 10;
    const Blob       style(face.engine ? hb_face_reference_table(SourceOf(face), HB_TAG('O', 'S', '/', '2'))
                                       : hb_blob_get_empty());
    const std::string_view bytes = BytesOf(style);
    return bytes.size() > panose + 1 && BYTE(bytes[panose]) == latinText && BYTE(bytes[panose + 1]) >= cove &&
           BYTE(bytes[panose + 1]) <= triangle;
}

bool IsInstance(const FontFace& face) { return face.index >> 16 != 0; }

std::vector<BYTE> Subset(const FontFace& face, std::span<const uint32_t> glyphs) {
    const std::unique_ptr<hb_subset_input_t, Freeing<hb_subset_input_destroy>> input(
        hb_subset_input_create_or_fail());
    if (!input || CountGlyphs(face) == 0)
        return {};
    hb_set_t* const wanted = hb_subset_input_glyph_set(input.get());
    for (const uint32_t glyph : glyphs)
        hb_set_add(wanted, glyph);
    if (glyphs.empty())
        hb_set_add_range(wanted, 0, CountGlyphs(face) - 1);
    hb_subset_input_set_flags(input.get(), HB_SUBSET_FLAGS_RETAIN_GIDS | HB_SUBSET_FLAGS_NOTDEF_OUTLINE);
    for (const char* table : {"GSUB", "GPOS", "GDEF", "MATH"})
        hb_set_add(hb_subset_input_set(input.get(), HB_SUBSET_SETS_DROP_TABLE_TAG),
                   hb_tag_from_string(table, 4));
    if (!PinAxes(face, input.get()))
        return {};

    const std::unique_ptr<hb_face_t, Freeing<hb_face_destroy>> subset(
        hb_subset_or_fail(SourceOf(face), input.get()));
    if (!subset)
        return {};
    Blob program(hb_face_reference_table(subset.get(), cffTag));
    if (BytesOf(program).empty())
        program.reset(hb_face_reference_blob(subset.get()));
    return {BytesOf(program).begin(), BytesOf(program).end()};
}

} // namespace TovixFonts
