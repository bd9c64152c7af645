// The two ways in which traffic reaches the core, and what the desktop is really set to.
import { attempt } from "../../action.ts";
import { FormRow, Switch } from "../../parts/form.tsx";
import { Card } from "../../parts/layout.tsx";
import { openServiceDialog } from "../../parts/service_dialog.tsx";
import { desktopProxy, runState, tunHasNoEffect, withCore } from "../../run_state.ts";
import { changeSettings, settings } from "../../settings.ts";
import { t } from "../../texts.ts";
import { nodeWithoutUdp } from "../proxies/state.ts";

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

function tunHint(): string {
    if (!settings.value.enable_tun_mode) return t("enable_tun_mode_hint");
    if (tunHasNoEffect.value) return t("tun_has_no_effect");
    const node = nodeWithoutUdp.value;
    return node ? t("udp_goes_directly", { node }) : t("enable_tun_mode_hint");
}

export function NetworkCard() {
    return (
        <Card title={t("card_network")}>
            <FormRow label={t("enable_system_proxy")} hint={ignoredProxyHint() ?? desktopState()}>
                <SystemProxySwitch />
            </FormRow>
            <FormRow label={t("enable_tun_mode")} hint={tunHint()}>
                <Switch value={settings.value.enable_tun_mode} onChange={switchTun} />
            </FormRow>
        </Card>
    );
}
