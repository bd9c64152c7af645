/*
 * Runs both versions of fake_addresses() on the same configurations, once as a mapping and once as
 * the text that write_core_yaml() makes of it, and expects the same ranges.
 */
#include "brask-tolmo-runtime-bundle/fake_addresses.h"

#include <fmt/ranges.h>
#include <gtest/gtest.h>

#include "data/yaml.h"

namespace tolmo {
namespace {

std::string text(std::vector<IpPrefix> const& ranges) {
    std::vector<std::string> texts;
    for (auto const& range : ranges) texts.push_back(range.text());
    return fmt::format("{}", fmt::join(texts, " "));
}

TEST(FakeAddresses, AreFoundInAConfigurationAndInItsText) {
    // The second case could mislead a search by text: a host's value holds a line "dns:", and a
    // name server's an empty line. It also names no range, so the default must appear.
    std::pair<char const*, char const*> const cases[] = {
        {"{dns: {enhanced-mode: fake-ip, fake-ip-range: 28.0.0.1/8, fake-ip-range6: '2001:2::/64'}}",
         "28.0.0.1/8 2001:2::/64"},
        {R"({mode: rule, hosts: {a: "x\ndns:\n  y"}, dns: {nameserver: ["a\n\nb", c], enhanced-mode: Fake-IP},
             proxies: [{name: dns}]})",
         "198.18.0.1/16"},
        {"{dns: {enhanced-mode: redir-host, fake-ip-range: 28.0.0.1/8}}", ""},
        {"{mode: rule}", ""},
    };
    for (auto const& [config, ranges] : cases) {
        auto const mapping = *read_yaml(config)->mapping();
        EXPECT_EQ(text(fake_addresses(mapping)), ranges) << config;
        EXPECT_EQ(text(fake_addresses(std::string_view(write_core_yaml(mapping)))), ranges) << config;
    }
}

}  // namespace
}  // namespace tolmo
