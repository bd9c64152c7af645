// The five WebDAV requests that keep files on a server.
//
//     webdav::Client server({.url = "https://host/dav", .username = name, .password = password});
//     TRY(server.upload("backups/a 1.zip", bytes, wait));
//     auto files = TRY(server.list("backups/", wait));
//
// Paths are plain names joined by "/", below the base address; "." and ".." are refused. Time limits are
// the caller's. No failure holds the password or the address's path.
#pragma once

#include "base/file_writing.h"
#include "http/client.h"
#include "webdav/multistatus.h"

namespace tolmo::webdav {

// The server has answered with a failure.
struct Refused {
    int status;
    ErrorDocument error{};
    // Why a new folder is refused with status 401, if that isn't the password's fault: a redirect has led to this
    // address on another server, which never gets the login; or the server knows only other kinds of login.
    std::string moved_to{};
    bool wants_other_login = false;

    std::string message() const;
    // Of a new folder: whether there is one already. Servers say so in different ways.
    bool is_there_already() const;
};

class Client {
public:
    struct Settings {
        std::string url, username, password;
        std::string user_agent;
    };
    explicit Client(Settings settings) : settings_(std::move(settings)) {}

    Result<> make_folder(std::string_view path, Wait const& wait) const;
    Result<> upload(std::string_view path, std::string bytes, Wait const& wait) const;
    // An error page never reaches the sink.
    Result<> download(std::string_view path, ByteSink const& sink, std::uint64_t largest,
                      Wait const& wait) const;
    Result<std::vector<File>> list(std::string_view folder, Wait const& wait) const;
    Result<> remove(std::string_view path, Wait const& wait) const;

private:
    Result<http::Reply> send(std::string_view path, http::Request request, Wait const& wait) const;

    Settings settings_;
};

}  // namespace tolmo::webdav
