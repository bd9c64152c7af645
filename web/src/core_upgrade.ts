// The download of the first core, or of a newer one. The program goes on with it while no page is shown.
import { computed, effect, signal } from "@preact/signals";
import { call } from "./bridge.ts";
import { coreVersion } from "./facts.ts";
import { live } from "./live.ts";

const isAwaited = signal(false);
const progress = live(() => call("get_core_upgrade_progress"));
const isUnderWay = computed(() => isAwaited.value || Boolean(progress.value.answer));

// How far the download has come; undefined if none is under way.
export const coreUpgrade = computed(() => isUnderWay.value ? progress.value.answer ?? { received: 0, total: null, installing: false } : undefined);

export function followCoreUpgrade() {
    effect(() => {
        if (!isUnderWay.value) return undefined;
        const timer = setInterval(progress.refresh, 300);
        return () => clearInterval(timer);
    });
}

export async function upgradeCore() {
    isAwaited.value = true;
    try {
        return await call("upgrade_brask_core", { force: false });
    } finally {
        await Promise.all([progress.refresh(), coreVersion.refresh()]);
        isAwaited.value = false;
    }
}
