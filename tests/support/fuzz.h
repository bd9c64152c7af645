// What the fuzzers have in common.
#pragma once

#include <cstdio>
#include <cstdlib>
#include <string>

namespace tolmo {

inline void expect(bool is_right, std::string const& otherwise) {
    if (is_right) return;
    std::fwrite(otherwise.data(), 1, otherwise.size(), stderr);
    std::fputc('\n', stderr);
    std::abort();
}

}  // namespace tolmo
