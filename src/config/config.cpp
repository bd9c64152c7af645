#include "config/config.h"

#include "base/files.h"
#include "brask-tolmo-logging/log.h"
#include "data/json.h"
#include "utils/dirs.h"

namespace tolmo {

namespace {

bool same(IBraskTemp const& a, IBraskTemp const& b) { return a.config == b.config; }
template <Record T>
bool same(T const& a, T const& b) {
    return write_json(a) == write_json(b);
}

template <class T>
void save_layer(Draft<T>& layer, T const& loaded, Result<std::filesystem::path> const& file,
                Result<> (*save)(T const&), Wait const& wait) {
    // An edit under way saves the file too: it must not be undone there.
    auto const editing = layer.lock_edits(wait);
    auto value = layer.data();
    // Defaults that took the place of a file that couldn't be read are no reason to touch it.
    if (file && is_to_be_set_aside(*file) && same(*value, loaded)) return;
    if (auto saved = save(*value); !saved) log_failure(LogCategory::Config, saved.failure());
}

}  // namespace

Config::Config(PostNotice const& post_notice)
    : core_config(load_core_config(post_notice)),
      settings(load_settings()),
      profiles(load_profiles()),
      loaded_core_config_(core_config.data()),
      loaded_settings_(settings.data()),
      loaded_profiles_(profiles.data()) {}

Result<Change> Config::begin_change(Wait const& wait, ChangeKind kind) {
    auto held = TRY(change_lock_.lock(wait));
    changes_only_settings_ = kind == ChangeKind::Settings;
    return Change(*this, std::move(held));
}

Result<Change> Config::begin_change_soon(Wait const& wait) {
    Wait const moment(wait, std::chrono::milliseconds(300));
    auto change = begin_change(moment);
    if (change || wait.ended()) return change;
    return ChangeUnderWay{};
}

Result<Change> Config::begin_settings_change(Wait const& wait) {
    auto change = changes_only_settings_ ? begin_change(wait) : begin_change_soon(wait);
    if (change) changes_only_settings_ = true;
    return change;
}

Result<> Config::change_settings(Change const&, std::function<void(ITolmo&)> const& edit) {
    settings.draft_mut(edit);
    settings.apply();
    return save_settings(*settings.data());
}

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
        auto const held_if_in_time = change_lock_.lock(wait);
        save_layer(core_config, *loaded_core_config_, brask_config_path(), save_core_config, wait);
        save_layer(settings, *loaded_settings_, tolmo_config_path(), save_settings, wait);
    }
    save_layer(profiles, *loaded_profiles_, profiles_path(), save_profiles, wait);
    log_info(LogCategory::Config, "save all draft data finished");
}

}  // namespace tolmo
