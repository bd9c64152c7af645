// The core's live feeds on their way to the page: its log, its traffic, its connections.
//
// Every open feed has a WebSocket and a thread, which hands each message to a channel of the page and
// takes the next one only once the page has taken the last. So a slow page can't fill the memory. A feed
// that breaks tells the page so, in a text; any other end is silent.
#pragma once

#include "base/threads.h"
#include "corelink/mihomo.h"
#include "http/websocket.h"
#include "shell/page.h"

namespace tolmo::corelink {

class Feeds {
public:
    Feeds(Mihomo const& core, ThreadPool& pool) : core_(core), tasks_(pool) {}

    // Opens the feed of a row such as "ws_logs", and gives its id. It lasts until the core, the page or
    // one of the two functions below ends it.
    Result<std::string> open(Endpoint const& endpoint, Mapping const& arguments, Channel const& page,
                             Wait const& wait);

    // Says good-bye to the core, whose answer ends the feed. With a time for that, waits all of it and
    // ends a feed that is still there.
    Result<> ws_disconnect(std::string const& id, std::optional<Duration> force_after, Wait const& wait);

    // Ends all feeds without a word to the core. Never waits, so that it can be done when the session ends.
    void clear_all_ws_connections();

private:
    struct Feed {
        http::WebSocket socket;
        Wait end;  // stopped to end the feed
    };
    std::shared_ptr<Feed> find(std::string const& id) const;
    std::string ids() const;
    void forward(std::string const& id, Endpoint const& endpoint, Feed& feed, Channel const& page);
    void trace_ids(Wait const& wait);

    Mihomo const& core_;
    mutable std::mutex mutex_;
    std::map<std::string, std::shared_ptr<Feed>> open_;
    std::atomic<bool> traces_ids_ = false;
    Tasks tasks_;
};

// The address of a feed, which holds the secret if the core is reached over the network.
Result<std::string> build_ws_url(MihomoConfig const& config, std::string_view target);

}  // namespace tolmo::corelink
