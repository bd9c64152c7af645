// What a profile's rules, nodes or groups gain at their start and end, and which of its own they lose.
import { useSignal } from "@preact/signals";
import { useMemo } from "preact/hooks";
import { attempt } from "../../action.ts";
import { Dialog } from "../../parts/dialog.tsx";
import { Editor, useEditor } from "../../parts/editor/editor.tsx";
import { type Bound, Choice, useDraft } from "../../parts/form.tsx";
import { Icon } from "../../parts/icon.tsx";
import { SearchList } from "../../parts/search_list.tsx";
import { filled, TextList } from "../../parts/text_list.tsx";
import { t } from "../../texts.ts";
import type * as Yaml from "../../yaml.ts";

export const listTypes = {
    rules: { key: "rules", example: "DOMAIN-SUFFIX,example.com,DIRECT" },
    proxies: { key: "proxies", example: "{name: Home, type: socks5, server: 192.168.1.2, port: 1080}" },
    groups: { key: "proxy-groups", example: "{name: Work, type: select, proxies: [DIRECT]}" },
};
export type ListType = keyof typeof listTypes;

const views = ["prepend", "delete", "append", "text"] as const;
const mostFields = 1000; // such as a list for blocking, which the window would take a minute to draw

function unlessBroken<T>(read: () => T): T | undefined {
    try {
        return read();
    } catch {
        return undefined;
    }
}

interface Props {
    title: string;
    type: ListType;
    yaml: typeof Yaml;
    text: string;
    own: string[]; // the profile's rules, or the names of its nodes or groups
    save(text: string): Promise<boolean>;
}

export function EditListsDialog({ title, type, yaml, text, own, save }: Props) {
    const stored = useMemo(() => unlessBroken(() => yaml.readEditLists(text)), []);
    const lists = useDraft<Yaml.EditLists>(stored ?? { prepend: [], append: [], delete: [] });
    const editor = useEditor(text);
    const fits = (view: typeof views[number]) => (view !== "prepend" && view !== "append") || lists.value[view].length <= mostFields;
    const shown = useSignal<typeof views[number]>(stored && fits("prepend") ? "prepend" : "text");

    // The text is written anew only if the lists differ from it, which keeps its comments otherwise.
    function copyListsToText() {
        const wanted = { prepend: filled(lists.value.prepend), append: filled(lists.value.append), delete: lists.value.delete };
        const written = unlessBroken(() => yaml.readEditLists(editor.text()));
        if (JSON.stringify(wanted) !== JSON.stringify(written)) editor.replace(yaml.writeEditLists(wanted, type !== "rules"));
    }
    function show(view: typeof views[number]) {
        if (shown.value !== "text") copyListsToText();
        else if (view !== "text") lists.set(yaml.readEditLists(editor.text()));
        shown.value = fits(view) ? view : "text";
    }
    async function submit() {
        if (shown.value !== "text") copyListsToText();
        const saved = lists.latest();
        return await editor.saveWith(save) && lists.latest() === saved;
    }
    const view = shown.value;
    return (
        <Dialog size="large" title={title} edited={lists.edited || editor.edited.value} onSubmit={submit}>
            <Choice label={title} value={view} options={views.filter(fits).map((name) => [name, t(`list_${name}`)])}
                onChange={(name) => attempt(t("text_is_no_list"), () => show(name))} />
            <p class="hint">{t(view === "append" && type === "rules" ? "list_append_rules_hint" : `list_${view}_hint`)}</p>
            {view === "text" ? <Editor editor={editor} syntax="yaml" label={title} />
                : view === "delete" ? <Deletions own={own} {...lists.bind("delete")} />
                : <TextList key={view} placeholder={listTypes[type].example} {...lists.bind(view)} label={t(`list_${view}`)} />}
        </Dialog>
    );
}

function Deletions({ own, value, onChange }: Bound<string[]> & { own: string[] }) {
    const all = useMemo(() => [...new Set([...own, ...value])], []); // with those that the profile no longer has
    const toggle = (entry: string) => onChange(value.includes(entry) ? value.filter((other) => other !== entry) : [...value, entry]);
    return (
        <SearchList texts={all} label={t("list_delete")}>
            {(entry) => (
                <button type="button" class="list-choice deletion" role="checkbox" tabIndex={-1} aria-checked={value.includes(entry)} onClick={() => toggle(entry)}>
                    <Icon name="check" /><span class="name"><bdi>{entry}</bdi></span>
                </button>
            )}
        </SearchList>
    );
}
