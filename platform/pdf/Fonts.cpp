#include "platform/pdf/Parts.h"

#include "platform/common/Compress.h"
#include "platform/fonts/Embedding.h"

#include <algorithm>

namespace TovixPDF {
namespace {

using TovixFonts::FontFace;
using Encoding = Document::Encoding;

constexpr int    firstCode = 32, lastCode = 255;
constexpr size_t longestText = 64; // of one glyph

// The characters of a code page, by code
CString ListPage(int page) {
    CString characters;
    for (int code = 0; code <= lastCode; ++code)
        characters += (FromCodePage(std::string(1, char(code)), page) + u"?")[0];
    return characters;
}

const CString& GetWestern() {
    static const CString characters = ListPage(1252);
    return characters;
}

// Below 0: the Western code page has none.
int GetCode(char16_t unit) {
    constexpr char16_t softHyphen = 0xAD;
    if (unit < firstCode || (unit >= 0x7F && unit < 0xA0) || unit == softHyphen)
        return -1;
    return unit <= lastCode ? unit : int(GetWestern().find(unit));
}

// As it is written, so that we know where a reader's pen stands
float GetWidth(const FontFace& face, uint32_t glyph) {
    return float(std::round(face.Advance(glyph) * 1e5 / face.unitsPerEm) / 100);
}

// All instances of a variable font have the PostScript name of its file.
std::string GetFontName(const FontFace& face) {
    const bool  isOwn = !face.psName.empty() && !TovixFonts::IsInstance(face);
    std::string name  = ToUtf8(isOwn ? face.psName : face.fullName);
    std::erase(name, ' ');
    return name.empty() ? "Font" : name;
}

Ref PutDescriptor(Document::Parts& parts, const FontFace& face, const std::string& name, bool symbolic,
                  const Syntax& program) {
    constexpr int fixedPitch = 1, serif = 2, symbols = 4, latin = 32, italic = 64;
    const auto    scaled  = [&](int units) { return RoundHalfUp(units * 1000.0 / face.unitsPerEm); };
    const int     capital = face.Glyph('H') ? face.Box(face.Glyph('H')).bottom : face.ascent;
    Syntax        entries = parts.New() << "<</Type/FontDescriptor/FontName" << Name{name};
    entries << "/Flags"
            << ((symbolic ? symbols : latin) | (face.fixed ? fixedPitch : 0) |
                (TovixFonts::HasSerifs(face) ? serif : 0) | (face.italic ? italic : 0))
            << "/FontBBox"
            << std::vector{scaled(face.box.left), scaled(face.box.top), scaled(face.box.right),
                           scaled(face.box.bottom)}
            << "/ItalicAngle" << (face.italic ? -12 : 0) << "/Ascent" << scaled(face.ascent) << "/Descent"
            << -scaled(face.descent) << "/CapHeight" << scaled(capital) << "/StemV" << face.weight / 5;
    return parts.file.Put(entries << program << ">>");
}

// The descriptor's entry for it
Syntax PutProgram(Document::Parts& parts, const FontFace::Ptr& face, const std::vector<BYTE>& bytes,
                  const char* cffKind) {
    if (TovixFonts::GetProgram(face) == TovixFonts::Program::TrueType)
        return parts.New() << "/FontFile2"
                           << parts.file.Pack(parts.New() << "/Length1" << int(bytes.size()), bytes);
    return parts.New() << "/FontFile3" << parts.file.Pack(parts.New() << "/Subtype" << cffKind, bytes);
}

// A font of one byte a character
Syntax DescribeSimple(Document::Parts& parts, const FontFace::Ptr& face, const CString& characters,
                      bool symbolic, const Syntax& program) {
    const std::string name    = GetFontName(*face);
    Syntax            entries = parts.New() << "<</Type/Font/Subtype";
    entries << (TovixFonts::GetProgram(face) == TovixFonts::Program::TrueType ? "/TrueType" : "/Type1")
            << "/BaseFont" << Name{name} << "/FirstChar" << firstCode << "/LastChar" << lastCode
            << "/Widths[";
    for (int code = firstCode; code <= lastCode; ++code)
        entries.Real(GetWidth(*face, face->Glyph(symbolic ? code : characters[code])), 2);
    return entries << "]/FontDescriptor" << PutDescriptor(parts, *face, name, symbolic, program);
}

// Small capitals, and what means something in its own font alone
bool IsDrawingOfLetter(char32_t character) {
    return (character >= 0xE000 && character <= 0xF8FF) || (character >= 0x1D00 && character <= 0x1D2B);
}

// Glyphs that came without a sure text get the character that the face maps to them. If that is but another
// drawing of a letter, the text that they were given with says more.
void CompleteTexts(Font& font) {
    const auto lacksText = [](const Font::Glyph& glyph) {
        return glyph.rank == Font::Unknown || glyph.rank == Font::Hinted;
    };
    if (std::none_of(font.glyphs.begin() + 1, font.glyphs.end(), lacksText))
        return;
    for (char32_t character = firstCode; character < 0xFFFE; ++character)
        if (const uint32_t glyph = font.face->Glyph(character);
            glyph && glyph < font.glyphs.size() && lacksText(font.glyphs[glyph]) &&
            !(font.glyphs[glyph].rank == Font::Hinted && IsDrawingOfLetter(character))) {
            font.texts[glyph]       = {char16_t(character)};
            font.glyphs[glyph].rank = Font::Certain;
        }
}

Ref PutTexts(Document::Parts& parts, const Font& font) {
    constexpr size_t mostInBlock = 100;
    Syntax           map         = parts.New();
    map << "/CIDInit/ProcSet findresource begin 12 dict begin begincmap\n"
           "/CIDSystemInfo<</Registry(Adobe)/Ordering(UCS)/Supplement 0>>def/CMapName/Adobe-Identity-UCS "
           "def/CMapType 2 def\n"
           "1 begincodespacerange<0000><FFFF>endcodespacerange\n";
    size_t done = 0;
    for (const auto& [glyph, text] : font.texts) {
        if (done % mostInBlock == 0)
            map << int(std::min(mostInBlock, font.texts.size() - done)) << "beginbfchar\n";
        map << Hex{CString(1, char16_t(glyph))} << Hex{text} << "\n";
        if (++done % mostInBlock == 0 || done == font.texts.size())
            map << "endbfchar\n";
    }
    map << "endcmap CMapName currentdict/CMap defineresource pop end end";
    return parts.file.Pack(parts.New(), map.GetBytes());
}

void PutEmbedded(Document::Parts& parts, Font& font) {
    const FontFace&       face = *font.face;
    std::vector<uint32_t> used;
    Syntax                widths = parts.New();
    for (uint32_t glyph = 0; glyph < font.glyphs.size(); ++glyph) {
        if (font.glyphs[glyph].rank == Font::Unused)
            continue;
        if (used.empty() || used.back() + 1 != glyph)
            widths << (used.empty() ? "" : "]") << int(glyph) << "[";
        widths.Real(font.glyphs[glyph].width, 2);
        used.push_back(glyph);
    }

    const bool whole = !parts.subsets || !TovixFonts::MayBeSubset(face) ||
                       used.size() * 100.0 > parts.subsetLimit * font.glyphs.size() ||
                       TovixFonts::CountBytes(face) < parts.leastSubset * 1024;
    std::string name = GetFontName(face);
    if (!whole) { // six capitals that tell this subset from others
        DWORD sum = TCCRC32::DataCRC32(used.data(), used.size() * sizeof used[0], font.object.number);
        name      = "+" + name;
        for (int i = 0; i < 6; ++i, sum /= 26)
            name = char('A' + sum % 26) + name;
    }
    const std::vector<BYTE> bytes = TovixFonts::Subset(face, whole ? std::span<const uint32_t>() : used);
    if (bytes.empty())
        parts.document.Fail(ValueError, FormatA("Font '%s' cannot be embedded", face.fullName));

    const bool trueType = TovixFonts::GetProgram(font.face) == TovixFonts::Program::TrueType;
    const Ref  descriptor =
        PutDescriptor(parts, face, name, true, PutProgram(parts, font.face, bytes, "/CIDFontType0C"));
    const Ref glyphs = parts.file.Put(
        parts.New() << "<</Type/Font/Subtype"
                    << (trueType ? "/CIDFontType2/CIDToGIDMap/Identity" : "/CIDFontType0") << "/BaseFont"
                    << Name{name} << "/CIDSystemInfo<</Registry(Adobe)/Ordering(Identity)/Supplement 0>>"
                    << "/FontDescriptor" << descriptor << "/W[" << widths << "]]>>");
    CompleteTexts(font);
    parts.file.Put(parts.New() << "<</Type/Font/Subtype/Type0/Encoding/Identity-H/BaseFont" << Name{name}
                               << "/DescendantFonts[" << glyphs << "]/ToUnicode" << PutTexts(parts, font)
                               << ">>",
                   font.object);
}

// By its full name, or as a family with the usual words for a style behind it. Null: it is not installed.
FontFace::Ptr FindFace(const CString& name) {
    for (CString family = Trim(name); !family.empty();) {
        const CString style  = MakeLower(name.substr(std::min(name.size(), family.size())));
        const bool    bold   = style.find(u"bold") != style.npos;
        const bool    italic = style.find(u"italic") != style.npos || style.find(u"oblique") != style.npos;
        const auto    faces  = FontFace::Family(family);
        const auto    misfit = [&](const FontFace::Ptr& face) {
            return std::tuple(TovixFonts::GetProgram(face) == TovixFonts::Program::Unfit,
                                 CompareNoCase(face->fullName, name) != 0, face->italic != italic,
                                 std::abs(face->weight - (bold ? FW_BOLD : FW_NORMAL)));
        };
        if (!faces.empty())
            return std::ranges::min(faces, {}, misfit);
        family.resize(family.rfind(' ') == family.npos ? 0 : family.rfind(' '));
    }
    return nullptr;
}

} // namespace

double Font::Append(std::string& codes, const TextRun& run, size_t index) {
    const TovixFonts::GlyphPlace& place = run.glyphs[index];
    if (encoding != Encoding::Glyphs) {
        const int code =
            std::max(size_t(place.unit) < run.text.size() ? GetCode(run.text[place.unit]) : 0, firstCode);
        codes += char(code);
        Glyph& glyph = glyphs[code];
        if (glyph.rank == Unused)
            glyph = {Certain, GetWidth(*face, face->Glyph(GetWestern()[code]))};
        return glyph.width;
    }

    const uint32_t number = ToNumber(place);
    codes += char(number >> 8);
    codes += char(number);
    return Use(number).width;
}

uint32_t Font::ToNumber(const TovixFonts::GlyphPlace& place) const {
    return place.glyph < glyphs.size() ? place.glyph : 0;
}

Font::Glyph& Font::Use(uint32_t number) {
    Glyph& glyph = glyphs[number];
    if (glyph.rank == Unused)
        glyph = {number ? Unknown : Certain, GetWidth(*face, number)};
    return glyph;
}

bool Font::Tells(std::span<const TovixFonts::GlyphPlace> cluster, std::u16string_view text, bool byGlyph) {
    if (encoding != Encoding::Glyphs || text.empty())
        return true;
    const auto learn = [&](uint32_t number, std::u16string_view itsText, Rank rank) {
        if (Glyph& glyph = Use(number); glyph.rank < rank) {
            glyph.rank    = rank;
            texts[number] = itsText;
        }
    };
    if (cluster.size() == 1)
        learn(ToNumber(cluster[0]), text, byGlyph || text.size() > longestText ? Hinted : Certain);

    // Many readers know nothing but the text of each glyph: those that are no character have what is left.
    CString rest(text), told;
    for (const TovixFonts::GlyphPlace& place : cluster)
        for (const char16_t unit : text)
            if (cluster.size() > 1 && face->Glyph(unit) == ToNumber(place)) {
                learn(ToNumber(place), {&unit, 1}, Certain);
                std::erase(rest, unit);
            }
    for (const TovixFonts::GlyphPlace& place : cluster) {
        const uint32_t number = ToNumber(place);
        if (!rest.empty())
            learn(number, rest, Hinted);
        if (number != 0 && glyphs[number].rank == Certain)
            told += texts[number];
    }
    return told == text || byGlyph;
}

// Where a font of signs is missing, readers show letters.
bool Document::CanShow(const FontFace& face, std::u16string_view text) {
    return !TovixFonts::HasSigns(face) &&
           std::ranges::all_of(text, [](char16_t unit) { return GetCode(unit) >= 0; });
}

Font* Document::FindFont(const FontFace::Ptr& face, Encoding encoding) {
    if (parts->IsX())
        encoding = Encoding::Glyphs;
    const auto [known, isNew] = parts->fontsByFace.try_emplace({face, encoding});
    if (isNew && TovixFonts::GetProgram(face) != TovixFonts::Program::Unfit) {
        known->second = &parts->fonts.emplace_back(Font{face, encoding});
        known->second->glyphs.resize(encoding == Encoding::Glyphs ? TovixFonts::CountGlyphs(*face)
                                                                  : lastCode + 1);
    }
    return known->second;
}

void Document::Parts::FinishFonts() {
    for (Font& font : fonts)
        if (font.object && font.encoding == Encoding::Glyphs) {
            PutEmbedded(*this, font);
        } else if (font.object) {
            file.Put(DescribeSimple(*this, font.face, GetWestern(), false, New())
                         << "/Encoding/WinAnsiEncoding>>",
                     font.object);
        }
}

int Document::LoadFormFont(const CString& name) {
    // Where ISO 8859-15 leaves the Western code page
    constexpr std::tuple<int, char16_t, const char*> differences[] = {
        {0xA4, 0x20AC, "/Euro"},  {0xA6, 0x160, "/Scaron"},   {0xA8, 0x161, "/scaron"},
        {0xB4, 0x17D, "/Zcaron"}, {0xB8, 0x17E, "/zcaron"},   {0xBC, 0x152, "/OE"},
        {0xBD, 0x153, "/oe"},     {0xBE, 0x178, "/Ydieresis"}};

    FontFace::Ptr face;
    if (const auto named = parts->fontFiles.find(name); named == parts->fontFiles.end())
        face = FindFace(name);
    else if (const auto file = named->second.face ? nullptr : parts->Read(named->second.path))
        face = named->second.face = TovixFonts::LoadFontFile(file->GetBytes());
    else
        face = named->second.face;
    if (!face || TovixFonts::GetProgram(face) == TovixFonts::Program::Unfit ||
        TovixFonts::GetProgram(face) == TovixFonts::Program::NumberedCff) {
        LeaveOut(FormatA("there is no font '%s' that fields can have", name));
        return -1;
    }
    for (size_t handle = 0; handle < parts->handles.size(); ++handle)
        if (const FormFont* known = std::get_if<FormFont>(&parts->handles[handle]);
            known && known->face == face)
            return int(handle);
    const std::vector<BYTE> bytes = TovixFonts::Subset(*face, {});
    if (bytes.empty())
        return -1;

    CString characters = GetWestern();
    Syntax  encoding   = parts->New() << "/Encoding<</BaseEncoding/WinAnsiEncoding/Differences[";
    for (const auto& [code, character, glyphName] : differences) {
        characters[code] = character;
        encoding << code << glyphName;
    }
    Syntax font =
        DescribeSimple(*parts, face, characters, face->symbol, PutProgram(*parts, face, bytes, "/Type1C"));
    if (!face->symbol)
        font << encoding << "]>>";
    return parts->Keep(FormFont{parts->file.Put(font << ">>"), face});
}

} // namespace TovixPDF
