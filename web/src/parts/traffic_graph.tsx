// The last minute's traffic, in figures and as two lines that share their scale.
import { perSecond } from "../format.ts";
import { t } from "../texts.ts";
import { seconds, traffic } from "../traffic.ts";
import { NoCore } from "./no_core.tsx";
import "./traffic_graph.css";

const least = 10_000; // bytes a second; without it the faintest trickle would look like a flood

export function TrafficGraph() {
    const minute = traffic.value;
    if (!minute) return <section class="traffic"><NoCore hint={t("no_core_traffic")} /></section>;

    const now = minute.at(-1) ?? { up: 0, down: 0 };
    const highest = Math.max(least, ...minute.flatMap(({ up, down }) => [up, down]));
    const line = (of: "up" | "down") => {
        const points = minute.map((second, at) => `${seconds - minute.length + at},${(1 - second[of] / highest).toFixed(3)}`);
        return `0,1 ${seconds - minute.length},1 ${points.join(" ")}`;
    };
    return (
        <section class="traffic" aria-label={t("traffic")}>
            <dl>
                <div class="download"><dt>{t("download")}</dt><dd>{perSecond(now.down)}</dd></div>
                <div class="upload"><dt>{t("upload")}</dt><dd>{perSecond(now.up)}</dd></div>
            </dl>
            <svg viewBox={`0 0 ${seconds - 1} 1`} preserveAspectRatio="none" aria-hidden="true">
                <polygon class="download" points={`${line("down")} ${seconds - 1},1`} />
                <polyline class="download" points={line("down")} />
                <polyline class="upload" points={line("up")} />
            </svg>
        </section>
    );
}
