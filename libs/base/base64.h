// Bytes as text: the standard alphabet, with "=" at the end where it is due.
#pragma once

#include <string>
#include <string_view>

#include "base/failure.h"

namespace tolmo {

std::string to_base64(std::string_view bytes);

// Takes only what to_base64() gives.
Result<std::string> from_base64(std::string_view text);

}  // namespace tolmo
