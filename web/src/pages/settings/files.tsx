// The settings for which the user picks a file.
import { call } from "../../bridge.ts";
import { chooseFile } from "../../desktop.ts";
import { Button } from "../../parts/button.tsx";
import { changeSettings, settings } from "../../settings.ts";
import { t, type TextName } from "../../texts.ts";
import { custom } from "./rows.tsx";

function FileSetting({ name, shown, extensions, take, clear }: {
    name: TextName;
    shown: string; // empty while no file is set
    extensions: string[];
    take(path: string): Promise<unknown>;
    clear(): Promise<unknown>;
}) {
    const failure = t("setting_failed", { name: t(name) });
    async function choose() {
        const path = await chooseFile(t(name), extensions);
        if (path) await take(path);
    }
    return (
        <>
            {shown && <><span class="about" title={shown}><bdi>{shown}</bdi></span><Button icon="close" title={t("remove")} failure={failure} onClick={clear} /></>}
            <Button failure={failure} onClick={choose}>{t("choose_file")}</Button>
        </>
    );
}

export function StartupScript() {
    const set = (startup_script: string) => changeSettings({ startup_script });
    return <FileSetting name="startup_script" shown={settings.value.startup_script} extensions={["sh", "ps1", "bat"]} take={set} clear={() => set("")} />;
}

// With the same mark every time, a new icon replaces the file of the old one.
const mark = "own";

export function trayIcon(kind: "common" | "sysproxy" | "tun") {
    const name = `${kind}_tray_icon` as const;
    async function take(path: string) {
        await call("copy_icon_file", { path, iconInfo: { name: kind, previous_t: mark, current_t: mark } });
        await changeSettings({ [name]: true }, { again: true }); // which makes the tray read the file
    }
    return custom(name, () => (
        <FileSetting name={name} shown={settings.value[name] ? t("own_icon") : ""} extensions={["png", "ico"]} take={take} clear={() => changeSettings({ [name]: false })} />
    ));
}
