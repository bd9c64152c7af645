// Downloads from the internet: subscriptions, icons, new builds of the core.
//
//     auto reply = TRY(downloader.http_get(url, {.proxy_kind = RequestProxyKind::System, .timeout_seconds = 20}, wait));
//     auto file = TRY(downloader.http_get_bytes(url, {.timeout_seconds = 300, .max_bytes = 64 << 20}, wait));
//
// A login in the address is sent as "Authorization". Up to ten redirects are followed. If the system's root
// certificates don't vouch for the server, the built-in ones get a second try, with a new time limit.
// Nothing is logged, and no failure names more of the address than its host and port.
#pragma once

#include "data/enumeration.h"
#include "http/client.h"
#include "http/roots.h"

namespace tolmo {

class Config;

// The route of a request.
enum class RequestProxyKind : std::uint8_t {
    None,       // direct
    Localhost,  // through the core's mixed port
    System,     // through the desktop's proxy, whatever its bypass list says; direct without one
};
constexpr auto words(RequestProxyKind) {
    using enum RequestProxyKind;
    return std::array{word(None, "None"), word(Localhost, "Localhost"), word(System, "System")};
}

struct HttpRequestOptions {
    RequestProxyKind proxy_kind = RequestProxyKind::None;
    std::optional<std::string> user_agent = {};  // the program's name and version if absent
    std::optional<std::uint64_t> timeout_seconds = {};
    std::uint32_t least_speed = 0;  // see http::Request
    bool accepts_gzip = false;      // for http_get, which unpacks it, and asks again without it if that fails
    bool danger_accept_invalid_certs = false;
    std::uint64_t max_bytes = http::default_largest_body;
    bool stay_on_https = false;  // see http::Request
    // Told of each piece of the body as it arrives. The reply holds it all the same.
    std::function<void(http::Reply const& head, std::size_t length)> on_piece = {};
};

// The outermost failure where a server speaks nothing newer than TLS 1.1.
struct LegacyTls {
    std::string message() const {
        return "Subscription server uses legacy TLS; only TLS 1.2/1.3 is supported. TLS 1.0/1.1 is insecure";
    }
};

// The failure of an answer that has begun, but not come whole.
struct BodyNotRead {
    std::string message() const { return "Failed to read response body"; }
};

// Whether nobody has answered at all, as without a network. Another try may well succeed soon.
bool lacks_answer(Failure const& failure);
// The pause before another try if nobody has answered, given the one before this try. It grows, but a network that comes
// late is noticed within minutes.
Duration pause_without_answer(Duration previous);

class Downloader {
public:
    struct ProxyAddress {
        std::string host;
        std::uint16_t port;
    };
    struct Needs {
        Config const& config;
        // The desktop's proxy; nothing if it is off, a PAC address or unreadable.
        std::function<std::optional<ProxyAddress>(Wait const&)> system_proxy;
        std::function<std::string()> fallback_roots = http::builtin_roots;
    };
    explicit Downloader(Needs needs) : needs_(std::move(needs)) {}

    // Any status is a success. The body is unpacked and decoded to valid UTF-8.
    Result<http::Reply> http_get(std::string_view url, HttpRequestOptions const& options,
                                 Wait const& wait) const;
    // Like http_get, but with the body as it came.
    Result<http::Reply> http_get_raw(std::string_view url, HttpRequestOptions const& options,
                                     Wait const& wait) const;
    // The body as it came. Fails for a status outside 2xx.
    Result<std::string> http_get_bytes(std::string_view url, HttpRequestOptions const& options,
                                       Wait const& wait) const;

    // Makes the downloads that are under way fail with Stopped. Later ones run as usual.
    void cancel_all();

private:
    enum class Body { always, of_success };
    Result<http::Reply> get(std::string_view url, HttpRequestOptions const& options, Body wanted,
                            Wait const& wait) const;
    std::string proxy_address(RequestProxyKind kind, Wait const& wait) const;
    std::stop_token cancellation() const;

    Needs const needs_;
    mutable std::mutex mutex_;
    std::stop_source cancel_;
};

}  // namespace tolmo
