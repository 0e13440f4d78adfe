#include "platform/icm/Profile.h"

#include "platform/base/Freeing.h"
#include "platform/icm/AdobeRgb.h"
#include "platform/icm/OlderProfiles.h"

#include <lcms2.h>

#include <algorithm>

namespace TovixICM {

struct Profile {
    std::vector<BYTE> bytes;
};

namespace {

// Places in a profile's header
constexpr size_t sizeAt     = 0;
constexpr size_t versionAt  = 8;
constexpr size_t classAt    = 12;
constexpr size_t spaceAt    = 16;
constexpr size_t dateAt     = 24;
constexpr size_t tagCountAt = 128;
constexpr size_t tagTableAt = 132;

struct TagEntry {
    static constexpr size_t storedSize = 12;

    DWORD signature, offset, size;
};

DWORD TagCount(std::span<const BYTE> bytes) { return ReadNumber(&bytes[tagCountAt]); }

TagEntry ReadTagEntry(std::span<const BYTE> bytes, DWORD index) {
    const BYTE* entry = &bytes[tagTableAt + index * TagEntry::storedSize];
    return {ReadNumber(entry), ReadNumber(entry + 4), ReadNumber(entry + 8)};
}

bool SizesAreTrue(std::span<const BYTE> bytes) {
    if (bytes.size() < tagTableAt || bytes.size() > INT32_MAX || ReadNumber(&bytes[sizeAt]) > bytes.size())
        return false;
    if (TagCount(bytes) > (bytes.size() - tagTableAt) / TagEntry::storedSize)
        return false;
    for (DWORD i = 0; i < TagCount(bytes); ++i) {
        const TagEntry entry = ReadTagEntry(bytes, i);
        if (uint64_t(entry.offset) + entry.size > bytes.size())
            return false;
    }
    return true;
}

bool EngineAccepts(std::span<const BYTE> bytes) {
    const cmsHPROFILE handle = cmsOpenProfileFromMem(bytes.data(), cmsUInt32Number(bytes.size()));
    return handle && cmsCloseProfile(handle);
}

// The engine chooses a tag's stored type when the tag is written, so those whose types are newer are written
// again.
void MakeOlder(cmsHPROFILE profile) {
    cmsSetProfileVersion(profile, 2.1);
    for (const cmsTagSignature tag : {cmsSigProfileDescriptionTag, cmsSigCopyrightTag}) {
        const std::unique_ptr<cmsMLU, Freeing<cmsMLUfree>> text(
            cmsMLUdup(static_cast<const cmsMLU*>(cmsReadTag(profile, tag))));
        cmsWriteTag(profile, tag, text.get());
    }
    const std::unique_ptr<cmsToneCurve, Freeing<cmsFreeToneCurve>> curve(
        cmsDupToneCurve(static_cast<const cmsToneCurve*>(cmsReadTag(profile, cmsSigRedTRCTag))));
    cmsWriteTag(profile, cmsSigRedTRCTag, curve.get()); // green and blue share it
}

using Handle = std::unique_ptr<void, Freeing<cmsCloseProfile>>;

std::vector<BYTE> ToBytes(const Handle& handle) {
    cmsUInt32Number size = 0;
    if (!handle || !cmsSaveProfileToMem(handle.get(), nullptr, &size))
        throw std::bad_alloc();
    std::vector<BYTE> bytes(size);
    if (!cmsSaveProfileToMem(handle.get(), bytes.data(), &size))
        throw std::bad_alloc();

    // The engine stamps the present time, but files that embed the profile must not differ from run to run.
    constexpr BYTE newYear2000[] = {0x07, 0xD0, 0, 1, 0, 1, 0, 0, 0, 0, 0, 0};
    std::ranges::copy(newYear2000, bytes.begin() + dateAt);
    return bytes;
}

std::vector<BYTE> MakeSrgbBytes(bool older = false) {
    const Handle handle(cmsCreate_sRGBProfile());
    if (handle && older)
        MakeOlder(handle.get());
    return ToBytes(handle);
}

std::vector<BYTE> MakeAdobeRgbBytes() {
    constexpr cmsCIExyY       white = {0.3127, 0.3290, 1};
    constexpr cmsCIExyYTRIPLE primaries{{0.64, 0.33, 1}, {0.21, 0.71, 1}, {0.15, 0.06, 1}};
    const std::unique_ptr<cmsToneCurve, Freeing<cmsFreeToneCurve>> curve(
        cmsBuildGamma(nullptr, 2 + 51 / 256.));
    cmsToneCurve* const curves[] = {curve.get(), curve.get(), curve.get()};
    const Handle        handle(cmsCreateRGBProfile(&white, &primaries, curves));
    const std::unique_ptr<cmsMLU, Freeing<cmsMLUfree>> name(cmsMLUalloc(nullptr, 1));
    cmsMLUsetASCII(name.get(), "en", "US", "Adobe RGB (1998)");
    if (handle)
        cmsWriteTag(handle.get(), cmsSigProfileDescriptionTag, name.get());
    return ToBytes(handle);
}

} // namespace

CString FileNameOf(const LOGCOLORSPACEW& space) {
    return {space.lcsFilename, std::ranges::find(space.lcsFilename, 0)};
}

HPROFILE OpenMemory(std::vector<BYTE> bytes) {
    if (!SizesAreTrue(bytes) || !EngineAccepts(bytes))
        return nullptr;
    return std::make_shared<const Profile>(Profile{std::move(bytes)});
}

HPROFILE Srgb() {
    static const HPROFILE srgb = OpenMemory(MakeSrgbBytes());
    return srgb;
}

HPROFILE AdobeRgb() {
    static const HPROFILE adobeRgb = OpenMemory(MakeAdobeRgbBytes());
    return adobeRgb;
}

HPROFILE SrgbOfVersion2() {
    static const HPROFILE srgb = OpenMemory(MakeSrgbBytes(true));
    return srgb;
}

int Version(const HPROFILE& profile) { return profile ? profile->bytes[versionAt] : 0; }

HPROFILE DefaultCmyk() { return Open(u"default_cmyk.icc"); }

std::span<const BYTE> Bytes(const HPROFILE& profile) {
    return profile ? profile->bytes : std::span<const BYTE>();
}

std::vector<BYTE> Tag(const HPROFILE& profile, DWORD tag) {
    const std::span<const BYTE> bytes = Bytes(profile);
    for (DWORD i = 0; profile && i < TagCount(bytes); ++i)
        if (const TagEntry entry = ReadTagEntry(bytes, i); entry.signature == tag)
            return {bytes.begin() + entry.offset, bytes.begin() + entry.offset + entry.size};
    return {};
}

DWORD Class(const HPROFILE& profile) { return profile ? ReadNumber(&profile->bytes[classAt]) : 0; }

DWORD Space(const HPROFILE& profile) { return profile ? ReadNumber(&profile->bytes[spaceAt]) : 0; }

bool HaveSameBytes(const HPROFILE& a, const HPROFILE& b) {
    return a == b || (a && b && a->bytes == b->bytes);
}

} // namespace TovixICM
