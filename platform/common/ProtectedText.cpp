#include "platform/common/ProtectedText.h"

#include "platform/base/Text.h"
#include "platform/base/Verify.h"
#include "platform/common/Registry.h"

#include <sodium.h>

#include <array>
#include <fcntl.h>
#include <filesystem>
#include <optional>
#include <unistd.h>

namespace {

constexpr std::u16string_view mark      = u"{s}"; // then the base64 of nonce and box
constexpr size_t              nonceSize = crypto_secretbox_NONCEBYTES, sealSize = crypto_secretbox_MACBYTES;

using Key = std::array<BYTE, crypto_secretbox_KEYBYTES>;

// The key gets its name only when it is complete, and never in place of one that another process has made.
void CreateKey(const std::filesystem::path& path) {
    std::error_code ignored;
    create_directories(path.parent_path(), ignored);
    std::string beside = path.string() + "-XXXXXX";
    const int   file   = mkostemp(beside.data(), O_CLOEXEC); // for this user alone
    if (file < 0)
        return;
    Key key;
    crypto_secretbox_keygen(key.data());
    if (write(file, key.data(), key.size()) == ssize_t(key.size()) && fdatasync(file) == 0)
        std::ignore = link(beside.c_str(), path.c_str());
    close(file);
    unlink(beside.c_str());
}

std::optional<Key> GetKey(bool create) {
    const std::string settings = TCSafeAnsiFilenameRead(TCAppRegistry::Instance().GetFile());
    if (settings.empty() || sodium_init() < 0)
        return {};
    const std::string path = settings + ".key";
    if (create && access(path.c_str(), F_OK) != 0)
        CreateKey(path);

    const int file = open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
    if (file < 0)
        return {};
    Key        key;
    const bool whole = read(file, key.data(), key.size()) == ssize_t(key.size());
    close(file);
    return whole ? std::optional(key) : std::nullopt;
}

} // namespace

CString ProtectForUser(const CString& text) {
    if (text.empty())
        return {};
    const std::optional<Key> key = GetKey(true);
    if (!key) {
        TCTraceError("There is no key beside the settings, so a password is not kept");
        return {};
    }
    const std::string plain = ToUtf8(text);
    std::vector<BYTE> box(nonceSize + sealSize + plain.size());
    randombytes_buf(box.data(), nonceSize);
    crypto_secretbox_easy(box.data() + nonceSize, reinterpret_cast<const BYTE*>(plain.data()), plain.size(),
                          box.data(), key->data());

    std::string letters(sodium_base64_encoded_len(box.size(), sodium_base64_VARIANT_ORIGINAL), 0);
    return CString(mark) + FromUtf8(sodium_bin2base64(letters.data(), letters.size(), box.data(), box.size(),
                                                      sodium_base64_VARIANT_ORIGINAL));
}

CString UnprotectForUser(const CString& text) {
    if (!text.starts_with(mark))
        return text;
    const std::optional<Key> key     = GetKey(false);
    const std::string        letters = ToUtf8(text.substr(mark.size()));
    std::vector<BYTE>        box(letters.size() + 1);
    size_t                   size = 0;
    if (!key ||
        sodium_base642bin(box.data(), box.size(), letters.data(), letters.size(), nullptr, &size, nullptr,
                          sodium_base64_VARIANT_ORIGINAL) != 0 ||
        size < nonceSize + sealSize)
        return {};

    std::string plain(size - nonceSize - sealSize, 0);
    if (crypto_secretbox_open_easy(reinterpret_cast<BYTE*>(plain.data()), box.data() + nonceSize,
                                   size - nonceSize, box.data(), key->data()) != 0)
        return {};
    return FromUtf8(plain);
}
