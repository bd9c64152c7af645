// The core's own settings, its build, and the service.
import { useSignal } from "@preact/signals";
import { type Arguments, call } from "../../bridge.ts";
import { upgradeCore } from "../../core_upgrade.ts";
import { coreConfig, coreVersion } from "../../facts.ts";
import { accept } from "../../failure.ts";
import { tellSuccess } from "../../notices.ts";
import { Button } from "../../parts/button.tsx";
import { Select, Switch } from "../../parts/form.tsx";
import { openServiceDialog, serviceState } from "../../parts/service_dialog.tsx";
import type { CoreBaseConfig } from "../../program.ts";
import { coreRuns, runState } from "../../run_state.ts";
import { settings, storedSettings } from "../../settings.ts";
import { t, type TextName } from "../../texts.ts";
import { changing, custom } from "./rows.tsx";

const runningConfig = () => coreRuns.value ? coreConfig.value.answer : undefined;

export const patchCore = (payload: Arguments<"patch_brask_config">["payload"]) => call("patch_brask_config", { payload });

export async function updateGeoData() {
    const isNew = await call("update_geo_data");
    tellSuccess(t(isNew ? "geo_data_updated" : "geo_data_unchanged"));
}

// For a control whose change takes a while: it shows the wanted value meanwhile, and then the real one.
export function useSlowChange<T>(name: TextName, real: T, change: (value: T) => Promise<unknown>) {
    const wanted = useSignal<{ value: T } | undefined>(undefined);
    async function onChange(value: T) {
        const mine = wanted.value = { value };
        await changing(name, () => change(value));
        if (wanted.peek() === mine) wanted.value = undefined;
    }
    return { value: wanted.value ? wanted.value.value : real, onChange };
}

export const coreToggle = (name: TextName, key: string, field: keyof CoreBaseConfig, beforeOff?: () => Promise<void>) => custom(name, () => {
    const config = runningConfig();
    async function change(on: boolean) {
        if (!on) await beforeOff?.();
        await patchCore({ [key]: on }).then(coreConfig.refresh);
    }
    return <Switch disabled={!config} {...useSlowChange(name, config?.[field] === true, change)} />;
});

const logLevels = ["silent", "error", "warning", "info", "debug"] as const;
export const coreLogLevels = logLevels.map((level) => `level_${level}` as const);

export function CoreLogLevel() {
    const config = runningConfig();
    const change = (level: string) => patchCore({ "log-level": level }).then(coreConfig.refresh);
    return (
        <Select disabled={!config} options={logLevels.map((level) => [level, t(`level_${level}`)])}
            {...useSlowChange("core_log_level", config?.logLevel.toLowerCase() ?? "info", change)} />
    );
}

async function changeBuild(braskCore: string) {
    const failure = await call("change_brask_core", { braskCore });
    await Promise.all([storedSettings.refresh(), coreVersion.refresh()]);
    accept(failure);
}

export function CoreBuild() {
    const options = [["tolmo-mihomo", t("build_stable")], ["tolmo-mihomo-alpha", t("build_alpha")]] as const;
    return <Select options={options} {...useSlowChange("brask_core", settings.value.brask_core, changeBuild)} />;
}

async function upgrade() {
    const { upgraded, cancelled } = await upgradeCore();
    if (!cancelled) tellSuccess(t(upgraded ? "core_upgraded" : "up_to_date"));
}

export function CoreUpgrade() {
    return (
        <>
            <span class="hint">{coreRuns.value && coreVersion.value.answer}</span>
            <Button failure={t("core_upgrade_failed")} onClick={upgrade}>{t("update")}</Button>
        </>
    );
}

export function ServiceControl() {
    const state = runState.value.answer;
    return <><span class="hint">{state && serviceState(state)}</span><Button onClick={() => openServiceDialog()}>{t("manage")}</Button></>;
}
