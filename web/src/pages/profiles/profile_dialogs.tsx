// A new profile, and the details of one that is there.
import { useSignal } from "@preact/signals";
import { useRef } from "preact/hooks";
import { attempt } from "../../action.ts";
import { call } from "../../bridge.ts";
import { webAddress } from "../../desktop.ts";
import { accept } from "../../failure.ts";
import { Button } from "../../parts/button.tsx";
import { Dialog } from "../../parts/dialog.tsx";
import { Editor, useEditor } from "../../parts/editor/editor.tsx";
import { bind, Choice, FormRow, SecretField, Select, Switch, TextField, useDraft } from "../../parts/form.tsx";
import { nameOf, type Profile, profiles } from "../../profile_list.ts";
import { t } from "../../texts.ts";
import { create } from "./adding.ts";
import { patch } from "./state.ts";

const routes = ["direct", "system", "core"] as const;

function useFields({ name, desc, url, option }: Partial<Profile> = {}) {
    return useDraft({
        name: name ?? "",
        desc: desc ?? "",
        url: url ?? "",
        route: (option?.self_proxy ? "core" : option?.with_proxy ? "system" : "direct") as typeof routes[number],
        automatic: option?.allow_auto_update ?? true,
        interval: String(option?.update_interval || ""),
        timeout: String(option?.timeout_seconds || ""),
        userAgent: option?.user_agent ?? "",
        anyCertificate: option?.danger_accept_invalid_certs ?? false,
    });
}
type Fields = ReturnType<typeof useFields>;

function subscriptionOf({ value }: Fields) {
    if (!webAddress(value.url)) throw new Error(t("no_web_address"));
    const option = {
        self_proxy: value.route === "core",
        with_proxy: value.route === "system",
        allow_auto_update: value.automatic,
        update_interval: Number(value.interval) || null,
        timeout_seconds: Number(value.timeout) || null,
        user_agent: value.userAgent.trim() || null,
        danger_accept_invalid_certs: value.anyCertificate,
    };
    return { url: value.url.trim(), option };
}

function NameRows({ fields, required }: { fields: Fields; required: boolean }) {
    return (
        <div class="side-by-side">
            <FormRow stacked label={t("name")}><TextField prose required={required} {...fields.bind("name")} /></FormRow>
            <FormRow stacked label={t("description")}><TextField prose {...fields.bind("desc")} /></FormRow>
        </div>
    );
}

function DownloadRows({ fields }: { fields: Fields }) {
    return (
        <>
            <FormRow label={t("allow_auto_update")}><Switch {...fields.bind("automatic")} /></FormRow>
            <FormRow label={t("update_interval")}>
                <TextField type="number" min={1} max={525_600} disabled={!fields.value.automatic} {...fields.bind("interval")} />
            </FormRow>
            <FormRow label={t("download_route")}><Select options={routes.map((route) => [route, t(`route_${route}`)])} {...fields.bind("route")} /></FormRow>
            <FormRow label={t("timeout_seconds")}><TextField type="number" min={1} max={3600} placeholder="20" {...fields.bind("timeout")} /></FormRow>
            <FormRow label="User-Agent"><TextField {...fields.bind("userAgent")} /></FormRow>
            <FormRow label={t("accept_invalid_certs")} hint={t("accept_invalid_certs_hint")}><Switch {...fields.bind("anyCertificate")} /></FormRow>
        </>
    );
}

export function NewProfileDialog() {
    const type = useSignal<"local" | "remote">("local");
    const isLocal = type.value === "local";
    const fields = useFields();
    const editor = useEditor("");
    const fileField = useRef<HTMLInputElement>(null);
    const { name, desc } = fields.value;

    async function read(file: File) {
        editor.replace(await file.text());
        if (!name) fields.set({ name: file.name.replace(/\.ya?ml$/i, "") });
    }
    function save() {
        const item = { type: type.value, name: name.trim() || null, desc: desc.trim() || null };
        if (!isLocal) return create({ item: { ...item, ...subscriptionOf(fields) } });
        return editor.saveWith(async (text) => {
            const fileData = text.trim() ? text : null; // the program has a template
            if (fileData) accept(await call("check_profile_text", { fileData }));
            await create({ item, fileData });
        });
    }
    const fromFile = (
        <>
            <Button onClick={() => fileField.current!.click()}>{t("from_file")}</Button>
            <input hidden type="file" accept=".yaml,.yml,.txt" ref={fileField}
                onChange={({ currentTarget: { files } }) => files?.[0] && attempt(t("open_failed", { name: files[0].name }), () => read(files[0]!))} />
        </>
    );
    return (
        <Dialog size="large" title={t("new_profile")} edited={fields.edited || editor.edited.value} onSubmit={save} buttons={isLocal && fromFile}>
            <Choice label={t("new_profile")} options={[["local", t("from_text")], ["remote", t("from_subscription")]]} {...bind(type)} />
            <NameRows fields={fields} required={isLocal} />
            {isLocal ? <Editor editor={editor} syntax="yaml" label={t("profile_content")} /> : (
                <>
                    <FormRow stacked label={t("subscription_address")}><TextField required placeholder="https://" {...fields.bind("url")} /></FormRow>
                    <DownloadRows fields={fields} />
                </>
            )}
        </Dialog>
    );
}

export function DetailsDialog({ profile }: { profile: Profile }) {
    const fields = useFields(profile);
    function save() {
        const names = { name: fields.value.name.trim(), desc: fields.value.desc.trim() };
        if (profile.type !== "remote") return patch(profile, names);
        // The options are replaced whole, and hold the uids of the profile's other files too.
        const stored = profiles.value.find(({ uid }) => uid === profile.uid)?.option;
        const { url, option } = subscriptionOf(fields);
        return patch(profile, { ...names, url, option: { ...stored, ...option } });
    }
    return (
        <Dialog title={nameOf(profile)} edited={fields.edited} onSubmit={save}>
            <NameRows required fields={fields} />
            {profile.type === "remote" && (
                <>
                    <FormRow stacked label={t("subscription_address")}><SecretField required {...fields.bind("url")} /></FormRow>
                    <DownloadRows fields={fields} />
                </>
            )}
        </Dialog>
    );
}
