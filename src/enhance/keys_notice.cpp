#include "enhance/keys_notice.h"

#include <fmt/ranges.h>

#include "base/files.h"
#include "brask-tolmo-logging/log.h"
#include "data/record.h"

namespace tolmo {

namespace {
struct Told {
    std::map<std::string, std::string> profiles;
    static constexpr auto fields = std::array{field<&Told::profiles>("profiles")};
};

// Without the values, which may be secret.
std::string names_of(std::vector<std::string> const& keys) {
    std::vector<std::string_view> names;
    for (std::string_view const key : keys) names.push_back(key.substr(0, key.find(": ")));
    return fmt::format("{}", fmt::join(names, ", "));
}
}  // namespace

KeysNotice::KeysNotice(std::function<void()> announce, std::filesystem::path told)
    : announce_(std::move(announce)), told_(std::move(told)) {
    if (told_.empty()) return;
    if (auto told = read_json<Told>(read_text(told_).value_or(""))) keys_ = std::move(told->profiles);
}

void KeysNotice::report(std::string_view profile, std::vector<std::string> const& keys) {
    std::pair const news(std::string(profile), fmt::format("{}", fmt::join(keys, ", ")));
    {
        std::lock_guard guard(mutex_);
        if (std::exchange(keys_[news.first], news.second) == news.second) return;
        if (keys.empty()) return save_told();
        // An earlier one that no page has taken comes again with its profile's next build.
        if (pending_ && pending_->first != profile) keys_.erase(pending_->first);
        pending_.emplace(news);
    }
    log_info(LogCategory::Config, "Keys of profile {} that are not taken over: {}", profile, names_of(keys));
    // The page answers by taking the text, so the mutex must be free by now.
    announce_();
}

std::optional<std::string> KeysNotice::take() {
    std::lock_guard guard(mutex_);
    auto const news = std::exchange(pending_, std::nullopt);
    if (!news) return std::nullopt;
    save_told();
    return news->second;
}

void KeysNotice::save_told() const {
    if (told_.empty()) return;
    Told told{keys_};
    if (pending_) told.profiles.erase(pending_->first);
    std::erase_if(told.profiles, [](auto const& each) { return each.second.empty(); });
    (void)save_file_atomically(told_, write_json(told)).ok();
}

}  // namespace tolmo
