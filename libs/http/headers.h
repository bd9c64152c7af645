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

// The first value under that name, in whatever case the peer wrote it; null without one.
std::string const* find(Headers const& headers, std::string_view name);

}  // namespace tolmo::http
