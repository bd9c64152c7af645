// The address of a subscription as people paste it.
#pragma once

#include "http/url.h"

namespace tolmo {

// Some providers hand out addresses whose query begins with "&" in place of "?": it is moved where it
// belongs, so that "https://host/sub&token=abc" becomes "https://host/sub?token=abc".
Result<http::Url> parse_subscription_url(std::string_view text);

// Like `mask_url`, also for an address that was pasted without its scheme, or a token alone.
std::string mask_subscription_url(std::string_view text);

}  // namespace tolmo
