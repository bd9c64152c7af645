// How long nodes take to answer.
import { computed, effect, signal } from "@preact/signals";
import { attempt } from "../../action.ts";
import { call, channel } from "../../bridge.ts";
import { delayText } from "../../format.ts";
import { polled } from "../../live.ts";
import { NameSet } from "../../name_set.ts";
import type { MeasuredDelay } from "../../program.ts";
import { currentProfile } from "../../profile_list.ts";
import { settings } from "../../settings.ts";
import { announce } from "../../speech.ts";
import { t } from "../../texts.ts";
import { currentMemberOf, type Group, lastTestOf, mainGroup, type Member, nodeOf, proxyView, recordOf, storedMode } from "./state.ts";

// Results by `keyOf`, until the core's next report has them too. The key names the profile, since another one can have
// nodes of the same names.
const measured = new Map<string, { delay: number; at: number }>();
const awaited = new Set<string>(); // the nodes whose tests haven't ended
const changes = signal(0); // of these two: they can have thousands of entries, so they aren't copied for each result
const testedGroups = new NameSet();

function keyOf(member: Member): string {
    const source = nodeOf(member)?.source;
    const provider = source?.kind === "provider" ? source.providerName : "";
    return [currentProfile.value?.uid, provider, member.name].join("/");
}

// In milliseconds; 0 for a node that didn't answer, undefined for one that was never tested.
export function delayOf(member: Member): number | undefined {
    void changes.value;
    void testsByCore.value;
    const reported = lastTestOf(member);
    const own = measured.get(keyOf(member));
    return own && !(reported && Date.parse(reported.time) > own.at) ? own.delay : reported?.delay;
}

export function isNodeTested(member: Member): boolean {
    void changes.value;
    return awaited.has(keyOf(member));
}
export const isGroupTested = (group: Group) => testedGroups.has(group.name);

export const usualTestAddress = "https://www.gstatic.com/generate_204";

function testFor(group: Group) {
    const { default_latency_test: address, default_latency_timeout: timeout } = settings.value;
    return { testUrl: group.testUrl || address.trim() || usualTestAddress, timeout };
}

const asNode = (member: Member) => {
    const source = nodeOf(member)?.source;
    return source?.kind === "provider" ? { name: member.name, providerName: source.providerName } : { name: member.name };
};

const inView = new Set<Member>();
export const isListUntested = signal(false); // it came before the core's first tests had ended

export function followDelay(member: Member): () => void {
    if (member.kind === "node") inView.add(member); // groups are told with their choices
    return () => void inView.delete(member);
}

// The core tests its nodes by itself, too. It is asked only for those in view: with thousands, the whole list takes seconds.
const testsByCore = polled(async () => {
    const members = [...inView];
    const keys = members.map(keyOf);
    const delays = await call("get_latest_delays", { nodes: members.map(asNode) });
    let isNew = false;
    for (const [index, latest] of delays.entries()) {
        const at = Date.parse(latest?.time ?? "");
        if (!latest || at <= (measured.get(keys[index]!)?.at ?? 0)) continue;
        measured.set(keys[index]!, { delay: latest.delay, at });
        isNew = true;
        if (recordOf(members[index]!)?.history.length === 0) isListUntested.value = true;
    }
    if (isNew) changes.value++;
});

async function measure(group: Group, members: Member[]) {
    const keys = members.map(keyOf); // record ids hold only in this view
    const nodes = members.map(asNode);
    const delays = channel<MeasuredDelay[]>((batch) => {
        const at = Date.now();
        for (const { index, delay } of batch) {
            measured.set(keys[index]!, { delay, at });
            awaited.delete(keys[index]!);
        }
        changes.value++;
    });
    for (const key of keys) awaited.add(key);
    changes.value++;
    try {
        await call("test_nodes", { nodes, ...testFor(group), onDelays: delays.id });
    } finally {
        delays.close();
        for (const key of keys) awaited.delete(key);
        changes.value++;
    }
}

export async function testNode(group: Group, member: Member) {
    const key = keyOf(member);
    if (awaited.has(key)) return;
    const earlier = measured.get(key);
    await attempt(t("test_failed", { name: member.name }), () => measure(group, [member]));
    const result = measured.get(key);
    if (result && result !== earlier) announce({ about: () => member.name, text: delayText(result.delay) });
}

export function testGroup(group: Group) {
    const test = () => measure(group, group.members).finally(() => void proxyView.refresh()); // it may have chosen anew
    return attempt(t("test_failed", { name: group.name }), () => testedGroups.during(group.name, test));
}

async function testMainNode() {
    await Promise.all([proxyView.refresh(), storedMode.refresh()]);
    const group = mainGroup.peek();
    const member = group && currentMemberOf(group);
    if (member) await measure(group, [member]);
}

// Once at the page's start. It goes on while the window is hidden, and fails in silence.
export function testDelayPeriodically() {
    const longestTimer = 2 ** 31 - 1;
    const minutes = computed(() => settings.value.enable_auto_delay_detection && settings.value.auto_delay_detection_interval_minutes);
    effect(() => {
        if (!minutes.value) return undefined;
        const timer = setInterval(() => testMainNode().catch(() => {}), Math.min(minutes.value * 60_000, longestTimer));
        return () => clearInterval(timer);
    });
}
