// Backups on this machine and on a WebDAV server, in the same list.
import { signal } from "@preact/signals";
import type { ComponentChildren } from "preact";
import { useMemo, useRef } from "preact/hooks";
import { call } from "../../bridge.ts";
import { chooseFile, chooseNewFile, webAddress } from "../../desktop.ts";
import { dateAndTime, size } from "../../format.ts";
import type { Live } from "../../live.ts";
import { tellSuccess } from "../../notices.ts";
import { Button, ItemName } from "../../parts/button.tsx";
import { confirm, confirmDeletion, Dialog, DialogButton } from "../../parts/dialog.tsx";
import { FormRow, SecretField, TextField, useDraft } from "../../parts/form.tsx";
import { useKeptFocus } from "../../parts/kept_focus.ts";
import { Empty, Loaded } from "../../parts/layout.tsx";
import { profileList } from "../../profile_list.ts";
import { settings, storedSettings } from "../../settings.ts";
import { t } from "../../texts.ts";
import { fileNameOf } from "./values.ts";

interface Backup {
    filename: string;
    time: string;
    bytes?: number;
}

interface Place {
    list(): Promise<Backup[]>;
    create(): Promise<unknown>;
    restore(args: { filename: string }): Promise<unknown>;
    remove(args: { filename: string }): Promise<unknown>;
    bringIn?(): Promise<unknown>;
    takeOut?(filename: string): Promise<unknown>;
}

const local: Place = {
    list: async () => (await call("list_local_backup")).map(({ filename, last_modified, content_length }) => ({ filename, time: last_modified, bytes: content_length })),
    create: () => call("create_local_backup"),
    restore: (args) => call("restore_local_backup", args),
    remove: (args) => call("delete_local_backup", args),
    async bringIn() {
        const source = await chooseFile(t("import"), ["zip"]);
        if (source) await call("import_local_backup", { source });
    },
    async takeOut(filename) {
        const destination = await chooseNewFile(t("export"), filename, ["zip"]);
        if (!destination) return;
        await call("export_local_backup", { filename, destination });
        tellSuccess(t("exported"));
    },
};

const webDav: Place = {
    list: async () => (await call("list_webdav_backup")).map(({ href, last_modified }) => ({ filename: fileNameOf(href), time: last_modified })),
    create: () => call("create_webdav_backup"),
    restore: (args) => call("restore_webdav_backup", args),
    remove: (args) => call("delete_webdav_backup", args),
};

export const LocalBackups = () => <Backups title={t("local_backups")} place={local} />;

export function WebDavBackups() {
    const { webdav_url } = settings.value;
    const server = <DialogButton dialog={<WebDavDialog />}>{t("webdav_server")}</DialogButton>;
    if (webdav_url) return <Backups key={webdav_url} title={t("webdav_backups")} place={webDav}>{server}</Backups>;
    return <Dialog title={t("webdav_backups")}><Empty text={t("no_webdav_server")}>{server}</Empty></Dialog>;
}

// Not `live`, which would repeat a refused login every two seconds.
function useBackups(place: Place) {
    return useMemo(() => {
        const backups = signal<Live<Backup[]>>({});
        const newestFirst = (a: Backup, b: Backup) => Date.parse(b.time) - Date.parse(a.time);
        const refresh = async () => void (backups.value = await place.list().then((all) => ({ answer: all.sort(newestFirst) }), (failure) => ({ failure })));
        void refresh();
        return { backups, refresh };
    }, [settings.value.webdav_username, settings.value.webdav_password]);
}

function Backups({ title, place, children }: { title: string; place: Place; children?: ComponentChildren }) {
    const { backups, refresh } = useBackups(place);
    const list = useRef<HTMLDivElement>(null);
    useKeptFocus(list);
    async function restore(filename: string) {
        if (!await confirm({ title: t("restore_question", { name: filename }), text: t("restore_hint"), action: t("restore") })) return;
        await place.restore({ filename }).finally(() => Promise.all([storedSettings.refresh(), profileList.refresh()]));
        const kept = [t("startup_script"), t("enable_external_controller"), t("webdav_server")].join(", ");
        tellSuccess(t("restored", { kept }));
    }
    const remove = async (filename: string) => await confirmDeletion(filename) && place.remove({ filename }).finally(refresh);
    const buttons = (
        <>
            <Button kind="primary" failure={t("backup_failed")} onClick={() => place.create().then(refresh)}>{t("back_up_now")}</Button>
            {place.bringIn && <Button failure={t("command_failed", { name: t("import") })} onClick={() => place.bringIn!().then(refresh)}>{t("import")}</Button>}
            {children}
        </>
    );
    const entry = ({ filename: name, time, bytes }: Backup) => (
        <div key={name} class="entry">
            <div>
                <span class="name" title={name}><bdi>{name}</bdi></span>
                <span class="about">{dateAndTime(time)}{bytes !== undefined && ` · ${size(bytes)}`}</span>
            </div>
            <ItemName.Provider value={name}>
                <Button failure={t("restore_failed", { name })} onClick={() => restore(name)}>{t("restore")}</Button>
                {place.takeOut && <Button icon="outside" title={t("export")} failure={t("command_failed", { name: t("export") })} onClick={() => place.takeOut!(name)} />}
                <Button icon="remove" title={t("delete")} failure={t("delete_failed", { name })} onClick={() => remove(name)} />
            </ItemName.Provider>
        </div>
    );
    return (
        <Dialog title={title} buttons={buttons}>
            <div class="panel lines" ref={list}>
                <Loaded from={backups.value}>{(all) => all.length === 0 ? <Empty text={t("no_backups")} /> : all.map(entry)}</Loaded>
            </div>
        </Dialog>
    );
}

export function WebDavDialog() {
    const { webdav_url, webdav_username, webdav_password } = settings.value;
    const draft = useDraft({ url: webdav_url, username: webdav_username, password: webdav_password });
    function save() {
        const url = draft.value.url.trim();
        if (url && !webAddress(url)) throw new Error(t("no_web_address"));
        return call("save_webdav_config", { ...draft.value, url }).finally(storedSettings.refresh);
    }
    return (
        <Dialog title={t("webdav_server")} edited={draft.edited} onSubmit={save}>
            <FormRow stacked label={t("address")}><TextField placeholder="https://" {...draft.bind("url")} /></FormRow>
            <FormRow stacked label={t("user_name")}><TextField {...draft.bind("username")} /></FormRow>
            <FormRow stacked label={t("password")}><SecretField {...draft.bind("password")} /></FormRow>
        </Dialog>
    );
}
