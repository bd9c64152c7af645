// Names for new profile items: a letter for the kind and eleven random letters and digits.
//
//     make_uid("L");     // "L3kQ0aZx81Tb"
#pragma once

#include <string>
#include <string_view>

#include "base/random.h"

namespace tolmo {

inline std::string make_uid(std::string_view prefix) {
    std::string uid(prefix);
    return uid += random_text(11, "0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ");
}

}  // namespace tolmo
