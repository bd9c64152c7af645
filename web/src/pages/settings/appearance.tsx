// The user's colours, font and style sheet, and the order of the pages.
import { useSignal } from "@preact/signals";
import { useEffect } from "preact/hooks";
import { Button } from "../../parts/button.tsx";
import { Dialog, openDialog, useCloseDialog } from "../../parts/dialog.tsx";
import { openEditor } from "../../parts/editor/editor.tsx";
import { FormRow, TextField, useDraft } from "../../parts/form.tsx";
import { Icon } from "../../parts/icon.tsx";
import { moved, Reorder } from "../../parts/reorder.tsx";
import { orderedRoutes, routes } from "../../route.ts";
import { changeSettings, type Settings, settings } from "../../settings.ts";
import { t } from "../../texts.ts";
import { refusedStyleSheet, type ThemeColor, themeColors, triedStyleSheet } from "../../theme.ts";

const colors = Object.keys(themeColors) as ThemeColor[];
const fields = [...colors, "font_family"] as const;

const changeTheme = (patch: Partial<Settings["theme_setting"]>) => changeSettings({ theme_setting: { ...settings.value.theme_setting, ...patch } });
const eachField = <T,>(value: (name: typeof fields[number]) => T) =>
    Object.fromEntries(fields.map((name) => [name, value(name)])) as Record<typeof fields[number], T>;

export function ThemeDialog() {
    const draft = useDraft(eachField((name) => settings.value.theme_setting[name] ?? ""));
    const errorOf = (name: ThemeColor) => draft.value[name].trim() === "" || CSS.supports("color", draft.value[name]) ? undefined : t("no_color");
    const save = () => !colors.some(errorOf) && changeTheme(eachField((name) => draft.value[name].trim() || null));
    const reset = <Button onClick={() => draft.set(eachField(() => ""))}>{t("reset")}</Button>;
    return (
        <Dialog title={t("theme_setting")} edited={draft.edited} onSubmit={save} buttons={reset}>
            {colors.map((name) => (
                <FormRow key={name} label={t(name)} error={errorOf(name)}>
                    <span class="swatch" style={{ backgroundColor: draft.value[name] || `var(${themeColors[name]})` }} />
                    <TextField placeholder="#rrggbb" {...draft.bind(name)} />
                </FormRow>
            ))}
            <FormRow label={t("font_family")}><TextField {...draft.bind("font_family")} /></FormRow>
        </Dialog>
    );
}

const keptAfter = 15; // seconds

// Resolves with whether the user keeps it. One that hides the page, and this question, goes by itself.
function tryStyleSheet(css: string): Promise<boolean> {
    triedStyleSheet.value = css;
    return new Promise((answer) => openDialog(<KeepStyleDialog onKeep={() => (refusedStyleSheet.value = undefined, answer(true))} />, {
        onClosed() {
            triedStyleSheet.value = undefined;
            answer(false);
        },
    }));
}

function KeepStyleDialog({ onKeep }: { onKeep(): void }) {
    const close = useCloseDialog();
    const left = useSignal(keptAfter);
    useEffect(() => {
        const timer = setInterval(() => --left.value || close(), 1000);
        return () => clearInterval(timer);
    }, []);
    return (
        <Dialog size="small" title={t("keep_style_question")} submit={t("keep")} cancel={t("undo")} onSubmit={onKeep}>
            <p>{t("keep_style_hint", { seconds: left.value })}</p>
        </Dialog>
    );
}

export function editStyleSheet() {
    const text = settings.value.theme_setting.css_injection ?? "";
    openEditor({
        title: t("css_injection"),
        syntax: "css",
        text,
        save: async (css) => css.trim() ? await tryStyleSheet(css) && changeTheme({ css_injection: css }) : changeTheme({ css_injection: null }),
    });
}

export function MenuOrderDialog() {
    const draft = useDraft({ order: orderedRoutes(settings.value) });
    const { order } = draft.value;
    const reset = <Button onClick={() => draft.set({ order: orderedRoutes({ menu_order: [] }) })}>{t("reset")}</Button>;
    return (
        <Dialog size="small" title={t("menu_order")} edited={draft.edited} onSubmit={() => changeSettings({ menu_order: order })} buttons={reset}>
            <Reorder items={order} keyOf={(route) => route} nameOf={(route) => t(routes[route])} onMove={(from, to) => draft.set({ order: moved(order, from, to) })}>
                {(route, handle) => <>{handle}<div class="tools"><Icon name={routes[route]} />{t(routes[route])}</div></>}
            </Reorder>
        </Dialog>
    );
}
