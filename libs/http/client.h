// The program's one HTTP client.
//
//     Wait soon(wait, 5s);
//     auto reply = TRY(http::send({.url = "http://localhost/version", .socket = core_socket}, soon));
//     if (reply.status != 200) return fail("the core answered {}", reply.status);
//
// The calling thread waits for the whole reply or until its `Wait` ends, whichever comes first.
// Every request opens a connection of its own, so a server that was restarted meanwhile is no
// trouble. Nothing is repeated.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include <sys/types.h>

#include "base/failure.h"
#include "base/wait.h"
#include "http/headers.h"

namespace tolmo::http {

class CookieJar;

struct Reply {
    int status = 0;
    Headers headers;
    std::string body;
    std::string url;  // where it came from in the end, after redirects
    bool through_proxy = false;
};

struct Tls {
    bool check_server = true;
    std::string roots = {};  // certificates (PEM) to trust in place of the system's
};

inline constexpr std::uint64_t default_largest_body = 256 << 20;

struct Request {
    std::string method = "GET";
    // http or https, also after redirects. Path and query are sent as they stand: ".." and percent
    // codes stay, so the caller encodes any name that it puts into them (http/encoding.h).
    std::string url;
    // "Host", "Accept" and the body's length are added unless they are given here.
    Headers headers = {};
    std::optional<std::string> body = {};

    // The socket file of a server on this machine. The URL's host is then only a name.
    std::string socket = {};
    // Judges the server once it is connected, before a byte is sent. A failure ends the request and is its result.
    // Only with a socket file does it learn the process that listens there.
    std::function<Result<>(pid_t process, uid_t user)> check_peer = {};
    // Such as "http://127.0.0.1:7897". Without one the request goes directly: proxies named by the
    // environment are never used.
    std::string proxy = {};
    // How many to follow. After 301, 302 or 303 a POST becomes a GET; any other method is repeated with its
    // body. "Authorization" is not sent on to another host or port.
    int redirects = 0;
    bool stay_on_https = false;  // an https request fails where a redirect leads to http
    Tls tls = {};
    // For the name look-up, the connection and its handshake together, in real time. Fails with TimedOut.
    std::optional<Duration> connect_limit = {};
    // In bytes per second. Fails with TimedOut if the transfer stays below it for 30 s, in real time.
    std::uint32_t least_speed = 0;
    bool only_http1 = false;
    CookieJar* cookies = nullptr;  // sends and stores cookies; see http/cookie_jar.h

    std::uint64_t largest_body = default_largest_body;
    // Whether the body of a reply with this status matters. Otherwise the request ends without it, however
    // long the server goes on.
    std::function<bool(int status)> wants_body = {};
    // Takes the reply's body piece by piece, in place of `Reply::body`. Status and headers are known by
    // then. A failure ends the request and is its result.
    std::function<Result<>(Reply const& head, std::string_view piece)> on_body = {};
};

// Why there is no reply. A request whose `Wait` ended fails with Stopped or TimedOut instead.
struct NoReply {
    enum class Reason {
        bad_request,         // nothing was sent: an unusable address, header or proxy
        unknown_host,        // the host name doesn't resolve
        refused,             // nothing listens there
        unreachable,         // no route to the host
        tls,                 // an untrusted certificate
        legacy_tls,          // the server speaks nothing newer than TLS 1.1
        too_many_redirects,  // more than the request allows
        too_large,           // more than `largest_body`
        broken,              // the connection ended early, or the answer isn't TLS or HTTP
    };
    Reason reason;
    std::string text;      // names host and port at most, since paths and queries hold secrets
    int system_error = 0;  // errno where no connection was made
    int status = 0;        // of an answer that broke off

    std::string const& message() const { return text; }
};
bool is_connection_refused(Failure const& failure);

Result<Reply> send(Request const& request, Wait const& wait);

}  // namespace tolmo::http
