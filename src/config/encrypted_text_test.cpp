/*
 * Tests the encryption of single values with real key files in a temporary home. They cover the
 * way there and back, the refusal of changed text, and the rule that an existing key stays, even
 * if it is unusable.
 */
#include "config/encrypted_text.h"

#include <gtest/gtest.h>

#include "base/base64.h"
#include "config/layer_files.h"
#include "tests/support/temporary_home.h"

namespace tolmo {
namespace {

TEST(EncryptedText, ComesBackAsItWas) {
    TemporaryHome home;
    for (std::string_view text : {"abc", "", "\"\\\n\x01 香港"}) {
        auto kept = encrypt_field_value(text).take();
        // Encrypting the same text twice must give different results.
        EXPECT_NE(kept, encrypt_field_value(text).take());
        EXPECT_EQ(decrypt_field_value(kept).take(), text);
    }
    // The JSON text of "abc" has 5 bytes with its quotes; the cipher adds 28.
    EXPECT_EQ(from_base64(encrypt_field_value("abc").take())->size(), 33);
    EXPECT_EQ(home.read(".encryption_key").size(), 32);
}

TEST(EncryptedText, ShowsWhenItWasChanged) {
    TemporaryHome home;
    EXPECT_EQ(decrypt_field_value("").take(), std::nullopt);
    EXPECT_TRUE(home.names().empty()) << "a key was created needlessly";

    auto kept = from_base64(encrypt_field_value("abc").take()).take();
    auto failure = [](std::string_view bytes) {
        return decrypt_field_value(to_base64(bytes)).failure().message();
    };
    EXPECT_EQ(failure(kept.substr(0, 11)), "Invalid encrypted data");
    EXPECT_EQ(failure(kept.substr(0, 27)), "Decryption failed: the text is too short");
    // Flips one bit in each byte in turn, so no part of the encrypted text can change unnoticed.
    for (std::size_t at = 0; at < kept.size(); ++at) {
        auto changed = kept;
        changed[at] ^= 1;
        EXPECT_TRUE(failure(changed).starts_with("Decryption failed: ")) << at;
    }
    // A colon doesn't occur in Base64, so plain text is refused before decryption.
    EXPECT_FALSE(decrypt_field_value("http://dav.example/"));
}

TEST(EncryptedText, NeverReplacesAKey) {
    TemporaryHome home;
    home.write("tolmo.yaml", "old");
    // One byte more than the 32 of a proper key.
    std::string key(33, 'k');
    home.write(".encryption_key", key);
    EXPECT_FALSE(save_settings({.webdav_password = "abc"}));
    EXPECT_EQ(home.read("tolmo.yaml"), "old");
    EXPECT_EQ(home.read(".encryption_key"), key);
    // Without a secret no key is needed, so the unusable one does no harm here.
    EXPECT_TRUE(save_settings({}));
}

}  // namespace
}  // namespace tolmo
