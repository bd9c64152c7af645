#include "core/notify/page_events.h"

#include "data/json.h"

namespace tolmo {

namespace {
constexpr auto refresh_delay = std::chrono::milliseconds(20);
}

void PageEvents::emit(Field const& event, std::string json) {
    if (!exiting_ || event.name == name_in_code<&TolmoEventPayloads::pending_failures>())
        shell_.emit(std::string(event.key_written), std::move(json));
}

void PageEvents::post_notice(NoticeStatus status, std::string_view message) {
    emit_tolmo_event<&TolmoEventPayloads::notice>({status, std::string(message)});
}

void PageEvents::post_notice_once_loaded(NoticeStatus status, std::string message) {
    std::unique_lock lock(mutex_);
    if (!has_page_loaded_) {
        early_notices_.emplace_back(status, std::move(message));
        return;
    }
    lock.unlock();
    post_notice(status, message);
}

void PageEvents::on_page_loaded() {
    std::unique_lock lock(mutex_);
    has_page_loaded_ = true;
    auto const notices = std::exchange(early_notices_, {});
    lock.unlock();
    for (auto const& [status, message] : notices) post_notice(status, message);
}

void PageEvents::announce_refresh(TolmoEvent kind) {
    std::lock_guard guard(mutex_);
    if (std::ranges::find(waiting_, kind) != waiting_.end()) return;
    waiting_.push_back(kind);
    if (waiting_.size() > 1) return;  // a task is under way and takes this one along
    tasks_.run([this](Wait const& wait) {
        sleep_for(refresh_delay, wait);
        std::unique_lock lock(mutex_);
        auto kinds = std::exchange(waiting_, {});
        lock.unlock();
        for (auto each : kinds) emit(TolmoEventPayloads::fields[std::to_underlying(each)], "null");
    });
}

}  // namespace tolmo
