/*
 * Runs the core by sending requests to the companion service. A start drops the old session, sends
 * the configuration with its files and a fresh token, and stores that token with the generation
 * that the service returns. Stops, stagings and log limits then go out under this session, while
 * log queries need the user's credentials alone. The owner watch is armed after a start and
 * disarmed before a stop. A refused start is turned into a failure and, depending on its code, a
 * notice and a change of the service's health.
 */
#include "core/service/service_core.h"

#include <set>

#include <unistd.h>

#include "base/files.h"
#include "base/folder.h"
#include "base/hex.h"
#include "base/quoted_for_shell.h"
#include "base/secret.h"
#include "base/utf8.h"
#include "brask-tolmo-logging/core_log_buffer.h"
#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-runtime-bundle/bundle.h"
#include "config/config.h"
#include "config/selected_core.h"
#include "core/notify/pending_notices.h"
#include "core/owner_identity/credentials.h"
#include "core/service/ask_service.h"
#include "core/service/owner_sessions.h"
#include "core/service/privileged_actions.h"
#include "core/service/service_mode.h"
#include "corelink/core_words.h"
#include "data/yaml.h"
#include "platform/digest.h"
#include "platform/folders.h"
#include "tracing-marlow/span.h"
#include "utils/home_entries.h"

namespace tolmo {

namespace {

using std::filesystem::path;
using Held = LifecycleLock::Held;

constexpr auto category = LogCategory::Service;
// A core ends within four seconds. A service that hangs must not hold up a quit for longer.
constexpr std::chrono::seconds stop_limit{10};

std::string make_owner_session_token() { return random_token(); }

// This is a line for a shell, hence the quoting: a folder with a space in its name stays one
// argument.
std::string app_data_repair_command(std::string const& data_folder) {
    return fmt::format("sudo chown -R {}:{} {}", getuid(), getgid(), quoted_for_shell(data_folder));
}

// The service takes files of the data folder only. A link there may lead out of it, to where just the user gets, such as a
// mounted archive. So the service is given copies.
Result<> copy_linked_files(std::vector<StagedAsset>& assets) {
    auto const data = TRY(canonical_path(TRY(app_home_dir())));
    auto const copies = data / text_of(HomeEntry::LinkedFiles);
    std::set<path> used;
    for (auto& [source, _] : assets) {
        if (destination_below(data, source)) continue;
        // The name is a hash of the source's path, so the same asset finds its earlier copy next
        // time.
        auto const copy = copies / sha256_hex(source);
        TRY(make_private_folder(copies));
        // A missing copy counts as an empty stamp and so is made now, while a source whose stamp
        // can't be read ends the whole preparation with a failure.
        if (stamp_of(copy).value_or({}) != TRY(stamp_of(source))) {
            std::error_code failed;
            TRY(copy_file_atomically(source, copy, IfTaken::replace));
            // The copy takes over the source's time so that the stamps can agree next time. A
            // failure is ignored, as it only leads to another copy.
            last_write_time(copy, std::filesystem::last_write_time(source, failed), failed);
        }
        used.insert(copy);
        source = shown(copy);
    }
    constexpr std::size_t length_of_names = 64;  // others are the user's own files
    // Removes the copies that no asset of this request uses. One that can't be removed is tried
    // again next time. The names to look for have 64 characters, the length of a SHA-256 in hex.
    for (auto const& file : list_folder(copies).value_or({}))
        if (file.filename().native().size() == length_of_names && !used.contains(file))
            (void)remove_file_if_exists(file).ok();
    return {};
}

// Asks with the credentials but without a session. The state of the watch is noted before the
// request, so that a loss which the answer reveals is matched to the core that was asked about,
// not to one started in the meantime. Handling the loss doesn't rescue the query: its code still
// becomes a failure.
template <class Data>
Result<std::optional<Data>> ask_for_log(ServiceCore::Needs const& needs, Route<NoData, Data> const& route,
                                        Wait const& wait) {
    auto const credentials = TRY(build_service_credentials());
    auto const seen = needs.watch.observe();
    auto reply = TRY(ask_service(needs.client, route, credentials, nullptr, {}, wait));
    if (reply.code == service_code::not_active_owner)
        needs.watch.handle_loss(seen, {OwnerLossReason::Displaced}, wait);
    if (reply.code != 0) return Failure(reply.message);
    return std::move(reply.data);
}

}  // namespace

// Start and stop

Result<> ServiceCore::ensure_service_and_start_core(Held const& held, path const& file, Wait const& wait) {
    // The start itself takes the service as it finds it, so a refresh has to come first.
    TRY(needs_.service.refresh_before_start(held, wait));
    log_info(category, "服务已运行且版本匹配，直接使用");
    return start_with_existing_service(held, file, wait);
}

// Drops the session before any step that can fail, and stores a new one only after the service has
// accepted the start, so a failed start leaves none behind. Credentials and runtime are prepared
// before the service is asked, so a failure in either sends nothing.
Result<> ServiceCore::start_with_existing_service(Held const& held, path const& file, Wait const& wait) {
    Span span("start_with_existing_service");
    needs_.sessions.clear_owner_session();
    auto const credentials = TRY(build_service_credentials());
    auto runtime = TRY(prepare_service_runtime_stage(file));
    // Kept for the message of a refusal, as runtime is moved into the request.
    auto const core_path = runtime.core_path;
    auto const token = make_owner_session_token();

    auto const reply = ask_service(needs_.client, routes::start, credentials, nullptr,
                                   {std::move(runtime), token, {}}, wait);
    if (!reply || reply->code != 0) {
        // An earlier core may still count as running, now without a session: the watch will find that out.
        needs_.watch.arm_owner_monitor(held);
        span.record("outcome", reply ? "refused" : "ipc-unreachable");
        if (!reply) return reply.failure();
        span.record("code", reply->code);
        return record_start_refusal({reply->code, core_path, reply->message}, credentials.app_data_dir);
    }
    if (!reply->data) return fail("Nimbro Service 未返回会话信息");

    auto const generation = reply->data->session.generation;
    span.record("generation", generation);
    // A failed probe doesn't undo the start. Its result is stored with the session, and
    // supports_staging goes by it from then on.
    auto const capabilities = probe_service_capabilities(wait);
    span.record("staging", capabilities.staging);
    needs_.sessions.store_owner_session({{generation, token}, capabilities});
    needs_.watch.arm_owner_monitor(held);
    span.record("outcome", "started");
    needs_.notices.clear_service_notices();
    log_info(category, "服务成功启动核心 (session generation {})", generation);
    return {};
}

// Builds the failure that the caller gets and sets the notice that fits. has_ended remembers the
// code as it came, because the next step may change it: core_ended with an update at hand becomes
// core_not_approved, which sets the repair notice, yet the failure still reads as the core's own
// text and carries a fault drawn from it.
Failure ServiceCore::record_start_refusal(ServiceStartRefusal refusal, std::string const& data_folder) {
    bool const has_ended = refusal.code == service_code::core_ended;
    // After an update of the program, the service's core can be too old for what the newer one has accepted.
    if (has_ended && needs_.service.core_has_update()) refusal.code = service_code::core_not_approved;
    log_error(category, "启动核心失败 (code {}): {}", refusal.code, refusal.text);
    if (refusal.code == service_code::core_not_approved) needs_.notices.set_service_repair_notice();
    if (refusal.code == service_code::app_data_not_owned)
        needs_.notices.set_service_owner_notice(app_data_repair_command(data_folder));
    Failure failure = refusal;
    if (has_ended)
        failure = saying(refusal.text, failure.with(corelink::fault_in(refusal.text, FaultKind::CoreEnded)));
    if (refusal.code == service_code::core_unanswering) failure = failure.with(Fault{FaultKind::CoreSilent});
    // The health changes only while no core counts as running, and a core_execution_busy refusal
    // leaves it as it was.
    if (refusal.code != service_code::core_execution_busy &&
        needs_.run_state.get_running_mode() == RunningMode::NotRunning)
        needs_.run_state.set_service_health(ServiceHealth::unavailable(failure));
    return failure;
}

// A query that is unanswered, refused or without data leaves the default capabilities, and never
// stops the caller.
ServiceCapabilities ServiceCore::probe_service_capabilities(Wait const& wait) {
    Span span("probe_service_capabilities");
    ServiceCapabilities capabilities;
    auto const reply = needs_.client.get_service_version(wait);
    if (!reply)
        log_warn(category, "无法查询服务协议版本: {}；配置变更将走重启路径", reply.failure().full());
    else if (reply->code != 0)
        log_warn(category, "服务协议查询返回 {}: {}；配置变更将走重启路径", reply->code, reply->message);
    else if (reply->data)
        capabilities = ServiceCapabilities::of(reply->data->protocol);
    span.record("supported", capabilities.staging);
    return capabilities;
}

// Without credentials or a session nothing is sent, and stop_core_by_service treats that failure
// like a missing answer.
Result<Response<NoData>> ServiceCore::send_stop_request(Wait const& wait) {
    auto const credentials = TRY(build_service_credentials());
    auto const session = TRY(needs_.sessions.current_owner_session());
    return ask_service(needs_.client, routes::stop, credentials, &session.credential, {},
                       Wait(wait, stop_limit));
}

// Disarms the watch first, so that the wanted end of the core isn't taken for a loss. Only an
// accepted stop drops the session here and succeeds. A missing answer is handed to the watch, an
// ended session starts the recovery, and after any other refusal the watch is armed again, since
// the core may still be running. These three all return a failure.
Result<> ServiceCore::stop_core_by_service(Held const& held, Wait const& wait) {
    Span span("stop_core_by_service");
    needs_.watch.disarm_owner_monitor(held);
    auto const reply = send_stop_request(wait);
    if (reply && reply->code == 0) {
        needs_.sessions.clear_owner_session();
        span.record("outcome", "stopped");
        log_info(category, "服务成功停止核心");
        return {};
    }
    if (!reply) {
        needs_.watch.handle_unanswered_stop(held, wait);
        return reply.failure();
    }
    if (is_session_ended(reply->code))
        needs_.watch.recover_after_owner_loss_while_locked(held, OwnerLossReason::Displaced, wait);
    else
        needs_.watch.arm_owner_monitor(held);
    span.record("code", reply->code);
    span.record("outcome", "refused");
    log_error(category, "停止核心失败 (code {}): {}", reply->code, reply->message);
    return Failure(reply->message);
}

// Takes the same two steps as a stop that finds its session ended, but without a request to the
// service.
void ServiceCore::forget_ended_core(Held const& held, Wait const& wait) {
    needs_.watch.disarm_owner_monitor(held);
    needs_.watch.recover_after_owner_loss_while_locked(held, OwnerLossReason::Displaced, wait);
}

// Staging

Result<StageRuntimeRequest> ServiceCore::prepare_service_runtime_stage(path const& file) const {
    StageRuntimeRequest request;
    request.core_path =
        shown(TRY(resolve_service_core_path(selected_core(*needs_.config.settings.latest()))));
    auto const core_home = TRY(canonical_path(TRY(core_home_dir())));
    auto const bundle = TRY(load_service_runtime_bundle(file, core_home));
    request.yaml = write_core_yaml(bundle.config);
    for (auto const& asset : bundle.assets) request.assets.push_back({asset.source, asset.destination});
    // This rewrites the sources in place, so it has to follow the loop that fills the list.
    TRY(copy_linked_files(request.assets));
    // The last value is the same destination as a full path below the core's home.
    for (auto const& provider : bundle.remote_providers)
        request.remote_providers.push_back(
            {provider.destination, provider.url, shown(core_home / provider.destination)});
    return request;
}

// Goes by the capabilities stored at the start, so it costs no request.
bool ServiceCore::supports_staging() const { return needs_.sessions.capabilities().staging; }

Result<Response<StageRuntimeOutcome>> ServiceCore::send_stage_request(StageRuntimeRequest const& runtime,
                                                                      Wait const& wait) {
    auto const session = TRY(needs_.sessions.current_owner_session());
    auto const credentials = TRY(build_service_credentials());
    return ask_service(needs_.client, routes::stage_runtime, credentials, &session.credential, runtime, wait);
}

// Sorts the answer for the caller. The two codes about the core itself must be tested before the
// general check, which would otherwise turn them into Rejected. A request that couldn't be sent,
// such as one without a session, is Failed. The watch isn't told of anything here, even if the
// code says that the session has ended.
StageAttempt ServiceCore::stage_runtime_by_service(Held const&, StageRuntimeRequest const& runtime,
                                                   Wait const& wait) {
    using namespace stage_attempt;
    auto const reply = send_stage_request(runtime, wait);
    if (!reply) return Failed{reply.failure().full()};
    if (reply->code == service_code::core_not_approved || reply->code == service_code::invalid_core_path)
        return Refused{reply->message};
    if (reply->code != 0) return Rejected{reply->message};
    if (!reply->data) return Failed{"Nimbro Service 未返回运行时暂存结果"};
    if (auto const* staged = std::get_if<Staged>(&*reply->data)) return *staged;
    // Should the outcome ever gain a third alternative, std::get would throw here.
    return std::get<RestartRequired>(*reply->data);
}

// The core's log

std::vector<std::string> get_core_logs(RunState& run_state, CoreLogBuffer& sidecar_lines,
                                       ServiceCore& service_core, Wait const& wait) {
    // Read once, so that both tests below see the same mode even if it changes meanwhile.
    auto const mode = run_state.get_running_mode();
    if (mode == RunningMode::NotRunning) return {};
    return mode == RunningMode::Service ? service_core.get_logs(wait) : sidecar_lines.snapshot();
}

// An answer without data gives an empty list, just as a failure does.
std::vector<std::string> ServiceCore::get_logs(Wait const& wait) {
    auto lines = ask_for_log(needs_, routes::logs, wait);
    return lines && *lines ? *lines.take() : std::vector<std::string>();
}

Result<std::string> ServiceCore::get_core_log_snapshot_by_service(Wait const& wait) {
    auto const hex = TRY(ask_for_log(needs_, routes::log_snapshot, wait));
    if (!hex) return fail("服务未返回核心日志快照");
    // The log travels as hex. What a core prints needn't be valid UTF-8, so the decoded bytes are
    // repaired before they are used as text.
    return repair_utf8(TRY(from_hex(*hex).context("服务返回了无效的核心日志快照")));
}

void ServiceCore::update_service_log_writer(LogRotation rotation, Wait const& wait) {
    if (needs_.run_state.get_running_mode() != RunningMode::Service) return;
    if (auto const sent = send_writer_request(rotation, wait); !sent)
        log_warn(category, "failed to update service writer config: {}", sent.failure().message());
}

Result<> ServiceCore::send_writer_request(LogRotation rotation, Wait const& wait) {
    auto const credentials = TRY(build_service_credentials());
    auto const session = TRY(needs_.sessions.current_owner_session());
    // The size is capped before it is multiplied: 10 KiB gives 10240 bytes, while 2^54 KiB would
    // wrap to 0 and is lowered to 2^54 - 1 first.
    ServiceWriterConfig const limits{
        .directory = "",
        .max_log_size = std::min(rotation.max_size_kib, UINT64_MAX / 1024) * 1024,
        .max_log_files = rotation.max_files};
    auto const reply =
        TRY(ask_service(needs_.client, routes::writer, credentials, &session.credential, limits, wait));
    if (reply.code == 0) return {};
    // Logged here because the failure returned below carries the message without the code.
    log_warn(category, "update writer rejected by service: code={}, {}", reply.code, reply.message);
    return Failure(reply.message);
}

}  // namespace tolmo
