#include "brask-tolmo-logging/core_log_buffer.h"
#include "cmd/commands.h"
#include "core/service/service_core.h"
#include "feat/config_patcher.h"

namespace tolmo {

namespace {

ITolmo get_tolmo_config(Config& config, Wait const&) { return *config.settings.data(); }

// A failure names what was asked of the system's proxy, if anything was.
Result<> patch_tolmo_config(ConfigPatcher& patcher, Wait const& wait, ITolmo const& payload) {
    auto patched = patcher.patch_tolmo(payload, wait);
    if (patched || !payload.enable_system_proxy) return patched;
    auto failure = to_command_failure(patched.failure(), {.with_causes = true, .proxy_code = true});
    failure.operation = *payload.enable_system_proxy ? FailedOperation::SystemProxyEnable
                                                     : FailedOperation::SystemProxyDisable;
    return failure;
}

BraskInfo get_brask_info(Config& config, Wait const&) {
    return BraskInfo::from_config(config.core_config.data()->config);
}

std::optional<Text> get_brask_mode(Config& config, Wait const&) {
    return config.core_config.data()->get_mode();
}

}  // namespace

std::span<Command const> config_commands() {
    static constexpr Command rows[] = {
        command<get_brask_info>("get_brask_info").may_fail(),
        command<&ConfigPatcher::patch_brask_config>("patch_brask_config", {"payload"})
            .fails("BRASK_CONFIG_UPDATE_FAILED")
            .or_proxy_code(),
        command<get_core_logs>("get_brask_logs").may_fail(),
        command<get_brask_mode>("get_brask_mode")
            .may_fail()
            .doc(" Reads the saved mode without depending on strict mihomo `/configs` deserialization."),
        command<get_tolmo_config>("get_tolmo_config").may_fail().doc(" 获取Tolmo配置"),
        command<patch_tolmo_config>("patch_tolmo_config", {"payload"}).or_proxy_code().doc(" 修改Tolmo配置"),
    };
    return rows;
}

}  // namespace tolmo
