// Puts the files of a backup back, and applies them to the store, the system proxy and the core.
// This machine's WebDAV settings stay, and so do files that the archive doesn't hold. An archive can
// neither name a start-up script nor replace the present one's text. Who may reach the core's interface, the
// dashboards, the proxy's host and the PAC script stay as they are. Files that the archive's own list of profiles
// names and that it lacks are told in a notice.
//
// The archive is unpacked and checked aside first: a broken one changes nothing. If the core can't be
// started with a sound one, the restore fails but its files stay. Other effects of the restored settings,
// such as a hotkey that is taken, are only logged when they fail. A restored port that another program has
// is replaced for this session.
//
//     TRY(restore.restore_local_backup(wait, "linux-backup-2025-03-01_14-05-09.zip"));
#pragma once

#include "config/config.h"

namespace tolmo {

class ConfigPatcher;
class Changes;
class MixedPortFallback;
class PageEvents;
class ProfileTimer;
class Reconciler;
class RuntimeUpdater;
class ChosenNodes;
class StagedArchive;
class UsableRuntime;

class BackupRestore {
public:
    struct Needs {
        Config& config;
        Changes& changes;
        RuntimeUpdater& updater;
        UsableRuntime& usable_runtime;
        Reconciler& reconciler;
        ConfigPatcher& patcher;
        MixedPortFallback& port_fallback;
        ChosenNodes& chosen_nodes;
        ProfileTimer& timer;
        PageEvents& events;
    };
    explicit BackupRestore(Needs needs) : needs_(needs) {}

    Result<> restore_local_backup(Wait const& wait, std::string const& filename);
    Result<> restore_backup_archive(std::filesystem::path const& archive, Wait const& wait);

private:
    Result<> restore_within(Change& change, StagedArchive const& staged, Wait const& wait);
    Result<> replace_store(Change const&, StagedArchive const& staged, Wait const& wait);

    Needs const needs_;
};

}  // namespace tolmo
