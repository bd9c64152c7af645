// JSON text to Value and back.
//
//     auto answer = TRY(read_json(body));
//     if (auto* message = answer["message"].text()) …
//     page.send(write_json(answer));
#pragma once

#include <string>
#include <string_view>

#include "base/failure.h"
#include "data/value.h"

namespace tolmo {

// Objects keep their order; of a name that stands twice the last value counts, in the first one's place.
Result<Value> read_json(std::string_view text);

// Whether `read_json` could read it; much quicker, since nothing is kept.
bool is_json(std::string_view text);

// Compact, on one line. Always works; what JSON doesn't have is written as `json_form` says, and
// keys of any other kind as their own JSON text.
std::string write_json(Value const& value);

// What JSON makes of a YAML tree, for scripts and the page: all keys are texts (of two equal ones the
// later value counts), an infinite number is null, and a tagged value an object with the tag as its only
// key. Null, lists and mappings can't be keys: "key must be a string".
Result<Value> json_form(Value const& value);

// A tree in its JSON form, with the keys of all mappings in ascending byte order: for texts that are hashed
// or signed.
Value with_sorted_keys(Value value);

}  // namespace tolmo
