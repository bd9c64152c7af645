// Web addresses and links, read as browsers read them.
//
//     auto url = TRY(parse_url(" HTTPS://Example.com:443/a/../清单?x=1 "));
//     url.text();                                   // "https://example.com/%E6%B8%85%E5%8D%95?x=1"
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/failure.h"

namespace tolmo::http {

// All parts are encoded as they stand in the address, without the characters around them.
struct Url {
    std::string scheme;  // in lower case
    std::string user, password;
    std::optional<std::string> host;    // in lower case; an IPv6 address in brackets
    std::optional<std::uint16_t> port;  // none if it is the scheme's usual one
    std::string path;                   // begins with "/" wherever there is a host and anything at all
    std::optional<std::string> query;
    std::optional<std::string> fragment;

    std::string text() const;
};

// The form of a name that DNS uses, in lowercase: "xn--p1ai" for "рф".
Result<std::string> domain_to_ascii(std::string const& name);

// The address must have a scheme. Fails with what is wrong, without repeating any of the address.
Result<Url> parse_url(std::string_view text);

}  // namespace tolmo::http
