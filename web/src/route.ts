// Which page is shown: the path of the window's address.
import { signal } from "@preact/signals";
import type { Settings } from "./settings.ts";

// The name is that of the page's title and of its icon.
export const routes = {
    "/": "overview",
    "/proxies": "proxies",
    "/profile": "profiles",
    "/connections": "connections",
    "/rules": "rules",
    "/logs": "logs",
    "/unlock": "checks",
    "/settings": "settings",
} as const;
export type Route = keyof typeof routes;

export const isRoute = (path: string): path is Route => Object.hasOwn(routes, path);

// The user's order, then the routes that it lacks.
export const orderedRoutes = ({ menu_order }: Pick<Settings, "menu_order">): Route[] =>
    [...new Set([...menu_order, ...Object.keys(routes)])].filter(isRoute);

export const path = signal("/");

export function followAddress() {
    const read = () => void (path.value = location.pathname);
    addEventListener("popstate", read);
    read();
}

export function go(to: Route) {
    if (to === path.peek()) return;
    history.pushState(null, "", to);
    path.value = to;
}

// For links to another page: <a href="/profile" onClick={followLink}>
export function followLink(click: MouseEvent) {
    click.preventDefault();
    go((click.currentTarget as HTMLAnchorElement).pathname as Route);
}
