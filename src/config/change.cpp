/*
 * Ends a change of the configuration by committing its drafts or dropping them. commit() writes
 * the files first and applies the layers only when each write has worked, so a failed one leaves
 * the committed values alone. The destructor discards whatever was not committed, before the locks
 * are released.
 */
#include "config/change.h"

#include "config/config.h"
#include "config/snapshot.h"
#include "utils/dirs.h"

namespace tolmo {

Change::Change(Config& config, ChangeLock::Held held, std::optional<UpdateLock::Held> update)
    : config_(&config),
      update_(std::move(update)),
      held_(std::move(held)),
      earlier_port_override_(config.runtime_mixed_port_override) {}

// The null left in `other` keeps its destructor from discarding drafts that now belong to this
// object.
Change::Change(Change&& other) noexcept
    : config_(std::exchange(other.config_, nullptr)),
      update_(std::move(other.update_)),
      held_(std::move(other.held_)),
      earlier_port_override_(other.earlier_port_override_) {}

Change::~Change() {
    if (config_) discard();
}

Result<> Change::commit() {
    auto& core_config = config_->core_config;
    auto& settings = config_->settings;
    ConfigSnapshot files;
    auto const save = [&]() -> Result<> {
        if (core_config.has_draft()) {
            // The snapshot must take in the file before the save replaces it.
            TRY(files.add(TRY(brask_config_path())));
            TRY(save_core_config(*core_config.latest()));
        }
        if (!settings.has_draft()) return {};
        TRY(files.add(TRY(tolmo_config_path())));
        return save_settings(*settings.latest());
    };
    if (auto const saved = save(); !saved) {
        auto const restored = files.restore();
        if (restored) return saved;
        return saved.failure().context(
            fmt::format("the rollback that followed also failed: {}", restored.failure().full()));
    }
    core_config.apply();
    settings.apply();
    config_->runtime.apply();
    // Moves the way back: after a commit with 7900, discard() returns to 7900, not to the earlier
    // 0.
    earlier_port_override_ = config_->runtime_mixed_port_override;
    return {};
}

void Change::discard() {
    config_->core_config.discard();
    config_->settings.discard();
    config_->profiles.discard();
    config_->runtime.discard();
    config_->runtime_mixed_port_override = earlier_port_override_;
}

}  // namespace tolmo
