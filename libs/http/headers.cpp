#include "http/headers.h"

#include <algorithm>

#include <strings.h>

namespace tolmo::http {

bool same_name(std::string_view a, std::string_view b) {
    return a.size() == b.size() && strncasecmp(a.data(), b.data(), a.size()) == 0;
}

std::string const* find(Headers const& headers, std::string_view name) {
    auto found =
        std::ranges::find_if(headers, [&](auto const& header) { return same_name(header.name, name); });
    return found == headers.end() ? nullptr : &found->value;
}

}  // namespace tolmo::http
