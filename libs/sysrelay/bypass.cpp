/*
 * Splits the bypass text into trimmed, non-empty entries and rewrites IPv4 wildcards as address
 * ranges, leaving other entries as they are.
 */
#include "sysrelay/bypass.h"

#include <algorithm>

#include <fmt/ranges.h>

#include "base/number.h"
#include "base/white_space.h"

namespace tolmo {

namespace {

// GLib ignores "10.*", so one to three numbers followed by "*" become an address range.
std::string as_range(std::string_view entry) {
    std::vector<unsigned> numbers;
    for (auto rest = entry; rest != "*";) {
        auto dot = rest.find('.');
        auto number = parse_decimal<std::uint8_t>(rest.substr(0, dot));
        // A part that isn't a number up to 255, a missing dot or a fourth number returns the whole
        // entry unchanged.
        if (dot == rest.npos || !number || numbers.size() == 3) return std::string(entry);
        numbers.push_back(*number);
        rest.remove_prefix(dot + 1);
    }
    // A lone "*" skips the loop and must not become a range of 0 bits.
    if (numbers.empty()) return std::string(entry);
    auto bits = 8 * numbers.size();
    numbers.resize(4);
    return fmt::format("{}/{}", fmt::join(numbers, "."), bits);
}

}  // namespace

std::vector<std::string> bypass_entries(std::string_view bypass) {
    std::vector<std::string> entries;
    while (!bypass.empty()) {
        auto end = std::min(bypass.find_first_of(";,"), bypass.size());
        auto entry = trimmed(bypass.substr(0, end));
        if (!entry.empty()) entries.push_back(as_range(entry));
        // The last entry may have no separator after it, so the step is capped at what is left.
        bypass.remove_prefix(std::min(end + 1, bypass.size()));
    }
    return entries;
}

}  // namespace tolmo
