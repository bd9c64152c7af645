// Stands where something of the core's would, and says why there is nothing.
import { call } from "../bridge.ts";
import { live } from "../live.ts";
import { t } from "../texts.ts";

const failedStart = live(() => call("get_sidecar_failure"), "tolmo://pending-failures-changed");

export function NoCore({ hint, reason }: { hint: string; reason?: string }) {
    return (
        <div class="nothing">
            <p>{t("no_core")}</p>
            <p>{hint}</p>
            <p class="reason">{failedStart.value.answer?.detail ?? reason}</p>
        </div>
    );
}
