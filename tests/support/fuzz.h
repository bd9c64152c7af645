// A fuzzer is a file `x_fuzz.cpp` beside a reader of outside input, and defines the two functions below.
//
//     std::vector<std::string> fuzz::seeds() { return {"a: 1", "[b, {c: d}]"}; }
//     void fuzz::check(std::string_view input) {
//         if (auto value = read_yaml(input)) expect(*read_yaml(write_yaml(*value)) == *value, "it differs");
//     }
//
// `tests/fuzz x` runs it. In the other presets it is a test that checks only the seeds.
#pragma once

#include <algorithm>
#include <cstdio>
#include <string>
#include <string_view>
#include <vector>

#include "tests/support/own_machine.h"

namespace tolmo::fuzz {

// Inputs from which the fuzzer begins. It also moves the texts in double quotes from one to another.
std::vector<std::string> seeds();
void check(std::string_view input);

// For the first line of `seeds()`, if the checks fill /run and /var/opt. Like NEEDS_OWN_MACHINE in other tests.
inline void needs_own_machine() {
    if (has_own_machine()) return;
    std::puts(no_own_machine);
    std::exit(77);  // ctest: skipped
}

// Ends the program with the text unless the property holds.
void expect(bool holds, std::string const& otherwise);

// For inputs of several parts: returns what stands before the separator, and takes both off the front.
inline std::string_view take_until(std::string_view& rest, std::string_view separator) {
    auto const part = rest.substr(0, rest.find(separator));
    rest.remove_prefix(std::min(part.size() + separator.size(), rest.size()));
    return part;
}

}  // namespace tolmo::fuzz
