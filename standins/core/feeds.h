// What the core tells without being asked again, over WebSockets.
#pragma once

#include <functional>
#include <string>

#include "http/websocket.h"
#include "standins/core/core.h"

namespace tolmo::standin {

// Null for a path without a feed. `level` is for the log.
std::function<void(http::WebSocket&, Wait const&)> feed(Core& core, std::string const& path,
                                                        std::string const& level);

}  // namespace tolmo::standin
