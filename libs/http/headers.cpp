#include "http/headers.h"

#include <algorithm>

#include "base/ascii_lower.h"

namespace tolmo::http {

bool same_name(std::string_view a, std::string_view b) {
    return ascii_lower(a) == ascii_lower(b);  // strcasecmp follows the locale: in Turkish, "I" isn't "i"
}

std::string const* find(Headers const& headers, std::string_view name) {
    auto found =
        std::ranges::find_if(headers, [&](auto const& header) { return same_name(header.name, name); });
    return found == headers.end() ? nullptr : &found->value;
}

}  // namespace tolmo::http
