// YAML text to Value and back.
//
//     auto config = TRY(read_yaml(text));
//     text = write_yaml(config);
//
// The first document of the text counts, and there must be no second one; an empty text is null.
// Plain `null`, `~`, `true`, `12`, `0x1f` and `1.5` have their kinds, everything quoted is text, and so are
// plain `yes`, `on`, `0123` and dates. Anchors and aliases are resolved, `<<` stays an ordinary key until
// `apply_merge_keys`. A key that stands twice in one mapping is a failure.
#pragma once

#include <string>
#include <string_view>

#include "base/failure.h"
#include "data/value.h"

namespace tolmo {

// A value of the failure if a mapping begins where none can stand, as in `a: b: c`.
struct MisplacedYamlMapping {};

// Refuses what isn't UTF-8. Failures say where: "did not find expected ',' or ']' at line 3 column 7, …", with that
// BrokenLine.
Result<Value> read_yaml(std::string_view text);

// For texts that are meant for the core: profiles, and what users lay over them. Every value is what the
// core would read there, and `write_yaml` gives it to the core again. So a second document is ignored, a
// tagged scalar is text (`!<str> 12`, as some converters write), `0123` is an octal number, and numbers keep
// their spelling.
Result<Value> read_core_yaml(std::string_view text);

// Like `read_core_yaml`, for a text that may be hostile: refuses what would become too large. A few bytes can stand for a
// hundred in memory, or a thousand in what `write_yaml` makes of them. `most_bytes` bounds both, roughly.
Result<Value> read_core_yaml_within(std::size_t most_bytes, std::string_view text);

// Reads back as an equal value, in the same order. Ends with a line feed.
std::string write_yaml(Value const& value);

// Writes a configuration that the core is to read. Each node and group stands on one line, as in JSON, since the
// core reads a large profile a tenth faster so.
std::string write_core_yaml(Mapping const& config);

// Replaces each `<<: {…}` and `<<: [{…}, …]` by the entries that the mapping around it doesn't have.
Result<Value> apply_merge_keys(Value value);

}  // namespace tolmo
