// The desktop's proxy setting, which browsers and other clients obey.
//
//     TRY(write_desktop_proxy(Sysproxy{.host = "127.0.0.1", .bypass = "10.*", .port = 7897}, wait));
//     auto now = TRY(read_desktop_proxy(wait));
//     if (now.fixed.enable) …
//     TRY(write_desktop_proxy(ProxyOff{}, wait));
//
// It can lie in two stores. GSettings is written wherever its schema exists. In a KDE session "kioslaverc" is written as
// well, and is the one that is read; some programs there, such as Firefox, follow GSettings. Both go through the desktop's
// own tools as child processes: inside our process a stalled dconf couldn't be interrupted, and a write that it loses would
// be read back from a cache.
//
// The functions keep no state. The caller serialises writes.
#pragma once

#include <functional>
#include <variant>
#include <vector>

#include "base/wait.h"
#include "data/record.h"
#include "platform/file_changes.h"

namespace tolmo {

// A fixed proxy server for all protocols.
struct Sysproxy {
    std::string host;    // an IPv6 address has no brackets
    std::string bypass;  // see sysrelay/bypass.h
    std::uint16_t port = 0;
    bool enable = true;  // only a setting that was read has false

    bool operator==(Sysproxy const&) const = default;
    static constexpr auto fields = std::array{
        field<&Sysproxy::host>("host"),
        field<&Sysproxy::bypass>("bypass"),
        field<&Sysproxy::port>("port"),
        field<&Sysproxy::enable>("enable"),
    };
};

// The address of a proxy auto-configuration (PAC) script.
struct Autoproxy {
    std::string url;
    bool enable = true;  // only a setting that was read has false

    bool operator==(Autoproxy const&) const = default;
    static constexpr auto fields = std::array{
        field<&Autoproxy::url>("url"),
        field<&Autoproxy::enable>("enable"),
    };
};

struct ProxyOff {
    bool operator==(ProxyOff const&) const = default;
};

using ProxySetting = std::variant<ProxyOff, Sysproxy, Autoproxy>;

// What the desktop holds. The fixed server is reported even while it is off, the PAC address only while it
// is selected.
struct DesktopProxy {
    Sysproxy fixed{.enable = false};
    Autoproxy pac{.enable = false};  // without an address, clients look for a proxy by themselves

    ProxySetting in_use() const {
        if (pac.enable) return pac;
        return fixed.enable ? ProxySetting(fixed) : ProxyOff{};
    }
};

// In the chain of every failed write, and of every failure of a desktop that doesn't answer.
struct ProxySettingsError {
    std::string detail;
    bool partial = false;    // some keys had already changed
    bool is_silent = false;  // the desktop doesn't answer, so another try would take as long

    static ProxySettingsError silent_desktop() {
        return {.detail = "the desktop does not answer", .is_silent = true};
    }
    std::string const& message() const { return detail; }
};

// What clients are sent to: "HOST:PORT" or the address of the PAC script, without its query; empty if the proxy is off.
std::string proxy_address(ProxySetting const& setting);

// Whether browsers follow this desktop's setting, and what is made like them. On others, such as Xfce or Sway, only programs
// that read GNOME's setting by themselves do.
bool browsers_follow_desktop_proxy();

// Whether browsers that are open now won't follow a change. On KDE, they do only if the setting existed when they started.
// Any write creates it, also that of ProxyOff.
Result<bool> open_browsers_miss_desktop_proxy(Wait const& wait);

// A desktop without a proxy setting reads as off.
Result<DesktopProxy> read_desktop_proxy(Wait const& wait);

// What a write changes.
struct ProxyScope {
    // Whether a store is written that has this setting now. If absent, all are.
    std::function<bool(std::string_view store, ProxySetting const& current)> includes = {};
    bool has_exceptions = true;  // the hosts that clients reach without the proxy
};

// Whether `write_desktop_proxy` would have nothing to change.
Result<bool> desktop_proxy_matches(ProxySetting const& setting, Wait const& wait, bool has_exceptions = true);

// Wakes for each change of the setting, and now and then for another of the desktop's settings. A desktop that keeps them
// elsewhere tells nothing.
Result<FileChanges> follow_desktop_proxy();

// Writes the keys that differ, the mode last, and reads them back. ProxyOff changes only the mode, and
// succeeds on a desktop without a proxy setting, and after the end of the session's bus.
Result<> write_desktop_proxy(ProxySetting const& setting, Wait const& wait, ProxyScope const& scope = {});

// Turns the proxy off wherever it sends clients to one of these addresses.
Result<> turn_off_desktop_proxy_at(std::vector<std::string> const& addresses, Wait const& wait);

}  // namespace tolmo
