// The running instance's HTTP server on 127.0.0.1. Every method is answered alike.
//
//     /commands/visible               shows the window                needs the instance's token
//     /commands/scheme?param=LINK     opens a link                    needs the instance's token
//     /commands/pac                   the PAC script, while the core runs
#pragma once

#include <set>

#include "config/config.h"
#include "core/instance/single_instance.h"
#include "http/server.h"

namespace tolmo {

class InstanceServer {
public:
    struct Needs {
        Instance& instance;  // gives up its listener
        Config& config;
        std::atomic<bool> const& app_ready;
        std::atomic<bool> const& exiting;
        std::atomic<bool> const& core_running;
        // Both are called on the server's threads and must not wait.
        std::function<void()> show_window;
        std::function<void(std::string link)> open_link;
    };
    explicit InstanceServer(Needs needs);

    std::uint16_t embedded_server_port() const { return needs_.instance.record.port; }
    // Frees the port for the next instance. Idle connections don't delay it.
    void shutdown_embedded_server();

private:
    http::Answer answer(http::Incoming const& request);
    http::Answer scheme_route(http::Incoming const& request, std::string_view query);
    http::Answer visible_route();
    http::Answer pac_route(http::Incoming const& request) const;
    bool takes_requests() const { return needs_.app_ready && !needs_.exiting; }
    bool is_repeated(http::Incoming const& request);

    Needs const needs_;
    std::mutex mutex_;
    std::set<std::string> served_starts_;
    std::unique_ptr<http::Server> server_;
};

}  // namespace tolmo
