// A list of texts to edit, order, add to and remove from. Callers drop the blank ones with `filled`:
//
//     <TextList placeholder="any:53" {...draft.bind("dns-hijack")} label={t("tun_dns_hijack")} />
import type { ComponentChildren } from "preact";
import { useRef } from "preact/hooks";
import { t } from "../texts.ts";
import { Button } from "./button.tsx";
import { type Bound, TextField } from "./form.tsx";
import { moved, Reorder } from "./reorder.tsx";

export function TextList({ value, onChange, label, placeholder, after }: Bound<string[]> & {
    label: string;
    placeholder?: string;
    after?(text: string): ComponentChildren;
}) {
    const place = useRef<HTMLDivElement>(null);
    const fields = () => [...place.current?.querySelectorAll<HTMLElement>("li input") ?? []];
    function add(at: number) {
        onChange([...value.slice(0, at), "", ...value.slice(at)]);
        requestAnimationFrame(() => fields()[at]?.focus());
    }
    // Enter goes on to the next entry; it would submit the dialog.
    function onKeyDown(key: KeyboardEvent) {
        const index = fields().indexOf(key.target as HTMLElement);
        if (key.key !== "Enter" || key.isComposing || index < 0) return;
        key.preventDefault();
        add(index + 1);
    }
    return (
        <div class="text-list" ref={place} onKeyDown={onKeyDown}>
            {value.length > 0 && (
                <Reorder items={value} keyOf={(_, index) => index} nameOf={(text) => text} onMove={(from, to) => onChange(moved(value, from, to))}>
                    {(text, handle, index) => (
                        <>
                            {handle}
                            <TextField label={label} placeholder={placeholder} value={text}
                                onChange={(typed) => onChange(value.map((other, at) => at === index ? typed : other))} />
                            {after?.(text)}
                            <Button icon="close" title={t("remove")} onClick={() => onChange(value.filter((_, at) => at !== index))} />
                        </>
                    )}
                </Reorder>
            )}
            <Button icon="add" onClick={() => add(value.length)}>{t("add")}</Button>
        </div>
    );
}

export const filled = (texts: readonly string[]) => texts.map((text) => text.trim()).filter(Boolean);
