import "./style.css"; // first, so that the parts' and pages' styles come after it
import { computed, effect } from "@preact/signals";
import { render } from "preact";
import { connect, type Shell } from "./bridge.ts";
import { followCoreUpgrade } from "./core_upgrade.ts";
import { dataFolder } from "./facts.ts";
import { App } from "./frame/app.tsx";
import { followEndings } from "./frame/ended_notices.ts";
import { followLeaving } from "./frame/leaving.ts";
import { followLinks } from "./frame/link_dialog.tsx";
import { guardOwnStyle } from "./frame/own_style.ts";
import { followProgramNotices } from "./frame/program_notices.ts";
import { resolveLanguage } from "./languages.ts";
import { cutLongTexts } from "./long_texts.ts";
import { followTraffic } from "./pages/overview/traffic.ts";
import { followProfileUpdates } from "./pages/profiles/state.ts";
import { testDelayPeriodically } from "./pages/proxies/delays.ts";
import { followPickedGroups } from "./pages/proxies/rows.ts";
import { awaitNodes } from "./pages/proxies/state.ts";
import { announceUpdates } from "./pages/settings/update.tsx";
import { followPointer } from "./parts/docked.tsx";
import { stopGlidesByTaps } from "./parts/glide.ts";
import { followServiceState, offerServiceUpdates } from "./parts/service_dialog.tsx";
import { followAddress } from "./route.ts";
import { followRunState } from "./run_state.ts";
import { settings, storedSettings } from "./settings.ts";
import { language, loadLanguage } from "./texts.ts";
import { followTheme } from "./theme.ts";
import { followVisibility } from "./visibility.ts";

declare global {
    interface Window {
        __TOLMO_SHELL__?: Shell;
    }
}

async function followLanguage() {
    const chosen = computed(() => resolveLanguage(settings.value.language || navigator.language));
    await loadLanguage(chosen.value).catch(console.error);
    chosen.subscribe((code) => void loadLanguage(code));
    effect(() => {
        document.documentElement.lang = language.value.tag;
        document.documentElement.dir = language.value.rightToLeft ? "rtl" : "ltr";
    });
}

async function start() {
    if (window.__TOLMO_SHELL__) connect(window.__TOLMO_SHELL__);
    cutLongTexts();
    followVisibility();
    followPointer();
    stopGlidesByTaps();
    followAddress();
    followRunState();
    followCoreUpgrade();
    followProfileUpdates();

    // Nothing is drawn before theme and language are known, or the page would flash.
    const parsed = new Promise((done) => addEventListener("DOMContentLoaded", done));
    const languageLoaded = storedSettings.refresh().then(followLanguage);
    followProgramNotices(Promise.all([languageLoaded, dataFolder.refresh()]));
    await Promise.all([parsed, languageLoaded]);
    followTheme();
    render(<App />, document.body);

    guardOwnStyle();
    followServiceState();
    offerServiceUpdates();
    followEndings();
    followLeaving();
    followLinks();
    followPickedGroups();
    followTraffic();
    testDelayPeriodically();
    awaitNodes();
    announceUpdates();
}

void start();
