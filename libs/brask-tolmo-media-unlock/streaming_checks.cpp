/*
 * Finds out whether Netflix, Disney+, Prime Video and YouTube Premium serve the present route, and
 * for which region. Prime Video and YouTube Premium are judged by one page each. Netflix asks a
 * speed test first, then two titles, then a redirect that names the region. Disney+ trades a
 * device assertion for a refresh token and that for a session, whose members decide; its main page
 * is the fallback. Failures are returned as verdicts with a status text, so a check has no
 * separate error path.
 */
#include <algorithm>
#include <future>
#include <ranges>

#include "base/text_checks.h"
#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-media-unlock/checks.h"
#include "brask-tolmo-media-unlock/readers.h"
#include "data/json.h"
#include "data/record.h"
#include "http/encoding.h"

namespace tolmo::media_unlock {

namespace {

// Netflix

struct FastLocation {
    std::string country;
    static constexpr auto fields = std::array{field<&FastLocation::country>()};
};
struct FastTarget {
    FastLocation location;
    static constexpr auto fields = std::array{field<&FastTarget::location>()};
};
// Together the three types mirror {"targets":[{"location":{"country":"GB"}}]}. Only the first
// target's country is used.
struct FastResponse {
    std::vector<FastTarget> targets;
    static constexpr auto fields = std::array{field<&FastResponse::targets>()};
};

// Nothing where the speed test can't tell.
std::optional<Verdict> check_netflix_cdn(CheckClient& client, Wait const& wait) {
    auto const& token = client.tokens().netflix_speed_test;
    // Without a token the request can't be made, and check_netflix() goes on to the titles.
    if (token.empty()) return std::nullopt;
    auto target =
        fmt::format("/netflix/speedtest/v2?https=true&token={}&urlCount=5", http::form_encode(token));
    auto reply = client.get(client.url(&Hosts::netflix_speed_test, target), wait);
    // An ended wait is no fault of the service, so it is kept out of the error log.
    if (wait.ended()) return std::nullopt;
    if (!reply) {
        log_error(LogCategory::Network, "Fast.com API 请求失败: {}", reply.failure().message());
        return std::nullopt;
    }
    // A 403 is a final answer: the titles are not asked after it.
    if (reply->status == 403) return Verdict{"No (IP Banned By Netflix)"};

    auto response = read_json<FastResponse>(reply->text_or_empty());
    if (!response)
        log_error(LogCategory::Network, "解析 Fast.com API 响应失败: {}", response.failure().message());
    // An empty list of targets is valid JSON but names no country, so it settles nothing and isn't
    // logged.
    if (!response || response->targets.empty()) return std::nullopt;
    return Verdict{"Yes", region_label(response->targets.front().location.country)};
}

// 0 without a reply.
int fetch_netflix_title_status(CheckClient& client, std::string const& title, Wait const& wait) {
    // A failed request becomes a default reply, whose status 0 can't be mistaken for an HTTP
    // status. check_netflix() relies on that.
    return client.get(client.url(&Hosts::netflix, "/title/" + title), wait).value_or({}).status;
}

// "gb" of "https://host/gb-en/title/1".
std::string_view netflix_region_code(std::string_view location) {
    // The result is a view into `location` or of a literal, so the caller must keep the address
    // alive while it uses the code.
    if (!is_visible_ascii(location)) return "us";
    // Split at "/", the example gives "https:", "", "host", "gb-en" and so on. Dropping three
    // leaves "gb-en", which is cut to "gb". The loop runs at most once; an address with fewer
    // parts, or an empty fourth one, falls through to "us".
    for (auto field : std::views::split(location, '/') | std::views::drop(3) | std::views::take(1))
        if (auto code = before_hyphen({field.begin(), field.end()}); !code.empty()) return code;
    return "us";
}

// The redirect itself names the region, so it isn't followed.
Verdict fetch_netflix_region(CheckClient& client, Wait const& wait) {
    auto reply = client.send({.url = client.url(&Hosts::netflix, "/title/80018499")}, wait);
    if (reply) return {"Yes", region_label(netflix_region_code(reply->location))};
    if (!wait.ended())
        log_error(LogCategory::Network, "获取 Netflix 区域信息失败: {}", reply.failure().message());
    // The titles have already shown that the service answers, so a missing region doesn't take
    // back the "Yes".
    return {"Yes (但无法获取区域)"};
}

// Disney+

Verdict const no_connection{"Failed (Network Connection)"};
Verdict const banned_by_disney{"No (IP Banned By Disney+)"};

// Each post carries the client token as its bearer, which is why check_disney_plus() stops early
// when that token is empty.
Result<CheckReply> post_to_disney(CheckClient& client, std::string_view target, std::string content_type,
                                  std::string body, Wait const& wait) {
    return client.send({.method = "POST",
                        .url = client.url(&Hosts::disney_api, target),
                        .headers = {{"authorization", "Bearer " + client.tokens().disney_client},
                                    {"content-type", std::move(content_type)}},
                        .body = std::move(body),
                        .redirects = CheckClient::most_redirects},
                       wait);
}

// Gives a copy, since the parsed tree ends with this function. Invalid JSON, a missing member and
// a member that isn't text all give nothing.
std::optional<std::string> string_member(std::string_view json, std::string_view key) {
    auto const member = read_json(json).value_or({})[key];
    return member.text() ? std::optional(member.text()->str()) : std::nullopt;
}

// Depth first, an object's own member before those below it. Null if there is none of that kind.
Value find_member(Value const& tree, std::string_view key, Value::Kind kind) {
    // A member of another kind doesn't end the search. In
    // {"countryCode":null,"home":{"countryCode":"US"}} a search for text passes over the null and
    // finds "US".
    if (tree[key].kind() == kind) return tree[key];
    if (auto const* object = tree.mapping())
        for (auto const& member : *object)
            if (auto found = find_member(member.value, key, kind); !found.is_null()) return found;
    if (auto const* list = tree.list())
        for (auto const& item : *list)
            if (auto found = find_member(item, key, kind); !found.is_null()) return found;
    return {};
}

// Registers a device. Gives its refresh token, or the verdict that ends the check.
std::expected<std::string, Verdict> fetch_disney_refresh_token(CheckClient& client, Wait const& wait) {
    using Ends = std::unexpected<Verdict>;
    // The reply to this request holds the assertion that the token request below has to present.
    auto device = post_to_disney(
        client, "/devices", "application/json",
        R"({"applicationRuntime":"chrome","attributes":{},"deviceFamily":"browser","deviceProfile":"windows"})",
        wait);
    if (!device) return Ends(no_connection);
    if (device->status == 403) return Ends(banned_by_disney);
    auto assertion = string_member(device->text_or_empty(), "assertion");
    if (!assertion) return Ends(Verdict{"Failed (Cannot extract assertion)"});

    // The identifiers contain colons and the assertion is foreign text, so the values are encoded
    // to keep them from breaking up the form.
    auto form = fmt::format(
        "grant_type={}&latitude=0&longitude=0&platform=browser&subject_token={}&subject_token_type={}",
        http::form_encode("urn:ietf:params:oauth:grant-type:token-exchange"), http::form_encode(*assertion),
        http::form_encode("urn:bamtech:params:oauth:token-type:device"));
    auto token = post_to_disney(client, "/token", "application/x-www-form-urlencoded", form, wait);
    if (!token) return Ends(no_connection);
    if (!token->text) return Ends(Verdict{"Failed (Cannot read token response)"});
    // A refusal can arrive with a status other than 403, so the body is searched for its wording
    // before it is read as JSON.
    if (token->status == 403 || token->text->contains("forbidden-location") ||
        token->text->contains("403 ERROR"))
        return Ends(banned_by_disney);
    if (auto refresh_token = string_member(*token->text, "refresh_token")) return *refresh_token;
    // The status goes into the text because the body gave neither a token nor a known refusal.
    return Ends(Verdict{fmt::format("Failed (Cannot extract refresh token: {})", token->status)});
}

// `otherwise` is the status to give when the page names no region. A region there outweighs it:
// with "No" and a page that has "region":"US", the verdict is "Yes", and the label ends in "US
// (from main page)".
Verdict disney_region_from_main_page(CheckClient& client, std::string otherwise, Wait const& wait) {
    auto const page = client.fetch_text(client.url(&Hosts::disney, "/"), wait).value_or("");
    if (auto region = extract_json_string(page, "region"))
        return {"Yes", region_label(*region) + " (from main page)"};
    return {std::move(otherwise)};
}

}  // namespace

// Goes from the most telling source to the least: the speed test gives status and region at once,
// and the titles are asked only when it can't tell.
Verdict check_netflix(CheckClient& client, Wait const& wait) {
    if (auto verdict = check_netflix_cdn(client, wait)) return *verdict;

    // The lambda refers to this function's arguments. That holds even if the other request throws,
    // since the destructor of a future from std::async waits for its thread.
    auto other_title =
        std::async(std::launch::async, [&] { return fetch_netflix_title_status(client, "70143836", wait); });
    // The declarators run in order, so this thread makes its own request before it blocks on the
    // other one.
    int const first = fetch_netflix_title_status(client, "81280792", wait), second = other_title.get();
    auto either_is = [&](int status) { return first == status || second == status; };
    // The order of these tests decides mixed results. A missing reply comes first, so 0 and 403
    // give "Failed", not "No".
    if (either_is(0)) return {"Failed"};
    if (either_is(403)) return {"No"};
    // Both must be 404: 404 with 200 goes on to the region, and 404 with 500 ends in the text with
    // both numbers.
    if (first == 404 && second == 404) return {"Originals Only"};
    if (either_is(200) || either_is(301)) return fetch_netflix_region(client, wait);
    return {fmt::format("Failed (状态码: {}_{})", first, second)};
}

Verdict check_disney_plus(CheckClient& client, Wait const& wait) {
    if (client.tokens().disney_client.empty()) return {"Failed"};  // its 403 would read as a ban
    auto refresh_token = fetch_disney_refresh_token(client, wait);
    if (!refresh_token) return refresh_token.error();

    // Only the address of the reply is looked at, and no reply counts as unavailable. The result
    // is used further down, after the test for Japan.
    auto probe = client.get(client.url(&Hosts::disney_bare), wait);
    bool const unavailable = !probe || probe->url.contains("preview") || probe->url.contains("unavailable");

    // Built as a mapping, so that write_json() escapes the token.
    Mapping const query{
        {"query",
         "mutation refreshToken($input: RefreshTokenInput!) { refreshToken(refreshToken: $input) "
         "{ activeSession { sessionId } } }"},
        {"variables", Mapping{{"input", Mapping{{"refreshToken", *refresh_token}}}}}};
    auto reply =
        post_to_disney(client, "/graph/v1/device/graphql", "application/json", write_json(query), wait);
    if (!reply) return no_connection;
    // A missing text reads as empty here, so past this test `reply->text` is sure to hold
    // something.
    if (!reply->is_success() || reply->text_or_empty().empty())
        return disney_region_from_main_page(client, fmt::format("Failed (GraphQL: {})", reply->status), wait);
    auto json = read_json(*reply->text);
    if (!json) return disney_region_from_main_page(client, "Failed (Invalid GraphQL Response)", wait);

    auto const session = with_sorted_keys(json.take());  // the search takes the first that it finds
    auto const country = find_member(session, "countryCode", Value::Kind::text);
    // No country in the session means "No", unless the main page names a region.
    if (country.is_null()) return disney_region_from_main_page(client, "No", wait);
    auto const code = country.text()->str();
    // Stands before the tests of `unavailable` and `inSupportedLocation`, so Japan is "Yes"
    // whatever they say.
    if (code == "JP") return {"Yes", region_label(code)};
    if (unavailable) return {"No"};
    auto const supported = find_member(session, "inSupportedLocation", Value::Kind::boolean);
    // A missing flag is kept apart from a false one: the first is a failure to tell, the second
    // means "Soon".
    if (supported.is_null()) return {fmt::format("Failed (Unknown region status for {})", code)};
    if (supported == true) return {"Yes", region_label(code)};
    return {"Soon", region_label(code) + "（即将上线）"};
}

Verdict check_prime_video(CheckClient& client, Wait const& wait) {
    auto reply = client.get(client.url(&Hosts::prime_video), wait);
    if (!reply) return no_connection;
    if (!reply->text) return {"Failed (Cannot Read Response)"};
    // The restriction is looked for first, so a page that also names a territory is still "No".
    if (reply->text->contains("isServiceRestricted")) return {"No (Service Not Available)"};
    // The marker takes in the opening quote of the value, so the text runs up to the closing one:
    // "currentTerritory":"GB" gives GB.
    if (auto territory = text_between(*reply->text, R"("currentTerritory":")", '"'))
        return {"Yes", region_label(*territory)};
    return {"Failed (PAGE ERROR)"};
}

Verdict check_youtube_premium(CheckClient& client, Wait const& wait) {
    auto reply = client.get(client.url(&Hosts::youtube, "/premium?hl=en"), wait);
    if (!reply || !reply->text) return {"Failed"};
    // Status and region are read independently, so a "No" can carry a region too. The reader gives
    // a bare code here, hence the extra step to a label.
    return {read_youtube_premium_verdict(reply->status, *reply->text),
            region_label_if_any(extract_youtube_country(*reply->text))};
}

}  // namespace tolmo::media_unlock
