// What there is to know about this machine, the core and the program.
import { call } from "../../bridge.ts";
import { coreVersion, dataFolder, interfaces, mixedPort, programVersion } from "../../facts.ts";
import { duration } from "../../format.ts";
import { live } from "../../live.ts";
import { Card, Empty, Facts, Loaded, WithCore } from "../../parts/layout.tsx";
import { runState } from "../../run_state.ts";
import { t } from "../../texts.ts";
import { now } from "../../visibility.ts";

const system = live(() => call("get_system_info"));
const startedAt = live(async () => Date.now() - await call("get_app_uptime"));

export function AddressesCard() {
    return (
        <Card title={t("card_ip")}>
            <Loaded from={interfaces.value}>
                {(all) => all.length === 0
                    ? <Empty text={t("no_addresses")} />
                    : <Facts facts={all.map(({ name, addresses }) => [name, addresses.map((address) => <div><code>{address}</code></div>)])} />}
            </Loaded>
        </Card>
    );
}

export function CoreCard() {
    return <Card title={t("card_braskinfo")}><WithCore><CoreFacts /></WithCore></Card>;
}

function CoreFacts() {
    return (
        <Loaded from={mixedPort.value}>
            {(port) => <Facts facts={[[t("version"), coreVersion.value.answer ?? "–"], [t("tolmo_mixed_port"), String(port)]]} />}
        </Loaded>
    );
}

// Without `system_name`, which is "Windows" on every machine.
export function SystemCard() {
    const mode = runState.value.answer?.mode;
    return (
        <Card title={t("card_systeminfo")}>
            <Loaded from={system.value}>
                {({ system_version }) => <Facts facts={[[t("version"), system_version], [t("run_mode"), mode && t(`run_mode_${mode}`)]]} />}
            </Loaded>
        </Card>
    );
}

export function ProgramCard() {
    const time = now.value;
    const version = programVersion.value.answer;
    const folder = dataFolder.value.answer;
    return (
        <Card title={t("card_info")}>
            <Loaded from={startedAt.value}>
                {(start) => (
                    <Facts facts={[[t("version"), version], [t("running_for"), duration(time - start)], [t("data_folder"), <code>{folder}</code>]]} />
                )}
            </Loaded>
        </Card>
    );
}
