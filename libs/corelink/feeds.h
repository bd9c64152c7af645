// Forwards the core's live feeds (log, traffic, memory, connections) to the page.
//
// Every open feed has a WebSocket and a thread, which sends each message to a channel of the page and reads
// the next one only once the page has room for it, so a slow page can't exhaust memory. The log is read on
// meanwhile, and what the page misses is told (ForPage::dropped). After a read
// error the page gets the error's text as a last message; no other end is announced.
#pragma once

#include "base/threads.h"
#include "corelink/mihomo.h"
#include "http/websocket.h"
#include "shell/page.h"

namespace tolmo::corelink {

class Feeds {
public:
    Feeds(Mihomo const& core, ThreadPool& pool) : core_(core), tasks_(pool) {}

    // Opens the feed of a row such as "ws_logs", and returns its id. It lasts until the core, the page or
    // one of the two functions below ends it.
    Result<std::string> open(Endpoint const& endpoint, Mapping const& arguments, Channel const& page,
                             Wait const& wait);

    // Sends a close frame; the core's answer ends the feed. With `force_after`, waits that long in any case
    // and then cancels the feed if it is still open.
    Result<> ws_disconnect(std::string const& id, std::optional<Duration> force_after, Wait const& wait);

    // Cancels all feeds without a close frame. Never waits, so it can be called when the session ends.
    void clear_all_ws_connections();

private:
    struct Feed {
        http::WebSocket socket;
        Wait end;  // stopped to end the feed
    };
    std::shared_ptr<Feed> find(std::string const& id) const;
    std::string ids() const;
    void forward(std::string const& id, Endpoint const& endpoint, Feed& feed, Channel const& page,
                 FolderNames const& folder);
    void trace_ids(Wait const& wait);

    Mihomo const& core_;
    mutable std::mutex mutex_;
    std::map<std::string, std::shared_ptr<Feed>> open_;
    std::atomic<bool> traces_ids_ = false;
    Tasks tasks_;
};

// One that the program reads itself, such as "/logs?level=info".
Result<http::WebSocket> open_feed(MihomoConfig const& config, std::string_view target, Wait const& wait);

// A feed's URL. With Protocol::Http it contains the secret, so never log it.
Result<std::string> build_ws_url(MihomoConfig const& config, std::string_view target);

}  // namespace tolmo::corelink
