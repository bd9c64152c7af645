// The links to the pages, and below them whether traffic goes through the core.
import { computed } from "@preact/signals";
import { useRef } from "preact/hooks";
import { connectsDirectly, connectsWithoutNodes } from "../pages/proxies/state.ts";
import { Icon } from "../parts/icon.tsx";
import { useSize } from "../parts/layout.tsx";
import { currentProfile, profileList } from "../profile_list.ts";
import { followLink, orderedRoutes, path, routes } from "../route.ts";
import { coreStandsIn } from "../facts.ts";
import { coreIsSilent, coreIsStopped, coreRuns, runState } from "../run_state.ts";
import { settings } from "../settings.ts";
import { t } from "../texts.ts";

const statusColors = {
    status_system_proxy: "good",
    status_some_programs: "fair",
    status_tun: "info",
    status_off: "none",
    status_starting: "fair",
    status_stopped: "bad",
    status_silent: "bad",
    loading_providers: "fair",
    mode_direct: "none",
    no_nodes_yet: "none",
};

// What holds, whatever the switches ask for.
const status = computed(() => {
    if (!coreRuns.value) return coreIsStopped.value ? "status_stopped" : "status_starting";
    const { tunActive, systemProxyActive, systemProxyIgnored, loadingProviders, profileProblem } = runState.value.answer!;
    if (!tunActive && !systemProxyActive) return "status_off";
    if (coreIsSilent.value) return "status_silent";
    if (loadingProviders) return "loading_providers";
    const hasNoProfile = profileList.value.answer !== undefined && !currentProfile.value;
    if (coreStandsIn.value || connectsDirectly.value || hasNoProfile || (profileProblem && profileProblem.kind !== "updateRefused")) return "mode_direct";
    if (connectsWithoutNodes.value) return "no_nodes_yet";
    return tunActive ? "status_tun" : systemProxyIgnored ? "status_some_programs" : "status_system_proxy";
});

const leastForNames = 100;

export function Navigation() {
    const place = useRef<HTMLElement>(null);
    // Not a container query: WebKitGTK 2.50 applies one to some of the links only.
    const { width } = useSize(place);
    const { menu_icon, collapse_navbar } = settings.value;
    const word = t(status.value);
    return (
        <nav ref={place} aria-label={t("pages")} data-narrow={width < leastForNames || undefined} data-icons={menu_icon} data-collapsed={collapse_navbar}>
            <p class="product"><Mark /><span>Nimbro</span></p>
            {orderedRoutes(settings.value).map((to) => (
                <a key={to} href={to} aria-current={to === path.value ? "page" : undefined} onClick={followLink} onPointerEnter={nameIcon}>
                    <Icon name={routes[to]} /><span>{t(routes[to])}</span>
                </a>
            ))}
            <p class="status" role="status" data-color={statusColors[status.value]} title={word}>{word}</p>
        </nav>
    );
}

// A tooltip beside a visible name would only cover the next link.
function nameIcon({ currentTarget: link }: { currentTarget: HTMLElement }) {
    const name = link.querySelector("span")!;
    link.title = name.offsetWidth > 1 ? "" : name.textContent!;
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
