// The core's groups and nodes, the mode, and choosing among them.
import { computed, signal } from "@preact/signals";
import { attempt } from "../../action.ts";
import { call } from "../../bridge.ts";
import { coreList } from "../../core_list.ts";
import { coreConfig } from "../../facts.ts";
import { live } from "../../live.ts";
import { differencesOf } from "../../parts/cut_name.tsx";
import type { GroupChoice, ProxyGroupView as Group, ProxyMemberRef as Member, ProxyNodeView } from "../../program.ts";
import { coreChanges, coreRuns, runState, whileCoreIsShown, withCore } from "../../run_state.ts";
import { t } from "../../texts.ts";
import { visible } from "../../visibility.ts";

export type { Group, Member };

export const modes = ["rule", "global", "direct"] as const;
export const storedMode = live(() => call("get_brask_mode"), "tolmo://refresh-brask-config");
// A panel can choose another than the stored one. A core that has only just started has no port yet, and not its own mode.
export const mode = computed(() => {
    const running = coreRuns.value ? coreConfig.value.answer : undefined;
    const inUse = running?.mixedPort ? running.mode : storedMode.value.answer;
    return modes.find((one) => one === inUse?.toLowerCase()) ?? "rule";
});

export const changeMode = (to: string) => attempt(t("mode_failed"), () => withCore(() => call("patch_brask_mode", { payload: to })));

// What each group uses. The user's own choice counts until a report that was asked for after it.
interface Choice {
    node: string;
    acceptedAt?: number; // the value of `moment`, which counts questions and choices
}
const reported = signal<ReadonlyMap<string, GroupChoice>>(new Map());
const chosen = signal<ReadonlyMap<string, Choice>>(new Map());
let moment = 0;

// Several lists ask for them at the same event, and share the question.
let asking: { at: number; answer: Promise<string> } | undefined;
function askForChoices(): Promise<string> {
    if (asking?.at === moment) return asking.answer;
    const end = () => void (asking = undefined);
    const answer = fetchChoices(++moment);
    asking = { at: moment, answer };
    answer.then(end, end);
    setTimeout(end);
    return answer;
}

async function fetchChoices(askedAt: number): Promise<string> {
    const { revision, groups } = await call("get_group_choices");
    const isSame = ({ name, now, fixed, udp, tested }: GroupChoice) => {
        const known = reported.peek().get(name);
        return known?.now === now && known?.fixed === fixed && known?.udp === udp && known?.tested?.time === tested?.time;
    };
    if (groups.length !== reported.peek().size || !groups.every(isSame)) reported.value = new Map(groups.map((group) => [group.name, group]));
    const open = [...chosen.peek()].filter(([, { acceptedAt = Infinity }]) => acceptedAt > askedAt);
    if (open.length < chosen.peek().size) chosen.value = new Map(open);
    return revision;
}

export const proxyView = coreList({
    ask: () => call("get_proxy_view"),
    revision: askForChoices,
    checkEvery: 10_000, // the core chooses by itself, and updates its providers
    renewAfter: 300_000, // it tests nodes by itself too
});

const groupsByName = computed(() => {
    const { global, groups = [] } = proxyView.value.answer ?? {};
    return new Map([...groups, ...(global ? [global] : [])].map((group) => [group.name, group]));
});

// "GLOBAL" decides over everything, but only in its own mode.
export const groups = computed(() => {
    const { global, groups = [] } = proxyView.value.answer ?? {};
    const shown = groups.filter((group) => !group.hidden);
    return global && mode.value === "global" ? [global, ...shown] : shown;
});

// The group that the overview shows and whose node is tested in the background.
export const mainGroupName = signal<string | undefined>(undefined);
export const mainGroup = computed(() => groups.value.find(({ name }) => name === mainGroupName.value) ?? groups.value[0]);

export function nodeOf(member: Member): ProxyNodeView | undefined {
    return member.kind === "node" ? proxyView.value.answer?.records[member.recordId] : undefined;
}
export const lastTestOf = (member: Member) => (member.kind === "group" && reported.value.get(member.name)?.tested) || recordOf(member)?.history.at(-1);
export const recordOf = (member: Member) => nodeOf(member) ?? groupsByName.value.get(member.name);

export const currentOf = ({ name }: Pick<Group, "name">) => chosen.value.get(name)?.node ?? reported.value.get(name)?.now ?? undefined;

// While the providers of a group have no nodes, the core connects it directly, and calls that "COMPATIBLE". Only while
// it still loads them, it connects nothing.
export function shownNode(name: string) {
    if (name !== "COMPATIBLE") return name;
    return t(runState.value.answer?.loadingProviders ? "loading_providers" : "no_nodes_yet");
}

// The group that takes whatever no other rule does; empty if there is none.
const restGroup = live(async () => {
    const [lists] = await Promise.all([call("get_lists_revision"), askForChoices()]);
    return lists.rest ?? "";
}, ...coreChanges);

// Where a group or node ends, through what the groups on the way use.
function endOf(name: string) {
    for (const _ of reported.value) name = currentOf({ name }) ?? name; // that many steps at most
    return name;
}

const usualNode = computed(() => endOf(mode.value === "global" ? "GLOBAL" : restGroup.value.answer ?? ""));
export const connectsWithoutNodes = computed(() => usualNode.value === "COMPATIBLE");

const nodeNamed = (name: string) => Object.values(proxyView.value.answer?.records ?? {}).find((node) => node.name === name);

// The profile has nodes, but its rules lead past them.
export const leavesNodesUnused = computed(() => mode.value === "rule" && runState.value.answer?.nodesUnused === true);

// As with a new profile that is still empty, or a plan without servers: the core has its own group, GLOBAL, in any case.
export const connectsDirectly = computed(() =>
    mode.value === "global" ? usualNode.value === "DIRECT" || nodeNamed(usualNode.value)?.type === "Direct"
    : mode.value === "direct" || leavesNodesUnused.value || (["", "DIRECT"].includes(restGroup.value.answer ?? "unknown") && reported.value.size <= 1));

// The node past which UDP goes out directly: the core passes over the rules that lead to a node without UDP. That matters
// where the last rule leads; if it leads out directly anyway, in the group that the user looks at.
export const nodeWithoutUdp = computed(() => {
    if (mode.value !== "rule" || connectsDirectly.value) return undefined;
    const rest = restGroup.value.answer ?? "";
    // Without geo data, the rest goes to a group of the program's own, and no UDP past it.
    if (runState.value.answer?.missingGeoData && groupsByName.value.get(rest)?.hidden) return undefined;
    const target = ["", "DIRECT"].includes(usualNode.value) ? mainGroup.value?.name ?? "" : rest;
    const carriesUdp = reported.value.get(target)?.udp ?? nodeNamed(target)?.udp ?? true;
    return carriesUdp ? undefined : endOf(target);
});

// No event tells that the nodes have arrived.
export function awaitNodes() {
    return whileCoreIsShown(() => {
        const timer = setInterval(() => void restGroup.refresh(), 2000);
        return () => clearInterval(timer);
    }, () => visible.value && connectsWithoutNodes.value);
}

// The node that the user has fixed in a group that else chooses by itself.
export const fixedOf = ({ name }: Group) => reported.value.get(name)?.fixed || undefined;

export function currentMemberOf(group: Group): Member | undefined {
    const current = currentOf(group);
    return group.members.find(({ name }) => name === current);
}

// Where the names differ, for those that must be cut. For all groups at once: they have most nodes in common.
export const nameDifferences = computed(() => {
    const { records = {} } = proxyView.value.answer ?? {};
    return differencesOf([...groupsByName.value.keys(), ...Object.values(records).map(({ name }) => name)]);
});

const selecting = ["Selector", "URLTest", "Fallback"];
export const canChoose = (group: Group) => selecting.includes(group.type);

function replaceChoice(group: string, choice?: Choice) {
    const all = new Map(chosen.peek());
    if (choice) all.set(group, choice);
    else all.delete(group);
    chosen.value = all;
}

// Choosing the node once more that a group keeps lets the group choose by itself again.
export async function choose(group: Group, node: string) {
    const unfix = fixedOf(group) === node;
    const choice: Choice = { node };
    if (!unfix) replaceChoice(group.name, choice);
    const switching = () => call("switch_proxy_node", { groupName: group.name, proxyName: node, unfix });
    const works = await attempt(t("choice_failed", { node, group: group.name }), switching);
    if (works) choice.acceptedAt = ++moment;
    else if (chosen.peek().get(group.name) === choice) replaceChoice(group.name);
    void proxyView.refresh();
}
