// Authenticated encryption: AES-256-GCM.
#pragma once

#include <string>
#include <string_view>

#include "base/failure.h"

namespace tolmo {

inline constexpr std::size_t cipher_key_size = 32;
inline constexpr std::size_t cipher_nonce_size = 12;

// Returns a random nonce, the ciphertext, and the authentication tag of sixteen bytes.
Result<std::string> encrypt(std::string_view key, std::string_view text);

// Fails when the key is another one or the bytes were changed.
Result<std::string> decrypt(std::string_view key, std::string_view encrypted);

}  // namespace tolmo
