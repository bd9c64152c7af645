// Why the service doesn't do what it is asked: the code and message of its reply.
#pragma once

#include <cstdint>
#include <string>

#include "brask-tolmo-service-ipc/records.h"

namespace tolmo::service {

struct Denial {
    std::uint16_t code;
    std::string text;
    std::string const& message() const { return text; }
};

inline constexpr std::uint16_t bad_request = 1006;  // beside those of `service_code`

// Gives a failure its code, unless it has one.
template <class T>
Result<T> or_deny(std::uint16_t code, Result<T> result) {
    if (result || result.failure().template find<Denial>()) return result;
    return Denial{code, result.failure().full()};
}

}  // namespace tolmo::service
