#include "base/files.h"
#include "base/mask.h"
#include "base/replace_all.h"
#include "base/utf8.h"
#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-runtime-bundle/core_home.h"
#include "core/validate/geo_data.h"
#include "core/validate/validator.h"
#include "corelink/core_words.h"
#include "data/yaml.h"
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

ValidationOutcome rejection(corelink::ReplacedGeoData const& geo_data, std::string const& config_file) {
    auto const config = read_core_yaml(read_text(config_file).value_or("")).value_or(Value());
    auto const* address = config["geox-url"].untagged()[geo_data.address].untagged().text();
    auto message = fmt::format("what was downloaded as {} can't be used", geo_data.file);
    Fault fault{FaultKind::GeoDataMissing,
                {{"said", message},
                 {"file", std::string(geo_data.file)},
                 {"address", address ? mask_url(*address) : "github.com"}}};
    return validation::Invalid{ValidationErrorKind::CoreRejected, std::move(message), std::move(fault)};
}

ValidationOutcome rejection(Failure const& no_geo_data) {
    auto message = no_geo_data.full();
    return validation::Invalid{ValidationErrorKind::CoreRejected, message,
                               Fault{FaultKind::CoreRejected, {{"said", message}}}};
}

}  // namespace

Result<ValidationOutcome> Validator::run_core_config_check(std::string const& file,
                                                           std::filesystem::path const& home,
                                                           Wait const& wait) const {
    constexpr auto category = LogCategory::Validate;
    if (needs_.exiting) {
        log_info(category, "应用正在退出，跳过验证");
        return ValidationOutcome(validation::Skipped{ValidationSkipReason::Exiting});
    }
    log_info(category, "开始验证配置文件: {}", file);
    auto core = needs_.core_name();
    log_info(category, "使用内核: {}", core);
    remove_misplaced_folders(home);
    auto folder = TRY(path_to_string(home));
    log_info(category, "验证目录: {}", folder);

    // Profiles may name files in the core's own folder by their full paths.
    auto const usual_folder = TRY(path_to_string(TRY(core_home_dir())));
    auto environment = core_environment();
    environment["SAFE_PATHS"] = usual_folder;

    auto program = core_program(core);
    if (!program)
        return retold(program.failure(), "failed to build validation command for core {}: {}", core,
                      program.failure().full());
    auto const check = [&] {
        return run_program({.path = *program,
                            .arguments = {"-t", "-d", folder, "-f", file},
                            .environment = environment,
                            .knows_our_environment = false,
                            .limits = core_check_limits},
                           wait);
    };
    auto run = check();
    if (run && run->code == 0 && corelink::replaced_geo_data(run->out)) run = check();
    if (wait.ended() && !run) return wait.failure();
    if (!run) {
        auto const why = run.failure().full();
        return retold(saying(why, run.failure()),
                      "failed to run validation core {} for config {} in data directory {}: {}", core, file,
                      folder, why);
    }

    for (auto* output : {&run->out, &run->err})
        *output = replace_all(std::move(*output), folder, usual_folder);
    log_info(category, "-------- 验证结果 --------");
    // As a decimal number for each byte: scripts that read the log may rely on this form.
    if (!run->err.empty()) {
        auto const errors = readable_core_output(run->err);
        auto const bytes = std::span(reinterpret_cast<unsigned char const*>(errors.data()), errors.size());
        log_info(category, "stderr输出:\n[{}]", fmt::join(bytes, ", "));
    }
    auto const rubbish = run->code == 0 ? corelink::replaced_geo_data(run->out) : std::nullopt;
    auto accepted = run->code == 0 && !corelink::reports_failure(run->err) && !rubbish;
    log_info(category, "{}", accepted ? "验证成功" : "发现错误，开始处理错误信息");
    log_info(category, "-------- 验证结束 --------");
    if (accepted) return ValidationOutcome();
    if (rubbish) return rejection(*rubbish, file);
    if (run->out.contains("can't initial "))
        if (auto const folder = make_geo_data_folder(); !folder) return rejection(folder.failure());
    return rejection(run.take());
}

}  // namespace tolmo
