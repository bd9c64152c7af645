// Notices whose cause can end without the page's doing: they go once it has.
import { computed } from "@preact/signals";
import { withdraw } from "../notices.ts";
import { refusals, scriptsWork } from "../pages/profiles/state.ts";
import { coreRuns, runState } from "../run_state.ts";
import { t, type TextName } from "../texts.ts";

const endings: [hasEnded: () => boolean | undefined, ...notices: TextName[]][] = [
    [() => coreRuns.value, "restart_core_failed", "core_change_failed", "mode_failed", "failed_systemProxyEnable"],
    [() => runState.value.answer?.systemProxyActive, "failed_systemProxyEnable"],
    [() => runState.value.answer?.service === "ready", "service_needs_repair", "service_failed"],
    [() => !runState.value.answer?.serviceHasUpdate, "service_has_update"],
    [() => runState.value.answer?.mode === "Service", "service_fallback", "data_folder_not_owned"],
    [() => scriptsWork.value, "script_has_error"],
    [() => !runState.value.answer?.profileProblem, ...refusals],
    [() => runState.value.answer?.tunActive, "tun_was_disabled", "tun_disable_failed"],
];

export function followEndings() {
    for (const [hasEnded, ...texts] of endings)
        computed(() => Boolean(hasEnded())).subscribe((ended) => ended && withdraw(...texts.map((name) => t(name))));
}
