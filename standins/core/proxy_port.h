// A port on which browsers and other programs reach the core: HTTP, CONNECT and SOCKS5 alike.
#pragma once

#include "base/threads.h"
#include "http/listener.h"

namespace tolmo::standin {

class Core;

class ProxyPort {
public:
    // Connections that have come by it go on after its end.
    ProxyPort(http::Listener listener, Core& core);

private:
    http::Listener const listener_;
    LoopThread thread_;  // the last, so that it ends first
};

}  // namespace tolmo::standin
