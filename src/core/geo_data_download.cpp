#include "core/geo_data_download.h"

#include <algorithm>
#include <map>

#include <fmt/ranges.h>

#include "base/files.h"
#include "brask-tolmo-logging/log.h"
#include "core/runstate/run_state.h"
#include "core/validate/geo_data.h"
#include "core/validate/geo_data_files.h"
#include "corelink/mihomo.h"
#include "http/url.h"
#include "utils/dirs.h"

namespace tolmo {

using namespace std::chrono_literals;

namespace {

constexpr auto category = LogCategory::Core;

// As the configuration names it, or as the core has it built in.
std::string address_of(std::string_view file, Mapping const& config, Mapping const& reported) {
    struct Row {
        std::string_view file, key, reported_key;
    };
    static constexpr std::array rows{
        Row{geo_data::sites, "geosite", "geo-site"}, Row{geo_data::addresses, "mmdb", "mmdb"},
        Row{geo_data::addresses_as_list, "geoip", "geo-ip"}, Row{geo_data::networks, "asn", "asn"}};
    auto const& row = *std::ranges::find(rows, file, &Row::file);
    for (auto const& value : {config["geox-url"].untagged()[row.key], reported["geox-url"][row.reported_key]})
        if (auto const* address = value.untagged().text(); address && !address->empty())
            return address->str();
    return "";
}

// Whether the configuration lacks a file that is there by now, since the user has put it there.
bool has_come(std::string const& name, IRuntime const& runtime) {
    auto whole = runtime.whole;
    return !runtime.geo_data_fault && runtime.missing_geo_data.contains(name) &&
           !leave_out_missing_geo_data(whole).contains(name);
}

// Whether a file may be the user's own. The folder for a "geox-url" begins with copies of the shared ones, which only stand
// in for those from there.
bool may_be_users(std::string_view name, Mapping const& config) {
    auto const changed_in = [&](std::string const& folder) {
        auto const home = prepare_home_for_check(folder);
        auto const file = home ? find_geo_data(*home, name) : "";
        return look_at_geo_data(file) == GeoDataState::Usable ? stamp_of(file).value_or({}).changed : 0;
    };
    auto const folder = geo_data_folder(config), shared = geo_data_folder(Mapping());
    auto const changed = changed_in(folder);
    return changed != 0 && (folder == shared || changed != changed_in(shared));
}

// Bytes per second in the half minute after which a slow transfer is given up. A node that has died may have been fast before.
std::uint32_t last_speed(std::map<Instant, std::size_t> const& pieces) {
    std::size_t size = 0;
    auto const first = pieces.lower_bound(Clock::now() - 30s);
    for (auto piece = first; piece != pieces.end(); ++piece)
        if (piece != first) size += piece->second;  // the first was mostly on its way before
    return static_cast<std::uint32_t>(size / 30);
}

}  // namespace

GeoDataDownload::GeoDataDownload(Needs needs)
    : needs_(std::move(needs)), check_("geo-data", std::bind_front(&GeoDataDownload::check, this), [] {
          log_error(category, "the download of geo data panicked");
      }) {}

void GeoDataDownload::check_soon() {
    std::unique_lock lock(mutex_);
    if (in_use_ && needs_.config.runtime.data() != checked_) in_use_->stop();
    lock.unlock();
    check_.trigger();
}

void GeoDataDownload::check(Wait const& wait) {
    std::unique_lock lock(mutex_);
    auto const runtime = needs_.config.runtime.data();
    if (std::exchange(checked_, runtime) == runtime || !runtime->config) return;
    in_use_ = std::make_shared<Wait const>(wait);
    Wait const in_use(*in_use_);
    lock.unlock();
    if (tell_missing(*runtime).to_download.empty() && !runtime->config->contains("rule-providers")) return;

    // The core writes a new list of rules down just after it has begun to use it. A load that takes longer shows in
    // the run state by then, and wait_for_core() waits for its end.
    sleep_for(600ms, in_use);
    for (Duration pause{}; wait_for_core(in_use);) {
        // The core also loads lists later: those that it couldn't get before, and new versions.
        auto const missing = tell_missing(*runtime);
        leave_out_lists(*runtime, wait);
        if (in_use.ended()) return;
        if (missing.to_download.empty()) {
            sleep_for(10s, in_use);
            continue;
        }
        // Also while the data are on their way, which can take minutes, or can't be had.
        LoopThread const looks("geo-data-lists", [&](Wait const& current) {
            while (sleep_for(10s, current)) leave_out_lists(*runtime, wait);
        });
        auto const choices = needs_.config.profiles.data();
        auto const begun = std::chrono::steady_clock::now();
        auto const used = download_and_use(*runtime, missing.to_download, in_use, wait);
        if (used || in_use.ended()) return;
        log_failure(category, used.failure());
        // A core that has just loaded its configuration may refuse the first connections.
        bool const may_be_loading = pause == 0s && std::chrono::steady_clock::now() - begun < 5s;
        if (!may_be_loading) needs_.run_state.set_missing_geo_data(missing.all, fault_of(used.failure()));
        pause = std::clamp<Duration>(4 * pause, 2s, 10min);
        // Over a node that the user has chosen meanwhile, the site may be reached at once.
        auto const has_chosen = [&] { return needs_.config.profiles.data() != choices; };
        for (Wait const next_try(in_use, pause); !has_chosen() && sleep_for(1s, next_try);) continue;
        if (in_use.ended()) return;
        if (has_chosen()) pause = 0s;
    }
}

GeoDataDownload::Missing GeoDataDownload::tell_missing(IRuntime const& runtime) const {
    Missing missing{.all = runtime.missing_geo_data};
    auto said = fmt::format("a rule names a list that {} lacks", fmt::join(missing.all, ", "));
    for (auto const& [list, files] : lists_without_geo_data(*runtime.config)) {
        missing.all.insert(files.begin(), files.end());
        said = fmt::format("rule-providers.{} names a list that {} lacks", list, fmt::join(files, ", "));
    }
    auto const fault = runtime.geo_data_fault.value_or(Fault{FaultKind::CoreRejected, {{"said", said}}});
    missing.to_download = missing.all;
    std::erase_if(missing.to_download, [&](auto const& file) {
        return may_be_users(file, *runtime.config) && !has_come(file, runtime);
    });
    needs_.run_state.set_missing_geo_data(missing.all,
                                          missing.to_download.empty() ? std::optional(fault) : std::nullopt);
    return missing;
}

// What downloaded lists should have sent through a node must not go out directly until their data are there.
void GeoDataDownload::leave_out_lists(IRuntime const& runtime, Wait const& wait) const {
    if (lists_without_geo_data(*runtime.config).empty()) return;
    auto config = *runtime.config;
    leave_out_missing_geo_data(config);
    if (config == *runtime.config) return;
    if (auto const rebuilt = needs_.rebuild(wait); !rebuilt) return log_failure(category, rebuilt.failure());
    needs_.end_connections();  // some may have gone out directly by a rule behind such a list
}

Result<> GeoDataDownload::download_and_use(IRuntime const& runtime, Files const& files, Wait const& in_use,
                                           Wait const& wait) const {
    auto const downloaded = TRY(download(runtime, files, in_use));
    if (in_use.ended() && !downloaded.is_new) return in_use.failure();
    if (downloaded.failed == files) return downloaded.failure(files);
    return needs_.rebuild(wait);
}

// Returns whether it carries connections before the wait ends.
bool GeoDataDownload::wait_for_core(Wait const& wait) const {
    auto const is_ready = [&] {
        auto const state = needs_.run_state.snapshot_run_state();
        return state.core_is_ready() && !state.loading_providers && !state.is_starting;
    };
    while (!is_ready())
        if (!sleep_for(200ms, wait)) return false;
    return !wait.ended();
}

// Amid a switch, the core could already tell the addresses of another profile.
Result<Mapping> GeoDataDownload::settings_of_core(IRuntime const& runtime, Wait const& wait) const {
    auto const change = TRY(needs_.config.begin_change(wait));
    if (needs_.config.runtime.data().get() != &runtime)
        return fail("the core runs with another configuration");
    return needs_.core.get_settings(Wait(wait, 5s)).value_or(Mapping());
}

Result<GeoDataDownload::Downloaded> GeoDataDownload::download(IRuntime const& runtime, Files const& files,
                                                              Wait const& wait) const {
    auto const& config = *runtime.config;
    auto const reported = TRY(settings_of_core(runtime, wait));
    Downloaded all{.failed = files};
    std::set<std::string> silent_hosts;
    for (auto const& file : files) {
        auto const address = address_of(file, config, reported);
        auto const url = http::parse_url(address);
        auto const host = url ? url->host.value_or("") : "";
        bool const is_there = has_come(file, runtime);
        if (!is_there && silent_hosts.contains(host)) continue;
        auto const downloaded = is_there ? Result<bool>(true) : download_file(config, file, address, wait);
        if (downloaded) {
            all.failed.erase(file);
            all.is_new |= *downloaded;
            continue;
        }
        if (lacks_answer(downloaded.failure())) silent_hosts.insert(host);
        if (!host.empty()) all.hosts.insert(host);
        all.reasons.push_back(fmt::format("{}: {}", file, downloaded.failure().full()));
    }
    return all;
}

Failure GeoDataDownload::Downloaded::failure(Files const& missing) const {
    auto const failure = fail("{}", fmt::join(reasons, "\n"));
    auto files = failed;
    std::erase_if(files, [&](auto const& file) { return !missing.contains(file); });
    if (files.empty()) return failure;
    return failure.with(Fault{FaultKind::GeoDataMissing,
                              {{"file", fmt::format("{}", fmt::join(files, ", "))},
                               {"address", fmt::format("{}", fmt::join(hosts, ", "))},
                               {"said", failure.message()}}});
}

// Through the core, else directly. Begins anew if the user has chosen another node, over which they may come much sooner.
Result<std::string> GeoDataDownload::fetch(std::string const& address, Wait const& wait) const {
    auto const chosen_nodes = [&] {
        auto const profiles = needs_.config.profiles.data();
        return profiles->chosen_nodes(profiles->current.value_or(""));
    };
    auto const choices = chosen_nodes();
    Wait const same_node(wait);
    auto const has_chosen = [&] { return same_node.ended() || chosen_nodes() != choices; };

    std::map<Instant, std::size_t> pieces;
    auto latest = choices;
    Instant last_choice;
    auto const on_piece = [&](http::Reply const&, std::size_t size) {
        auto const now = Clock::now();
        pieces[now] += size;
        // While the user looks for a node that works, each choice would cost what has come.
        if (auto const next = chosen_nodes(); next != latest) {
            latest = next;
            last_choice = now;
        }
        if (latest != choices && now - last_choice >= 1min) same_node.stop();
    };
    auto const get = [&](RequestProxyKind route, std::uint32_t least_speed, Wait const& limit) {
        HttpRequestOptions const options{.proxy_kind = route,
                                         .timeout_seconds = 3600,
                                         .least_speed = least_speed,
                                         .stay_on_https = true,
                                         .on_piece = on_piece};
        return needs_.downloader.http_get_bytes(address, options, limit);
    };

    auto data = get(RequestProxyKind::Localhost, 30'000, wait);
    if (data || wait.ended()) return data;
    log_failure(category, data.failure());
    bool const was_slow = data.failure().find<TimedOut>();
    // A direct way that is slower than the node would only lose time.
    auto const speed = std::clamp(was_slow ? last_speed(pieces) : 0, 2000U, 30'000U);
    if (!has_chosen()) data = get(RequestProxyKind::None, speed, same_node);
    // Other programs may have most of a thin line for minutes.
    if (!data && was_slow && !has_chosen()) data = get(RequestProxyKind::Localhost, 200, same_node);
    return data || wait.ended() || !has_chosen() ? data : fetch(address, wait);
}

Result<bool> GeoDataDownload::download_file(Mapping const& config, std::string const& name,
                                            std::string const& address, Wait const& wait) const {
    if (address.empty()) return fail("no core runs, and the profile names no address for them");
    TRY(make_geo_data_folder());
    auto data = fetch(address, wait);
    TRY(data);
    auto const place = find_geo_data(TRY(prepare_home_for_check(geo_data_folder(config))), name);
    auto const state = look_at_geo_data(place, *data);
    if (state == GeoDataState::Incomplete)
        data->append(list_of_china);
    else if (state != GeoDataState::Usable)
        return fail("what came from there is something else");
    if (read_bytes(place).value_or("") != *data) {
        TRY(save_file_atomically(place, *data));
        return true;
    }
    // The same as the shared one, of which it was a copy. With a time of its own, it isn't downloaded again and again.
    std::error_code ignored;
    if (!may_be_users(name, config))
        last_write_time(place, std::filesystem::file_time_type::clock::now(), ignored);
    return false;
}

// The core could renew them itself, but would also take damaged ones, at which it ends.
Result<bool> GeoDataDownload::update_geo_data(Wait const& wait) {
    (void)TRY(needs_.config.begin_change(wait));  // a switch of profiles that is under way comes first
    auto const runtime = needs_.config.runtime.data();
    auto files = needed_geo_data(runtime->config.value_or(Mapping()));
    files.insert(runtime->missing_geo_data.begin(), runtime->missing_geo_data.end());
    if (files.empty()) return false;
    auto const downloaded = TRY(download(*runtime, files, wait));
    if (downloaded.is_new) TRY(needs_.rebuild(wait));
    if (!downloaded.failed.empty()) return downloaded.failure(needs_.config.runtime.data()->missing_geo_data);
    return downloaded.is_new;
}

}  // namespace tolmo
