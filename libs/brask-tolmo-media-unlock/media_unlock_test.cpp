/*
 * Runs the media checks against a local server that plays the HTTP proxy, so no real service is
 * asked. Each case maps addresses to canned answers, and common_origin sends every service to the
 * host "s". check_item turns the answers into a status and region, which are compared as one
 * string. Two further tests cover a service without an address, and the order and deadlines of
 * check_all under a clock that the test moves on.
 */
#include <map>

#include <gmock/gmock.h>

#include "brask-tolmo-media-unlock/runner.h"
#include "http/server.h"

namespace tolmo::media_unlock {
namespace {

using namespace std::chrono_literals;
using http::Answer;
using http::Incoming;

// By the address without "http://" and query.
using Replies = std::map<std::string, Answer>;

Answer ok(std::string body) { return {.body = std::move(body)}; }
Answer status(int code, std::string body = "") { return {.status = code, .body = std::move(body)}; }
// `to` is written like the keys of Replies, without the scheme, so a redirect can point at another
// entry of the same map.
Answer moved(std::string to) { return {.status = 302, .headers = {{"Location", "http://" + to}}}; }
// A redirect to a scheme that the HTTP client can't follow: the request ends without a final
// reply, and its 302 is not taken for one.
Answer const unreachable{.status = 302, .headers = {{"Location", "ftp://x/"}}};
// Announces chunks but sends none that parse, so the status arrives and the body can't be read.
Answer const broken{.headers = {{"Transfer-Encoding", "chunked"}}, .body = "not a chunk"};

Replies disney(Answer session, Replies others = {}) {
    // insert leaves keys that are already there, so a case can replace a step through `others`,
    // for example "s/token" with a 400.
    others.insert({{"s/devices", ok(R"({"assertion":"a"})")},
                   {"s/token", ok(R"({"refresh_token":"r"})")},
                   {"s/graph/v1/device/graphql", session}});
    return others;
}
// The numeric countryCode and the "ZZ" are decoys: the expected country is the one nested beside
// inSupportedLocation. `supported` is pasted in as raw JSON, so "null" is possible besides true
// and false.
Answer session(std::string const& country, std::string const& supported) {
    return ok(R"({"countryCode":1,"z":{"countryCode":"ZZ"},"a":[{"inSupportedLocation":)" + supported +
              R"(,"b":{"countryCode":")" + country + R"("}}]})");
}
// The first two titles give the statuses that decide the verdict; the third is asked for the
// region, which a redirect such as "s/gb-en/title/1" carries in its path.
Replies titles(int first, int second, Answer region = {}) {
    return {{"s/title/81280792", status(first)},
            {"s/title/70143836", status(second)},
            {"s/title/80018499", region}};
}

TEST(MediaChecks, GiveTheirVerdicts) {
    // Addresses that several cases share. Some serve more than one service, as all of them live on
    // host "s": `trace` answers for ChatGPT, Claude and TikTok.
    std::string const play = "s/pgc/player/web/playurl", trace = "s/cdn-cgi/trace",
                      fast = "s/netflix/speedtest/v2", compliance = "s/compliance/cookie_requirements",
                      selector = "s/api/content/v1/country-selector", device = "s/ajax/getdeviceid.php";
    struct Case {
        std::string name;
        Replies replies;
        std::string verdict;  // status|region
        // Cases have both tokens unless they end in {}, which shows what Netflix and Disney+ do
        // without them.
        Tokens tokens{"n", "d"};
    };
    // Neighbouring cases often differ in one detail that must turn the verdict. For Netflix, a 403
    // from the speed test is a ban if there is a token; without one the same reply is not used,
    // the titles answer 404, and the result is "Originals Only". For YouTube, "GL" wins over a
    // "countryCode" that comes earlier in the page, so "jp" and not "de" is the region.
    std::vector<Case> const cases{
        {"哔哩哔哩大陆", {{play, status(500, R"({"code":0})")}}, "Yes"},
        {"哔哩哔哩大陆", {{play, ok(R"({"code":-404})")}}, "Failed"},
        {"哔哩哔哩港澳台", {{play, ok(R"({"code":-10403})")}}, "No"},
        {"哔哩哔哩港澳台", {{play, ok("<html>")}}, "Failed"},
        {"ChatGPT Web", {{trace, ok("a=b\r\nloc=US\r\n")}}, "Yes|🇺🇸US"},
        {"ChatGPT Web", {{compliance, status(403, "UNSUPPORTED_COUNTRY")}}, "Unsupported Country/Region"},
        {"ChatGPT Web", {{trace, ok("loc=UK")}, {compliance, unreachable}}, "Failed|UK"},
        {"Claude", {{trace, ok("loc= cn")}}, "No|🇨🇳CN"},
        {"Claude", {{trace, ok("colo=x\nloc=TW\n")}}, "Yes|🇹🇼TW"},
        {"Claude", {{trace, ok("xloc=TW")}}, "Failed"},
        {"Gemini", {{"s/", ok(",2,1,200,\"HKG\"")}}, "No|🇭🇰HKG"},
        {"Gemini", {{"s/", ok(",2,1,200,\"USA")}}, "Yes|🇺🇸USA"},
        {"Gemini", {{"s/", ok(",2,1,200,\"US")}}, "Failed"},
        {"Muse AI", {{"s/", ok("")}}, "Yes"},
        {"Muse AI", {{"s/", status(451)}}, "No"},
        {"Muse AI", {{"s/", moved("auth.s/login")}}, "Risky"},
        {"Muse AI", {{"s/", ok("Sorry, something went wrong")}}, "Risky"},
        {"Muse AI", {{"s/", moved("s/")}}, "Failed (Network Connection)"},
        {"YouTube Premium", {{"s/premium", ok(R"(Ad-Free "countryCode":"de" "GL" : "jp")")}}, "Yes|🇯🇵JP"},
        {"YouTube Premium",
         {{"s/premium", status(404, "Premium is not available in your region<b id='country-code' x> de\n<")}},
         "No|🇩🇪DE"},
        {"YouTube Premium", {{"s/premium", ok(R"("GL":1,"GL":"US")")}}, "Failed"},
        {"Bahamut Anime",
         {{device, ok(R"({"deviceid":"1 2"})")},
          {"s/ajax/token.php", ok("animeSn")},
          {"s/", ok("data-geo=\"TW\"")}},
         "Yes|🇹🇼TW"},
        {"Bahamut Anime", {{device, ok(R"({"deviceid":"1"})")}, {"s/", ok("data-geo=\"TW\"")}}, "No"},
        {"Bahamut Anime", {{device, ok("{}")}}, "Failed"},
        {"Netflix", {{fast, ok(R"({"targets":[{"location":{"country":"SG"}}]})")}}, "Yes|🇸🇬SG"},
        {"Netflix", {{fast, status(403)}}, "No (IP Banned By Netflix)"},
        {"Netflix", {{fast, status(403)}}, "Originals Only", {}},
        {"Netflix", {{fast, ok(R"({"targets":[]})")}}, "Originals Only"},
        {"Netflix", {{"s/title/70143836", unreachable}}, "Failed"},
        {"Netflix", titles(200, 403), "No"},
        {"Netflix", titles(404, 500), "Failed (状态码: 404_500)"},
        {"Netflix", titles(404, 200), "Yes|🇺🇸us"},
        {"Netflix", titles(200, 404, moved("s/gb-en/title/1")), "Yes|🇬🇧gb"},
        {"Disney+", disney(session("US", "true")), "Yes|🇺🇸US"},
        {"Disney+", disney(session("US", "true")), "Failed", {}},
        {"Disney+", disney(session("US", "false")), "Soon|🇺🇸US（即将上线）"},
        {"Disney+", disney(session("US", "null")), "Failed (Unknown region status for US)"},
        {"Disney+", disney(session("US", "true"), {{"s/", moved("s/unavailable")}}), "No"},
        {"Disney+", disney(session("JP", "false"), {{"s/", moved("s/preview")}}), "Yes|🇯🇵JP"},
        {"Disney+", disney(status(500), {{"s/", ok(R"("region":"SG")")}}), "Yes|🇸🇬SG (from main page)"},
        {"Disney+", disney(status(500)), "Failed (GraphQL: 500)"},
        {"Disney+", disney(ok("<html>")), "Failed (Invalid GraphQL Response)"},
        {"Disney+", disney({}, {{"s/token", status(400, "forbidden-location")}}),
         "No (IP Banned By Disney+)"},
        {"Disney+", disney({}, {{"s/token", status(400)}}), "Failed (Cannot extract refresh token: 400)"},
        {"Disney+", {}, "Failed (Cannot extract assertion)"},
        {"Prime Video", {{"s/", ok(R"("currentTerritory":"FR")")}}, "Yes|🇫🇷FR"},
        {"Prime Video",
         {{"s/", ok(R"("currentTerritory":"FR" isServiceRestricted)")}},
         "No (Service Not Available)"},
        {"Prime Video", {{"s/", ok(R"("currentTerritory":"FR)")}}, "Failed (PAGE ERROR)"},
        {"Prime Video", {{"s/", broken}}, "Failed (Cannot Read Response)"},
        {"Spotify", {{selector, ok(R"("countryCode":"se")")}}, "Yes|🇸🇪SE"},
        {"Spotify",
         {{selector, moved("s/hk-en/")}, {"s/hk-en/", ok("Not available in your country")}},
         "No|🇭🇰HK"},
        {"TikTok", {{trace, ok(R"("region":"us-east")")}, {"s/", status(403)}}, "Yes|🇺🇸US"},
        {"TikTok", {{trace, ok("Access Denied")}, {"s/", ok(R"("region":"IN")")}}, "No|🇮🇳IN"},
        {"TikTok", {{"s/", ok(R"("region":"JP")")}}, "Yes|🇯🇵JP"},
    };
    for (auto const& [name, replies, verdict, tokens] : cases) {
        http::Server proxy(*http::Listener::tcp("127.0.0.1", 0), [&](Incoming const& request, Wait const&) {
            auto reply = replies.find(request.target.substr(0, request.target.find('?')).substr(7));
            // Addresses that a case doesn't list answer 404, so a case names only the replies that
            // matter to it.
            return reply == replies.end() ? status(404) : reply->second;
        });
        // A new client for each case, so cookies don't pass from one to the next.
        CheckClient client(proxy.port(), {.common_origin = "http://s"}, tokens);
        auto item = check_item(client, name, Wait()).take();
        // The bar is added only with a region: "Yes" alone means that there was none, "Yes|🇺🇸US"
        // that both were found.
        EXPECT_EQ(item.status + (item.region ? "|" + *item.region : ""), verdict) << name;
    }
}

TEST(MediaChecks, ASiteThatTheBuildDoesNotNameIsNotAsked) {
    // Default hosts leave the address of Muse AI empty, so the check returns before it sends
    // anything. A request through this port would end in a "Failed" status instead.
    CheckClient client(9, {}, {});
    EXPECT_EQ(check_item(client, "Muse AI", Wait())->status, "Pending");
}

TEST(MediaChecks, RunFourAtATimeAndFailAtTheirDeadline) {
    // Without tokens the last five run together: Disney+ sends no request, and Netflix two.
    std::atomic<int> requests = 0;
    http::Server proxy(*http::Listener::tcp("127.0.0.1", 0), [&](Incoming const&, Wait const& wait) {
        // Each count is reached when all checks of a round are waiting: four requests, four more,
        // then the last five. Moving the clock earlier would let some checks miss their deadline
        // before they had asked.
        if (auto count = ++requests; count == 4 || count == 8 || count == 13) Clock::pass(15s);
        // Outlasts every deadline, so no check gets an answer in time; `wait` can end the sleep
        // early.
        sleep_for(1h, wait);
        return Answer();
    });
    CheckClient client(proxy.port(), {.common_origin = "http://s"}, {});
    ThreadPool pool("test");
    std::vector<std::string> sent;
    // The callback records the order in which results are announced, to compare it with the
    // returned list.
    auto items = check_all(client, pool, [&](UnlockItem const& item) { sent.push_back(item.name); }, Wait());

    ASSERT_EQ(items.size(), 13);
    for (std::size_t place = 0; place < items.size(); ++place) {
        // at() throws if fewer items were announced than returned, so a missing callback can't go
        // unnoticed.
        EXPECT_EQ(items[place].name, sent.at(place));
        EXPECT_EQ(items[place].status, "Failed");
        EXPECT_TRUE(items[place].check_time);
    }
    // The first round holds the first four services, but which of them finishes first is left
    // open.
    EXPECT_THAT(std::span(sent).first(4),
                testing::UnorderedElementsAre("哔哩哔哩大陆", "哔哩哔哩港澳台", "ChatGPT Web", "Claude"));
}

}  // namespace
}  // namespace tolmo::media_unlock
