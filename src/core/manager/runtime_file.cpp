/*
 * Writes the runtime configuration to its file in the background and passes it on to the service
 * if the file is new. It works in two parts: the file is written within a change, so that no draft
 * gets into it, and the service is told after that change has ended.
 */
#include "core/manager/runtime_file.h"

#include "brask-tolmo-logging/log.h"
#include "config/config.h"
#include "core/manager/core_manager.h"
#include "core/manager/early_core.h"
#include "enhance/runtime_generator.h"
#include "utils/dirs.h"

namespace tolmo {

RuntimeFile::RuntimeFile(Needs needs)
    : needs_(needs), task_("runtime-file", std::bind_front(&RuntimeFile::update, this), [] {}) {}

void RuntimeFile::update(Wait const& wait) const {
    auto const& [config, run_state, generator, manager, exiting] = needs_;
    auto change = config.begin_change(wait);  // waits for one under way, whose draft would be written
    auto const mode = run_state.get_running_mode();
    if (!change || exiting || !config.runtime.data()->config) return;
    auto const file = runtime_config_path();
    // A missing file gives an empty stamp, so the first one written counts as new.
    auto const before = file ? stamp_of(*file).value_or({}) : FileStamp();
    auto const written = generator.write_runtime_file();
    if (!written) return log_failure(LogCategory::Config, written.failure());
    if (mode != RunningMode::NotRunning) remember_run(config, mode);
    // An unchanged stamp spares the service the update.
    bool const is_new = stamp_of(*written).value_or({}) != before;
    {
        auto const released = change.take();  // ends the change, since the service may be slow
    }
    if (is_new)
        if (auto const updated = manager.update_services_copy(wait); !updated)
            log_failure(LogCategory::Service, updated.failure());
}

}  // namespace tolmo
