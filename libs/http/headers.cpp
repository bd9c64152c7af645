#include "http/headers.h"

#include <algorithm>

#include <strings.h>

namespace tolmo::http {

std::string const* find(Headers const& headers, std::string_view name) {
    auto found = std::ranges::find_if(headers, [&](Header const& header) {
        return header.name.size() == name.size() &&
               strncasecmp(header.name.data(), name.data(), name.size()) == 0;
    });
    return found == headers.end() ? nullptr : &found->value;
}

}  // namespace tolmo::http
