/*
 * Asks the endpoints in turn for a manifest, compares its version with the running one, and
 * downloads the offered package from the release host or its mirrors. Each request runs under a
 * narrower wait made from the caller's, so a slow server costs one attempt while the end of the
 * caller's wait stops everything. A package is returned only after verify() has accepted it, so it
 * doesn't matter which source delivered it.
 */
#include "updater/updater.h"

#include "base/base64.h"
#include "base/number.h"
#include "base/white_space.h"
#include "brask-tolmo-faults/fault.h"
#include "brask-tolmo-logging/log.h"
#include "http/client.h"
#include "http/status.h"
#include "http/url.h"
#include "updater/minisign.h"
#include "updater/version.h"
#include "updater/watchdog.h"

namespace tolmo::updater {

using namespace std::chrono_literals;

namespace {

constexpr auto manifest_time = 30s, watchdog_period = 30s;
constexpr std::uint64_t largest_manifest = 1 << 20, largest_package = 512 << 20;
constexpr std::uint64_t minimum_progress_by_pass[] = {1 << 20, 1};

Result<http::Reply> get(http::Request request, Wait const& wait) {
    request.url = TRY(http::parse_url(request.url)).text();
    request.redirects = 10;
    // Keeps the body of an error page from being taken for a part of the package.
    request.wants_body = [](int status) { return status < 400; };
    auto reply = TRY(http::send(request, wait));
    if (!http::is_success(reply.status)) return fail("request failed with status {}", reply.status);
    return reply;
}

struct Manifest {
    OfferedUpdate update;
    Version version;
};

Result<Manifest> fetch_manifest(std::string const& url, Wait const& wait) {
    // The 30 seconds apply to this endpoint alone. When they run out, the caller's wait goes on
    // and check() can try the next one.
    auto reply = TRY(get({.url = url, .largest_body = largest_manifest}, Wait(wait, manifest_time)));
    auto update = TRY(read_json<OfferedUpdate>(reply.body));
    return Manifest{update, TRY(parse_version(update.version))};
}

Result<std::string> fetch_package(std::string const& url, std::uint64_t minimum_progress,
                                  DownloadHooks const& hooks, Wait const& wait) {
    Watchdog watchdog(watchdog_period, minimum_progress, wait);
    std::string package;
    auto take = [&](http::Reply const& head, std::string_view piece) -> Result<> {
        // An empty package marks the first piece of an attempt. The headers are at hand only here,
        // so the length is read now, and on_start gets nothing if it is missing or no number.
        if (package.empty() && hooks.on_start) {
            auto const* length = find(head.headers, "Content-Length");
            hooks.on_start(length ? parse_decimal<std::uint64_t>(*length) : std::nullopt);
        }
        package += piece;
        watchdog.count(piece.size());
        if (hooks.on_piece) hooks.on_piece(piece.size());
        return {};
    };
    http::Request request;
    request.url = url;
    request.largest_body = largest_package;
    request.on_body = take;
    auto reply = get(std::move(request), watchdog.wait());
    // If the watchdog ended the request, its verdict names the real cause, so it goes before the
    // request's own failure.
    if (!reply) return watchdog.verdict().value_or(reply.failure());
    return package;
}

}  // namespace

Result<std::optional<OfferedUpdate>> Updater::check(Wait const& wait) const {
    auto const current = TRY(parse_version(settings_.current_version));
    auto failure = fail("no update endpoint");
    for (auto const& endpoint : settings_.endpoints) {
        auto manifest = fetch_manifest(endpoint, wait);
        if (manifest && should_offer_update(current, manifest->version)) return std::move(manifest->update);
        if (manifest) return std::nullopt;
        // Looks at the caller's wait, not at the endpoint's 30 seconds: only the former makes the
        // remaining endpoints pointless.
        if (wait.ended()) return wait.failure();
        failure = manifest.failure().context(
            fmt::format("could not read the update manifest {}: {}", endpoint, manifest.failure().full()));
        log_debug(LogCategory::System, "{}", failure.message());
    }
    return failure;
}

Result<> Updater::verify(OfferedUpdate const& update, std::string_view package) const {
    // Bad Base64 becomes an empty text, which verify_minisign() refuses as malformed.
    auto decoded = [](std::string_view base64) { return from_base64(trimmed(base64)).value_or(""); };
    auto const comment = verify_minisign(package, decoded(update.signature), decoded(settings_.public_key));
    Fault const refused{FaultKind::UpdateRefused};
    if (!comment) return fail("the update was refused: {}", comment.failure().message()).with(refused);
    // Otherwise a mirror could offer an old package under a new number.
    if (*comment != "version:" + update.version)
        return fail("the update was refused: it was signed as {:?}, not for version {}", *comment,
                    update.version)
            .with(refused);
    return {};
}

std::vector<std::string> Updater::download_sources(std::string const& url) const {
    auto mirror =
        std::ranges::find_if(settings_.mirrors, [&](auto const& prefix) { return url.starts_with(prefix); });
    // Takes off the mirror that the address already goes through. With mirrors A and B and the
    // address A + X, base is X, and the sources become A + X, B + X and X.
    auto const base = mirror == settings_.mirrors.end() ? url : url.substr(mirror->size());

    std::vector<std::string> sources{url};
    // Mirrors deliver only what lies on the release host, so any other address is tried just as it
    // stands.
    if (!base.starts_with(settings_.release_host)) return sources;
    auto add = [&](std::string source) {
        // Leaves out the address that is already first in the list, and combinations that don't
        // parse.
        if (http::parse_url(source) && std::ranges::count(sources, source) == 0)
            sources.push_back(std::move(source));
    };
    for (auto const& prefix : settings_.mirrors) add(prefix + base);
    add(base);
    return sources;
}

Result<std::string> Updater::download_update_package(OfferedUpdate const& update, DownloadHooks const& hooks,
                                                     Wait const& wait) const {
    auto failure = fail("no update download source");
    std::optional<Failure> refusal;  // of a package that arrived
    // The first pass leaves a slow source early, in case another is faster. If none delivers, the
    // second pass is content with a single byte per period, so a slow line can still finish.
    for (auto minimum_progress : minimum_progress_by_pass) {
        for (auto const& source : download_sources(update.url)) {
            log_info(LogCategory::System, "Downloading update v{} from {}", update.version, source);
            auto package = fetch_package(source, minimum_progress, hooks, wait);
            // Comes before the look at the package, so an ended wait is reported as such and not
            // as the fault of a source.
            if (wait.ended()) return wait.failure();
            auto verified = package ? verify(update, *package) : package.failure();
            if (verified) return package;
            failure = verified.failure();
            // Only a package that arrived and failed verify() counts as refused. A failed download
            // changes failure alone.
            if (package) refusal = failure;
            log_warn(LogCategory::System, "Update download from {} failed: {}", source, failure.full());
        }
    }
    // A last source that is only out of reach must not hide that what another delivers isn't ours.
    if (!refusal || refusal->message() == failure.message()) return failure;
    return retold(*refusal, "{}; another source failed: {}", refusal->message(), failure.message());
}

}  // namespace tolmo::updater
