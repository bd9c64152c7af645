// Controls, and the row that labels them. Each takes a `value` and calls `onChange`:
//
//     const draft = useDraft({ name: "", enabled: true });
//     <FormRow label={t("name")}><TextField required {...draft.bind("name")} /></FormRow>
//
// A control outside a row, or the second one in a row, needs a `label` of its own.
import { useSignal } from "@preact/signals";
import { type ComponentChildren, type ComponentProps, createContext } from "preact";
import { useContext, useEffect, useId, useRef } from "preact/hooks";
import { mostInLine } from "../long_texts.ts";
import { announce } from "../speech.ts";
import { t } from "../texts.ts";
import { Button, ItemName } from "./button.tsx";
import { CutName } from "./cut_name.tsx";
import { Icon } from "./icon.tsx";
import "./form.css";

export interface Bound<T> {
    value: T;
    onChange(value: T): unknown;
    label?: string;
    disabled?: boolean;
}

// What a dialog's user has entered so far.
export function useDraft<T extends object>(initial: T) {
    const first = useRef(initial).current;
    const draft = useSignal(first);
    const set = (patch: Partial<T>) => void (draft.value = { ...draft.peek(), ...patch });
    return {
        value: draft.value,
        latest: () => draft.peek(), // also after what was entered since the last drawing
        edited: JSON.stringify(draft.value) !== JSON.stringify(first),
        set,
        bind: <K extends keyof T>(name: K): Bound<T[K]> =>
            ({ value: draft.value[name], onChange: (value) => set({ [name]: value } as unknown as Partial<T>) }),
    };
}

const RowId = createContext<string | undefined>(undefined);

function useLabel(label?: string) {
    const id = useContext(RowId);
    return label ? { "aria-label": label } : { id, "aria-describedby": id && `${id}-hint` };
}

interface RowProps {
    label: string;
    hint?: ComponentChildren;
    error?: string;
    stacked?: boolean; // the control stands below the label, at full width
    children: ComponentChildren;
}

export function FormRow({ label, hint, error, stacked, children }: RowProps) {
    const id = useId();
    useEffect(() => error ? announce({ text: error }) : undefined, [error]);
    return (
        <div class="form-row" data-stacked={stacked} role="group" aria-labelledby={`${id}-label`}>
            <div class="form-label">
                <label id={`${id}-label`} for={id}>{label}</label>
                {hint && <p class="hint" id={`${id}-hint`}>{hint}</p>}
                {error && <p class="error">{error}</p>}
            </div>
            <div class="form-control">
                <RowId.Provider value={id}><ItemName.Provider value={label}>{children}</ItemName.Provider></RowId.Provider>
            </div>
        </div>
    );
}

// It shows the new value at once, and that it is busy while `onChange` lasts. Another click counts all the same.
export function Switch({ value, onChange, label, disabled }: Bound<boolean>) {
    const changes = useSignal(0);
    async function change() {
        changes.value++;
        try {
            await onChange(!value);
        } finally {
            changes.value--;
        }
    }
    return (
        <button type="button" class="switch" role="switch" {...useLabel(label)} aria-checked={value} aria-busy={changes.value > 0}
            disabled={disabled} onClick={change} />
    );
}

export type Options<T> = readonly (readonly [value: T, label: string])[];

// What a closed list shows. The toolkit's own text would be cut without "…", and at its beginning where the page runs from the right.
export const Chosen = (name: ComponentProps<typeof CutName>) => <span class="chosen" aria-hidden="true"><CutName {...name} /></span>;

interface SelectProps<T> extends Bound<T> {
    options: Options<T>;
    differences?: ReadonlyMap<string, number>; // as for CutName
}

// A stored value that is none of the options shows as it is.
export function Select<T extends string | number>({ value, onChange, options, differences, label, disabled }: SelectProps<T>) {
    const all: Options<T> = options.some(([option]) => option === value) ? options : [[value, String(value)], ...options];
    function choose(select: HTMLSelectElement) {
        const [chosen] = all[select.selectedIndex]!;
        select.value = String(value); // until the caller takes the new one over
        onChange(chosen);
    }
    // In a closed list, WebKitGTK would choose another option. An open one takes the keys itself.
    function onKeyDown(key: KeyboardEvent) {
        if (["PageUp", "PageDown", "Home", "End"].includes(key.key)) key.preventDefault();
    }
    const [, chosen] = all.find(([option]) => option === value)!;
    return (
        <span class="select">
            <Chosen name={chosen} differsAt={differences?.get(chosen)} />
            <select {...useLabel(label)} value={value} disabled={disabled} onKeyDown={onKeyDown}
                onChange={(event) => choose(event.currentTarget)}>
                {all.map(([option, text]) => <option key={option} value={option}>{text}</option>)}
            </select>
        </span>
    );
}

// A few options side by side.
export function Choice<T>({ value, onChange, options, label }: Bound<T> & { options: Options<NoInfer<T>> }) {
    return (
        <div class="choice" role="group" aria-label={label}>
            {options.map(([option, text]) => (
                <button key={text} type="button" aria-pressed={option === value} onClick={() => onChange(option)}>{text}</button>
            ))}
        </div>
    );
}

export interface TextProps extends Bound<string> {
    placeholder?: string;
    required?: boolean;
    prose?: boolean; // may be in any script; addresses and the like always run left to right
    suggestions?: readonly string[];
    onCommit?(input: HTMLInputElement): void; // on Enter, or when the focus leaves
    onRevert?(): boolean; // on Escape, which closes something else if this gives false
    type?: "text" | "password" | "number";
    min?: number;
    max?: number;
}

export function TextField({ value, onChange, onCommit, onRevert, label, prose, suggestions, type = "text", ...rest }: TextProps) {
    const list = useId();
    function onKeyDown(key: KeyboardEvent) {
        if (key.key === "Enter") onCommit?.(key.currentTarget as HTMLInputElement);
        if (key.key === "Escape" && onRevert?.()) key.preventDefault();
    }
    return (
        <>
            <input {...useLabel(label)} {...rest} type={type as "text"} dir={prose ? "auto" : "ltr"} spellcheck={false} autocomplete="off"
                data-long={value.length > mostInLine || undefined} list={suggestions && list} value={value} onInput={(event) => onChange(event.currentTarget.value)}
                onBlur={(event) => onCommit?.(event.currentTarget)} onKeyDown={onKeyDown} />
            {suggestions && <datalist id={list}>{suggestions.map((text) => <option key={text} value={text} />)}</datalist>}
        </>
    );
}

export function SecretField(props: TextProps) {
    const shown = useSignal(false);
    return (
        <>
            <TextField {...props} type={shown.value ? "text" : "password"} />
            <Button icon={shown.value ? "hide" : "show"} title={t(shown.value ? "hide" : "show")} onClick={() => void (shown.value = !shown.value)} />
        </>
    );
}

// Ctrl+F leads here, see `focusSearchField`.
export function SearchField({ value, onChange, label, autofocus }: Bound<string> & { label: string; autofocus?: boolean }) {
    function clear(key: KeyboardEvent) {
        if (key.key === "Enter") key.preventDefault(); // it would submit a dialog
        if (key.key !== "Escape" || !value) return;
        key.preventDefault();
        onChange("");
    }
    return (
        <label class="search">
            <Icon name="search" />
            <input type="search" aria-label={label} placeholder={label} spellcheck={false} autofocus={autofocus} value={value}
                onInput={(event) => onChange(event.currentTarget.value)} onKeyDown={clear} />
        </label>
    );
}

export function focusSearchField(key: KeyboardEvent) {
    if (!key.ctrlKey || key.code !== "KeyF" || key.defaultPrevented) return;
    key.preventDefault();
    const place = [...document.querySelectorAll("main, dialog")].at(-1);
    const field = place?.querySelector<HTMLInputElement>(".search input");
    field?.focus();
    field?.select();
}

// For a control whose value is a signal: <SearchField {...bind(filter)} />
export const bind = <T,>(to: { value: T }): Bound<T> => ({ value: to.value, onChange: (value) => void (to.value = value) });
