// The core's HTTP API as a table: one row for each "plugin:mihomo|…" command.
//
// A row gives the request and the type of the reply. The program's own requests (corelink/mihomo.h), the
// page's commands and their grants are all derived from it.
#pragma once

#include <chrono>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/failure.h"

namespace tolmo {
struct Shape;
}

namespace tolmo::corelink {

// How a reply, or each message of a feed, is converted for the page.
struct ForPage {
    // If null, a reply's body is not read, and a feed's messages are forwarded unchanged.
    Result<std::string> (*convert)(std::string_view answer) = nullptr;
    Shape const& (*shape)() = nullptr;
    // If set, a feed doesn't wait for a slow page: messages are dropped then, and this one takes their place.
    std::string (*dropped)() = nullptr;
};

struct Endpoint {
    std::string_view command;

    // "GET /group/{groupName}/delay?url={testUrl}&timeout={timeout}": names in braces are arguments of the
    // command. FEED opens a WebSocket. Empty for a command that sends no request.
    std::string_view request = {};
    std::string_view body = {};  // JSON, with arguments in the same way

    ForPage for_page = {};

    // Names the request in a failure's message: "get group[{groupName}]".
    std::string_view doing = {};
    // If set, an error reply counts as an empty result, and this text is logged with the core's message.
    std::string_view refused = {};
    // Replaces the default timeout. A delay test gets its `timeout` argument plus five seconds instead.
    std::chrono::seconds limit{};

    bool is_feed() const { return request.starts_with("FEED"); }
    // The names in braces, in the order in which the page's arguments are read.
    std::vector<std::string_view> arguments() const;
};

// In the order of the plugin's permission set.
std::span<Endpoint const> endpoints();

// The command must be in the table.
Endpoint const& endpoint(std::string_view command);

// Replaces each "{name}" with `argument(name)`.
std::string fill_in(std::string_view text, std::function<std::string(std::string_view name)> const& argument);

}  // namespace tolmo::corelink
