// A port on which browsers and other programs reach the core: HTTP, CONNECT and SOCKS5 alike.
#pragma once

#include <optional>

#include "base/threads.h"
#include "http/listener.h"

namespace tolmo::standin {

class Core;

class Gate {
public:
    Gate(http::Listener listener, Core& core);
    ~Gate() { stopping_.stop(); }
    Gate(Gate const&) = delete;
    Gate& operator=(Gate const&) = delete;

    std::uint16_t port() const { return listener_.port(); }

private:
    void serve(Descriptor client) const;

    Core& core_;
    http::Listener const listener_;
    Wait const stopping_;
    ThreadPool threads_{"gate"};  // the last, so that its threads end first
};

}  // namespace tolmo::standin
