#include "core/manager/sidecar.h"

#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-task/retry.h"
#include "platform/sockets.h"
#include "utils/dirs.h"

namespace tolmo {

using namespace std::chrono_literals;

Result<> Sidecar::start_core_by_sidecar(LifecycleLock::Held const& held, Wait const& wait) {
    core_ = TRY(launch(TRY(needs_.generator.generate_runtime_file())));
    auto const token = needs_.run_state.mark_ready(held);
    followers_.run([this, core = core_, token](Wait const& wait) { follow(*core, token, wait); });
    if (auto ready = wait_core_ready(*core_, wait); !ready) {
        TRY(stop_core_by_sidecar(held, Wait(5s)));
        return ready;
    }
    needs_.run_state.set_running_mode(held, RunningMode::Sidecar);
    return {};
}

Result<> Sidecar::stop_core_by_sidecar(LifecycleLock::Held const& held, Wait const& wait) {
    needs_.run_state.mark_core_not_running(held);
    if (!core_) return {};
    TRY(core_->kill());
    if (!core_->wait_for_end(wait)) return wait.failure();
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
void Sidecar::follow(Child& core, Readiness token, Wait const& wait) {
    auto keep = [&](Child::Stream, std::string_view line) {
        needs_.logs.write_sidecar_line(line);
        needs_.output.push(std::string(line));
    };
    auto end = core.follow(keep, wait);
    if (!end) return;
    needs_.logs.write_sidecar_line(end->code ? fmt::format("Process terminated with code: {}", *end->code)
                                             : fmt::format("Process terminated by signal: {}", *end->signal));
    auto held = needs_.run_state.lifecycle_lock.lock(wait);
    if (!held || !needs_.run_state.end_ready(token)) return;
    needs_.output.clear();
    needs_.run_state.mark_core_not_running(*held);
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
