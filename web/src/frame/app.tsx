// The frame around every page: navigation, banners, dialogs and notices.
import type { ComponentType } from "preact";
import { useEffect } from "preact/hooks";
import { dismissWithEscape } from "../notices.ts";
import { Checks } from "../pages/checks/checks.tsx";
import { Connections } from "../pages/connections/connections.tsx";
import { Logs } from "../pages/logs/logs.tsx";
import { Overview } from "../pages/overview/overview.tsx";
import { Profiles } from "../pages/profiles/profiles.tsx";
import { Proxies } from "../pages/proxies/proxies.tsx";
import { Rules } from "../pages/rules/rules.tsx";
import { SettingsPage } from "../pages/settings/settings.tsx";
import { DialogsAndNotices } from "../parts/dialog.tsx";
import { focusSearchField } from "../parts/form.tsx";
import { Empty } from "../parts/layout.tsx";
import { followLink, isRoute, path, type Route } from "../route.ts";
import { t } from "../texts.ts";
import { Banners } from "./banners.tsx";
import { Navigation } from "./navigation.tsx";
import "./frame.css";

const pages: Record<Route, ComponentType> = {
    "/": Overview,
    "/proxies": Proxies,
    "/profile": Profiles,
    "/connections": Connections,
    "/rules": Rules,
    "/logs": Logs,
    "/unlock": Checks,
    "/settings": SettingsPage,
};

function NotFound() {
    return <Empty text={t("not_found")}><a href="/" onClick={followLink}>{t("overview")}</a></Empty>;
}

export function App() {
    useEffect(() => {
        addEventListener("keydown", focusSearchField);
        addEventListener("keydown", dismissWithEscape);
    }, []);
    const Shown = isRoute(path.value) ? pages[path.value] : NotFound;
    return (
        <>
            <Navigation />
            <div class="beside-navigation">
                <Banners />
                <main><Shown /><DialogsAndNotices /></main>
            </div>
        </>
    );
}
