#include "core/proxy_control/proxy_target.h"

#include "base/replace_all.h"
#include "base/saturated.h"
#include "base/white_space.h"
#include "config/tolmo.h"
#include "platform/address.h"

namespace tolmo {

namespace {

constexpr std::uint64_t usual_guard_seconds = 30;

constexpr std::string_view default_bypass_list =
    "localhost;127.*;192.168.*;10.*;172.16.*;172.17.*;172.18.*;172.19.*;172.20.*;172.21.*;172.22.*;172.23.*;"
    "172.24.*;172.25.*;172.26.*;172.27.*;172.28.*;172.29.*;172.30.*;172.31.*;*.local;<local>";

std::string build_bypass_list(bool use_default, std::string const& users_list) {
    if (users_list.empty()) return std::string(default_bypass_list);
    return use_default ? fmt::format("{};{}", default_bypass_list, users_list) : users_list;
}

ProxySetting desired_setting(ITolmo const& settings, std::uint16_t mixed_port, std::uint16_t server_port) {
    if (!settings.enable_system_proxy.value_or(false)) return ProxyOff{};
    // Not on `proxy_host`: the local server listens on the loopback address only.
    if (settings.proxy_auto_config.value_or(false))
        return Autoproxy{.url = fmt::format("http://127.0.0.1:{}{}", server_port, pac_path)};
    return Sysproxy{.host = std::string(without_brackets(settings.proxy_host.value_or("127.0.0.1"))),
                    .bypass = build_bypass_list(settings.use_default_bypass.value_or(true),
                                                settings.system_proxy_bypass.value_or("").str()),
                    .port = mixed_port};
}

}  // namespace

Duration ProxyTarget::guard_interval() const {
    return saturated<std::chrono::seconds>(
        std::max<std::uint64_t>(guard_seconds.value_or(usual_guard_seconds), 1));
}

ProxyTarget desired_proxy_target(ITolmo const& settings, std::uint16_t mixed_port,
                                 std::uint16_t server_port) {
    ProxyTarget target{.setting = desired_setting(settings, mixed_port, server_port)};
    if (target.is_on()) target.mixed_port = mixed_port;
    if (target.is_on() && settings.enable_proxy_guard.value_or(false))
        target.guard_seconds = settings.proxy_guard_duration.value_or(usual_guard_seconds);
    return target;
}

std::string pac_script(ITolmo const& settings, std::uint16_t mixed_port) {
    auto const own = settings.pac_file_content.value_or("").str();
    auto const script = is_blank(own) ? ITolmo::defaults().pac_file_content->str() : own;
    return replace_all(script, "%mixed-port%", std::to_string(mixed_port));
}

}  // namespace tolmo
