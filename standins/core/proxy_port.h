// A port on which browsers and other programs reach the core: HTTP, CONNECT and SOCKS5 alike.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "base/threads.h"
#include "http/listener.h"
#include "standins/core/connections.h"
#include "standins/core/output.h"

namespace tolmo::standin {

// How a connection goes out.
struct Route {
    Rule rule;
    std::vector<std::string> chain;  // see Nodes::chain_from()
    std::string server;              // see Nodes::server_of()
    bool answers;
};

class ProxyPort {
public:
    struct Needs {
        Connections& connections;
        Output& output;
        ThreadPool& threads;  // for connections: they go on after the port's end
        Wait const& stopping;
        // Nothing while no traffic is carried.
        std::function<std::optional<Route>(Address const& destination)> route_to;
    };
    ProxyPort(http::Listener listener, Needs const& needs);

private:
    http::Listener const listener_;
    LoopThread thread_;  // the last, so that it ends first
};

}  // namespace tolmo::standin
