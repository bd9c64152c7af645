// The ports on which the core takes connections.
import { useSignal } from "@preact/signals";
import { call } from "../../bridge.ts";
import { Button } from "../../parts/button.tsx";
import { Dialog, openDialog } from "../../parts/dialog.tsx";
import { FormRow, Switch, TextField, useDraft } from "../../parts/form.tsx";
import { settings, storedSettings } from "../../settings.ts";
import { t } from "../../texts.ts";
import { listenerProblem } from "./listener.ts";

const listeners = ["tolmo_mixed_port", "tolmo_socks_port", "tolmo_port"] as const;
type Listener = typeof listeners[number];

// The program has no use for these two, but wants a port for each.
const unused = { redir: { enabled: false, port: 7895 }, tproxy: { enabled: false, port: 7896 } };

export const openPortsDialog = () => openDialog(<PortsDialog />);

export const Ports = () => <><span class="hint">{settings.value.tolmo_mixed_port}</span><Button onClick={openPortsDialog}>{t("edit")}</Button></>;

function PortsDialog() {
    const stored = settings.value;
    const ports = useDraft(Object.fromEntries(listeners.map((name) => [name, String(stored[name])])) as Record<Listener, string>);
    const wereOn = { tolmo_mixed_port: true, tolmo_socks_port: stored.tolmo_socks_enabled, tolmo_port: stored.tolmo_http_enabled };
    const on = useDraft(wereOn);
    const conflict = useSignal<{ at: Listener; text: string } | undefined>(undefined);

    const portOf = (name: Listener) => Number(ports.value[name]);
    const wanted = listeners.filter((name) => on.value[name]);

    async function problemOf(name: Listener): Promise<string | undefined> {
        const port = portOf(name);
        if (wanted.find((other) => portOf(other) === port) !== name) return t("port_used_twice");
        if (listeners.some((other) => wereOn[other] && stored[other] === port)) return undefined; // the core itself holds it
        return listenerProblem(`127.0.0.1:${port}`, name === "tolmo_port" ? ["tcp"] : ["tcp", "udp"]);
    }
    async function save() {
        conflict.value = undefined;
        for (const at of wanted) {
            const text = await problemOf(at);
            if (text) conflict.value = { at, text };
            if (text) return false;
        }
        const listener = (name: Listener) => ({ enabled: on.value[name], port: portOf(name) });
        const all = { mixedPort: portOf("tolmo_mixed_port"), socks: listener("tolmo_socks_port"), http: listener("tolmo_port"), ...unused };
        const outcome = await call("save_proxy_ports", { settings: all }).finally(storedSettings.refresh);
        if (outcome.status === "conflict") conflict.value = { at: wanted.find((name) => portOf(name) === outcome.port) ?? listeners[0], text: t("port_taken") };
        return outcome.status === "saved";
    }
    return (
        <Dialog size="small" title={t("ports")} edited={ports.edited || on.edited} onSubmit={save}>
            {listeners.map((name) => (
                <FormRow key={name} label={t(name)} error={conflict.value?.at === name ? conflict.value.text : undefined}>
                    {name !== "tolmo_mixed_port" && <Switch {...on.bind(name)} label={t(name)} />}
                    <TextField required type="number" min={1} max={65_535} {...ports.bind(name)} />
                </FormRow>
            ))}
        </Dialog>
    );
}
