// A port on which browsers and other programs reach the core: HTTP, CONNECT and SOCKS5 alike.
#pragma once

#include <optional>

#include "base/threads.h"
#include "http/listener.h"

namespace tolmo::standin {

class Core;

class ProxyPort {
public:
    ProxyPort(http::Listener listener, Core& core);
    ~ProxyPort() { stopping_.stop(); }
    ProxyPort(ProxyPort const&) = delete;
    ProxyPort& operator=(ProxyPort const&) = delete;

    std::uint16_t port() const { return listener_.port(); }

private:
    void serve(Descriptor client) const;

    Core& core_;
    http::Listener const listener_;
    Wait const stopping_;
    ThreadPool threads_{"proxy-port"};  // the last, so that its threads end first
};

}  // namespace tolmo::standin
