// Where a text is broken, as a value of the failure that says so:
//
//     return fail("expected a mapping at line {}", line).with(BrokenLine{line});
#pragma once

#include <cstddef>

namespace tolmo {

struct BrokenLine {
    std::size_t number;  // counted from 1
};

}  // namespace tolmo
