// Tells the user, once, which keys of the settings the merge documents and scripts tried to change.
//
//     notice.report({"mixed-port", "tun.stack"});
//     notice.take();                                  // "mixed-port, tun.stack"
#pragma once

#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace tolmo {

class DiscardedKeysNotice {
public:
    // `announce` notifies the page that take() has a text.
    explicit DiscardedKeysNotice(std::function<void()> announce) : announce_(std::move(announce)) {}

    // The keys of one build; nothing is announced if the previous build had the same.
    void report(std::vector<std::string> keys);
    // "mixed-port, tun.stack"; each text is returned once.
    std::optional<std::string> take();

private:
    std::function<void()> const announce_;
    std::mutex mutex_;
    std::vector<std::string> last_;
    std::optional<std::string> pending_;
};

}  // namespace tolmo
