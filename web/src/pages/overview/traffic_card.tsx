// The traffic in figures, and its last minute as two lines that share their scale.
import { perSecond, size } from "../../format.ts";
import { Card, WithCore } from "../../parts/layout.tsx";
import { settings } from "../../settings.ts";
import { language, t } from "../../texts.ts";
import { connectionCount, lastMinute, memory, seconds, type Traffic } from "./traffic.ts";

export function TrafficCard() {
    const { traffic_graph, enable_memory_usage } = settings.value;
    return (
        <Card wide title={t("card_traffic")}>
            <WithCore>
                <dl class="figures">
                    <Speed of="down" /><Speed of="up" /><Connections />{enable_memory_usage && <Memory />}
                </dl>
                {traffic_graph && <Graph />}
            </WithCore>
        </Card>
    );
}

function Speed({ of }: { of: keyof Traffic }) {
    return <div class={of}><dt>{t(of === "up" ? "upload" : "download")}</dt><dd>{perSecond(lastMinute.value.at(-1)![of])}</dd></div>;
}

const Connections = () => <div><dt>{t("connections")}</dt><dd>{connectionCount.value.toLocaleString(language.value.locale)}</dd></div>;
const Memory = () => <div><dt>{t("memory")}</dt><dd>{memory.value ? size(memory.value) : "–"}</dd></div>;

const least = 10_000; // bytes a second; without it the faintest trickle would look like a flood

function Graph() {
    const minute = lastMinute.value;
    const highest = Math.max(least, ...minute.flatMap(({ up, down }) => [up, down]));
    const line = (of: keyof Traffic) => minute.map((second, at) => `${at},${(1 - second[of] / highest).toFixed(3)}`).join(" ");
    return (
        <svg class="graph" viewBox={`0 0 ${seconds - 1} 1`} preserveAspectRatio="none" aria-hidden="true">
            <polygon class="down" points={`0,1 ${line("down")} ${seconds - 1},1`} />
            <polyline class="up" points={line("up")} />
            <polyline class="down" points={line("down")} />
        </svg>
    );
}
