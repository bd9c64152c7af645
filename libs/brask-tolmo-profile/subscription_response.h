// What a subscription's server answers: a configuration, and what its headers say about it.
#pragma once

#include "brask-tolmo-profile/profiles.h"
#include "http/headers.h"
#include "http/url.h"

namespace tolmo {

struct ParsedSubscription {
    std::optional<PrfExtra> extra;
    std::optional<std::uint64_t> update_interval;  // minutes
    std::optional<std::string> file_name;          // what the profile could be called
    std::optional<std::string> home;
    std::string_view data;  // the body without what isn't YAML
};

// `url` is where the request went. Fails only if the body is no configuration with proxies; headers that
// make no sense are left out.
Result<ParsedSubscription> parse_subscription_response(http::Url const& url, http::Headers const& headers,
                                                       std::string_view body);

}  // namespace tolmo
