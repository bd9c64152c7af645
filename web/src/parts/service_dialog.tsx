// The service runs the core with the rights that TUN needs. This dialog installs, mends and removes it.
import { computed, signal } from "@preact/signals";
import { useEffect } from "preact/hooks";
import { attempt, useAction } from "../action.ts";
import { call } from "../bridge.ts";
import { explain } from "../failure.ts";
import { tell, tellSuccess } from "../notices.ts";
import type { RunStateView } from "../program.ts";
import { restartCore, runState, serviceAwaitsDecision } from "../run_state.ts";
import { changeSettings } from "../settings.ts";
import { t } from "../texts.ts";
import { visible } from "../visibility.ts";
import { Button } from "./button.tsx";
import { Dialog, openDialog, useCloseDialog } from "./dialog.tsx";
import { Facts, Loaded, Progress } from "./layout.tsx";
import { Failure } from "./message.tsx";

type Operation = "install_service" | "reinstall_service" | "repair_service" | "uninstall_service" | "continue_with_sidecar";

const forAction: Record<NonNullable<RunStateView["pendingAction"]>, Operation> = {
    install: "install_service",
    reinstall: "reinstall_service",
    forceReinstall: "repair_service",
    uninstall: "uninstall_service",
};
const forHealth: Record<RunStateView["service"], Operation[]> = {
    unknown: ["install_service"],
    notInstalled: ["install_service"],
    versionMismatch: ["reinstall_service", "uninstall_service"],
    unavailable: ["repair_service", "uninstall_service"],
    ready: ["reinstall_service", "uninstall_service"],
};

const isWell = ({ service, pendingAction, serviceHasUpdate }: RunStateView) => service === "ready" && !pendingAction && !serviceHasUpdate;

// Unless all is well, the first is the one to recommend. Beside a service that runs without an answer, no sidecar starts.
function offers({ pendingAction, service, serviceNeedsAttention, serviceFault }: RunStateView): Operation[] {
    const mending = pendingAction ? [forAction[pendingAction]] : forHealth[service];
    return serviceNeedsAttention && serviceFault?.kind !== "serviceSilent" ? [...mending, "continue_with_sidecar"] : mending;
}

// Also while the dialog is closed and opened again: each operation asks for a password.
const isRunning = signal(false);

async function carryOut(operation: Operation, forTun: boolean) {
    if (isRunning.peek()) return;
    isRunning.value = true;
    await perform(operation, forTun).finally(() => void (isRunning.value = false));
}

async function perform(operation: Operation, forTun: boolean) {
    const outcome = await call(operation);
    if (outcome?.status === "sidecar") return void tell({ tone: "warning", text: t("service_fallback"), reason: outcome.reason });
    if (!outcome) return;
    await restartCore(); // installing starts no core
    if (forTun) await changeSettings({ enable_tun_mode: true });
    tellSuccess(t("service_installed"));
}

export const serviceState = (state: RunStateView) => t(state.serviceHasUpdate ? "service_has_update" : `service_${state.service}`);

// The same choice as in the dialog, for a banner.
export const ServiceChoice = ({ state }: { state: RunStateView }) => (
    <>{offers(state).map((operation) => <Button key={operation} busy={isRunning.value} failure={t("service_failed")} onClick={() => carryOut(operation, false)}>{t(operation)}</Button>)}</>
);

let isOpen = false;

interface Purpose {
    forTun?: boolean; // it is switched on once the service is there
    forDecision?: boolean; // the dialog closes if there is nothing left to decide
}

export function openServiceDialog(purpose: Purpose = {}) {
    if (isOpen) return;
    isOpen = true;
    openDialog(<ServiceDialog {...purpose} />, { onClosed: () => void (isOpen = false) });
}

export const followServiceState = () => serviceAwaitsDecision.subscribe((awaited) => awaited && openServiceDialog({ forDecision: true }));

// The installed service works on, so the program lets this be told only once in each of its versions: to a user who sees it.
export function offerServiceUpdates() {
    const canBeOffered = computed(() => visible.value && runState.value.answer?.serviceHasUpdate === true);
    const reinstall = () => attempt(t("service_failed"), () => carryOut("reinstall_service", false));
    canBeOffered.subscribe(async (can) => {
        if (!can || !await call("take_service_update_offer").catch(console.error)) return;
        tell({ tone: "warning", text: t("service_has_update"), remedy: { label: t("reinstall_service"), run: reinstall } });
    });
}

function ServiceDialog({ forTun = false, forDecision }: Purpose) {
    const close = useCloseDialog();
    const isMended = runState.value.answer?.serviceNeedsAttention === false && !runState.value.answer.opInFlight && !isRunning.value;
    useEffect(() => void (forDecision && isMended && close()), [isMended]);
    const action = useAction(t("service_failed"));
    const { opInFlight, isStarting } = runState.value.answer ?? {};
    const busy = isRunning.value || opInFlight || isStarting;
    const start = (operation: Operation) => void action.run(() => carryOut(operation, forTun).then(close));
    return (
        <Dialog title={t("service")}>
            <p>{t(forTun ? "tun_needs_service" : "service_purpose")}</p>
            <Loaded from={runState.value}>
                {(state) => (
                    <>
                        <Facts facts={[
                            [t("state"), serviceState(state)],
                            [t("reason"), explain(state.serviceUnavailableReason ?? "", state.serviceFault).reason],
                            [t("run_mode"), t(`run_mode_${state.mode}`)],
                        ]} />
                        {!state.isAdmin && <p class="hint">{t("password_will_be_asked")}</p>}
                        <div class="buttons">
                            {offers(state).map((operation, index) => (
                                <Button key={operation} kind={index === 0 && !isWell(state) ? "primary" : undefined} disabled={busy} onClick={() => start(operation)}>{t(operation)}</Button>
                            ))}
                        </div>
                    </>
                )}
            </Loaded>
            {busy && <Progress label={t("service")} />}
            {action.failure ? <Failure text={t("service_failed")} failure={action.failure} /> : null}
        </Dialog>
    );
}
