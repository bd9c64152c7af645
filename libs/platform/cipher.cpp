/*
 * Wraps OpenSSL's AES-256-GCM in two calls that share one routine for both directions. Encrypting
 * draws a fresh nonce and joins nonce, ciphertext and tag into one string. Decrypting cuts that
 * string at the same fixed sizes and hands the tag back for comparison.
 */
#include "platform/cipher.h"

#include <openssl/evp.h>

#include <climits>
#include <memory>

#include "base/random.h"

namespace tolmo {

namespace {

constexpr std::size_t tag_size = 16;

unsigned char* bytes(std::string& text) { return reinterpret_cast<unsigned char*>(text.data()); }
unsigned char const* bytes(std::string_view text) {
    return reinterpret_cast<unsigned char const*>(text.data());
}

// The result is as long as the text. The tag is written or, when decrypting, compared.
Result<std::string> run_cipher(bool encrypting, std::string_view key, std::string_view nonce,
                               std::string_view text, std::string& tag) {
    if (key.size() != cipher_key_size)
        return fail("the encryption key has {} bytes instead of {}", key.size(), cipher_key_size);
    // OpenSSL takes the length as an int, so the cast below would spoil a longer one.
    if (text.size() > INT_MAX) return fail("the text is too long");
    std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> context(EVP_CIPHER_CTX_new(),
                                                                            EVP_CIPHER_CTX_free);
    std::string result(text.size(), '\0');
    int size = 0;
    auto* cipher = context.get();
    // The order matters: the final step checks the tag, so it must be set before, while a new tag
    // exists only after it. Decrypted bytes are in the result before that check, so they leave
    // this function only if the whole chain succeeded.
    bool good =
        EVP_CipherInit_ex(cipher, EVP_aes_256_gcm(), nullptr, bytes(key), bytes(nonce), encrypting) == 1 &&
        EVP_CipherUpdate(cipher, bytes(result), &size, bytes(text), static_cast<int>(text.size())) == 1 &&
        (encrypting || EVP_CIPHER_CTX_ctrl(cipher, EVP_CTRL_AEAD_SET_TAG, tag_size, tag.data()) == 1) &&
        EVP_CipherFinal_ex(cipher, bytes(result) + size, &size) == 1 &&
        (!encrypting || EVP_CIPHER_CTX_ctrl(cipher, EVP_CTRL_AEAD_GET_TAG, tag_size, tag.data()) == 1);
    if (!good) return fail("the key doesn't fit, or the text was changed");
    return result;
}

}  // namespace

Result<std::string> encrypt(std::string_view key, std::string_view text) {
    std::string nonce(cipher_nonce_size, '\0');
    // GCM loses its protection if a nonce repeats under the same key.
    random_bytes(std::as_writable_bytes(std::span(nonce)));
    std::string tag(tag_size, '\0');
    auto encrypted = TRY(run_cipher(true, key, nonce, text, tag));
    return nonce + encrypted + tag;
}

Result<std::string> decrypt(std::string_view key, std::string_view encrypted) {
    // An empty text makes 28 bytes, the least that is accepted; below that, the subtraction would
    // wrap around. Of 33 bytes, the middle 5 are the text.
    if (encrypted.size() < cipher_nonce_size + tag_size) return fail("the text is too short");
    auto nonce = encrypted.substr(0, cipher_nonce_size);
    auto text = encrypted.substr(cipher_nonce_size, encrypted.size() - cipher_nonce_size - tag_size);
    std::string tag(encrypted.substr(encrypted.size() - tag_size));
    return run_cipher(false, key, nonce, text, tag);
}

}  // namespace tolmo
