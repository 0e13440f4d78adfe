#include "platform/base/Text.h"
#include "platform/postscript/Painter.h"

namespace TovixPostScript {
namespace {

// From the blank on. A dot holds the place of a code that has no name of its own.
constexpr std::u16string_view names =
    u"space exclam quotedbl numbersign dollar percent ampersand quotesingle parenleft parenright asterisk "
    u"plus "
    u"comma hyphen period slash zero one two three four five six seven eight nine colon semicolon less equal "
    u"greater question at A B C D E F G H I J K L M N O P Q R S T U V W X Y Z bracketleft backslash "
    u"bracketright asciicircum underscore grave a b c d e f g h i j k l m n o p q r s t u v w x y z "
    u"braceleft "
    u"bar braceright asciitilde . Euro . quotesinglbase florin quotedblbase ellipsis dagger daggerdbl "
    u"circumflex perthousand Scaron guilsinglleft OE . Zcaron . . quoteleft quoteright quotedblleft "
    u"quotedblright bullet endash emdash tilde trademark scaron guilsinglright oe . zcaron Ydieresis . "
    u"exclamdown cent sterling currency yen brokenbar section dieresis copyright ordfeminine guillemotleft "
    u"logicalnot . registered macron degree plusminus twosuperior threesuperior acute mu paragraph "
    u"periodcentered cedilla onesuperior ordmasculine guillemotright onequarter onehalf threequarters "
    u"questiondown Agrave Aacute Acircumflex Atilde Adieresis Aring AE Ccedilla Egrave Eacute Ecircumflex "
    u"Edieresis Igrave Iacute Icircumflex Idieresis Eth Ntilde Ograve Oacute Ocircumflex Otilde Odieresis "
    u"multiply Oslash Ugrave Uacute Ucircumflex Udieresis Yacute Thorn germandbls agrave aacute acircumflex "
    u"atilde adieresis aring ae ccedilla egrave eacute ecircumflex edieresis igrave iacute icircumflex "
    u"idieresis eth ntilde ograve oacute ocircumflex otilde odieresis divide oslash ugrave uacute "
    u"ucircumflex "
    u"udieresis yacute thorn ydieresis";

} // namespace

std::optional<char16_t> GetCharacter(std::string_view glyphName) {
    static const auto characters = [] {
        std::map<std::string, char16_t, std::less<>> byName;
        for (int code = ' '; const CString& name : Tokenize(names, u" "))
            byName[ToUtf8(name)] = FromCodePage(std::string(1, char(code++)), 1252)[0];
        byName.erase(".");
        return byName;
    }();
    const auto found = characters.find(glyphName);
    return found == characters.end() ? std::nullopt : std::optional(found->second);
}

} // namespace TovixPostScript
