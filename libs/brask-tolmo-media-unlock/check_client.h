// The HTTP client that the checks of one call share: it looks like a browser, keeps cookies, and sends
// everything through the core.
//
//     CheckClient client(mixed_port, {}, tokens);
//     auto reply = TRY(client.get(client.url(&Hosts::claude, "/cdn-cgi/trace"), wait));
#pragma once

#include "brask-tolmo-media-unlock/hosts.h"
#include "http/client.h"
#include "http/cookie_jar.h"
#include "http/status.h"

namespace tolmo::media_unlock {

struct CheckReply {
    int status = 0;
    std::string url;                  // after redirects
    std::string location;             // the header; empty without one
    std::optional<std::string> text;  // valid UTF-8; none if the body broke off

    std::string_view text_or_empty() const { return text ? std::string_view(*text) : ""; }
    bool is_success() const { return http::is_success(status); }
};

class CheckClient {
public:
    static constexpr int most_redirects = 10;

    CheckClient(std::uint16_t mixed_port, Hosts hosts, Tokens tokens);

    Tokens const& tokens() const { return tokens_; }
    std::string url(std::string Hosts::* service, std::string_view target = "") const {
        return hosts_.origin(service) + std::string(target);
    }

    // These fail only where no reply has begun.
    Result<CheckReply> send(http::Request request, Wait const& wait);
    Result<CheckReply> get(std::string url, Wait const& wait, http::Headers headers = {});

    // The body, whatever the status.
    std::optional<std::string> fetch_text(std::string url, Wait const& wait, http::Headers headers = {});

private:
    std::string const proxy_;
    Hosts const hosts_;
    Tokens const tokens_;
    http::CookieJar cookies_;
};

}  // namespace tolmo::media_unlock
