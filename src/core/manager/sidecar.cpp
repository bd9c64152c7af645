#include "core/manager/sidecar.h"

#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-task/retry.h"
#include "platform/sockets.h"
#include "utils/dirs.h"

namespace tolmo {

using namespace std::chrono_literals;

Result<> Sidecar::start_core_by_sidecar(Wait const& wait) {
    auto const alone = TRY(lifecycle_.lock(wait));
    TRY(end_core(wait));
    core_ = TRY(launch(TRY(needs_.generator.generate_runtime_file())));
    mode_ = RunningMode::Sidecar;
    follower_.emplace(needs_.pool);
    follower_->run([this, core = core_](Wait const& wait) { follow(*core, wait); });
    auto ready = wait_core_ready(*core_, wait);
    if (!ready) TRY(core_->kill());
    return ready;
}

Result<> Sidecar::end_core(Wait const& wait) {
    if (!core_) return {};
    TRY(core_->kill());
    if (!core_->wait_for_end(wait)) return wait.failure();
    follower_.reset();
    core_.reset();
    return {};
}

Result<std::shared_ptr<Child>> Sidecar::launch(std::filesystem::path const& runtime_file) {
    auto const name = needs_.config.settings.latest()->brask_core.value_or(core_builds.front());
    auto const home = TRY(app_home_dir());
    return Child::start({.path = TRY(sibling_program(name)),
                         .arguments = {"-d", home, "-f", runtime_file, core_socket_option,
                                       *needs_.core.config().socket_path}})
        .context("failed to start sidecar core {} with config {} and data directory {}", name,
                 runtime_file.string(), home.string());
}

// To its end, which comes at the latest with ours.
void Sidecar::follow(Child& core, Wait const& wait) {
    auto keep = [&](Child::Stream, std::string_view line) {
        needs_.logs.write_sidecar_line(line);
        needs_.output.push(std::string(line));
    };
    auto end = core.follow(keep, wait);
    mode_ = RunningMode::NotRunning;
    if (!end) return;
    needs_.logs.write_sidecar_line(end->code ? fmt::format("Process terminated with code: {}", *end->code)
                                             : fmt::format("Process terminated by signal: {}", *end->signal));
    needs_.output.clear();
}

Result<> Sidecar::wait_core_ready(Child const& core, Wait const& wait) {
    constexpr RetryPolicy policy{.attempts = 30, .delay = 100ms};
    return retry(policy, wait,
                 [&](Attempt& attempt) -> Result<> {
                     attempt.give_up = core.wait_for_end(Wait(Duration::zero()));
                     auto answer = needs_.core.get_version(Wait(wait, 400ms));
                     if (answer) return {};
                     log_debug(LogCategory::Core, "sidecar readiness probe {}/{} failed: {}",
                               attempt.index + 1, policy.attempts, answer.failure().full());
                     return answer.failure();
                 })
        .context("Mihomo API did not become ready");
}

}  // namespace tolmo
