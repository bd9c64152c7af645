/*
 * Turns a secret into text for the settings file and back. Encrypting wraps the value as JSON,
 * encrypts that and writes it as Base64; decrypting takes the same steps in reverse. Both
 * directions fetch the key from its file at each call, and the first call that needs a key creates
 * it.
 */
#include "config/encrypted_text.h"

#include "base/base64.h"
#include "base/files.h"
#include "base/random.h"
#include "base/system_error.h"
#include "brask-tolmo-faults/fault.h"
#include "data/json.h"
#include "data/record.h"
#include "platform/cipher.h"
#include "platform/folders.h"
#include "utils/home_entries.h"

namespace tolmo {

namespace {

// Another process may be making one too: then the first one counts.
Result<> create_key_file(std::filesystem::path const& file) {
    if (auto folder = make_private_folder(file.parent_path()); !folder)
        return retold(folder.failure(), "Failed to create key directory: {}", folder.failure().full());
    std::string key(cipher_key_size, '\0');
    random_bytes(std::as_writable_bytes(std::span(key)));
    if (auto created = create_file_atomically(file, key); !created)
        return retold(created.failure(), "Failed to save encryption key: {}", created.failure().full());
    return {};
}

// A key that can't be used is never replaced: what it encrypted would be lost for good.
Result<std::string> get_encryption_key() {
    auto file = TRY(home_path(HomeEntry::EncryptionKey));
    auto key = read_bytes(file);
    // Only a file that doesn't exist leads to a new key. Any other error, such as a denied access,
    // is passed on.
    if (!key && is_system_error(key.failure(), ENOENT)) {
        TRY(create_key_file(file));
        // Read back instead of using the bytes just made, as another process may have created the
        // file first.
        key = read_bytes(file);
    }
    if (!key) return fail("Failed to read encryption key: {}", key.failure().full());
    return key;
}

}  // namespace

Result<std::string> encrypt_field_value(std::string_view value) {
    auto key = TRY(get_encryption_key());
    return to_base64(TRY(encrypt(key, write_json(Value(value)))));
}

Result<std::optional<std::string>> decrypt_field_value(std::string_view kept) {
    // Must come before the key is fetched, or reading settings without a secret would create a key
    // file.
    if (kept.empty()) return std::nullopt;
    auto key = TRY(get_encryption_key());
    auto encrypted = TRY(from_base64(kept));
    // Too short even for the nonce.
    if (encrypted.size() < cipher_nonce_size) return fail("Invalid encrypted data");
    auto json = decrypt(key, encrypted);
    if (!json) return fail("Decryption failed: {}", json.failure().full());
    return read_json<std::optional<std::string>>(*json);
}

}  // namespace tolmo
