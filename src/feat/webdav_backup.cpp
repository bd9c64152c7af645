/*
 * Carries backups to and from the user's WebDAV server, lists and deletes them there, and saves
 * the login. The methods that talk to the server take a client from `get_client`, whose `connect`
 * also makes sure that the remote folder is there, and send their requests through `within`. That
 * helper limits the time of a request and matches a refusal to a Fault. The operations share the
 * clients in `clients_`, which are reset when the login changes, the folder can't be made or an
 * upload fails.
 */
#include "feat/webdav_backup.h"

#include <fmt/chrono.h>

#include "base/files.h"
#include "base/folder.h"
#include "brask-tolmo-faults/fault.h"
#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-task/retry.h"
#include "context/product.h"
#include "core/backup/archive.h"
#include "feat/restore.h"
#include "http/status.h"
#include "tracing-marlow/span.h"

namespace tolmo {

using namespace std::chrono_literals;

namespace {

constexpr std::string_view remote_folder = "brask-tolmo-nox-backup";
constexpr auto transfer_time = 300s, request_time = 30s;
constexpr auto upload_pause = 500ms;
// The shift adds 67,108,864 bytes (64 MiB) to `largest_backup`.
constexpr std::uint64_t largest_download = largest_backup + (64 << 20);  // with room for the entries' headers

// "a.zip" becomes "brask-tolmo-nox-backup/a.zip". An empty name leaves "brask-tolmo-nox-backup/",
// which `list_remote_folder` uses to address the folder itself.
std::string remote_path(std::string_view filename) { return fmt::format("{}/{}", remote_folder, filename); }

// A server answers the deletion of an empty name by removing the folder with all backups.
Result<> check_name(std::string const& filename) {
    if (!is_bare_file_name(filename)) return fail("Invalid backup file name: {:?}", filename);
    return {};
}

// The order decides: a new address or another kind of login counts before the status is looked at.
// A success status inside a refusal, say 200, gives NoWebDavFolder just as 405 and 501 do. What
// has no case here, such as 404, is left to `with_fault_of_status`.
Failure with_fault_of(webdav::Refused const& refused, Failure const& failure) {
    using enum FaultKind;
    if (!refused.moved_to.empty()) return failure.with(Fault{AddressMoved, {{"address", refused.moved_to}}});
    if (refused.wants_other_login) return failure.with(Fault{LoginKindUnknown});
    if (http::is_success(refused.status) || refused.status == 405 || refused.status == 501)
        return failure.with(Fault{NoWebDavFolder});
    if (refused.status == 413) return failure.with(Fault{FileTooLarge});
    if (refused.status == 507) return failure.with(Fault{ServerFull});
    return with_fault_of_status(failure, refused.status);
}

auto within(Duration limit, Wait const& wait, auto request) -> decltype(request(wait)) {
    Wait const limited(wait, limit);
    // A result that arrives just as the time runs out still counts, because success is tested
    // before the timeout. After a timeout the request's own failure is dropped for one that says
    // ServerUnreachable. A failure without a Refused inside passes unchanged.
    auto result = request(limited);
    if (result) return result;
    if (limited.timed_out()) return fail("deadline has elapsed").with(Fault{FaultKind::ServerUnreachable});
    auto const* refused = result.failure().template find<webdav::Refused>();
    return refused ? with_fault_of(*refused, result.failure()) : result.failure();
}

template <class T>
Result<T> logged(Result<T> result, std::string_view what) {
    if (!result) log_error(LogCategory::Backup, "{}: {}", what, result.failure().full());
    return result;
}

Result<std::vector<webdav::File>> list_remote_folder(webdav::Client const& client, Wait const& wait) {
    return within(request_time, wait,
                  [&](Wait const& limited) { return client.list(remote_path(""), limited); });
}

// Succeeds as well when the folder exists already. The listing that finds this out has its own
// limit of 30 s, so with a `limit` of 300 s the two requests may take 330 s together.
Result<> create_remote_folder(webdav::Client const& client, Duration limit, Wait const& wait) {
    auto const made =
        within(limit, wait, [&](Wait const& limited) { return client.make_folder(remote_folder, limited); });
    if (made) {
        log_info(LogCategory::Backup, "Successfully created backup directory");
        return {};
    }
    // After a 401 no listing is tried, since the same login would be refused again.
    if (auto const* refused = made.failure().find<webdav::Refused>()) {
        // Many servers refuse in ways of their own to create a folder that is there.
        if (refused->is_there_already() || (refused->status != 401 && list_remote_folder(client, wait))) {
            log_info(LogCategory::Backup, "Backup directory already exists");
            return {};
        }
        // WebDAV answers 409 when the parent of the new folder is missing. This point is reached
        // only after the listing has failed too.
        if (refused->status == 409) {
            log_warn(LogCategory::Backup,
                     "Backup directory cannot be created because its parent folder does not exist");
            return fail("Failed to create backup directory: parent directory does not exist")
                .with(Fault{FaultKind::NoWebDavFolder});
        }
    }
    auto failure = retold(made.failure(), "Failed to create backup directory: {}", made.failure().message());
    log_warn(LogCategory::Backup, "{}", failure.message());
    return failure;
}

}  // namespace

Result<webdav::Client> WebDavBackups::get_client(WebDavOperation kind, Wait const& wait) {
    // All three settings must be there; one missing value fails the call before a request is sent.
    auto read_settings = [&]() -> Result<WebDavConfig> {
        auto const settings = needs_.config.settings.data();
        if (!settings->webdav_url || !settings->webdav_username || !settings->webdav_password)
            return fail("Unable to create web dav client, please make sure the webdav config is correct");
        return WebDavConfig{settings->webdav_url->str(), settings->webdav_username->str(),
                            settings->webdav_password->str()};
    };
    auto connect = [&](WebDavConfig const& config) -> Result<webdav::Client> {
        auto const& product = needs_.product;
        webdav::Client client({config.url, config.username, config.password,
                               fmt::format("{}/{} (linux WebDAV-Client)", product.package, product.version)});
        // Relies on the order in WebDavOperation: Upload and Download stand before List and get
        // 300 s, List and Delete get 30 s. A new kind of transfer has to be placed before List to
        // get the long limit.
        auto created =
            create_remote_folder(client, kind < WebDavOperation::List ? transfer_time : request_time, wait);
        if (created) return client;
        reset_webdav_client(clients_);
        return created.failure();
    };
    return clients_.get(std::to_underlying(kind), read_settings, connect);
}

Result<> WebDavBackups::save_webdav_config(Wait const& wait, Text url, Text username, Text password) {
    auto const change = TRY(needs_.config.begin_change(wait));
    // Taken before the new values are set, so that a failed save can put back the complete former
    // settings.
    auto const former = needs_.config.settings.data();
    auto const saved = needs_.config.change_settings(change, [&](ITolmo& settings) {
        settings.webdav_url = url;
        settings.webdav_username = username;
        settings.webdav_password = password;
    });
    if (!saved) {
        // What can't be encrypted would keep all later changes from being saved.
        (void)needs_.config.change_settings(change, [&](ITolmo& settings) { settings = *former; }).ok();
        // The outcome of putting them back is ignored; the caller gets the failure of the first
        // save.
        return saved;
    }
    // Existing clients were built with the former address and login. After a failed save this
    // isn't reached, and they stay in use with the settings they came from.
    reset_webdav_client(clients_);
    return {};
}

Result<> WebDavBackups::create_backup_and_upload_webdav(Wait const& wait) {
    Span span("create_backup_and_upload_webdav");
    // `archive` stays in scope until `upload` has returned, because each attempt reads the file
    // again.
    auto const archive = TRY(logged(create_backup_archive(needs_.config, wait), "Failed to create backup"));
    auto uploaded = logged(upload(archive.path(), wait), "Failed to upload to WebDAV");
    if (!uploaded) reset_webdav_client(clients_);
    return uploaded;
}

// Tries at most twice, with 300 s for each attempt and half a second between them, then lists the
// folder to see whether a WebDAV server has answered at all.
Result<> WebDavBackups::upload(std::filesystem::path const& archive, Wait const& wait) {
    auto const client = TRY(get_client(WebDavOperation::Upload, wait));
    TRY(retry({.attempts = 2, .delay = upload_pause}, wait, [&](Attempt& attempt) {
        auto sent = within(transfer_time, wait, [&](Wait const& limited) -> Result<> {
            // The whole archive is read into memory within the attempt, so the reading counts
            // towards its 300 s, and an unreadable file fails the attempt like a refused upload.
            return client.upload(remote_path(archive.filename().string()), TRY(read_bytes(archive)), limited);
        });
        // Index 0 is the first of two attempts; after the second there is no retry to announce.
        if (!sent && attempt.index == 0)
            log_warn(LogCategory::Backup, "Upload failed: {}, retrying in {}", sent.failure().message(),
                     upload_pause);
        return sent;
    }));
    // A web page may take the file and keep nothing. Any other failure tells nothing: some servers can't list.
    auto const listed = list_remote_folder(client, wait);
    auto const* refused = listed ? nullptr : listed.failure().find<webdav::Refused>();
    // A listing refused with status 200 makes the upload fail although it was sent. One refused
    // with 403, or one that timed out, leaves it a success.
    if (refused && http::is_success(refused->status)) return listed.failure();
    return {};
}

Result<std::vector<WebDavFile>> WebDavBackups::list_webdav_backup(Wait const& wait) {
    auto list = [&]() -> Result<std::vector<webdav::File>> {
        return list_remote_folder(TRY(get_client(WebDavOperation::List, wait)), wait);
    };
    auto listed = TRY(logged(list(), "Failed to list WebDAV backup files"));
    std::vector<WebDavFile> files;
    for (auto& file : listed) {
        // The count is passed on as seconds since 1970 and read as UTC, which the fixed "Z" below
        // relies on: 86400 gives "1970-01-02T00:00:00Z".
        auto const modified = fmt::gmtime(file.last_modified.time_since_epoch().count());
        files.push_back({std::move(file.href), fmt::format("{:%Y-%m-%dT%H:%M:%S}Z", modified)});
    }
    return files;
}

Result<> WebDavBackups::delete_webdav_backup(Wait const& wait, std::string const& filename) {
    TRY(check_name(filename));
    // Getting the client is part of the lambda, so that its failure is logged like one of the
    // deletion.
    auto remove = [&]() -> Result<> {
        auto const client = TRY(get_client(WebDavOperation::Delete, wait));
        return within(request_time, wait,
                      [&](Wait const& limited) { return client.remove(remote_path(filename), limited); });
    };
    return logged(remove(), "Failed to delete WebDAV backup file " + filename);
}

Result<> WebDavBackups::restore_webdav_backup(Wait const& wait, std::string const& filename) {
    Span span("restore_webdav_backup");
    span.record("filename", filename);
    TRY(check_name(filename));
    // Has to outlive the restore below, which reads the archive from this folder. The local name
    // is fixed, whatever `filename` is.
    auto const scratch = TRY(ScratchFolder::create());
    auto const archive = scratch.path() / "download.zip";
    TRY(logged(download(filename, archive, wait), "Failed to download WebDAV backup file " + filename));
    return needs_.restore.restore_backup_archive(archive, wait);
}

Result<> WebDavBackups::download(std::string const& filename, std::filesystem::path const& target,
                                 Wait const& wait) {
    // Comes before the file is created, so a missing login or folder leaves no empty file behind.
    auto const client = TRY(get_client(WebDavOperation::Download, wait));
    auto file = TRY(create_new_file(target));
    // Pieces go to the file as they arrive, so the archive isn't collected in memory here.
    auto write = [&](std::string_view piece) { return write_all(file.get(), piece); };
    TRY(within(transfer_time, wait, [&](Wait const& limited) {
        return client.download(remote_path(filename), write, largest_download, limited);
    }));
    // Its result is the download's result: data that can't be flushed must not pass for a complete
    // archive.
    return flush_and_close(file, false);
}

}  // namespace tolmo
