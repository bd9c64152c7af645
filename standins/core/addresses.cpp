#include "standins/core/addresses.h"

#include <arpa/inet.h>

#include "base/number.h"

namespace tolmo::standin {

bool is_ipv4(std::string const& text) {
    in_addr address{};
    return inet_pton(AF_INET, text.c_str(), &address) == 1;
}

bool is_address(std::string const& text) {
    in6_addr address{};
    return is_ipv4(text) || inet_pton(AF_INET6, text.substr(0, text.find('%')).c_str(), &address) == 1;
}

Result<> check_prefix(std::string const& text) {
    auto const refuse = [&](std::string_view why) {
        return fail("netip.ParsePrefix(\"{}\"): {}", text, why);
    };
    auto const slash = text.rfind('/');
    if (slash == text.npos) return refuse("no '/'");
    auto const address = text.substr(0, slash);
    if (!is_address(address)) return refuse(fmt::format("ParseAddr(\"{}\"): unable to parse IP", address));
    auto const bits = parse_decimal<unsigned>(std::string_view(text).substr(slash + 1));
    if (!bits) return refuse("bad bits after slash");
    if (*bits > (is_ipv4(address) ? 32 : 128)) return refuse("prefix length out of range");
    return {};
}

}  // namespace tolmo::standin
