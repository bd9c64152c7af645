/*
 * Finds the ranges from which the core's DNS server takes its made-up addresses. The version for
 * text cuts out the section "dns" by its line starts, parses that alone and hands the mapping to
 * the other version.
 */
#include "brask-tolmo-runtime-bundle/fake_addresses.h"

#include "base/ascii_lower.h"
#include "data/yaml.h"

namespace tolmo {

std::vector<IpPrefix> fake_addresses(Mapping const& config) {
    auto const& dns = config["dns"].untagged();
    auto const text = [&](std::string_view key) {
        auto const* value = dns[key].untagged().text();
        return value ? value->view() : std::string_view();
    };
    std::vector<IpPrefix> ranges;
    if (ascii_lower(text("enhanced-mode")) != "fake-ip") return ranges;
    // A missing or unreadable range gives way to the default; the IPv6 range below has none and is
    // left out.
    ranges.push_back(IpPrefix::parse(text("fake-ip-range")).value_or(*IpPrefix::parse("198.18.0.1/16")));
    if (auto const range = IpPrefix::parse(text("fake-ip-range6"))) ranges.push_back(*range);
    return ranges;
}

std::vector<IpPrefix> fake_addresses(std::string_view yaml) {
    constexpr std::string_view key = "\ndns:";
    constexpr std::size_t most_bytes = 16 << 20;
    auto const begin = yaml.starts_with(key.substr(1)) ? 0 : yaml.find(key);
    if (begin == yaml.npos) return {};
    // Lines that are empty or begin with a space still belong to the section.
    auto end = yaml.find('\n', begin + 1);
    while (end != yaml.npos && yaml.find_first_of(" \n", end + 1) == end + 1) end = yaml.find('\n', end + 1);
    auto const section = read_core_yaml_within(most_bytes, yaml.substr(begin, end - begin));
    return section && section->mapping() ? fake_addresses(*section->mapping()) : std::vector<IpPrefix>();
}

}  // namespace tolmo
