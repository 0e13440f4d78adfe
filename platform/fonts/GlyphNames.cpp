// Many fonts of signs answer to the codes of letters, and only the names of their glyphs tell what these are.

#include "platform/fonts/FontEngine.h"

#include <ft2build.h>
#include FT_FREETYPE_H

#include <map>

namespace TovixFonts {
namespace {

using NamedGlyphs = std::map<char32_t, uint32_t>;

// FreeType makes a character map out of the names where a file has none in Unicode. A compact font has none
// once it is taken out of its file, where the map may be a wrong one.
NamedGlyphs ReadNamedGlyphs(hb_face_t* source) {
    Blob file(hb_face_reference_table(source, HB_TAG('C', 'F', 'F', ' ')));
    int  index = 0;
    if (hb_blob_get_length(file.get()) == 0) {
        file.reset(hb_face_reference_blob(source));
        index = int(hb_face_get_index(source));
    }
    NamedGlyphs            glyphs;
    const std::string_view bytes   = BytesOf(file);
    FT_Library             started = nullptr;
    FT_Face                face    = nullptr; // goes with the library
    if (FT_Init_FreeType(&started) != 0)
        return glyphs;
    const std::unique_ptr<FT_LibraryRec_, Freeing<FT_Done_FreeType>> library(started);
    if (FT_New_Memory_Face(started, reinterpret_cast<const FT_Byte*>(bytes.data()), FT_Long(bytes.size()),
                           index, &face) != 0 ||
        FT_Select_Charmap(face, FT_ENCODING_UNICODE) != 0)
        return glyphs;
    constexpr size_t most  = 0x10000; // a map can claim any number
    FT_UInt          glyph = 0;
    for (FT_ULong code = FT_Get_First_Char(face, &glyph); glyph != 0 && glyphs.size() < most;
         code          = FT_Get_Next_Char(face, code, &glyph))
        glyphs.emplace(char32_t(code), glyph);
    return glyphs;
}

hb_bool_t FindGlyph(hb_font_t* font, void* named, hb_codepoint_t character, hb_codepoint_t* glyph, void*) {
    if (hb_font_get_nominal_glyph(hb_font_get_parent(font), character, glyph))
        return true;
    const auto& glyphs = *static_cast<const NamedGlyphs*>(named);
    const auto  found  = glyphs.find(character);
    if (found == glyphs.end())
        return false;
    *glyph = found->second;
    return true;
}

} // namespace

bool HasSigns(hb_font_t* font) {
    char           name[64];
    hb_codepoint_t glyph = 0;
    return hb_font_get_nominal_glyph(font, 'a', &glyph) &&
           hb_font_get_glyph_name(font, glyph, name, sizeof name) && std::string_view(name) != "a";
}

HbFont AddNamedGlyphs(HbFont font) {
    if (!HasSigns(font.get()))
        return font;
    auto glyphs = std::make_unique<NamedGlyphs>(ReadNamedGlyphs(hb_font_get_face(font.get())));
    if (glyphs->empty())
        return font;
    HbFont wider(hb_font_create_sub_font(font.get()));
    const std::unique_ptr<hb_font_funcs_t, Freeing<hb_font_funcs_destroy>> functions(hb_font_funcs_create());
    hb_font_funcs_set_nominal_glyph_func(functions.get(), FindGlyph, nullptr, nullptr);
    hb_font_set_funcs(wider.get(), functions.get(), glyphs.release(),
                      [](void* named) { delete static_cast<NamedGlyphs*>(named); });
    return wider;
}

} // namespace TovixFonts
