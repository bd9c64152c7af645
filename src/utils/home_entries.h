// All that the program keeps at the top of its data folder.
//
//     auto file = TRY(home_path(HomeEntry::EncryptionKey));
//
// The core runs in a folder of its own below it, since a subscription decides what the core reads and writes there.
#pragma once

#include "data/enumeration.h"
#include "utils/dirs.h"

namespace tolmo {

enum class HomeEntry : std::uint8_t {
    BaseConfig,
    Settings,
    ProfileList,
    DnsConfig,
    RuntimeConfig,
    CheckedConfig,
    AcceptedConfig,
    RefusedNodes,
    EarlyCore,
    ProxyAddresses,
    WindowState,
    DocumentNotices,
    InstanceRecord,
    InstanceLock,
    EncryptionKey,
    OwnerToken,
    IntervalsMigrated,
    ToldLeftOutKeys,
    ToldLeftOutNodes,
    ToldDiscardedKeys,
    ToldServiceUpdate,
    BackupSchedule,
    UpdateInstaller,
    // Folders:
    CoreHome,
    GeoData,
    LinkedFiles,
    Profiles,
    Icons,
    Logs,
    Page,
    UpdateCache,
    Backups,
    BackupStaging,
};
constexpr auto words(HomeEntry) {
    using enum HomeEntry;
    return std::array{
        word(BaseConfig, "config.yaml"),
        word(Settings, "tolmo.yaml"),
        word(ProfileList, "profiles.yaml"),
        word(DnsConfig, "dns_config.yaml"),
        word(RuntimeConfig, "brask-tolmo.yaml"),
        word(CheckedConfig, "brask-tolmo-check.yaml"),
        word(AcceptedConfig, ".accepted-config"),
        word(RefusedNodes, ".refused-nodes"),
        word(EarlyCore, ".early-core"),
        word(ProxyAddresses, ".proxy-addresses"),
        word(WindowState, "window_state.json"),
        word(DocumentNotices, "document_notices.json"),
        word(InstanceRecord, "singleton-instance.json"),
        word(InstanceLock, "singleton-instance.lock"),
        word(EncryptionKey, ".encryption_key"),
        word(OwnerToken, ".brask-tolmo-service-owner-token"),
        word(IntervalsMigrated, ".update-interval-migrated"),
        word(ToldLeftOutKeys, ".told-keys"),
        word(ToldLeftOutNodes, ".told-nodes"),
        word(ToldDiscardedKeys, ".told-discarded-keys"),
        word(ToldServiceUpdate, ".told-service-update"),
        word(BackupSchedule, ".backup-schedule"),
        word(UpdateInstaller, "update_installer"),
        word(CoreHome, "core"),
        word(GeoData, "geo-data"),
        word(LinkedFiles, "linked-files"),
        word(Profiles, "profiles"),
        word(Icons, "icons"),
        word(Logs, "logs"),
        word(Page, "page"),
        word(UpdateCache, "update_cache"),
        word(Backups, "brask-tolmo-nox-backup"),
        word(BackupStaging, "backup_staging"),
    };
}

inline Result<std::filesystem::path> home_path(HomeEntry entry) {
    return TRY(app_home_dir()) / text_of(entry);
}

// Renames what isn't a file or a folder as the program makes it, but a folder in a file's place, for example. With that, it
// couldn't start or would have no core. Documents that users edit are looked at when they are read.
void set_misplaced_entries_aside();

}  // namespace tolmo
