#include "src/colour/ColourProfile.h"

#include "platform/base/Text.h"
#include "platform/objects/File.h"

#include <algorithm>

namespace TovixGDI {

namespace {

constexpr DWORD descriptionTag = icm::Signature("desc");
constexpr DWORD companyTag     = icm::Signature("dmnd");
constexpr DWORD modelTag       = icm::Signature("dmdd");

// textDescriptionType: the signature, four bytes unused, a count that includes the closing zero, and the
// characters
CString ReadText(const HPROFILE& profile, DWORD tag) {
    constexpr size_t countAt = 8, textAt = 12, longest = 4096;

    const std::vector<BYTE> element = icm::Tag(profile, tag);
    if (element.size() < textAt || icm::ReadNumber(element.data()) != icm::Signature("desc"))
        return {};
    const size_t count = icm::ReadNumber(&element[countAt]);
    if (count > std::min(longest, element.size() - textAt))
        return {};
    const std::string_view text(reinterpret_cast<const char*>(element.data() + textAt), count);
    return FromCodePage(text.substr(0, text.find('\0')), 0);
}

bool HasTag(const HPROFILE& profile, DWORD tag) { return !icm::Tag(profile, tag).empty(); }

} // namespace

bool CColourProfile::InstallProfile(const CString& path) { return icm::Install(path); }

bool CColourProfile::UninstallProfile(const CString& name) { return icm::Uninstall(name); }

bool CColourProfile::ProfileExists(const CString& name) { return OpenProfile(name) != nullptr; }

HPROFILE CColourProfile::OpenProfile(const CString& name) { return icm::Open(name); }

HPROFILE CColourProfile::OpenProfile(const Data& data) {
    return data ? icm::OpenMemory({data->GetData(), data->GetData() + data->GetSize()}) : nullptr;
}

CColourProfile::Data CColourProfile::GetProfile(const HPROFILE& profile) {
    const std::span<const BYTE> bytes = icm::Bytes(profile);
    return profile ? Kernel::MakePtr<Kernel::RefRawData>(bytes.data(), bytes.size()) : nullptr;
}

bool CColourProfile::IsMatchingProfile(const HPROFILE& a, const HPROFILE& b) {
    return a && icm::HaveSameBytes(a, b);
}

CString CColourProfile::GetDescription(const HPROFILE& profile) { return ReadText(profile, descriptionTag); }
CString CColourProfile::GetDescription(const CString& name) { return GetDescription(OpenProfile(name)); }
CString CColourProfile::GetCompany(const HPROFILE& profile) { return ReadText(profile, companyTag); }
CString CColourProfile::GetCompany(const CString& name) { return GetCompany(OpenProfile(name)); }
CString CColourProfile::GetModel(const HPROFILE& profile) { return ReadText(profile, modelTag); }
CString CColourProfile::GetModel(const CString& name) { return GetModel(OpenProfile(name)); }

CString CColourProfile::GetDescription(const Data& data, bool* valid) {
    const HPROFILE profile = OpenProfile(data);
    if (valid)
        *valid = profile != nullptr;
    return GetDescription(profile);
}

CString CColourProfile::GetSomeDescription(const CString& name) {
    const HPROFILE profile = OpenProfile(name);
    CString        text    = name;
    if (HasTag(profile, descriptionTag))
        text = GetDescription(profile);
    else if (HasTag(profile, companyTag) && HasTag(profile, modelTag))
        text = GetCompany(profile) + u" - " + GetModel(profile);
    return text.empty() ? TCFileName(name).GetName() : text;
}

} // namespace TovixGDI
