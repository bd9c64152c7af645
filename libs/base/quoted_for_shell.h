// A path in a command that the user is to copy: 'it'\''s mine'
#pragma once

#include "base/replace_all.h"

namespace tolmo {

inline std::string quoted_for_shell(std::string_view text) {
    return "'" + replace_all(std::string(text), "'", R"('\'')") + "'";
}

}  // namespace tolmo
