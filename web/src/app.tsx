// The frame around every page: the way to the others, and the title of this one.
import type { ComponentType } from "preact";
import { Icon, type IconName } from "./parts/icon.tsx";
import { Notices } from "./parts/notices.tsx";
import { Overview } from "./pages/overview.tsx";
import { Profiles } from "./pages/profiles.tsx";
import { Proxies } from "./pages/proxies.tsx";
import { follow, path } from "./route.ts";
import { t, type TextName } from "./texts.ts";
import "./app.css";

// A page that has no `view` yet is only named.
const pages: { path: string; name: IconName & TextName; view?: ComponentType }[] = [
    { path: "/", name: "overview", view: Overview },
    { path: "/proxies", name: "proxies", view: Proxies },
    { path: "/profile", name: "profiles", view: Profiles },
    { path: "/connections", name: "connections" },
    { path: "/rules", name: "rules" },
    { path: "/logs", name: "logs" },
    { path: "/unlock", name: "checks" },
    { path: "/settings", name: "settings" },
];

export function App() {
    const page = pages.find((page) => page.path === path.value);
    return (
        <>
            <nav aria-label={t("pages")}>
                <p class="product"><Mark /><span>Nimbro</span></p>
                {pages.map(({ path: to, name, view }) => view
                    ? (
                        <a key={to} href={to} title={t(name)} aria-current={to === path.value ? "page" : undefined} onClick={follow}>
                            <Icon name={name} /><span>{t(name)}</span>
                        </a>
                    )
                    : (
                        <a key={to} role="link" aria-disabled="true" title={t("later", { page: t(name) })}>
                            <Icon name={name} /><span>{t(name)}</span>
                        </a>
                    ))}
            </nav>
            <main>
                {page?.view
                    ? <><h1>{t(page.name)}</h1><page.view /></>
                    : <><h1>{t("not_found")}</h1><p><a href="/" onClick={follow}>{t("back_to_overview")}</a></p></>}
            </main>
            <Notices />
        </>
    );
}

function Mark() {
    return (
        <svg class="mark" viewBox="0 0 32 32" aria-hidden="true">
            <rect width="32" height="32" rx="8" />
            <path d="M10 22V10l12 12V10" />
            <circle cx="10" cy="22" r="2.6" /><circle cx="22" cy="10" r="2.6" />
        </svg>
    );
}
