/*
 * Runs the real program through DrivenProgram and checks how it stores, validates and applies the
 * user's DNS settings. Each test lays out its files in a home folder where it needs any, waits for
 * "started", then sends commands and compares the answers. The tests change files on disk while
 * the program runs, so the order of writes, commands and awaited events is part of what they
 * check.
 */
#include <gmock/gmock.h>

#include "data/json.h"
#include "tests/driven_program.h"
#include "tests/program_home.h"

namespace tolmo {
namespace {

using testing::HasSubstr;

TEST(DnsConfig, IsKeptAsTheUserWroteIt) {
    DrivenProgram program;
    program.shell("started");
    EXPECT_THAT(program.call("get_dns_config_content").text()->str(),
                testing::StartsWith("# Nimbro DNS Config\n\ndns:\n  enable: true\n"));
    // A plain YAML scalar may not be read back as the same text everywhere, so the expected output
    // has '+.lan' in quotes and example.com without.
    Value const filter = List::of("+.lan", "example.com");
    program.call("save_dns_config", {{"dnsConfig", Mapping{{"dns", Mapping{{"fake-ip-filter", filter}}}}}});
    EXPECT_EQ(program.call("get_dns_config_content"),
              Value("dns:\n  fake-ip-filter:\n  - '+.lan'\n  - example.com\n"));
    // The core asks the first that matches.
    Value const policy = Mapping{{"geosite:cn", "1.1.1.1"}, {"+.a", "2.2.2.2"}, {"*", "3.3.3.3"}};
    // This save has no "dns" key, and the text read back has none either: the earlier content is
    // replaced, not merged. The order matters too: sorted by bytes, the keys would come out as *,
    // +.a, geosite:cn, the reverse of what is expected.
    program.call("save_dns_config", {{"dnsConfig", Mapping{{"nameserver-policy", policy}}}});
    EXPECT_EQ(program.call("get_dns_config_content"),
              Value("nameserver-policy:\n  geosite:cn: 1.1.1.1\n  +.a: 2.2.2.2\n  '*': 3.3.3.3\n"));
}

TEST(DnsConfig, IsCheckedBeforeItCounts) {
    ProgramHome home;
    home.write("profiles.yaml", "{current: L, items: [{uid: L, type: local, file: L.yaml}]}");
    home.write("profiles/L.yaml",
               "rule-providers: {theirs: {type: inline, behavior: domain, payload: [a.example]}}");
    DrivenProgram program(home.path());
    program.shell("started");
    auto check = [&] { return write_json(program.call("validate_dns_config")); };
    auto apply_in_vain = [&] {
        return program.call_in_vain("apply_dns_config", {{"apply", true}})["detail"];
    };
    // The test has written no dns_config.yaml, yet the answer isn't "fileMissing" as it is after
    // the removal below.
    EXPECT_EQ(check(), R"({"status":"valid"})");
    program.call("apply_dns_config", {{"apply", true}});
    program.wait_for_event("tolmo://refresh-brask-config");

    home.write("dns_config.yaml", "dns: {nameserver: 7}");
    EXPECT_THAT(check(), HasSubstr(R"("kind":"coreRejected")"));
    // The rule set "theirs" is defined in profiles/L.yaml alone, so "valid" here shows that the
    // check takes the current profile into account.
    home.write("dns_config.yaml", "dns: {nameserver-policy: {'rule-set:theirs': 1.1.1.1}}");
    EXPECT_EQ(check(), R"({"status":"valid"})");
    home.write("dns_config.yaml", "dns: [");
    EXPECT_THAT(check(), HasSubstr(R"("kind":"yamlSyntax")"));
    // Applying fails on the same broken file, and its detail tells the position of the syntax
    // error.
    EXPECT_THAT(apply_in_vain().text()->str(), HasSubstr("line 2"));
    remove(home / "dns_config.yaml");
    EXPECT_EQ(check(), R"({"status":"invalid","kind":"fileMissing","message":"DNS config file not found"})");
    EXPECT_EQ(apply_in_vain(), Value("DNS config file not found"));
    // Turning the settings off has to work even while the file is missing; call() throws if it
    // doesn't.
    program.call("apply_dns_config", {{"apply", false}});
}

TEST(DnsConfig, OverridesAProfilesOwnServersOnlyWithTheUsersConsent) {
    ProgramHome home;
    home.write("profiles.yaml",
               "{current: Rk3tQ8mZp2Lw, items: [{uid: Rk3tQ8mZp2Lw, type: remote, file: R.yaml}]}");
    home.write("profiles/R.yaml",
               "dns: {ipv6: true, nameserver: [theirs], proxy-server-nameserver: [10.0.0.53],"
               " nameserver-policy: {'geosite:private': system}}");
    home.write("dns_config.yaml", "dns: {nameserver: [mine]}");
    DrivenProgram program(home.path());
    program.shell("started");
    // An empty confirmation is passed as null. The answer is compared as JSON text, so the order
    // of its members counts.
    auto set = [&](bool enabled, Value confirmation) {
        return write_json(program.call(
            "set_dns_override",
            {{"profileUid", "Rk3tQ8mZp2Lw"}, {"enabled", enabled}, {"confirmation", confirmation}}));
    };
    auto nameserver = [&] { return program.call("get_runtime_config")["dns"]["nameserver"]; };
    auto settings = [&] { return write_json(program.call("get_tolmo_config")["profile_dns_settings"]); };
    // The question carries this text, and sending it back unchanged is what counts as consent; the
    // stored settings keep it as well.
    std::string const source = "1ff5347ce91700a11ba79c3dd89faa9dd2d089d0af4ca3ce73c3dbc1dc8c8aef";
    auto const question = fmt::format(R"({{"status":"confirmation_required","source":"{}"}})", source);
    constexpr auto applied = R"({"status":"applied"})";

    EXPECT_EQ(set(true, {}), question);
    EXPECT_EQ(set(true, "old"), question);
    // Neither a missing nor an outdated confirmation may change anything: the profile's server is
    // still in use.
    EXPECT_EQ(nameserver(), Value(List::of("theirs")));
    EXPECT_EQ(set(true, source), applied);
    EXPECT_EQ(nameserver(), Value(List::of("mine")));
    EXPECT_EQ(settings(),
              fmt::format(R"({{"Rk3tQ8mZp2Lw":{{"enabled":true,"confirmation":"{}"}}}})", source));

    // The profile's own servers have changed: the consent doesn't cover these.
    home.write("profiles/R.yaml", "dns: {nameserver: [theirs], proxy-server-nameserver: [10.0.0.5]}");
    // Makes the program look at the changed profile; the event, the servers and the settings below
    // all depend on this call.
    program.call("enhance_profiles");
    EXPECT_EQ(program.wait_for_event("tolmo://notice-message"),
              Value(List::of("dns_override::auto_disabled", "")));
    EXPECT_EQ(nameserver(), Value(List::of("theirs")));
    EXPECT_EQ(program.call("take_dns_override_notice"), Value(true));
    // The old confirmation is gone, not just switched off with the setting.
    EXPECT_EQ(settings(), R"({"Rk3tQ8mZp2Lw":{"enabled":false}})");

    EXPECT_EQ(set(false, {}), applied);
    // Even switching off, which needs no confirmation, is refused for a profile that isn't the
    // current one.
    EXPECT_EQ(program.call_in_vain("set_dns_override", {{"profileUid", "other"}, {"enabled", false}}),
              Value(Mapping{{"code", "DNS_OVERRIDE_UPDATE_FAILED"},
                            {"detail", "The active profile changed; retry the DNS setting"}}));
}

}  // namespace
}  // namespace tolmo
