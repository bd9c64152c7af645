#include "standins/core/addresses.h"

#include "platform/address.h"

namespace tolmo::standin {

bool is_address(std::string_view text) {
    return IpAddress::parse(text.substr(0, text.find('%'))).has_value();  // "fe80::1%eth0"
}

Result<> check_prefix(std::string_view text) {
    if (IpPrefix::parse(text)) return {};
    auto const slash = text.find('/');
    auto const address = text.substr(0, slash);
    return fail("netip.ParsePrefix(\"{}\"): {}", text,
                slash == text.npos     ? "no '/'"
                : !is_address(address) ? fmt::format("ParseAddr(\"{}\"): unable to parse IP", address)
                                       : "prefix length out of range");
}

}  // namespace tolmo::standin
