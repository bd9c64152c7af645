// The core's interface: one row for each command with which the page reaches it.
//
// A row says what is sent to the core and what comes back. The program's own requests
// (corelink/mihomo.h), the page's commands and the right to call them all follow from it.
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

// What the page gets of the core's answer, or of each message of a feed.
struct ForPage {
    // Without it an answer's body isn't even looked at, and a feed's messages are passed on.
    Result<std::string> (*convert)(std::string_view answer) = nullptr;
    Shape const& (*shape)() = nullptr;
};

struct Endpoint {
    std::string_view command;

    // "GET /group/{groupName}/delay?url={testUrl}&timeout={timeout}": names in braces are arguments of the
    // command. FEED opens a WebSocket. Empty for what the program does without the core.
    std::string_view request = {};
    std::string_view body = {};  // JSON, with arguments in the same way

    ForPage for_page = {};

    // For messages: "get group[{groupName}]" failed.
    std::string_view doing = {};
    // Set where a refusal counts as an empty answer. This is logged then, with the core's reason behind it.
    std::string_view refused = {};
    // In place of the usual one. Tests may take the time that the page gives them, and five seconds more.
    std::chrono::seconds limit{};

    bool is_feed() const { return request.starts_with("FEED"); }
    // The names in braces, in the order in which the page's arguments are read.
    std::vector<std::string_view> arguments() const;
};

// In the order of the page's rights.
std::span<Endpoint const> endpoints();

// The row of a command that there is.
Endpoint const& endpoint(std::string_view command);

// Puts what `argument` gives for its name in the place of each "{name}".
std::string fill_in(std::string_view text, std::function<std::string(std::string_view name)> const& argument);

}  // namespace tolmo::corelink
