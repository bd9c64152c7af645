// Tells the user, once, which keys a build didn't take over.
//
//     notice.report({"mixed-port", "tun.stack"});
//     notice.take();                                  // "mixed-port, tun.stack"
#pragma once

#include <filesystem>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace tolmo {

class KeysNotice {
public:
    // `announce` notifies the page that take() has a text. Texts that were taken are remembered in the file `told`,
    // if one is given, and are never announced again.
    explicit KeysNotice(std::function<void()> announce, std::filesystem::path told = {})
        : announce_(std::move(announce)), told_(std::move(told)) {}

    // The keys of one build; nothing is announced if the previous build had the same.
    void report(std::vector<std::string> keys);
    // "mixed-port, tun.stack"; each text is returned once. Keys with a value are told again once it is another.
    std::optional<std::string> take();

private:
    bool was_told(std::string const& text) const;

    std::function<void()> const announce_;
    std::filesystem::path const told_;
    std::mutex mutex_;
    std::vector<std::string> last_;
    std::optional<std::string> pending_;
};

// Keys of the settings, which merge documents and scripts tried to change.
struct DiscardedKeysNotice : KeysNotice {
    using KeysNotice::KeysNotice;
};

// Keys that a profile may not set, or that can't work on this machine.
struct LeftOutKeysNotice : KeysNotice {
    using KeysNotice::KeysNotice;
};

}  // namespace tolmo
