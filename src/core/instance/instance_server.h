// The running instance's HTTP server on 127.0.0.1. Every method is answered alike.
//
//     /commands/visible               shows the window                needs the instance's token
//     /commands/scheme?param=LINK     opens a link                    needs the instance's token
//     /commands/pac                   the PAC script, while the core runs
//     /commands/forward?KEY           leads to an address with a secret, once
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
        // All are called on the server's threads and must not wait.
        std::function<void(std::string token)> accept_activation;  // comes before the others
        // Whether this instance ends, since another program than its own was started, or since it can open no window any
        // more. `program` is empty for a start with a link, which any program may hand over.
        std::function<bool(std::filesystem::path const& program)> gives_way_to;
        std::function<void()> show_window;
        std::function<void(std::string link)> open_link;
    };
    explicit InstanceServer(Needs needs);

    std::uint16_t embedded_server_port() const { return needs_.instance.record.port; }
    // An address for the browser that leads to `url`. The browser gets it as an argument, which every user can read,
    // so it is of use only once, for a few minutes, and to this user's own programs.
    std::string hide_url(std::string url);
    // Frees the port for the next instance. Idle connections don't delay it.
    void shutdown_embedded_server();

private:
    struct HiddenUrl {
        std::string url;
        Instant expires;
    };

    http::Answer answer(http::Incoming const& request);
    http::Answer scheme_route(http::Incoming const& request, std::string_view query);
    http::Answer visible_route(http::Incoming const& request);
    http::Answer pac_route(http::Incoming const& request) const;
    http::Answer forward_route(http::Incoming const& request, std::string_view key);
    bool takes_requests() const { return needs_.app_ready && !needs_.exiting; }
    bool is_repeated(http::Incoming const& request);

    Needs const needs_;
    std::mutex mutex_;
    std::set<std::string> served_starts_;
    std::map<std::string, HiddenUrl, std::less<>> hidden_urls_;
    std::unique_ptr<http::Server> server_;
};

}  // namespace tolmo
