// Backups on the user's WebDAV server, in the folder "brask-tolmo-nox-backup" below its address.
// A `filename` is a plain name, not percent-encoded and never a path.
//
//     TRY(webdav_backups.create_backup_and_upload_webdav(wait));
#pragma once

#include "core/backup/webdav_client_cache.h"
#include "data/record.h"
#include "webdav/client.h"

namespace tolmo {

class BackupRestore;
class Config;
struct ProductSettings;

struct WebDavFile {
    std::string href;           // as the server wrote it
    std::string last_modified;  // RFC 3339, in UTC

    static constexpr auto fields = std::array{
        field<&WebDavFile::href>(),
        field<&WebDavFile::last_modified>().converted(),
    };
};

class WebDavBackups {
public:
    struct Needs {
        Config& config;
        BackupRestore& restore;
        ProductSettings const& product;
    };
    explicit WebDavBackups(Needs needs) : needs_(needs) {}

    Result<> save_webdav_config(Wait const& wait, Text url, Text username, Text password);
    Result<> create_backup_and_upload_webdav(Wait const& wait);
    Result<std::vector<WebDavFile>> list_webdav_backup(Wait const& wait);
    Result<> delete_webdav_backup(Wait const& wait, std::string const& filename);
    Result<> restore_webdav_backup(Wait const& wait, std::string const& filename);

private:
    enum class WebDavOperation { Upload, Download, List, Delete };

    // The first client of each kind creates the folder on the server.
    Result<webdav::Client> get_client(WebDavOperation kind, Wait const& wait);
    Result<> upload(std::filesystem::path const& archive, Wait const& wait);
    Result<> download(std::string const& filename, std::filesystem::path const& target, Wait const& wait);

    Needs const needs_;
    WebDavClientCache<webdav::Client> clients_;
};

}  // namespace tolmo
