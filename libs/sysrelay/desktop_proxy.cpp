/*
 * Reads, compares and writes the desktop's proxy setting in one or two stores, chosen by the
 * session's environment variables. A write reads a store's keys, writes those that differ and
 * reads them again, because a tool's success doesn't prove that anything was stored. Reading takes
 * the first store that exists, while writing and comparing go through the whole list. One Progress
 * is passed along all stores of a write, so that a failure in the second still reports what
 * changed in the first.
 */
#include "sysrelay/desktop_proxy.h"

#include <cstdlib>
#include <ranges>

#include <unistd.h>

#include "base/ascii_lower.h"
#include "platform/folders.h"
#include "sysrelay/proxy_store.h"

namespace tolmo {

namespace {

// Whether this is one of these sessions, or one made like them: "ubuntu:GNOME".
bool is_session_of(std::initializer_list<std::string_view> desktops) {
    auto const* current = std::getenv("XDG_CURRENT_DESKTOP");
    auto const* session = std::getenv("DESKTOP_SESSION");
    // The colons around the list make whole names match: "ubuntu:GNOME" becomes ":ubuntu:gnome::",
    // which contains ":gnome:", while "gnome-classic" would not match. Callers must give their
    // names in lowercase.
    auto const names = ascii_lower(fmt::format(":{}:{}:", current ? current : "", session ? session : ""));
    return std::ranges::any_of(
        desktops, [&](std::string_view desktop) { return names.contains(fmt::format(":{}:", desktop)); });
}

// The stores that this desktop may have; the first that exists is the one that is read.
std::vector<ProxyStore const*> stores() {
    if (is_session_of({"kde"})) return {&kde_store(), &gsettings_store()};
    return {&gsettings_store()};
}

// Keeps the order of `wanted`, which write_store needs: the mode has to stay last. A key that
// isn't stored counts as empty.
std::vector<ProxyKey> differing(std::vector<ProxyKey> wanted, StoredKeys stored) {
    std::erase_if(wanted, [&](ProxyKey const& key) { return stored[key.name] == key.value; });
    return wanted;
}

// Without exceptions their key is left out altogether, so it is neither written nor compared, and
// the user's own list stays.
std::vector<ProxyKey> keys_to_have(ProxyStore const& store, ProxySetting const& setting,
                                   bool has_exceptions) {
    auto keys = store.keys_of(setting);
    if (!has_exceptions)
        std::erase_if(keys, [&](ProxyKey const& key) { return key.name == store.exceptions_key(); });
    return keys;
}

// Whether a tool is there that writes KDE's setting. A container on such a desktop may lack both.
bool has_kde_tool() {
    auto const* folders = std::getenv("PATH");
    for (auto const folder : std::views::split(std::string_view(folders ? folders : "/usr/bin"), ':'))
        for (auto const* tool : {"kwriteconfig6", "kwriteconfig5"})
            if (access((std::filesystem::path(folder.begin(), folder.end()) / tool).c_str(), X_OK) == 0)
                return true;
    return false;
}

// What a write has found and done so far, over all stores.
struct Progress {
    // Also set for a store that the scope then leaves alone, since it shows that the desktop has a
    // setting.
    bool has_store = false;
    bool changed = false;
};

// Puts the whole chain of causes into the text. Whether the desktop is silent is taken over from
// an error deeper in that chain, as the new error takes its place for callers.
ProxySettingsError write_failure(Failure const& cause, Progress const& progress) {
    auto const* error = cause.find<ProxySettingsError>();
    return {cause.full(), progress.changed, error && error->is_silent};
}

// Stops at the first failure. As the mode comes last, a failed write of the other keys doesn't
// switch the proxy on.
Result<> write_keys(ProxyStore const& store, std::vector<ProxyKey> const& keys, Wait const& wait) {
    for (auto const& key : keys) {
        // An argument of a child process is a C string and would end at the NUL.
        if (key.value.contains('\0')) return fail("the value of \"{}\" contains NUL", key.name);
        TRY(store.write(key, wait));
    }
    return {};
}

// Nothing if this desktop has no such store.
Result<std::optional<DesktopProxy>> read_store(ProxyStore const& store, Wait const& wait) {
    // Asks for the keys of both kinds of proxy, because it isn't known yet which one is in use.
    auto wanted = store.keys_of(Sysproxy());
    std::ranges::copy(store.keys_of(Autoproxy()), std::back_inserter(wanted));
    auto const stored = TRY(store.read(wanted, wait));
    return stored ? std::optional(store.setting_of(*stored)) : std::nullopt;
}

Result<> write_store(ProxyStore const& store, ProxySetting const& setting, ProxyScope const& scope,
                     Progress& progress, Wait const& wait) {
    if (scope.includes) {
        auto const proxy = TRY(read_store(store, wait));
        progress.has_store |= proxy.has_value();
        if (!proxy || !scope.includes(store.name(), proxy->in_use())) return {};
    }
    auto const wanted = keys_to_have(store, setting, scope.has_exceptions);
    auto const before = TRY(store.read(wanted, wait));
    // A missing store is no failure here: write_desktop_proxy decides that once it has tried them
    // all.
    if (!before) return {};
    progress.has_store = true;
    auto const to_write = differing(wanted, *before);
    if (to_write.empty()) return {};

    // A failure is held back until the keys are read again, since some may have changed before it.
    auto written = write_keys(store, to_write, wait);
    // Without a session bus gsettings exits with 0 and stores nothing: only reading back tells.
    auto after = store.read(wanted, wait);
    bool const turns_off = std::holds_alternative<ProxyOff>(setting);
    // The tool reported success but the store is as before, which is what happens once the
    // session's bus is gone. ProxyOff concerns only the mode, so the last key is the one to write.
    if (turns_off && written && after && *after == before) {
        // The next session must not find a proxy that has ended with this one.
        written = store.write_without_session(to_write.back(), wait);
        after = store.read(wanted, wait);
    }
    // If reading back fails, the keys count as changed: a caller is told of a partial write rather
    // than left to think that nothing happened.
    if (!after || *after != before) {
        progress.changed = true;
        store.announce_change(wait);
    }
    // The write's own failure goes first, as it says more than a failed reading or a lost key that
    // follows from it.
    TRY(written);
    auto const lost = differing(wanted, TRY(after).value_or(StoredKeys()));
    if (!lost.empty()) return fail("the desktop did not store its setting \"{}\"", lost.front().name);
    return {};
}

}  // namespace

std::string proxy_address(ProxySetting const& setting) {
    if (auto const* pac = std::get_if<Autoproxy>(&setting)) return pac->url.substr(0, pac->url.find('?'));
    auto const* fixed = std::get_if<Sysproxy>(&setting);
    return fixed ? fmt::format("{}:{}", fixed->host, fixed->port) : "";
}

bool browsers_follow_desktop_proxy() {
    // As Chromium decides, which knows MATE only by this variable. Some login managers set another value.
    auto const* session = std::getenv("DESKTOP_SESSION");
    if (session && std::string_view(session) == "mate") return true;
    if (is_session_of({"kde"})) return has_kde_tool();
    return is_session_of({"gnome", "x-cinnamon", "pantheon", "unity", "deepin", "ukui", "cosmic"});
}

Result<bool> open_browsers_miss_desktop_proxy(Wait const& wait) {
    if (!is_session_of({"kde"})) return false;
    auto const mode = kde_store().keys_of(ProxyOff{});
    auto const stored = TRY(kde_store().read(mode, wait));
    // An empty mode means that it has not been written yet. A store that doesn't exist gives
    // false.
    return stored && stored->at(mode.front().name).empty();
}

Result<DesktopProxy> read_desktop_proxy(Wait const& wait) {
    for (auto const* store : stores())
        if (auto const proxy = TRY(read_store(*store, wait))) return *proxy;
    return DesktopProxy();
}

Result<bool> desktop_proxy_matches(ProxySetting const& setting, Wait const& wait, bool has_exceptions) {
    for (auto const* store : stores()) {
        auto const wanted = keys_to_have(*store, setting, has_exceptions);
        auto const stored = TRY(store->read(wanted, wait));
        // A missing store has nothing to change, so a desktop without any store matches every
        // setting.
        if (stored && !differing(wanted, *stored).empty()) return false;
    }
    return true;
}

Result<FileChanges> follow_desktop_proxy() {
    auto const root = TRY(config_root());
    std::vector<std::filesystem::path> files;
    // Follows the files of all stores, not just of the one that is read, because
    // desktop_proxy_matches depends on each.
    for (auto const* store : stores()) std::ranges::copy(store->files(root), std::back_inserter(files));
    return FileChanges::follow(files);
}

Result<> write_desktop_proxy(ProxySetting const& setting, Wait const& wait, ProxyScope const& scope) {
    bool const turns_off = std::holds_alternative<ProxyOff>(setting);
    Progress progress;
    std::optional<Failure> first_failure;
    for (auto const* store : stores()) {
        auto written = write_store(*store, setting, scope, progress, wait);
        // The first failure is the one reported, even if turning off goes on and fails again in
        // the next store.
        if (!written && !first_failure) first_failure = written.failure();
        // Turning off goes on, so that as few clients as possible keep using the proxy.
        if (!written && !turns_off) break;
    }
    if (first_failure) return write_failure(*first_failure, progress);
    if (!progress.has_store && !turns_off)
        return ProxySettingsError{"this desktop has no proxy setting that Nimbro can change"};
    return {};
}

Result<> turn_off_desktop_proxy_at(std::vector<std::string> const& addresses, Wait const& wait) {
    return write_desktop_proxy(ProxyOff{}, wait, {.includes = [&](auto, ProxySetting const& current) {
                                   // Each store is judged by its own current address, so a proxy
                                   // that another program has set in one of them stays on. The
                                   // check for an empty address keeps a store that is off from
                                   // matching an empty string in the list.
                                   auto const address = proxy_address(current);
                                   return !address.empty() && std::ranges::count(addresses, address) != 0;
                               }});
}

}  // namespace tolmo
