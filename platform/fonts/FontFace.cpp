#include "platform/fonts/FontEngine.h"

#include "platform/base/Shortage.h"
#include "platform/base/Text.h"
#include "platform/geometry/Winding.h"

#include <hb-ot.h>

#include <algorithm>

namespace TovixFonts {
namespace {

// A table of the font file; what lies beyond its end reads as 0.
class Table {
public:
    Table(hb_face_t* face, const char* tag)
        : blob(hb_face_reference_table(face, hb_tag_from_string(tag, 4))) {
        bytes = reinterpret_cast<const BYTE*>(hb_blob_get_data(blob.get(), &size));
    }

    bool IsEmpty() const { return size == 0; }
    int  Unsigned(unsigned at) const { return at + 2 <= size ? bytes[at] << 8 | bytes[at + 1] : 0; }
    int  Signed(unsigned at) const { return int16_t(Unsigned(at)); }

private:
    Blob        blob;
    const BYTE* bytes;
    unsigned    size = 0;
};

CString NameOf(hb_face_t* face, hb_ot_name_id_t id) {
    uint16_t units[256];
    unsigned count = std::size(units);
    hb_ot_name_get_utf16(face, id, HB_LANGUAGE_INVALID, &count, units);
    return {units, units + count};
}

// Has it a character map of platform 3, encoding 0?
bool HasSymbolMap(hb_face_t* face) {
    const Table cmap(face, "cmap");
    for (int i = 0; i < cmap.Unsigned(2); ++i)
        if (cmap.Unsigned(4 + 8 * i) == 3 && cmap.Unsigned(6 + 8 * i) == 0)
            return true;
    return false;
}

// The offsets are those of the OpenType tables.
void ReadMetrics(hb_face_t* source, FontFace& face) {
    const Table head(source, "head"), hhea(source, "hhea"), os2(source, "OS/2"), post(source, "post");
    const int   em = face.unitsPerEm = int(hb_face_get_upem(source));
    const int   style                = head.Unsigned(44);
    const auto  firstOf              = [](int value, int fallback) { return value != 0 ? value : fallback; };

    face.box       = {head.Signed(36), head.Signed(38), head.Signed(40), head.Signed(42)};
    face.weight    = firstOf(os2.Unsigned(4), style & 1 ? FW_BOLD : FW_NORMAL);
    face.embedding = os2.Unsigned(8);
    face.italic    = (os2.Unsigned(62) & 0x201) != 0 || (style & 2) != 0;
    face.fixed     = post.Unsigned(12) != 0 || post.Unsigned(14) != 0;

    face.lineAscent  = hhea.Signed(4);
    face.lineDescent = std::abs(hhea.Signed(6));
    face.lineGap     = hhea.Signed(8);
    face.widest      = hhea.Unsigned(10);
    face.ascent      = os2.Unsigned(74);
    face.descent     = std::abs(os2.Signed(76));
    if (face.ascent + face.descent == 0) {
        face.ascent  = face.lineAscent > 0 ? face.lineAscent : em;
        face.descent = face.lineDescent;
    }
    face.average = os2.Signed(2) > 0 ? os2.Signed(2) : em / 2;

    face.underlinePosition = firstOf(post.Signed(8), -em / 10);
    face.underlineSize     = firstOf(post.Signed(10), em / 20);
    face.strikeOutPosition = firstOf(os2.Signed(28), em / 4);
    face.strikeOutSize     = firstOf(os2.Signed(26), face.underlineSize);
}

// The tables of a variable font tell the style of its default instance.
void ReadInstance(hb_font_t* font, FontFace& face) {
    hb_face_t* const   source = hb_font_get_face(font);
    unsigned           count  = 0;
    const float* const places = hb_font_get_var_coords_design(font, &count);
    if (count == 0)
        return;
    const auto along = [&](hb_tag_t axis, float otherwise) {
        hb_ot_var_axis_info_t info;
        return hb_ot_var_find_axis_info(source, axis, &info) ? places[info.axis_index] : otherwise;
    };
    face.weight = RoundHalfUp(along(HB_OT_TAG_VAR_AXIS_WEIGHT, float(face.weight)));
    face.italic =
        face.italic || along(HB_OT_TAG_VAR_AXIS_ITALIC, 0) > 0 || along(HB_OT_TAG_VAR_AXIS_SLANT, 0) < 0;
    face.fullName =
        face.family + u" " +
        NameOf(source, hb_ot_var_named_instance_get_subfamily_name_id(source, (face.index >> 16) - 1));
}

// Documents hold widths that were measured against the average of the first OS/2 table, which weighs the
// letters by how often they occur. Newer files state the plain mean of all glyphs, a third more. 0: letters
// are missing.
int WeightedAverage(const FontFace& face) {
    constexpr std::u16string_view letters       = u"abcdefghijklmnopqrstuvwxyz ";
    constexpr int                 perThousand[] = {64, 14, 27, 35, 100, 20, 14, 42, 63, 3, 6,  35, 20, 56,
                                                   56, 17, 4,  49, 56,  71, 31, 10, 18, 3, 18, 2,  166};
    int                           sum           = 0;
    for (size_t i = 0; i < letters.size(); ++i) {
        const uint32_t glyph = face.Glyph(letters[i]);
        if (glyph == 0)
            return 0;
        sum += perThousand[i] * face.Advance(glyph);
    }
    return sum / 1000;
}

// Receives a glyph's contours. The shaper turns quadratic pieces into cubics.
struct OutlineSink {
    const T2DLtGeneral& transform;
    T2DPolyDblCurve&    out;

    static T2DDblPoint Map(void* sink, float x, float y) {
        return static_cast<OutlineSink*>(sink)->transform.ApplyTo(T2DDblPoint(x, y));
    }
    static auto& Curves(void* sink) { return static_cast<OutlineSink*>(sink)->out.curves; }

    static hb_draw_funcs_t* Functions() {
        static const auto functions = MakeFunctions();
        return functions.get();
    }

    static std::unique_ptr<hb_draw_funcs_t, Freeing<hb_draw_funcs_destroy>> MakeFunctions() {
        const auto moveTo = [](hb_draw_funcs_t*, void* sink, hb_draw_state_t*, float x, float y, void*) {
            constexpr size_t usualPoints = 64;
            T2DDblCurve&     curve       = Curves(sink).emplace_back();
            curve.points.reserve(usualPoints);
            curve.kinds.reserve(usualPoints);
            curve.AddLine(Map(sink, x, y));
        };
        const auto lineTo = [](hb_draw_funcs_t*, void* sink, hb_draw_state_t*, float x, float y, void*) {
            Curves(sink).back().AddLine(Map(sink, x, y));
        };
        const auto cubicTo = [](hb_draw_funcs_t*, void* sink, hb_draw_state_t*, float x1, float y1, float x2,
                                float y2, float x, float y, void*) {
            Curves(sink).back().AddCubic(Map(sink, x1, y1), Map(sink, x2, y2), Map(sink, x, y));
        };
        const auto close = [](hb_draw_funcs_t*, void* sink, hb_draw_state_t*, void*) {
            Curves(sink).back().AddClose();
        };

        std::unique_ptr<hb_draw_funcs_t, Freeing<hb_draw_funcs_destroy>> functions(hb_draw_funcs_create());
        hb_draw_funcs_set_move_to_func(functions.get(), moveTo, nullptr, nullptr);
        hb_draw_funcs_set_line_to_func(functions.get(), lineTo, nullptr, nullptr);
        hb_draw_funcs_set_cubic_to_func(functions.get(), cubicTo, nullptr, nullptr);
        hb_draw_funcs_set_close_path_func(functions.get(), close, nullptr, nullptr);
        hb_draw_funcs_make_immutable(functions.get());
        return functions;
    }
};

// The same way back. The shaper ends every contour where it began.
T2DDblCurve Reversed(const T2DDblCurve& curve) {
    const auto& points = curve.points;
    T2DDblCurve reversed;
    reversed.StartCurve(points.back());
    for (size_t i = points.size() - 1; i > 0;) {
        if (i >= 3 && (curve.kinds[i] & T2DNodeKind::mask) == T2DNodeKind::cubicEnd) {
            reversed.AddCubic(points[i - 1], points[i - 2], points[i - 3]);
            i -= 3;
        } else {
            reversed.AddLine(points[--i]);
        }
    }
    reversed.AddClose();
    return reversed;
}

} // namespace

Blob CopyIntoBlob(std::string_view bytes) {
    Blob blob(hb_blob_create_or_fail(bytes.data(), bytes.size(), HB_MEMORY_MODE_DUPLICATE, nullptr, nullptr));
    return blob || bytes.empty() ? std::move(blob) : throw std::bad_alloc();
}

std::string_view BytesOf(const Blob& blob) {
    unsigned    size  = 0;
    const char* bytes = blob ? hb_blob_get_data(blob.get(), &size) : nullptr;
    return {bytes, size};
}

FontFace::Ptr LoadFace(const std::string& path, int index, Symbols symbols) {
    errno = 0;
    Blob file(hb_blob_create_from_file_or_fail(path.c_str()));
    if (!file)
        ThrowIfShort(errno); // another font would stand in for it as long as the process lives
    return LoadFace(std::move(file), FromUtf8(path), index, symbols);
}

FontFace::Ptr LoadFace(Blob file, const CString& path, int index, Symbols symbols) {
    if (Blob rewritten = RewriteType1(BytesOf(file), path))
        file = std::move(rewritten);
    const std::unique_ptr<hb_face_t, Freeing<hb_face_destroy>> source(hb_face_create(file.get(), index));
    if (std::ranges::all_of(std::array{"glyf", "CFF ", "CFF2"},
                            [&](const char* tag) { return Table(source.get(), tag).IsEmpty(); }))
        return nullptr;

    const auto engine = std::make_shared<FontFace::Engine>();
    engine->font      = AddNamedGlyphs(HbFont(hb_font_create(source.get())));
    engine->symbols   = symbols;
    engine->signs = HasSigns(engine->font.get()) || HasSymbolMap(source.get()) || symbols > Symbols::Plain;
    hb_font_make_immutable(engine->font.get());

    const auto face = std::make_shared<FontFace>();
    face->engine    = engine;
    face->file      = path;
    face->index     = index;
    face->symbol    = symbols != Symbols::None || HasSymbolMap(source.get());
    face->family    = NameOf(source.get(), HB_OT_NAME_ID_FONT_FAMILY);
    face->fullName  = NameOf(source.get(), HB_OT_NAME_ID_FULL_NAME);
    face->psName    = NameOf(source.get(), HB_OT_NAME_ID_POSTSCRIPT_NAME);
    ReadMetrics(source.get(), *face);
    ReadInstance(engine->font.get(), *face);
    if (const int average = face->symbol ? 0 : WeightedAverage(*face); average > 0)
        face->average = average;
    return face;
}

uint32_t FontFace::Glyph(char32_t character) const {
    const auto find = [&](char32_t wanted) {
        hb_codepoint_t glyph = 0;
        return engine && hb_font_get_nominal_glyph(engine->font.get(), wanted, &glyph) ? glyph : 0;
    };
    constexpr char32_t symbolPage = 0xF000, greekAlpha = 0x3B1;
    const char32_t     code = character >= symbolPage ? character - symbolPage : character;
    if (!symbol || code < 0x20 || code > 0xFF)
        return find(character);
    if (const uint32_t glyph = find(symbolPage + code))
        return glyph;
    const Symbols standsFor = engine ? engine->symbols : Symbols::None;
    if (standsFor == Symbols::Greek)
        if (const uint32_t alpha = find(greekAlpha); alpha == 0 || alpha == find('a'))
            return find(code);
    const char32_t meant = FromSymbolCode(standsFor, BYTE(code));
    return meant ? find(meant) : 0;
}

int FontFace::Advance(uint32_t glyph) const {
    return engine ? hb_font_get_glyph_h_advance(engine->font.get(), glyph) : average;
}

// The shaper's own question for pairs knows no positioning tables, so the pair is shaped both ways.
int FontFace::Kerning(char32_t first, char32_t second) const {
    if (!engine)
        return 0;
    const std::unique_ptr<hb_buffer_t, Freeing<hb_buffer_destroy>> buffer(hb_buffer_create());
    const auto                                                     measure = [&](bool kerned) {
        const auto feature = [](const char* tag, bool on) {
            return hb_feature_t{hb_tag_from_string(tag, 4), on, HB_FEATURE_GLOBAL_START,
                                HB_FEATURE_GLOBAL_END};
        };
        const hb_feature_t features[] = {feature("kern", kerned), feature("liga", false),
                                         feature("clig", false)};
        const uint32_t     pair[] = {first, second};
        hb_buffer_reset(buffer.get());
        hb_buffer_add_utf32(buffer.get(), pair, 2, 0, 2);
        hb_buffer_guess_segment_properties(buffer.get());
        hb_shape(engine->font.get(), buffer.get(), features, std::size(features));

        unsigned   count = 0;
        const auto places = hb_buffer_get_glyph_positions(buffer.get(), &count);
        int        width = 0;
        for (const hb_glyph_position_t& place : std::span(places, count))
            width += place.x_advance;
        return width;
    };
    return measure(true) - measure(false);
}

CRect FontFace::Box(uint32_t glyph) const {
    hb_glyph_extents_t ink{};
    if (!engine || !hb_font_get_glyph_extents(engine->font.get(), glyph, &ink))
        return {};
    return {ink.x_bearing, ink.y_bearing + ink.height, ink.x_bearing + ink.width, ink.y_bearing};
}

void FontFace::Outline(uint32_t glyph, const T2DLtGeneral& transform, T2DPolyDblCurve* out) const {
    const size_t first = out->curves.size();
    OutlineSink  sink{transform, *out};
#if HB_VERSION_ATLEAST(7, 0, 0)
    constexpr auto draw = hb_font_draw_glyph;
#else
    constexpr auto draw = hb_font_get_glyph_shape;
#endif
    if (engine)
        draw(engine->font.get(), glyph, OutlineSink::Functions(), &sink);

    // The contours of PostScript fonts, and of mirrored parts, run the other way round.
    const std::span<T2DDblCurve> contours = std::span(out->curves).subspan(first);
    double                       area     = 0;
    for (const T2DDblCurve& contour : contours)
        for (size_t i = 2; i < contour.points.size(); ++i)
            area += T2DWinding::Cross(contour.points[0], contour.points[i - 1], contour.points[i]);
    if (area * (transform.m11 * transform.m22 - transform.m12 * transform.m21) > 0)
        std::ranges::transform(contours, contours.begin(), Reversed);
}

} // namespace TovixFonts
