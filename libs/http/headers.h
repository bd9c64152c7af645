// Header lines of requests and replies, in their order.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace tolmo::http {

struct Header {
    std::string name;
    std::string value;
};
using Headers = std::vector<Header>;

// Whether two names are the same in whatever case a peer writes them.
bool same_name(std::string_view a, std::string_view b);

// The first value under that name; null without one.
std::string const* find(Headers const& headers, std::string_view name);

}  // namespace tolmo::http
