/*
 * Edits the lists of addresses by which the core's ports choose their clients, so that the
 * loopback ranges get through. Lists that let clients in gain both ranges. From the list that
 * refuses clients, the ranges are cut out, and a wider entry is replaced by the parts around them.
 */
#include "brask-tolmo-config-render/own_access.h"

#include <algorithm>
#include <array>

#include "platform/address.h"

namespace tolmo {

namespace {

// The largest parts of a prefix that don't hold `inner`, which lies in it.
std::vector<IpPrefix> parts_without(IpPrefix const& whole, IpPrefix const& inner) {
    std::vector<IpPrefix> parts;
    for (unsigned i = whole.length; i < inner.length; ++i) {
        IpPrefix part{{.family = whole.ip.family}, i + 1};
        for (unsigned j = 0; j <= i; ++j)
            if (inner.bit(j) != (j == i)) part.ip.bytes.s6_addr[j / 8] |= 0x80 >> j % 8;
        parts.push_back(part);
    }
    return parts;
}

constexpr std::array loopback = {"127.0.0.0/8", "::1/128"};

void add_loopback(Mapping& config, std::string_view key) {
    auto const* present = config[key].untagged().list();
    auto prefixes = present ? *present : List();
    for (std::string_view prefix : loopback)
        if (std::ranges::count(prefixes, Value(prefix)) == 0) prefixes.append(prefix);
    config.set(key, std::move(prefixes));
}

void remove_loopback(Mapping& config, std::string_view key) {
    auto const* present = config[key].untagged().list();
    if (!present) return;
    auto refused = *present;
    for (std::string_view text : loopback) {
        auto const own = *IpPrefix::parse(text);
        List rest;
        std::optional<IpPrefix> widest;  // of those that hold `own`; it holds the others, too
        for (auto const& item : refused) {
            auto const prefix =
                item.untagged().text() ? IpPrefix::parse(*item.untagged().text()) : std::nullopt;
            if (prefix && prefix->holds(own)) {
                // Splitting the narrower ones too would only repeat addresses that the widest
                // one's parts cover.
                if (!widest || prefix->length < widest->length) widest = prefix;
            } else if (!prefix || !own.holds(*prefix)) {
                rest.append(item);
            }
        }
        if (widest)
            for (auto const& part : parts_without(*widest, own)) rest.append(part.text());
        refused = rest;
    }
    config.set(key, std::move(refused));
}

}  // namespace

void let_this_machine_in(Mapping& config) {
    if (auto const* users = config["authentication"].untagged().list(); users && !users->empty())
        add_loopback(config, "skip-auth-prefixes");
    // A key with null gets a list as well, but a missing key stays missing, since a new list would
    // keep other clients out.
    if (config.contains("lan-allowed-ips")) add_loopback(config, "lan-allowed-ips");
    remove_loopback(config, "lan-disallowed-ips");
}

}  // namespace tolmo
