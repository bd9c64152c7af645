/*
 * Makes the function that feeds one WebSocket until its client leaves or the wait ends. feed()
 * chooses it by path: three paths send a frame each second, and "/logs" sends lines as they come.
 * Each run has its own Client, whose stays_until() is both the pause between frames and the watch
 * for a hang-up. The functions refer to parts of the Core, which must outlive them.
 */
#include "standins/core/feeds.h"

#include <array>
#include <stop_token>

#include <poll.h>
#include <sys/socket.h>

#include "data/json.h"
#include "standins/core/plan.h"
#include "standins/core/wire.h"

namespace tolmo::standin {

using namespace std::chrono_literals;

namespace {
// The real core never reads from a feed, so a close frame gets no answer. This reads past the WebSocket,
// only to tell the journal how the client left.
class Client {
public:
    Client(http::WebSocket& socket, std::string path) : socket_(socket), path_(std::move(path)) {}

    // A failure shows in stays_until().
    void send(std::string_view json, Wait const& wait) { (void)socket_.send(on_the_wire(json), wait); }

    // False if the client hangs up before the wait ends.
    bool stays_until(Wait const& wait) {
        while (wait_ready(socket_.descriptor(), POLLIN, wait)) {
            std::array<char, 256> piece;
            auto size = recv(socket_.descriptor(), piece.data(), piece.size(), MSG_DONTWAIT);
            if (size < 0 && errno == EAGAIN) continue;
            if (size <= 0) {
                note_end();
                return false;
            }
            // A close frame has at most 131 bytes (2, a mask of 4, a payload of 125), so a piece
            // that fills the array is dropped.
            if (received_.size() < piece.size()) received_.append(piece.data(), size);
        }
        return true;
    }

private:
    // A client's close frame is 0x88, its length, a mask of four bytes, then code and reason under the mask.
    void note_end() const {
        Mapping details{{"target", path_}};
        if (received_.size() >= 8 && received_[0] == '\x88') {
            // The low seven bits are the length: after 0x82, two bytes follow the mask, and 0x03
            // 0xE8 unmasked give code 1000.
            auto payload = received_.substr(6, received_[1] & 0x7f);
            for (std::size_t i = 0; i < payload.size(); ++i) payload[i] ^= received_[2 + i % 4];
            // An empty payload becomes two zeros, since the code is read from both; it is then
            // noted as 0.
            payload.resize(std::max<std::size_t>(payload.size(), 2));
            details.set("close",
                        static_cast<unsigned char>(payload[0]) << 8 | static_cast<unsigned char>(payload[1]));
            details.set("reason", payload.substr(2));
        }
        note("feed-end", details);
    }

    http::WebSocket& socket_;
    std::string const path_;
    std::string received_;
};

void follow_log(Output const& output, std::uint64_t position, Level level, Client client, Wait const& wait) {
    while (!wait.ended()) {
        // Asked for before the lines are taken, so that a line that comes after the last take
        // still ends the pause below.
        auto next_line = output.next_line();
        while (auto line = output.take(position, level))
            client.send(write_json(Mapping{{"type", name_of(line->level)}, {"payload", line->message}}),
                        wait);
        Wait news(*next_line);
        // Passes a stop of `wait` on to the pause, which otherwise knows only of new lines; the
        // loop's condition then ends the feed.
        std::stop_callback stop(wait.token(), [&] { news.stop(); });
        if (!client.stays_until(news)) return;
    }
}
}  // namespace

std::function<void(http::WebSocket&, Wait const&)> feed(Core& core, std::string const& path,
                                                        std::string const& level) {
    auto each_second = [path](Duration first_after, std::function<std::string()> frame) {
        return [=](http::WebSocket& socket, Wait const& wait) {
            Client client(socket, path);
            // Each time is counted from the one before, not from now, so slow frames cause no
            // drift. stays_until() is also true when `wait` ends, hence the second test.
            for (auto next = Clock::now() + first_after;
                 client.stays_until(Wait(wait, next)) && !wait.ended(); next += 1s)
                client.send(frame(), wait);
        };
    };
    auto& connections = core.connections();
    if (path == "/connections") return each_second(0s, [&connections] { return connections.json(); });
    if (path == "/memory")
        return each_second(1s, [&connections, first = true]() mutable {
            auto const in_use = connections.measure_memory();
            return fmt::format(R"({{"inuse":{},"oslimit":0}})", std::exchange(first, false) ? 0 : in_use);
        });
    // Counted from the call of feed(), not from the first frame: with 1000 bytes sent by then and
    // 1500 at the frame, "up" is 500 and "upTotal" 1500.
    if (path == "/traffic")
        return each_second(1s, [&totals = connections.totals(), up = connections.totals().upload.load(),
                                down = connections.totals().download.load()]() mutable {
            auto const up_before = std::exchange(up, totals.upload),
                       down_before = std::exchange(down, totals.download);
            return fmt::format(R"({{"up":{},"down":{},"upTotal":{},"downTotal":{}}})", up - up_before,
                               down - down_before, up, down);
        });
    if (path == "/logs")
        return [&output = core.output(), position = core.output().position(), path,
                level = level_named(level)](http::WebSocket& socket, Wait const& wait) {
            follow_log(output, position, level, Client(socket, path), wait);
        };
    return nullptr;
}

}  // namespace tolmo::standin
