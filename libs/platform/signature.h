// The primitives for checking signed files.
#pragma once

#include <string>
#include <string_view>

namespace tolmo {

// BLAKE2b-512, as 64 raw bytes.
std::string blake2b_512(std::string_view bytes);

// The key has 32 raw bytes, the signature 64. False for anything malformed.
bool verify_ed25519(std::string_view public_key, std::string_view message, std::string_view signature);

}  // namespace tolmo
