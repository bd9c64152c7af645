// What is wrong and stays so, each with its remedy.
import { useAction } from "../action.ts";
import { call, CallFailure } from "../bridge.ts";
import { coreUpgrade, upgradeCore } from "../core_upgrade.ts";
import { coreStandsIn } from "../facts.ts";
import { explain, lacksCore } from "../failure.ts";
import { size } from "../format.ts";
import { live } from "../live.ts";
import { editFileAtFault } from "../pages/profiles/editors.tsx";
import { rebuild, update } from "../pages/profiles/state.ts";
import { endChain, openChainDialog } from "../pages/proxies/chain_dialog.tsx";
import { ProvidersDialog } from "../pages/proxies/providers_dialog.tsx";
import { leavesNodesUnused } from "../pages/proxies/state.ts";
import { updateGeoData } from "../pages/settings/core.tsx";
import { openControllerDialog } from "../pages/settings/core_dialogs.tsx";
import { openPortsDialog } from "../pages/settings/ports_dialog.tsx";
import { Button } from "../parts/button.tsx";
import { openDialog } from "../parts/dialog.tsx";
import { Docked } from "../parts/docked.tsx";
import { Progress } from "../parts/layout.tsx";
import { Message } from "../parts/message.tsx";
import { openServiceDialog, ServiceChoice, serviceState } from "../parts/service_dialog.tsx";
import { currentProfile, nameOf } from "../profile_list.ts";
import type { ClosedListener, CoreUpgradeProgress, EmptyGroup, LostNode, MissingGeoData, MissingProvider, PendingFailure, ProfileProblem, RunStateView } from "../program.ts";
import { go } from "../route.ts";
import { coreIsSilent, coreIsStopped, coreRuns, restartCore, runState, serviceAwaitsDecision, startAwaitsService, whyStopped } from "../run_state.ts";
import { changeSettings, settings } from "../settings.ts";
import { t } from "../texts.ts";

const pendingFailures = live(() => call("get_pending_failures"), "tolmo://pending-failures-changed");

export function Banners() {
    const state = runState.value.answer;
    return (
        <Docked class="banners">
            {state && serviceAwaitsDecision.value ? (
                <Message tone="warning" text={t("service_needs_attention")} reason={serviceState(state)}><ServiceChoice state={state} /></Message>
            ) : state && !coreRuns.value && !state.opInFlight && <CoreStopped />}
            {startAwaitsService.value && <Message tone="warning" text={t("start_awaits_service")} />}
            {coreIsSilent.value && <Message tone="failure" text={t("core_silent")}><RestartButton /></Message>}
            {coreUpgrade.value && <CoreDownload {...coreUpgrade.value} />}
            {coreRuns.value && coreStandsIn.value && <StandIn />}
            {state?.profileProblem && coreRuns.value && <ProfileFault problem={state.profileProblem} />}
            {leavesNodesUnused.value && coreRuns.value && <NodesUnused />}
            {state?.missingGeoData && coreRuns.value && !coreStandsIn.value && usesProfile(state) && <GeoDataMissing {...state.missingGeoData} />}
            {state?.missingChainNode && usesProfile(state) && (
                <Message tone="warning" text={t("chain_lost", { name: state.missingChainNode })}>
                    <Button failure={t("chain_failed")} onClick={openChainDialog}>{t("edit")}</Button>
                    <Button failure={t("chain_failed")} onClick={endChain}>{t("end_chain")}</Button>
                </Message>
            )}
            {state && state.lostNodes.length > 0 && coreRuns.value && usesProfile(state) && <NodesLost nodes={state.lostNodes} />}
            {state && state.missingProviders.length > 0 && coreRuns.value && !state.loadingProviders && <ProvidersMissing providers={state.missingProviders} />}
            {state && state.missingRules.length > 0 && coreRuns.value && !state.loadingProviders && <RulesMissing providers={state.missingRules} />}
            {state && coreRuns.value && usesProfile(state) && <GroupsEmpty groups={state.emptyGroups} />}
            {state?.closedListeners.map((closed) => <PortUnavailable key={closed.listener} {...closed} />)}
            {pendingFailures.value.answer?.filter(isOpen).map((failure) => <ProxyFailure key={failure.code} failure={failure} />)}
        </Docked>
    );
}

const usesProfile = ({ profileProblem }: RunStateView) => (profileProblem?.kind ?? "updateRefused") === "updateRefused";

// That the core wasn't ready is old news once it runs, and has a banner of its own before.
const isOpen = ({ code }: PendingFailure) => code !== "SYSPROXY_CORE_NOT_READY" || (coreRuns.value && settings.value.enable_system_proxy);

const ProxiesButton = () => <Button onClick={() => go("/proxies")}>{t("proxies")}</Button>;
const ServiceButton = () => <Button onClick={() => openServiceDialog()}>{t("open_service")}</Button>;
const RestartButton = () => <Button failure={t("restart_core_failed")} onClick={restartCore}>{t("restart_core")}</Button>;

function CoreDownload({ received, total, installing }: CoreUpgradeProgress) {
    return (
        <Message tone="warning" text={t("getting_core")}>
            <Progress label={t("getting_core")} fraction={total && !installing ? received / total : undefined} />
            {received > 0 && !installing && <span class="hint"><bdi dir="ltr">{size(received)}{total ? ` / ${size(total)}` : ""}</bdi></span>}
            {!installing && <Button failure={t("action_failed")} onClick={() => call("cancel_core_upgrade")}>{t("cancel")}</Button>}
        </Message>
    );
}

// A core that was put in place by hand may be the newest one already, and only has to be started.
async function getCore() {
    const { upgraded, cancelled } = await upgradeCore();
    if (!upgraded && !cancelled) await restartCore();
}

function StandIn() {
    const getting = useAction(t("core_upgrade_failed"));
    if (coreUpgrade.value) return null;
    return (
        <Message tone="warning" text={t("stand_in_core")} {...getting.failure ? explain(getting.failure) : {}}>
            <Button kind="primary" onClick={() => getting.run(getCore)}>{t("get_core")}</Button>
            {getting.failure && <RestartButton />}
        </Message>
    );
}

// A failure of its buttons shows here too: a notice would only repeat the reason.
function CoreStopped() {
    const restart = useAction(t("restart_core_failed"));
    if (!coreIsStopped.value || coreUpgrade.value) return null;
    const why = restart.failure ?? whyStopped.value.answer ?? "";
    const isMissing = [restart.failure, whyStopped.value.answer].some(lacksCore);
    return (
        <Message tone="failure" text={t(restart.failure && !isMissing ? "restart_core_failed" : "no_core")} {...explain(why)}>
            {isMissing && <Button kind="primary" onClick={() => restart.run(getCore)}>{t("get_core")}</Button>}
            <Button onClick={() => restart.run(restartCore)}>{t("restart_core")}</Button>
            <Button onClick={() => go("/logs")}>{t("logs")}</Button>
        </Message>
    );
}

function ProfileFault({ problem }: { problem: ProfileProblem }) {
    const profile = currentProfile.value;
    if (problem.kind === "beingChecked") return <Message tone="warning" text={t("profile_being_checked")} />;
    if (!profile) return null;
    const name = nameOf(profile);
    const [tone, text] = problem.kind === "refused" ? ["failure", "profile_not_used"] as const : ["warning", "profile_update_refused"] as const;
    return (
        <Message tone={tone} text={t(text, { name })} {...explain(problem.reason, problem.fault)}>
            <Button failure={t("open_failed", { name })} onClick={() => editFileAtFault(problem.fault)}>{t("edit")}</Button>
            {profile.type === "remote"
                ? <Button failure={t("update_failed", { name })} onClick={() => update(profile)}>{t("update")}</Button>
                : <Button failure={t("switch_failed", { name })} onClick={rebuild}>{t("try_again")}</Button>}
        </Message>
    );
}

function NodesUnused() {
    const profile = currentProfile.value;
    if (!profile) return null;
    const name = nameOf(profile);
    return (
        <Message tone="warning" text={t("nodes_unused", { name })}>
            <Button failure={t("open_failed", { name })} onClick={() => editFileAtFault()}>{t("edit")}</Button>
            {profile.type === "remote" && <Button failure={t("update_failed", { name })} onClick={() => update(profile)}>{t("update")}</Button>}
        </Message>
    );
}

// While the geo data are being downloaded, the user has nothing to do.
function GeoDataMissing({ fault }: MissingGeoData) {
    if (!fault) return <Message tone="warning" text={t("geo_data_awaited")} />;
    const [action, run] = fault.kind === "coreRejected" ? ["update", updateGeoData] as const : ["try_again", rebuild] as const;
    return (
        <Message tone="warning" text={t("geo_data_missing")} {...explain(fault.values?.said ?? "", fault)}>
            <Button failure={t("command_failed", { name: t("geo_data") })} onClick={run}>{t(action)}</Button>
        </Message>
    );
}

// An update can rename all nodes at once.
function NodesLost({ nodes }: { nodes: LostNode[] }) {
    const [first, ...others] = nodes.map(({ group, node, used }) => t("node_lost", { group, node, used }));
    return (
        <Message tone="warning" text={first!} reason={others.join("\n")}>
            {nodes.some(({ isDirect }) => !isDirect) && <Button failure={t("action_failed")} onClick={() => call("keep_used_nodes")}>{t("keep_used_nodes")}</Button>}
            <ProxiesButton />
        </Message>
    );
}

const namesOf = (all: { name: string }[]) => all.map(({ name }) => name).join(", ");
const reasonsOf = (providers: MissingProvider[]) => providers.filter(({ reason }) => reason).map(({ name, reason }) => `${name}: ${reason}`).join("\n");

function RulesMissing({ providers }: { providers: MissingProvider[] }) {
    return (
        <Message tone="warning" text={t("rules_missing", { names: namesOf(providers) })} reason={reasonsOf(providers)}>
            <Button onClick={() => go("/rules")}>{t("rules")}</Button>
        </Message>
    );
}

function GroupsEmpty({ groups }: { groups: EmptyGroup[] }) {
    const [refusing, direct] = [true, false].map((refuses) => groups.filter((group) => group.refuses === refuses));
    return (
        <>
            {direct!.length > 0 && <Message tone="warning" text={t("groups_direct", { names: namesOf(direct!) })}><ProxiesButton /></Message>}
            {refusing!.length > 0 && <Message tone="warning" text={t("groups_refuse", { names: namesOf(refusing!) })}><ProxiesButton /></Message>}
        </>
    );
}

function ProvidersMissing({ providers }: { providers: MissingProvider[] }) {
    return (
        <Message tone="warning" text={t("providers_missing", { names: namesOf(providers) })} reason={reasonsOf(providers)}>
            <Button onClick={() => openDialog(<ProvidersDialog />)}>{t("providers")}</Button>
        </Message>
    );
}

const listeners = {
    socks: ["tolmo_socks_port", openPortsDialog],
    http: ["tolmo_port", openPortsDialog],
    controller: ["enable_external_controller", openControllerDialog],
} as const;

// Once the port is free, a new core opens it.
function PortUnavailable({ listener, port }: ClosedListener) {
    const [name, edit] = listeners[listener];
    return (
        <Message tone="warning" text={t("port_unavailable", { port: String(port), name: t(name) })}>
            <Button failure={t("command_failed", { name: t(name) })} onClick={edit}>{t("edit")}</Button>
            <RestartButton />
        </Message>
    );
}

function ProxyFailure({ failure }: { failure: PendingFailure }) {
    const { code, operation } = failure;
    const wanted = { systemProxyEnable: true, systemProxyDisable: false }[operation as string] ?? settings.value.enable_system_proxy;
    const again = () => changeSettings({ enable_system_proxy: wanted }, { again: true });
    return (
        <Message tone="failure" text={t(`failed_${operation}`)} {...explain(new CallFailure(failure))}>
            {code === "SYSPROXY_PRIVILEGE_REQUIRED" ? <ServiceButton />
                : code === "SYSPROXY_SIDECAR_WHILE_SERVICE_READY" ? <RestartButton />
                : <Button failure={t(`failed_${operation}`)} onClick={again}>{t("try_again")}</Button>}
        </Message>
    );
}
