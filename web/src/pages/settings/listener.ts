// Whether the core can listen at an address, before it is told to. Resolves with what is in the way.
import { call } from "../../bridge.ts";
import type { ListenerTransport } from "../../program.ts";
import { t } from "../../texts.ts";

export async function listenerProblem(address: string, transports: ListenerTransport[]): Promise<string | undefined> {
    const probed = await call("probe_listener", { request: { address, transports } });
    if (probed.status === "conflict") return t("port_taken");
    if (probed.status !== "invalid") return undefined;
    const [, host = "", port] = /^(.*):(\d+)$/.exec(address) ?? [];
    if (Number(port) < 1024) return t("port_not_allowed");
    return probed.message.startsWith("listener cannot listen") ? t("not_own_address", { host }) : t("no_host_and_port");
}
