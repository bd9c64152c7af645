// A button with a menu. An item that has `checked` leaves the menu open.
import { useLayoutEffect } from "preact/hooks";
import { attempt } from "../action.ts";
import { language, t } from "../texts.ts";
import { Button } from "./button.tsx";
import { openDialog, useCloseDialog, useModal } from "./dialog.tsx";
import { Icon, type IconName } from "./icon.tsx";

export interface MenuItem {
    label: string;
    run(): unknown;
    failure?: string;
    checked?: boolean;
    danger?: boolean;
}
type Items = () => (MenuItem | "separator" | false)[];

export function MenuButton({ title, icon = "more", items }: { title: string; icon?: IconName; items: Items }) {
    function open({ currentTarget }: MouseEvent) {
        openDialog(<Menu title={title} items={items} anchor={(currentTarget as Element).getBoundingClientRect()} />, { isMenu: true });
    }
    return <Button icon={icon} title={title} onClick={open} />;
}

const margin = 8;
const within = (place: number, room: number) => `${Math.max(margin, Math.min(place, room - margin))}px`;

function Menu({ title, items, anchor }: { title: string; items: Items; anchor: DOMRect }) {
    const close = useCloseDialog();
    const element = useModal();
    useLayoutEffect(() => {
        const { style, offsetWidth, offsetHeight } = element.current!;
        style.left = within(language.peek().rightToLeft ? anchor.left : anchor.right - offsetWidth, innerWidth - offsetWidth);
        style.top = within(anchor.bottom + 4, innerHeight - offsetHeight);
    }, []);

    function onKeyDown(event: KeyboardEvent) {
        const buttons = [...element.current!.querySelectorAll<HTMLElement>("[role=menu] > button")];
        const at = buttons.indexOf(document.activeElement as HTMLElement);
        const next = { ArrowDown: at + 1, ArrowUp: at - 1, Home: 0, End: -1 }[event.key];
        if (next !== undefined) buttons.at(next % buttons.length)?.focus();
        else if (event.key === "Tab" || event.key === "Escape") close();
        else return;
        event.preventDefault();
    }
    function choose(item: MenuItem) {
        if (item.checked === undefined) close();
        void attempt(item.failure ?? t("action_failed"), item.run);
    }
    return (
        <dialog class="menu" ref={element} onKeyDown={onKeyDown} onCancel={close} onClick={({ target }) => target === element.current && close()}>
            <div role="menu" aria-label={title}>
                {items().map((item) => item === "separator" ? <hr /> : item && (
                    <button role={item.checked === undefined ? "menuitem" : "menuitemcheckbox"} aria-checked={item.checked}
                        data-danger={item.danger} onClick={() => choose(item)} onMouseMove={(move) => move.currentTarget.focus()}>
                        {item.checked !== undefined && <Icon name="check" />}{item.label}
                    </button>
                ))}
            </div>
        </dialog>
    );
}
