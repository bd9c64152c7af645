// The core's nested settings. The program replaces a mapping whole, so each dialog sends all of its own.
import { call } from "../../bridge.ts";
import { openInBrowser } from "../../desktop.ts";
import { Button, CopyButton } from "../../parts/button.tsx";
import { Dialog, openDialog } from "../../parts/dialog.tsx";
import { FormRow, SecretField, Select, Switch, TextField, useDraft } from "../../parts/form.tsx";
import { Message } from "../../parts/message.tsx";
import { filled, TextList } from "../../parts/text_list.tsx";
import type { BraskInfo } from "../../program.ts";
import { changeSettings, settings } from "../../settings.ts";
import { t } from "../../texts.ts";
import { patchCore } from "./core.tsx";
import { listenerProblem } from "./listener.ts";
import { dashboardAddress } from "./values.ts";

type Mapping = Record<string, unknown>;
const runtimeMapping = async (key: string) => Object((await call("get_runtime_config"))?.[key]) as Mapping;
const textsOf = (value: unknown) => Array.isArray(value) ? value.map(String) : [];

export const openTunDialog = async () => openDialog(<TunDialog tun={await runtimeMapping("tun")} />);

export const tunStacks = ["mips", "mixed", "gvisor", "system"];

function TunDialog({ tun }: { tun: Mapping }) {
    const draft = useDraft({
        "stack": String(tun.stack ?? "mips").toLowerCase(),
        "device": String(tun.device ?? ""),
        "auto-route": tun["auto-route"] !== false,
        "strict-route": tun["strict-route"] === true,
        "auto-detect-interface": tun["auto-detect-interface"] !== false,
        "mtu": String(tun.mtu ?? ""),
        "dns-mode": String(tun["dns-mode"] ?? ""),
        "dns-hijack": textsOf(tun["dns-hijack"]),
        "route-exclude-address": textsOf(tun["route-exclude-address"]),
    });
    function save() {
        const { value } = draft;
        const all = {
            ...value,
            "enable": settings.value.enable_tun_mode,
            "mtu": Number(value.mtu) || "",
            "dns-hijack": filled(value["dns-hijack"]),
            "route-exclude-address": filled(value["route-exclude-address"]),
        };
        return patchCore({ tun: Object.fromEntries(Object.entries(all).filter(([, entry]) => entry !== "")) }); // the core has defaults for those
    }
    return (
        <Dialog title={t("enable_tun_mode")} edited={draft.edited} onSubmit={save}>
            <FormRow label={t("tun_stack")}><Select options={tunStacks.map((stack) => [stack, stack] as const)} {...draft.bind("stack")} /></FormRow>
            <FormRow label={t("tun_device")}><TextField placeholder={t("automatic")} {...draft.bind("device")} /></FormRow>
            <FormRow label={t("tun_auto_route")}><Switch {...draft.bind("auto-route")} /></FormRow>
            <FormRow label={t("tun_strict_route")}><Switch {...draft.bind("strict-route")} /></FormRow>
            <FormRow label={t("tun_auto_detect_interface")}><Switch {...draft.bind("auto-detect-interface")} /></FormRow>
            <FormRow label="MTU"><TextField type="number" min={576} max={65_535} {...draft.bind("mtu")} /></FormRow>
            <FormRow label={t("tun_dns_mode")}><TextField placeholder={t("automatic")} {...draft.bind("dns-mode")} /></FormRow>
            <FormRow stacked label={t("tun_dns_hijack")}><TextList placeholder="any:53" {...draft.bind("dns-hijack")} label={t("tun_dns_hijack")} /></FormRow>
            <FormRow stacked label={t("tun_route_exclude")}>
                <TextList placeholder="192.168.0.0/16" {...draft.bind("route-exclude-address")} label={t("tun_route_exclude")} />
            </FormRow>
        </Dialog>
    );
}

export async function openControllerDialog() {
    const [info, runtime] = await Promise.all([call("get_brask_info"), call("get_runtime_config")]);
    const address = String(runtime?.["external-controller"] || info.server); // the runtime's is empty while the controller is off
    openDialog(<ControllerDialog info={info} address={address} cors={Object(runtime?.["external-controller-cors"])} />);
}

function ControllerDialog({ info, address, cors }: { info: BraskInfo; address: string; cors: Mapping }) {
    const draft = useDraft({
        enabled: settings.value.enable_external_controller,
        address,
        secret: info.secret ?? "",
        privateNetwork: cors["allow-private-network"] !== false,
        origins: textsOf(cors["allow-origins"]),
    });
    async function save() {
        const { value } = draft;
        if (!draft.edited) return;
        if (!/^\S*:\d{1,5}$/.test(value.address.trim())) throw new Error(t("no_host_and_port"));
        const isOpen = settings.value.enable_external_controller && value.address === address; // the core itself holds it
        const problem = (value.enabled || value.address !== address) && !isOpen && await listenerProblem(value.address.trim(), ["tcp"]);
        if (problem) throw new Error(problem);
        const changeController = () => patchCore({
            ...(value.address === address ? {} : { "external-controller": value.address.trim() }),
            "secret": value.secret,
            "external-controller-cors": { "allow-private-network": value.privateNetwork, "allow-origins": filled(value.origins) },
        });
        // Each change of an open controller restarts the core, so the others are made while it is closed.
        if (value.enabled) await changeController();
        await changeSettings({ enable_external_controller: value.enabled });
        if (!value.enabled) await changeController();
    }
    return (
        <Dialog title={t("enable_external_controller")} edited={draft.edited} onSubmit={save}>
            <FormRow label={t("controller_enabled")} hint={t("controller_restarts")}><Switch {...draft.bind("enabled")} /></FormRow>
            <FormRow stacked label={t("address")}><TextField required {...draft.bind("address")} /></FormRow>
            <FormRow stacked label={t("secret")}><SecretField required {...draft.bind("secret")} /><CopyButton text={draft.value.secret} /></FormRow>
            <FormRow label={t("allow_private_network")}><Switch {...draft.bind("privateNetwork")} /></FormRow>
            <FormRow stacked label={t("allowed_origins")}><TextList placeholder="https://" {...draft.bind("origins")} label={t("allowed_origins")} /></FormRow>
        </Dialog>
    );
}

// After "#", the secret is not sent to the dashboard's server.
const dashboardTemplate = (origin: string) => `${origin}/#/setup?http=1&hostname=%host&port=%port&secret=%secret`;

async function openDashboard(template: string) {
    const { server, secret } = await call("get_brask_info");
    await openInBrowser(dashboardAddress(template, server, secret ?? ""), { hasSecret: true });
}

export function DashboardsDialog() {
    const { web_ui_list, enable_external_controller } = settings.value;
    const draft = useDraft({ addresses: web_ui_list.length > 0 ? web_ui_list : DASHBOARD_ORIGINS.map(dashboardTemplate) });
    const open = (template: string) => <Button icon="outside" title={t("open")} failure={t("open_failed", { name: template })} onClick={() => openDashboard(template)} />;
    return (
        <Dialog title={t("web_ui_list")} edited={draft.edited} onSubmit={() => changeSettings({ web_ui_list: filled(draft.value.addresses) })}>
            {!enable_external_controller && <Message tone="warning" text={t("dashboards_need_controller")} />}
            <p class="hint">
                {filled(draft.value.addresses).length === 0 && `${t("no_dashboards", { controller: t("enable_external_controller") })} `}
                {t("dashboard_placeholders")}
            </p>
            <TextList placeholder={dashboardTemplate("https://…")} after={open} {...draft.bind("addresses")} label={t("address")} />
        </Dialog>
    );
}
