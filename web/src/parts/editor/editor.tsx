// A code editor for YAML, JavaScript and CSS. Most callers want it in a dialog of its own:
//
//     openEditor({ title, syntax: "yaml", text: await call("read_profile_file", …), save: (text) => … });
//
// A refused save keeps the dialog open, with the message, at the line with the error.
import { useSignal } from "@preact/signals";
import type { ComponentChildren } from "preact";
import { useLayoutEffect, useRef } from "preact/hooks";
import { lineOf } from "../../failure.ts";
import { t } from "../../texts.ts";
import { CopyButton } from "../button.tsx";
import { Dialog, openDialog } from "../dialog.tsx";
import { Loaded } from "../layout.tsx";
import type { createEditor, Syntax } from "./code_mirror.ts";
import "./editor.css";

// The text stays inside the editor: reading megabytes after every key would be slow.
export function useEditor(initial: string) {
    const view = useRef<ReturnType<typeof createEditor> | undefined>(undefined);
    const hidden = useRef(initial); // the text while no editor is shown
    const edited = useSignal(false);
    const text = () => view.current?.text() ?? hidden.current;
    return {
        view, hidden, edited, text,
        replace: (by: string) => view.current ? view.current.replace(by) : void (hidden.current = by),
        // Resolves with whether all is saved: what is typed meanwhile is not, nor is anything if `save` gives false.
        async saveWith(save: (text: string) => unknown): Promise<boolean> {
            const saved = text();
            try {
                return await save(saved) !== false && text() === saved;
            } catch (failure) {
                const line = lineOf(failure);
                if (line) view.current?.showLine(line);
                throw failure;
            }
        },
    };
}

interface Props {
    editor: ReturnType<typeof useEditor>;
    syntax: Syntax;
    label: string;
    readOnly?: boolean;
    focused?: boolean;
}

// CodeMirror knows its words by their English text.
const phrases = () => ({
    "Find": t("editor_find"), "Replace": t("editor_replace"), "next": t("editor_next"), "previous": t("editor_previous"),
    "all": t("editor_all"), "match case": t("editor_match_case"), "regexp": t("editor_regexp"), "by word": t("editor_by_word"),
    "replace": t("editor_replace"), "replace all": t("editor_replace_all"), "close": t("close"),
});

export function Editor({ editor: { view, hidden, edited }, syntax, label, readOnly = false, focused }: Props) {
    const host = useRef<HTMLDivElement>(null);
    const loading = useSignal<{ answer?: true; failure?: Error }>({});
    useLayoutEffect(() => {
        import("./code_mirror.ts").then(({ createEditor }) => {
            if (!host.current) return;
            const onEdit = () => void (edited.value = true);
            view.current = createEditor(host.current, { text: hidden.current, syntax, label, readOnly, phrases: phrases(), onEdit });
            loading.value = { answer: true };
            if (focused) view.current.focus();
        }).catch((failure) => void (loading.value = { failure }));
        return () => {
            hidden.current = view.current?.text() ?? hidden.current;
            view.current?.destroy();
            view.current = undefined;
        };
    }, []);
    return (
        <>
            <div class="editor panel fill"><Loaded from={loading.value}>{() => null}</Loaded><div ref={host} dir="ltr" /></div>
            <p class="hint keys">
                {!readOnly && <span><kbd>Ctrl+S</kbd> {t("save")}</span>}
                <span><kbd>Esc</kbd> {t("close")}</span>
            </p>
        </>
    );
}

interface Document {
    title: string;
    syntax: Syntax;
    text: string;
    hint?: ComponentChildren;
    save?(text: string): unknown; // false keeps the dialog open; without it the text is read-only
}

export const openEditor = (document: Document) => openDialog(<EditorDialog {...document} />);

function EditorDialog({ title, syntax, text, hint, save }: Document) {
    const editor = useEditor(text);
    return (
        <Dialog size="large" title={title} edited={editor.edited.value} onSubmit={save && (() => editor.saveWith(save))}
            buttons={<CopyButton text={editor.text} />}>
            {hint && <p class="hint">{hint}</p>}
            <Editor focused editor={editor} syntax={syntax} label={title} readOnly={!save} />
        </Dialog>
    );
}
