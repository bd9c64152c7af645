/*
 * Drives a ServiceClient mostly against a service scripted in the same process, and compares what
 * reaches the socket and what comes back as text. A test sets the answer for a target, calls the
 * client, then reads the recorded targets or requests. The handshake `/magic` is recorded like the
 * others, so the lists also show when the client made a new one. Time-outs are provoked by moving
 * the clock forward.
 */
#include "brask-tolmo-service-ipc/client.h"

#include <gmock/gmock.h>

#include "tests/support/own_machine.h"
#include "tests/support/scripted_service.h"

namespace tolmo {
namespace {

using namespace std::chrono_literals;
using namespace testing;

// A script that wants a time-out has to push the clock past these 20 s. Failed connections can be
// repeated for 200 pauses of 50 ms, 10 s in all.
IpcConfig const patient{.default_timeout = 20s, .max_retries = 200, .retry_delay = 50ms};
ServiceCredentials const credentials{{{"S-1-22-1-7"}}, "/home/me/data", "00ff"};
constexpr char version_reply[] =
    R"({"code":0,"message":"","data":{"build_version":"2.8.2","protocol":[2,6],"min_client_revision":5}})";

// Uses the array form of a reply, where code, message and data go by position. Doubled braces are
// literal ones to fmt: (2, 5, 6, false) gives `"protocol":["1",[2,5],6]` and `"core_busy":false`.
std::string installation_reply(int epoch, int revision, int minimum, bool busy) {
    return fmt::format(
        R"([0,"",{{"service_sha256":"","protocol":["1",[{},{}],{}],"cores":[],"core_busy":{}}}])", epoch,
        revision, minimum, busy);
}

std::string text_of(auto const& result) { return result ? "ok" : result.failure().full(); }

std::vector<std::string> own_headers(http::Incoming const& request) {
    std::vector<std::string> lines;
    for (auto const& [name, value] : request.headers)
        if (name.starts_with("X-") || name == "Content-Type")
            lines.push_back(value == magic_phrase ? name : name + ": " + value);
    return lines;
}

TEST(ServiceClient, WritesRequestsWithSortedKeysAndTheHeadersOfTheirRoute) {
    NEEDS_OWN_MACHINE;
    ScriptedService service;
    ServiceClient client(patient);
    SessionCredential const session{7, "abc"};
    (void)client.send(routes::status, credentials, nullptr, {}, Wait());
    (void)client.send(routes::system_proxy, credentials, &session, proxy_request::Global{"h", 1, "b"},
                      Wait());
    (void)client.inspect_service_installation({{"core", {}}}, false, Wait());
    (void)client.get_service_version(Wait());

    ASSERT_THAT(service.targets(),
                ElementsAre("/magic", "/status", "/system-proxy", "/installation", "/version"));
    // Index 0 is the handshake that went out before the first request; the four calls follow at 1
    // to 4.
    auto const sent = service.requests();
    // Keys are written in alphabetical order, so the credentials open both bodies and a session
    // comes after the payload. Without a session its key is left out, whereas an empty payload is
    // written as null.
    std::string const who =
        R"({"credentials":{"app_data_dir":"/home/me/data","identity":{"Windows":{"sid":"S-1-22-1-7"}},"token":"00ff"},)";
    EXPECT_EQ(sent[1].method, "GET");
    EXPECT_EQ(sent[1].body, who + R"("payload":null})");
    EXPECT_EQ(sent[2].body, who + R"("payload":{"bypass":"b","host":"h","mode":"global","port":1},)"
                                  R"("session":{"generation":7,"token":"abc"}})");
    EXPECT_EQ(sent[3].body, R"([{"name":"core","sha256":null}])");

    auto const protocol = "X-Brask-Tolmo-Service-Protocol: 2.6", json = "Content-Type: application/json";
    EXPECT_THAT(own_headers(sent[0]), ElementsAre("X-IPC-Magic"));
    EXPECT_THAT(own_headers(sent[1]), ElementsAre(protocol, json));
    EXPECT_THAT(own_headers(sent[3]), ElementsAre(protocol, "X-IPC-Magic", "X-Service-Digest: false", json));
    EXPECT_THAT(own_headers(sent[4]), ElementsAre("X-IPC-Magic"));
}

TEST(ServiceClient, SendsNoByteToAForeignProcess) {
    NEEDS_OWN_MACHINE;
    ScriptedService service;
    // The test takes over the socket's path, so the client reaches a listener that isn't the
    // registered service.
    remove(service_socket());
    auto const foreign = http::Listener::local(service_socket()).take();

    EXPECT_EQ(text_of(ServiceClient(patient).get_service_version(Wait())),
              "Failed to connect to IPC server: Windows named-pipe server does not match the registered "
              "LocalSystem service process");
    char byte;
    // The connection was made, so it can be accepted. A result of 0 means that it was closed with
    // nothing sent; a single byte would give 1.
    EXPECT_EQ(read(foreign.accept(Wait(5min)).take().get(), &byte, 1), 0);
}

TEST(ServiceClient, ShakesHandsOnceUntilARequestFailsInTransport) {
    NEEDS_OWN_MACHINE;
    ScriptedService service;
    // Holding the handshake for 100 ms lets the second thread arrive while the first one's is
    // under way; it has to share that one.
    service.script("/magic", [](auto&, Wait const& wait) { return sleep_for(100ms, wait), ""; });
    service.answer("/version", version_reply);
    service.script("/status",
                   [](auto&, Wait const& wait) { return Clock::pass(21s), sleep_for(1h, wait), ""; });
    ServiceClient client(patient);
    {
        // Both threads are joined at the end of this block, so `/status` is asked after both
        // versions.
        auto ask = [&] { EXPECT_EQ(text_of(client.get_service_version(Wait())), "ok"); };
        std::jthread first(ask), second(ask);
    }
    EXPECT_EQ(text_of(client.send(routes::status, credentials, nullptr, {}, Wait())),
              "the operation timed out");
    // The time-out has set `connected_` back to 0, so this call shakes hands again before it asks.
    EXPECT_EQ(text_of(client.get_service_version(Wait())), "ok");
    EXPECT_THAT(service.targets(),
                ElementsAre("/magic", "/version", "/version", "/status", "/magic", "/version"));
}

TEST(ServiceClient, AsksASlowServiceAgainButRepeatsNoOrder) {
    NEEDS_OWN_MACHINE;
    ScriptedService service;
    auto const slow_until = [&](std::string const& target, int last, std::string const& reply) {
        // The counter sits behind a pointer because the lambda's own captures are const and its
        // copies must go on with one count. With `last` 5, four requests run into their time-out
        // and the fifth is answered.
        service.script(target, [=, asked = std::make_shared<int>()](auto&, Wait const& wait) {
            if (++*asked < last) Clock::pass(31s), sleep_for(1h, wait);
            return reply;
        });
    };
    // One attempt and four repeats make five, so the fifth answer is the last that can still help.
    // `/version` times out once and is repeated without a new handshake.
    slow_until("/magic", 5, "");
    slow_until("/version", 2, version_reply);
    ServiceClient client(patient);
    EXPECT_EQ(text_of(client.get_service_version(Wait())), "ok");
    EXPECT_THAT(service.targets(),
                ElementsAre("/magic", "/magic", "/magic", "/magic", "/magic", "/version", "/version"));

    service.forget_requests();
    // An order carries credentials, so it is sent once. The next call needs a new handshake, tries
    // it five times in vain and never gets to `/version`.
    slow_until("/brask/stop", 9, "");
    EXPECT_EQ(text_of(client.send(routes::stop, credentials, nullptr, {}, Wait())),
              "the operation timed out");
    slow_until("/magic", 9, "");
    EXPECT_FALSE(client.get_service_version(Wait()));
    EXPECT_THAT(service.targets(),
                ElementsAre("/brask/stop", "/magic", "/magic", "/magic", "/magic", "/magic"));
}

TEST(ServiceClient, WaitsOnlyForAServiceThatIsAboutToStart) {
    NEEDS_OWN_MACHINE;
    ServiceFolders const folders;
    // With a pause of 1 h, a client that chose to retry would use up its Wait and report a
    // time-out. A connection failure as the result therefore shows that it gave up at once.
    ServiceClient client({.default_timeout = 20s, .max_retries = 1, .retry_delay = 1h});
    EXPECT_THAT(text_of(client.get_service_version(Wait(5min))),
                StartsWith("Failed to connect to IPC server: "));
    folders.register_service();
    EXPECT_THAT(text_of(client.get_service_version(Wait(5min))),
                StartsWith("Failed to connect to IPC server: "));
    // Now the client is to retry, and the 200 ms run out during its pause.
    auto const starting = start_silent_service();
    EXPECT_EQ(text_of(client.get_service_version(Wait(200ms))), "the operation timed out");
}

TEST(ServiceClient, NamesWhatIsWrongWithAReply) {
    NEEDS_OWN_MACHINE;
    ScriptedService service;
    ServiceClient client(patient);
    auto check = [&](auto const& route, std::string body, std::string_view expected) {
        service.answer(std::string(route.path), body);
        EXPECT_THAT(text_of(client.send(route, credentials, nullptr, {}, Wait())), StartsWith(expected))
            << body;
    };
    // Unknown keys are skipped, repeated ones refused. The code has to fit 16 bits: 65535 passes,
    // and gives "ok" because `send` leaves judging it to the caller, but 65536 doesn't.
    std::pair<char const*, char const*> const envelopes[] = {
        {R"([0,"",null] )", "ok"},
        {R"({"data":null,"message":"","more":[1],"code":65535})", "ok"},
        {" ", "EOF while parsing a value at line 1"},
        {R"({"code":0})", "missing field `message` at line 1 column 10"},
        {R"({"code":0,"code":0})", "duplicate field `code` at line 1"},
        {R"({"code":65536})", "invalid value: integer `65536`, expected u16 at line 1"},
        {R"({"code":"0"})", R"(invalid type: string "0", expected u16 at line 1)"},
        {R"({"code":0,"message":null})", "invalid type: null, expected a string at line 1"},
        {R"({"code":0,"message":"","data":{}})", "invalid type: map, expected unit at line 1"},
        {R"({"code":0,"message":""}x)", "trailing characters at line 1"},
        {R"([0])", "invalid length 1, expected struct Response with 3 elements at line 1"},
        {"7", "invalid type: integer `7`, expected struct Response at line 1"},
    };
    for (auto [body, expected] : envelopes) check(routes::stop, body, expected);

    // `outcome` picks the variant and with it the keys that are required. `reason` is a tagged
    // object too, so a bare string is refused.
    std::pair<char const*, char const*> const outcomes[] = {
        {R"({"config_path":"/a","outcome":"staged"})", "ok"},
        {R"({"outcome":"restart_required","reason":{"reason":"core_restarted"}})", "ok"},
        {R"({"outcome":"staged"})", "missing field `config_path`"},
        {R"({"outcome":"partly"})", "unknown variant `partly`, expected `staged` or `restart_required`"},
        {R"({"outcome":"restart_required","reason":"core_restarted"})",
         R"(invalid type: string "core_restarted", expected internally tagged enum StageRejection)"},
    };
    for (auto [data, expected] : outcomes)
        check(routes::stage_runtime, fmt::format(R"([0,"",{}])", data), expected);

    // Unlike `send`, this call judges the reply: a code other than 0 is a failure, and so is a
    // success without data.
    service.answer("/installation", R"({"code":3,"message":"busy"})");
    EXPECT_EQ(text_of(client.inspect_service_installation({}, false, Wait())),
              "installation inspection rejected: busy (3)");
    service.answer("/installation", R"({"code":0,"message":""})");
    EXPECT_EQ(text_of(client.inspect_service_installation({}, false, Wait())),
              "service omitted installation status");
}

TEST(ServiceClient, AllowsASidecarBesideAnIdleServiceOnly) {
    NEEDS_OWN_MACHINE;
    ServiceClient client(patient);
    EXPECT_EQ(text_of(client.check_sidecar_handoff_allowed(Wait())), "ok");

    ScriptedService service;
    auto const upgrade = "service upgrade is required before Sidecar handoff";
    // The client speaks 2.6. Revision 5 is still accepted and 4 isn't; a minimum of 6 is just met
    // and 7 isn't; another epoch is refused whatever its numbers. An unreadable reply counts as a
    // running service, not as an idle one.
    std::pair<std::string, char const*> const cases[] = {
        {installation_reply(2, 5, 6, false), "ok"},
        {installation_reply(2, 4, 6, false), upgrade},
        {installation_reply(2, 5, 7, false), upgrade},
        {installation_reply(3, 9, 1, false), upgrade},
        {installation_reply(2, 6, 5, true), "the service has an active or recovering core session"},
        {"nonsense", "service is Running; Sidecar fallback requires a stopped service"},
    };
    for (auto const& [reply, expected] : cases) {
        service.answer("/installation", reply);
        EXPECT_EQ(text_of(client.check_sidecar_handoff_allowed(Wait())), expected) << reply;
    }
}

}  // namespace
}  // namespace tolmo
