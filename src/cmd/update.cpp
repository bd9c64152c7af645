/*
 * Lets the page look for a program update, install it, and replace the core binary. The check only
 * reports a version, which the page hands back to `install_update`; progress of that download goes
 * out through a channel, whereas progress of the core's upgrade is asked for by a command. Both
 * downloads have a separate command to cancel them.
 */
#include "cmd/commands.h"
#include "core/update/update_control.h"
#include "feat/core_upgrade.h"
#include "feat/update_install.h"

namespace tolmo {

namespace {

struct AvailableUpdate {
    std::string version;
    std::optional<std::string> notes;
    static constexpr auto fields =
        std::array{field<&AvailableUpdate::version>(), field<&AvailableUpdate::notes>().omitted()};
};

Result<std::optional<AvailableUpdate>> check_for_update(UpdateControl& control, Wait const& wait) {
    auto const update = TRY(control.updater.check(wait));
    // No update is a success without a value, so the page can tell it from a check that failed.
    if (!update) return std::nullopt;
    return AvailableUpdate{update->version, update->notes};
}

Result<InstallUpdateOutcome> install_update(UpdateInstall& install, Wait const& wait, std::string version,
                                            ChannelOf<DownloadEvent> on_event) {
    // Holds `on_event` by reference, so it may be used only until `run_update_install` returns.
    auto send = [&](DownloadEvent const& event, Wait const& until) { on_event.send(event, until); };
    return install.run_update_install(version, send, wait);
}

}  // namespace

std::span<Command const> update_commands() {
    static constexpr Command rows[] = {
        command<check_for_update>("plugin:updater|check").fails_as_text(),
        command<install_update>("install_update", {"version", "on_event"}),
        command<&UpdateInstall::cancel_update_download>("cancel_update_download"),
        command<&CoreUpgrade::upgrade_brask_core>("upgrade_brask_core", {"force"})
            .fails("CORE_UPGRADE_FAILED")
            .doc(" Replaces the managed core binary atomically instead of letting mihomo overwrite itself."),
        command<&CoreUpgrade::get_core_upgrade_progress>("get_core_upgrade_progress"),
        command<&CoreUpgrade::cancel_core_upgrade>("cancel_core_upgrade"),
    };
    return rows;
}

}  // namespace tolmo
