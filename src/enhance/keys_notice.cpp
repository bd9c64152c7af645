#include "enhance/keys_notice.h"

#include <fmt/ranges.h>

#include "base/files.h"
#include "utils/dirs.h"

namespace tolmo {

void KeysNotice::report(std::string_view profile, std::vector<std::string> const& keys) {
    News news{std::string(profile), fmt::format("{}", fmt::join(keys, ", "))};
    {
        std::lock_guard guard(mutex_);
        if (news == last_) return;
        last_ = news;
        auto const told = told_.empty() ? "" : read_text(told_).value_or("");
        if (keys.empty() && !told.empty()) (void)remove_file_if_exists(told_).ok();
        if (keys.empty() || told == news.line()) return;
        pending_ = std::move(news);
    }
    // The page answers by taking the text, so the mutex must be free by now.
    announce_();
}

std::optional<std::string> KeysNotice::take() {
    std::lock_guard guard(mutex_);
    auto const news = std::exchange(pending_, std::nullopt);
    if (!news) return std::nullopt;
    if (!told_.empty()) (void)save_file_atomically(told_, news->line()).ok();
    return news->keys;
}

}  // namespace tolmo
