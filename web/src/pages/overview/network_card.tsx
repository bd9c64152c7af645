// The two ways in which traffic reaches the core, and what the desktop is really set to.
import { attempt } from "../../action.ts";
import { FormRow, Switch } from "../../parts/form.tsx";
import { Card } from "../../parts/layout.tsx";
import { openServiceDialog } from "../../parts/service_dialog.tsx";
import { desktopProxy, runState, tunHasNoEffect, withCore } from "../../run_state.ts";
import { changeSettings, settings } from "../../settings.ts";
import { t } from "../../texts.ts";

// Also switches a proxy on again that was turned off in the desktop's own settings.
function switchSystemProxy(on: boolean) {
    const change = () => changeSettings({ enable_system_proxy: on }, { again: true });
    return on ? attempt(t("failed_systemProxyEnable"), () => withCore(change)) : attempt(t("failed_systemProxyDisable"), change);
}

export const SystemProxySwitch = () => (
    <Switch value={settings.value.enable_system_proxy && !runState.value.answer?.systemProxyTakenAway} onChange={switchSystemProxy} />
);
export const ignoredProxyHint = () => runState.value.answer?.systemProxyIgnored ? t("proxy_ignored") : undefined;

function switchTun(on: boolean) {
    if (on && !runState.value.answer?.tunCapable) return openServiceDialog({ forTun: true });
    return attempt(t("setting_failed", { name: t("enable_tun_mode") }), () => changeSettings({ enable_tun_mode: on }));
}

function desktopState(): string {
    const { answer, failure } = desktopProxy.value;
    if (failure) return t("desktop_proxy_unknown");
    if (answer === undefined) return t("loading");
    return answer ? t("desktop_proxy_is", { address: answer }) : t("desktop_proxy_none");
}

export function NetworkCard() {
    const { enable_tun_mode } = settings.value;
    return (
        <Card title={t("card_network")}>
            <FormRow label={t("enable_system_proxy")} hint={ignoredProxyHint() ?? desktopState()}>
                <SystemProxySwitch />
            </FormRow>
            <FormRow label={t("enable_tun_mode")} hint={t(enable_tun_mode && tunHasNoEffect.value ? "tun_has_no_effect" : "enable_tun_mode_hint")}>
                <Switch value={enable_tun_mode} onChange={switchTun} />
            </FormRow>
        </Card>
    );
}
