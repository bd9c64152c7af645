// Looking for a new version of the program, and installing it.
import { computed, effect, useSignal } from "@preact/signals";
import { useEffect } from "preact/hooks";
import { type Answer, call, channel } from "../../bridge.ts";
import { programVersion } from "../../facts.ts";
import { size } from "../../format.ts";
import { tell, tellSuccess } from "../../notices.ts";
import { Button } from "../../parts/button.tsx";
import { Dialog, openDialog } from "../../parts/dialog.tsx";
import { Progress } from "../../parts/layout.tsx";
import type { DownloadEvent } from "../../program.ts";
import { settings } from "../../settings.ts";
import { t } from "../../texts.ts";
import { visible } from "../../visibility.ts";

type Update = NonNullable<Answer<"plugin:updater|check">>;

const day = 24 * 60 * 60_000;
const afterShowing = 15_000;
let nextAnnouncement = 0;

async function check() {
    const update = await call("plugin:updater|check");
    nextAnnouncement = Date.now() + day; // the user knows now
    if (update) openDialog(<UpdateDialog update={update} />);
    else tellSuccess(t("up_to_date"));
}

// Once at the page's start. The program's daily check only fills its cache, so the page asks by itself, at
// most once a day and only while it is shown, and tells of a new version. It fails in silence.
export function announceUpdates() {
    const wanted = computed(() => visible.value && settings.value.auto_check_update);
    let timer: ReturnType<typeof setTimeout>;
    const schedule = () => void (timer = setTimeout(announce, Math.max(afterShowing, nextAnnouncement - Date.now())));
    async function announce() {
        if (Date.now() < nextAnnouncement) return schedule();
        nextAnnouncement = Date.now() + day;
        schedule();
        const update = await call("plugin:updater|check").catch(() => null);
        if (!update) return;
        const remedy = { label: t("details"), run: () => openDialog(<UpdateDialog update={update} />) };
        tell({ tone: "warning", text: t("update_available", { version: update.version }), remedy });
    }
    effect(() => {
        if (!wanted.value) return undefined;
        schedule();
        return () => clearTimeout(timer);
    });
}

export function UpdateCheck() {
    return <><span class="hint">{programVersion.value.answer}</span><Button failure={t("update_check_failed")} onClick={check}>{t("check_now")}</Button></>;
}

interface Download {
    received: number;
    total?: number | null;
    installing?: boolean;
}

function advanced(download: Download, message: DownloadEvent): Download {
    switch (message.event) {
        case "Started": return { received: 0, total: message.data.contentLength };
        case "Progress": return { ...download, received: download.received + message.data.chunkLength };
        default: return { ...download, installing: true };
    }
}

function UpdateDialog({ update: { version, notes } }: { update: Update }) {
    const download = useSignal<Download | undefined>(undefined);
    useEffect(() => () => void (download.peek() && call("cancel_update_download")), []); // closing the dialog cancels

    async function install() {
        download.value = { received: 0 };
        const events = channel<DownloadEvent>((message) => void (download.value = advanced(download.peek()!, message)));
        const outcome = await call("install_update", { version, onEvent: events.id }).finally(() => {
            events.close();
            download.value = undefined;
        });
        if (outcome === "update_changed") await check();
    }
    const { received = 0, total, installing } = download.value ?? {};
    return (
        <Dialog title={t("update_available", { version })} submit={t("install_update")} failure={t("install_failed")} onSubmit={install}>
            <p class="panel release-notes" dir="auto" tabIndex={0}>{notes || t("no_release_notes")}</p>
            {download.value && (
                <>
                    <Progress label={t("download")} fraction={total && !installing ? received / total : undefined} />
                    <p class="hint">{installing ? t("installing") : <bdi dir="ltr">{size(received)}{total ? ` / ${size(total)}` : ""}</bdi>}</p>
                </>
            )}
        </Dialog>
    );
}
