// Times that come as plain numbers from a file, a server or the page, and may be of any size.
//
//     Wait const soon(wait, saturated<std::chrono::seconds>(option.timeout_seconds));
#pragma once

#include <cstdint>

#include "base/clock.h"

namespace tolmo {

// `Duration::max()`, which never passes, if the clock can't count that far.
template <class Unit>
constexpr Duration saturated(std::uint64_t count) {
    constexpr auto largest = static_cast<std::uint64_t>(Duration::max() / Unit(1));
    return count > largest ? Duration::max() : Duration(Unit(count));
}

}  // namespace tolmo
