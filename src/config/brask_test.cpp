/*
 * Checks how the core's settings are completed, patched and read, mostly by writing a short YAML
 * text, running `complete` on it and comparing single keys. The same mapping is then given to
 * `BraskInfo` to see which address the page would use. The last test builds its mappings in code,
 * since it needs more than 30,000 keys to cross the limit of `remove_unusable_values`.
 */
#include "config/brask.h"

#include <gmock/gmock.h>

#include "data/yaml.h"
#include "tests/support/temporary_home.h"

namespace tolmo {
namespace {

class CoreConfig : public testing::Test {
protected:
    static Mapping completed(std::string_view yaml) {
        // Neither the parse nor the mapping is checked, so a test has to pass valid YAML with a
        // mapping at the top.
        IBraskTemp core{*read_yaml(yaml)->mapping()};
        core.complete();
        return core.config;
    }
    // Keeps the order of the mapping, which the first test compares along with the names.
    static std::vector<std::string> keys(Mapping const& config) {
        std::vector<std::string> keys;
        for (auto const& entry : config) keys.push_back(entry.key.text()->str());
        return keys;
    }

    // The fixture is built anew for each test, and so is this home.
    TemporaryHome home;
};

TEST_F(CoreConfig, KeepsWhatTheUserWroteAndAddsTheRest) {
    // `tun` has a single entry on purpose: the key exists, so none of the default entries may be
    // added to it.
    auto config = completed("{rules: [a], tun: {enable: true}, mixed-port: 8000}");
    EXPECT_THAT(keys(config), testing::ElementsAre("rules", "tun", "mixed-port", "socks-port", "port",
                                                   "log-level", "allow-lan", "ipv6", "mode",
                                                   "external-controller", "external-controller-pipe",
                                                   "secret", "external-controller-cors", "unified-delay"));
    EXPECT_EQ(config["tun"], Value(Mapping{{"enable", true}}));
    EXPECT_THAT(config["external-controller-pipe"].text()->str(), testing::EndsWith("core.sock"));
}

TEST_F(CoreConfig, HasModeAndBooleansAsTheCoreReportsThem) {
    // `device` has no default, so its `on` has to stay a text although `strict-route: on` becomes
    // true.
    auto const config =
        completed("{mode: Global, allow-lan: yes, ipv6: Off, tun: {strict-route: on, device: on}}");
    EXPECT_EQ(config["mode"], Value("global"));
    EXPECT_EQ(config["allow-lan"], Value(true));
    EXPECT_EQ(config["ipv6"], Value(false));
    EXPECT_EQ(config["tun"], Value(Mapping{{"strict-route", true}, {"device", "on"}}));
}

TEST_F(CoreConfig, DrawsASecretWhereNoneIsSet) {
    auto secret = IBraskTemp::defaults().config["secret"];
    EXPECT_THAT(secret.text()->str(), testing::MatchesRegex("[a-z]{15}"));
    // Comparing with `secret` works because the secret is drawn once in the process. Null and 12
    // below count as set and stay.
    EXPECT_EQ(completed("{secret: ''}")["secret"], secret);
    EXPECT_EQ(completed("{}")["secret"], secret);
    EXPECT_EQ(completed("{secret: }")["secret"], Value());
    EXPECT_EQ(completed("{secret: 12}")["secret"], Value(12));
}

// Covers both ways to write a port. Digits in quotes may have one plus sign and leading zeros but
// no spaces; `0x1f` is a number to the YAML reader and gives 31. What can't be read, and 0, fall
// back to 7897.
TEST_F(CoreConfig, UnderstandsPorts) {
    struct {
        std::string_view yaml;
        int port;
    } const cases[] = {
        {"7890", 7890}, {"'7890'", 7890},   {"'+7890'", 7890}, {"'0080'", 80}, {"65535", 65535},
        {"0", 7897},    {"'0'", 7897},      {"65536", 7897},   {"-1", 7897},   {"'-7890'", 7897},
        {"'+'", 7897},  {"'++7890'", 7897}, {"' 7890'", 7897}, {"''", 7897},   {"7890.5", 7897},
        {"~", 7897},    {"!x 7890", 7897},  {"0x1f", 31},      {"true", 7897}, {"'70000'", 7897},
    };
    for (auto const& [yaml, port] : cases)
        EXPECT_EQ(completed(fmt::format("{{mixed-port: {}}}", yaml))["mixed-port"], Value(port)) << yaml;
}

TEST_F(CoreConfig, TellsHowToReachTheCore) {
    struct {
        std::string_view written;
        std::string_view kept;
        std::string_view reached;
    } const cases[] = {
        {"':9090'", "127.0.0.1:9090", "127.0.0.1:9090"},     {"' 10.0.0.1:1 '", "10.0.0.1:1", "10.0.0.1:1"},
        {"0.0.0.0:9097", "0.0.0.0:9097", "127.0.0.1:9097"},  {"'[::]:9000'", "[::]:9000", "127.0.0.1:9000"},
        {"'[::1]:9000'", "[::1]:9000", "[::1]:9000"},        {"!x 10.0.0.1:1", "10.0.0.1:1", "10.0.0.1:1"},
        {"Localhost:1", "127.0.0.1:1", "127.0.0.1:1"},       {"1", "127.0.0.1:9097", "127.0.0.1:9097"},
        {"a.example:1", "127.0.0.1:9097", "127.0.0.1:9097"},
    };
    for (auto const& [written, kept, reached] : cases) {
        auto config = completed(fmt::format("{{external-controller: {}}}", written));
        EXPECT_EQ(config["external-controller"], Value(kept)) << written;
        EXPECT_EQ(BraskInfo::from_config(config).server, reached) << written;
    }
    // An empty mapping that was never completed must still give the default ports and address, but
    // no secret.
    EXPECT_EQ(write_json(BraskInfo::from_config({})),
              R"({"mixed_port":7897,"socks_port":7898,"port":7899,"server":"127.0.0.1:9097","secret":null})");
    EXPECT_EQ(BraskInfo::from_config({{"secret", 12}}).secret, "12");
    EXPECT_EQ(BraskInfo::from_config({{"secret", true}}).secret, "true");
    EXPECT_EQ(BraskInfo::from_config({{"secret", ""}}).secret, "");
}

TEST_F(CoreConfig, TakesOverAPatchKeyByKey) {
    IBraskTemp core{{{"mode", "rule"}, {"tun", Mapping{{"enable", true}, {"mtu", 1}}}}};
    core.patch_config({{"new", Value()}, {"tun", Mapping{{"enable", false}}}, {"mode", "global"}});
    // Replaced keys keep their places and the new one goes to the end. `mtu` is gone, because the
    // patch replaces `tun` as a whole and doesn't merge it.
    EXPECT_EQ(write_yaml(core.config), "mode: global\ntun:\n  enable: false\nnew: null\n");
    EXPECT_EQ(core.get_mode(), "global");
    // A mode that is a number isn't turned into text.
    core.config.set("mode", 1);
    EXPECT_FALSE(core.get_mode());
}

TEST(BraskConfig, LosesWhatWouldKeepTheCoreFromStartingForMinutes) {
    IBraskTemp base{{{"mixed-port", 1}, {"hosts", Mapping()}}};
    // A reference into `base`, so the entries added below land in its `hosts` section.
    auto& hosts = *base.config.edit("hosts")->mapping();
    // Runs from 0 to 30,000 inclusive, which makes 30,001 entries, one more than are allowed.
    for (int i = 0; i <= 30'000; ++i) hosts.set(std::to_string(i), i);
    // Copied after `hosts` is filled. The loop then repeats the entries at the top level, so here
    // it is the whole mapping that has too many keys.
    auto many = base;
    for (auto const& [key, value] : hosts) many.config.set(*key.text(), value);
    EXPECT_EQ(base.remove_unusable_values().at(0).where, "hosts");
    EXPECT_EQ(many.remove_unusable_values().at(0).where, "*");
    // Both ways end alike: `base` loses just the section, while `many` is cut down to known keys,
    // and `hosts` is none of them.
    for (auto const& config : {base.config, many.config}) EXPECT_EQ(config, (Mapping{{"mixed-port", 1}}));
}

}  // namespace
}  // namespace tolmo
