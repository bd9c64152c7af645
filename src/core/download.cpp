#include "core/download.h"

#include "base/base64.h"
#include "base/saturated.h"
#include "base/utf8.h"
#include "brask-tolmo-faults/fault.h"
#include "build_settings.h"
#include "config/config.h"
#include "http/charset.h"
#include "http/encoding.h"
#include "http/status.h"
#include "http/url.h"
#include "zip/gzip.h"

namespace tolmo {

namespace {

using namespace std::chrono_literals;
using Reason = http::NoReply::Reason;

bool failed_for(Result<http::Reply> const& reply, Reason reason) {
    auto const* why = reply ? nullptr : reply.failure().find<http::NoReply>();
    return why && why->reason == reason;
}

http::Request build_request(http::Url url, HttpRequestOptions const& options) {
    http::Headers headers{
        {"User-Agent", options.user_agent.value_or(fmt::format("brask-tolmo/v{}", build_settings::version))}};
    if (!url.user.empty()) {
        auto const login = repair_utf8(http::percent_decode(url.user + ":" + url.password));
        headers.push_back({"Authorization", "Basic " + to_base64(login)});
    }
    if (options.accepts_gzip) headers.push_back({"Accept-Encoding", "gzip"});
    url.user = url.password = "";
    url.fragment.reset();
    return {.url = url.text(),
            .headers = std::move(headers),
            .redirects = 10,
            .stay_on_https = options.stay_on_https,
            .tls = {.check_server = !options.danger_accept_invalid_certs},
            .connect_limit = options.timeout_seconds ? std::optional<Duration>(30s) : std::nullopt,
            .least_speed = options.least_speed,
            .largest_body = options.max_bytes};
}

Result<http::Reply> run_http_get(http::Request request, HttpRequestOptions const& options,
                                 bool wants_any_body, Wait const& wait) {
    auto const limit = saturated<std::chrono::seconds>(options.timeout_seconds.value_or(UINT64_MAX));
    std::string body;
    if (options.on_piece)
        request.on_body = [&](http::Reply const& head, std::string_view piece) -> Result<> {
            body += piece;
            options.on_piece(head, piece.size());
            return {};
        };
    bool has_head = false;
    request.wants_body = [&](int status) {
        bool const is_redirect = status / 100 == 3;
        has_head = !is_redirect;
        return wants_any_body || is_redirect || http::is_success(status);
    };
    auto reply = http::send(request, Wait(wait, limit));
    if (reply && options.on_piece) reply->body = std::move(body);
    if (reply || failed_for(reply, Reason::too_large)) return reply;
    auto failure = reply.failure().context(has_head ? Failure(BodyNotRead{}) : fail("Request failed"));
    return failed_for(reply, Reason::legacy_tls) ? failure.context(LegacyTls{}) : failure;
}

Result<http::Reply> unpacked(http::Reply reply, std::uint64_t max_bytes) {
    std::string text;
    auto const done = zip::gunzip(reply.body, [&](std::string_view piece) -> Result<> {
        if (text.size() + piece.size() > max_bytes)
            return fail("response exceeded the {} byte limit", max_bytes);
        text += piece;
        return {};
    });
    if (!done) return done.failure().context(BodyNotRead{});
    reply.body = std::move(text);
    return reply;
}

// Twice, for example, or with the plain text's length.
bool is_packed_wrongly(Result<http::Reply> const& reply) {
    if (reply) return zip::looks_like_gzip(reply->body);
    auto const& failure = reply.failure();
    return failure.find<BodyNotRead>() && !failure.find<TimedOut>() && !failure.find<Stopped>();
}

}  // namespace

bool lacks_answer(Failure const& failure) {
    using enum Reason;
    auto const* why = failure.find<http::NoReply>();
    if (!why) return failure.find<TimedOut>();
    return why->status == 0 &&
           std::ranges::count(std::array{unknown_host, refused, unreachable, broken}, why->reason) > 0;
}

Duration pause_without_answer(Duration previous) { return std::clamp<Duration>(2 * previous, 1min, 10min); }

Result<http::Reply> Downloader::http_get(std::string_view url, HttpRequestOptions const& options,
                                         Wait const& wait) const {
    auto reply = http_get_raw(url, options, wait);
    // Some servers pack texts although the request doesn't ask for that.
    if (reply && zip::looks_like_gzip(reply->body)) reply = unpacked(reply.take(), options.max_bytes);
    if (options.accepts_gzip && is_packed_wrongly(reply)) {
        auto plain = options;
        plain.accepts_gzip = false;
        return http_get(url, plain, wait);
    }
    if (reply) reply->body = http::decode_text(reply->headers, std::move(reply->body));
    return reply;
}

Result<http::Reply> Downloader::http_get_raw(std::string_view url, HttpRequestOptions const& options,
                                             Wait const& wait) const {
    return get(url, options, Body::always, wait);
}

Result<std::string> Downloader::http_get_bytes(std::string_view url, HttpRequestOptions const& options,
                                               Wait const& wait) const {
    TRY(http::parse_url(url).context("Request failed"));
    auto reply = TRY(get(url, options, Body::of_success, wait));
    if (!http::is_success(reply.status))
        return with_fault_of_status(fail("request failed with status {}", http::status_text(reply.status)),
                                    reply.status);
    return std::move(reply.body);
}

Result<http::Reply> Downloader::get(std::string_view url, HttpRequestOptions const& options, Body wanted,
                                    Wait const& outer) const {
    Wait const wait(outer);
    std::stop_callback const on_cancel(cancellation(), [&] { wait.stop(); });
    auto request = build_request(TRY(http::parse_url(url)), options);
    request.proxy = proxy_address(options.proxy_kind, wait);
    // The desktop's proxy may not have been read, and the request must not go direct for that.
    if (wait.ended()) return wait.failure();

    auto reply = run_http_get(request, options, wanted == Body::always, wait);
    if (!failed_for(reply, Reason::tls) || options.danger_accept_invalid_certs) return reply;
    request.tls.roots = needs_.fallback_roots();
    return run_http_get(std::move(request), options, wanted == Body::always, wait)
        .context("static webpki roots fallback failed after platform TLS verifier failed");
}

// Empty for a direct request.
std::string Downloader::proxy_address(RequestProxyKind kind, Wait const& wait) const {
    std::optional<ProxyAddress> proxy;
    if (kind == RequestProxyKind::Localhost) proxy = {"127.0.0.1", needs_.config.get_effective_mixed_port()};
    if (kind == RequestProxyKind::System) proxy = needs_.system_proxy(wait);
    if (!proxy) return {};
    if (proxy->host.contains(':') && !proxy->host.starts_with('[')) proxy->host = "[" + proxy->host + "]";
    return fmt::format("http://{}:{}", proxy->host, proxy->port);
}

std::stop_token Downloader::cancellation() const {
    std::lock_guard guard(mutex_);
    return cancel_.get_token();
}

void Downloader::cancel_all() {
    std::stop_source running;
    {
        std::lock_guard guard(mutex_);
        running.swap(cancel_);
    }
    running.request_stop();
}

}  // namespace tolmo
