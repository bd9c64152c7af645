#include "core/service/service_mode.h"

#include "base/files.h"
#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-service-ipc/registration.h"
#include "config/config.h"
#include "config/selected_core.h"
#include "core/owner_identity/credentials.h"
#include "core/service/privileged_actions.h"
#include "corelink/mihomo.h"
#include "platform/child.h"
#include "platform/digest.h"
#include "tracing-marlow/span.h"
#include "utils/core_program.h"

namespace tolmo {

namespace {

using namespace std::chrono_literals;

ServiceHealth service_health_from_probe(ServiceProbeReport const& report,
                                        CompatibilityVerdict const& verdict) {
    if (verdict.kind == ProbeVerdict::Compatible)
        return {.kind = ServiceHealthKind::Ready, .has_update = report.has_update};
    if (verdict.kind == ProbeVerdict::Mismatch) return {ServiceHealthKind::VersionMismatch};
    return {.kind = ServiceHealthKind::Unavailable, .reason = verdict.text, .fault = verdict.fault};
}

ServiceHealth detection_failed(Failure const& failure) {
    return ServiceHealth::unavailable(failure.context("service detection failed"), /*is_unanswered=*/true);
}

}  // namespace

Result<ServiceProbeReport> ServiceMode::probe_service_installation(Wait const& wait) {
    if (auto const problem = TRY(query_windows_service_status())) return problem->failure();
    ServiceProbeReport report{TRY(needs_.client.get_service_version(wait))};
    if (report.version.code != 0 || !report.version.data || !speaks_our_protocol(*report.version.data))
        return report;

    std::string const name(selected_core(*needs_.config.settings.latest()));
    auto const installed = TRY(needs_.client.inspect_service_installation({{name, {}}}, false, wait));
    report.has_update =
        has_update(sibling_program(service_program), installed.service_sha256) || core_has_update();
    auto const& cores = installed.cores;
    if (auto const core = std::ranges::find(cores, name, &CoreInspection::name); core != cores.end())
        report.core_availability = core->availability;
    return report;
}

bool ServiceMode::has_update(Result<std::filesystem::path> const& file, std::string_view installed_sha256) {
    if (!file) return false;
    auto const digest = digests_.get(
        *file, [](auto const& file) -> Result<std::string> { return sha256_hex(TRY(read_bytes(file))); });
    return digest && *digest != installed_sha256;
}

bool ServiceMode::core_has_update() {
    auto const registration = open_registered_service().value_or({}).value_or(ServiceRegistration());
    auto const name = selected_core(*needs_.config.settings.latest());
    auto const core = std::ranges::find(registration.cores, name, &RegisteredCore::name);
    return core != registration.cores.end() && core->sha256 && has_update(core_program(name), *core->sha256);
}

Result<> ServiceMode::record_service_probe(ServiceProbeReport const& report) {
    auto const verdict = check_service_compatibility(report);
    needs_.run_state.set_service_health(service_health_from_probe(report, verdict));
    if (verdict.kind != ProbeVerdict::Compatible) return ServiceRejected{verdict.text};
    return {};
}

ServiceHealth ServiceMode::read_service_health(Wait const& wait) {
    auto const registration = open_registered_service();
    if (!registration) {
        log_warn(LogCategory::Service, "failed to inspect trusted service evidence: {}",
                 registration.failure().full());
        return detection_failed(registration.failure());
    }
    if (!*registration) return {ServiceHealthKind::NotInstalled};
    auto const report = probe_service_installation(wait);
    if (report) return service_health_from_probe(*report, check_service_compatibility(*report));
    log_warn(LogCategory::Service, "current service IPC is unavailable: {}", report.failure().full());
    return detection_failed(report.failure());
}

ServiceHealth ServiceMode::detect_service_health(Wait const& wait) {
    auto const ticket = needs_.run_state.claim_probe_generation();
    return needs_.run_state.set_service_health_if_current(read_service_health(wait), ticket);
}

Result<> ServiceMode::probe_service_readiness(Wait const& wait) {
    return record_service_probe(
        TRY(probe_service_installation(wait).context("service readiness probe failed")));
}

Result<> ServiceMode::wait_service_ready(RetryPolicy policy, Wait const& wait) {
    if (policy.attempts == 0) return fail("service readiness wait was configured with no attempts");
    return retry(policy, wait, [&](Attempt& attempt) -> Result<> {
        auto const registration = open_registered_service();
        attempt.give_up = registration && !*registration;  // it has been removed
        auto const report = TRY(probe_service_installation(wait));
        attempt.give_up = true;
        return record_service_probe(report);
    });
}

bool ServiceMode::is_back(Wait const& wait) {
    auto const state = needs_.run_state.snapshot_run_state();
    if (state.health.kind != ServiceHealthKind::Unavailable || state.op_in_flight || state.pending)
        return false;
    auto const report = probe_service_installation(wait);
    return report && check_service_compatibility(*report).kind == ProbeVerdict::Compatible &&
           record_service_probe(*report);
}

Result<> ServiceMode::refresh_before_start(LifecycleLock::Held const&, Wait const& wait) {
    {
        auto const operation = TRY(needs_.run_state.begin_service_operation());
        TRY(probe_service_readiness(wait));
    }
    needs_.refresh_tray();
    auto const classification = TRY(needs_.run_state.current_service_classification(wait));
    if (classification.kind != ServiceClassification::Ready)
        return fail("service is not ready after refresh: {}", debug_text(classification));
    return {};
}

Result<> ServiceMode::settle_after_service_operation(ServiceSetup& setup, Wait const& wait) {
    {
        auto const operation = TRY(needs_.run_state.begin_service_operation());
        bool const was_allowed = needs_.run_state.set_pending_action(setup.action);
        auto const done = carry_out_service_classification(setup, wait);
        if (!done && was_allowed && needs_.run_state.allow_sidecar_unless_ready())
            log_info(LogCategory::Service, "restored the Sidecar this session had already settled on");
        TRY(done);
    }
    needs_.refresh_tray();
    return {};
}

// The installer reports a failure if any core isn't ready, but only one is in use.
bool ServiceMode::has_installed_selected_core(Failure const& failure) const {
    auto const* report = failure.find<InstallationVerificationError>();
    if (!report) return false;
    auto const name = selected_core(*needs_.config.settings.latest());
    return std::ranges::any_of(report->status.cores, [&](CoreInspection const& core) {
        return core.name == name && std::holds_alternative<core_availability::Ready>(core.availability);
    });
}

Result<> ServiceMode::carry_out_service_classification(ServiceSetup& setup, Wait const& wait) {
    auto const action = setup.action;
    log_info(LogCategory::Service, "running privileged service action {}", name_of(action));
    auto const done = run_privileged_service_action(setup, wait);
    if (!done && has_installed_selected_core(done.failure())) {
        log_warn(LogCategory::Service, "{}", done.failure().full());
    } else if (!done) {
        auto const health = detect_service_health(wait);
        log_warn(LogCategory::Service, "privileged service action {} did not complete ({}); service is {}",
                 name_of(action), done.failure().full(), debug_text(health));
        return done;
    }
    if (action != PendingAction::Uninstall) return wait_for_service_ipc(wait);
    needs_.run_state.set_service_health({ServiceHealthKind::NotInstalled});
    return {};
}

Result<> ServiceMode::wait_for_service_ipc(Wait const& wait) {
    constexpr RetryPolicy policy{.attempts = 61, .delay = 500ms};
    Span span("wait_for_service_ipc");
    span.record("attempts", policy.attempts);
    span.record("interval_ms", policy.delay / 1ms);
    auto const ready = wait_service_ready(policy, wait).context("service IPC did not become available");
    if (ready) {
        span.record("outcome", "ready");
    } else if (ready.failure().find<ServiceRejected>()) {
        span.record("outcome", "rejected");
    } else {
        span.record("outcome", "unreachable");
        needs_.run_state.set_service_health(
            ServiceHealth::unavailable(ready.failure(), /*is_unanswered=*/true));
    }
    return ready;
}

bool ServiceMode::runs_core_of_another_owner(Wait const& wait) {
    if (confirm_service_stopped()) return false;
    Wait const soon(wait, 2s);
    auto const service = needs_.client.inspect_service_installation({}, false, soon);
    auto const credentials = build_service_credentials();
    if (!service || !service->core_busy || !credentials) return false;
    auto const own = needs_.client.send(routes::status, *credentials, nullptr, {}, soon);
    return own && !(own->data && own->data->is_active);
}

bool ServiceMode::core_holds_port(std::uint16_t port, Wait const& wait) {
    auto const holds = check_port_owner(port, wait);
    if (!holds) log_warn(LogCategory::Service, "{}", holds.failure().message());
    return holds && *holds;
}

Result<bool> ServiceMode::check_port_owner(std::uint16_t port, Wait const& wait) {
    auto const classification = needs_.run_state.current_service_classification(wait);
    if (!classification) return false;
    if (classification->kind != ServiceClassification::Ready) {
        log_info(LogCategory::Service, "Service is {}, so no managed core can hold mixed proxy port {}",
                 debug_text(*classification), port);
        return false;
    }
    auto const credentials = build_service_credentials();
    if (!credentials)
        return fail("Unable to identify current service owner while checking mixed proxy port: {}",
                    credentials.failure().full());
    auto const reply = needs_.client.send(routes::status, *credentials, nullptr, {}, wait);
    if (!reply)
        return fail("Unable to query current service owner while checking mixed proxy port: {}",
                    reply.failure().full());
    auto const& status = reply->data;
    if (!status) return fail("Service returned no status while checking mixed proxy port {}", port);
    if (reply->code != 0 || !status->is_active || !status->core_pid) {
        log_info(
            LogCategory::Service,
            "Service no longer tracks a core for this owner (code {}, active {}, pid {}); mixed proxy port "
            "{} is unattributed",
            reply->code, status->is_active,
            status->core_pid ? fmt::format("Some({})", *status->core_pid) : "None", port);
        return false;
    }
    auto const running = needs_.core.get_mixed_port(wait);
    if (running) return *running == port;
    log_warn(
        LogCategory::Service,
        "Current user's service core is active but its mixed proxy port is unavailable: {}; preserving the "
        "selected port until core replacement resolves ownership",
        running.failure().message());
    return true;
}

}  // namespace tolmo
