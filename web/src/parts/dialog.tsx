// Modal dialogs, one over the other:
//
//     openDialog(<PortsDialog />);
//
//     function PortsDialog() {
//         return <Dialog title={t("ports")} edited={draft.edited} onSubmit={save}>…</Dialog>;
//     }
//
// Esc closes one, after a question if it is `edited`, and the focus returns to where it was.
import { computed, signal } from "@preact/signals";
import { type ComponentChildren, createContext, type VNode } from "preact";
import { useContext, useEffect, useId, useLayoutEffect, useRef } from "preact/hooks";
import { useAction } from "../action.ts";
import { type Notice, notices } from "../notices.ts";
import { announce } from "../speech.ts";
import { t } from "../texts.ts";
import { Button, type ButtonProps } from "./button.tsx";
import { Failure } from "./message.tsx";
import { Notices } from "./notice_list.tsx";
import "./dialog.css";

interface Layer {
    key: number;
    content: VNode;
    isMenu?: boolean;
    earlierNotices: readonly Notice[];
    close(): void;
}

const layers = signal<readonly Layer[]>([]);
const editedDialogs = signal(0);
export const isEditing = computed(() => editedDialogs.value > 0);
const OwnLayer = createContext<Layer>(undefined!);
let opened = 0;

// `onClosed` runs however it is closed.
export function openDialog(content: VNode, { onClosed, isMenu }: { onClosed?(): void; isMenu?: boolean } = {}) {
    const layer: Layer = {
        key: ++opened,
        content,
        isMenu,
        earlierNotices: notices.peek(),
        close() {
            layers.value = layers.peek().filter((other) => other !== layer);
            onClosed?.();
        },
    };
    layers.value = [...layers.peek(), layer];
}

export const useCloseDialog = () => useContext(OwnLayer).close;

export const uppermostDialog = () => layers.value.filter(({ isMenu }) => !isMenu).at(-1);

// A double click's second click was meant for what the first one has hit, not for a dialog or menu that this has opened there,
// nor for what lay beneath one that it has closed, or beneath a notice.
let lastClick = { time: -Infinity, x: 0, y: 0, layers: layers.peek(), isOnNotice: false };

function ignoreStrayClick(event: MouseEvent) {
    if (event.type === "click" && event.detail === 0) return; // by a key or a screen reader
    const { timeStamp: time, clientX: x, clientY: y } = event;
    const isRepeated = time - lastClick.time < 400 && Math.hypot(x - lastClick.x, y - lastClick.y) < 20;
    const isOnNotice = (event.target as Element).closest(".notices") !== null;
    const isElsewhere = lastClick.layers !== layers.peek() || lastClick.isOnNotice && !isOnNotice;
    const isStray = (isRepeated || event.type === "click") && isElsewhere;
    lastClick = isStray ? { ...lastClick, time, x, y } : { time, x, y, layers: layers.peek(), isOnNotice };
    if (!isStray) return;
    event.preventDefault(); // or the focus moves
    event.stopImmediatePropagation();
}

// Once in the frame.
export function DialogsAndNotices() {
    useEffect(() => {
        for (const type of ["mousedown", "click"] as const) addEventListener(type, ignoreStrayClick, { capture: true });
    }, []);
    return (
        <>
            {layers.value.map((layer) => <OwnLayer.Provider key={layer.key} value={layer}>{layer.content}</OwnLayer.Provider>)}
            <Notices shown={(notice) => uppermostDialog()?.earlierNotices.includes(notice) ?? true} />
        </>
    );
}

// All outside the uppermost dialog is inert, so new notices are shown in it. Earlier ones would only cover it.
function NoticesOnTop() {
    const layer = useContext(OwnLayer);
    return layer === uppermostDialog() ? <Notices shown={(notice) => !layer.earlierNotices.includes(notice)} /> : null;
}

// Shows a <dialog> for as long as the component lives.
export function useModal() {
    const element = useRef<HTMLDialogElement>(null);
    useLayoutEffect(() => {
        const dialog = element.current!;
        dialog.showModal();
        getSelection()?.removeAllRanges(); // or what is typed goes on into the editor behind it
        return () => dialog.close(); // which gives the focus back
    }, []);
    return element;
}

interface Props {
    title: string;
    size?: "small" | "large";
    edited?: boolean; // given if it saves something, which Ctrl+S then does too
    // Closes the dialog, unless it returns false or fails; a failure shows in the dialog.
    onSubmit?(): unknown;
    submit?: string;
    cancel?: string;
    failure?: string;
    danger?: boolean;
    buttons?: ComponentChildren; // further ones, at the start of the footer
    children?: ComponentChildren;
}

export function Dialog({ title, size, edited, onSubmit, submit = t("save"), cancel = t("cancel"), failure = t("save_failed"), danger, buttons, children }: Props) {
    const close = useCloseDialog();
    const element = useModal();
    const saving = useAction(failure);
    const titleId = useId();

    // Screen readers say only the control that has the focus at first. So the title is announced; and of a question, where
    // that is a button, everything describes it. Piece by piece, since WebKit leaves out a list within a larger one.
    useLayoutEffect(() => {
        const first = element.current!.querySelector(":focus");
        if (size !== "small" || !first?.closest("footer")) return announce({ text: title });
        const pieces = [...element.current!.querySelectorAll("h2, p, dt, dd")];
        first.setAttribute("aria-describedby", pieces.map((piece, index) => piece.id ||= `${titleId}-${index}`).join(" "));
    }, []);

    useEffect(() => {
        if (!edited) return;
        editedDialogs.value++;
        return () => void editedDialogs.value--;
    }, [edited]);

    const isSavingEdits = Boolean(edited) && saving.busy; // which are lost if they are refused without the dialog
    async function leave() {
        if (isSavingEdits) return;
        if (!edited || await confirmDiscarding()) close();
    }
    function onKeyDown(key: KeyboardEvent) {
        if (key.defaultPrevented || key.isComposing) return;
        if (key.key === "Escape") void leave();
        else if (key.ctrlKey && key.code === "KeyS" && edited !== undefined) element.current!.querySelector("form")!.requestSubmit();
        else return;
        key.preventDefault();
    }
    function save(event: Event) {
        event.preventDefault();
        if (onSubmit) void saving.run(async () => await onSubmit() === false || close());
    }
    function onCancel(event: Event) {
        if (event.target !== element.current) return; // that of a file field
        event.preventDefault();
        void leave();
    }
    return (
        <dialog class="dialog" data-size={size} ref={element} aria-labelledby={titleId} onKeyDown={onKeyDown} onCancel={onCancel}>
            <form onSubmit={save}>
                <h2 id={titleId}><bdi>{title}</bdi></h2>
                <div class="dialog-body">{children}</div>
                {saving.failure ? <Failure text={failure} failure={saving.failure} /> : null}
                <footer>
                    <div>{buttons}</div>
                    <button type="button" class="button" autofocus={!onSubmit} disabled={isSavingEdits} onClick={leave}>{onSubmit ? cancel : t("close")}</button>
                    {onSubmit && <button class="button" data-kind={danger ? "danger" : "primary"} aria-busy={saving.busy}>{submit}</button>}
                </footer>
            </form>
            <NoticesOnTop />
        </dialog>
    );
}

// Resolves with whether the user agrees. The focus begins on Cancel.
export function confirm({ title, text, action, danger = true }: { title: string; text: string; action: string; danger?: boolean }): Promise<boolean> {
    return new Promise((answer) => openDialog(
        <Dialog size="small" danger={danger} title={title} submit={action} onSubmit={() => answer(true)}><p>{text}</p></Dialog>,
        { onClosed: () => answer(false) },
    ));
}

export const confirmDiscarding = () => confirm({ title: t("discard_question"), text: t("discard_hint"), action: t("discard") });

export const confirmOverwrite = () => confirm({ title: t("overwrite_question"), text: t("overwrite_hint"), action: t("overwrite") });

export const confirmDeletion = (name: string) =>
    confirm({ title: t("delete_question", { name }), text: t("delete_hint"), action: t("delete") });

export function DialogButton({ dialog, ...button }: { dialog: VNode } & Omit<ButtonProps, "onClick">) {
    return <Button {...button} onClick={() => openDialog(dialog)} />;
}
