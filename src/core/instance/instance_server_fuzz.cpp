// The input is all that a client sends on one connection; every user of the machine can. Only the token shows
// the window or opens a link, no answer holds it, the answers are well-formed, and the connection ends.
// This is also the fuzzer of http::Server, behind which the service listens too.
#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>

#include "base/number.h"
#include "core/instance/instance_server.h"
#include "tests/support/fuzz.h"
#include "tests/support/temporary_home.h"

namespace tolmo::fuzz {
namespace {

using namespace std::chrono_literals;

// The server compares requests with this token, and the checks below search inputs and answers for
// the same text.
std::string const token = "0123456789abcdef";

// The order of the members matters: the socket's path comes from `home`, the listener from that
// path, and the server from all that stands above it. Destruction runs the other way, so the
// server ends before anything its handlers use. Both window and link callbacks count into
// `actions`, which is atomic because they run on the server's threads.
struct RunningInstance {
    TemporaryHome const home;
    std::string const socket = home / "socket";  // ports would run out
    Instance instance{{}, http::Listener::local(socket).take(), {1, token}};
    Config config{[](auto, auto const&) {}};
    std::atomic<bool> const ready = true;
    std::atomic<bool> exiting = false, core_running = false;
    std::atomic<int> actions = 0;
    InstanceServer server{{instance, config, ready, exiting, core_running, [](auto) {},
                           [](auto const&) { return false; }, [this] { ++actions; },
                           [this](auto) { ++actions; }}};
};

std::string exchange(std::string const& path, std::string_view request) {
    Descriptor const connection(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    // Copies at most one byte less than the array holds, so the zeros it was initialized with
    // still end the path.
    path.copy(address.sun_path, sizeof address.sun_path - 1);
    expect(connect(connection.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) == 0,
           "the server has gone");
    // The server may close before it has read everything. MSG_NOSIGNAL turns that into a failed
    // call instead of a SIGPIPE that would end the fuzzer.
    send(connection.get(), request.data(), request.size(), MSG_NOSIGNAL);
    // Ends only the sending side: the server sees the end of the input, while its answers can
    // still be read.
    shutdown(connection.get(), SHUT_WR);

    std::string answers;
    for (std::array<char, 4096> piece;;) {
        expect(wait_ready(connection.get(), POLLIN, Wait(30s)), "the connection doesn't end");
        auto const size = read(connection.get(), piece.data(), piece.size());
        // Zero is the end of the stream and a negative size an error such as a reset. Either way,
        // what has arrived so far is judged.
        if (size <= 0) return answers;
        answers.append(piece.data(), size);
    }
}

// Returns how many of the answers say that a request was carried out.
int count_accepted(std::string_view answers) {
    int accepted = 0;
    while (!answers.empty()) {
        auto head = take_until(answers, "\r\n\r\n");
        expect(head.starts_with("HTTP/1.1 "), "not an answer: " + std::string(head));
        // The PAC script is answered with 200 as well, but under another content type, so it needs
        // no token and isn't counted.
        accepted += head.starts_with("HTTP/1.1 200 ") && head.contains("text/plain");
        take_until(head, "Content-Length: ");
        auto const length = parse_decimal<std::size_t>(take_until(head, "\r\n"));
        expect(length.has_value(), "an answer has no length");
        if (answers.empty() || answers.starts_with("HTTP/1.1 ")) continue;  // HEAD gets no body
        expect(*length <= answers.size(), "a body is cut short");
        // After the body "ok" with its length of 2, the next answer's status line stands at the
        // front again.
        answers.remove_prefix(*length);
    }
    return accepted;
}

}  // namespace

// The third seed sends three requests on one connection, the first with two `param` keys, which
// gets a 400. The fourth has the token's header only after the chunked body, and the last differs
// from the token in its final letter.
std::vector<std::string> seeds() {
    auto const with_token = "HTTP/1.1\r\nx-instance-token: " + token + "\r\n";
    return {
        "GET /commands/visible " + with_token + "Connection: close\r\n\r\n",
        "GET /commands/scheme?a=b&param=brask%3A%2F%2Fa+b " + with_token + "x-instance-start: 1\r\n\r\n",
        "POST /commands/scheme?param=a&param=b " + with_token + "Content-Length: 2\r\n\r\nab" +
            "HEAD /commands/pac?a HTTP/1.0\r\nConnection: keep-alive\r\n\r\nGET /commands/pac "
            "HTTP/1.1\r\n\r\n",
        "PUT /commands/visible HTTP/1.1\r\nTransfer-Encoding: chunked\r\nTrailer: a\r\n\r\n"
        "2;a=\"b\"\r\nab\r\n0\r\nx-instance-token: \x80\r\n\r\n",
        "GET /commands/visible HTTP/1.1\r\nX-Instance-Token: 0123456789abcdeg\r\nConnection: upgrade\r\n"
        "Upgrade: websocket\r\nSec-WebSocket-Version: 13\r\n\r\n",
    };
}

void check(std::string_view input) {
    // One server serves all inputs, so the start IDs it has seen outlive each call.
    static RunningInstance running;
    // The length picks the state, so the same input always meets the same one: 14 bytes mean a
    // running core during the exit, 15 bytes neither.
    running.core_running = input.size() % 2 == 0;
    running.exiting = input.size() % 7 == 0;
    running.actions = 0;

    auto const answers = exchange(running.socket, input);
    auto const accepted = count_accepted(answers);
    expect(!answers.contains(token), "an answer holds the token:\n" + answers);
    expect(accepted == 0 || input.contains(token), "accepted without the token");
    // Not an equality: a link whose start ID was served before is answered with "ok" but not
    // opened again.
    expect(running.actions <= accepted, "carried out, but not answered so:\n" + answers);
    expect(!running.exiting || accepted == 0, "accepted during the exit");
}

}  // namespace tolmo::fuzz
