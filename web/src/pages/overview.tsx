// What goes through the core, what the program says about itself, and what has happened lately.
import { signal } from "@preact/signals";
import type { ComponentChildren } from "preact";
import { call } from "../bridge.ts";
import { recentEvents, type SeenEvent } from "../events.ts";
import { duration, timeOfDay } from "../format.ts";
import { live, type Live } from "../live.ts";
import { TrafficGraph } from "../parts/traffic_graph.tsx";
import { VirtualList } from "../parts/virtual_list.tsx";
import { nameOf, profiles } from "../profiles.ts";
import { t } from "../texts.ts";
import "./overview.css";

const startedAt = live(async () => Date.now() - (await call("get_app_uptime")));
const version = live(() => call("plugin:app|version"));
const folder = live(() => call("get_app_dir"));
const system = live(async () => (await call("get_system_info")).system_version);

let ticking: ReturnType<typeof setInterval>;
const now = signal(Date.now(), {
    watched() {
        const tick = () => void (now.value = Date.now());
        ticking = setInterval(tick, 1000);
        queueMicrotask(tick); // it has stood still since the last onlooker left
    },
    unwatched: () => clearInterval(ticking),
});

export function Overview() {
    return (
        <>
            <TrafficGraph />
            <dl class="facts">
                <Fact name={t("running_for")} of={startedAt.value} show={(start) => duration(now.value - start)} />
                <Fact name={t("version")} of={version.value} />
                <Fact name={t("system")} of={system.value} />
                <Fact wide name={t("data_folder")} of={folder.value} show={(path) => <code>{path}</code>} />
            </dl>
            <RecentEvents />
        </>
    );
}

function Fact<T extends ComponentChildren>({ name, of, show = (answer) => answer, wide = false }: {
    name: string;
    wide?: boolean;
    of: Live<T>;
    show?(answer: T): ComponentChildren;
}) {
    const { answer, failure } = of;
    return (
        <div class={wide ? "wide" : undefined}>
            <dt>{name}</dt>
            {failure
                ? <dd class="failure">{t("failed", { reason: failure.message })}</dd>
                : <dd>{answer === undefined ? t("asking") : show(answer)}</dd>}
        </div>
    );
}

function RecentEvents() {
    const events = recentEvents.value;
    return (
        <section class="events" aria-labelledby="recent-events">
            <h2 id="recent-events">{t("recent_events")}</h2>
            {events.length === 0
                ? <div class="nothing"><p>{t("no_events")}</p><p>{t("no_events_hint")}</p></div>
                : (
                    <VirtualList items={events} rowHeight={36} keyOf={(event) => event.number} label={t("recent_events")}>
                        {(event) => <EventRow event={event} />}
                    </VirtualList>
                )}
        </section>
    );
}

function EventRow({ event }: { event: SeenEvent }) {
    const profile = profiles.value.find(({ uid }) => uid === event.detail);
    const detail = profile ? nameOf(profile) : event.detail;
    return (
        <div class="event">
            <time dateTime={event.time.toISOString()}>{timeOfDay(event.time)}</time>
            <span>{t(event.title)}</span>
            <span class="detail" title={detail}>{detail}</span>
        </div>
    );
}
