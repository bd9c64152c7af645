// How the core runs, and which way traffic reaches it.
import { computed, effect, type Signal, signal, untracked } from "@preact/signals";
import { call, CallFailure } from "./bridge.ts";
import { live } from "./live.ts";
import type { RunStateView, SidecarFailureSnapshot } from "./program.ts";
import { storedSettings } from "./settings.ts";
import { t } from "./texts.ts";
import { visible } from "./visibility.ts";

export const runState = live(() => call("get_runtime_state"), "tolmo://run-state-changed");
export const coreRuns = computed(() => (runState.value.answer?.mode ?? "NotRunning") !== "NotRunning");

// The events after which the core may answer otherwise.
export const coreChanges = ["tolmo://refresh-brask-config", "tolmo://refresh-proxy-config", "tolmo://run-state-changed"] as const;

// What must have lasted a moment, since a start may just follow: after an installation, the page orders it.
export const coreIsStopped = signal(false);
export const serviceAwaitsDecision = signal(false); // by the user; while a start waits for the service, nothing can be changed
export const startAwaitsService = signal(false); // up to half a minute, without which there would be no TUN mode
export const tunHasNoEffect = signal(false); // though it is switched on
export const coreIsSilent = signal(false); // it runs, but has fallen silent while the window was shown

export function followRunState() {
    const isIdle = (state?: RunStateView) => state !== undefined && !state.isStarting;
    setWhenLasting(coreIsStopped, () => isIdle(runState.value.answer) && !coreRuns.value);
    setWhenLasting(serviceAwaitsDecision, () => isIdle(runState.value.answer) && runState.value.answer!.serviceNeedsAttention);
    const tunIsOn = () => storedSettings.value.answer?.enable_tun_mode === true;
    // After a login the service may come up a little later than the program.
    setWhenLasting(startAwaitsService, () => {
        const { isStarting, service, tunCapable } = runState.value.answer ?? {};
        return isStarting === true && !coreRuns.value && service === "unavailable" && !tunCapable && tunIsOn();
    }, 4000);
    // Each change of its settings takes the device away for up to a second.
    setWhenLasting(tunHasNoEffect, () => isIdle(runState.value.answer) && coreRuns.value && tunIsOn() && !runState.value.answer!.tunActive, 2000);
}

function setWhenLasting(result: Signal<boolean>, holds: () => boolean, patience = 300) {
    const holdsNow = computed(holds);
    effect(() => {
        result.value = false;
        if (!holdsNow.value) return undefined;
        const timer = setTimeout(() => void (result.value = true), patience);
        return () => clearTimeout(timer);
    });
}

// Why no core runs: how it ended and what it had printed, or why it could not start.
let sidecar: SidecarFailureSnapshot = { revision: -1, detail: null };

export const whyStopped = live(async () => {
    const [failure, snapshot] = await Promise.all([call("get_core_startup_error"), call("get_sidecar_failure")]);
    if (snapshot.revision >= sidecar.revision) sidecar = snapshot;
    return new CallFailure(sidecar.detail === null ? failure ?? "" : sidecar);
}, "tolmo://pending-failures-changed", "tolmo://run-state-changed", "tolmo://notice-message");

// The proxy address that the desktop is really set to; empty if it has none.
export const desktopProxy = live(async () => {
    const [fixed, automatic] = await Promise.all([call("get_sys_proxy"), call("get_auto_proxy")]);
    return automatic.enable ? automatic.url : fixed.enable ? fixed.server : "";
}, "tolmo://refresh-tolmo-config", "tolmo://run-state-changed", "tolmo://pending-failures-changed");

// Runs `start` whenever the core runs and the window is visible, and what it returns when that ends.
export function whileCoreIsShown(start: () => () => void, shown = () => visible.value): () => void {
    const wanted = computed(() => coreRuns.value && shown());
    return effect(() => wanted.value ? untracked(start) : undefined);
}

// For what only a core can do. One that is starting is waited for.
export function withCore<T>(act: () => Promise<T>): Promise<T> {
    return coreIsStopped.peek() ? Promise.reject(new Error(t("no_core"))) : act();
}

export const restartCore = () => call("restart_core").finally(whyStopped.refresh);
