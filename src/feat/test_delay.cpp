#include "feat/test_delay.h"

#include <poll.h>
#include <sys/socket.h>

#include "base/mask.h"
#include "base/system_error.h"
#include "brask-tolmo-logging/log.h"
#include "config/config.h"
#include "http/client.h"
#include "http/connect.h"
#include "http/roots.h"
#include "http/url.h"
#include "tracing-marlow/span.h"

namespace tolmo {

namespace {

using namespace std::chrono_literals;

constexpr auto time_limit = 10'000ms;

struct Reply {
    Duration time;      // from connecting until the first byte, or until the peer closes the connection
    std::string start;  // "HTTP/1.1 200"
};

Result<Reply> time_request(std::string const& peer, std::string_view request, Wait const& wait) {
    auto const begin = Clock::now();
    auto const connection = TRY(http::connect(peer, "", wait));
    while (!request.empty()) {
        if (!wait_ready(connection.get(), POLLOUT, wait)) return wait.failure();
        auto const sent = ::send(connection.get(), request.data(), request.size(), MSG_NOSIGNAL);
        if (sent < 0) return SystemError();
        request.remove_prefix(sent);
    }
    if (!wait_ready(connection.get(), POLLIN, wait)) return wait.failure();
    auto const time = Clock::now() - begin;
    std::array<char, std::string_view("HTTP/1.1 200").size()> start{};
    auto const size = recv(connection.get(), start.data(), start.size(), 0);
    if (size < 0) return SystemError();
    return Reply{time, std::string(start.data(), size)};
}

// With these, the core answers for a site or a node that it can't reach.
bool is_gateway_failure(Reply const& reply) {
    return std::ranges::any_of(std::array{" 502", " 503", " 504"},
                               [&](auto const* status) { return reply.start.ends_with(status); });
}

Result<Duration> probe(Config const& config, std::string text, Wait const& wait) {
    // The parser skips these too, but in the request line they would begin a header of the caller's choice.
    std::erase_if(text, [](char c) { return c == '\t' || c == '\r' || c == '\n'; });
    auto const url = TRY(http::parse_url(text));
    auto const host = url.host.value_or("");
    if (host.empty()) return fail("Invalid URL: no host");
    bool const is_https = url.scheme == "https";
    auto const target = fmt::format("{}:{}", host, url.port.value_or(is_https ? 443 : 80));

    auto const settings = config.settings.latest();
    bool const is_proxied =
        value_of<&ITolmo::enable_system_proxy>(*settings) || value_of<&ITolmo::enable_tun_mode>(*settings);
    auto const core = fmt::format("127.0.0.1:{}", config.get_effective_mixed_port());

    if (!is_https) {
        // The core connects to the place that "Host" names, whatever the address says.
        auto const request = fmt::format("HEAD {} HTTP/1.1\r\nHost: {}\r\nConnection: close\r\n\r\n",
                                         is_proxied ? text : "/", is_proxied && url.port ? target : host);
        auto const reply = TRY(time_request(is_proxied ? core : target, request, wait));
        if (is_proxied && is_gateway_failure(reply))
            return fail("the core has answered{}", reply.start.substr(8));
        return reply.time;
    }
    if (host.starts_with('[')) return fail("Invalid DNS name: {}", host);
    return http::connect_tls(target, is_proxied ? "http://" + core : "", {.roots = http::builtin_roots()},
                             wait);
}

}  // namespace

std::uint32_t test_delay(Config& config, Wait const& wait, std::string const& url) {
    Span span("test_delay");
    span.record("url", [&] { return mask_url(url); });
    Wait const soon(wait, time_limit);
    auto const time = probe(config, url, soon);
    if (time) return std::clamp<Duration>(*time, 1ms, time_limit) / 1ms;
    if (!soon.ended()) log_error(LogCategory::Cmd, "get brask delay failed: {}", time.failure().full());
    return time_limit.count();
}

}  // namespace tolmo
