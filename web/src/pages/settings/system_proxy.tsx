// Where the desktop's proxy setting points, and what goes past it.
import { call } from "../../bridge.ts";
import { interfaces } from "../../facts.ts";
import { live } from "../../live.ts";
import { Button } from "../../parts/button.tsx";
import { Dialog } from "../../parts/dialog.tsx";
import { openEditor } from "../../parts/editor/editor.tsx";
import { FormRow, Switch, useDraft } from "../../parts/form.tsx";
import { TextList } from "../../parts/text_list.tsx";
import { changeSettings, settings } from "../../settings.ts";
import { t } from "../../texts.ts";
import { SettingField, SettingSelect } from "./rows.tsx";
import { bypassEntries, isBypassEntry, storedHost } from "./values.ts";

const hostName = live(() => call("get_system_hostname"));

const loopbackHosts = ["127.0.0.1", "localhost"];

// One under which the desktop reaches the core.
async function checkedHost(typed: string): Promise<string> {
    const host = storedHost(typed);
    if (loopbackHosts.includes(host)) return host;
    const isAddress = /^[\d.]+$|:/.test(host) && host !== "0.0.0.0" && host !== "[::]";
    const address = `${host}:${settings.peek().tolmo_mixed_port}`;
    const isOwn = isAddress
        ? (await call("probe_listener", { request: { address, transports: ["tcp"] } })).status !== "invalid"
        : host === await call("get_system_hostname");
    if (!isOwn) throw new Error(t("not_own_address", { host }));
    if ((await call("get_runtime_config"))?.["allow-lan"] !== true) throw new Error(t("host_needs_lan", { host, setting: t("allow_lan") }));
    return host;
}

// The core is about to listen there no longer.
export async function leaveLanHost() {
    if (!loopbackHosts.includes(settings.peek().proxy_host)) await changeSettings({ proxy_host: loopbackHosts[0] });
}

export function ProxyHost() {
    const addresses = interfaces.value.answer?.flatMap(({ addresses }) => addresses.map(storedHost)) ?? [];
    const suggestions = new Set([...loopbackHosts, hostName.value.answer ?? "localhost", ...addresses]);
    return <SettingField name="proxy_host" suggestions={[...suggestions]} parse={checkedHost} />;
}

export const shells = [["bash", "Bash"], ["fish", "fish"], ["nushell", "Nushell"], ["powershell", "PowerShell"], ["cmd", "cmd"]] as const;

export function ProxyEnvironment() {
    return (
        <>
            <SettingSelect name="env_type" options={shells} />
            <Button icon="copy" title={t("copy")} failure={t("command_failed", { name: t("env_type") })} success={t("copied")} onClick={() => call("copy_brask_env")} />
        </>
    );
}

export function BypassDialog() {
    const { use_default_bypass, enable_bypass_check, system_proxy_bypass, proxy_auto_config } = settings.value;
    const draft = useDraft({ use_default_bypass, enable_bypass_check, entries: bypassEntries(system_proxy_bypass) });
    function save() {
        const { entries: typed, ...switches } = draft.value;
        const entries = typed.flatMap(bypassEntries);
        const checked = switches.enable_bypass_check && !switches.use_default_bypass && !proxy_auto_config;
        const wrong = checked && entries.find((entry) => !isBypassEntry(entry));
        if (wrong) throw new Error(t("bypass_invalid", { entry: wrong }));
        return changeSettings({ ...switches, system_proxy_bypass: entries.join(";") });
    }
    return (
        <Dialog title={t("system_proxy_bypass")} edited={draft.edited} onSubmit={save}>
            <FormRow label={t("use_default_bypass")}><Switch {...draft.bind("use_default_bypass")} /></FormRow>
            <FormRow label={t("enable_bypass_check")}><Switch disabled={draft.value.use_default_bypass} {...draft.bind("enable_bypass_check")} /></FormRow>
            <TextList placeholder="*.example.com" {...draft.bind("entries")} label={t("system_proxy_bypass")} />
        </Dialog>
    );
}

// "%mixed-port%" stays in the text: the program fills it in when it serves the script, so it follows a changed port.
export async function editPacScript() {
    const { pac_file_content, proxy_host } = settings.value;
    const address = `http://127.0.0.1:${await call("get_embedded_server_port")}/commands/pac`;
    openEditor({
        title: t("pac_file_content"),
        hint: t("pac_address", { address }),
        syntax: "javascript",
        text: pac_file_content,
        async save(text) {
            const { checkPacScript } = await import("./pac.ts");
            checkPacScript(text);
            await changeSettings({ pac_file_content: text.replaceAll("%proxy_host%", () => proxy_host) });
        },
    });
}
