#include "feat/backup.h"

#include "cmd/commands.h"
#include "feat/restore.h"
#include "feat/webdav_backup.h"

namespace tolmo {

std::span<Command const> backup_commands() {
    static constexpr Command rows[] = {
        command<create_local_backup>("create_local_backup"),
        command<list_local_backup>("list_local_backup"),
        command<delete_local_backup>("delete_local_backup", {"filename"}),
        command<&BackupRestore::restore_local_backup>("restore_local_backup", {"filename"}).or_proxy_code(),
        command<import_local_backup>("import_local_backup", {"source"}),
        command<export_local_backup>("export_local_backup", {"filename", "destination"}),
        command<&WebDavBackups::save_webdav_config>("save_webdav_config", {"url", "username", "password"}),
        command<&WebDavBackups::create_backup_and_upload_webdav>("create_webdav_backup"),
        command<&WebDavBackups::list_webdav_backup>("list_webdav_backup"),
        command<&WebDavBackups::delete_webdav_backup>("delete_webdav_backup", {"filename"}),
        command<&WebDavBackups::restore_webdav_backup>("restore_webdav_backup", {"filename"}).or_proxy_code(),
    };
    return rows;
}

}  // namespace tolmo
