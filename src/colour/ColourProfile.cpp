/*
 * Opens, installs and compares colour profiles through TovixICM, and reads the texts inside them.
 * A text call opens the profile if it got a name, fetches one tag as bytes, and ReadText picks a
 * reader by the signature at its start. Counts and places in those bytes come from the profile, so
 * the readers check them against the size of the element and cut or refuse what does not fit.
 */
#include "src/colour/ColourProfile.h"

#include "platform/base/Text.h"
#include "platform/objects/File.h"

#include <algorithm>

namespace TovixGDI {

namespace {

constexpr DWORD descriptionTag = TovixICM::Signature("desc");
constexpr DWORD companyTag     = TovixICM::Signature("dmnd");
constexpr DWORD modelTag       = TovixICM::Signature("dmdd");

constexpr size_t longestText = 4096;

// The signature, four bytes unused, a count that includes the closing zero, and the characters
CString ReadOlderText(std::span<const BYTE> element) {
    // ReadText lets in no element under 16 bytes, so the count can be read and the subtraction
    // below cannot wrap.
    constexpr size_t countAt = 8, textAt = 12;
    const size_t     count = TovixICM::ReadNumber(&element[countAt]);
    if (count > std::min(longestText, element.size() - textAt))
        return {};
    const std::string_view text(reinterpret_cast<const char*>(element.data() + textAt), count);
    return FromCodePage(text.substr(0, text.find('\0')), 0);
}

// The same text in several languages: a count, the size of a row, and rows of a language and country, a
// length and a place. English if there is any, else the first.
CString ReadTextOfMany(std::span<const BYTE> element) {
    constexpr size_t countAt = 8, rowsAt = 16, rowSize = 12;
    // The count is cut to the rows that fit: 40 bytes hold (40 - 16) / 12 = 2, whatever the
    // element claims.
    const size_t     count =
        std::min<size_t>(TovixICM::ReadNumber(&element[countAt]), (element.size() - rowsAt) / rowSize);
    const BYTE* row = nullptr;
    for (size_t i = 0; i < count; ++i) {
        const BYTE* const next = &element[rowsAt + i * rowSize];
        // The first row is taken, then replaced by the first English one, which later English rows
        // do not replace.
        if (!row || (next[0] == 'e' && next[1] == 'n' && !(row[0] == 'e' && row[1] == 'n')))
            row = next;
    }
    const size_t length = row ? TovixICM::ReadNumber(row + 4) : 0,
                 place  = row ? TovixICM::ReadNumber(row + 8) : 0;
    // Length is compared with what is left after place, as their sum might overflow. Place is
    // tested first so that the subtraction cannot wrap.
    if (length > 2 * longestText || place > element.size() || length > element.size() - place)
        return {};
    CString text;
    // The high byte comes first: 0x00 0x41 is the letter A. A zero character ends the text, and an
    // odd last byte is left out.
    for (size_t at = place; at + 2 <= place + length && (element[at] || element[at + 1]); at += 2)
        text += char16_t(element[at] << 8 | element[at + 1]);
    return text;
}

CString ReadText(const HPROFILE& profile, DWORD tag) {
    const std::vector<BYTE> element = TovixICM::Tag(profile, tag);
    // Shorter elements get kind 0 and so an empty text. Below, desc is a kind of element, though
    // the same letters name a tag.
    const DWORD             kind    = element.size() < 16 ? 0 : TovixICM::ReadNumber(element.data());
    return kind == TovixICM::Signature("desc")   ? ReadOlderText(element)
           : kind == TovixICM::Signature("mluc") ? ReadTextOfMany(element)
                                                 : CString();
}

bool HasTag(const HPROFILE& profile, DWORD tag) { return !TovixICM::Tag(profile, tag).empty(); }

} // namespace

bool CColourProfile::InstallProfile(const CString& path) { return TovixICM::Install(path); }

bool CColourProfile::UninstallProfile(const CString& name) { return TovixICM::Uninstall(name); }

bool CColourProfile::ProfileExists(const CString& name) { return OpenProfile(name) != nullptr; }

HPROFILE CColourProfile::OpenProfile(const CString& name) { return TovixICM::Open(name); }

HPROFILE CColourProfile::OpenProfile(const Data& data) {
    return data ? TovixICM::OpenMemory({data->GetData(), data->GetData() + data->GetSize()}) : nullptr;
}

CColourProfile::Data CColourProfile::GetProfile(const HPROFILE& profile) {
    const std::span<const BYTE> bytes = TovixICM::Bytes(profile);
    return profile ? Kernel::MakePtr<Kernel::RefRawData>(bytes.data(), bytes.size()) : nullptr;
}

bool CColourProfile::IsMatchingProfile(const HPROFILE& a, const HPROFILE& b) {
    // Two null profiles do not count as a match.
    return a && TovixICM::HaveSameBytes(a, b);
}

CString CColourProfile::GetDescription(const HPROFILE& profile) { return ReadText(profile, descriptionTag); }
CString CColourProfile::GetDescription(const CString& name) { return GetDescription(OpenProfile(name)); }
CString CColourProfile::GetCompany(const HPROFILE& profile) { return ReadText(profile, companyTag); }
CString CColourProfile::GetCompany(const CString& name) { return GetCompany(OpenProfile(name)); }
CString CColourProfile::GetModel(const HPROFILE& profile) { return ReadText(profile, modelTag); }
CString CColourProfile::GetModel(const CString& name) { return GetModel(OpenProfile(name)); }

CString CColourProfile::GetDescription(const Data& data, bool* valid) {
    const HPROFILE profile = OpenProfile(data);
    // A profile that cannot be opened and one without a description both give an empty text; valid
    // tells them apart.
    if (valid)
        *valid = profile != nullptr;
    return GetDescription(profile);
}

CString CColourProfile::GetSomeDescription(const CString& name) {
    const HPROFILE profile = OpenProfile(name);
    CString        text    = name;
    // A description in several languages is passed over: the text becomes empty, and the last line
    // puts the file name in its place. With no description, and without both company and model,
    // the name is returned as it was passed in.
    if (const std::vector<BYTE> own = TovixICM::Tag(profile, descriptionTag); !own.empty())
        text = own.size() > 4 && TovixICM::ReadNumber(own.data()) == TovixICM::Signature("mluc")
                   ? CString()
                   : GetDescription(profile);
    else if (HasTag(profile, companyTag) && HasTag(profile, modelTag))
        text = GetCompany(profile) + u" - " + GetModel(profile);
    return text.empty() ? TCFileName(name).GetName() : text;
}

} // namespace TovixGDI
