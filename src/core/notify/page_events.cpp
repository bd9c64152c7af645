/*
 * Passes events for the page to the shell through one gate, emit(), which drops nearly all of them
 * during exit. Refresh requests gather in a list that one delayed task empties, notices that can
 * wait are queued until on_page_loaded() sends them, and a picked group stays until it is taken.
 * mutex_ guards this state and is released before anything is emitted.
 */
#include "core/notify/page_events.h"

#include "brask-tolmo-logging/log.h"
#include "core/notify/main_window_state.h"

namespace tolmo {

namespace {

constexpr auto refresh_delay = std::chrono::milliseconds(20);

// What the user must learn although no page is shown.
std::optional<DesktopNotice> desktop_notice_of(NoticeStatus status, std::string const& message) {
    switch (status) {
        case NoticeStatus::TunModeAutoDisabled:
            return DesktopNotice{DesktopNotice::TunModeImpossible};
        case NoticeStatus::TunModeAutoDisableFailed:
            return DesktopNotice{DesktopNotice::TunModeFailed};
        case NoticeStatus::MixedPortFallback: {
            // "7890,7891" gives old 7890 and new 7891. Without a comma, npos + 1 wraps to 0, and
            // both values are the whole message.
            auto const comma = message.find(',');
            return DesktopNotice{DesktopNotice::MixedPortMoved,
                                 {{"old", message.substr(0, comma)}, {"new", message.substr(comma + 1)}}};
        }
        case NoticeStatus::MixedPortFallbackError:
            return DesktopNotice{DesktopNotice::NoFreePort};
        default:
            return std::nullopt;
    }
}

// Without the message: that can hold a profile's name, which may be its owner's token. Why something has failed stands in
// the lines before.
void log_notice(NoticePayload const& notice) {
    auto const& fault = notice.fault;
    auto const item =
        fault && fault->values.contains("item") ? " of profile " + fault->values.at("item") : "";
    auto const kind = fault && fault->kind ? fmt::format(" ({})", text_of(*fault->kind)) : "";
    log_info(LogCategory::Frontend, "Notice {}{}{}", text_of(notice.status), item, kind);
}

}  // namespace

void PageEvents::emit(Field const& event, std::string json) {
    // The flag is read at this moment, so a refresh requested before the exit is still dropped if
    // its task wakes during it.
    if (!exiting_ || event.name == name_in_code<&TolmoEventPayloads::pending_failures>())
        shell_.emit(std::string(event.key_written), std::move(json));
}

void PageEvents::post_notice(NoticeStatus status, std::string_view message, std::optional<Fault> fault) {
    NoticePayload const notice{status, std::string(message), std::move(fault)};
    log_notice(notice);
    emit_tolmo_event<&TolmoEventPayloads::notice>(notice);
}

void PageEvents::post_notice_once_loaded(NoticeStatus status, std::string message,
                                         std::optional<Fault> fault) {
    // Built while `message` is still whole, as it may be moved below. mutex_ isn't held yet,
    // because the posted function locks it in has_page().
    if (auto notice = desktop_notice_of(status, message)) notify_if_page_is_hidden(std::move(*notice));
    std::unique_lock lock(mutex_);
    if (!has_page_) {
        NoticePayload notice{status, std::move(message), std::move(fault)};
        // An equal notice that already waits is neither queued nor logged again.
        if (std::ranges::count(early_notices_, notice)) return;
        log_notice(notice);
        early_notices_.push_back(std::move(notice));
        return;
    }
    lock.unlock();
    post_notice(status, message, std::move(fault));
}

void PageEvents::on_page_loaded() {
    std::unique_lock lock(mutex_);
    // Set under the same lock that takes the queue: a notice from another thread either is in the
    // queue or sees the page and goes out directly, so none is left behind.
    has_page_ = true;
    auto const notices = std::exchange(early_notices_, {});
    lock.unlock();
    for (auto const& notice : notices) emit_tolmo_event<&TolmoEventPayloads::notice>(notice);
}

void PageEvents::on_page_gone() {
    std::lock_guard guard(mutex_);
    has_page_ = false;
}

bool PageEvents::has_page() {
    std::lock_guard guard(mutex_);
    return has_page_;
}

void PageEvents::notify_if_page_is_hidden(DesktopNotice notice) {
    // The window is looked at when the shell runs this, not at the time of the call, and `this`
    // must still exist then.
    shell_.post([this, notice = std::move(notice)] {
        using enum MainWindowState;
        auto const state = main_window_state(shell_);
        // A window shows itself once its page has loaded.
        bool const is_loading = state == Hidden && !has_page();
        if (state != VisibleFocused && state != VisibleUnfocused && !is_loading)
            return notify_desktop_event(shell_, notice);
        log_info(LogCategory::Frontend, "Told by the page: {}", english_text(notice));
    });
}

void PageEvents::announce_refresh(TolmoEvent kind) {
    std::lock_guard guard(mutex_);
    if (std::ranges::find(waiting_, kind) != waiting_.end()) return;
    waiting_.push_back(kind);
    if (waiting_.size() > 1) return;  // a task is under way and takes this one along
    tasks_.run([this](Wait const& wait) {
        sleep_for(refresh_delay, wait);
        std::unique_lock lock(mutex_);
        // Emptied before the events go out, so a request that comes from now on starts a new task
        // instead of being taken for one already answered.
        auto kinds = std::exchange(waiting_, {});
        lock.unlock();
        // The enum value is the index of the field, so both orders must agree: RefreshProfiles is
        // 2, the third field.
        for (auto each : kinds) emit(TolmoEventPayloads::fields[std::to_underlying(each)], "null");
    });
}

void PageEvents::pick_group(std::string name) {
    {
        std::lock_guard guard(mutex_);
        picked_group_ = std::move(name);
    }
    // The name is stored first, so a page that asks for it on this event finds it.
    emit_tolmo_event<&TolmoEventPayloads::group_picked>();
}

std::optional<std::string> PageEvents::take_picked_group() {
    std::lock_guard guard(mutex_);
    return std::exchange(picked_group_, std::nullopt);
}

}  // namespace tolmo
