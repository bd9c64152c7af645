// How long nodes take to answer.
import { computed, effect, signal } from "@preact/signals";
import { attempt } from "../../action.ts";
import { call } from "../../bridge.ts";
import { NameSet } from "../../name_set.ts";
import { settings } from "../../settings.ts";
import { t } from "../../texts.ts";
import { currentMemberOf, type Group, mainGroup, type Member, nodeOf, recordOf, storedMode, view } from "./state.ts";

// By `keyOf`; the core's reports have them too, but only the next one.
const measured = signal<ReadonlyMap<string, { delay: number; at: number }>>(new Map());
const testedNodes = new NameSet();
const testedGroups = new NameSet();

function keyOf(member: Member): string {
    const source = nodeOf(member)?.source;
    return source?.kind === "provider" ? `${source.providerName}/${member.name}` : member.name;
}

// In milliseconds; 0 for a node that didn't answer, undefined for one that was never tested.
export function delayOf(member: Member): number | undefined {
    const reported = recordOf(member)?.history.at(-1);
    const own = measured.value.get(keyOf(member));
    return own && !(reported && Date.parse(reported.time) > own.at) ? own.delay : reported?.delay;
}

export const isNodeTested = (member: Member) => testedNodes.has(keyOf(member));
export const isGroupTested = (group: Group) => testedGroups.has(group.name);

export const usualTestAddress = "https://www.gstatic.com/generate_204";

function testFor(group: Group) {
    const { default_latency_test: address, default_latency_timeout: timeout } = settings.value;
    return { testUrl: group.testUrl || address.trim() || usualTestAddress, timeout };
}

function record(delays: [key: string, delay: number][]) {
    const at = Date.now();
    measured.value = new Map([...measured.peek(), ...delays.map(([key, delay]) => [key, { delay, at }] as const)]);
}

function measureNode(group: Group, member: Member) {
    const key = keyOf(member);
    const source = nodeOf(member)?.source;
    return testedNodes.during(key, async () => {
        const test = { ...testFor(group), proxyName: member.name };
        const { delay } = source?.kind === "provider"
            ? await call("plugin:mihomo|healthcheck_node_in_provider", { ...test, providerName: source.providerName })
            : await call("plugin:mihomo|delay_proxy_by_name", test);
        record([[key, delay]]);
    });
}

export const testNode = (group: Group, member: Member) => attempt(t("test_failed", { name: member.name }), () => measureNode(group, member));

export function testGroup(group: Group) {
    const keys = group.members.map((member) => [keyOf(member), member.name] as const); // record ids hold only in this view
    return attempt(t("test_failed", { name: group.name }), () => testedGroups.during(group.name, async () => {
        const answers = call("plugin:mihomo|delay_group", { ...testFor(group), groupName: group.name, keepFixed: true });
        const delays = new Map(Object.entries(await answers.finally(() => void view.refresh()))); // a group may have chosen anew
        record(keys.map(([key, name]) => [key, delays.get(name) ?? 0]));
    }));
}

async function testMainNode() {
    await Promise.all([view.refresh(), storedMode.refresh()]);
    const group = mainGroup.peek();
    const member = group && currentMemberOf(group);
    if (member) await measureNode(group, member);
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
