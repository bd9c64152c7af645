#include "feat/deep_link.h"

#include "base/utf8.h"
#include "brask-tolmo-logging/log.h"
#include "core/notify/page_events.h"
#include "feat/subscriptions.h"
#include "utils/subscription_url.h"

namespace tolmo {

namespace {

// So that no page can pile up questions.
constexpr std::size_t most_questions = 4;

// Some senders write a link as a list: ["brask://…"]
Result<std::string_view> without_list_brackets(std::string_view text) {
    if (text.size() < 5 || !text.starts_with('[')) return text;
    auto link = text.substr(2, text.size() - 4);
    if (find_invalid_utf8(link)) return fail("Invalid string slice boundaries");
    return link;
}

}  // namespace

void DeepLinks::open(std::string link) {
    std::lock_guard guard(mutex_);
    if (!window_is_open_) return early_links_.push_back(std::move(link));
    tasks_.run([this, link = repair_utf8(link)](Wait const& wait) {
        if (auto handled = handle_deep_link(link, wait); !handled)
            log_failure(LogCategory::Setup, handled.failure());
    });
}

void DeepLinks::on_window_opened() {
    std::unique_lock lock(mutex_);
    window_is_open_ = true;
    auto links = std::exchange(early_links_, {});
    lock.unlock();
    for (auto& link : links) open(std::move(link));
}

std::optional<LinkQuestion> DeepLinks::get_link_question() {
    std::lock_guard guard(mutex_);
    return waiting_.empty() ? std::nullopt : std::optional(waiting_.front().question);
}

void DeepLinks::answer_link_question(std::uint32_t id, bool import) {
    std::unique_lock lock(mutex_);
    auto const asked = std::ranges::find(waiting_, id, [](Waiting const& each) { return each.question.id; });
    if (asked == waiting_.end()) return;
    auto const link = std::move(asked->link);
    waiting_.erase(asked);
    lock.unlock();
    needs_.events.emit_tolmo_event<&TolmoEventPayloads::link_question>();
    if (import)
        tasks_.run([this, link](Wait const& wait) {
            needs_.subscriptions.import_profile_from_deep_link(link, wait);
        });
}

void DeepLinks::ask(DeepLinkImport const& link, http::Url address) {
    auto const host = address.port ? fmt::format("{}:{}", *address.host, *address.port) : *address.host;
    address.fragment.reset();
    std::unique_lock lock(mutex_);
    if (waiting_.size() == most_questions ||
        std::ranges::count(waiting_, address.text(), &Waiting::address) > 0) {
        log_info(LogCategory::Config, "dropped a deep link, since {} wait for an answer", waiting_.size());
        return;
    }
    waiting_.push_back({link, address.text(), {++last_id_, link.name, host}});
    lock.unlock();
    needs_.events.emit_tolmo_event<&TolmoEventPayloads::link_question>();
}

Result<> DeepLinks::handle_deep_link(std::string_view text, Wait const& wait) {
    auto const link = TRY(without_list_brackets(text));
    auto const masked = mask_deep_link(link);
    log_debug(LogCategory::Config, "received deep link: {}", masked);
    auto const url = http::parse_url(link);
    if (!url) return fail("failed to parse deep link: {}, param: {}", url.failure().message(), masked);
    auto import = parse_deep_link(*url);
    if (!import) {
        log_warn(LogCategory::Config, "missing url parameter in deep link: {}", masked);
        return {};
    }
    auto const address = parse_subscription_url(import->url);
    bool const names_host = address && !address->host.value_or("").empty();
    if (names_host) ask(*import, *address);
    needs_.show_window(wait);
    // This import can't succeed. It tells the user what is wrong with the address.
    if (!names_host) needs_.subscriptions.import_profile_from_deep_link(*import, wait);
    return {};
}

}  // namespace tolmo
