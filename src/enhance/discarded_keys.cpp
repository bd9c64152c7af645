#include "enhance/discarded_keys.h"

#include <fmt/ranges.h>

namespace tolmo {

void DiscardedKeysNotice::report(std::vector<std::string> keys) {
    {
        std::lock_guard guard(mutex_);
        if (keys == last_) return;
        if (!keys.empty()) pending_ = fmt::format("{}", fmt::join(keys, ", "));
        last_ = keys;
    }
    // The page answers by taking the text, so the mutex must be free by now.
    if (!keys.empty()) announce_();
}

std::optional<std::string> DiscardedKeysNotice::take() {
    std::lock_guard guard(mutex_);
    return std::exchange(pending_, std::nullopt);
}

}  // namespace tolmo
