// Finds a newer release of the program, and fetches its package.
//
//     if (auto update = TRY(updater.check(wait))) {
//         auto package = TRY(updater.download_update_package(*update, {}, wait));     // verified
//
// A manifest is {"version": "2.6.1", "url": "…", "signature": "…"}, with a minisign signature file in Base64
// whose trusted comment is "version:2.6.1". Manifests aren't trusted: only the signature counts.
#pragma once

#include <functional>
#include <vector>

#include "base/wait.h"
#include "data/record.h"

namespace tolmo::updater {

struct OfferedUpdate {
    std::string version, url, signature;
    std::optional<std::string> notes{};  // for the user; no signature covers them

    static constexpr auto fields = std::array{
        field<&OfferedUpdate::version>(),
        field<&OfferedUpdate::url>(),
        field<&OfferedUpdate::signature>(),
        field<&OfferedUpdate::notes>(),
    };
};

struct DownloadHooks {
    // Before the first piece of each attempt.
    std::function<void(std::optional<std::uint64_t> content_length)> on_start{};
    std::function<void(std::size_t length)> on_piece{};
};

class Updater {
public:
    struct Settings {
        std::string current_version;
        std::vector<std::string> endpoints;  // of the manifest, tried in order
        std::string public_key;              // a minisign public key file in Base64
        // Both end in "/". A mirror delivers any address of the release host that is appended to its own.
        std::string release_host;
        std::vector<std::string> mirrors;
    };
    explicit Updater(Settings settings) : settings_(std::move(settings)) {}

    // The first readable manifest counts. Nothing if it offers nothing newer.
    Result<std::optional<OfferedUpdate>> check(Wait const& wait) const;

    // Whether the package was signed with our key, and for the offered version.
    Result<> verify(OfferedUpdate const& update, std::string_view package) const;

    // The address itself, then its other forms with and without a mirror.
    std::vector<std::string> download_sources(std::string const& url) const;

    // Tries all sources, giving up each that brings less than 1 MiB in 30 s; then all again, giving up only
    // those that bring nothing.
    Result<std::string> download_update_package(OfferedUpdate const& update, DownloadHooks const& hooks,
                                                Wait const& wait) const;

private:
    Settings const settings_;
};

}  // namespace tolmo::updater
