#include "feat/startup_runtime.h"

#include "brask-tolmo-logging/log.h"
#include "utils/dirs.h"
#include "utils/yaml_file.h"

namespace tolmo {

namespace {

struct Notice {
    NoticeStatus status;
    std::string message;
};

// Returns a notice if the profile's configuration can't be used.
std::optional<Notice> generate(RuntimeGenerator& generator, Validator& validator, Wait const& wait) {
    constexpr auto category = LogCategory::Config;
    if (auto built = generator.generate_runtime_config(wait); !built) {
        auto const& problem = built.failure().message();
        log_error(category, "生成运行时配置失败: {}", problem);
        return Notice{NoticeStatus::ConfigValidateBootError, problem};
    }
    log_debug(category, "生成运行时配置成功");
    auto yaml = generator.render_runtime_yaml();
    if (auto written = yaml ? generator.write_runtime_file(**yaml) : yaml.failure(); !written) {
        log_warn(category, "生成配置文件失败，使用默认配置: {}", written.failure().message());
        return Notice{NoticeStatus::ConfigValidateError, ""};
    }
    log_debug(category, "开始验证配置");
    auto outcome = validator.validate_runtime_config(**yaml, wait);
    if (!outcome) {
        log_warn(category, "验证过程执行失败: {}", outcome.failure().full());
        return Notice{NoticeStatus::ConfigValidateProcessTerminated, ""};
    }
    if (!outcome->is_valid()) {
        log_warn(category, "[首次启动] 配置验证未通过，使用默认最小配置启动: {}", outcome->text());
        return Notice{NoticeStatus::ConfigValidateBootError, outcome->text()};
    }
    log_debug(category, "配置验证成功");
    return std::nullopt;
}

// The base configuration alone, in the place of one that can't be used.
Result<> write_runtime_config(Config& config) {
    auto const core = config.core_config.latest();
    config.runtime.replace_draft({.config = core->config});
    return save_yaml(TRY(runtime_config_path()), core->config, "# Nimbro Runtime");
}

// Returns a notice if it had to fall back to the base configuration.
Result<std::optional<Notice>> commit_runtime_config(Config& config, RuntimeGenerator& generator,
                                                    Validator& validator, RuntimeUpdater& updater,
                                                    MixedPortFallback& port_fallback, Wait const& wait) {
    // A switch or a deletion of a profile meanwhile waits instead of being refused.
    auto const same_profile = TRY(config.profile_change_lock.lock(wait));
    auto const exclusive = TRY(updater.wait_for_exclusive_update(wait));
    if (TRY(port_fallback.ensure_mixed_port_available(exclusive, wait))) return std::optional<Notice>();
    auto notice = generate(generator, validator, wait);
    if (notice) TRY(write_runtime_config(config));
    config.runtime.apply();
    return notice;
}

}  // namespace

Result<> prepare_runtime_config(Config& config, RuntimeGenerator& generator, Validator& validator,
                                RuntimeUpdater& updater, MixedPortFallback& port_fallback, PageEvents& events,
                                Wait const& wait) {
    auto notice = TRY(commit_runtime_config(config, generator, validator, updater, port_fallback, wait));
    if (!notice) return {};
    events.post_notice(notice->status, notice->message);
    // Once more for a page that was still loading.
    if (sleep_for(std::chrono::seconds(2), wait)) events.post_notice(notice->status, notice->message);
    return {};
}

}  // namespace tolmo
