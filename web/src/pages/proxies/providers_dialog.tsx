// The sources from which the core itself loads nodes.
import { call } from "../../bridge.ts";
import { lastUpdate } from "../../format.ts";
import { Allowance } from "../../parts/allowance.tsx";
import { Button } from "../../parts/button.tsx";
import { ProviderEntry, ProviderList } from "../../parts/providers.tsx";
import { t } from "../../texts.ts";
import { now } from "../../visibility.ts";
import { proxyView } from "./state.ts";

const update = (providerName: string) => call("plugin:mihomo|update_proxy_provider", { providerName });
const test = (providerName: string) => call("plugin:mihomo|healthcheck_proxy_provider", { providerName }).then(proxyView.reload);

export function ProvidersDialog() {
    const providers = proxyView.value.answer?.providers ?? [];
    return (
        <ProviderList names={providers.map(({ name }) => name)} update={update} refresh={proxyView.reload}>
            {providers.map(({ name, vehicleType, updatedAt, proxyRecordIds, subscriptionInfo }) => (
                <ProviderEntry key={name} name={name} about={[vehicleType, t("node_count", { count: proxyRecordIds.length }), lastUpdate(updatedAt, now.value)]}
                    button={<Button icon="test" title={t("test_one", { name })} failure={t("test_failed", { name })} onClick={() => test(name)} />}>
                    <Allowance of={subscriptionInfo} />
                </ProviderEntry>
            ))}
        </ProviderList>
    );
}
