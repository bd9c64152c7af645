/*
 * Launches the core from the configuration file of the last run, provided that a saved record
 * shows nothing has changed. remember_run() writes this record or removes it, and
 * launch_early_core() computes the same fingerprint again and compares. Both go through
 * fingerprint(), so whatever it takes in is checked on both sides. The launch itself is done by
 * launch_core(), which needs the execution lock and hands it on with the child.
 */
#include "core/manager/early_core.h"

#include <algorithm>
#include <array>
#include <iterator>

#include "base/folder.h"
#include "base/user_file.h"
#include "brask-tolmo-faults/fault.h"
#include "brask-tolmo-runtime-bundle/core_home.h"
#include "config/config.h"
#include "config/selected_core.h"
#include "core/listener_probe.h"
#include "core/validate/core_files.h"
#include "data/json.h"
#include "platform/child.h"
#include "platform/core_command.h"
#include "platform/digest.h"
#include "platform/folders.h"
#include "platform/sockets.h"
#include "utils/core_program.h"
#include "utils/home_entries.h"

namespace tolmo {

namespace {

// Saved anew at each quit, so their times say nothing.
constexpr std::array documents{HomeEntry::BaseConfig, HomeEntry::Settings, HomeEntry::ProfileList,
                               HomeEntry::DnsConfig};

struct LastRun {
    std::string core;
    std::uint16_t mixed_port = 0;
    std::string files;  // a fingerprint

    static constexpr auto fields = std::array{
        field<&LastRun::core>("core"),
        field<&LastRun::mixed_port>("mixed-port"),
        field<&LastRun::files>("files"),
    };
};

// Of the core's file and all that it is made from.
Result<std::string> fingerprint(std::string_view build) {
    auto files = TRY(list_folder(TRY(app_profiles_dir())));
    // The order of a folder's listing isn't fixed, and another order would give another
    // fingerprint for the same files.
    std::ranges::sort(files);
    std::ranges::move(core_files(build, TRY(core_home_dir())), std::back_inserter(files));
    // Another build of this program may make something else from the same files.
    files.push_back(TRY(own_program()));
    for (auto const entry : {HomeEntry::RuntimeConfig, HomeEntry::AcceptedConfig})
        files.push_back(TRY(home_path(entry)));
    auto all = describe_files(files);
    // These go in by content. One that is missing counts as empty, so the fingerprint changes once
    // it appears with something in it.
    for (auto const entry : documents) all += sha256_hex(read_bytes(TRY(home_path(entry))).value_or(""));
    return sha256_hex(all);
}

// Both wildcard addresses are tried, so a program that holds the port for IPv4 or IPv6 alone is
// found as well.
bool is_free(std::uint16_t mixed_port) {
    std::vector const everywhere{*IpAddress::parse("0.0.0.0"), *IpAddress::parse("::")};
    return std::holds_alternative<probe_outcome::Available>(probe_mixed_port(everywhere, mixed_port, Wait()));
}

// Whether the next start will build the same.
bool is_repeatable(Config const& config) {
    auto const settings = config.settings.data();
    auto const runtime = config.runtime.data();
    auto const is_changed_by_hand = [](HomeEntry document) {
        auto const file = home_path(document);
        return !file || is_to_be_set_aside(*file);
    };
    // An editor may have saved the profile since.
    auto const is_as_it_was = [](auto const& source) {
        // A source that can't be read any more gets an empty stamp, which doesn't match the one
        // noted when it was read.
        return stamp_of(source.first).value_or({}) == source.second;
    };
    // A script, for one, could give another result from the same files, so equal fingerprints
    // wouldn't prove an equal build.
    return runtime->config && !runtime->has_script && !runtime->chain && !runtime->profile_problem &&
           std::ranges::all_of(runtime->sources, is_as_it_was) && !config.runtime_mixed_port_override &&
           !value_of<&ITolmo::enable_tun_mode>(*settings) &&
           value_of<&ITolmo::startup_script>(*settings).view().empty() &&
           std::ranges::none_of(documents, is_changed_by_hand);
}

}  // namespace

Result<LaunchedCore> launch_core(std::string_view build, std::filesystem::path const& file,
                                 CoreExecutionLock lock) {
    // Taken before the launch: if the file is replaced while the core starts, its stamp no longer
    // matches this one, and the difference shows.
    auto const config = TRY(stamp_of(file));
    auto const home = TRY(core_home_dir());
    remove_unusable_files(home);
    auto const program =
        TRY(core_program(build).context("failed to build sidecar command for core {}", build));
    auto child =
        Child::start({.path = program,
                      .arguments = core_arguments(TRY(path_to_string(home)), TRY(path_to_string(file)),
                                                  TRY(path_to_string(TRY(sidecar_socket())))),
                      .environment = core_environment(),
                      .knows_our_environment = false,
                      .limits = core_limits});
    if (!child)
        return saying(child.failure().full(), child.failure())
            .context(fmt::format("failed to start sidecar core {} with config {} and data directory {}",
                                 build, shown(file), shown(home)));
    // The lock moves into the result only here. On each earlier return it ends with the parameter,
    // so a failed launch doesn't keep it.
    return LaunchedCore{std::string(build), config, std::move(lock), child.take()};
}

std::optional<LaunchedCore> launch_early_core() {
    auto const record = home_path(HomeEntry::EarlyCore);
    auto const run = read_json<LastRun>(record ? read_bytes(*record).value_or("") : "");
    // A missing or unreadable record ends the attempt here. A fingerprint that fails compares as
    // empty text, which no record from remember_run() holds, since that returns without one. The
    // port comes last, as it is tried only for a record that fits.
    if (!run || !std::ranges::count(core_builds, run->core) ||
        fingerprint(run->core).value_or("") != run->files || !is_free(run->mixed_port))
        return std::nullopt;
    auto const file = runtime_config_path();
    // Nothing is launched without the lock, so this core can't run beside another that holds it.
    auto lock = acquire_core_execution_lock();
    if (!file || !lock) return std::nullopt;
    auto core = launch_core(run->core, *file, lock.take());
    return core ? std::optional(core.take()) : std::nullopt;
}

void remember_run(Config const& config, RunningMode mode) {
    // A run that can't be repeated removes the record instead of leaving the earlier one. That
    // might still fit, as the running mode isn't part of the fingerprint.
    auto const record = home_path(HomeEntry::EarlyCore);
    std::string const core(selected_core(*config.settings.data()));
    auto const files = fingerprint(core);
    if (!record || !files) return;
    auto const run = write_json(LastRun{core, config.get_effective_mixed_port(), *files});
    // Either failure only costs time at the next start.
    if (mode != RunningMode::Sidecar || !is_repeatable(config))
        (void)remove_file_if_exists(*record).ok();
    else if (read_bytes(*record).value_or("") != run)
        (void)save_file_atomically(*record, run, {.lasting = false}).ok();
}

}  // namespace tolmo
