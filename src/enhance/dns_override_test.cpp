/*
 * Pins down which parts of a profile enter its DNS fingerprint, when the override applies, and
 * what the DNS file may contain. The file tests run in a temporary home, so they don't touch the
 * user's own settings.
 */
#include "enhance/dns_override.h"

#include <gtest/gtest.h>

#include "data/json.h"
#include "data/yaml.h"
#include "tests/support/temporary_home.h"

namespace tolmo {
namespace {

// For profiles that are valid mappings and can be fingerprinted; failures are tested on the
// function itself.
std::optional<std::string> fingerprint(std::string_view uid, std::string_view profile) {
    return profile_dns_fingerprint(uid, *read_yaml(profile).take().mapping()).take();
}

TEST(DnsOverride, FingerprintsTheServersAndPoliciesOfAProfile) {
    // A literal digest, because users' stored confirmations are compared with it: any change to
    // the hashed bytes would make them all ask again.
    EXPECT_EQ(fingerprint("Rk3tQ8mZp2Lw",
                          "dns:\n"
                          "  ipv6: true\n"
                          "  proxy-server-nameserver: [10.0.0.53]\n"
                          "  nameserver-policy: {'geosite:private': system}\n"),
              "1ff5347ce91700a11ba79c3dd89faa9dd2d089d0af4ca3ce73c3dbc1dc8c8aef");
    EXPECT_NE(fingerprint("a", "{dns: {nameserver-policy: x}}"),
              fingerprint("b", "{dns: {nameserver-policy: x}}"));
    // Text is hashed as it stands, so one leading space makes a new fingerprint.
    EXPECT_NE(fingerprint("a", "{dns: {nameserver-policy: x}}"),
              fingerprint("a", "{dns: {nameserver-policy: ' x'}}"));
    // The order of keys, a tag on "dns", and 53 written as a number or as text make no difference.
    EXPECT_EQ(fingerprint("a", "{dns: {nameserver-policy: {b: 1, 53: x}}}"),
              fingerprint("a", "{dns: !t {nameserver-policy: {'53': x, b: 1}}}"));

    // In turn: no "dns", a list in its place, the wrong case, a key that isn't covered, values
    // without content, and a tagged value.
    for (auto without :
         {"{}", "{dns: [nameserver-policy]}", "{DNS: {nameserver-policy: x}}", "{dns: {enable: true}}",
          "{dns: {nameserver-policy: ' ', proxy-server-nameserver: 5, proxy-server-nameserver-policy: []}}",
          "{dns: {nameserver-policy: !t x}}"})
        EXPECT_EQ(fingerprint("a", without), std::nullopt) << without;
    // JSON has no place for a null key, so this must fail instead of yielding a fingerprint that
    // leaves the key out.
    Mapping const odd{{"dns", Mapping{{"nameserver-policy", Mapping{{Value(), 1}}}}}};
    EXPECT_EQ(profile_dns_fingerprint("a", odd).failure().message(), "key must be a string");
}

TEST(DnsOverride, AppliesOnceTheUserHasAgreed) {
    auto applied = [](std::optional<std::string> fingerprint, bool enabled,
                      std::optional<std::string> confirmation) {
        return build_dns_override_state("uid", std::move(fingerprint), enabled, std::move(confirmation))
            .applied;
    };
    EXPECT_TRUE(applied({}, true, {}));
    // A confirmation left over from earlier doesn't stand in the way once the profile has no DNS
    // keys of its own.
    EXPECT_TRUE(applied({}, true, "old"));
    EXPECT_TRUE(applied("f", true, "f"));
    EXPECT_FALSE(applied("f", true, {}));
    EXPECT_FALSE(applied("f", true, "F"));
    EXPECT_FALSE(applied({}, false, {}));
    EXPECT_FALSE(applied("f", false, "f"));
}

TEST(DnsOverride, IsAMapping) {
    TemporaryHome home;
    // The home starts out without the file, and a missing file is a failure here, not an empty
    // mapping.
    EXPECT_FALSE(read_dns_override_file());
    auto read = [&](std::string_view content) {
        home.write("dns_config.yaml", content);
        auto mapping = read_dns_override_file();
        // Gives JSON on success and the message on failure, so one text comparison covers both.
        return mapping ? write_json(mapping.take()) : mapping.failure().message();
    };
    EXPECT_EQ(read("dns: {ipv6: true}"), R"({"dns":{"ipv6":true}})");
    EXPECT_EQ(read("dns: {<<: {ipv6: true}}"), R"({"dns":{"ipv6":true}})");
    for (auto content : {"", "# only this", "[a]"})
        EXPECT_EQ(read(content), "the DNS settings are no mapping");
    // A mapping's JSON starts with a brace, so any other start means a failure message, whose
    // wording is left open.
    for (auto content : {"a: [", "\xff: 1"}) EXPECT_FALSE(read(content).starts_with("{"));
}

}  // namespace
}  // namespace tolmo
