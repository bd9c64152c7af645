/*
 * Connects to the core's WebSocket feeds and pumps their messages to the page. Feeds::open
 * connects on the caller's thread, records the feed in open_ under a random id, then starts a task
 * that runs forward until something ends the feed and erases the entry. mutex_ guards the map,
 * which callers and tasks share; a shared_ptr keeps a Feed alive for whoever still uses it after
 * its entry is gone. Stopping the feed's `end` interrupts its pending read or send, and both the
 * page's end and the program's end are routed there.
 */
#include "corelink/feeds.h"

#include <fmt/ranges.h>

#include "base/system_error.h"
#include "base/uuid.h"
#include "brask-tolmo-faults/fault.h"
#include "corelink/frames.h"
#include "data/json.h"
#include "http/encoding.h"
#include "tracing-marlow/event.h"

namespace tolmo::corelink {

using namespace std::chrono_literals;
using Event = http::WebSocket::Event;

namespace {

constexpr auto debug = tolmo::LogLevel::Debug;
constexpr auto trace = tolmo::LogLevel::Trace;
constexpr std::string_view target = "corelink::mihomo";

Result<http::WebSocket> connect(MihomoConfig const& config, std::string const& url, Wait const& wait) {
    bool const is_local = config.protocol == Protocol::LocalSocket;
    // Checked first, because the log line and the call that opens the socket dereference the path.
    if (is_local && !config.socket_path) return fail("I/O error: missing socket path");
    if (is_local)
        log_event(trace, target, "starting connect to websocket by using local socket: {}",
                  *config.socket_path);
    else
        log_event(debug, target, "starting connect to websocket by using http");

    auto socket = http::WebSocket::open(url, is_local ? *config.socket_path : "", wait);
    if (socket) return socket;
    // Only a local connection that got no reply and left a system error code is described with
    // path and cause. An HTTP answer such as 401 means that something listens there, so it gets
    // the shorter text.
    auto const* reason = socket.failure().find<http::NoReply>();
    if (!is_local || !reason || reason->system_error == 0)
        return fail("Websocket error: {}", socket.failure().message());
    auto const where =
        fmt::format("{}, {}", *config.socket_path, SystemError(reason->system_error).message());
    log_event(debug, "corelink::stream", "failed to connect to named pipe: {}", where);
    auto const why = "Failed to connect to named pipe: " + where;
    return saying(why, fail("Failed Response, {}", why));
}

// Log lines on their way to the page. The core drops in silence what isn't read in time, so the feed is read
// on while the page is busy, and what is dropped here is told.
class UnawaitedMessages {
public:
    // Keeps a reference to `page`, which must outlive this object. `dropped` may be null as long
    // as send is never called.
    UnawaitedMessages(Channel const& page, std::string (*dropped)()) : page_(page), dropped_(dropped) {}

    // False when the page has gone.
    bool send(std::string message) {
        bool const was_dropping = std::exchange(is_dropping_, *bytes_ > most_bytes);
        if (!is_dropping_)
            post(std::move(message));
        else if (!was_dropping)
            post(dropped_());
        // A dropped message still counts as sent; only the end of the page stops the feed.
        return !page_.gone().stop_requested();
    }

private:
    static constexpr std::size_t most_bytes = 1 << 20;

    void post(std::string message) {
        // Added before posting: if the callback ran first, the unsigned total would wrap round to
        // a huge number and messages would be dropped. The size is read before the text is moved
        // away.
        auto const size = message.size();
        *bytes_ += size;
        // The callback holds its own share of the counter, as it may run after this object is
        // gone. It subtracts whether or not the page took the message.
        page_.post(std::move(message), [bytes = bytes_, size](bool) { *bytes -= size; });
    }

    Channel const& page_;
    std::string (*dropped_)();
    std::shared_ptr<std::atomic<std::size_t>> bytes_ = std::make_shared<std::atomic<std::size_t>>(0);
    bool is_dropping_ = false;
};

}  // namespace

Result<std::string> build_ws_url(MihomoConfig const& config, std::string_view target) {
    // Without any other character the search gives npos, and the smaller size then removes the
    // whole text.
    target.remove_prefix(std::min(target.find_first_not_of('/'), target.size()));
    if (config.protocol == Protocol::LocalSocket) return fmt::format("ws://localhost/{}", target);
    if (!config.host) return fail("Missing external_host parameter");
    auto path = target.substr(0, target.find('?'));
    std::string query(target.substr(path.size()));
    // The token comes first in the query, so the caller's "?" turns into "&": "/logs?level=debug"
    // with the secret "a b&" ends as "/logs?token=a%20b%26&level=debug".
    if (!query.empty()) query.front() = '&';
    return fmt::format("ws://{}:{}/{}?token={}{}", *config.host, config.port.value_or(9090), path,
                       http::percent_encode(config.secret.value_or("")), query);
}

Result<http::WebSocket> open_feed(MihomoConfig const& config, std::string_view target, Wait const& wait) {
    return connect(config, TRY(build_ws_url(config, target)), wait);
}

Result<std::string> Feeds::open(Endpoint const& endpoint, Mapping const& arguments, Channel const& page,
                                Wait const& wait) {
    // One copy serves the URL and the folder names, so both match even if the configuration is
    // updated meanwhile.
    auto const config = core_.config();
    auto const id = random_uuid();
    // The method word before the first slash is cut off.
    auto path = fill_in(endpoint.request.substr(endpoint.request.find('/')),
                        [&](auto name) { return arguments[name].text()->str(); });
    log_event(debug, target, "connecting to websocket, id: {}", id);

    // Connecting stops when the caller's wait does or when the page goes. If the page has already
    // gone, the callback runs at once and opening fails.
    Wait as_long_as_page(wait);
    std::stop_callback with_page(page.gone(), [&] { as_long_as_page.stop(); });
    // The feed's `end` is a new Wait: the caller's one limits connecting, not the life of the
    // feed.
    auto feed = std::make_shared<Feed>(TRY(open_feed(config, path, as_long_as_page)));
    {
        std::lock_guard guard(mutex_);
        // Entered before the task starts. A feed that ended at once would otherwise erase nothing
        // and then stay in the map for good.
        open_.emplace(id, feed);
    }
    // `endpoint` is captured by reference and must outlive the feed; the page's channel and the
    // folder names are copied.
    tasks_.run([this, id, &endpoint, feed, page, folder = config.folder](Wait const& wait) {
        std::stop_callback with_program(wait.token(), [&] { feed->end.stop(); });
        std::stop_callback with_page(page.gone(), [&] { feed->end.stop(); });
        forward(id, endpoint, *feed, page, folder);
        std::lock_guard guard(mutex_);
        // Does nothing if clear_all_ws_connections has already taken the entry out.
        open_.erase(id);
    });
    // The exchange lets one tracing task run at a time; trace_ids clears the flag when it
    // finishes.
    if (log_enabled(trace) && !traces_ids_.exchange(true))
        tasks_.run([this](Wait const& wait) { trace_ids(wait); });
    return id;
}

void Feeds::forward(std::string const& id, Endpoint const& endpoint, Feed& feed, Channel const& page,
                    FolderNames const& folder) {
    // Folder names are replaced before the conversion. The result can be dereferenced because the
    // converters in frames.cpp give a value even for text they can't read.
    auto message = [&](std::string text) {
        text = folder.in_users_words(std::move(text));
        return endpoint.for_page.convert ? *endpoint.for_page.convert(text)
                                         : json_body_or_string(std::move(text));
    };
    UnawaitedMessages unawaited(page, endpoint.for_page.dropped);
    auto send = [&](std::string text) {
        // With a `dropped` text the feed never waits for the page. Without one, each send waits
        // until the page has taken the message or `end` is stopped.
        return endpoint.for_page.dropped ? unawaited.send(std::move(text))
                                         : page.send(std::move(text), feed.end);
    };
    auto event = feed.socket.next(feed.end);
    while (event.kind == Event::message || event.kind == Event::bytes) {
        // Binary messages are skipped and reading goes on. If the page has gone, the loop is left
        // with the kind still `message`, so neither branch for closed or failed applies and the
        // last log lines tell the reason.
        if (event.kind == Event::message && !send(message(std::move(event.text)))) break;
        event = feed.socket.next(feed.end);
    }
    if (event.kind == Event::closed) {
        log_event(debug, target, "connection [{}] {}", id, event.is_unanswered ? "stream ended" : "closed");
        return;
    }
    if (event.kind == Event::failed) {
        log_event(tolmo::LogLevel::Warn, target, "websocket error: {}", event.text);
        bool const delivered =
            page.send(write_json(fmt::format("Websocket error: {}", event.text)), feed.end);
        log_event(debug, target, "connection [{}] closed", id);
        // An undelivered error means that the feed was cancelled or the page went away, which is
        // logged below.
        if (delivered) return;
    }
    if (feed.end.ended() && !page.gone().stop_requested())
        log_event(debug, target, "connection [{}] reader cancelled", id);
    else
        log_event(debug, target, "message receiver dropped, closing websocket connection [{}]", id);
}

Result<> Feeds::ws_disconnect(std::string const& id, std::optional<Duration> force_after, Wait const& wait) {
    log_event(debug, target, "disconnecting connection: {}", id);
    auto feed = find(id);
    if (!feed) {
        log_event(debug, target, "connection not found: {}", id);
        return fail("Connection not found for the given id: {}", id);
    }
    log_event(debug, target, "send close message");
    feed->socket.send_close(1000, "Disconnected by client");
    // Gives up this share, so that the socket isn't kept open during the wait after the feed's
    // task has finished.
    feed.reset();

    if (force_after) {
        log_event(trace, target, "force close after wait {}ms", *force_after / 1ms);
        sleep_for(*force_after, wait);
        // Looked up again, because the core may have answered by now and the task erased the
        // entry.
        if ((feed = find(id))) {
            log_event(debug, target, "ws not received close message, force close");
            feed->end.stop();
        }
    }
    log_event(debug, target, "close ws connection: {} finished", id);
    return {};
}

void Feeds::clear_all_ws_connections() {
    log_event(debug, target, "start to clear all websocket connections");
    if (log_enabled(trace)) log_event(trace, target, "manage_ids: {}", ids());
    std::map<std::string, std::shared_ptr<Feed>> all;
    {
        std::lock_guard guard(mutex_);
        // Emptied in one step, so from here on ws_disconnect finds none of these ids, even while
        // their tasks are still finishing. They are stopped after the lock is released, as each
        // task needs the same mutex to erase its entry.
        all.swap(open_);
    }
    if (log_enabled(trace)) log_event(trace, target, "clear all done, manager_ids: {}", ids());
    for (auto const& [id, feed] : all) feed->end.stop();
}

std::shared_ptr<Feeds::Feed> Feeds::find(std::string const& id) const {
    std::lock_guard guard(mutex_);
    auto found = open_.find(id);
    return found == open_.end() ? nullptr : found->second;
}

// Takes the mutex itself, so never call it with mutex_ held. The views point into the map's keys,
// hence the text is joined before the lock is released.
std::string Feeds::ids() const {
    std::lock_guard guard(mutex_);
    std::vector<std::string_view> all;
    for (auto const& [id, feed] : open_) all.push_back(id);
    return fmt::format("[{}]", fmt::join(all, ", "));
}

// Logs the open feeds each second while the trace level is enabled.
void Feeds::trace_ids(Wait const& wait) {
    do log_event(trace, target, "mihomo ws ids: {}", ids());
    while (sleep_for(1s, wait) && log_enabled(trace));
    // Lets the next open start a new tracing task if the level is enabled again.
    traces_ids_ = false;
}

}  // namespace tolmo::corelink
