/*
 * Builds the first runtime configuration, writes it to its file and has it validated. If one of
 * these steps fails, the base configuration takes its place, and the reason is kept together with
 * the runtime that is committed then. The page is told of that reason only while this same runtime
 * is in use. The mutex guards the kept reason, which later calls read or replace.
 */
#include "feat/startup_runtime.h"

#include "brask-tolmo-logging/log.h"
#include "utils/dirs.h"
#include "utils/yaml_file.h"

namespace tolmo {

Result<> StartupRuntime::prepare_runtime_config(Wait const& wait) {
    TRY(commit_runtime_config(wait));
    tell_of_fallback();
    return {};
}

void StartupRuntime::tell_of_fallback() {
    std::lock_guard guard(mutex_);
    // Compares pointers, not contents: as soon as another runtime is committed, the reason no
    // longer applies and nothing is posted.
    if (fallback_ && fallback_->runtime == needs_.config.runtime.data())
        needs_.events.post_notice(fallback_->notice.status, fallback_->notice.message);
}

void StartupRuntime::set_fallback_reason(std::string reason) {
    {
        std::lock_guard guard(mutex_);
        if (fallback_) fallback_->notice.message = std::move(reason);
    }
    // Comes after the block, since it locks the same mutex, which a thread can't lock twice.
    tell_of_fallback();
}

Result<> StartupRuntime::commit_runtime_config(Wait const& wait) {
    // A switch or a deletion of a profile meanwhile waits instead of being refused.
    auto const same_profile = TRY(needs_.config.profile_change_lock.lock(wait));
    auto const exclusive = TRY(needs_.updater.wait_for_exclusive_update(wait));
    if (TRY(needs_.port_fallback.ensure_mixed_port_available(exclusive, wait))) return {};
    auto notice = generate_and_validate_runtime_config(wait);
    if (notice) TRY(write_runtime_config());
    // Commits the draft only after a needed base configuration has been written, as a failed write
    // returns earlier. The pointer kept below is read after this, so it is that of the committed
    // runtime.
    needs_.config.runtime.apply();
    std::lock_guard guard(mutex_);
    if (notice) fallback_ = {*std::move(notice), needs_.config.runtime.data()};
    return {};
}

std::optional<StartupRuntime::Notice> StartupRuntime::generate_and_validate_runtime_config(Wait const& wait) {
    constexpr auto category = LogCategory::Config;
    if (auto built = needs_.generator.generate_runtime_config(wait); !built) {
        auto const& problem = built.failure().message();
        log_error(category, "生成运行时配置失败: {}", problem);
        return Notice{NoticeStatus::ConfigValidateBootError, problem};
    }
    log_debug(category, "生成运行时配置成功");
    auto yaml = needs_.generator.render_runtime_yaml();
    // A failed rendering takes the place of the write's result, so both end in the same notice.
    if (auto written = yaml ? needs_.generator.write_runtime_file(**yaml) : yaml.failure(); !written) {
        log_warn(category, "生成配置文件失败，使用默认配置: {}", written.failure().message());
        return Notice{NoticeStatus::ConfigValidateError, ""};
    }
    log_debug(category, "开始验证配置");
    auto outcome = needs_.validator.validate_runtime_config(*yaml, wait);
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
Result<> StartupRuntime::write_runtime_config() {
    auto const core = needs_.config.core_config.latest();
    // Only a draft so far; commit_runtime_config applies it.
    needs_.config.runtime.replace_draft({.config = core->config});
    return save_yaml(TRY(runtime_config_path()), core->config, "# Nimbro Runtime");
}

}  // namespace tolmo
