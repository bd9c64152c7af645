/*
 * Wraps OpenSSL's one-shot functions for hashing and for checking Ed25519 signatures. Hashing
 * throws if the library lacks the algorithm, while checking turns each failure into false.
 */
#include "platform/signature.h"

#include <openssl/err.h>
#include <openssl/evp.h>

#include <memory>
#include <stdexcept>

namespace tolmo {

namespace {
unsigned char const* raw(std::string_view bytes) {
    return reinterpret_cast<unsigned char const*>(bytes.data());
}
}  // namespace

std::string blake2b_512(std::string_view bytes) {
    // EVP_Digest() isn't told the size of its output, so the string must have all 64 bytes
    // beforehand.
    std::string digest(64, '\0');
    auto* out = reinterpret_cast<unsigned char*>(digest.data());
    if (EVP_Digest(bytes.data(), bytes.size(), out, nullptr, EVP_blake2b512(), nullptr) != 1)
        throw std::runtime_error("the cryptographic library has no BLAKE2b");
    return digest;
}

bool verify_ed25519(std::string_view public_key, std::string_view message, std::string_view signature) {
    // Null if the key's length is wrong, which makes the result below false.
    std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key(
        EVP_PKEY_new_raw_public_key(EVP_PKEY_ED25519, nullptr, raw(public_key), public_key.size()),
        EVP_PKEY_free);
    std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    // Each step runs only if those before it succeeded. No digest is named, because Ed25519 does
    // its own hashing.
    bool valid =
        key && context && EVP_DigestVerifyInit(context.get(), nullptr, nullptr, nullptr, key.get()) == 1 &&
        EVP_DigestVerify(context.get(), raw(signature), signature.size(), raw(message), message.size()) == 1;
    ERR_clear_error();  // or the thread's next TLS connection would find these errors
    return valid;
}

}  // namespace tolmo
