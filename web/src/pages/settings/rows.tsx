// The kinds of rows of the settings. A row is called by the text `name`, and explained by `${name}_hint`
// if there is such a text. It acts at once; a refused control springs back, and a notice says why.
import { useSignal } from "@preact/signals";
import type { ComponentType, VNode } from "preact";
import { attempt } from "../../action.ts";
import { webAddress } from "../../desktop.ts";
import { tellFailure } from "../../notices.ts";
import { Button } from "../../parts/button.tsx";
import { openDialog } from "../../parts/dialog.tsx";
import { type Options, Select, Switch, TextField, type TextProps } from "../../parts/form.tsx";
import { changeSettings, type Settings, settings } from "../../settings.ts";
import { t, type TextName } from "../../texts.ts";

export interface Row {
    name: TextName;
    Control: ComponentType;
    hint?(): string | undefined; // in place of `${name}_hint`
    holds?(): string; // what else the search finds it by: its options, or what is in its dialog
}

// The settings of one type, which are called by a text of their own name.
type Named<T> = { [Name in keyof Settings]: Settings[Name] extends T ? Name : never }[keyof Settings] & TextName;

export const changing = (name: TextName, change: () => unknown) => attempt(t("setting_failed", { name: t(name) }), change);
const set = (name: keyof Settings & TextName, value: unknown) => changing(name, () => changeSettings({ [name]: value }));

type Inside = TextName | readonly string[]; // a text, or words that are the same in every language
const wordsOf = (inside: Inside[]) => () => inside.map((it) => typeof it === "string" ? t(it) : it.join(" ")).join(" ");

export const custom = (name: TextName, Control: ComponentType, ...inside: Inside[]): Row => ({ name, Control, holds: wordsOf(inside) });

export const toggle = (name: Named<boolean>) =>
    custom(name, () => <Switch value={settings.value[name]} onChange={(on) => set(name, on)} />);

export const SettingSelect = ({ name, options }: { name: Named<string | number>; options: Options<string | number> }) =>
    <Select value={settings.value[name]} options={options} onChange={(value) => set(name, value)} />;

export const select = (name: Named<string | number>, options: () => Options<string | number>): Row =>
    ({ name, Control: () => <SettingSelect name={name} options={options()} />, holds: () => options().map(([, label]) => label).join(" ") });

// Options by the names of their texts: labelled({ light: "theme_light", dark: "theme_dark" })
export const labelled = (texts: Record<string, TextName>) => () => Object.entries(texts).map(([value, name]) => [value, t(name)] as const);

// What is typed counts on Enter, or when the focus leaves. Escape takes it back.
export function SettingField({ name, parse, ...field }: Partial<TextProps> & { name: Named<string | number>; parse(text: string): unknown /* or a promise; it may reject */ }) {
    const typed = useSignal<string | undefined>(undefined);
    function commit({ validity, validationMessage, value }: HTMLInputElement) {
        if (typed.value === undefined) return;
        const outOfRange = field.type === "number" && t("number_range", { min: field.min!, max: field.max! });
        if (validity.valid) void changing(name, async () => changeSettings({ [name]: await parse(value) }));
        else tellFailure(t("setting_failed", { name: t(name) }), outOfRange || validationMessage);
        typed.value = undefined;
    }
    function revert() {
        const wasTyped = typed.value !== undefined;
        typed.value = undefined;
        return wasTyped;
    }
    return (
        <TextField {...field} value={typed.value ?? String(settings.value[name])} onChange={(text) => void (typed.value = text)}
            onCommit={commit} onRevert={revert} />
    );
}

export const number = (name: Named<number>, min: number, max: number) =>
    custom(name, () => <SettingField required type="number" name={name} min={min} max={max} parse={Number} />);

function parseAddress(typed: string) {
    const address = typed.trim();
    if (address && !webAddress(address)) throw new Error(t("no_web_address"));
    return address;
}

// An empty one stands for the usual address, which is the placeholder.
export const address = (name: Named<string>, usual: string) =>
    custom(name, () => <SettingField name={name} placeholder={usual} parse={parseAddress} />);

export const command = (name: TextName, label: TextName, run: () => unknown, success?: TextName, failure?: TextName) => custom(name, () => (
    <Button failure={failure ? t(failure) : t("command_failed", { name: t(name) })} success={success && t(success)} onClick={run}>{t(label)}</Button>
), label);

export const opener = (name: TextName, label: TextName, open: () => unknown, ...inside: Inside[]): Row =>
    ({ ...command(name, label, open), holds: wordsOf(inside) });

export const dialog = (name: TextName, content: VNode, ...inside: Inside[]) => opener(name, "edit", () => openDialog(content), ...inside);
