// What passes between the program and the page in its window: calls with their answers, and the
// messages of channels.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/wait.h"

namespace tolmo {

// Where the program's own page is served. Only such a page, in the top frame of a window, gets the
// script that can call the program.
inline constexpr std::string_view own_page = "tolmo://localhost/";
bool is_own_page(std::string_view url);

// A file of that page.
struct PageFile {
    std::string type;  // "text/html"
    std::string content;
};

// What travels with a call or its answer: a JSON text, or bytes as they are.
struct Payload {
    std::string data = "null";
    bool bytes = false;
    std::string fault = {};  // of a call that is rejected with a mere text: what is wrong, in JSON
};

// Answers one call, once, from any thread. Destroying it unused rejects the call.
class Answer {
public:
    // `give` gets whether the call succeeded, and the result or what it is rejected with.
    using Give = std::move_only_function<void(bool ok, Payload)>;
    explicit Answer(Give give) : give_(std::move(give)) {}
    Answer(Answer&& other) noexcept : give_(std::exchange(other.give_, nullptr)) {}
    Answer& operator=(Answer&&) = delete;
    ~Answer();

    void resolve(Payload result) { std::exchange(give_, nullptr)(true, std::move(result)); }
    void reject(Payload reason) { std::exchange(give_, nullptr)(false, std::move(reason)); }

private:
    Give give_;
};

// One page, from its load to its end: a reload or a new window is a new page. Each build of the
// shell has its own kind.
class Page {
public:
    virtual ~Page() = default;

    // Hands a message to one of the page's channels; `taken` is called, on any thread, once there is room for
    // another, or with false if the page has gone. Messages arrive in the order of these calls, and before
    // the answers that are given after them. Never waits.
    virtual void deliver(std::uint64_t channel, std::string json,
                         std::move_only_function<void(bool)> taken) = 0;

    // Called once by the shell when the page has gone.
    void end() { life_.stop(); }
    std::stop_token gone() const { return life_.token(); }

private:
    Wait life_;
};

// Sends a page messages while a call runs, or long after it. The page makes a channel by passing an
// argument "__CHANNEL__:7".
class Channel {
public:
    Channel(std::shared_ptr<Page> page, std::uint64_t id) : page_(std::move(page)), id_(id) {}
    // Nothing if `text` names no channel.
    static std::optional<Channel> from(std::shared_ptr<Page> page, std::string_view text);

    // Returns once the page has room for another message, so a sender that only then fetches its next one
    // can't fill the memory of a slow page. False when the page has gone or the wait has ended.
    bool send(std::string json, Wait const& wait) const;
    // Doesn't wait: see Page::deliver.
    void post(std::string json, std::move_only_function<void(bool)> taken) const {
        page_->deliver(id_, std::move(json), std::move(taken));
    }

    // Stops when the page has gone. To end something with the channel:
    //     Wait both(wait);
    //     std::stop_callback with_page(channel.gone(), [&] { both.stop(); });
    std::stop_token gone() const { return page_->gone(); }

private:
    std::shared_ptr<Page> page_;
    std::uint64_t id_;
};

// A call as it arrives from a page. Whether it may be made is decided where calls are dispatched,
// for all builds of the shell alike.
struct PageCall {
    std::string command;  // as the page wrote it: "get_profiles", "plugin:mihomo|get_version"
    Payload arguments;    // a JSON object, or bytes
    std::string window;   // the label of the calling window
    std::string url;      // of the calling page; empty if it can't be told
    std::shared_ptr<Page> page;
    Answer answer;
    int id = 0;  // the page's own number for it
};

// While this exists, the events that this thread emits tell the page which of its calls they come from. A task that
// the thread starts is not part of the call.
//
//     CallInProgress const marked(call);
class CallInProgress {
public:
    struct Origin {
        std::shared_ptr<Page> page;  // none: no call
        int id;
    };
    explicit CallInProgress(PageCall const& call) { origin_ = {call.page, call.id}; }
    ~CallInProgress() { origin_ = {}; }
    CallInProgress(CallInProgress const&) = delete;
    CallInProgress& operator=(CallInProgress const&) = delete;

    static Origin const& origin() { return origin_; }

private:
    static inline thread_local Origin origin_;
};

}  // namespace tolmo
