#include "feat/deep_link.h"

#include "base/utf8.h"
#include "brask-tolmo-logging/log.h"
#include "utils/deep_link.h"

namespace tolmo {

namespace {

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
    if (!started_) return early_links_.push_back(std::move(link));
    tasks_.run([this, link = repair_utf8(link)](Wait const& wait) {
        if (auto handled = handle_deep_link(link, wait); !handled)
            log_failure(LogCategory::Setup, handled.failure());
    });
}

void DeepLinks::on_started() {
    std::unique_lock lock(mutex_);
    started_ = true;
    auto links = std::exchange(early_links_, {});
    lock.unlock();
    for (auto& link : links) open(std::move(link));
}

Result<> DeepLinks::handle_deep_link(std::string_view text, Wait const& wait) const {
    auto const link = TRY(without_list_brackets(text));
    auto const masked = mask_deep_link(link);
    log_debug(LogCategory::Config, "received deep link: {}", masked);
    auto const url = http::parse_url(link);
    if (!url) return fail("failed to parse deep link: {}, param: {}", url.failure().message(), masked);
    if (auto import = parse_deep_link(*url))
        needs_.import_profile(*import, wait);
    else
        log_warn(LogCategory::Config, "missing url parameter in deep link: {}", masked);
    return {};
}

}  // namespace tolmo
