// For a test that mounts, sets up a network or fills /run and /var/opt:
//
//     TEST(Files, KeepsTheOldFileOnAFullDisk) {
//         NEEDS_OWN_MACHINE;
//
// It is skipped where tests/own-machine can't give it that, as in an ordinary container.
#pragma once

#include <cstdlib>
#include <string_view>

namespace tolmo {

inline constexpr char no_own_machine[] = "needs a machine of its own";  // ./test counts these lines

inline bool has_own_machine() {
    auto const* word = std::getenv("OWN_MACHINE");
    return !word || std::string_view(word) != "no";
}

}  // namespace tolmo

#define NEEDS_OWN_MACHINE \
    if (!::tolmo::has_own_machine()) GTEST_SKIP() << ::tolmo::no_own_machine
