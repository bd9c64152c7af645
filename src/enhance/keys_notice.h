// Tells the user which keys a build didn't take over: once for each profile, until its keys are others.
//
//     notice.report("L1", {"mixed-port", "tun.stack"});
//     notice.take();                                  // "mixed-port, tun.stack"
#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace tolmo {

class KeysNotice {
public:
    // `announce` notifies the page that take() has a text. The file `told`, if one is given, holds what was taken, so
    // that a new start of the program doesn't repeat it.
    explicit KeysNotice(std::function<void()> announce, std::filesystem::path told = {});

    // The keys of one build, with the uid of its profile. Nothing is announced if its previous build had the same.
    void report(std::string_view profile, std::vector<std::string> const& keys);
    // "mixed-port, tun.stack"; each text is returned once. Keys with a value are told again once it is another.
    std::optional<std::string> take();

private:
    using ProfileKeys = std::map<std::string, std::string>;  // "mixed-port, tun.stack" by the profile's uid

    void save_told() const;

    std::function<void()> const announce_;
    std::filesystem::path const told_;
    std::mutex mutex_;
    ProfileKeys keys_;  // of the latest build of each profile
    std::optional<ProfileKeys::value_type> pending_;
};

// Keys of the settings, which merge documents and scripts tried to change.
struct DiscardedKeysNotice : KeysNotice {
    using KeysNotice::KeysNotice;
};

// Keys that a profile may not set, or that can't work on this machine.
struct LeftOutKeysNotice : KeysNotice {
    using KeysNotice::KeysNotice;
};

// The names of a subscription's nodes that the core refuses.
struct LeftOutNodesNotice : KeysNotice {
    using KeysNotice::KeysNotice;
};

}  // namespace tolmo
