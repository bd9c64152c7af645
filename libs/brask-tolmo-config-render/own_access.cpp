#include "brask-tolmo-config-render/own_access.h"

#include <algorithm>
#include <array>

#include "base/number.h"
#include "platform/address.h"

namespace tolmo {

namespace {

struct Prefix {
    IpAddress ip;
    unsigned length;

    static std::optional<Prefix> parse(std::string_view text) {
        auto const slash = text.find('/');
        if (slash == text.npos) return std::nullopt;
        auto const ip = IpAddress::parse(text.substr(0, slash));
        auto const length = parse_decimal<unsigned>(text.substr(slash + 1));
        if (!ip || !length || *length > (ip->family == AF_INET ? 32 : 128)) return std::nullopt;
        return Prefix{*ip, *length};
    }
    std::string text() const { return fmt::format("{}/{}", ip.text(), length); }

    bool bit(unsigned number) const { return ip.bytes.s6_addr[number / 8] >> (7 - number % 8) & 1; }
    bool holds(Prefix const& inner) const {
        if (ip.family != inner.ip.family || length > inner.length) return false;
        for (unsigned i = 0; i < length; ++i)
            if (bit(i) != inner.bit(i)) return false;
        return true;
    }
    // The largest parts of this prefix that don't hold `inner`, which lies in it.
    std::vector<Prefix> without(Prefix const& inner) const {
        std::vector<Prefix> parts;
        for (unsigned i = length; i < inner.length; ++i) {
            Prefix part{{.family = ip.family}, i + 1};
            for (unsigned j = 0; j <= i; ++j)
                if (inner.bit(j) != (j == i)) part.ip.bytes.s6_addr[j / 8] |= 0x80 >> j % 8;
            parts.push_back(part);
        }
        return parts;
    }
};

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
        auto const own = *Prefix::parse(text);
        List rest;
        for (auto const& item : refused) {
            auto const prefix =
                item.untagged().text() ? Prefix::parse(*item.untagged().text()) : std::nullopt;
            if (prefix && prefix->holds(own))
                for (auto const& part : prefix->without(own)) rest.append(part.text());
            else if (!prefix || !own.holds(*prefix))
                rest.append(item);
        }
        refused = rest;
    }
    config.set(key, std::move(refused));
}

}  // namespace

void let_this_machine_in(Mapping& config) {
    if (auto const* users = config["authentication"].untagged().list(); users && !users->empty())
        add_loopback(config, "skip-auth-prefixes");
    if (config.contains("lan-allowed-ips")) add_loopback(config, "lan-allowed-ips");
    remove_loopback(config, "lan-disallowed-ips");
}

}  // namespace tolmo
