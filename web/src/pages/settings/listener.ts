// Whether the core can listen at an address, before it is told to. Resolves with what is in the way.
import { call } from "../../bridge.ts";
import type { ListenerTransport } from "../../program.ts";
import { t } from "../../texts.ts";

export async function listenerProblem(address: string, transports: ListenerTransport[]): Promise<string | undefined> {
    const probed = await call("probe_listener", { request: { address, transports } });
    if (probed.status === "conflict") return t("port_taken");
    if (probed.status !== "invalid") return undefined;
    const [, host, port] = /^(.+):(\d+)$/.exec(address) ?? [];
    if (!host || Number(port) === 0 || Number(port) > 65535) return t("no_host_and_port");
    return Number(port) < 1024 ? t("port_not_allowed") : t("not_own_address", { host });
}
