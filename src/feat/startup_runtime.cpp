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

// Gives what the user must know if the profile's configuration can't be used.
std::optional<Notice> generate(RuntimeGenerator& generator, Wait const& wait) {
    if (auto built = generator.generate_runtime_config(wait); !built) {
        auto const& problem = built.failure().message();
        log_error(LogCategory::Config, "生成运行时配置失败: {}", problem);
        return Notice{NoticeStatus::ConfigValidateBootError, problem};
    }
    if (auto written = generator.generate_runtime_file(); !written) {
        log_warn(LogCategory::Config, "生成配置文件失败，使用默认配置: {}", written.failure().message());
        return Notice{NoticeStatus::ConfigValidateError, ""};
    }
    log_debug(LogCategory::Config, "生成运行时配置成功");
    return std::nullopt;
}

Result<> write_base_config_alone(Config& config) {
    auto const core = config.core_config.latest();
    config.runtime.replace_draft({.config = core->config});
    return save_yaml(TRY(runtime_config_path()), core->config, "# Nimbro Runtime");
}

// Gives what the user must know, if anything.
Result<std::optional<Notice>> settle_runtime_config(Config& config, RuntimeGenerator& generator,
                                                    Wait const& wait) {
    auto held = TRY(config.config_change_lock.lock(wait));
    auto notice = generate(generator, wait);
    if (notice) TRY(write_base_config_alone(config));
    config.runtime.apply();
    return notice;
}

}  // namespace

Result<> prepare_runtime_config(Config& config, RuntimeGenerator& generator, PageEvents& events,
                                Wait const& wait) {
    auto notice = TRY(settle_runtime_config(config, generator, wait));
    if (!notice) return {};
    events.post_notice(notice->status, notice->message);
    // Once more for a page that was still loading.
    if (sleep_for(std::chrono::seconds(2), wait)) events.post_notice(notice->status, notice->message);
    return {};
}

}  // namespace tolmo
