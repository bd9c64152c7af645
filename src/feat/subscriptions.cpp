/*
 * Downloads subscriptions, adds them to the list of profiles and refreshes them. A download tries
 * one route after another, and on each route one User-Agent after another, keeping the most
 * telling failure for the user. A refresh compares how the old and the new text use their nodes
 * before anything is stored. Only then is the core updated, and only if the profile is the current
 * one, so a core that refuses the new text leaves it stored all the same.
 */
#include "feat/subscriptions.h"

#include "base/mask.h"
#include "brask-tolmo-faults/fault.h"
#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-profile/errors.h"
#include "brask-tolmo-profile/subscription_response.h"
#include "config/profile_list.h"
#include "core/manager/changes.h"
#include "core/notify/page_events.h"
#include "core/profile_timer.h"
#include "enhance/runtime_generator.h"
#include "feat/main_node.h"
#include "http/encoding.h"
#include "http/status.h"
#include "tracing-marlow/span.h"
#include "utils/deep_link.h"
#include "utils/subscription_url.h"

namespace tolmo {

using namespace std::chrono_literals;

// Downloading

namespace {

// Real ones have up to 10 MB. The text is in memory several times while it is checked and stored.
constexpr std::uint64_t largest_subscription = 32 << 20;

// What a released core calls itself, as the `global-ua` of its `GET /configs` tells, but with a hyphen: some servers don't know
// the name with its dot, and all know this one. They send a configuration to the programs that they know by name, and may leave
// out nodes that an old version can't use, so raise the version with the core's. It isn't asked of the core, since none may be
// there yet, and a profile can change what a running one says.
constexpr std::string_view core_user_agent = "clash-meta/v1.19.31";

// What servers send in place of a configuration, the most telling first. Another User-Agent may bring one.
constexpr std::array unusable_answers = {FaultKind::LinkList, FaultKind::BrokenYaml,
                                         FaultKind::SubscriptionRefused, FaultKind::NoConfiguration,
                                         FaultKind::WebPage};

// self_proxy wins if both are set; with neither, the request goes out directly.
RequestProxyKind configured_route(PrfOption const& option) {
    if (option.self_proxy.value_or(false)) return RequestProxyKind::Localhost;
    return option.with_proxy.value_or(false) ? RequestProxyKind::System : RequestProxyKind::None;
}

// With these, the core answers for a server that it can't reach.
bool is_gateway_failure(int status) { return status >= 502 && status <= 504; }

bool is_cancelled(Failure const& failure) { return failure.find<Stopped>(); }

std::optional<FaultKind> kind_of(Failure const& failure) {
    auto const fault = fault_of(failure);
    return fault ? fault->kind : std::nullopt;
}

// A failure without a kind equals none of the entries, so it doesn't count as an unusable answer.
bool is_unusable_answer(Failure const& failure) {
    return std::ranges::count(unusable_answers, kind_of(failure)) > 0;
}

// The failure that tells the user more, else the earlier one: behind a proxy, less is known of why a server isn't reached. What
// a server has said counts more than that another way doesn't lead there.
Failure more_telling(std::optional<Failure> const& earlier, Failure const& later) {
    // Smaller is more telling. A server that was reached sorts before one that wasn't, since false
    // is less than true. Then comes the position in unusable_answers, where a kind that isn't
    // listed ranks last. A list of links (0) thus beats a web page (4), and a web page beats a
    // failure to reach the server.
    auto const rank = [](Failure const& failure) {
        return std::pair(failure.find<ServerNotReached>() != nullptr,
                         std::ranges::find(unusable_answers, kind_of(failure)));
    };
    // A cancellation replaces whatever came before, so that the caller sees it and stops. On a tie
    // the earlier failure stays, as only a smaller rank replaces it.
    return !earlier || is_cancelled(later) || rank(later) < rank(*earlier) ? later : *earlier;
}

std::string masked(Failure const& failure) { return mask_urls_in_text(failure.full()); }

// The outermost text alone. If the downloaded text is at fault, all causes too: only they name the line.
std::string main_reason(Failure const& failure) {
    return failure.find<RemoteProfileError>() ? masked(failure) : mask_urls_in_text(failure.message());
}

}  // namespace

// Makes one request by one route with one User-Agent. Its failures are marked, so that
// fetch_remote can tell whether another User-Agent may help, and more_telling which failure to
// keep.
Result<RemoteProfileData> Subscriptions::fetch(std::string_view text, HttpRequestOptions const& request,
                                               Wait const& wait) const {
    auto const url = TRY(parse_subscription_url(text));
    auto const reply = needs_.downloader.http_get(url.text(), request, wait);
    if (!reply) {
        // A refused connection fails at once. With the pause, the next route, or a script that tries again and again,
        // doesn't follow immediately. Nothing else relies on it.
        if (!is_cancelled(reply.failure())) sleep_for(100ms, wait);
        constexpr std::string_view text = "failed to fetch remote profile";
        if (!lacks_answer(reply.failure())) return reply.failure().context(std::string(text));
        return known_as(FaultKind::ServerUnreachable,
                        reply.failure().context(ServerNotReached{std::string(text)}));
    }
    if (!http::is_success(reply->status)) {
        auto text =
            fmt::format("failed to fetch remote profile with status {}", http::status_text(reply->status));
        // A 503 on the direct route is the server's own word, but through a proxy it may come from
        // the proxy itself. It then counts as a server that wasn't reached, and gives way in
        // more_telling to what a server has said.
        bool const is_proxys =
            request.proxy_kind != RequestProxyKind::None && is_gateway_failure(reply->status);
        auto const failure = is_proxys ? Failure(ServerNotReached{std::move(text)}) : Failure(text);
        // For example, 404 / 100 is 4, so a 404 is a refusal. As SubscriptionRefused is among the
        // unusable_answers, fetch_remote then tries the next User-Agent. A 429 means too many
        // requests, which is no verdict on the User-Agent, so it is left to with_fault_of_status.
        bool const is_refusal = reply->status / 100 == 4 && reply->status != 429;
        return is_refusal ? failure.with(Fault{FaultKind::SubscriptionRefused})
                          : with_fault_of_status(failure, reply->status);
    }
    auto const parsed = TRY(parse_subscription_response(url, reply->headers, reply->body));
    return RemoteProfileData{.url = url.text(),
                             .file_data = parsed.data,
                             .extra = parsed.extra,
                             .update_interval = parsed.update_interval,
                             .home = parsed.home,
                             .file_name = parsed.file_name,
                             .needs_core_agent = request.user_agent == core_user_agent,
                             .through_proxy = reply->through_proxy};
}

// Goes through the User-Agents on one route, and stops at the first success or at a failure that
// isn't an unusable answer. `agents` belongs to the caller and shrinks here: one that brought a
// list of links isn't tried on later routes. It must not be empty on entry.
Result<RemoteProfileData> Subscriptions::fetch_remote(std::string_view url, HttpRequestOptions request,
                                                      UserAgents& agents, Wait const& wait) const {
    std::optional<Failure> failure;
    for (auto agent = agents.begin(); agent != agents.end();) {
        request.user_agent = *agent;
        auto data = fetch(url, request, wait);
        // A silent or busy server may have a configuration later, whatever it has said to another User-Agent.
        if (data || !is_unusable_answer(data.failure())) return data;
        failure = more_telling(failure, data.failure());
        // A list of links is the provider's own answer, and the same by every route.
        agent = kind_of(data.failure()) == FaultKind::LinkList ? agents.erase(agent) : agent + 1;
        if (agent != agents.end())
            log_info(LogCategory::Config, "asking with another User-Agent, after: {}",
                     masked(data.failure()));
    }
    // Set by now, as the loop only ends after at least one failed attempt.
    return *failure;
}

struct Subscriptions::Strategy {
    std::string_view name;
    std::optional<RequestProxyKind> route;  // absent: the item's own
    std::string_view elapsed_field;
    std::string_view succeeded, failed, next;  // for the log
};

// Runs the User-Agents on the route of one strategy. The request is a copy, so the route set here
// doesn't carry over to the next strategy.
Subscriptions::Download Subscriptions::fetch_with_strategy(std::string_view url, HttpRequestOptions request,
                                                           UserAgents& agents, Strategy const& strategy,
                                                           Wait const& wait) const {
    request.proxy_kind = strategy.route.value_or(request.proxy_kind);
    // Some servers pack their texts wrongly.
    request.accepts_gzip = request.proxy_kind != RequestProxyKind::System;
    record_in_span("strategy", strategy.name);
    auto const begin = Clock::now();
    auto data = fetch_remote(url, request, agents, wait);
    record_in_span(strategy.elapsed_field,
                   [&] { return fmt::format("{}ms", (Clock::now() - begin) / 1.0ms); });
    if (data)
        log_info(LogCategory::Config, "[订阅更新] {}", strategy.succeeded);
    else if (!is_cancelled(data.failure()))
        log_warn(LogCategory::Config, "[订阅更新] {}: {}，{}", strategy.failed, masked(data.failure()),
                 strategy.next);
    // The configured route never counts as a fallback, even if it led through a proxy, because its
    // strategy names no route. For the others the reply decides: a system route that used no proxy
    // gives false.
    bool const used_fallback_proxy = data && strategy.route && data->through_proxy;
    return {std::move(data), used_fallback_proxy};
}

// Tries the item's own route, then the local proxy, then the system's, and returns the first
// success. If all three fail, a text that was cut off by the time limit gets one more, longer
// attempt.
Subscriptions::Download Subscriptions::download(std::string_view url, PrfOption const& option,
                                                bool needs_core_agent, Wait const& wait) const {
    static constexpr Strategy strategies[] = {
        {"configured", std::nullopt, "configured_elapsed", "更新订阅配置成功", "直接更新失败",
         "尝试使用Brask代理更新"},
        {"brask", RequestProxyKind::Localhost, "brask_elapsed", "使用 Brask代理 更新订阅配置成功",
         "Brask代理更新失败", "尝试使用系统代理更新"},
        {"system", RequestProxyKind::System, "system_elapsed", "使用 系统代理 更新订阅配置成功",
         "系统代理更新失败", "所有重试均已失败"},
    };
    UserAgents agents{std::nullopt, std::string(core_user_agent)};
    // Puts the core's User-Agent first if the item is marked as needing it, which spares a request
    // that is likely to fail.
    if (needs_core_agent) std::ranges::reverse(agents);
    // A User-Agent set in the options is the only one tried, so there is none to fall back on.
    if (option.user_agent) agents = {option.user_agent->str()};
    // The limit holds for a single request, not for the whole download: two User-Agents on three
    // routes can make six requests of up to 20 seconds each.
    HttpRequestOptions request{
        .proxy_kind = configured_route(option),
        .timeout_seconds = option.timeout_seconds.value_or(20),
        .danger_accept_invalid_certs = option.danger_accept_invalid_certs.value_or(false),
        .max_bytes = largest_subscription};
    std::optional<Failure> failure;
    Strategy const* unfinished = nullptr;  // the first by which the text was still on its way
    for (auto const& strategy : strategies) {
        auto download = fetch_with_strategy(url, request, agents, strategy, wait);
        if (download.data) return download;
        auto const& latest = download.data.failure();
        failure = more_telling(failure, latest);
        // Two cases make further routes pointless: each User-Agent has brought a list of links, or
        // the wait was cancelled. Looking at *failure suffices for the latter, as more_telling
        // lets a cancellation win.
        if (agents.empty() || is_cancelled(*failure)) return {*failure};
        // Both marks are needed: reading the body failed, and it did so for lack of time. Other
        // failures wouldn't gain from a longer limit.
        if (!unfinished && latest.find<BodyNotRead>() && latest.find<TimedOut>()) unfinished = &strategy;
    }
    // A limit that the options set is respected, so the longer attempt is left out then.
    if (!unfinished || option.timeout_seconds) return {*failure};
    // Raises the limit from 20 to 300 seconds. The least speed goes with it, so that a stalled
    // transfer needn't use up all of that time.
    request.timeout_seconds = 300;
    request.least_speed = 500;
    auto download = fetch_with_strategy(url, request, agents, *unfinished, wait);
    return download.data ? std::move(download) : Download{more_telling(failure, download.data.failure())};
}

// In TUN mode the direct route leads through the core too.
Failure Subscriptions::blamed_on_dead_node(Failure const& failure, Wait const& wait) const {
    // The node is only probed if the server wasn't reached, since && stops before
    // is_main_node_dead otherwise.
    bool const is_dead =
        failure.find<ServerNotReached>() && is_main_node_dead(needs_.config, needs_.core, wait);
    return is_dead ? failure.with(Fault{FaultKind::NodeSilent}) : failure;
}

// Adding

namespace {

// After a failure of `add`: whether it got as far as saving "profiles.yaml".
bool is_about_list(Failure const& failure) { return !failure.find<ProfileFileNotWritten>(); }

}  // namespace

Result<PrfItem> Subscriptions::create_remote(ProfileCreate const& form, Wait const& wait) const {
    if (!form.url) return fail("url should not be null");
    auto data = download(*form.url, form.option.value_or(PrfOption()), false, wait).data;
    // Else the direct route has failed by itself, as with a mistyped address.
    if (!data && value_of<&ITolmo::enable_tun_mode>(*needs_.config.settings.data()))
        return blamed_on_dead_node(data.failure(), wait);
    return new_remote_profile(form, TRY(std::move(data)));
}

// Returns the new profile's uid.
Result<Text> Subscriptions::add(PrfItem profile, Wait const& wait) {
    // Copied first, since the profile is moved into the list below. For the same reason
    // add_companions, which needs its options, comes before push_item.
    auto const uid = *profile.uid;
    TRY(edit_profiles(needs_.config, wait, [&](IProfiles& profiles) -> Result<bool> {
        add_companions(profiles, *profile.option);
        profiles.push_item(std::move(profile));
        return true;
    }));
    needs_.timer.refresh();
    return uid;
}

Result<> Subscriptions::import_profile(Wait const& wait, std::string const& url,
                                       std::optional<PrfOption> const& option) {
    Span span("import_profile");
    span.record("url", [&] { return mask_subscription_url(url); });
    auto profile = create_remote({{.url = url, .option = option}}, wait);
    if (!profile) {
        log_error(LogCategory::Cmd, "[导入订阅] 下载失败: {}", masked(profile.failure()));
        if (profile.failure().find<LegacyTls>()) return LegacyTls{};
        if (auto const* refused = profile.failure().find<RemoteProfileError>())
            if (auto const* foreign = std::get_if<remote_profile::Foreign>(refused))
                return CommandFailure{.code = foreign->kind == ForeignText::web_page ? "PROFILE_IS_WEB_PAGE"
                                                                                     : "PROFILE_IS_LINK_LIST",
                                      .detail = refused->message(),
                                      .fault = fault_of(profile.failure())};
        auto const why = masked(profile.failure());
        return retold(saying(why, profile.failure()), "导入订阅失败: {}", why);
    }
    auto const uid = add(profile.take(), wait);
    if (!uid) {
        log_error(LogCategory::Cmd, "[导入订阅] {}: {}",
                  is_about_list(uid.failure()) ? "保存配置文件失败" : "保存配置失败", masked(uid.failure()));
        return uid.failure();
    }
    span.record("uid", *uid);
    needs_.events.emit_tolmo_event<&TolmoEventPayloads::profile_changed>(std::string(*uid));
    return {};
}

Result<> Subscriptions::create_profile(Wait const& wait, ProfileCreate const& form,
                                       std::optional<std::string> const& content) {
    if (!form.itype) return fail("type should not be null");
    // Has to stand before the choice below, which takes whatever isn't local for remote.
    if (form.itype != "local" && form.itype != "remote")
        return fail("invalid profile item type \"{}\"", *form.itype);
    auto profile =
        form.itype == "local" ? Result<PrfItem>(new_local_profile(form, content)) : create_remote(form, wait);
    if (!profile) return profile.failure().context(main_reason(profile.failure()));
    auto const uid = add(profile.take(), wait);
    if (uid) return {};
    auto const text = masked(uid.failure());
    log_error(LogCategory::Cmd, "failed to create the profile: {}", text);
    return is_about_list(uid.failure()) ? retold(uid.failure(), text) : uid.failure();
}

void Subscriptions::import_profile_from_deep_link(DeepLinkImport const& link, Wait const& wait) {
    auto& events = needs_.events;
    auto const tell_failure = [&](std::string const& message, Failure const& failure) {
        auto fault = fault_of(failure).value_or(Fault());
        auto const address = parse_subscription_url(link.url);
        // The notice names the link by its given name, else by its host, else by nothing. The full
        // address isn't put there.
        fault.values["link"] = link.name.value_or(address ? address->host.value_or("") : "");
        events.post_notice(NoticeStatus::ImportSubUrlError, message, fault);
    };
    // Read before the add, which can make the new profile the current one. Together with the check
    // at the end, this picks out the case in which there was no current profile and the new one
    // has taken that place.
    bool const had_current = needs_.config.profiles.latest()->current.has_value();
    auto profile = create_remote({{.name = link.name, .url = link.url}}, wait);
    if (!profile) {
        auto const message = main_reason(profile.failure());
        log_error(LogCategory::Config, "failed to parse profile from url: {}", message);
        return tell_failure(message, profile.failure());
    }
    auto const uid = add(profile.take(), wait);
    if (!uid) {
        log_error(LogCategory::Config, "{}: {}",
                  is_about_list(uid.failure()) ? "failed to save imported subscription"
                                               : "failed to import subscription url",
                  masked(uid.failure()));
        return tell_failure(uid.failure().message(), uid.failure());
    }
    events.post_notice(NoticeStatus::ImportSubUrlOk, "");
    events.announce_refresh(TolmoEvent::RefreshTolmo);
    events.emit_tolmo_event<&TolmoEventPayloads::profile_changed>(std::string(*uid));
    if (!had_current && needs_.config.profiles.data()->current == *uid) activate_first_profile(*uid, wait);
}

void Subscriptions::activate_first_profile(Text const& uid, Wait const& wait) {
    log_info(LogCategory::Config, "Deep link import set current profile; refreshing core config");
    auto const update = update_core_with(uid, wait);
    if (!update) return;
    auto const& outcome = *update;
    if (!outcome) {
        log_error(LogCategory::Config, "Apply config error: {}", masked(outcome.failure()));
        needs_.events.post_notice(NoticeStatus::UpdateFailed, masked(outcome.failure()),
                                  fault_of(outcome.failure()));
    } else if (!outcome->is_valid()) {
        auto const text = mask_urls_in_text(outcome->text());
        log_warn(LogCategory::Config, "Apply config failed: {}", text);
        needs_.events.post_notice(NoticeStatus::ConfigValidateError, text, outcome->fault());
    } else {
        needs_.events.announce_refresh(TolmoEvent::RefreshBrask);
    }
}

// Refreshing

namespace {

// Whether the item is to be downloaded.
Result<bool> check_update_source(PrfItem const& item, UpdateKind kind) {
    if (item.itype != "remote") {
        log_info(LogCategory::Config, "[订阅更新] 不是远程订阅，跳过更新");
        return false;
    }
    if (!item.url) {
        log_warn(LogCategory::Config, "[订阅更新] 缺少URL，无法更新");
        return fail("failed to get the profile item url");
    }
    // An absent setting allows the update, as only an explicit false compares equal. A manual
    // update ignores the setting.
    if (kind == UpdateKind::Automatic && item.option && item.option->allow_auto_update == false) {
        log_info(LogCategory::Config, "[订阅更新] 禁止自动更新，跳过更新");
        return false;
    }
    log_info(LogCategory::Config, "[订阅更新] 远程订阅，URL: {}", mask_subscription_url(*item.url));
    return true;
}

void log_core_update() { log_debug(LogCategory::Config, "[订阅更新] 更新内核配置"); }

}  // namespace

// Takes one of two paths. A profile that may be downloaded is refreshed and stored, and the core
// follows if it is the current one. For any other, such as a local profile, the configuration is
// only applied again.
Result<> Subscriptions::update_profile(Wait const& wait, std::string const& uid,
                                       std::optional<PrfOption> const& option, UpdateKind kind) {
    Span span("update_profile");
    span.record("uid", uid);
    span.record("manual", kind == UpdateKind::Manual);
    auto const profiles = needs_.config.profiles.latest();
    auto const& item = *TRY(profiles->get_item(uid));
    bool const downloads = TRY(check_update_source(item, kind));
    if (downloads) {
        TRY(perform_profile_update(item, option, kind, wait));
        auto const outcome = update_core_with(uid, wait);
        return outcome ? report_core_update(*outcome, kind, true) : Result<>();
    }
    bool const is_manual = kind == UpdateKind::Manual;
    // An automatic run for a profile that isn't current has nothing to apply. A manual one goes on
    // whichever profile is current, and with force.
    if (!is_manual && profiles->current != uid) return {};
    log_core_update();
    return report_core_update(needs_.changes.update_config_with_force(is_manual, wait), kind, false);
}

// What is stored can't be taken back. A switch that is under way may have read the older text, and it may fail, so this waits
// for its end.
std::optional<Result<ValidationOutcome>> Subscriptions::update_core_with(std::string_view uid,
                                                                         Wait const& wait) {
    auto const& list = needs_.config.profiles;
    // A cheap look before the wait. The draft counts too: while a switch from A to B is under way,
    // B is only in latest(). After the wait, data() alone decides: it holds B if the switch
    // succeeded, and still A if it failed, and then the core needs no update for B.
    if (list.data()->current != uid && list.latest()->current != uid) return std::nullopt;
    auto change = needs_.config.begin_change(wait);
    if (!change) return change.failure();
    if (list.data()->current != uid) return std::nullopt;
    log_core_update();
    return needs_.changes.update_config_after(change.take(), wait);
}

// Downloads, checks and stores one item, in this order: the list stays as it was until both the
// download and the check have succeeded, and the timer is told only after the edit.
Result<> Subscriptions::perform_profile_update(PrfItem const& item, std::optional<PrfOption> const& given,
                                               UpdateKind kind, Wait const& wait) {
    Span span("perform_profile_update");
    span.record("uid", *item.uid);
    auto const option = merge_options(item.option, given).value_or(PrfOption());
    auto const name = item.name.value_or("UnKnown Profile");
    auto [data, used_fallback_proxy] =
        download(*item.url, option, item.needs_core_agent.value_or(false), wait);
    if (!data) {
        auto message = main_reason(data.failure());
        auto failure = blamed_on(*item.uid, data.failure());
        // Kept for the end, where the failure gets a new text. The mark is added again there, so
        // that a caller can still tell that the server wasn't reached.
        bool const was_reached = !failure.find<ServerNotReached>();
        // An automatic refresh only returns this failure. The notice and the probing of the node
        // are for a manual one that wasn't cancelled.
        if (kind == UpdateKind::Manual && !is_cancelled(data.failure())) {
            failure = blamed_on_dead_node(failure, wait);
            if (kind_of(failure) == FaultKind::NodeSilent) message += ": the chosen node doesn't answer";
            needs_.events.post_notice(NoticeStatus::UpdateFailedEvenWithBrask,
                                      retold(saying(message, failure), "{} - {}", name, message));
        }
        auto const told = retold(failure, message);
        return was_reached ? told : told.with(ServerNotReached{message});
    }

    // Unlike a failed download, an update that is turned down here is told in a notice for
    // automatic refreshes too.
    if (auto const usable = require_use_of_nodes(item, given, *data, wait); !usable) {
        log_warn(LogCategory::Config, "[订阅更新] {}", usable.failure().message());
        if (!is_cancelled(usable.failure()))
            needs_.events.post_notice(NoticeStatus::UpdateFailed, usable.failure());
        return usable;
    }
    TRY(edit_profiles(needs_.config, wait, [&](IProfiles& profiles) -> Result<bool> {
        TRY(take_refresh(profiles, *item.uid, *item.url, given, data.take()));
        return true;
    }));
    needs_.timer.on_updated(item.uid->str());
    if (used_fallback_proxy) needs_.events.post_notice(NoticeStatus::UpdateWithBraskProxy, name);
    return {};
}

namespace {

// A server may leave the rules out by mistake, and of an answer without a length nobody can tell whether it is whole. Without
// nodes, as once a plan has ended, everything would go out directly.
Result<> require_no_loss(NodeUse const& earlier, NodeUse const& updated) {
    // Measured against the earlier text, not judged alone: a profile that had no nodes before may
    // go on without them.
    if (earlier.has_nodes && !updated.has_nodes)
        return fail("the update has no nodes any more").with(Fault{FaultKind::NodesGone});
    // Higher is better: 0 for nodes left unused, 1 for lacking rules, 2 for neither. An update
    // from 2 to 1 is refused, while 1 to 1 and 0 to 2 go through, so a profile that had no rules
    // before can still be refreshed.
    auto const rank = [](NodeUse const& use) {
        return use.leaves_nodes_unused ? 0 : use.lacks_rules ? 1 : 2;
    };
    if (rank(updated) < rank(earlier))
        return fail("the update has nodes, but no rule that leads to one")
            .with(Fault{FaultKind::NodesUnused});
    return {};
}

}  // namespace

Result<> Subscriptions::require_use_of_nodes(PrfItem const& item, std::optional<PrfOption> const& given,
                                             RemoteProfileData const& data, Wait const& wait) const {
    // A copy, so that the refresh can be tried on it without touching the store. The item is made
    // current in it, so that node_use looks at this profile, whichever one is in use.
    auto profiles = *needs_.config.profiles.data();
    profiles.current = item.uid;
    auto const earlier = needs_.generator.node_use(profiles, wait);
    if (!take_refresh(profiles, *item.uid, *item.url, given, data))
        return {};  // the edit of the list fails so, too
    auto const updated = needs_.generator.node_use(profiles, wait);
    // Comes before the check for missing results, since an ended wait may be why one is missing,
    // and the update would otherwise go on to be stored.
    if (wait.ended()) return wait.failure();
    if (!earlier || !updated) return {};
    auto const kept = require_no_loss(*earlier, *updated);
    return kept ? kept : blamed_on(*item.uid, kept.failure());
}

Result<> Subscriptions::report_core_update(Result<ValidationOutcome> const& outcome, UpdateKind kind,
                                           bool is_refreshed) {
    if (outcome && outcome->is_valid()) {
        needs_.events.announce_refresh(TolmoEvent::RefreshBrask);
        return {};
    }
    // An automatic refresh takes an outcome that is neither valid nor Invalid for a skipped one
    // and returns success. A manual one goes on and reports it as a failure.
    if (outcome && kind == UpdateKind::Automatic && !std::holds_alternative<validation::Invalid>(*outcome)) {
        log_info(LogCategory::Config, "[订阅更新] 本次配置刷新已跳过: {}", outcome->text());
        return {};
    }
    auto const problem = outcome ? outcome->failure() : outcome.failure();
    auto const why = masked(problem);
    auto failure =
        retold(saying(why, problem), "{}{}", is_refreshed ? "订阅已保存，但未能确认已应用到内核: " : "", why);
    // Added only if there is an outcome for a profile that has just been stored. If the update of
    // the core failed without one, the failure isn't marked so, and the text says only that it
    // couldn't be confirmed.
    if (is_refreshed && outcome) failure = failure.with(Fault{FaultKind::ProfileNotApplied});
    log_error(LogCategory::Config, "[订阅更新] 更新失败: {}", failure.message());
    needs_.events.post_notice(NoticeStatus::UpdateFailed, failure);
    return failure;
}

}  // namespace tolmo
