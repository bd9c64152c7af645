#include "standins/core/feeds.h"

#include <stop_token>

#include "data/json.h"
#include "standins/core/plan.h"

namespace tolmo::standin {

using namespace std::chrono_literals;

namespace {
using Event = http::WebSocket::Event;

// Listens until `wait` ends; false if the feed ended before.
bool listen(http::WebSocket& socket, Wait const& wait, std::string const& path) {
    for (;;) {
        auto event = socket.next(wait);
        if (event.kind == Event::waiting) return true;
        if (event.kind == Event::message || event.kind == Event::bytes) continue;
        // Without a code the client went without a word.
        Mapping details{{"target", path}};
        if (event.kind == Event::closed) details.set("close", event.code);
        if (event.kind == Event::closed) details.set("reason", event.text);
        note("feed-end", details);
        return false;
    }
}

// An orderly end, for which nobody waits long.
void say_good_bye(http::WebSocket& socket) {
    socket.send_close(1001, "");
    socket.next(Wait(200ms));
}

void every_second(http::WebSocket& socket, Wait const& wait, std::string const& path,
                  std::function<std::string()> const& frame) {
    auto next = Clock::now();
    do {
        // A failure shows when listening.
        (void)socket.send(frame(), wait);
        next += 1s;
    } while (listen(socket, Wait(wait, next), path) && !wait.ended());
    if (wait.ended()) say_good_bye(socket);
}

void follow_log(Output const& output, Level level, http::WebSocket& socket, Wait const& wait,
                std::string const& path) {
    auto position = output.position();
    while (!wait.ended()) {
        auto next_line = output.next_line();
        while (auto line = output.take(position, level))
            (void)socket.send(
                write_json(Mapping{{"level", name_of(line->level)}, {"message", line->message}}), wait);
        Wait news(*next_line);
        std::stop_callback stop(wait.token(), [&] { news.stop(); });
        if (!listen(socket, news, path)) return;
    }
    say_good_bye(socket);
}
}  // namespace

std::function<void(http::WebSocket&, Wait const&)> feed(Core& core, std::string const& path,
                                                        std::string const& level) {
    auto each_second = [path](std::function<std::string()> frame) {
        return [path, frame = std::move(frame)](http::WebSocket& socket, Wait const& wait) {
            every_second(socket, wait, path, frame);
        };
    };
    if (path == "/connections") return each_second([&core] { return core.connections().json(); });
    if (path == "/memory")
        return each_second([] { return fmt::format("{{\"memory\":{}}}", memory_in_use()); });
    if (path == "/traffic")
        return each_second([&totals = core.connections().totals(),
                            upload = core.connections().totals().upload.load(),
                            download = core.connections().totals().download.load()]() mutable {
            auto sent = totals.upload - std::exchange(upload, totals.upload);
            auto received = totals.download - std::exchange(download, totals.download);
            return fmt::format("{{\"upload\":{},\"download\":{}}}", sent, received);
        });
    if (path == "/logs")
        return [&core, path, level = level_named(level)](http::WebSocket& socket, Wait const& wait) {
            follow_log(core.output(), level, socket, wait, path);
        };
    return nullptr;
}

}  // namespace tolmo::standin
