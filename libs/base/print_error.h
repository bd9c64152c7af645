// Tells standard error what can be reported nowhere else.
//
//     print_error("failed to open the log: {}\n", failure.full());
//
// Unlike fmt::print() it never throws for a full disk, which standard error can lie on.
#pragma once

#include <cstdio>

#include <fmt/format.h>

namespace tolmo {

template <class... Args>
void print_error(fmt::format_string<Args...> format, Args&&... args) {
    auto const text = fmt::format(format, std::forward<Args>(args)...);
    std::fwrite(text.data(), 1, text.size(), stderr);
}

}  // namespace tolmo
