#include "platform/base/Text.h"
#include "platform/base/Verify.h"
#include "platform/objects/CompressionArchive.h"
#include "platform/objects/Forks.h"
#include "platform/objects/PropertyHelpers.h"

#include <algorithm>
#include <array>

using Kernel::CPtr;
using Kernel::RefRawData;

namespace {

constexpr char inlineMark = '=', memberMark = '@';

constexpr std::string_view base64Digits = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr std::string_view lettersAndDigits = base64Digits.substr(0, 62);

std::string ToBase64(std::string_view bytes) {
    std::string text;
    text.reserve(bytes.size() / 3 * 4 + 4);
    for (size_t at = 0; at < bytes.size(); at += 3) {
        const size_t count = std::min<size_t>(3, bytes.size() - at);
        DWORD        group = 0;
        for (size_t i = 0; i < count; ++i)
            group |= BYTE(bytes[at + i]) << (16 - 8 * i);
        for (size_t i = 0; i < 4; ++i)
            text += i <= count ? base64Digits[group >> (18 - 6 * i) & 63] : '=';
    }
    return text;
}

// What stands for no digit, or is too much, leaves all the others in their places.
CPtr<RefRawData> FromBase64(std::string_view text, bool& damaged) {
    static constexpr auto values = [] {
        std::array<int8_t, 256> table;
        table.fill(-1);
        for (size_t i = 0; i < base64Digits.size(); ++i)
            table[BYTE(base64Digits[i])] = int8_t(i);
        return table;
    }();

    damaged = text.size() % 4;
    text    = text.substr(0, text.find_last_not_of('=') + 1);
    std::vector<BYTE> bytes;
    bytes.reserve(text.size() * 3 / 4);
    DWORD pending = 0;
    int   bits    = 0;
    for (const BYTE digit : text) {
        damaged = damaged || values[digit] < 0;
        pending = pending << 6 | std::max<int>(values[digit], 0);
        if ((bits += 6) >= 8)
            bytes.push_back(BYTE(pending >> (bits -= 8)));
    }
    return Kernel::MakePtr<RefRawData>(std::move(bytes));
}

} // namespace

std::string TCClassPropertySession::WriteBlob(const RefRawData& block, std::string_view extension) {
    if (block.GetSize() > TCCompressionArchive::largestMember)
        AfxThrowArchiveException(CArchiveException::genericException);
    const std::string_view bytes(reinterpret_cast<const char*>(block.GetData()), block.GetSize());
    if (!forks->archive)
        return inlineMark + ToBase64(bytes);

    const size_t hash = std::hash<std::string_view>()(bytes);
    for (auto [known, end] = forks->blobsByHash.equal_range(hash); known != end; ++known)
        if (const auto stored = forks->archive->Extract(known->second.c_str()); stored && *stored == block)
            return memberMark + known->second;

    std::string plain(extension);
    std::erase_if(plain, [](char letter) { return lettersAndDigits.find(letter) == lettersAndDigits.npos; });
    std::string name;
    size_t      number = forks->blobsByHash.size();
    do // an opened archive has members of its own, empty ones too
        name = FormatA("data/%d.%s", ++number, plain.empty() ? "dat" : plain);
    while (forks->archive->GetFileSize(name.c_str()) || forks->archive->Extract(name.c_str()));
    if (!forks->archive->AddFile(name.c_str(), block))
        return inlineMark + ToBase64(bytes);
    forks->blobsByHash.emplace(hash, name);
    return memberMark + name;
}

auto TCClassPropertySession::Forks::ReadBlob(const std::string& value, TCCloakroom* cloakroom) -> Blob {
    bool       damaged = false;
    const auto keep    = [&](CPtr<RefRawData> block, const CString& extension) {
        const CPtr<Kernel::ITicket> ticket = cloakroom ? cloakroom->Store(block.get(), extension) : nullptr;
        return Blob{ticket, ticket ? nullptr : block, damaged};
    };
    if (value.starts_with(inlineMark))
        return keep(FromBase64(std::string_view(value).substr(1), damaged), {});
    if (!value.starts_with(memberMark) || !archive)
        return {};
    const std::string name = value.substr(1);
    if (!blobs.contains(name))
        blobs.emplace(name,
                      keep(archive->Extract(name.c_str(), &damaged), TCFileName(FromUtf8(name)).GetExt()));
    return blobs[name];
}

CPtr<RefRawData> TCClassPropertySession::ReadBlob(const std::string& value, bool* damaged) {
    const Forks::Blob blob = forks->ReadBlob(value, cloakroom.get());
    if (damaged)
        *damaged = blob.damaged;
    else if (blob.damaged)
        return nullptr;
    return blob.ticket ? blob.ticket->GetData() : blob.block;
}

CPtr<Kernel::ITicket> TCClassPropertySession::ReadTicket(const std::string& value, bool* damaged) {
    const Forks::Blob blob = cloakroom ? forks->ReadBlob(value, cloakroom.get()) : Forks::Blob();
    if (damaged)
        *damaged = blob.damaged;
    return damaged || !blob.damaged ? blob.ticket : nullptr;
}

void CP_SaveBlob(IClassProperty* node, const char* name, const RefRawData* block, const char* extension) {
    if (!block)
        return;
    CVariant value;
    value.text = node->GetSession()->WriteBlob(*block, extension ? extension : "");
    block->ReleasePages();
    node->AddAttribute(name, value);
}

CPtr<RefRawData> CP_LoadBlob(IClassProperty* node, const char* name, bool* damaged) {
    CVariant               value;
    bool                   isDamaged = false;
    const CPtr<RefRawData> block =
        node->GetAttribute(name, value) ? node->GetSession()->ReadBlob(value.text, &isDamaged) : nullptr;
    if (value.text.starts_with(memberMark) && (isDamaged || !block))
        TCTraceError("The document's member " + value.text.substr(1) +
                     (isDamaged ? " is damaged" : " is missing or cannot be read"));
    else if (isDamaged)
        TCTraceError("Bytes within the document are damaged");
    if (damaged)
        *damaged = isDamaged;
    return damaged || !isDamaged ? block : nullptr;
}
