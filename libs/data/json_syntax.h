// Describes a JSON syntax error in the customary words: "trailing comma", "expected `:`".
#pragma once

#include <string_view>

namespace tolmo {

// `at` is where a parser gave up. Empty when the fault lies within a text, a number or a word.
std::string_view describe_json_fault(std::string_view text, std::size_t at);

}  // namespace tolmo
