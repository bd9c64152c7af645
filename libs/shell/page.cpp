/*
 * Recognises the program's own address, rejects calls whose answer is dropped unused, and lets a
 * sender wait until a page has taken its message.
 */
#include "shell/page.h"

#include "base/number.h"

namespace tolmo {

bool is_own_page(std::string_view url) {
    auto origin = own_page.substr(0, own_page.size() - 1);
    return url == origin || url.starts_with(own_page);
}

Answer::~Answer() {
    if (give_) reject({"\"the call ended without an answer\""});
}

std::optional<Channel> Channel::from(std::shared_ptr<Page> page, std::string_view text) {
    constexpr std::string_view prefix = "__CHANNEL__:";
    if (!text.starts_with(prefix)) return std::nullopt;
    auto id = parse_decimal<std::uint32_t>(text.substr(prefix.size()));
    if (!id) return std::nullopt;
    return Channel(std::move(page), *id);
}

bool Channel::send(std::string json, Wait const& wait) const {
    struct Delivery {
        std::mutex mutex;
        std::condition_variable_any changed;
        std::optional<bool> taken;
    };
    Wait either(wait);
    // Runs at once if the page has already gone, so nothing is delivered then.
    std::stop_callback with_page(gone(), [&] { either.stop(); });
    if (either.ended()) return false;

    // Shared, because send() may give up before the callback comes. The mutex is locked only after
    // post(), as the page may call back within it.
    auto delivery = std::make_shared<Delivery>();
    post(std::move(json), [delivery](bool taken) {
        std::lock_guard guard(delivery->mutex);
        delivery->taken = taken;
        delivery->changed.notify_all();
    });
    std::unique_lock lock(delivery->mutex);
    return wait_until(delivery->changed, lock, either, [&] { return delivery->taken.has_value(); }) &&
           *delivery->taken;
}

}  // namespace tolmo
