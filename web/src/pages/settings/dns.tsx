// The user's own DNS settings, which replace those of the profile in use while its switch is on.
import { call } from "../../bridge.ts";
import { accept } from "../../failure.ts";
import { confirm, confirmOverwrite } from "../../parts/dialog.tsx";
import { openEditor } from "../../parts/editor/editor.tsx";
import { Switch } from "../../parts/form.tsx";
import { currentProfile, profileList } from "../../profile_list.ts";
import type { JsonValue } from "../../program.ts";
import { settings, storedSettings } from "../../settings.ts";
import { t } from "../../texts.ts";
import { useSlowChange } from "./core.tsx";

function isOverridden(): boolean {
    const { profile_dns_settings, enable_dns_settings } = settings.value;
    return profile_dns_settings[currentProfile.value?.uid ?? ""]?.enabled ?? enable_dns_settings;
}

async function setOverride(profileUid: string, enabled: boolean, confirmation?: string): Promise<void> {
    const outcome = await call("set_dns_override", { profileUid, enabled, confirmation }).finally(storedSettings.refresh);
    if (outcome.status === "applied") return;
    const agreed = await confirm({ title: t("dns_override_question"), text: t("dns_override_warning"), action: t("override") });
    if (agreed) await setOverride(profileUid, enabled, outcome.source);
}

export function DnsSwitch() {
    const profile = currentProfile.value;
    return <Switch disabled={!profile} {...useSlowChange("dns_override", isOverridden(), (on) => setOverride(profile!.uid, on))} />;
}

// The program checks the file only once it is saved, so a refused one is replaced by the old one again.
async function saveDnsConfig(text: string, old: string) {
    const { readMapping } = await import("../../yaml.ts");
    const store = async (yaml: string) => call("save_dns_config", { dnsConfig: readMapping(yaml) as Record<string, JsonValue> });
    await store(text);
    try {
        accept(await call("validate_dns_config"));
        await profileList.refresh();
        if (isOverridden()) await call("apply_dns_config", { apply: true });
    } catch (failure) {
        await store(old).catch(console.error); // the old one may be broken too
        throw failure;
    }
}

const readDnsConfig = async () => await call("get_dns_config_content") ?? "";

export async function openDnsEditor() {
    let stored = await readDnsConfig();
    async function save(text: string) {
        const present = await readDnsConfig();
        if (present !== stored && !await confirmOverwrite()) return false;
        await saveDnsConfig(text, present).finally(async () => void (stored = await readDnsConfig())); // written anew in any case
        return true;
    }
    openEditor({ title: t("dns_config"), hint: t("dns_config_hint"), syntax: "yaml", text: stored, save });
}
