// Which page is shown: the path of the window's address.
import { signal } from "@preact/signals";

export const path = signal("/");

export function followAddress() {
    const read = () => void (path.value = location.pathname);
    addEventListener("popstate", read);
    read();
}

// For links to another page: <a href="/profile" onClick={follow}>
export function follow(click: MouseEvent) {
    click.preventDefault();
    const to = (click.currentTarget as HTMLAnchorElement).pathname;
    if (to === path.peek()) return;
    history.pushState(null, "", to);
    path.value = to;
}
