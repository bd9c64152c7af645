// What the program tells its page without being asked: that something changed and should be read
// again, and notices for the user.
//
//     events.emit_tolmo_event<&TolmoEventPayloads::profile_changed>(uid);
//     events.announce_refresh(TolmoEvent::RefreshProfiles);
#pragma once

#include "base/threads.h"
#include "core/notify/desktop_notice.h"
#include "core/notify/event_payloads.h"
#include "data/json.h"
#include "shell/shell.h"

namespace tolmo {

// What the page is to read again: the first four fields of TolmoEventPayloads.
enum class TolmoEvent : std::uint8_t { RefreshBrask, RefreshTolmo, RefreshProfiles, RefreshProxy };

// All functions may be called from any thread and never wait. Without a page, events are lost.
class PageEvents {
public:
    // While `exiting` is set, events are dropped, since the page is about to go. Only a change of the pending
    // failures still goes out: it may be why the quit is called off.
    PageEvents(Shell& shell, std::atomic<bool> const& exiting, ThreadPool& pool)
        : shell_(shell), exiting_(exiting), tasks_(pool) {}

    template <auto event>
    void emit_tolmo_event(decltype(shapes::member_type(event)) const& payload = {}) {
        emit(*std::ranges::find(TolmoEventPayloads::fields, name_in_code<event>(), &Field::name),
             write_json(payload));
    }
    void post_notice(NoticeStatus status, std::string_view message, std::optional<Fault> fault = {});
    void post_notice(NoticeStatus status, Failure const& failure) {
        post_notice(status, failure.full(), fault_of(failure));
    }
    // For what happens without the user's doing. While there is no page the notice waits for the next one, which after a
    // silent start or in lightweight mode may come much later. What matters at once is a desktop notification then too.
    void post_notice_once_loaded(NoticeStatus status, std::string message, std::optional<Fault> fault = {});
    void on_page_loaded();
    void on_page_gone();
    bool has_page();
    // For what a visible page tells by itself, or is about to.
    void notify_if_page_is_hidden(DesktopNotice notice);
    // Calls that come close together become one event for each kind.
    void announce_refresh(TolmoEvent kind);

    // A proxy group for the page to show. It waits until a page takes it, which it does once.
    void pick_group(std::string name);
    std::optional<std::string> take_picked_group();

private:
    void emit(Field const& event, std::string json);

    Shell& shell_;
    std::atomic<bool> const& exiting_;
    std::mutex mutex_;
    std::vector<TolmoEvent> waiting_;
    bool has_page_ = false;
    std::vector<NoticePayload> early_notices_;
    std::optional<std::string> picked_group_;
    Tasks tasks_;
};

}  // namespace tolmo
