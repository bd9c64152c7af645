/*
 * Sends the checks' requests through the local proxy port with browser-like headers and one shared
 * cookie jar. get and fetch_text both end in send, which gathers the body and turns a broken
 * transfer into a reply without text where the status is known. Callers can thus tell "answered,
 * but unreadable" from "no answer".
 */
#include "brask-tolmo-media-unlock/check_client.h"

#include "http/charset.h"
#include "http/url.h"

namespace tolmo::media_unlock {

namespace {

constexpr std::uint64_t largest_page = 32 << 20;
constexpr char user_agent[] =
    "Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) AppleWebKit/537.36 (KHTML, like Gecko) "
    "Chrome/122.0.0.0 Safari/537.36";

CheckReply head_of(http::Reply const& reply) {
    auto const* location = find(reply.headers, "Location");
    return {.status = reply.status, .url = reply.url, .location = location ? *location : ""};
}

}  // namespace

CheckClient::CheckClient(std::uint16_t mixed_port, Hosts hosts, Tokens tokens)
    : proxy_(fmt::format("http://127.0.0.1:{}", mixed_port)),
      hosts_(std::move(hosts)),
      tokens_(std::move(tokens)) {}

Result<CheckReply> CheckClient::send(http::Request request, Wait const& wait) {
    if (wait.ended()) return wait.failure();
    request.url = TRY(http::parse_url(request.url)).text();
    // A User-Agent that the caller has set stays.
    if (!find(request.headers, "User-Agent")) request.headers.push_back({"User-Agent", user_agent});
    request.proxy = proxy_;
    request.only_http1 = true;
    request.cookies = &cookies_;
    request.largest_body = largest_page;

    std::optional<CheckReply> begun;
    std::string body;
    request.on_body = [&](http::Reply const& head, std::string_view piece) -> Result<> {
        // The head is kept with the first piece, so it survives if the rest of the body never
        // comes.
        if (!begun) begun = head_of(head);
        body += piece;
        return {};
    };
    auto reply = http::send(request, wait);
    if (reply) {
        auto whole = head_of(*reply);
        // Only a complete body sets text; both fallbacks below leave it empty.
        whole.text = http::decode_text(reply->headers, std::move(body));
        return whole;
    }
    if (begun) return *begun;
    // A 3xx is the status of an earlier hop.
    auto const* why = reply.failure().find<http::NoReply>();
    // A 404 whose body failed before its first piece still returns as status 404. A 302 stays a
    // failure, since the redirect did not lead to a final reply.
    if (why && why->status >= 200 && why->status / 100 != 3) return CheckReply{why->status, request.url};
    return reply.failure();
}

Result<CheckReply> CheckClient::get(std::string url, Wait const& wait, http::Headers headers) {
    return send({.url = std::move(url), .headers = std::move(headers), .redirects = most_redirects}, wait);
}

std::optional<std::string> CheckClient::fetch_text(std::string url, Wait const& wait, http::Headers headers) {
    // Nullopt means no reply or a body that broke off; an empty page is an empty string.
    return get(std::move(url), wait, std::move(headers)).value_or({}).text;
}

}  // namespace tolmo::media_unlock
