// JSON text to Value and back.
//
//     auto answer = TRY(read_json(body));
//     if (auto* message = answer["message"].text()) …
//     page.send(TRY(write_json(answer)));
#pragma once

#include <string>
#include <string_view>

#include "base/failure.h"
#include "base/value.h"

namespace tolmo {

// Objects keep their order; of a name that stands twice the last value counts, in the first one's place.
Result<Value> read_json(std::string_view text);

// Compact, on one line. Booleans and numbers as keys become texts; other keys have no JSON form,
// which is the only failure: "key must be a string". An infinite number is written as null, and a
// tagged value as an object with the tag as its only name.
Result<std::string> write_json(Value const& value);

}  // namespace tolmo
