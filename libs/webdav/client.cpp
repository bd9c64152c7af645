/*
 * Turns each WebDAV operation into an HTTP request, and the answer into a result or a failure. The
 * operations share Client::send(), which builds the address, adds the login and sets the limits.
 * Those that change something pass the answer to check_answer(), which also looks inside a 207;
 * download() hands the body on piece by piece, and list() reads it as a multistatus document.
 */
#include "webdav/client.h"

#include <ranges>
#include <tuple>

#include "base/ascii_lower.h"
#include "base/base64.h"
#include "http/charset.h"
#include "http/encoding.h"
#include "http/status.h"
#include "http/url.h"

namespace tolmo::webdav {

using http::is_success;

namespace {

constexpr int most_redirects = 4;
constexpr std::uint64_t largest_document = 64 << 20;

constexpr char all_properties[] = R"(<?xml version="1.0" encoding="utf-8" ?>
            <D:propfind xmlns:D="DAV:">
                <D:allprop/>
            </D:propfind>
        )";

Result<std::string> url_of(std::string_view base, std::string_view path) {
    auto url = TRY(http::parse_url(base));
    url.user = url.password = "";  // the login goes in a header
    url.fragment.reset();
    while (url.path.ends_with('/')) url.path.pop_back();
    // Splitting before encoding keeps the slashes as separators and encodes the rest of a name,
    // such as # as %23. An empty last part preserves a final slash, so "d/" becomes /d/ below the
    // base.
    for (auto part : std::views::split(path, '/')) {
        std::string_view name(part.begin(), part.end());
        if (name == "." || name == "..") return fail("\"{}\" can't be part of a WebDAV path", name);
        url.path.append("/").append(http::percent_encode(name, "-._~"));
    }
    return url.text();
}

std::string text_of(http::Reply const& reply) { return http::decode_text(reply.headers, reply.body); }

// For the requests that change something.
Result<> check_answer(http::Reply const& reply) {
    if (!is_success(reply.status)) return Refused{reply.status, read_error_document(text_of(reply))};
    if (reply.status != 207) return {};
    // A 207 can hide the failure of a single item. If its body is no multistatus document, TRY
    // returns that failure, so an unreadable 207 doesn't count as success.
    if (auto failed = TRY(find_failed_status(text_of(reply))))
        return fail("the server answered with status 207 and the inner status {}", *failed);
    return {};
}

Result<> refused_login(http::Reply const& reply, std::string_view base, std::string_view folder) {
    Refused refused{reply.status, read_error_document(text_of(reply))};
    // Scheme, host and port together tell whether a redirect has led to another server.
    auto const asked = TRY(http::parse_url(base)), answered = TRY(http::parse_url(reply.url));
    if (std::tie(asked.scheme, asked.host, asked.port) !=
        std::tie(answered.scheme, answered.host, answered.port))
        refused.moved_to = reply.url.substr(0, reply.url.rfind(folder));
    std::string logins;
    for (auto const& [name, value] : reply.headers)
        if (http::same_name(name, "WWW-Authenticate")) logins += ascii_lower(value) + "\n";
    // Stays false without a WWW-Authenticate header. There may be several of them, and Basic in
    // one is enough.
    refused.wants_other_login = !logins.empty() && !logins.contains("basic");
    return refused;
}

}  // namespace

std::string Refused::message() const {
    auto text = fmt::format("the server answered with status {}", status);
    for (auto const& detail : {error.exception, error.message})
        if (!detail.empty()) text += ": " + detail;
    return text;
}

bool Refused::is_there_already() const {
    auto const said = ascii_lower(error.message);
    // By RFC 4918, MKCOL gets a 405 where something exists already; the texts cover servers that
    // answer with another status.
    return status == 405 || said.contains("already exist") || said.contains("already taken");
}

Result<http::Reply> Client::send(std::string_view path, http::Request request, Wait const& wait) const {
    request.url = TRY(url_of(settings_.url, path));
    request.headers.push_back({"User-Agent", settings_.user_agent});
    request.headers.push_back(
        {"Authorization", "Basic " + to_base64(settings_.username + ":" + settings_.password)});
    request.redirects = most_redirects;
    request.stay_on_https = true;
    // A request with its own sink brings its own limit. Otherwise the body is collected in the
    // reply, up to 64 << 20 = 67,108,864 bytes.
    if (!request.on_body) request.largest_body = largest_document;

    auto reply = http::send(request, wait);
    auto const* why = reply ? nullptr : reply.failure().find<http::NoReply>();
    if (why && why->reason == http::NoReply::Reason::too_many_redirects)
        return reply.failure().context("重定向次数过多");
    return reply;
}

Result<> Client::make_folder(std::string_view path, Wait const& wait) const {
    auto reply = TRY(send(path, {.method = "MKCOL"}, wait));
    // nginx creates a folder only by a name with a final slash.
    if (reply.status == 409) reply = TRY(send(fmt::format("{}/", path), {.method = "MKCOL"}, wait));
    if (reply.status == 401) return refused_login(reply, settings_.url, path);
    return check_answer(reply);
}

Result<> Client::upload(std::string_view path, std::string bytes, Wait const& wait) const {
    http::Request put{
        .method = "PUT", .headers = {{"Content-Type", "application/octet-stream"}}, .body = std::move(bytes)};
    return check_answer(TRY(send(path, std::move(put), wait)));
}

Result<> Client::download(std::string_view path, ByteSink const& sink, std::uint64_t largest,
                          Wait const& wait) const {
    auto take = [&](http::Reply const& head, std::string_view piece) -> Result<> {
        if (!is_success(head.status)) return Refused{head.status};
        return sink(piece);
    };
    auto reply = TRY(send(path, {.largest_body = largest, .on_body = take}, wait));
    // Needed besides the check in `take`, which sees no piece of an error that has no body.
    if (!is_success(reply.status)) return Refused{reply.status};
    return {};
}

Result<std::vector<File>> Client::list(std::string_view folder, Wait const& wait) const {
    http::Request propfind{.method = "PROPFIND",
                           .headers = {{"depth", "1"}, {"Content-Type", "text/xml; charset=\"utf-8\""}},
                           .body = all_properties};
    auto reply = TRY(send(folder, std::move(propfind), wait));
    auto const xml = text_of(reply);
    // Some servers send a listing with status 200. Web pages, such as a hotel's login, answer everything with it.
    bool const is_multistatus = reply.status == 207 || (is_success(reply.status) && find_failed_status(xml));
    // For a 2xx other than 207, the truth value of find_failed_status() says only that the text is
    // a multistatus document, not that a status in it has failed. A 207 with unreadable text gets
    // past this and fails in read_listing().
    if (!is_multistatus)
        return Failure(Refused{reply.status})
            .context(fmt::format("the server answered with status {}, expected 207", reply.status));
    return read_listing(xml);
}

Result<> Client::remove(std::string_view path, Wait const& wait) const {
    return check_answer(TRY(send(path, {.method = "DELETE"}, wait)));
}

}  // namespace tolmo::webdav
