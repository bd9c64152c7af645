// Tells the user, once, which keys of the settings the merge documents and scripts tried to change.
#pragma once

#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace tolmo {

class DiscardedKeysNotice {
public:
    // `announce` tells the page that a text waits for it.
    explicit DiscardedKeysNotice(std::function<void()> announce) : announce_(std::move(announce)) {}

    // The keys of one build; the same ones as in the build before are no news.
    void report(std::vector<std::string> keys);
    // "mixed-port, tun.stack"; each text is handed out once.
    std::optional<std::string> take();

private:
    std::function<void()> const announce_;
    std::mutex mutex_;
    std::vector<std::string> last_;
    std::optional<std::string> pending_;
};

}  // namespace tolmo
