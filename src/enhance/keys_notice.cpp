#include "enhance/keys_notice.h"

#include <fmt/ranges.h>

#include "base/files.h"

namespace tolmo {

void KeysNotice::report(std::vector<std::string> keys) {
    {
        std::lock_guard guard(mutex_);
        if (keys == last_) return;
        last_ = keys;
        auto text = fmt::format("{}", fmt::join(keys, ", "));
        if (keys.empty() || was_told(text)) return;
        pending_ = std::move(text);
    }
    // The page answers by taking the text, so the mutex must be free by now.
    announce_();
}

std::optional<std::string> KeysNotice::take() {
    std::lock_guard guard(mutex_);
    if (pending_ && !told_.empty())
        (void)save_file_atomically(told_, read_text(told_).value_or("") + *pending_ + "\n").ok();
    return std::exchange(pending_, std::nullopt);
}

bool KeysNotice::was_told(std::string const& text) const {
    if (told_.empty()) return false;
    auto const told = "\n" + read_text(told_).value_or("");
    return told.contains("\n" + text + "\n");
}

}  // namespace tolmo
