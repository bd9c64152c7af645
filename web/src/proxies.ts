// The core's groups and nodes: what the page shows of them, and what the user does with them.
import { computed, signal } from "@preact/signals";
import { call, type CallFailure } from "./bridge.ts";
import { live } from "./live.ts";
import { tellFailure } from "./notices.ts";
import type { ProxyGroupView as ProxyGroup, ProxyNodeView as ProxyNode, ProxyViewV1 as ProxyView } from "./program.ts";
import { t } from "./texts.ts";

export type Member = ProxyGroup["members"][number];
// A group's own row, or one with as many of its members as stand side by side.
export interface Row {
    group: ProxyGroup;
    members?: Member[];
    key: string;
    heading?: Row; // the group's own row, over its members
}

export const modes = ["rule", "global", "direct"] as const;
export const mode = live(() => call("get_brask_mode"), "tolmo://refresh-brask-config");
export const view = live(() => call("get_proxy_view"), "tolmo://refresh-proxy-config", "tolmo://refresh-brask-config");

export const columns = signal(3);
export const search = signal("");
export const fastestFirst = signal(false);
// Until the user opens or closes one, the first group is open.
const chosenOpen = signal<ReadonlySet<string> | undefined>(undefined);

const groupsByName = computed(() => {
    const { global, groups = [] } = view.value.answer ?? {};
    return new Map([...groups, ...(global ? [global] : [])].map((group) => [group.name, group]));
});

// "GLOBAL" decides over everything, but only in its own mode.
const groups = computed(() => {
    const { global, groups = [] } = view.value.answer ?? {};
    const shown = groups.filter((group) => !group.hidden);
    return global && mode.value.answer === "global" ? [global, ...shown] : shown;
});

const open = computed(() => chosenOpen.value ?? new Set(groups.value.slice(0, 1).map((group) => group.name)));

export const rows = computed(() => {
    const wanted = search.value.trim().toLowerCase();
    const all: Row[] = [];
    for (const group of groups.value) {
        const found = wanted ? group.members.filter(({ name }) => name.toLowerCase().includes(wanted)) : group.members;
        if (wanted && found.length === 0) continue;
        const heading = { group, key: group.name };
        all.push(heading);
        if (!wanted && !open.value.has(group.name)) continue;
        const members = fastestFirst.value ? sorted(found) : found;
        for (let at = 0; at < members.length; at += columns.value) {
            all.push({ group, members: members.slice(at, at + columns.value), key: `${at} ${group.name}`, heading });
        }
    }
    return all;
});

export function isOpen(group: ProxyGroup): boolean {
    return search.value.trim() !== "" || open.value.has(group.name);
}
export function toggle(group: ProxyGroup) {
    const names = new Set(open.peek());
    if (!names.delete(group.name)) names.add(group.name);
    chosenOpen.value = names;
}

function nodeOf(member: Member): ProxyNode | undefined {
    return member.kind === "node" ? view.value.answer?.records[member.recordId] : undefined;
}
export function typeOf(member: Member): string {
    return (nodeOf(member) ?? groupsByName.value.get(member.name))?.type ?? "";
}

// The node that a group uses. What the user has just chosen counts until the core's next report.
const chosen = signal<ReadonlyMap<string, { node: string; over?: ProxyView }>>(new Map());
export function currentOf(group: ProxyGroup): string | undefined {
    const choice = chosen.value.get(group.name);
    return choice && choice.over === view.value.answer ? choice.node : group.now;
}

const selecting = ["Selector", "URLTest", "Fallback"];
export const canChoose = (group: ProxyGroup) => selecting.includes(group.type);

// Choosing the node once more that a group keeps lets the group choose by itself again.
export async function choose(group: ProxyGroup, node: string) {
    const unfix = group.type !== "Selector" && group.fixed === node;
    const without = new Map(chosen.peek());
    without.delete(group.name);
    if (!unfix) chosen.value = new Map(without).set(group.name, { node, over: view.peek().answer });
    try {
        await call("switch_proxy_node", { groupName: group.name, proxyName: node, unfix });
    } catch (failure) {
        chosen.value = without;
        tellFailure(t("choice_failed", { node, group: group.name }), failure as CallFailure);
    }
}

export async function changeMode(to: string) {
    try {
        await call("patch_brask_mode", { payload: to });
    } catch (failure) {
        tellFailure(t("mode_failed"), failure as CallFailure);
    }
}

// Delays

// By `keyOf`; the core's reports have them too, but only the next one.
const measured = signal<ReadonlyMap<string, { delay: number; at: number }>>(new Map());
const tested = signal<ReadonlySet<string>>(new Set());

function keyOf(member: Member): string {
    const source = nodeOf(member)?.source;
    return source?.kind === "provider" ? `${source.providerName}/${member.name}` : member.name;
}

// In milliseconds; 0 for a node that didn't answer, undefined for one that nobody has asked.
export function delayOf(member: Member): number | undefined {
    const reported = (nodeOf(member) ?? groupsByName.value.get(member.name))?.history.at(-1);
    const own = measured.value.get(keyOf(member));
    return own && !(reported && Date.parse(reported.time) > own.at) ? own.delay : reported?.delay;
}
export const isTested = (of: Member | ProxyGroup) => tested.value.has("members" in of ? `group ${of.name}` : keyOf(of));

function sorted(members: Member[]): Member[] {
    const place = (member: Member) => delayOf(member) || (delayOf(member) === 0 ? Infinity : 1e9);
    return members.map((member) => [place(member), member] as const).sort(([a], [b]) => a - b).map(([, member]) => member);
}

const usualAddress = "https://www.gstatic.com/generate_204";
async function testFor(group: ProxyGroup): Promise<{ testUrl: string; timeout: number }> {
    const { default_latency_test: address, default_latency_timeout: timeout } = await call("get_tolmo_config");
    return { testUrl: group.testUrl || address?.trim() || usualAddress, timeout: timeout && timeout > 0 ? timeout : 10_000 };
}

async function during(key: string, test: () => Promise<[string, number][]>) {
    if (tested.peek().has(key)) return;
    tested.value = new Set(tested.peek()).add(key);
    try {
        const at = Date.now();
        const delays = await test();
        measured.value = new Map([...measured.peek(), ...delays.map(([key, delay]) => [key, { delay, at }] as const)]);
    } finally {
        const others = new Set(tested.peek());
        others.delete(key);
        tested.value = others;
    }
}

export async function testNode(group: ProxyGroup, member: Member) {
    const key = keyOf(member);
    const source = nodeOf(member)?.source;
    await during(key, async () => {
        const test = { ...(await testFor(group)), proxyName: member.name };
        const { delay } = source?.kind === "provider"
            ? await call("plugin:mihomo|healthcheck_node_in_provider", { ...test, providerName: source.providerName })
            : await call("plugin:mihomo|delay_proxy_by_name", test);
        return [[key, delay]];
    }).catch((failure) => tellFailure(t("test_failed", { name: member.name }), failure));
}

export async function testGroup(group: ProxyGroup) {
    await during(`group ${group.name}`, async () => {
        const test = { ...(await testFor(group)), groupName: group.name, keepFixed: true };
        const delays = await call("plugin:mihomo|delay_group", test);
        void view.refresh(); // a group that chooses by itself has done so
        return group.members.map((member) => [keyOf(member), delays[member.name] ?? 0]);
    }).catch((failure) => tellFailure(t("test_failed", { name: group.name }), failure));
}
