import { effect } from "@preact/signals";
import { render } from "preact";
import { App } from "./app.tsx";
import { connect, type Shell } from "./bridge.ts";
import { rememberEvents } from "./events.ts";
import { followAddress } from "./route.ts";
import { language } from "./texts.ts";
import { followTheme } from "./theme.ts";
import { followTraffic } from "./traffic.ts";
import "./style.css";

declare global {
    interface Window {
        __TOLMO_SHELL__?: Shell;
    }
}

if (window.__TOLMO_SHELL__) connect(window.__TOLMO_SHELL__);
rememberEvents();
followTraffic();
followAddress();
followTheme();
effect(() => void (document.documentElement.lang = language.value));
render(<App />, document.body);
