#include "updater/updater.h"

#include <gmock/gmock.h>

#include "base/base64.h"
#include "http/server.h"
#include "tests/support/log_capture.h"
#include "tests/support/publisher.h"
#include "updater/version.h"

namespace tolmo::updater {
namespace {

using namespace std::chrono_literals;
using http::Answer;
using http::Incoming;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::MatchesRegex;

TEST(Version, OnlyNewerOnesAreOffered) {
    // 2.10.0 beats 2.9.0 because numbers are compared as numbers, rc.10 beats rc.9 because the
    // longer number is greater, and rc.a beats rc.10 because words come after numbers. 2.6.0+abc
    // gives way to plain 2.6.0, but a pre-release build isn't replaced by the same pre-release
    // without build metadata.
    for (auto [current, remote, offered] : std::vector<std::tuple<char const*, char const*, bool>>{
             {"2.6.0", "2.6.1", true},
             {"2.9.0", "2.10.0", true},
             {"2.6.1", "2.6.0", false},
             {"2.6.0", "2.6.0", false},
             {"2.6.0+abc", "2.6.0", true},
             {"2.6.0-beta.1+abc", "2.6.0", true},
             {"2.6.0-beta.1+abc", "2.6.0-beta.1", false},
             {"2.6.0+abc", "2.6.0-rc.1", false},
             {"2.6.0-rc.9", "2.6.0-rc.10", true},
             {"2.6.0-rc.a", "2.6.0-rc.10", false},
             {"2.6.0-rc", "2.6.0-rc.1", true},
         })
        EXPECT_EQ(should_offer_update(parse_version(current).take(), parse_version(remote).take()), offered)
            << current << " to " << remote;
    // An empty part after a mark or between two dots is refused, as are a leading zero (06), more
    // or fewer than three numbers, and characters such as a slash.
    for (auto const* text :
         {"", "2.6", "2.6.0.1", "2.06.0", "2.6.0-", "2.6.0+", "2.6.0-a..b", "2.6.0-../x", "2.6.x"})
        EXPECT_FALSE(parse_version(text)) << text;
}

TEST(Updater, AcceptsOnlyWhatOurKeySignedForThatVersion) {
    Publisher publisher, stranger;
    Updater updater({.public_key = publisher.public_key()});
    auto const signature = publisher.sign("package", "2.6.1");
    EXPECT_TRUE(updater.verify({"2.6.1", "", signature}, "package"));

    // Swaps the version inside the signature for one of the same length and leaves the other bytes
    // alone. The version it names then agrees with the update, so the refusal has to come from the
    // check of the trusted comment.
    auto relabeled = from_base64(signature).take();
    relabeled.replace(relabeled.find("2.6.1"), 5, "9.9.9");
    for (auto const& [update, package, why] :
         std::vector<std::tuple<OfferedUpdate, std::string, std::string>>{
             {{"2.6.1", "", signature}, "packagf", "doesn't match the content"},
             {{"2.6.1", "", stranger.sign("package", "2.6.1")}, "package", "another key"},
             {{"9.9.9", "", signature}, "package", "not for version 9.9.9"},
             {{"9.9.9", "", to_base64(relabeled)}, "package", "trusted comment"},
             {{"2.6.1", "", ""}, "package", "malformed"},
         }) {
        auto verified = updater.verify(update, package);
        ASSERT_FALSE(verified) << why;
        EXPECT_THAT(verified.failure().full(), HasSubstr(why));
    }
}

TEST(Updater, ListsEachSourceOnce) {
    Updater updater({.release_host = "https://h/", .mirrors = {"https://a/", "https://b/"}});
    // A mirror's address is its prefix followed by the whole direct address, scheme included.
    std::string const direct = "https://h/p", first = "https://a/" + direct, second = "https://b/" + direct;
    EXPECT_THAT(updater.download_sources(direct), ElementsAre(direct, first, second));
    // Starting from a mirror's address puts that mirror first; the other mirror and the direct
    // address still follow, once each.
    EXPECT_THAT(updater.download_sources(second), ElementsAre(second, first, direct));
    // An address outside the release host has no mirrors, so it stays the only source.
    EXPECT_THAT(updater.download_sources("https://other/p"), ElementsAre("https://other/p"));
}

// Keeps a request waiting until its time is up.
Answer stall(Wait const& wait) {
    // The clock has to move before the sleep, which would otherwise hold the request open with no
    // time limit running out. 31s is just past the 30s that the download test finds in the log.
    Clock::pass(31s);
    sleep_for(1h, wait);
    return {};
}

TEST(Updater, TheFirstReadableManifestCounts) {
    http::Server server(
        *http::Listener::tcp("127.0.0.1", 0), [](Incoming const& request, Wait const& wait) -> Answer {
            if (request.target == "/silent") return stall(wait);
            if (request.target == "/html") return {.body = "<html>"};
            auto manifest =
                fmt::format(R"({{"version":"{}","url":"u","signature":"s"}})", request.target.substr(1));
            // This is still valid JSON, as spaces may follow the value, so only its size of more
            // than 1 MiB can rule it out.
            if (request.target == "/7.0.0") return {.body = manifest + std::string(1 << 20, ' ')};
            // The manifest of 8.0.0 is readable too, so its status 404 is what rules it out.
            return {.status = request.target == "/8.0.0" ? 404 : 200, .body = manifest};
        });
    auto check = [&](std::vector<std::string> endpoints) {
        for (auto& name : endpoints) name = fmt::format("http://127.0.0.1:{}/{}", server.port(), name);
        return Updater({.current_version = "2.6.0", .endpoints = endpoints}).check(Wait());
    };
    // 2.6.1 wins over the newer 2.6.2 because it comes first. The endpoints before it fail in
    // different ways: no answer, no JSON, too large, status 404, no valid version.
    EXPECT_EQ(
        check({"silent", "html", "7.0.0", "8.0.0", "no-version", "2.6.1", "2.6.2"}).take().value().version,
        "2.6.1");
    // 2.6.0 is readable and settles the check, though it isn't newer than the current version: the
    // check succeeds with nothing to offer.
    EXPECT_FALSE(check({"2.6.0", "2.6.1"}).take());
    // Without any readable manifest the check fails, which differs from finding no update.
    EXPECT_FALSE(check({"html"}));
}

TEST(Updater, GoesThroughAllSourcesTwice) {
    Publisher publisher;
    std::atomic<int> requests = 0;
    http::Server server(*http::Listener::tcp("127.0.0.1", 0),
                        [&](Incoming const&, Wait const& wait) -> Answer {
                            // Three sources make a round, so requests 1 to 3 stall, get status 404
                            // and deliver a forged package; request 4, the first of the second
                            // round, gets the right one. The counter is atomic because a stalled
                            // request can still be running when the next one arrives.
                            auto number = ++requests;
                            if (number == 1) return stall(wait);
                            if (number == 2) return {.status = 404, .body = "not here"};
                            return {.body = number == 3 ? "forged" : "package"};
                        });
    auto origin = fmt::format("http://127.0.0.1:{}/", server.port());
    Updater updater({.public_key = publisher.public_key(),
                     .release_host = origin,
                     .mirrors = {origin + "a/", origin + "b/"}});

    LogCapture log;
    std::vector<std::optional<std::uint64_t>> started;
    auto package = updater.download_update_package(
        {"2.6.1", origin + "p", publisher.sign("package", "2.6.1")},
        {.on_start = [&](auto length) { started.push_back(length); }}, Wait());
    ASSERT_TRUE(package) << package.failure().full();
    EXPECT_EQ(*package, "package");
    // 6 is the length of "forged" and 7 that of "package": the stalled request and the 404 never
    // got as far as on_start.
    EXPECT_THAT(started, ElementsAre(6, 7));
    EXPECT_THAT(log.lines(), Contains(HasSubstr("from " + origin + "p failed: only 0 bytes in 30s")));
}

TEST(Updater, SaysFirstThatAPackageWasRefusedEvenIfTheLastSourceIsOutOfReach) {
    Publisher publisher;
    http::Server server(*http::Listener::tcp("127.0.0.1", 0), [](Incoming const& request, Wait const&) {
        // The mirror's target is /a/ followed by the whole direct address, not /p, so it's the
        // mirror that answers with 404.
        return request.target == "/p" ? Answer{.body = "forged"} : Answer{.status = 404};
    });
    auto origin = fmt::format("http://127.0.0.1:{}/", server.port());
    Updater updater(
        {.public_key = publisher.public_key(), .release_host = origin, .mirrors = {origin + "a/"}});
    auto package = updater.download_update_package(
        {"2.6.1", origin + "p", publisher.sign("package", "2.6.1")}, {}, Wait());
    ASSERT_FALSE(package);
    // The pattern has to match the whole message, so the refusal must stand at its very start.
    EXPECT_THAT(package.failure().message(),
                MatchesRegex("the update was refused: .*doesn't match the content; .*404.*"));
}

}  // namespace
}  // namespace tolmo::updater
