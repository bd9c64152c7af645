// How a text is written as a YAML scalar, so that it reads back as the same text.
#pragma once

#include <string_view>

#include "data/output.h"

namespace tolmo {

enum class YamlStyle { plain, single_quoted, escaped, block };

// A block, where that is possible, is for texts of several lines.
YamlStyle style_of(std::string_view text);

// In any style but `block`.
void put_on_one_line(Output& out, std::string_view text, YamlStyle style);
// All lines after the first are indented.
void put_block(Output& out, std::string_view text, std::size_t indent);

void put_tag(Output& out, std::string_view tag);

}  // namespace tolmo
