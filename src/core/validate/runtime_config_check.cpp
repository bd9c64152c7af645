/*
 * Has the core check a configuration by writing it to a file and running the core on that. The
 * runtime configuration is checked one at a time, under a lock that also guards the fingerprint of
 * the last valid one; if text, core and geodata still match it, the core isn't started. Checks
 * made aside take no lock and use a file of their own, so they can run next to each other.
 */
#include <unistd.h>

#include "base/files.h"
#include "base/random.h"
#include "brask-tolmo-i18n/translation.h"
#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-runtime-bundle/destination.h"
#include "core/validate/validator.h"
#include "platform/child.h"
#include "utils/dirs.h"
#include "utils/home_entries.h"

namespace tolmo {

namespace {

constexpr auto category = LogCategory::Validate;

// A missing file counts as a state of its own, so a file that appears or vanishes changes the
// fingerprint.
std::optional<FileStamp> stamp_if_there(std::filesystem::path const& file) {
    auto stamp = stamp_of(file);
    return stamp ? std::optional(*stamp) : std::nullopt;
}

}  // namespace

Validator::Fingerprint Validator::runtime_fingerprint(std::shared_ptr<std::string const> yaml) const {
    Fingerprint all{.yaml = std::move(yaml), .core = needs_.core_name()};
    if (auto program = sibling_program(all.core)) all.files.push_back(stamp_if_there(*program));
    if (auto home = app_home_dir())
        for (auto name : runtime_geodata_files) all.files.push_back(stamp_if_there(*home / name));
    return all;
}

Result<ValidationOutcome> Validator::validate_runtime_config(std::shared_ptr<std::string const> const& yaml,
                                                             Wait const& wait) {
    auto only_one = runtime_check_.try_lock();
    if (!only_one) {
        log_info(category, "验证已在进行中，跳过新的验证请求");
        return ValidationOutcome(validation::Busy());
    }
    log_info(category, "生成临时配置文件用于验证");
    needs_.prepare_files(wait);
    // Taken after the files are prepared, so that their new stamps count, and before the core
    // runs: a file that changes during the check makes the next one start the core again.
    auto fingerprint = runtime_fingerprint(yaml);
    if (fingerprint == last_valid_) {
        log_info(category, "配置与上次通过验证的字节一致，跳过内核检查");
        return ValidationOutcome();
    }

    auto copy = TRY(home_path(HomeEntry::CheckedConfig));
    TRY(save_file_atomically(copy, text_to_check(*yaml), {.lasting = false}));
    Wait const limit(wait, needs_.time_limit());
    auto const checked = run_core_config_check(TRY(path_to_string(copy)), limit);
    // Only this check's own limit leads here. If the caller's wait has ended, the failure is
    // returned below.
    if (!checked && limit.timed_out() && !wait.ended()) {
        log_warn(category, "the check takes long, so the core starts without the profile");
        needs_.on_late_check(yaml);
        return ValidationOutcome(
            validation::Invalid{ValidationErrorKind::Timeout, std::string(translate("core.checkGoesOn"))});
    }
    auto outcome = TRY(checked);
    if (outcome.is_valid())
        last_valid_ = std::move(fingerprint);
    else if (!needs_.exiting)
        return outcome;  // the copy is kept for inspection
    std::error_code ignored;
    std::filesystem::remove(copy, ignored);
    return outcome;
}

Result<ValidationOutcome> Validator::check_aside(std::string_view yaml, Wait const& wait) const {
    // Named like an unfinished save, so that the next start removes what a killed program leaves.
    auto const copy = fmt::format("{}.tmp-{}-{}", TRY(home_path(HomeEntry::CheckedConfig)).native(), getpid(),
                                  random_text(21, "0123456789"));
    TRY(save_file_atomically(copy, text_to_check(yaml), {.lasting = false}));
    // Not wrapped in TRY, so that the copy is removed also when the check fails.
    auto outcome = run_core_config_check(copy, wait);
    (void)remove_file_if_exists(copy).ok();
    return outcome;
}

void Validator::remove_unfinished_check() {
    // Getting the lock means that no check is running, and a copy that is there was kept for
    // inspection. The lock is released at once.
    if (runtime_check_.try_lock()) return;
    std::error_code ignored;
    if (auto copy = home_path(HomeEntry::CheckedConfig)) std::filesystem::remove(*copy, ignored);
}

}  // namespace tolmo
