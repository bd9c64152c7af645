/*
 * Turns the paths that a configuration names into canonical files below the config root, or into
 * destinations relative to it, and words the errors on the way. Files that must exist are brought
 * into canonical form before they are compared with the root; paths that are merely written are
 * checked part by part, without a look at the disk. hashed_destination() checks nothing: it builds
 * a name from a digest and records it in the caller's set.
 */
#include "brask-tolmo-runtime-bundle/destination.h"

#include <algorithm>

#include "platform/digest.h"

namespace tolmo {

namespace fs = std::filesystem;

namespace {

using Kind = RuntimeBundleError::Kind;

std::string with_slashes(std::string_view path) {
    std::string text(path);
    std::ranges::replace(text, '\\', '/');
    return text;
}

// Compares whole components, so "/base/root-beside" isn't below "/base/root", though its text
// begins with it. The root counts as below itself. A ".." would be taken for a name, so both paths
// have to be canonical.
bool is_below(fs::path const& root, fs::path const& path) {
    return std::ranges::mismatch(root, path).in1 == root.end();
}

// ".yaml", or nothing when the name has no dot but a leading one.
std::string_view extension(std::string_view name) {
    // The last dot decides: "a.tar.gz" gives ".gz" and "a." gives ".". In ".." it stands at 1, not
    // 0, so that name needs a test of its own.
    auto dot = name.rfind('.');
    return dot == std::string_view::npos || dot == 0 || name == ".." ? "" : name.substr(dot);
}

}  // namespace

std::string RuntimeBundleError::message() const {
    switch (kind) {
        case Kind::Io:
            return source;
        case Kind::ReadRuntimeConfig:
            return fmt::format("failed to read runtime config {:?}", subject);
        case Kind::ParseRuntimeConfig:
            return fmt::format("failed to parse runtime config {:?}", subject);
        case Kind::LocalProviderUnavailable:
            return fmt::format("local runtime provider is unavailable: {:?}", subject);
        case Kind::LocalProviderOutsideRoot:
            return fmt::format("local runtime provider is outside the config root: {:?}", subject);
        case Kind::PathOutsideRoot:
            return fmt::format("runtime provider path is outside the config root: {:?}", subject);
        case Kind::LocalDestinationTraversal:
            return "local runtime provider destination traverses outside the runtime";
        case Kind::LocalDestinationEmpty:
            return "local runtime provider destination is empty";
    }
    // Each kind returns above. A new one without a case would get here, which is undefined
    // behaviour.
    std::unreachable();
}

DebugForm debug_form(RuntimeBundleError const& error) {
    auto path_and_source = [&](std::string_view name) {
        return DebugForm(name).with("path", error.subject).with("source", error.source);
    };
    switch (error.kind) {
        case Kind::Io:
            return DebugForm("Io").with(error.source);
        case Kind::ReadRuntimeConfig:
            return path_and_source("ReadConfig");
        case Kind::ParseRuntimeConfig:
            return path_and_source("ParseConfig");
        case Kind::LocalProviderUnavailable:
            return path_and_source("LocalProviderUnavailable");
        case Kind::LocalProviderOutsideRoot:
            return DebugForm("LocalProviderOutsideRoot").with(error.subject);
        case Kind::PathOutsideRoot:
            return DebugForm("ProviderOutsideRoot").with(error.subject);
        case Kind::LocalDestinationTraversal:
            return DebugForm("LocalDestinationOutsideRuntime");
        case Kind::LocalDestinationEmpty:
            return DebugForm("EmptyDestination");
    }
    std::unreachable();
}

Failure bundle_failure(Kind kind, std::string subject, Failure const& cause) {
    return cause.context(RuntimeBundleError{kind, std::move(subject), cause.full()});
}

Result<fs::path> resolve_existing(fs::path const& path) {
    auto canonical = canonical_path(path);
    if (!canonical) return RuntimeBundleError{Kind::Io, path, canonical.failure().full()};
    return canonical;
}

Result<fs::path> resolve_local_provider(fs::path const& root, std::string_view path) {
    // An absolute `path` replaces the root here, and ".." may climb out of it. Both show once the
    // canonical form is compared with the root; a missing file fails before that, wherever it
    // lies.
    auto candidate = root / path;
    auto found = canonical_path(candidate);
    if (!found) return bundle_failure(Kind::LocalProviderUnavailable, candidate, found.failure());
    if (!is_below(root, *found)) return RuntimeBundleError{Kind::LocalProviderOutsideRoot, *found};
    return found;
}

Result<std::string> runtime_destination(std::string_view path) {
    fs::path destination;
    for (auto const& component : fs::path(with_slashes(path))) {
        // An absolute path yields "/" as its first component. Any ".." fails, even in "a/../b",
        // which would stay inside.
        if (component == ".." || component.is_absolute())
            return RuntimeBundleError{Kind::LocalDestinationTraversal};
        if (component != "." && !component.empty()) destination /= component;
    }
    if (destination.empty()) return RuntimeBundleError{Kind::LocalDestinationEmpty};
    return destination.string();
}

Result<std::string> destination_below(fs::path const& root, fs::path const& path) {
    if (!is_below(root, path)) return RuntimeBundleError{Kind::PathOutsideRoot, path};
    // For the root itself the relative path is ".", which ends as LocalDestinationEmpty.
    return runtime_destination(path.lexically_relative(root).string());
}

std::string hashed_destination(std::string_view name, std::string_view data, ClaimedDestinations& claimed) {
    // The zero byte keeps the two apart: without it, "a" with "bc" and "ab" with "c" would give
    // the same digest.
    auto digest = sha256_hex(fmt::format("{}{}{}", name, '\0', data));
    // Without a slash, rfind() gives npos, and npos + 1 wraps to 0: the whole name is `last`, and
    // the folder is empty.
    auto last = name.substr(name.rfind('/') + 1);
    auto folder = name.substr(0, name.size() - last.size());
    for (int taken = 0;; ++taken) {
        auto suffix = taken ? fmt::format("-{}", taken) : "";
        auto destination = fmt::format("{}btn-{}{}{}", folder, digest, suffix, extension(last));
        // insert() tests and claims in one step. If the plain name is taken, "-1" is tried, then
        // "-2", until one is free.
        if (claimed.insert(destination).second) return destination;
    }
}

}  // namespace tolmo
