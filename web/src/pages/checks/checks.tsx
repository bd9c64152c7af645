// Which streaming and AI services let the current route in. Nothing starts by itself.
import { signal } from "@preact/signals";
import { call, channel } from "../../bridge.ts";
import { timeOfDay } from "../../format.ts";
import { live } from "../../live.ts";
import { NameSet } from "../../name_set.ts";
import { Button } from "../../parts/button.tsx";
import { Loaded, Page } from "../../parts/layout.tsx";
import type { UnlockItem } from "../../program.ts";
import { coreRuns } from "../../run_state.ts";
import { t, type TextName } from "../../texts.ts";
import "./checks.css";

const items = live(async () => (await call("get_unlock_items")).filter(({ name }) => HAS_MUSE_AI || name !== "Muse AI"));
const results = signal<ReadonlyMap<string, UnlockItem>>(new Map());
const checking = new NameSet();

function record(item: UnlockItem) {
    results.value = new Map(results.peek()).set(item.name, item);
    checking.set(item.name, false);
}

const checkOne = (name: string) => checking.during(name, async () => record(await call("check_media_unlock_item", { name })));

async function checkAll(all: UnlockItem[]) {
    const finished = channel<UnlockItem>(record);
    for (const { name } of all) checking.set(name, true);
    try {
        (await call("check_media_unlock", { onComplete: finished.id })).forEach(record);
    } finally {
        finished.close();
        for (const { name } of all) checking.set(name, false);
    }
}

// By how the program's status begins; what follows in brackets is shown as it stands.
const verdicts: [start: string, text: TextName, color?: string][] = [
    ["Pending", "verdict_pending"],
    ["Yes", "verdict_yes", "good"],
    ["No", "verdict_no", "bad"],
    ["Unsupported", "verdict_no", "bad"],
    ["Originals Only", "verdict_originals", "fair"],
    ["Soon", "verdict_soon", "fair"],
    ["Failed", "verdict_failed", "fair"],
];

export function Checks() {
    const all = items.value.answer ?? [];
    const start = (
        <Button kind="primary" disabled={!coreRuns.value} busy={all.some(({ name }) => checking.has(name))} failure={t("check_failed")} onClick={() => checkAll(all)}>
            {t("check_all")}
        </Button>
    );
    return (
        <Page name="checks" buttons={start}>
            <p class="hint">{t("checks_hint")}</p>
            <Loaded from={items.value}>
                {() => <div class="services">{all.map((item) => <Service key={item.name} item={results.value.get(item.name) ?? item} />)}</div>}
            </Loaded>
        </Page>
    );
}

function Service({ item: { name, status, region, check_time } }: { item: UnlockItem }) {
    const [, text, color] = verdicts.find(([start]) => status.startsWith(start)) ?? [];
    const time = timeOfDay(check_time?.replace(" ", "T") ?? "");
    const about = [region, /\((.*)\)/.exec(status)?.[1], time].filter(Boolean).join(" · ");
    return (
        <div class="panel entry">
            <div><span class="name"><bdi>{name}</bdi></span>{about && <span class="about" title={about}><bdi>{about}</bdi></span>}</div>
            <span class="badge" data-color={color} aria-busy={checking.has(name)}>{text ? t(text) : status}</span>
            <Button icon="update" title={t("test_one", { name })} disabled={!coreRuns.value} busy={checking.has(name)} failure={t("check_failed")} onClick={() => checkOne(name)} />
        </div>
    );
}
