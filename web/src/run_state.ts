// How the core runs, and which way traffic reaches it.
import { computed, effect, signal, untracked } from "@preact/signals";
import { call } from "./bridge.ts";
import { live } from "./live.ts";
import { inTurn } from "./settings.ts";
import { visible } from "./visibility.ts";

export const runState = live(() => call("get_runtime_state"), "tolmo://run-state-changed");
export const coreRuns = computed(() => (runState.value.answer?.mode ?? "NotRunning") !== "NotRunning");

// The events after which the core may answer otherwise.
export const coreChanges = ["tolmo://refresh-brask-config", "tolmo://refresh-proxy-config", "tolmo://run-state-changed"] as const;

// Every start and restart passes through "not running". The core counts as stopped once that has lasted.
const patience = 2500;
export const coreIsStopped = signal(false);

export function followRunState(): () => void {
    return effect(() => {
        coreIsStopped.value = false;
        if (coreRuns.value) return undefined;
        const timer = setTimeout(() => void (coreIsStopped.value = true), patience);
        return () => clearTimeout(timer);
    });
}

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

export const restartCore = () => inTurn(() => call("restart_core"));
