#include "core/proxy_control/proxy_target.h"

#include "base/replace_all.h"
#include "base/saturated.h"
#include "base/white_space.h"
#include "config/tolmo.h"
#include "platform/address.h"

namespace tolmo {

namespace {

constexpr std::uint64_t usual_guard_seconds = 30;

// GNOME's terminals make `no_proxy` of it. There, wget and Python's urllib know no ranges, so 127.0.0.1 is named too, and
// Python's httpx fails at ranges of IPv6.
constexpr std::string_view default_bypass_list =
    "localhost;127.0.0.1;127.*;192.168.*;10.*;172.16.*;172.17.*;172.18.*;172.19.*;172.20.*;172.21.*;172.22.*;"
    "172.23.*;172.24.*;172.25.*;172.26.*;172.27.*;172.28.*;172.29.*;172.30.*;172.31.*;"
    "::1;*.local;*.lan;*.home.arpa;<local>";

std::string build_bypass_list(bool use_default, std::string const& users_list) {
    if (users_list.empty()) return std::string(default_bypass_list);
    return use_default ? fmt::format("{};{}", default_bypass_list, users_list) : users_list;
}

ProxySetting desired_setting(ITolmo const& settings, std::uint16_t mixed_port, std::uint16_t server_port,
                             std::uint64_t script_number) {
    if (!value_of<&ITolmo::enable_system_proxy>(settings)) return ProxyOff{};
    // Not on `proxy_host`: the local server listens on the loopback address only.
    if (value_of<&ITolmo::proxy_auto_config>(settings))
        return Autoproxy{.url =
                             fmt::format("http://127.0.0.1:{}{}?{}", server_port, pac_path, script_number)};
    return Sysproxy{.host = std::string(without_brackets(value_of<&ITolmo::proxy_host>(settings))),
                    .bypass = build_bypass_list(value_of<&ITolmo::use_default_bypass>(settings),
                                                value_of<&ITolmo::system_proxy_bypass>(settings).str()),
                    .port = mixed_port};
}

}  // namespace

Duration ProxyTarget::guard_interval() const {
    return saturated<std::chrono::seconds>(
        std::max<std::uint64_t>(guard_seconds.value_or(usual_guard_seconds), 1));
}

ProxyTarget desired_proxy_target(ITolmo const& settings, std::uint16_t mixed_port, std::uint16_t server_port,
                                 std::uint64_t script_number) {
    ProxyTarget target{.setting = desired_setting(settings, mixed_port, server_port, script_number)};
    if (!target.is_on()) return target;
    target.mixed_port = mixed_port;
    target.script_number = script_number;
    if (value_of<&ITolmo::enable_proxy_guard>(settings))
        target.guard_seconds = value_of<&ITolmo::proxy_guard_duration>(settings);
    return target;
}

std::string pac_script(ITolmo const& settings, std::uint16_t mixed_port) {
    auto const own = value_of<&ITolmo::pac_file_content>(settings).str();
    auto const script = is_blank(own) ? std::string(default_pac_script) : own;
    return replace_all(script, "%mixed-port%", std::to_string(mixed_port));
}

}  // namespace tolmo
