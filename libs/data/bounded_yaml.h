// YAML from sources that may be hostile.
//
//     auto document = TRY(read_yaml_within(120 << 20, text));
#pragma once

#include "data/yaml.h"

namespace tolmo {

// As `read_yaml`, but refuses what would become too large: a few bytes of text can stand for a hundred in memory, or a
// thousand in what `write_yaml` makes of them. `most_bytes` bounds both, roughly.
Result<Value> read_yaml_within(std::size_t most_bytes, std::string_view text);

}  // namespace tolmo
