#include "platform/common/Fingerprint.h"

#include <sodium.h>

// Poly1305 under a key that nobody learns is several times as fast as a digest for the world.
Fingerprint::Fingerprint(std::initializer_list<std::span<const BYTE>> parts) {
    static const auto key = [] {
        std::array<BYTE, crypto_onetimeauth_KEYBYTES> secret;
        if (sodium_init() < 0) // without random numbers
            throw std::bad_alloc();
        crypto_onetimeauth_keygen(secret.data());
        return secret;
    }();
    static_assert(sizeof code == crypto_onetimeauth_BYTES);

    crypto_onetimeauth_state state;
    crypto_onetimeauth_init(&state, key.data());
    for (const std::span<const BYTE> part : parts) {
        const uint64_t size = part.size();
        crypto_onetimeauth_update(&state, reinterpret_cast<const BYTE*>(&size), sizeof size);
        crypto_onetimeauth_update(&state, part.data(), part.size());
    }
    crypto_onetimeauth_final(&state, code.data());
}
