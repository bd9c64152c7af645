// Unicode white space, which text pasted from web pages often contains.
#pragma once

#include <string_view>

namespace tolmo {

// The text without the white space at both ends.
std::string_view trimmed(std::string_view text);

bool begins_with_white_space(std::string_view text);

// Where the first white space stands, or the end.
std::size_t find_white_space(std::string_view text);

inline bool is_blank(std::string_view text) { return trimmed(text).empty(); }

}  // namespace tolmo
