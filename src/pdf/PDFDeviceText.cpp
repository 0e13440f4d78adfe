// The PDF device: fonts and text

#include "src/pdf/PDFDevice.h"

#include "platform/base/Resources.h"
#include "platform/base/TextIds.h"
#include "platform/common/Registry.h"
#include "platform/fonts/Embedding.h"
#include "platform/fonts/SymbolFont.h"
#include "src/attributes/Brush.h"
#include "src/attributes/Pen.h"
#include "src/text/EnlargedText.h"
#include "src/text/Font.h"
#include "src/text/TextLayout.h"

#include <algorithm>

namespace TovixGDI {
namespace {

using Encoding = TovixPDF::Document::Encoding;

// Upright text that is not mirrored. A null font fails too, so callers may dereference whatever
// passes.
bool IsLevel(const CGDIFont* font) {
    return font && font->lfEscapement == 0 && font->lfOrientation == 0 && font->lfWidth >= 0;
}

// Full names of fonts that every reader has
CStringArray LoadExcludedFonts() {
    // Only the names of the values in this section count. What the values hold is never read here.
    constexpr const char*   section  = "PDF Settings\\ExcludedFonts";
    TCRegistry&             registry = TCAppRegistry::Instance().GetRegistry(0);
    const TCRegistry::Batch batch(registry);
    CStringArray            names;
    // Names found here replace the built-in list as a whole; the two are never merged.
    if (registry.GetValueNameList(section, &names, nullptr))
        return names;
    for (const char* name : {"Arial", "Arial Bold", "Arial Italic", "Arial Bold Italic", "Times New Roman",
                             "Times New Roman Bold", "Times New Roman Italic", "Times New Roman Bold Italic",
                             "Symbol", "Webdings"}) {
        // Storing the names with empty values fills the section, so that users have a list to
        // edit.
        registry.Set(section, name, CString());
        names.push_back(FromUtf8(name));
    }
    return names;
}

} // namespace

// Bold begins at FW_BOLD, which is 700: an italic of weight 600 is just "Italic", and an upright
// one of that weight gives an empty string.
CString CPDFDevice::GetAttributesString(const TEXTMETRICW& metrics) {
    const bool bold = metrics.tmWeight >= FW_BOLD;
    return bold ? metrics.tmItalic ? u"Bold, Italic" : u"Bold" : metrics.tmItalic ? u"Italic" : u"";
}

bool CPDFDevice::GetPostscriptFontFiles(const CString& fontName, CString& metricsFile,
                                        CString& outlineFile) const {
    return TovixFonts::FindType1Files(fontName, metricsFile, outlineFile);
}

// Joins name and outline file as "name==path". The metrics file is looked up with it but not
// passed on, and a font without such files is passed over.
void CPDFDevice::AddToUPRFile(const CFontInfo& info) const {
    if (CString metrics, outlines; GetPostscriptFontFiles(info.name, metrics, outlines))
        GetDocument().SetParameter(TovixPDF::Key::FontOutline, ToUtf8(info.name + u"==" + outlines));
}

// Remembers one font, so a run of calls with the same LOGFONTW searches once. The result points
// into lastFont and dies with the next lookup of another font. It is null if no font is installed,
// or if the style would have to be made by slanting or thickening; lastFont is filled even then.
const TovixFonts::FontSize* CPDFDevice::FindFontInfo(const LOGFONTW& font) const {
    if (!lastFont || lastFont->first != font)
        lastFont.emplace(font, TovixFonts::FontSize(font));
    const TovixFonts::FontSize& size = lastFont->second;
    return size.face->engine && size.slant == 0 && size.bolden == 0 ? &size : nullptr;
}

void CPDFDevice::CheckFontWarnings(const CGDIFont* font) const {
    if (!GetSettings().fontWarnings || !IsLevel(font))
        return;
    // Must come before the use of lastFont below, which this call fills even when it returns null.
    const bool                  found = FindFontInfo(*font);
    const TovixFonts::FontSize& size  = lastFont->second;
    if (found) {
        if (TovixFonts::GetProgram(size.face) == TovixFonts::Program::Unfit)
            OutputWarning(Format(LoadLocalisedString(TextId::FontNotEmbedded), size.face->fullName));
    } else if (size.face->engine) { // else no font is installed, which whoever draws text is told
        TEXTMETRICW style{};
        // Describes the style that was asked for, not the face that was found: a regular face of
        // weight 400 that has to be thickened is reported as "Bold".
        style.tmWeight = size.bolden != 0 ? FW_BOLD : size.face->weight;
        style.tmItalic = size.slant != 0 || size.face->italic;
        OutputWarning(
            Format(LoadLocalisedString(TextId::NoSuchStyle), size.face->family, GetAttributesString(style)));
    }
}

bool CPDFDevice::NeedEmbeding(const CString& fontName) const {
    const PDFSettings& settings = GetSettings();
    if (!settings.embedFonts || !settings.excludeCommonFonts)
        return settings.embedFonts;
    // Read once per process, so later changes to the section have no effect until the next start.
    // Names are compared whole but without regard to case: "ARIAL" is excluded, "Arial Narrow" is
    // not.
    static const CStringArray excluded = LoadExcludedFonts();
    return std::ranges::none_of(excluded,
                                [&](const CString& name) { return CompareNoCase(name, fontName) == 0; });
}

// Glyph numbers mean nothing without their font, so what only they can show is embedded, and so are a font
// that came with the document and an instance of a variable one: no reader finds them.
TovixPDF::Font* CPDFDevice::GetFontId(const TovixFonts::FontFace::Ptr& face, const CString& text,
                                      bool byGlyph) const {
    const bool embed = byGlyph || textOnOutlines || face->file.empty() || TovixFonts::IsInstance(*face) ||
                       NeedEmbeding(face->fullName) || !TovixPDF::Document::CanShow(*face, text);
    return GetDocument().FindFont(face, embed ? Encoding::Glyphs : Encoding::Western);
}

// Judges the font alone, whatever the text. It asks for the glyph encoding, the one that GetFontId
// may need for any text.
bool CPDFDevice::IsFontSupported(const CGDIFont* font, const CString&, const CWordArray*) const {
    const TovixFonts::FontSize* const size = IsLevel(font) ? FindFontInfo(*font) : nullptr;
    return size && GetDocument().FindFont(size->face, Encoding::Glyphs);
}

bool CPDFDevice::ProcessTextOut(CPoint origin, const CString& whole, const CWordArray* glyphs,
                                const CDWordArray* advances, const CRect&, bool) {
    const CGDIFont& font    = GetFont() ? *GetFont() : *CGDIFont::GetNull();
    const bool      byGlyph = glyphs && !glyphs->empty();
    // Blanks at the end leave no ink and are dropped, but not beside glyphs, whose number is
    // compared with that of the characters below.
    const CString   inked   = byGlyph || TovixFonts::IsSymbolFont(font) ? whole : TrimRight(whole);
    const bool      hasBars = font.lfUnderline || font.lfStrikeOut; // also under blanks: lines to write on
    const CString&  text    = inked.empty() && hasBars ? whole : inked;
    // Nothing to draw counts as drawn. Glyphs without any text still go on.
    if ((text.empty() && !byGlyph) || !ApplyPathState(true, true))
        return true;
    // False tells the caller that the text has not been drawn. The warning comes only for level
    // fonts, so turned text can fail here silently.
    const TovixFonts::FontSize* const size = FindFontInfo(font);
    if (!size) {
        CheckFontWarnings(&font);
        return false;
    }
    const auto places =
        TovixFonts::ShapeText(*size, text, TovixFonts::AllOf(glyphs), TovixFonts::AllOf(advances));
    // Shaping may join letters: if "office" comes back as four places for six characters because
    // of an ffi ligature, characters no longer match glyphs one to one, and the font is embedded
    // by glyph.
    TovixPDF::Font* const face = GetFontId(size->face, text, byGlyph || places.size() != text.size());
    if (!face)
        return false;

    // Leads from the text's origin through the current transform to the coordinates of the PDF
    // page.
    T2DLtGeneral toPage = T2DLtTranslate(origin.x, origin.y) + GetCurrentTransform() + GetLtToPdf();
    if (font.lfEscapement != 0)
        toPage.AddRight(T2DLtRotate(size->turn));
    // Five glyphs with five characters keep their text; five with four get an empty one rather
    // than a wrong pairing.
    const bool told = !byGlyph || text.size() == glyphs->size(); // what the glyphs stand for

    TovixPDF::Content&       content     = GetContent();
    const TovixPDF::Effects& effects     = content.GetEffects();
    const bool               showsItself = effects.fillOpacity != 255 || effects.blendMode != "Normal";
    // Without a group, two overlapping letters at half opacity would be darker where they meet.
    // The group stays open for the bars as well, so nothing may return before EndGroup.
    const bool               grouped     = showsItself && pen->IsNone(); // its letters may overlap
    if (grouped)
        content.BeginGroup();
    content.Show(*face, {*size, places, told ? std::u16string_view(text) : u"", byGlyph}, toPage,
                 !brush->IsNone(), !pen->IsNone());

    // Built from the whole text, not the trimmed one, so that an underline also runs below blanks
    // at the end.
    const TextRun      run{origin, whole, glyphs, advances, {}, false};
    const EnlargedText fine(run, font);
    for (const T2DArrayPoint& bar : GetTextBars(fine.GetRun(), fine.font)) {
        OutputPath(bar, {}, true, fine.toPlace + GetCurrentTransform());
        content.Paint(!brush->IsNone(), !pen->IsNone());
    }
    if (grouped) {
        // The run carries its origin, so the box needs no shift of its own, unlike toPage.
        const T2DDblRect ink =
            (GetCurrentTransform() + GetLtToPdf()).ApplyToDRect(T2DDblRect(GetInkBox(run, font)));
        content.EndGroup({ink.left, ink.top, ink.right, ink.bottom});
    }
    return true;
}

} // namespace TovixGDI
