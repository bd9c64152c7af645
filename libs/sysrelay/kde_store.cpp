// The group "Proxy Settings" of KDE's file "kioslaverc".
#include <fmt/ranges.h>

#include "base/number.h"
#include "platform/address.h"
#include "sysrelay/bypass.h"
#include "sysrelay/proxy_store.h"

namespace tolmo {

namespace {

constexpr auto mode_key = "ProxyType";
constexpr auto script_key = "Proxy Config Script";
constexpr auto mode_off = "0", mode_fixed = "1", mode_pac = "2", mode_search = "3", mode_environment = "4";

std::string server_text(std::string_view scheme, Sysproxy const& fixed) {
    auto host = fixed.host.contains(':') ? fmt::format("[{}]", fixed.host) : fixed.host;
    return fmt::format("{}://{} {}", scheme, host, fixed.port);
}

// KDE compares the end of a host's name, so ".local" stands for "*.local".
std::string exceptions_text(std::string_view bypass) {
    auto entries = bypass_entries(bypass);
    for (auto& entry : entries)
        if (entry.starts_with("*.")) entry.erase(0, 1);
    return fmt::to_string(fmt::join(entries, ","));
}

std::string parse_exceptions(std::string_view text) {
    auto entries = bypass_entries(text);
    for (auto& entry : entries)
        if (entry.starts_with('.')) entry.insert(entry.begin(), '*');
    return fmt::to_string(fmt::join(entries, ";"));
}

// KDE writes "http://HOST PORT"; people also write "HOST:PORT".
Sysproxy parse_proxy_server(std::string_view text) {
    if (auto scheme = text.find("://"); scheme != text.npos) text.remove_prefix(scheme + 3);
    auto end = text.find_last_of(" :");
    auto port = end == text.npos ? std::nullopt : parse_decimal<std::uint16_t>(text.substr(end + 1));
    if (port) text = text.substr(0, end);
    return {.host = std::string(without_brackets(text)), .port = port.value_or(text.empty() ? 0 : 80)};
}

class KdeStore final : public ProxyStore {
    std::string_view name() const override { return "kioslaverc"; }
    std::string exceptions_key() const override { return "NoProxyFor"; }

    std::vector<ProxyKey> keys_of(ProxySetting const& setting) const override {
        if (auto const* pac = std::get_if<Autoproxy>(&setting))
            return {{script_key, pac->url}, {mode_key, mode_pac}};
        auto const* fixed = std::get_if<Sysproxy>(&setting);
        if (!fixed) return {{mode_key, mode_off}};
        return {{"httpProxy", server_text("http", *fixed)},
                {"httpsProxy", server_text("http", *fixed)},
                {"socksProxy", server_text("socks", *fixed)},
                {exceptions_key(), exceptions_text(fixed->bypass)},
                {"ReversedException", "false"},  // else only the exceptions would use the proxy
                {mode_key, mode_fixed}};
    }

    DesktopProxy setting_of(StoredKeys keys) const override {
        DesktopProxy setting{.fixed = parse_proxy_server(keys["httpProxy"])};
        setting.fixed.bypass = parse_exceptions(keys[exceptions_key()]);
        setting.fixed.enable = keys[mode_key] == mode_fixed;
        if (keys[mode_key] == mode_pac) setting.pac = {.url = keys[script_key]};
        if (keys[mode_key] == mode_search || keys[mode_key] == mode_environment) setting.pac = {};
        return setting;
    }

    Result<std::optional<StoredKeys>> read(std::vector<ProxyKey> const& wanted,
                                           Wait const& wait) const override {
        StoredKeys keys;
        for (auto const& key : wanted) {
            if (keys.contains(key.name)) continue;
            auto line = TRY(run_on_key("kreadconfig", key.name, {}, wait));
            if (!line) return std::nullopt;
            if (line->ends_with('\n')) line->pop_back();
            keys[key.name] = *line;
        }
        return keys;
    }

    Result<> write(ProxyKey const& key, Wait const& wait) const override {
        TRY(run_on_key("kwriteconfig", key.name, {"--", key.value}, wait));
        return {};
    }

    std::vector<std::filesystem::path> files(std::filesystem::path const& config_root) const override {
        return {config_root / "kioslaverc"};
    }

    // Without a session bus there is no client to tell.
    void announce_change(Wait const& wait) const override {
        (void)run_tool("gdbus",
                       {"emit", "--session", "--object-path", "/KIO/Scheduler", "--signal",
                        "org.kde.KIO.Scheduler.reparseSlaveConfiguration", "''"},
                       wait);
    }

    // The tools of both versions work on the same file.
    static Result<std::optional<std::string>> run_on_key(std::string_view tool, std::string const& key,
                                                         std::vector<std::string> arguments,
                                                         Wait const& wait) {
        arguments.insert(arguments.begin(),
                         {"--file", "kioslaverc", "--group", "Proxy Settings", "--key", key});
        for (int version : {6, 5})
            if (auto output = TRY(run_tool(fmt::format("{}{}", tool, version), arguments, wait)))
                return output;
        return std::nullopt;
    }
};

}  // namespace

ProxyStore const& kde_store() {
    static KdeStore const store;
    return store;
}

}  // namespace tolmo
