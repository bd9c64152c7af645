// A button that is busy while its callback runs, doesn't start twice, and tells of a failure:
//
//     <Button icon="update" failure={t("update_failed")} onClick={() => call("update_profile", …)}>{t("update")}</Button>
//
// Without children it shows the icon alone, and needs a `title`. In a list or form there are many of one name,
// so screen readers hear the item too: <ItemName.Provider value={file}>…</ItemName.Provider> makes it "Delete: FILE".
import { type Signal, useSignal } from "@preact/signals";
import { type ComponentChildren, createContext } from "preact";
import { useContext } from "preact/hooks";
import { attempt } from "../action.ts";
import { copy } from "../desktop.ts";
import { tellSuccess } from "../notices.ts";
import { t } from "../texts.ts";
import { Icon, type IconName } from "./icon.tsx";

export const ItemName = createContext("");

function useWholeName(name: ComponentChildren): string | undefined {
    const item = useContext(ItemName);
    return item && typeof name === "string" && !name.includes(item) ? `${name}: ${item}` : undefined;
}

export interface ButtonProps {
    onClick(click: MouseEvent): unknown;
    failure?: string;
    success?: string;
    icon?: IconName;
    title?: string;
    kind?: "primary" | "danger";
    pressed?: boolean;
    busy?: boolean;
    disabled?: boolean;
    tabIndex?: number;
    children?: ComponentChildren;
}

export function Button({ onClick, failure, success, icon, title, kind, pressed, busy, disabled, tabIndex, children }: ButtonProps) {
    const running = useSignal(false);
    const wholeName = useWholeName(title ?? children);
    async function run(click: MouseEvent) {
        if (busy || running.peek()) return;
        running.value = true;
        const worked = await attempt(failure ?? t("action_failed"), () => onClick(click));
        running.value = false;
        if (worked && success) tellSuccess(success);
    }
    return (
        <button type="button" class={children ? "button" : "plain"} data-kind={kind} title={title} aria-label={wholeName} tabIndex={tabIndex}
            disabled={disabled} aria-pressed={pressed} aria-busy={busy || running.value} onClick={run}>
            {icon && <Icon name={icon} />}{children}
        </button>
    );
}

export function CopyButton({ text, title = t("copy") }: { text: string | (() => string); title?: string }) {
    return <Button icon="copy" title={title} success={t("copied")} onClick={() => copy(typeof text === "string" ? text : text())} />;
}

export function PauseButton({ paused }: { paused: Signal<boolean> }) {
    const { value } = paused;
    return <Button icon={value ? "play" : "pause"} title={t("pause")} pressed={value} onClick={() => void (paused.value = !value)} />;
}
