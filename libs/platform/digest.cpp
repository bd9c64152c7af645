/*
 * Computes SHA-256 through OpenSSL, either over pieces added in order or over one text, which
 * takes the same path. A step that OpenSSL refuses throws.
 */
#include "platform/digest.h"

#include <openssl/evp.h>

#include <array>

#include <fmt/format.h>
#include <fmt/ranges.h>

namespace tolmo {

namespace {

void require(bool done) {
    if (!done) throw std::runtime_error("the cryptographic library has no SHA-256");
}

EVP_MD_CTX* library(std::shared_ptr<void> const& context) { return static_cast<EVP_MD_CTX*>(context.get()); }

}  // namespace

// Copies of the object share this context, so bytes added to one count for the others too.
Sha256::Sha256() : context_(EVP_MD_CTX_new(), EVP_MD_CTX_free) {
    require(EVP_DigestInit_ex(library(context_), EVP_sha256(), nullptr) == 1);
}

void Sha256::add(std::string_view bytes) {
    require(EVP_DigestUpdate(library(context_), bytes.data(), bytes.size()) == 1);
}

std::string Sha256::finish_hex() {
    std::array<unsigned char, 32> digest{};
    require(EVP_DigestFinal_ex(library(context_), digest.data(), nullptr) == 1);
    // Two digits for each byte keep leading zeros: 10 becomes "0a".
    return fmt::format("{:02x}", fmt::join(digest, ""));
}

std::string sha256_hex(std::string_view bytes) {
    Sha256 digest;
    digest.add(bytes);
    return digest.finish_hex();
}

}  // namespace tolmo
