// What the page gets for the messages of the core's feeds.
#pragma once

#include <string>
#include <string_view>

#include "base/failure.h"

namespace tolmo::corelink {

// The message itself if it is JSON, else a JSON string with its text.
std::string json_body_or_string(std::string message);

// {"count":N} for a list of connections; anything else as above.
Result<std::string> connections_count_body(std::string_view message);

}  // namespace tolmo::corelink
