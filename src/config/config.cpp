/*
 * Builds the store from its files, hands out the right to change it, and writes the committed
 * values back at the end. Both kinds of update take the update lock first and then the change lock
 * that plain changes use, so they also wait for those. The returned Change owns the locks until it
 * is destroyed.
 */
#include "config/config.h"

#include "base/files.h"
#include "base/user_file.h"
#include "brask-tolmo-faults/fault.h"
#include "brask-tolmo-logging/log.h"
#include "utils/dirs.h"

namespace tolmo {

namespace {

template <class T>
void save_layer(Layer<T>& layer, Result<std::filesystem::path> const& file, Result<> (*save)(T const&)) {
    // An edit under way saves the file itself, and must not be undone there.
    auto const held = layer.lock_edits(Wait(std::chrono::milliseconds(500)));
    // If an edit holds the lock for longer than 500 ms, this layer is skipped.
    if (!held) return;
    auto const value = layer.data();
    // What the user has changed by hand, or must still mend there, counts at the next start.
    if (file && is_to_be_set_aside(*file) && is_stored(*value)) return;
    if (auto saved = save(*value); !saved) log_failure(LogCategory::Config, saved.failure());
}

}  // namespace

// Members are built in the order of their declaration: `documents` is ready for notices from the
// loading layers, and the settings take their ports from the core configuration loaded before
// them.
Config::Config(PostNotice const& post_notice)
    : documents(
          [post_notice](std::string const& text) { post_notice("document::not_taken_over", Failure(text)); }),
      core_config_file_(watch(brask_config_path())),
      settings_file_(watch(tolmo_config_path())),
      profiles_file_(watch(profiles_path())),
      core_config(load_core_config(documents)),
      settings(load_settings(*core_config.data(), documents)),
      profiles(load_profiles(documents)) {}

WatchedFile Config::watch(Result<std::filesystem::path> const& file) {
    return {file, [this, name = file ? shown(*file) : ""](std::filesystem::path const& copy) {
                documents.add({DocumentProblem::ChangedByHand, name, {}, "", shown(copy)});
            }};
}

Result<Change> Config::begin_change(Wait const& wait) {
    return Change(*this, TRY(change_lock_.lock(wait)), std::nullopt);
}

Result<Change> Config::begin_update(Wait const& wait) {
    auto update = update_lock_.try_lock();
    // try_lock() doesn't wait, so the call is refused even while the other update is itself still
    // waiting for the change lock.
    if (!update) return Failure(UpdateUnderWay()).with(Fault{FaultKind::ChangeUnderWay});
    return Change(*this, TRY(change_lock_.lock(wait)), std::move(update));
}

Result<Change> Config::begin_update_after_others(Wait const& wait) {
    auto update = TRY(update_lock_.lock(wait));
    return Change(*this, TRY(change_lock_.lock(wait)), std::move(update));
}

Result<> Config::change_settings(Change const&, std::function<void(ITolmo&)> const& edit) {
    // If the settings already have a draft, the edit builds on it, and apply() commits both
    // together.
    settings.draft_mut(edit);
    settings.apply();
    return save_settings(*settings.data());
}

// The first source with a port wins: a built configuration with 7890 outranks an override of 7900,
// which outranks both stored documents.
std::uint16_t Config::get_effective_mixed_port() const {
    // The stored documents may differ from each other, or hold a port that the core has not been given yet.
    if (auto const built = runtime.latest(); built->config) return IBraskTemp{*built->config}.mixed_port();
    if (auto port = runtime_mixed_port_override.load()) return port;
    if (auto port = settings.latest()->tolmo_mixed_port) return *port;
    return core_config.latest()->mixed_port();
}

void Config::save_committed_layers(Wait const& wait) {
    log_debug(LogCategory::Config, "save all draft data");
    {
        // The result isn't checked: after a timeout the saves still run, because they write
        // data(), which never shows a draft.
        auto const held_if_in_time = change_lock_.lock(wait);
        save_layer(core_config, brask_config_path(), save_core_config);
        save_layer(settings, tolmo_config_path(), save_settings);
    }
    save_layer(profiles, profiles_path(), save_profiles);
    log_info(LogCategory::Config, "save all draft data finished");
}

}  // namespace tolmo
