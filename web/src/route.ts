// Which page is shown: the path of the window's address.
import { signal } from "@preact/signals";

export const path = signal("/");

export function followAddress() {
    const read = () => void (path.value = location.pathname);
    addEventListener("popstate", read);
    read();
}

export function go(to: string) {
    if (to === path.peek()) return;
    history.pushState(null, "", to);
    path.value = to;
}
