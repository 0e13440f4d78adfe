// Type 1 fonts are rewritten as OpenType when they are loaded, so that nothing else need know of them.

#include "platform/base/Numbers.h"
#include "platform/fonts/FontEngine.h"
#include "platform/objects/FileName.h"

#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_FONT_FORMATS_H
#include FT_OUTLINE_H
#include FT_TYPE1_TABLES_H
#include <hb-ot.h>

#include <algorithm>
#include <cstdlib>
#include <map>
#include <string>
#include <utility>
#include <vector>

namespace TovixFonts {
namespace {

// Big-endian, as everything in a font file
struct Bytes : std::string {
    Bytes& Put(int64_t value, int width) {
        while (width-- > 0)
            push_back(char(value >> 8 * width));
        return *this;
    }
    Bytes& Words(std::initializer_list<int64_t> values) {
        for (const int64_t value : values)
            Put(value, 2);
        return *this;
    }
    Bytes& Longs(std::initializer_list<int64_t> values) {
        for (const int64_t value : values)
            Put(value, 4);
        return *this;
    }
    Bytes& Zeros(size_t count) { return append(count, 0), *this; }

    // An entry of a compact font's dictionary, of a length that does not depend on the numbers
    Bytes& Entry(std::initializer_list<int64_t> operands, int key) {
        for (const int64_t operand : operands)
            Put(29, 1).Put(operand, 4);
        return Put(key, 1);
    }

    Bytes& Index(const std::vector<std::string>& entries) {
        Put(entries.size(), 2);
        if (entries.empty())
            return *this;
        Put(4, 1).Put(1, 4);
        for (size_t end = 1; const std::string& entry : entries)
            Put(end += entry.size(), 4);
        for (const std::string& entry : entries)
            append(entry);
        return *this;
    }
};

// A glyph as the program of a compact font. Lengths come in 64ths of a font unit.
struct GlyphProgram {
    enum Operator { LineTo = 5, CurveTo = 8, EndChar = 14, MoveTo = 21 };

    Bytes     code;
    FT_Vector pen{};

    void Number(FT_Pos value) {
        value = std::clamp<FT_Pos>(value, -32000 * 64, 32000 * 64);
        if (value % 64 != 0)
            code.Put(255, 1).Put(value * 1024, 4);
        else if (std::abs(value / 64) <= 107)
            code.Put(value / 64 + 139, 1);
        else
            code.Put(28, 1).Put(value / 64, 2);
    }

    static int Add(void* self, Operator kind, std::initializer_list<const FT_Vector*> points) {
        GlyphProgram& glyph = *static_cast<GlyphProgram*>(self);
        for (const FT_Vector* point : points) {
            glyph.Number(point->x - glyph.pen.x);
            glyph.Number(point->y - glyph.pen.y);
            glyph.pen = *point;
        }
        glyph.code.Put(kind, 1);
        return 0;
    }

    GlyphProgram(int width, FT_Outline* outline) {
        using Point                   = const FT_Vector*;
        const FT_Outline_Funcs pieces = {[](Point to, void* self) { return Add(self, MoveTo, {to}); },
                                         [](Point to, void* self) { return Add(self, LineTo, {to}); },
                                         [](Point, Point, void*) { return 1; }, // there are no quadratic ones
                                         [](Point first, Point second, Point to, void* self) {
            return Add(self, CurveTo, {first, second, to});
                                         },
                                         0,
                                         0};
        Number(width * 64);
        if (outline)
            FT_Outline_Decompose(outline, &pieces, this);
        code.Put(EndChar, 1);
    }
};

class Rewriter {
public:
    explicit Rewriter(FT_Face source) : face(source) { FT_Get_PS_Font_Info(face, &info); }

    // False: they would take more bytes than that.
    bool ReadGlyphs(size_t most) {
        // At 1000 pixels to the em, whatever the font's own matrix says: that is the compact font's default.
        if (FT_Set_Pixel_Sizes(face, em, em) != 0)
            return false;
        size_t taken = 0;
        for (int glyph = 0; glyph < face->num_glyphs && taken <= most; ++glyph) {
            const bool sound = FT_Load_Glyph(face, glyph, FT_LOAD_NO_HINTING | FT_LOAD_NO_BITMAP) == 0;
            widths.push_back(sound ? std::clamp(RoundHalfUp(face->glyph->advance.x / 64.0), 0, 32000) : 0);
            programs.push_back(GlyphProgram(widths.back(), sound ? &face->glyph->outline : nullptr).code);
            taken += programs.back().size();
        }
        return taken <= most;
    }

    Blob Write() {
        const std::unique_ptr<hb_face_t, Freeing<hb_face_destroy>> file(hb_face_builder_create());
        for (const auto& [tag, table] : {std::pair{"CFF ", MakeOutlines()},
                                         {"OS/2", MakeStyle()},
                                         {"cmap", MakeCharacterMap()},
                                         {"head", MakeHead()},
                                         {"hhea", MakeLineMetrics()},
                                         {"hmtx", MakeWidths()},
                                         {"kern", MakeKerning()},
                                         {"maxp", Bytes().Longs({0x5000}).Words({face->num_glyphs})},
                                         {"name", MakeNames()},
                                         {"post", MakeUnderline()}})
            hb_face_builder_add_table(file.get(), hb_tag_from_string(tag, 4), CopyIntoBlob(table).get());
        return Blob(hb_face_reference_blob(file.get()));
    }

private:
    static constexpr int em = 1000;

    int  Scaled(FT_Pos units) const { return Clamp<int16_t>(int64_t(units) * em / face->units_per_EM); }
    bool IsBold() const { return face->style_flags & FT_STYLE_FLAG_BOLD; }
    bool IsItalic() const { return face->style_flags & FT_STYLE_FLAG_ITALIC; }

    std::string GetPostScriptName() const {
        const char* const name = FT_Get_Postscript_Name(face);
        return std::string(name && *name ? name : "Font").substr(0, 127);
    }

    // The glyphs keep their names, by which readers of PDF find them in the font of a field.
    Bytes MakeOutlines() const {
        enum Key { FontBox = 5, CharSet = 15, CharStrings = 17, Private = 18, DefaultWidth = 20 };
        constexpr int firstOwnString = 391;

        std::vector<std::string> names;
        Bytes                    charSet = Bytes().Put(0, 1);
        for (int glyph = 1; glyph < face->num_glyphs; ++glyph) {
            char name[64] = "";
            FT_Get_Glyph_Name(face, glyph, name, sizeof name);
            charSet.Put(firstOwnString + names.size(), 2);
            names.push_back(name);
        }
        const Bytes outlines = Bytes().Index(programs), own = Bytes().Entry({0}, DefaultWidth);

        const auto makeFront = [&](int64_t length) {
            const int64_t second = length + charSet.size(), third = second + outlines.size();
            const Bytes   top = Bytes()
                                  .Entry({Scaled(face->bbox.xMin), Scaled(face->bbox.yMin),
                                          Scaled(face->bbox.xMax), Scaled(face->bbox.yMax)},
                                         FontBox)
                                  .Entry({length}, CharSet)
                                  .Entry({second}, CharStrings)
                                  .Entry({int64_t(own.size()), third}, Private);
            return Bytes()
                .Longs({0x01000404})
                .Index({GetPostScriptName()})
                .Index({top})
                .Index(names)
                .Index({});
        };
        return {makeFront(makeFront(0).size()) + charSet + outlines + own};
    }

    // One without the Latin letters is a symbol font, and also goes by its own codes.
    Bytes MakeCharacterMap() {
        constexpr FT_ULong          symbolPage = 0xF000;
        std::map<FT_ULong, FT_UInt> glyphs;
        const auto                  read = [&](FT_Encoding encoding, FT_ULong page) {
            if (FT_UInt glyph = 0; FT_Select_Charmap(face, encoding) == 0)
                for (FT_ULong code = FT_Get_First_Char(face, &glyph); glyph != 0;
                     code          = FT_Get_Next_Char(face, code, &glyph))
                    glyphs.emplace(page + code, glyph);
        };
        read(FT_ENCODING_UNICODE, 0);
        const bool symbols = !glyphs.contains('a') && !glyphs.contains('A');
        if (symbols) {
            read(FT_ENCODING_ADOBE_CUSTOM, symbolPage);
            read(FT_ENCODING_ADOBE_EXPERT, symbolPage);
        }

        const int64_t count = glyphs.size();
        Bytes         table = Bytes().Words({0, 1, 3, symbols ? 0 : 10}).Longs({12});
        table.Words({12, 0}).Longs({16 + 12 * count, 0, count});
        for (const auto& [code, glyph] : glyphs)
            table.Put(code, 4).Put(code, 4).Put(glyph, 4);
        return table;
    }

    Bytes MakeHead() const {
        Bytes table = Bytes().Longs({0x10000, 0x10000, 0, 0x5F0F3CF5}).Words({3, em}).Zeros(16);
        return table.Words({Scaled(face->bbox.xMin), Scaled(face->bbox.yMin), Scaled(face->bbox.xMax),
                            Scaled(face->bbox.yMax), IsBold() | IsItalic() << 1, 3, 2, 0, 0});
    }

    Bytes MakeLineMetrics() const {
        Bytes table = Bytes().Longs({0x10000});
        table.Words({Scaled(face->bbox.yMax), Scaled(face->bbox.yMin), 0, std::ranges::max(widths)});
        return table.Words({0, 0, 0, 1}).Zeros(14).Words({face->num_glyphs});
    }

    Bytes MakeWidths() const {
        Bytes table;
        for (const int width : widths)
            table.Words({width, 0});
        return table;
    }

    // The weight, and what its maker allows
    Bytes MakeStyle() const {
        const CString weight = MakeLower(FromUtf8(info.weight ? info.weight : ""));
        const auto    says   = [&](const char16_t* word) { return weight.find(word) != weight.npos; };
        const int     number = says(u"black") || says(u"heavy") ? 900
                               : says(u"demi") || says(u"semi") ? 600
                               : says(u"bold")                  ? FW_BOLD
                               : says(u"light")                 ? 300
                                                                : FW_NORMAL;
        return Bytes().Words({0, 0, number, 5, FT_Get_FSType_Flags(face)}).Zeros(68);
    }

    Bytes MakeUnderline() const {
        Bytes table = Bytes().Longs({0x30000, 0});
        table.Words({Scaled(info.underline_position + info.underline_thickness / 2),
                     Scaled(info.underline_thickness)});
        return table.Longs({info.is_fixed_pitch}).Zeros(16);
    }

    Bytes MakeNames() const {
        constexpr int     windows = 3, unicode = 1, english = 0x409;
        const std::string own   = GetPostScriptName();
        Bytes             table = Bytes().Words({0, 3, 6 + 3 * 12}), texts;
        for (const auto& [id, text] :
             {std::pair<int, const char*>{HB_OT_NAME_ID_FONT_FAMILY, face->family_name},
              {HB_OT_NAME_ID_FULL_NAME, info.full_name},
              {HB_OT_NAME_ID_POSTSCRIPT_NAME, own.c_str()}}) {
            const std::string name = std::string(text ? text : own).substr(0, 255);
            table.Words({windows, unicode, english, id, int64_t(2 * name.size()), int64_t(texts.size())});
            for (const BYTE letter : name)
                texts.Put(letter, 2);
        }
        return {table + texts};
    }

    // From the file of metrics, as far as one table holds it
    Bytes MakeKerning() const {
        constexpr int64_t mostPairs = 10'000, mostGlyphs = 1024;
        const int64_t     glyphs = FT_HAS_KERNING(face) ? std::min<int64_t>(face->num_glyphs, mostGlyphs) : 0;
        Bytes             pairs;
        int64_t           count = 0;
        for (int64_t i = 0; i < glyphs * glyphs && count < mostPairs; ++i)
            if (FT_Vector by{};
                FT_Get_Kerning(face, i / glyphs, i % glyphs, FT_KERNING_UNSCALED, &by) == 0 && by.x) {
                pairs.Words({i / glyphs, i % glyphs, Scaled(by.x)});
                ++count;
            }
        return {Bytes().Words({0, 1, 0, 14 + 6 * count, 1, count, 0, 0, 0}) + pairs};
    }

    const FT_Face            face;
    PS_FontInfoRec           info{};
    std::vector<int>         widths;
    std::vector<std::string> programs;
};

} // namespace

CString FindType1Metrics(const CString& outlines) {
    for (const char16_t* extension : {u"afm", u"AFM", u"pfm", u"PFM"}) {
        TCFileName beside(outlines);
        beside.SetExt(extension);
        if (beside.IsRegularFile())
            return beside;
    }
    return {};
}

Blob RewriteType1(std::string_view file, const CString& path) {
    constexpr size_t mostGlyphs = 64'000, mostGrowth = 64; // subroutines can make much of a few bytes
    FT_Library       started = nullptr;
    FT_Face          face    = nullptr; // goes with the library
    if ((!file.starts_with("%!") && !file.starts_with("\x80\x01")) || FT_Init_FreeType(&started) != 0)
        return nullptr;
    const std::unique_ptr<FT_LibraryRec_, Freeing<FT_Done_FreeType>> library(started);
    if (FT_New_Memory_Face(started, reinterpret_cast<const FT_Byte*>(file.data()), file.size(), 0, &face) !=
            0 ||
        std::string_view(FT_Get_Font_Format(face)) != "Type 1" || face->units_per_EM == 0 ||
        face->num_glyphs < 1 || size_t(face->num_glyphs) > mostGlyphs)
        return nullptr;
    if (const CString metrics = path.empty() ? path : FindType1Metrics(path); !metrics.empty())
        FT_Attach_File(face, ToUtf8(metrics).c_str());

    Rewriter rewriter(face);
    return rewriter.ReadGlyphs(mostGrowth * file.size()) ? rewriter.Write() : nullptr;
}

} // namespace TovixFonts
