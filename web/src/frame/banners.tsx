// What is wrong and stays so, each with its remedy.
import { call, CallFailure } from "../bridge.ts";
import { explain } from "../failure.ts";
import { live } from "../live.ts";
import { Button } from "../parts/button.tsx";
import { Message } from "../parts/message.tsx";
import type { PendingFailure } from "../program.ts";
import { go } from "../route.ts";
import { coreIsStopped, coreRuns, restartCore, runState, whyStopped } from "../run_state.ts";
import { changeSettings, settings } from "../settings.ts";
import { t } from "../texts.ts";
import { openServiceDialog, ServiceChoice, serviceState } from "./service_dialog.tsx";

const pendingFailures = live(() => call("get_pending_failures"), "tolmo://pending-failures-changed");

export function Banners() {
    const state = runState.value.answer;
    return (
        <div class="banners">
            {state?.serviceNeedsAttention ? (
                <Message tone="warning" text={t("service_needs_attention")} reason={serviceState(state)}><ServiceChoice state={state} /></Message>
            ) : state && !coreRuns.value && !state.opInFlight && <CoreStopped />}
            {pendingFailures.value.answer?.map((failure) => <ProxyFailure key={failure.code} failure={failure} />)}
        </div>
    );
}

const ServiceButton = () => <Button onClick={() => openServiceDialog()}>{t("open_service")}</Button>;
const RestartButton = () => <Button failure={t("restart_core_failed")} onClick={restartCore}>{t("restart_core")}</Button>;

function CoreStopped() {
    const reason = whyStopped.value.answer ?? "";
    if (!coreIsStopped.value) return null;
    return (
        <Message tone="failure" text={t("no_core")} {...explain(reason)}>
            <RestartButton />
            <Button onClick={() => go("/logs")}>{t("logs")}</Button>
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
                : code === "SYSPROXY_CORE_NOT_READY" || code === "SYSPROXY_SIDECAR_WHILE_SERVICE_READY" ? <RestartButton />
                : <Button failure={t(`failed_${operation}`)} onClick={again}>{t("try_again")}</Button>}
        </Message>
    );
}
