// Texts inside of addresses.
#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace tolmo::http {

// Letters and digits stay, and what `kept` names; every other byte becomes a percent code. With nothing
// kept, any name makes one path segment that no server or proxy rewrites.
std::string percent_encode(std::string_view text, std::string_view kept = {});
// A "%" without two hexadecimal digits after it stays as it is: "100%" and "%zz" come back unchanged.
std::string percent_decode(std::string_view text);

// A name or value of a query, where a space is written as "+".
std::string form_encode(std::string_view text);

// The pairs of a form-encoded query in their order, decoded.
std::vector<std::pair<std::string, std::string>> parse_query(std::string_view query);

}  // namespace tolmo::http
