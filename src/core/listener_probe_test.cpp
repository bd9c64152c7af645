/*
 * Tests the probe against real sockets on this machine, with fixed ports such as 7897 that must be
 * free when the tests run. A test occupies a port by holding a descriptor, probes, and compares
 * the outcome as JSON, so the written form is checked along with the decision. Errors that depend
 * on the machine or the user are produced with a seccomp filter in a thread of its own, and the
 * results are mostly compared after that thread has ended.
 */
#include "core/listener_probe.h"

#include <thread>

#include <gmock/gmock.h>
#include <seccomp.h>

#include "data/yaml.h"
#include "http/connect.h"
#include "platform/child.h"

namespace tolmo {
namespace {

using enum ListenerTransport;
using testing::HasSubstr;

constexpr std::string_view available = R"({"status":"available"})";

// Only for text that reads as a mapping; nothing else can be returned from here.
Mapping config(std::string_view yaml) { return *read_yaml(yaml)->mapping(); }

std::string conflict(int port, std::string_view transport = "tcp") {
    return fmt::format(R"({{"status":"conflict","port":{},"transport":"{}"}})", port, transport);
}

// Goes through the JSON writer so that quotes within a message, as in an invalid port "70000", are
// escaped like in the real outcome.
std::string invalid(std::string message) {
    return write_json(ListenerProbeOutcome(probe_outcome::Invalid{std::move(message)}));
}

class ListenerTest : public testing::Test {
protected:
    // The port is taken only as long as the returned descriptor lives, so callers must keep it in
    // a variable.
    Descriptor listen_at(std::string_view address, ListenerTransport transport = Tcp) {
        return try_listen(*SocketAddress::parse(address), transport).take();
    }
    // TCP comes first by default, so a port taken for both transports is reported as "tcp".
    std::string typed(std::string address, std::vector<ListenerTransport> transports = {Tcp, Udp}) {
        return write_json(probe_listener_address({std::move(address), std::move(transports)}, wait));
    }
    std::string changed(std::optional<Mapping> const& current, std::string_view candidate) {
        return write_json(probe_listener_change(current, config(candidate), wait));
    }

    Wait wait;
};

TEST_F(ListenerTest, ListensWhereTheConfigurationSays) {
    struct Case {
        std::string_view yaml, scope;
    };
    // The first two rows stay on loopback because "allow-lan" is missing or is quoted text instead
    // of a boolean; their bind addresses have no effect, not even the malformed "abc".
    for (auto [yaml, expected] : std::initializer_list<Case>{
             {"{bind-address: '::', ipv6: true}", "127.0.0.1 "},
             {"{allow-lan: 'true', bind-address: abc}", "127.0.0.1 "},
             {"{allow-lan: true}", "0.0.0.0 :: "},
             {"{allow-lan: true, ipv6: false, bind-address: 5}", "0.0.0.0 "},
             {"{allow-lan: true, bind-address: ' LocalHost '}", "127.0.0.1 "},
             {"{allow-lan: true, bind-address: '[::1]'}", "::1 "},
             {"{allow-lan: true, bind-address: 0.0.0.0}", "0.0.0.0 "},
         }) {
        // Each address is followed by a space, hence the space at the end of the expected texts.
        std::string scope;
        for (auto const& ip : derive_listener_scope(config(yaml)).take()) scope += ip.text() + " ";
        EXPECT_EQ(scope, expected) << yaml;
    }
    EXPECT_EQ(derive_listener_scope(config("{allow-lan: true, bind-address: abc}")).failure().full(),
              "invalid bind-address \"abc\": invalid IP address syntax");
}

TEST_F(ListenerTest, ReportsATakenPort) {
    struct Case {
        std::string_view taken, probed;
        bool is_conflict;
    };
    // The last row holds because try_listen opens :: for IPv6 alone, which leaves the IPv4 port
    // free.
    for (auto [taken, probed, is_conflict] : std::initializer_list<Case>{{"127.0.0.1", "127.0.0.1", true},
                                                                         {"0.0.0.0", "127.0.0.1", true},
                                                                         {"127.0.0.1", "0.0.0.0", true},
                                                                         {"127.0.0.2", "127.0.0.1", false},
                                                                         {"[::]", "[::1]", true},
                                                                         {"[::]", "127.0.0.1", false}})
        for (auto transport : {Tcp, Udp}) {
            // Lives for one round, so the next one can take port 7897 again.
            auto holder = listen_at(fmt::format("{}:7897", taken), transport);
            EXPECT_EQ(typed(fmt::format("{}:7897", probed)),
                      is_conflict ? conflict(7897, text_of(transport)) : available)
                << taken << " " << probed;
        }
}

// Many servers take all addresses of both versions with one socket.
TEST_F(ListenerTest, ReportsAPortThatIsTakenForAllVersions) {
    // A plain socket instead of listen_at, since this one has to take IPv4 connections too. The
    // zeroed address below is ::.
    Descriptor other(socket(AF_INET6, SOCK_STREAM, 0));
    sockaddr_in6 everywhere{};
    everywhere.sin6_family = AF_INET6;
    everywhere.sin6_port = htons(7897);
    int const yes = 1;  // an earlier test may have left the port just now
    setsockopt(other.get(), SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
    ASSERT_EQ(bind(other.get(), reinterpret_cast<sockaddr*>(&everywhere), sizeof everywhere), 0);
    // Needed for the conflict: the probe tries to connect when a TCP address is in use, and a
    // socket that is bound but doesn't listen would refuse and pass for free.
    ASSERT_EQ(listen(other.get(), 1), 0);
    EXPECT_EQ(typed("127.0.0.1:7897"), conflict(7897));
    // The core is one of them, also with its "ipv6" off.
    EXPECT_EQ(changed(config("{allow-lan: true, mixed-port: 7897, ipv6: false}"),
                      "{allow-lan: true, mixed-port: 7897, ipv6: true}"),
              available);
}

TEST_F(ListenerTest, NeedsNoIpv6) {
    auto const scope = derive_listener_scope(config("{allow-lan: true}")).take();
    std::string outcome;
    std::thread([&] {  // the filter is for this thread alone
        auto* filter = seccomp_init(SCMP_ACT_ALLOW);
        // Fails only those socket calls whose first argument is AF_INET6. The IPv4 endpoints are
        // still really tried.
        seccomp_rule_add(filter, SCMP_ACT_ERRNO(EAFNOSUPPORT), SCMP_SYS(socket), 1,
                         SCMP_A0(SCMP_CMP_EQ, AF_INET6));
        EXPECT_EQ(seccomp_load(filter), 0);
        seccomp_release(filter);
        outcome = write_json(probe_mixed_port(scope, 7897, wait));
    })
        .join();
    EXPECT_EQ(outcome, available);
}

// A port below 1024 is neither taken nor free for an ordinary user. The core may still have it, if it runs as root.
TEST_F(ListenerTest, TellsWhyAPortMayNotBeOpened) {
    auto const candidate = config("{socks-port: 7898}");
    // Filled in the filtered thread and compared after it has ended.
    std::string typed_by_user, changed_by_user, under_service;
    std::thread([&] {
        auto* filter = seccomp_init(SCMP_ACT_ALLOW);
        // Refuses each bind whatever the port, so the result doesn't depend on the user who runs
        // the test, and 7898 can play a port that is forbidden.
        seccomp_rule_add(filter, SCMP_ACT_ERRNO(EACCES), SCMP_SYS(bind), 0);
        EXPECT_EQ(seccomp_load(filter), 0);
        seccomp_release(filter);
        typed_by_user = typed("127.0.0.1:80");
        changed_by_user = write_json(probe_listener_change({}, candidate, wait));
        // For root, the refused TCP bind leads to a connection attempt, which finds nobody on
        // 7898, and the refused UDP bind is passed over. Together they make the port available.
        under_service = write_json(probe_listener_change({}, candidate, wait, /*core_is_root=*/true));
    }).join();
    EXPECT_EQ(typed_by_user,
              invalid("listener cannot listen on 127.0.0.1:80 over TCP: Permission denied (os error 13)"));
    EXPECT_THAT(changed_by_user, HasSubstr("Permission denied"));
    EXPECT_EQ(under_service, available);
}

TEST_F(ListenerTest, TakesAPortThatWasJustLeft) {
    {
        auto server = listen_at("127.0.0.1:7897");
        // Stays open to the end of the block, so that the accepted end is the one that closes
        // first.
        auto client = http::connect("127.0.0.1:7897", "", wait).take();
        Descriptor accepted(accept(server.get(), nullptr, nullptr));
        accepted.close();  // the end that closes first keeps the port occupied for a while
    }
    // Makes sure nobody listens any more, which is what the probe relies on if the bind fails.
    EXPECT_TRUE(refuses_connections(*SocketAddress::parse("127.0.0.1:7897"), wait));
    EXPECT_EQ(typed("localhost:7897"), available);
}

TEST_F(ListenerTest, LeavesNoPortToAChildThatIsJustStarting) {
    // Starts one program after another during the loop below. Its destructor asks it to stop and
    // joins it.
    std::jthread const starts([&](std::stop_token const& stop) {
        while (!stop.stop_requested()) ASSERT_TRUE(run_program({.path = "true"}, wait));
    });
    // Each round uses a fresh port, and many rounds are needed to meet a child at the wrong
    // moment.
    for (int port = 20000; port < 25000; ++port) {
        auto const address = fmt::format("127.0.0.1:{}", port);
        ASSERT_EQ(typed(address), available);
        // Opens the port right after the probe, as the core would. This fails if a child has
        // inherited the probing socket.
        ASSERT_TRUE(try_listen(*SocketAddress::parse(address), Tcp)) << address;
    }
}

TEST_F(ListenerTest, ReadsWhatPeopleType) {
    EXPECT_EQ(typed("localhost"), R"({"status":"invalid","message":"listener address must include a port"})");
    EXPECT_EQ(typed("127.0.0.1:0"), invalid("listener port must be between 1 and 65535"));
    EXPECT_EQ(typed("localhost:70000"), invalid("invalid listener port \"70000\""));
    // The host is checked before the transports: the list is empty here as well, but the message
    // is about the host.
    EXPECT_EQ(typed("[*]:1", {}), invalid("invalid listener host \"*\""));
    // Capital letters and a plus sign are accepted, so only the empty list is left to complain
    // about.
    EXPECT_EQ(typed("LOCALHOST:+7897", {}), invalid("listener transport list cannot be empty"));
    // The spaces are trimmed, and the repeated UDP is tried once; twice, it would conflict with
    // itself.
    EXPECT_EQ(typed(" [::1]:7897 ", {Udp, Udp}), available);
    // An address from the range reserved for documentation, which no interface here should have.
    EXPECT_EQ(typed("192.0.2.1:7897"), invalid("listener cannot listen on 192.0.2.1:7897 over TCP: "
                                               "Cannot assign requested address (os error 99)"));
}

TEST_F(ListenerTest, TriesOnlyWhatAChangeAdds) {
    // Plays the running core, which holds its mixed port for TCP.
    auto core = listen_at("127.0.0.1:7897");
    auto current = config("{mixed-port: 7897}");
    // '+7897' is the same port as before and is left out, 7898 is tried, and "redir-port" isn't
    // looked at.
    EXPECT_EQ(changed(current, "{mixed-port: '+7897', socks-port: 7898, redir-port: x}"), available);
    // The same port without a running core belongs to somebody else.
    EXPECT_EQ(changed({}, "{mixed-port: 7897}"), conflict(7897));
    // The candidate clashes with itself; no socket is needed to see that.
    EXPECT_EQ(changed(current, "{socks-port: 7899, port: 7899}"), conflict(7899));
    EXPECT_EQ(changed(current, "{mixed-port: 7897, listeners: [{port: 7897}]}"), conflict(7897));
    EXPECT_EQ(
        changed(current, "{mixed-port: 7897, listeners: [{port: 7897, listen: 127.0.0.2}, {port: 1-9}]}"),
        available);
    EXPECT_EQ(changed(current, "{mixed-port: 7898, allow-lan: true}"), available);
    auto const other = listen_at("127.0.0.1:9097");
    EXPECT_EQ(changed(current, "{external-controller: '127.0.0.1:9097'}"), conflict(9097));
    // An empty controller address can't be parsed, so there is nothing to try.
    EXPECT_EQ(changed(current, "{external-controller: ''}"), available);
    // A key that is present with null or empty text fails too; only a missing key means no
    // listener.
    for (auto port : {"-1", "0", "70000", "7890.5", "true", "null", "''"})
        EXPECT_EQ(changed(current, fmt::format("{{port: {}}}", port)),
                  invalid("candidate proxy listener configuration is invalid: "
                          "port must be an integer between 1 and 65535"));
    EXPECT_EQ(changed(config("{allow-lan: true, bind-address: x, port: 7901}"), "{port: 7901}"), available)
        << "what the core couldn't open";

    // This probe doesn't know what the core holds, so 7897 is a conflict here, though a change
    // that keeps it is fine.
    auto scope = derive_listener_scope(current).take();
    EXPECT_EQ(write_json(probe_mixed_port(scope, 7897, wait)), conflict(7897));
    EXPECT_EQ(write_json(probe_mixed_port(scope, 7900, wait)), available);
}

}  // namespace
}  // namespace tolmo
