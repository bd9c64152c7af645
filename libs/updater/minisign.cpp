/*
 * Checks a content against a minisign signature file and public key file, both read line by line
 * and decoded from Base64. Two Ed25519 checks use the same key: the first covers the content's
 * BLAKE2b-512 digest, the second covers the first signature together with the comment. So a
 * comment can't be moved to another signature, and the caller may rely on the one returned.
 */
#include "updater/minisign.h"

#include "base/base64.h"
#include "platform/signature.h"

namespace tolmo::updater {

namespace {

// Key and signature both begin with two letters for the algorithm and eight bytes that name the key.
constexpr std::size_t prefix_size = 10, key_size = 32, signature_size = 64;
constexpr std::string_view comment_label = "trusted comment: ";

// Counted from 0; empty if there is no such line.
std::string_view line_of(std::string_view text, int number) {
    // Once the lines run out, the text becomes empty and stays so, whatever the number.
    for (; number > 0; --number) text.remove_prefix(text.contains('\n') ? text.find('\n') + 1 : text.size());
    text = text.substr(0, text.find('\n'));
    if (text.ends_with('\r')) text.remove_suffix(1);
    return text;
}

std::string bytes_in_line(std::string_view text, int number) {
    // Bad Base64 becomes an empty string, which the size checks on key and signature refuse.
    return from_base64(line_of(text, number)).value_or("");
}

}  // namespace

Result<std::string> verify_minisign(std::string_view content, std::string_view signature_file,
                                    std::string_view key_file) {
    auto const key = bytes_in_line(key_file, 1);
    if (key.size() != prefix_size + key_size || !key.starts_with("Ed"))
        return fail("the public key is malformed");

    auto const signature = bytes_in_line(signature_file, 1);
    auto comment = line_of(signature_file, 2);
    // "ED": over the content's digest.
    if (signature.size() != prefix_size + signature_size || !signature.starts_with("ED") ||
        !comment.starts_with(comment_label))
        return fail("the signature is malformed");
    comment.remove_prefix(comment_label.size());
    // Compares only the eight bytes that name the key. They prove nothing, but give a clearer
    // message than a failed check would.
    if (signature.substr(2, 8) != key.substr(2, 8)) return fail("the signature was made with another key");

    auto const raw_key = key.substr(prefix_size), raw_signature = signature.substr(prefix_size);
    if (!verify_ed25519(raw_key, blake2b_512(content), raw_signature))
        return fail("the signature doesn't match the content");
    if (!verify_ed25519(raw_key, raw_signature + std::string(comment), bytes_in_line(signature_file, 3)))
        return fail("the signature doesn't match its trusted comment");
    return std::string(comment);
}

}  // namespace tolmo::updater
