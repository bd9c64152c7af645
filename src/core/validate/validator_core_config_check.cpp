#include <fmt/ranges.h>

#include "base/files.h"
#include "base/replace_all.h"
#include "base/utf8.h"
#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-runtime-bundle/core_home.h"
#include "core/validate/validator.h"
#include "corelink/core_words.h"
#include "platform/child.h"
#include "platform/core_command.h"
#include "platform/core_output.h"
#include "utils/core_program.h"
#include "utils/dirs.h"

namespace tolmo {

namespace {

std::string readable_or_nothing(std::string_view output) {
    return find_invalid_utf8(output) ? "" : readable_core_output(output);
}

ValidationOutcome rejection(ProgramResult run) {
    using enum ValidationErrorKind;
    if (run.was_too_slow)
        return validation::Invalid{ProcessTerminated, readable_or_nothing(run.out),
                                   Fault{FaultKind::CheckTimeExceeded}};
    std::string message;
    if (!run.out.empty())
        message = readable_or_nothing(run.out.append(corelink::crash_reason(run.err)));
    else if (!run.err.empty())
        message = readable_or_nothing(run.err);
    else if (run.code)
        message = fmt::format("验证进程异常退出，退出码: {}", *run.code);
    else
        message =
            "验证进程被终止，请检查是否有安全软件阻止了内核运行，或电脑 CPU/运行环境是否支持该内核程序。";
    if (!run.code) return validation::Invalid{ProcessTerminated, std::move(message)};
    std::optional fault = corelink::fault_in(message);
    if (message.empty()) fault = Fault{FaultKind::RejectedWithoutReason};
    if (run.out.empty() && run.err.empty()) fault = Fault{FaultKind::ProcessTerminated};
    if (fault == Fault{FaultKind::CoreRejected}) fault.reset();  // which the outcome's kind says
    return validation::Invalid{CoreRejected, std::move(message), std::move(fault)};
}

}  // namespace

Result<ValidationOutcome> Validator::run_core_config_check(std::string const& file,
                                                           std::filesystem::path const& home,
                                                           Wait const& wait, LogLevel level) const {
    constexpr auto category = LogCategory::Validate;
    if (needs_.exiting) {
        log_tagged(level, category, "应用正在退出，跳过验证");
        return ValidationOutcome(validation::Skipped{ValidationSkipReason::Exiting});
    }
    log_tagged(level, category, "开始验证配置文件: {}", file);
    auto core = needs_.core_name();
    log_tagged(level, category, "使用内核: {}", core);
    remove_unusable_files(home);
    auto folder = TRY(path_to_string(home));
    log_tagged(level, category, "验证目录: {}", folder);

    // Profiles may name files in the core's own folder by their full paths.
    auto const usual_folder = TRY(path_to_string(TRY(core_home_dir())));
    auto environment = core_environment();
    environment["SAFE_PATHS"] = usual_folder;

    auto program = core_program(core);
    if (!program)
        return retold(program.failure(), "failed to build validation command for core {}: {}", core,
                      program.failure().full());
    auto run = run_program({.path = *program,
                            .arguments = {"-t", "-d", folder, "-f", file},
                            .environment = environment,
                            .knows_our_environment = false,
                            .limits = core_check_limits},
                           wait);
    if (wait.ended() && !run) return wait.failure();
    if (!run) {
        auto const why = run.failure().full();
        return retold(saying(why, run.failure()),
                      "failed to run validation core {} for config {} in data directory {}: {}", core, file,
                      folder, why);
    }

    for (auto* output : {&run->out, &run->err})
        *output = replace_all(std::move(*output), folder, usual_folder);
    log_tagged(level, category, "-------- 验证结果 --------");
    // As a decimal number for each byte: scripts that read the log may rely on this form.
    if (!run->err.empty()) {
        auto const errors = readable_core_output(run->err);
        auto const bytes = std::span(reinterpret_cast<unsigned char const*>(errors.data()), errors.size());
        log_tagged(level, category, "stderr输出:\n[{}]", fmt::join(bytes, ", "));
    }
    auto accepted = run->code == 0 && !corelink::reports_failure(run->err);
    log_tagged(level, category, "{}", accepted ? "验证成功" : "发现错误，开始处理错误信息");
    log_tagged(level, category, "-------- 验证结束 --------");
    return accepted ? ValidationOutcome() : rejection(run.take());
}

}  // namespace tolmo
